import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { HostSystem, LifePort, WindowsPort } from '../../../platform/ports.ts';
import type { ProcessState } from '../startup/process-state.ts';

/** The helper that replaces the application after this process has ended. */
export interface InstallHandoff {
  prepare(
    version: string,
    archivePath: string | undefined,
    preparedFolder: string | undefined,
  ): Promise<unknown>;
  installing(): Promise<unknown>;
  cancel(): Promise<unknown>;
}

/** Unpacks a downloaded update while the member still works. */
interface UpdatePreparation {
  readonly preparing: boolean;
  readonly preparedDirectory: string | undefined;
  finishForRestart(): Promise<unknown>;
}

interface UpdateInstallationOptions {
  readonly platform: HostSystem;
  readonly life: Pick<LifePort, 'exit' | 'relaunch'>;
  readonly windows: Pick<WindowsPort, 'all'>;
  readonly state: ProcessState;
  readonly record: RecordDiagnostic;
  readonly handoff: InstallHandoff | null;
  readonly preparation: UpdatePreparation | null;
  /** Binds the failures of this update to the diagnostic upload before anything stops. */
  readonly retainFailures: (targetVersion: string) => void;
  /** Stops everything in its order and answers whether all of it stopped. */
  readonly stopRuntime: (reason: 'update-install') => Promise<boolean>;
}

/** The shell's half of an update: nothing of the runtime may run when its files are replaced. */
export class UpdateInstallation {
  readonly #options: UpdateInstallationOptions;
  #begun = false;

  constructor(options: UpdateInstallationOptions) {
    this.#options = options;
  }

  /** Settles when the runtime has stopped and the helper may install. The updater then quits the application. */
  async prepare(targetVersion: string, archivePath?: string): Promise<void> {
    const { handoff, platform, preparation, record, state, windows } = this.#options;
    if (state.shutdownStarted) throw new Error('Runtime shutdown already started');
    const report = (code: string, more?: { readonly preparing: boolean }) =>
      record({ level: 'info', component: 'updater', code, attributes: { targetVersion, ...more } });
    report('install-started', { preparing: preparation?.preparing === true });
    this.#options.retainFailures(targetVersion);
    state.shutdownStarted = true;
    this.#begun = true;
    for (const window of windows.all()) window.setInputEnabled(false);
    if (platform === 'darwin' && archivePath === undefined)
      throw new Error('Missing verified update archive');
    await handoff?.prepare(targetVersion, archivePath, preparation?.preparedDirectory);
    if (platform === 'win32') await preparation?.finishForRestart();
    report('install-handoff-ready');
    if (!(await this.#options.stopRuntime('update-install'))) throw new Error('Update shutdown failed');
    await handoff?.installing();
  }

  /** The way out when an install failed: a fresh start, since this runtime may have stopped half of its work. */
  async recover(): Promise<void> {
    const { handoff, life } = this.#options;
    await handoff?.cancel().catch(() => undefined);
    // An ordinary quit that came first still saves its work, and the member wanted it.
    if (!this.#begun) return;
    try {
      life.relaunch();
    } finally {
      life.exit(1);
    }
  }
}

import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { LifePort } from '../../../platform/ports.ts';
import type { MemberPreferences } from '../startup/prepare.ts';
import type { DesktopStartupCoordinator } from '../startup/phases.ts';
import type { ProcessState } from '../startup/process-state.ts';
import type { ShutdownCoordinator } from './shutdown-coordinator.ts';
import type { SingleInstance } from './single-instance.ts';
import type { ProductWindowOpenCoordinator } from './window-opening.ts';

const DRAIN_MS = 5_000;

export interface ShutdownOptions {
  readonly life: Pick<LifePort, 'exit' | 'quit'>;
  readonly state: ProcessState;
  readonly startup: DesktopStartupCoordinator;
  readonly shutdown: ShutdownCoordinator;
  readonly record: RecordDiagnostic;
}

export type RequestShutdown = (reason: string, exitCode: number) => void;

/** The one way to end the process: everything stops in order, once, whoever asks and however often. */
export function createRequestShutdown(options: ShutdownOptions): RequestShutdown {
  const { life, state, startup, shutdown, record } = options;
  const run = async (reason: string) => {
    const { failures } = await shutdown.shutdown(reason);
    for (const { taskName } of failures) {
      record({
        level: 'error',
        component: 'shutdown',
        code: 'shutdown-task-failed',
        attributes: { task: taskName },
      });
    }
    startup.completeShutdown();
    state.shutdownCompleted = true;
    if (state.updateQuitRequested) life.quit();
    else life.exit(state.exitCode);
  };
  return (reason, exitCode) => {
    state.exitCode = Math.max(state.exitCode, exitCode);
    if (state.shutdownStarted) return;
    state.shutdownStarted = true;
    startup.beginShutdown(reason);
    void run(reason);
  };
}

export interface ShutdownTaskOptions {
  readonly state: ProcessState;
  readonly shutdown: ShutdownCoordinator;
  readonly record: RecordDiagnostic;
  readonly preferences: MemberPreferences;
  readonly instance: SingleInstance;
  readonly opening: ProductWindowOpenCoordinator;
}

/** In the order in which they are registered; they run the other way round, so the last to be needed stops last. */
export function registerShutdownTasks(options: ShutdownTaskOptions): void {
  const { state, shutdown, record, preferences, instance, opening } = options;
  shutdown.register('product-window', async () => {
    await state.windowManager?.dispose();
    state.windowManager = null;
  });
  shutdown.register('runtime-tray', () => {
    state.tray?.dispose();
    state.tray = null;
  });
  shutdown.register('locale-preference', () => preferences.locale.flush());
  shutdown.register('auth-email-preference', () => preferences.email.flush());
  shutdown.register('desktop-ipc', () => closeIpc(state));
  shutdown.register('single-instance', () => instance.dispose());
  shutdown.register('product-window-open', () => opening.dispose());
  shutdown.register('desktop-application', async ({ reason }) => {
    state.endRefreshSignals?.();
    state.endRefreshSignals = null;
    await state.application?.shutdown({ preserveUpdater: reason === 'update-install' });
    state.application = null;
  });
  shutdown.register('execution-drain', async ({ reason }) => {
    // First of all nothing new may begin.
    closeIpc(state);
    const applicationDrained =
      (await state.application?.beginShutdown(AbortSignal.timeout(DRAIN_MS))) ?? null;
    if (applicationDrained !== false) return;
    record({
      level: 'warning',
      component: 'shutdown',
      code: 'execution-drain-expired',
      attributes: { reason, applicationDrained, relayDrained: null, phase: 'unavailable', generation: null },
    });
  });
}

function closeIpc(state: ProcessState): void {
  state.closeIpc?.();
  state.closeIpc = null;
}

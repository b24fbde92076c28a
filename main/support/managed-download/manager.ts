import type { Listener } from '../../contracts/values/listeners.ts';
import { capitalized } from '../../contracts/values/text.ts';
import { systemScheduler, type Scheduler } from '../deadline.ts';
import { anySignal, raceSignal } from '../wait.ts';
import { downloadFailureOf, IntegrityError, type DownloadFailure } from './errors.ts';
import { Installer, type InstallerOptions } from './installer.ts';
import { DownloadStatus, type DownloadSnapshot } from './status.ts';

export type DownloadOutcome<Failure extends string> = 'none' | 'cancelled' | DownloadFailure | Failure;

interface ManagedDownloadOptions<
  State extends string,
  Failure extends string,
> extends InstallerOptions<State> {
  /** Begins the messages for callers: "Voice model is in use". */
  readonly title: string;
  /** Names the owner's own errors; the rest is sorted into the common failures. */
  readonly failureOf: (error: unknown) => Failure | undefined;
  /** Makes the error that `download` and `use` reject with when the file is not to be had. */
  readonly unavailable: (message: string, outcome: DownloadOutcome<Failure>) => Error;
  /** Ends every job for good. */
  readonly signal: AbortSignal;
  readonly scheduler?: Scheduler | undefined;
}

interface Job {
  readonly kind: 'inspect' | 'install' | 'remove';
  readonly controller: AbortController;
  /** Never rejects. */
  readonly done: Promise<void>;
}

/**
 * Keeps one large file of a pinned size and digest on this computer: downloads it when asked and only then, resumes,
 * verifies, reports progress, and lends it out so that it cannot be removed under its users.
 */
export class ManagedDownload<State extends string, Failure extends string> {
  readonly #options: ManagedDownloadOptions<State, Failure>;
  readonly #status: DownloadStatus<State, Failure>;
  readonly #installer: Installer<State, Failure>;
  #job: Job | undefined;
  #download: Promise<void> | undefined;
  /** Nobody waits for the running download, so its failure is not shown. */
  #isBackground = false;
  #outcome: DownloadOutcome<Failure> = 'none';
  #cancellations = 0;
  #leases = 0;
  #disposed = false;

  constructor(options: ManagedDownloadOptions<State, Failure>) {
    const scheduler = options.scheduler ?? systemScheduler;
    this.#options = options;
    this.#status = new DownloadStatus(options.download.bytes, scheduler);
    this.#installer = new Installer(options, this.#status, scheduler);
  }

  snapshot(): DownloadSnapshot<State, Failure> {
    return this.#status.snapshot;
  }

  subscribe(listener: Listener<DownloadSnapshot<State, Failure>>): () => void {
    return this.#status.subscribe(listener);
  }

  /** Looks at local files only. */
  async status(): Promise<DownloadSnapshot<State, Failure>> {
    if (!this.#job && (await this.#installer.needsInspection()) && !this.#job && !this.#disposed) {
      await this.#start('inspect', (signal) => this.#installer.inspect(signal));
    } else if (this.#job?.kind === 'inspect') await this.#job.done;
    return this.snapshot();
  }

  /** Resolves when the file is ready. Joins a download in flight. */
  async download({ background = false }: { readonly background?: boolean } = {}): Promise<void> {
    if (this.#disposed) throw new Error(this.#closedMessage);
    this.#isBackground = background && (this.#download === undefined || this.#isBackground);
    this.#download ??= this.#makeReady().finally(() => {
      this.#download = undefined;
      this.#isBackground = false;
    });
    return this.#download;
  }

  /** Resolves when the download or inspection has stopped. A removal goes on. */
  async cancel(): Promise<void> {
    this.#cancellations += 1;
    this.#job?.controller.abort();
    await Promise.allSettled([this.#job?.done, this.#download]);
  }

  async remove(): Promise<void> {
    if (this.#disposed) throw new Error(this.#closedMessage);
    if (this.#leases > 0 || this.#job || this.#download) throw new Error(`${this.#options.title} is in use`);
    const removal = this.#installer.remove();
    await this.#start('remove', () => removal.catch(() => undefined));
    return removal;
  }

  /** Runs the operation with the path of the ready file. Never downloads. */
  async use<Value>(signal: AbortSignal, operation: (file: string) => Promise<Value>): Promise<Value> {
    const { title, unavailable } = this.#options;
    signal.throwIfAborted();
    if (this.#disposed) throw unavailable(this.#closedMessage, 'none');
    this.#leases += 1;
    this.#status.publish({ inUse: true });
    try {
      const { state } = await raceSignal(this.status(), signal);
      if (state !== 'ready' || this.#job?.kind === 'remove')
        throw unavailable(`${title} is not ready`, 'none');
      return await operation(this.#installer.file);
    } finally {
      this.#leases -= 1;
      this.#status.publish({ inUse: this.#leases > 0 });
    }
  }

  async dispose(): Promise<void> {
    this.#disposed = true;
    await this.cancel();
    this.#status.close();
  }

  get #closedMessage(): string {
    return `${this.#options.title} manager closed`;
  }

  async #makeReady(): Promise<void> {
    const { noun, title, unavailable } = this.#options;
    const cancellations = this.#cancellations;
    do await this.#job?.done;
    while (this.#job);
    if (cancellations !== this.#cancellations) {
      throw unavailable(`${capitalized(noun)} download cancelled`, 'cancelled');
    }
    this.#outcome = 'none';
    await this.#start('install', (signal) => this.#installer.install(signal));
    if (this.snapshot().state !== 'ready') throw unavailable(`${title} is not ready`, this.#outcome);
  }

  #start(kind: Job['kind'], work: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const controller = new AbortController();
    const signal = anySignal(controller.signal, this.#options.signal);
    const done = work(signal)
      .catch((error: unknown) => this.#publishFailure(error, kind, signal.aborted))
      .finally(() => (this.#job = undefined));
    this.#job = { kind, controller, done };
    return done;
  }

  async #publishFailure(error: unknown, kind: Job['kind'], cancelled: boolean): Promise<void> {
    await this.#installer.cleanUpAfter(error);
    const failure = this.#options.failureOf(error) ?? downloadFailureOf(error);
    this.#outcome = cancelled ? 'cancelled' : failure;
    if (kind === 'install' && this.#isBackground && !cancelled && !this.#installer.awaitsCheck) {
      return this.#status.publishPartial(await this.#installer.partialSize().catch(() => 0));
    }
    this.#status.publish({
      ...(cancelled ? { state: 'paused', failure: 'none' } : { state: 'error', failure }),
      ...(error instanceof IntegrityError && { downloadedBytes: 0 }),
    });
  }
}

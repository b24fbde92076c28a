/*
 * Runs at most one background preparation and lets a newer download replace it. `begin` puts a
 * takeover into a serial queue, which keeps a matching run or cancels it, waits for its end and
 * starts the platform's preparer. When the process exits, its code becomes a recorded outcome, and
 * only then does the run count as over. Whether something is being prepared follows from the
 * queued takeovers and the current run together, and listeners hear of it when the answer changes.
 */
import { spawn } from 'node:child_process';
import { open, stat } from 'node:fs/promises';
import { setPriority } from 'node:os';
import path from 'node:path';
import type { DiagnosticAttributes, RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import { type Listener, ListenerSet } from '../contracts/values/listeners.ts';
import { type Clock, monotonicClock } from '../support/clock.ts';
import { SerialQueue } from '../support/serial-queue.ts';
import type { HostSystem } from '../../platform/ports.ts';
import { downloadTag, PREPARE_EXIT } from './helper-protocol.ts';
import { MacPreparer } from './preparation/mac.ts';
import type { Download, PreparingProcess, Spawn } from './preparation/process.ts';
import { type Lease, WindowsPreparer } from './preparation/windows.ts';
import { isNewerVersion } from '../contracts/desktop/versions.ts';

/**
 * Forms the end of the diagnostic code, as in `background-prepare-reused`.
 */
type Outcome = 'started' | 'completed' | 'cancelled' | 'skipped' | 'failed' | 'reused' | 'discarded';

interface PreparationOptions {
  readonly platform: HostSystem;
  readonly currentVersion: string;
  readonly handoffDirectory: string;
  readonly helper: string;
  readonly executable: string;
  /** Of a Windows installation with version folders. */
  readonly stateDirectory: string | null;
  readonly onDiagnostic: RecordDiagnostic;
  readonly spawn?: Spawn;
  readonly now?: Clock;
  readonly setPriority?: (pid: number, priority: number) => void;
  readonly openLease?: (file: string) => Promise<Lease>;
}

interface Running {
  readonly download: Download;
  readonly process: PreparingProcess;
  /** Settles after the outcome has been recorded. */
  readonly completion: Promise<void>;
  /**
   * Asks the process to end. That it has ended is told by `completion`.
   */
  cancel(): Promise<unknown>;
}

/** Prepares a downloaded update while the member works on, so that the restart that installs it is short. */
export class BackgroundUpdatePreparation {
  readonly #options: PreparationOptions;
  readonly #preparer: MacPreparer | WindowsPreparer;
  readonly #queue = new SerialQueue();
  readonly #changes = new ListenerSet<boolean>();
  #running: Running | null = null;
  /**
   * Takeovers queued or under way. They count as preparing before any process exists.
   */
  #waiting = 0;
  /**
   * The value listeners were last told.
   */
  #published = false;
  /**
   * Never reset: after a stop no further preparation starts.
   */
  #stopped = false;

  constructor(options: PreparationOptions) {
    // The given options are spread last, so a caller's `spawn`, `setPriority` or `openLease`
    // replaces the default.
    const tools = { spawn, setPriority, openLease: (file: string) => open(file, 'r+'), ...options };
    this.#options = options;
    this.#preparer =
      options.platform === 'darwin'
        ? new MacPreparer({ ...tools, folder: path.join(options.handoffDirectory, 'prepared') })
        : new WindowsPreparer(tools);
  }

  get preparedDirectory(): string | undefined {
    return this.#preparer instanceof MacPreparer ? this.#preparer.folder : undefined;
  }

  get preparing(): boolean {
    return this.#waiting > 0 || this.#running !== null;
  }

  subscribe(listener: Listener<boolean>): () => void {
    return this.#changes.add(listener);
  }

  /** Returns at once and never throws. The latest download takes over from any other. */
  begin(version: string, file: string): void {
    // Drops a version that is not newer without a diagnostic: 1.0.0 over an installed 1.0.0 does
    // nothing.
    if (this.#stopped || !isNewerVersion(version, this.#options.currentVersion)) return;
    // Counted before the work is queued, so `preparing` is already true when this method returns.
    this.#waiting += 1;
    this.#publish();
    void this.#queue.run(async () => {
      await this.#takeOver(version, file).catch(({ code }: NodeJS.ErrnoException) => {
        // Lets through short system codes such as `ENOENT`. Anything else is recorded as
        // `unknown`, which keeps free text out of the diagnostics.
        const reason = typeof code === 'string' && /^[A-Z0-9_]{1,32}$/.test(code) ? code : 'unknown';
        this.#record('failed', { targetVersion: version, reason });
      });
      // Lowered after the takeover has set `#running`. The other way round, listeners would hear a
      // false end between the two.
      this.#waiting -= 1;
      this.#publish();
    });
  }

  /** Waits, at normal priority, until no preparation runs. Never rejects. */
  async finishForRestart(): Promise<void> {
    // Lets queued takeovers finish first, so that the boost goes to the process that will really
    // run to the end.
    await this.#queue.idle();
    const undoBoost = await this.#running?.process.boost?.();
    await this.settled();
    await undoBoost?.();
  }

  async settled(): Promise<void> {
    // Loops because a download may arrive during either wait and start another run.
    while (this.preparing) {
      await this.#queue.idle();
      await this.#running?.completion;
    }
  }

  /** A quit does not wait: the process deletes its partial copy, or the next `cleanup` does. */
  stop(): void {
    this.#stopped = true;
    this.#running?.cancel().catch(() => undefined);
  }

  /** In the queue, so that a download that arrives meanwhile is not prepared into a folder that is being discarded. */
  cleanup(): Promise<void> {
    return this.#queue.run(async () => {
      // A running preparation is using the folder, so nothing is discarded under it.
      if (!(this.#preparer instanceof MacPreparer) || this.#running) return;
      const discarded = await this.#preparer.discardUnusable(this.#options.currentVersion);
      if (discarded) this.#record('discarded', discarded);
    });
  }

  async #takeOver(version: string, file: string): Promise<void> {
    // The stop may have come while this takeover stood in the queue.
    if (this.#stopped) return;
    const tag = downloadTag(await stat(file));
    const running = this.#running;
    // Both must match: the same version with another tag is a different file and is prepared anew.
    if (running?.download.version === version && running.download.tag === tag) return;
    await running?.cancel();
    // Waits until the old run has recorded its outcome and cleared `#running`. Starting earlier
    // would let that late clearing wipe out the new run.
    await running?.completion;
    if (!this.#stopped) await this.#start({ version, file, tag });
  }

  async #start(download: Download): Promise<void> {
    const { now = monotonicClock } = this.#options;
    const record = (outcome: Outcome, more?: DiagnosticAttributes) =>
      this.#record(outcome, { targetVersion: download.version, ...more });
    if (await this.#preparer.isPrepared(download)) return record('reused');
    const startedAt = now();
    const process = await this.#preparer.start(download);
    // The preparer has nothing to do for this kind of file, so no outcome is recorded.
    if (process === null) return;
    if (process === 'legacy-layout') return record('skipped', { reason: process });
    record('started');

    let isCancelled = false;
    const complete = async (code: number | null) => {
      // Tested before the cancel flag: a process that finished its work despite a cancel still
      // counts as completed.
      if (code === PREPARE_EXIT.PREPARED)
        record('completed', { durationms: Math.max(0, Math.round(now() - startedAt)) });
      else if (isCancelled || code === PREPARE_EXIT.CANCELLED) record('cancelled');
      else if (code === PREPARE_EXIT.BUSY) record('skipped', { reason: 'busy' });
      else if (code === PREPARE_EXIT.NO_SPACE) record('skipped', { reason: 'disk-space' });
      else {
        const reason = await process.failureReason?.();
        // A process that ended without an exit code is recorded as -1.
        record('failed', { exitcode: code ?? -1, ...(reason !== undefined && { reason }) });
      }
      // Cleared after the outcome is recorded, so the listeners' `false` comes last.
      this.#running = null;
      this.#publish();
    };
    const cancel = () => {
      // Set before the process is ended, because the exit code of a killed process alone would
      // read as a failure.
      isCancelled = true;
      return process.cancel();
    };
    this.#running = { download, process, cancel, completion: process.exitCode.then(complete) };
    // A quit may have come while the process was being started.
    if (this.#stopped) this.stop();
  }

  #publish(): void {
    // Two downloads begun in a row tell listeners `true` once.
    if (this.preparing === this.#published) return;
    this.#published = this.preparing;
    this.#changes.notify(this.#published);
  }

  #record(outcome: Outcome, attributes: DiagnosticAttributes): void {
    const { onDiagnostic, platform } = this.#options;
    onDiagnostic({
      level: outcome === 'failed' ? 'warning' : 'info',
      component: 'updater',
      code: `background-prepare-${outcome}`,
      attributes: { platform, ...attributes },
    });
  }
}

import type { Clock } from '../../support/clock.ts';

const RELOAD_WINDOW_MS = 60_000;
const MAX_RELOADS = 2;
/**
 * Deadlines that a loaded page has to mount: a minute in all, where a slow computer needs seconds. Several short ones,
 * since one that runs out while the computer sleeps gave the page no time.
 */
const MOUNT_DEADLINES = 4;

const CRASH_REASONS: ReadonlySet<string> = new Set([
  'crashed',
  'killed',
  'oom',
  'abnormal-exit',
  'launch-failed',
  'memory-eviction',
  'integrity-failure',
]);

type RecoveryPhase = 'loading' | 'ready' | 'unresponsive' | 'crashed' | 'recovering' | 'failed' | 'stopped';

export interface RecoverySnapshot {
  readonly phase: RecoveryPhase;
  readonly attempts: number;
}

interface RendererRecoveryOptions {
  readonly reload: () => Promise<unknown>;
  readonly available: () => boolean;
  readonly record: (code: string) => void;
  /** A monotonic clock in milliseconds. */
  readonly now: Clock;
  readonly deadline: (expire: () => void) => () => void;
  /** Ends the process of a page that hangs: it could load nothing else. */
  readonly endPage: () => Promise<void>;
  /** Shows the member, in place of the dead page, that it is left alone now. */
  readonly showStopped: () => void;
}

interface PendingReload {
  readonly result: Promise<boolean>;
  readonly settle: (recovered: boolean) => void;
  readonly cancelDeadline: () => void;
}

/** Brings back a page that crashed or hangs, but not for ever: one that keeps failing is left for the member to decide. */
export class RendererRecoveryController {
  readonly #options: RendererRecoveryOptions;
  #phase: RecoveryPhase = 'loading';
  #reloads: number[] = [];
  #pending: PendingReload | null = null;
  #loadFinished = false;
  #mounted = false;
  /** The page does not answer, or its last reload led nowhere. */
  #hangs = false;
  /** The process is being ended on purpose, so its end is no crash. */
  #ending = false;
  #showsStopped = false;
  #cancelHangDeadline: (() => void) | null = null;
  #cancelMountDeadline: (() => void) | null = null;
  /** Nothing has mounted since the last reload. */
  #triedAgain = false;

  constructor(options: RendererRecoveryOptions) {
    this.#options = options;
  }

  snapshot(): RecoverySnapshot {
    return { phase: this.#phase, attempts: this.#reloads.length };
  }

  navigationStarted(): void {
    this.#mounted = false;
    this.#cancelMountDeadline?.();
    this.#enterUnlessBusy('loading');
  }

  /** The document stands. Its scripts may still fail or wait for ever before they show anything. */
  loaded(): void {
    if (!this.#showsStopped) this.#awaitMount(MOUNT_DEADLINES);
  }

  /** The page's interface stands, not just its document. */
  mounted(): void {
    if (this.#phase === 'stopped') return;
    this.#mounted = true;
    this.#hangs = false;
    this.#triedAgain = false;
    this.#cancelMountDeadline?.();
    if (!this.#pending) this.#phase = 'ready';
    else if (this.#loadFinished) this.#complete(true);
  }

  unresponsive(): void {
    this.#enterUnlessBusy('unresponsive');
    this.#hangs = true;
    this.#cancelHangDeadline?.();
    this.#cancelHangDeadline = this.#options.deadline(() => {
      if (this.#phase === 'unresponsive') void this.reload(false);
    });
  }

  responsive(): void {
    this.#cancelHangDeadline?.();
    this.#hangs = false;
    if (this.#phase === 'unresponsive') this.#phase = this.#mounted ? 'ready' : 'loading';
  }

  crashed(reason: string): void {
    if (this.#phase === 'stopped' || this.#ending || !this.#options.available()) return;
    this.#mounted = false;
    this.#hangs = false;
    this.#phase = 'crashed';
    if (this.#pending) this.#complete(false);
    else if (CRASH_REASONS.has(reason)) return void this.reload(false);
    this.#leaveAlone();
  }

  /** Returns whether the page loaded and mounted again. */
  reload(manual = true): Promise<boolean> {
    if (this.#phase === 'stopped' || !this.#options.available()) return Promise.resolve(false);
    if (this.#pending) return this.#pending.result;
    const now = this.#options.now();
    this.#reloads = this.#reloads.filter((time) => now - time < RELOAD_WINDOW_MS);
    if (!manual && this.#reloads.length >= MAX_RELOADS) {
      this.#giveUp();
      return Promise.resolve(false);
    }
    this.#triedAgain = true;
    this.#reloads = [...this.#reloads, now].slice(-MAX_RELOADS);
    this.#phase = 'recovering';
    this.#showsStopped = false;
    this.#loadFinished = false;
    this.#mounted = false;
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const pending: PendingReload = {
      result: promise,
      settle: resolve,
      cancelDeadline: this.#options.deadline(() => {
        this.#hangs = true;
        this.#complete(false);
      }),
    };
    this.#pending = pending;
    this.#options.record(manual ? 'renderer-recovery-manual' : 'renderer-recovery-started');
    void this.#load(pending);
    return promise;
  }

  stop(): void {
    this.#complete(false);
    this.#phase = 'stopped';
  }

  #awaitMount(deadlines: number): void {
    this.#cancelMountDeadline?.();
    if (this.#mounted) return;
    this.#cancelMountDeadline = this.#options.deadline(() => {
      if (deadlines > 1) this.#awaitMount(deadlines - 1);
      else this.#neverMounted();
    });
  }

  #neverMounted(): void {
    if (this.#pending || this.#showsStopped || this.#phase === 'stopped' || !this.#options.available())
      return;
    this.#options.record('renderer-never-mounted');
    this.#hangs = true;
    if (this.#triedAgain) this.#giveUp();
    else void this.reload(false);
  }

  #giveUp(): void {
    this.#phase = 'failed';
    this.#options.record('renderer-recovery-limit-reached');
    void this.#endPage().then(() => this.#leaveAlone());
  }

  async #endPage(): Promise<void> {
    if (!this.#hangs) return;
    this.#ending = true;
    await this.#options.endPage();
    this.#ending = false;
    this.#hangs = false;
  }

  /** Once for each reload: the page that says so may crash as well. */
  #leaveAlone(): void {
    if (this.#showsStopped || this.#phase === 'stopped' || !this.#options.available()) return;
    this.#showsStopped = true;
    this.#options.showStopped();
  }

  async #load(pending: PendingReload): Promise<void> {
    await Promise.resolve();
    const current = () => this.#pending === pending;
    if (!current()) return;
    try {
      if (!this.#options.available()) throw new Error('The window is gone');
      await this.#endPage();
      if (!current()) return;
      await this.#options.reload();
    } catch {
      if (current()) this.#complete(false);
      return;
    }
    if (!current()) return;
    this.#loadFinished = true;
    if (this.#mounted) this.#complete(true);
  }

  #complete(recovered: boolean): void {
    const pending = this.#pending;
    if (!pending) return;
    this.#pending = null;
    pending.cancelDeadline();
    this.#phase = recovered ? 'ready' : 'failed';
    this.#options.record(recovered ? 'renderer-recovery-completed' : 'renderer-recovery-failed');
    pending.settle(recovered);
  }

  #enterUnlessBusy(phase: RecoveryPhase): void {
    if (!this.#pending && this.#phase !== 'stopped') this.#phase = phase;
  }
}

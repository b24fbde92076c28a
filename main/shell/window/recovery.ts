import type { Clock } from '../../support/clock.ts';

const RELOAD_WINDOW_MS = 60_000;
const MAX_RELOADS = 2;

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
}

interface PendingReload {
  readonly result: Promise<boolean>;
  readonly settle: (recovered: boolean) => void;
  readonly cancelDeadline: () => void;
}

/** Brings a crashed page back, but not for ever: a page that keeps crashing is left for the member to decide. */
export class RendererRecoveryController {
  readonly #options: RendererRecoveryOptions;
  #phase: RecoveryPhase = 'loading';
  #reloads: number[] = [];
  #pending: PendingReload | null = null;
  #loadFinished = false;
  #mounted = false;

  constructor(options: RendererRecoveryOptions) {
    this.#options = options;
  }

  snapshot(): RecoverySnapshot {
    return { phase: this.#phase, attempts: this.#reloads.length };
  }

  navigationStarted(): void {
    this.#mounted = false;
    this.#enterUnlessBusy('loading');
  }

  /** The page's interface stands, not just its document. */
  mounted(): void {
    if (this.#phase === 'stopped') return;
    this.#mounted = true;
    if (!this.#pending) this.#phase = 'ready';
    else if (this.#loadFinished) this.#complete(true);
  }

  unresponsive(): void {
    this.#enterUnlessBusy('unresponsive');
  }

  responsive(): void {
    if (this.#phase === 'unresponsive') this.#phase = this.#mounted ? 'ready' : 'loading';
  }

  crashed(reason: string): void {
    if (this.#phase === 'stopped' || !this.#options.available()) return;
    this.#mounted = false;
    this.#phase = 'crashed';
    if (this.#pending) this.#complete(false);
    else if (CRASH_REASONS.has(reason)) void this.reload(false);
  }

  /** Returns whether the page loaded and mounted again. */
  reload(manual = true): Promise<boolean> {
    if (this.#phase === 'stopped' || !this.#options.available()) return Promise.resolve(false);
    if (this.#pending) return this.#pending.result;
    const now = this.#options.now();
    this.#reloads = this.#reloads.filter((time) => now - time < RELOAD_WINDOW_MS);
    if (!manual && this.#reloads.length >= MAX_RELOADS) {
      this.#phase = 'failed';
      this.#options.record('renderer-recovery-limit-reached');
      return Promise.resolve(false);
    }
    this.#reloads = [...this.#reloads, now].slice(-MAX_RELOADS);
    this.#phase = 'recovering';
    this.#loadFinished = false;
    this.#mounted = false;
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const pending: PendingReload = {
      result: promise,
      settle: resolve,
      cancelDeadline: this.#options.deadline(() => this.#complete(false)),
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

  async #load(pending: PendingReload): Promise<void> {
    await Promise.resolve();
    const current = () => this.#pending === pending;
    if (!current()) return;
    try {
      if (!this.#options.available()) throw new Error('The window is gone');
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

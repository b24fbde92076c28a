import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { anySignal } from '../../support/wait.ts';

/** Leaves a second of the ten in which a prompt is taken or refused. */
const CLOUD_PATIENCE_MS = 9000;
/** What a decision gets even when those before it have used up its time. */
const MIN_CLOUD_PATIENCE_MS = 1000;
/** Over a slow line a new generation needs longer than a prompt can wait. */
const UNWATCHED_PATIENCE_MS = 90_000;

interface QueueOptions {
  readonly scheduler: Scheduler;
  readonly monotonic: Clock;
  readonly lifetime: AbortSignal;
}

/** A decision that nobody waits for may take long, until somebody waits behind it. */
export interface Background {
  readonly yieldsAfterMs: number;
}

/** The engine would only have to be started again if this were cut short sooner. */
export const RECONCILIATION: Background = { yieldsAfterMs: CLOUD_PATIENCE_MS };
/** A prompt that comes meanwhile asks for the same itself. */
export const SPARE_ATTEMPT: Background = { yieldsAfterMs: 2000 };

/** What one decision may wait for the backend, from its first call on. The engine's own start is not counted. */
export class CloudPatience {
  readonly #options: QueueOptions;
  readonly #end = new AbortController();
  #limitMs: number;
  #signal: AbortSignal | undefined;
  #startedAt = 0;
  #cancelTimer: (() => void) | undefined;

  constructor(options: QueueOptions, limitMs: number) {
    this.#options = options;
    this.#limitMs = limitMs;
  }

  get signal(): AbortSignal {
    if (!this.#signal) {
      this.#signal = anySignal(this.#options.lifetime, this.#end.signal);
      this.#startedAt = this.#options.monotonic();
      this.#schedule();
    }
    return this.#signal;
  }

  get isOver(): boolean {
    return this.#end.signal.aborted;
  }

  get waitedMs(): number {
    return this.#signal ? this.#options.monotonic() - this.#startedAt : 0;
  }

  shorten(limitMs: number): void {
    this.#limitMs = Math.min(this.#limitMs, limitMs);
    if (this.#signal) this.#schedule();
  }

  release(): void {
    this.#cancelTimer?.();
  }

  #schedule(): void {
    this.#cancelTimer?.();
    this.#cancelTimer = this.#options.scheduler.schedule(Math.max(0, this.#limitMs - this.waitedMs), () =>
      this.#end.abort(new DOMException('The backend did not answer in time.', 'TimeoutError')),
    );
  }
}

/** Runs one decision at a time, in the order asked for. A silent backend costs all who wait together ten seconds. */
export class DecisionQueue {
  readonly #options: QueueOptions;
  readonly #queue = new SerialQueue();
  /** Has the decision under way make room for one that somebody waits for. */
  #makeRoom: () => void = () => undefined;
  /** Decisions that somebody waits for, before their turn. */
  #awaited = 0;
  #wastedMs = 0;

  constructor(options: QueueOptions) {
    this.#options = options;
  }

  run<Value>(
    decide: (patience: CloudPatience) => Promise<Value> | Value,
    background?: Background,
  ): Promise<Value> {
    const { monotonic } = this.#options;
    const askedAt = monotonic();
    const wastedBefore = this.#wastedMs;
    if (!background) {
      this.#awaited += 1;
      this.#makeRoom();
    }
    return this.#queue.run(async () => {
      if (!background) this.#awaited -= 1;
      const waited = Math.min(this.#wastedMs - wastedBefore, monotonic() - askedAt);
      const patience = new CloudPatience(
        this.#options,
        background ? UNWATCHED_PATIENCE_MS : Math.max(MIN_CLOUD_PATIENCE_MS, CLOUD_PATIENCE_MS - waited),
      );
      this.#makeRoom = () => background && patience.shorten(background.yieldsAfterMs);
      if (this.#awaited > 0) this.#makeRoom();
      try {
        return await decide(patience);
      } finally {
        this.#makeRoom = () => undefined;
        patience.release();
        if (patience.isOver) this.#wastedMs += patience.waitedMs;
      }
    });
  }

  /** Settles when everything queued so far has ended. */
  idle(): Promise<void> {
    return this.#queue.idle();
  }
}

import type { Clock } from '../../support/clock.ts';
import { deadlineSignal, type Scheduler } from '../../support/deadline.ts';
import { SerialQueue } from '../../support/serial-queue.ts';

/** Leaves a second of the ten in which a prompt is taken or refused. */
const CLOUD_PATIENCE_MS = 9000;
/** What a decision gets even when those before it have used up its time. */
const MIN_CLOUD_PATIENCE_MS = 1000;

interface QueueOptions {
  readonly scheduler: Scheduler;
  readonly monotonic: Clock;
  readonly lifetime: AbortSignal;
}

/** What one decision may wait for the backend, from its first call on. The engine's own start is not counted. */
export class CloudPatience {
  readonly #options: QueueOptions;
  readonly #limitMs: number;
  #signal: AbortSignal | undefined;

  constructor(options: QueueOptions, limitMs: number) {
    this.#options = options;
    this.#limitMs = limitMs;
  }

  get signal(): AbortSignal {
    const { lifetime, scheduler } = this.#options;
    this.#signal ??= deadlineSignal(this.#limitMs, [lifetime], scheduler);
    return this.#signal;
  }

  /** How long the backend kept the decision waiting in vain. */
  get wastedMs(): number {
    return this.#signal?.aborted ? this.#limitMs : 0;
  }
}

/** Runs one decision at a time, in the order asked for. A silent backend costs all who wait together ten seconds. */
export class DecisionQueue {
  readonly #options: QueueOptions;
  readonly #queue = new SerialQueue();
  #wastedMs = 0;

  constructor(options: QueueOptions) {
    this.#options = options;
  }

  run<Value>(decide: (patience: CloudPatience) => Promise<Value> | Value): Promise<Value> {
    const { monotonic } = this.#options;
    const askedAt = monotonic();
    const wastedBefore = this.#wastedMs;
    return this.#queue.run(async () => {
      const waited = Math.min(this.#wastedMs - wastedBefore, monotonic() - askedAt);
      const patience = new CloudPatience(
        this.#options,
        Math.max(MIN_CLOUD_PATIENCE_MS, CLOUD_PATIENCE_MS - waited),
      );
      try {
        return await decide(patience);
      } finally {
        this.#wastedMs += patience.wastedMs;
      }
    });
  }

  /** Settles when everything queued so far has ended. */
  idle(): Promise<void> {
    return this.#queue.idle();
  }
}

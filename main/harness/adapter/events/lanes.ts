import { MAX_DELTA_LENGTH } from '../../../contracts/harness/limits.ts';
import type { TransportDelta } from '../../engine-transport.ts';

const MAX_LANES = 1024;
const MAX_LANE_ITEMS = 256;

interface LaneWork {
  run(): Promise<void>;
  /** Folds the next item into this one while it still waits. */
  absorb?(next: LaneWork): boolean;
}

/** A text delta that takes in the ones queued right behind it, so a burst of tokens costs one slot. */
export class QueuedTokenRun implements LaneWork {
  #event: TransportDelta;
  readonly #handle: (event: TransportDelta) => Promise<void>;

  constructor(event: TransportDelta, handle: (event: TransportDelta) => Promise<void>) {
    this.#event = event;
    this.#handle = handle;
  }

  run(): Promise<void> {
    return this.#handle(this.#event);
  }

  absorb(next: LaneWork): boolean {
    if (!(next instanceof QueuedTokenRun)) return false;
    const [held, added] = [this.#event, next.#event];
    const continues =
      held.messageId === added.messageId && held.partId === added.partId && held.channel === added.channel;
    if (!continues || held.delta.length + added.delta.length > MAX_DELTA_LENGTH) return false;
    this.#event = { ...held, delta: held.delta + added.delta };
    return true;
  }
}

interface Lane {
  /** The first one is running once `started` is set. */
  readonly items: LaneWork[];
  started: boolean;
  gap: boolean;
}

/**
 * Runs each chat's work in order, and no chat waits for another. A loss is reported at once, and again when the
 * lane has drained, so that a reload after that report sees all that was queued before it.
 */
export class SessionEventQueue {
  readonly #lanes = new Map<string, Lane>();
  readonly #signal: AbortSignal;
  readonly #onGap: (sessionId: string) => void;

  /** Work that has not started when `signal` aborts is dropped without a report. */
  constructor(signal: AbortSignal, onGap: (sessionId: string) => void) {
    this.#signal = signal;
    this.#onGap = onGap;
  }

  enqueue(sessionId: string, work: LaneWork): void {
    if (this.#signal.aborted) return;
    const lane = this.#lanes.get(sessionId);
    if (!lane) {
      if (this.#lanes.size >= MAX_LANES) this.#onGap(sessionId);
      else void this.#drain(sessionId, { items: [work], started: false, gap: false });
      return;
    }
    const waiting = lane.started && lane.items.length === 1 ? undefined : lane.items.at(-1);
    if (waiting?.absorb?.(work)) return;
    if (lane.items.length < MAX_LANE_ITEMS) lane.items.push(work);
    else if (!lane.gap) {
      lane.gap = true;
      this.#onGap(sessionId);
    }
  }

  async #drain(sessionId: string, lane: Lane): Promise<void> {
    this.#lanes.set(sessionId, lane);
    // Whoever reads the stream is never held up by handling.
    await Promise.resolve();
    lane.started = true;
    for (; lane.items[0] && !this.#signal.aborted; lane.items.shift()) {
      try {
        await lane.items[0].run();
      } catch {
        lane.gap = true;
        if (!this.#signal.aborted) this.#onGap(sessionId);
      }
    }
    this.#lanes.delete(sessionId);
    if (lane.gap && !this.#signal.aborted) this.#onGap(sessionId);
  }
}

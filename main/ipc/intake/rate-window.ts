import type { Clock } from '../../support/clock.ts';

/** The stretches of time within which reports are counted. A clock that goes back opens a new one. */
export class RateWindow {
  readonly #lengthMs: number;
  readonly #now: Clock;
  #start: number;

  constructor(lengthMs: number, now: Clock) {
    this.#lengthMs = lengthMs;
    this.#now = now;
    this.#start = now();
  }

  /** Whether a new stretch has begun with this moment. */
  renew(): boolean {
    const now = this.#now();
    if (now >= this.#start && now - this.#start < this.#lengthMs) return false;
    this.#start = now;
    return true;
  }
}

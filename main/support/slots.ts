import { raceSignal } from './wait.ts';

/** Runs at most so many tasks at once; the others wait in the order they came. */
export class Slots {
  readonly #waiting = new Set<() => void>();
  #free: number;

  constructor(count: number) {
    this.#free = count;
  }

  /** The signal ends only the wait. */
  async run<Value>(task: () => Promise<Value>, signal?: AbortSignal): Promise<Value> {
    const { promise: turn, resolve: admit } = Promise.withResolvers<void>();
    if (this.#free > 0) {
      this.#free -= 1;
      admit();
    } else this.#waiting.add(admit);
    try {
      await raceSignal(turn, signal);
      return await task();
    } finally {
      // One that is still waiting has no slot to give back.
      if (!this.#waiting.delete(admit)) this.#release();
    }
  }

  #release(): void {
    const [next] = this.#waiting;
    if (next && this.#waiting.delete(next)) next();
    else this.#free += 1;
  }
}

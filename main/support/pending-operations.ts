import { raceSignal } from './wait.ts';

/** The work that a service has started, so that its shutdown can wait for it. */
export class PendingOperations {
  readonly #running = new Set<Promise<unknown>>();

  get count(): number {
    return this.#running.size;
  }

  /** Returns the same promise, so the caller still sees its result or failure. */
  track<Value>(operation: Promise<Value>): Promise<Value> {
    const remove = () => void this.#running.delete(operation);
    this.#running.add(operation);
    operation.then(remove, remove);
    return operation;
  }

  /** True once nothing runs, work added meanwhile included; false when the signal aborts first. Never rejects. */
  async drain(signal?: AbortSignal): Promise<boolean> {
    try {
      while (this.#running.size > 0) await raceSignal(Promise.allSettled(this.#running), signal);
      return true;
    } catch {
      return false;
    }
  }
}

/** Runs tasks one after the other, in the order they came. A failed task fails its own caller only. */
export class SerialQueue {
  #last: Promise<unknown> = Promise.resolve();

  run<Value>(task: () => Promise<Value> | Value): Promise<Value> {
    const result = this.#last.then(task);
    this.#last = result.catch(() => undefined);
    return result;
  }

  /** Settles when everything queued so far has ended. */
  async idle(): Promise<void> {
    await this.#last;
  }
}

/** Shares one run between all who ask while it lasts; the next to ask afterwards starts a new one. */
export function shareInFlight<Value>(task: () => Promise<Value>): () => Promise<Value> {
  let current: Promise<Value> | undefined;
  return () => {
    current ??= task().finally(() => {
      current = undefined;
    });
    return current;
  };
}

/** A serial queue for each key; tasks of different keys run side by side. An idle key takes no memory. */
export class KeyedQueue<Key = string> {
  readonly #last = new Map<Key, Promise<unknown>>();

  run<Value>(key: Key, task: () => Promise<Value> | Value): Promise<Value> {
    const result = (this.#last.get(key) ?? Promise.resolve()).then(task);
    const release = () => {
      if (this.#last.get(key) === last) this.#last.delete(key);
    };
    const last = result.then(release, release);
    this.#last.set(key, last);
    return result;
  }

  isBusy(key: Key): boolean {
    return this.#last.has(key);
  }

  /** Settles when everything queued so far has ended. */
  async idle(): Promise<void> {
    await Promise.all(this.#last.values());
  }
}

export type Listener<Value> = (value: Value) => void;

/** Listeners that cannot disturb each other: each notice goes to those present when it began, and a throwing one stops no other. */
export class ListenerSet<Value> {
  readonly #listeners = new Set<{ readonly call: Listener<Value> }>();

  get size(): number {
    return this.#listeners.size;
  }

  /** Adds a listener and answers the function that removes exactly this registration; calling it twice is harmless. */
  add(call: Listener<Value>): () => void {
    const entry = { call };
    this.#listeners.add(entry);
    return () => void this.#listeners.delete(entry);
  }

  notify(value: Value): void {
    for (const { call } of Array.from(this.#listeners)) {
      try {
        call(value);
      } catch {
        // A listener's own fault; whoever notifies has no use for it.
      }
    }
  }

  clear(): void {
    this.#listeners.clear();
  }
}

export type Listener<Value> = (value: Value) => void;

/** Adds a listener and returns the function that removes it. */
export type Source<Value = unknown> = (listener: Listener<Value>) => () => void;

/**
 * A listener's own fault is reported, as with an event target, and the notifier never sees it. A page has the standard
 * `reportError`; the runtime's shell provides one that writes to the log.
 */
export function reportListenerFailure(error: unknown): void {
  (globalThis as { reportError?: (error: unknown) => void }).reportError?.(error);
}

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
      } catch (error) {
        reportListenerFailure(error);
      }
    }
  }

  clear(): void {
    this.#listeners.clear();
  }
}

/** Calls an observer whose failure must not fail the work that it is told about. */
export function ignoringFailure(notify: () => void): void {
  try {
    notify();
  } catch {
    // The work is done either way.
  }
}

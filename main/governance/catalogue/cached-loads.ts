import { SharedRuns } from '../../support/shared-runs.ts';

interface Entry<Value> {
  value: Value | undefined;
  users: number;
  dropped: boolean;
}

/** One kept value for each key. Concurrent callers share its load; a failure is never kept. */
export class CachedLoads<Value extends object> {
  readonly #entries = new Map<string, Entry<Value>>();
  readonly #runs = new SharedRuns<Value, Entry<Value>>();
  readonly #dispose: (value: Value) => void;

  /** `dispose` gets a value once it is dropped and nobody is still receiving it. */
  constructor(dispose: (value: Value) => void = () => undefined) {
    this.#dispose = dispose;
  }

  has(key: string): boolean {
    const entry = this.#entries.get(key);
    return entry !== undefined && (entry.value !== undefined || this.#runs.has(entry));
  }

  /** The value, when its load has finished. */
  peek(key: string): Value | undefined {
    return this.#entries.get(key)?.value;
  }

  /** Hands the value to `take`, which runs before the value can be disposed of. */
  async use<Result>(
    key: string,
    load: (signal: AbortSignal) => Promise<Value>,
    signal: AbortSignal | undefined,
    take: (value: Value) => Result,
  ): Promise<Result> {
    signal?.throwIfAborted();
    const entry = this.#entries.get(key) ?? { value: undefined, users: 0, dropped: false };
    this.#entries.set(key, entry);
    entry.users += 1;
    try {
      return take(
        entry.value ?? (await this.#runs.join(entry, (own) => this.#fill(entry, load, own), signal)),
      );
    } finally {
      entry.users -= 1;
      this.#disposeIfUnused(entry);
    }
  }

  /** Drops one key, or all. A load in flight goes on for those who already wait. */
  drop(key?: string): void {
    for (const [known, entry] of this.#entries) {
      if (key !== undefined && key !== known) continue;
      this.#entries.delete(known);
      entry.dropped = true;
      this.#disposeIfUnused(entry);
    }
  }

  async #fill(entry: Entry<Value>, load: (signal: AbortSignal) => Promise<Value>, signal: AbortSignal) {
    const value = await load(signal);
    // Everybody left this load, and a newer one may be filling the entry.
    if (signal.aborted) this.#dispose(value);
    else entry.value = value;
    return value;
  }

  #disposeIfUnused(entry: Entry<Value>): void {
    const { value, users, dropped } = entry;
    if (!dropped || users > 0 || value === undefined) return;
    entry.value = undefined;
    this.#dispose(value);
  }
}

/** A bounded map in the order of last touch; the entry that was left alone longest goes first. */
export class RecentMap<Value> {
  readonly #capacity: number;
  readonly #entries = new Map<string, Value>();

  constructor(capacity: number) {
    this.#capacity = capacity;
  }

  get(key: string): Value | undefined {
    return this.#entries.get(key);
  }

  /** Sets the entry as the newest, and answers the one that had to go for it. */
  touch(key: string, value: Value): Value | undefined {
    this.#entries.delete(key);
    this.#entries.set(key, value);
    if (this.#entries.size <= this.#capacity) return undefined;
    const [oldest] = this.#entries;
    if (!oldest) return undefined;
    this.#entries.delete(oldest[0]);
    return oldest[1];
  }

  delete(key: string): void {
    this.#entries.delete(key);
  }

  clear(): void {
    this.#entries.clear();
  }

  entries(): readonly (readonly [string, Value])[] {
    return [...this.#entries];
  }

  values(): Value[] {
    return [...this.#entries.values()];
  }
}

/** A Map that drops the key inserted first once it is over its capacity. Setting a known key keeps its place. */
export class BoundedMap<Key, Value> extends Map<Key, Value> {
  readonly #capacity: number;

  constructor(capacity: number) {
    super();
    this.#capacity = capacity;
  }

  override set(key: Key, value: Value): this {
    super.set(key, value);
    dropOldest(this, this.#capacity);
    return this;
  }
}

/** The same for a Set; good for "report this only once". */
export class BoundedSet<Value> extends Set<Value> {
  readonly #capacity: number;

  constructor(capacity: number) {
    super();
    this.#capacity = capacity;
  }

  override add(value: Value): this {
    super.add(value);
    dropOldest(this, this.#capacity);
    return this;
  }
}

function dropOldest<Key>(collection: Map<Key, unknown> | Set<Key>, capacity: number): void {
  for (const key of collection.keys()) {
    if (collection.size <= capacity) return;
    collection.delete(key);
  }
}

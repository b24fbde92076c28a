const SHARDS = 16;

/**
 * A map by identifier for many thousands of entries. The engine gives a table beyond some 4,000 entries a memory
 * mapping of its own, which costs far more than filling it; several smaller tables keep the cost per entry the same.
 */
export class IdMap<Value> {
  readonly #shards = Array.from({ length: SHARDS }, () => new Map<string, Value>());

  get(id: string): Value | undefined {
    return this.#shardOf(id).get(id);
  }

  /** Returns whether the identifier is new. */
  set(id: string, value: Value): boolean {
    const shard = this.#shardOf(id);
    const before = shard.size;
    return shard.set(id, value).size > before;
  }

  /** Identifiers often begin alike; their last characters differ. */
  #shardOf(id: string): Map<string, Value> {
    const mixed = id.charCodeAt(id.length - 1) * 7 + id.charCodeAt(id.length - 2);
    return this.#shards[mixed & (SHARDS - 1)]!;
  }
}

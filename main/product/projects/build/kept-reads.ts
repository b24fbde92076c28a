import type { Clock } from '../../../support/clock.ts';

const KEPT_READS = 4;
const FRESH_AFTER_MS = 60_000;

interface KeptRead {
  readonly revision: number;
  readonly at: number;
  readonly value: Promise<unknown>;
}

/** Cached cloud replies that views ask for after every change of an item. They serve until this desktop's automations change. */
export class BuildReadCache {
  readonly #reads = new Map<string, KeptRead>();
  readonly #revision: () => number;
  readonly #now: Clock;

  constructor(revision: () => number, now: Clock) {
    this.#revision = revision;
    this.#now = now;
  }

  /** With `fresh` an answer serves for a minute only. A null answer or a failure is never kept. */
  async keep<Value>(key: readonly string[], fresh: boolean, load: () => Promise<Value>): Promise<Value> {
    const revision = this.#revision();
    const at = this.#now();
    const name = JSON.stringify(key.map((part) => part.toLowerCase()));
    const kept = this.#reads.get(name);
    if (kept?.revision === revision && !(fresh && at - kept.at >= FRESH_AFTER_MS)) {
      return kept.value as Promise<Value>;
    }
    const value = Promise.resolve().then(load);
    const read: KeptRead = { revision, at, value };
    this.#reads.delete(name);
    this.#reads.set(name, read);
    for (const oldest of this.#reads.keys()) {
      if (this.#reads.size <= KEPT_READS) break;
      this.#reads.delete(oldest);
    }
    const forget = () => {
      if (this.#reads.get(name) === read) this.#reads.delete(name);
    };
    value.then((answer) => answer === null && forget(), forget);
    return value;
  }
}

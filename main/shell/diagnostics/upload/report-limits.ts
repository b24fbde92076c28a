const RECENT_MS = 60_000;
const MAX_RECENT = 20;
const HOUR_MS = 3_600_000;
const MAX_PERFORMANCE_PER_HOUR = 3;

/** Keeps a failure that repeats, or a slow computer, from filling the queue with the same news. */
export class ReportLimits {
  #recent = new Map<string, number>();
  #slow: readonly number[] = [];

  allows(key: string, slow: boolean, now: number): boolean {
    const within = (time: number, span: number) => time <= now && now - time < span;
    this.#recent = new Map([...this.#recent].filter(([, time]) => within(time, RECENT_MS)));
    if (this.#recent.has(key) || this.#recent.size >= MAX_RECENT) return false;
    if (!slow) return true;
    this.#slow = this.#slow.filter((time) => within(time, HOUR_MS));
    return this.#slow.length < MAX_PERFORMANCE_PER_HOUR;
  }

  count(key: string, slow: boolean, now: number): void {
    this.#recent.set(key, now);
    if (slow) this.#slow = [...this.#slow, now];
  }
}

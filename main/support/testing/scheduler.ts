import { vi } from 'vitest';
import type { Scheduler } from '../deadline.ts';

/** Timers that run out only when the test says so, while sockets and files stay real. */
export class ManualScheduler implements Scheduler {
  readonly #timers = new Set<{ readonly delay: number; readonly callback: () => void }>();

  get delays(): readonly number[] {
    return [...this.#timers].map(({ delay }) => delay);
  }

  schedule(delay: number, callback: () => void): () => void {
    const timer = { delay, callback };
    this.#timers.add(timer);
    return () => void this.#timers.delete(timer);
  }

  /** Waits for a timer of this delay and lets it run out. */
  async expire(delay: number): Promise<void> {
    const find = () => [...this.#timers].find((timer) => timer.delay === delay);
    await vi.waitUntil(find, { timeout: 20_000, interval: 2 });
    const timer = find()!;
    this.#timers.delete(timer);
    timer.callback();
  }
}

import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';

/** The timers of tasks whose agent asked to be woken later. */
export class RetryWakeups {
  readonly #timers = new Map<string, { readonly deadline: number; readonly cancel: () => void }>();
  readonly #now: Clock;
  readonly #scheduler: Scheduler;
  readonly #onDue: (taskId: string) => void;

  constructor(now: Clock, scheduler: Scheduler, onDue: (taskId: string) => void) {
    this.#now = now;
    this.#scheduler = scheduler;
    this.#onDue = onDue;
  }

  schedule(taskId: string, deadline: number): void {
    if (this.#timers.get(taskId)?.deadline === deadline) return;
    this.clear(taskId);
    const remaining = deadline - this.#now();
    if (!(remaining > 0)) return;
    const cancel = this.#scheduler.schedule(remaining, () => {
      this.#timers.delete(taskId);
      // No timer waits longer than about 25 days.
      if (deadline > this.#now()) this.schedule(taskId, deadline);
      else this.#onDue(taskId);
    });
    this.#timers.set(taskId, { deadline, cancel });
  }

  /** Timers pause while the computer sleeps, so a pass also looks at the clock. */
  overdue(): string[] {
    return [...this.#timers].flatMap(([taskId, { deadline }]) => (deadline <= this.#now() ? [taskId] : []));
  }

  clear(taskId: string): void {
    this.#timers.get(taskId)?.cancel();
    this.#timers.delete(taskId);
  }

  clearAll(): void {
    for (const taskId of this.#timers.keys()) this.clear(taskId);
  }
}

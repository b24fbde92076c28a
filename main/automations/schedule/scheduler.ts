/*
 * Decides when a pass runs and how long to sleep after it. Whatever calls for work goes through
 * wake, which renews the member's memory and the abort signal where needed and then either begins
 * a pass or, while one is at work, asks for one more. A pass takes the due runs first, then the
 * outbox, then the checks, and its result sets the timer for the next wake.
 */
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isAbortError } from '../../contracts/values/errors.ts';
import { systemClock } from '../../support/clock.ts';
import { systemScheduler } from '../../support/deadline.ts';
import { ScheduledChecks } from './checks.ts';
import { startDueRuns } from './due-runs.ts';
import type { SchedulerOptions } from './options.ts';
import { Outbox } from './outbox.ts';
import { Pass } from './pass.ts';

const MIN_SLEEP_MS = 1000;
const MAX_SLEEP_MS = 60_000;

const memoryOf = (scope: LocalDataScope | null, wake: () => void) => ({
  scope,
  checks: new ScheduledChecks(wake),
  outbox: new Outbox(),
});

/** Runs the member's timed automations from this computer, in passes that never overlap. */
export class TaskRecurrenceScheduler {
  readonly #options: Required<SchedulerOptions>;
  #member = memoryOf(null, () => this.wake());
  #generation = new AbortController();
  #unsubscribe: (() => void) | null = null;
  #cancelTimer: (() => void) | null = null;
  #isActive = false;
  #isBusy = false;
  #again = false;

  constructor(options: SchedulerOptions) {
    this.#options = { now: systemClock, timers: systemScheduler, ...options };
  }

  start(): void {
    if (this.#isActive) return;
    this.#isActive = true;
    this.#unsubscribe = this.#options.subscribe(() => this.wake());
    this.wake();
  }

  stop(): void {
    // Cleared first, so that a wake set off by the steps below returns at once.
    this.#isActive = false;
    this.#generation.abort();
    this.#member.checks.keepOnly([]);
    this.#unsubscribe?.();
    this.#cancelTimer?.();
  }

  /** After a change of automations: what a running pass has read is outdated. */
  invalidate(): void {
    this.#generation.abort();
    this.wake();
  }

  wake(): void {
    if (!this.#isActive) return;
    this.#cancelTimer?.();
    const scope = this.#options.scope();
    if (!scope || !scopesEqual(scope, this.#member.scope)) {
      this.#member.checks.keepOnly([]);
      this.#member = memoryOf(scope, () => this.wake());
      this.#generation.abort();
    }
    // An aborted controller stays aborted, so the next pass needs a new one.
    if (this.#generation.signal.aborted) this.#generation = new AbortController();
    if (!scope) return;
    // A flag and not a count: five wakes during a pass lead to one more.
    this.#again = this.#isBusy;
    if (!this.#isBusy) void this.#run(scope, this.#generation.signal);
  }

  async #run(scope: LocalDataScope, signal: AbortSignal): Promise<void> {
    this.#isBusy = true;
    const sleep = await this.#pass(scope, signal);
    // Cleared before wake, which would otherwise only ask for another pass and begin none.
    this.#isBusy = false;
    // After stop the signal is aborted too, and wake then returns without setting a timer.
    if (this.#again || signal.aborted) this.wake();
    else this.#cancelTimer = this.#options.timers.schedule(sleep, () => this.wake());
  }

  /** Returns how long to sleep. Never rejects. */
  async #pass(scope: LocalDataScope, signal: AbortSignal): Promise<number> {
    const local = this.#options.local();
    if (!local || !scopesEqual(local.scope, scope)) return MAX_SLEEP_MS;
    const { checks, outbox } = this.#member;
    const pass = new Pass(this.#options, local, signal);
    try {
      const { nextRun, dueChecks } = await startDueRuns(pass, checks);
      // Checks may take long, so everything else goes first; and they do not depend on what it comes to.
      const [offered] = await Promise.allSettled([outbox.work(pass)]);
      await checks.run(pass, dueChecks);
      // Held back until the checks have run, then handed to the catch below.
      if (offered.status === 'rejected') throw offered.reason;
      // A run 20 seconds away gives 20,000, one already past gives 1,000, and one tomorrow gives
      // 60,000.
      return Math.min(MAX_SLEEP_MS, Math.max(MIN_SLEEP_MS, nextRun - this.#options.now()));
    } catch (error) {
      if (!signal.aborted && !isAbortError(error)) pass.diagnose('automation_reconcile_failed');
      return MAX_SLEEP_MS;
    }
  }
}

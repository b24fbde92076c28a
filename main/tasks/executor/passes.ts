/*
 * Turns changes in the session, local data, engine, folders and system presence, and a timer, into
 * passes over the executor's work. Each wake first brings the state in line with the current
 * access, then starts a pass or notes that one more is wanted. A pass runs recovery and the due
 * list side by side, then the pending relaunches, and its end sets the next timer. Shutdown stops
 * new passes and waits for tracked operations; stop also drops the subscriptions and what was
 * remembered of the scope.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import type { LocalDataAccess } from '../../local-data/runtime.ts';
import { subscribeSchedulerData } from '../../local-data/scheduler-data.ts';
import { TaskRunContext } from '../access/run-context.ts';
import { recoveryPass } from '../recovery/pass.ts';
import { relaunchPending } from '../recovery/relaunch.ts';
import { suspendRuns } from '../runs/interruption.ts';
import { launchDueTasks } from './due-list.ts';
import type { TaskRelay } from './options.ts';
import type { ExecutorState } from './state.ts';

const PASS_INTERVAL_MS = 30_000;

/** Decides when the executor looks for work. One pass runs at a time; the wakes during it make one more. */
export class ExecutorPasses {
  readonly #state: ExecutorState;
  /** A pass must not inherit the request of whoever woke it. */
  readonly #outsideRequests = AsyncLocalStorage.snapshot();
  #disposers: (() => void)[] = [];
  #access: LocalDataAccess | null = null;
  #isBusy = false;
  #isWakeRequested = false;
  #cancelTimer: (() => void) | undefined;
  #drain: Promise<boolean> | undefined;

  constructor(state: ExecutorState) {
    this.#state = state;
  }

  attach(relay: TaskRelay): void {
    const state = this.#state;
    const { localData, session, presence, subscribeFolderChanges } = state.options;
    // Set before the subscriptions, because state.access is null without a relay and #followEngine
    // reads it at once.
    state.relay = relay;
    this.#disposers = [
      subscribeSchedulerData(localData, state.wake),
      session.subscribe(state.wake),
      localData.subscribe(() => {
        const { access } = state;
        // Local data can change often, so this wakes only when a deferred activation has become
        // possible.
        if (!state.waitingForActivation || !access || !state.activationReady(access)) return;
        state.waitingForActivation = false;
        this.wake();
      }),
      this.#followEngine(),
      subscribeFolderChanges(() => {
        state.preparations.forget('folder');
        if (state.holds.foldersChanged()) state.retryDueList();
      }),
      presence.subscribe((change) => (change === 'suspend' ? suspendRuns(state) : this.wake())),
    ];
    this.wake();
  }

  wake(): void {
    const state = this.#state;
    if (!state.takesWork) return;
    this.#followScope();
    // The change that ends the validation wakes again.
    if (state.options.session.snapshot.validation) return;
    // Several wakes during a pass leave a single flag, and the wake that starts a pass clears it.
    this.#isWakeRequested = this.#isBusy;
    if (this.#isBusy) return;
    this.#cancelTimer?.();
    const run = TaskRunContext.tryOpen(state);
    if (!run) return;
    this.#isBusy = true;
    void state.operations.track(this.#outsideRequests(() => this.#poll(run)).finally(() => this.#planNext()));
  }

  /** Takes no new work. True when what runs has ended before the signal. */
  beginShutdown(signal: AbortSignal): Promise<boolean> {
    // A repeated call gets the first drain, and its own signal has no effect.
    this.#drain ??= this.#drainWork(signal);
    return this.#drain;
  }

  stop(): void {
    this.#state.relay = null;
    this.#state.forgetScope();
    this.#access = null;
    this.#cancelTimer?.();
    for (const dispose of this.#disposers.splice(0)) dispose();
  }

  #followEngine(): () => void {
    const state = this.#state;
    const { runtime } = state.options;
    const readyGeneration = () => {
      const { access } = state;
      return access && runtime.isReadyForScope(access.scope) ? runtime.generation : null;
    };
    // Example: going from generation 3 to null does not wake, from null to 4 does, and a further
    // status at 4 does not. A return to readiness wakes even under the same generation.
    let known = readyGeneration();
    return runtime.subscribeStatus(() => {
      const before = known;
      known = readyGeneration();
      if (known !== null && known !== before) this.wake();
    });
  }

  #followScope(): void {
    const state = this.#state;
    const { access } = state;
    if (this.#access ? state.sameAccess(this.#access) : access === null) return;
    this.#access = access;
    // Must come before the marking below, because it clears the urgent keys.
    state.forgetScope();
    if (access) for (const key of state.journal(access).unfinishedKeys()) state.keys.markUrgent(key);
  }

  async #poll(run: TaskRunContext): Promise<void> {
    const { state } = run;
    const report = (stage: string) => (error: unknown) => {
      if (run.isOfCurrentScope) state.reports.failure(error, stage);
    };
    // Whoever woke the executor finishes its own step first.
    await Promise.resolve();
    if (state.asleep) return;
    // Each half catches its own failure, so neither keeps the other or the relaunches from
    // running.
    await Promise.all([
      recoveryPass(run).catch(report('recovery')),
      launchDueTasks(run).catch(report('due_list')),
    ]);
    await relaunchPending(run);
  }

  #planNext(): void {
    const state = this.#state;
    this.#isBusy = false;
    if (!state.takesWork) return;
    // A hold that ends in 12 s gives 12,000 ms. Without one the value is Infinity, and the
    // interval of 30,000 ms applies.
    const delay = Math.min(PASS_INTERVAL_MS, state.holds.untilNextEnd);
    this.#cancelTimer = state.scheduler.schedule(delay, state.wake);
    if (this.#isWakeRequested) this.wake();
  }

  async #drainWork(signal: AbortSignal): Promise<boolean> {
    const state = this.#state;
    state.draining = true;
    state.wakeups.clearAll();
    this.#cancelTimer?.();
    if (await state.operations.drain(signal)) return true;
    // Logged before the abort, which raises the generation: the entry names the one under which
    // the work was pending.
    state.reports.log('warning', 'shutdown-drain-expired', {
      generation: state.generation,
      pendingOperations: state.operations.count,
      ...state.keys.counts,
    });
    state.abort();
    return false;
  }
}

/*
 * Keeps one timer that leads either to a cheap head check or to a full refresh. Snapshots arrive
 * through the subscription and from finished refreshes; a changed scope, phase or retry drops the
 * timer, updates the failure count and the time of the last full check, and sets a new timer from
 * them. Outside requests go the same way as those of the timer and join a refresh under way. Each
 * running task has its own abort controller, by which it later tells whether it is still the
 * current one.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { scopesEqual } from '../../contracts/cloud/local-data.ts';
import { ignoringFailure } from '../../contracts/values/listeners.ts';
import type { Clock } from '../../support/clock.ts';
import type { HeadStatus } from '../runtime/head-check.ts';
import type { LocalDataSnapshot } from '../runtime/snapshot.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';

export type RefreshReason = 'periodic' | 'head' | 'resume';

/** What the schedule needs of the local data runtime. */
export interface ScheduledLocalData {
  readonly snapshot: LocalDataSnapshot;
  readonly access: object | null;
  readonly headChecksSupported: boolean;
  subscribe(listener: (snapshot: LocalDataSnapshot) => void): () => void;
  refresh(signal: AbortSignal): Promise<LocalDataSnapshot>;
  checkHead(signal: AbortSignal): Promise<HeadStatus>;
}

export interface RefreshLifecycleOptions {
  readonly localData: ScheduledLocalData;
  readonly scheduler?: Scheduler;
  readonly random?: () => number;
  /** In milliseconds since 1970. */
  readonly now?: Clock;
  readonly minimumIntervalMilliseconds?: number;
  readonly maximumIntervalMilliseconds?: number;
  readonly backstopMinimumIntervalMilliseconds?: number;
  readonly backstopMaximumIntervalMilliseconds?: number;
  readonly onRefreshFailure?: (reason: RefreshReason, error: unknown) => void;
  /** Now and then, for what only the cloud knows and no refresh brings. */
  readonly onBackstop?: () => void;
}

interface Interval {
  readonly minimum: number;
  readonly maximum: number;
}

/**
 * Picked by the number of failures in a row, from the first to the last, which then repeats.
 */
const RETRY_DELAYS = [2_000, 5_000, 10_000, 30_000, 60_000];
/** Without a first copy every list is empty, and the member watches for the network to come back. */
const MAX_FIRST_LOAD_DELAY = 10_000;
/**
 * Head checks fill the time between full refreshes. A change they find waits until the longer of
 * these two times has passed since the last full check.
 */
const HEAD_CHECK_INTERVAL_MILLISECONDS = 15_000;
const HEAD_FULL_CHECK_MILLISECONDS = 60_000;
/**
 * The longest delay a Node timer takes; a larger one would fire almost at once. A wait cut down to
 * this fires early, and the request then finds the pause unfinished and sets a timer for the rest.
 */
const MAX_TIMER_MS = 2_147_483_647;

/** Decides when the local data is refreshed. There is one timer, one refresh and one head check at a time. */
export class DesktopLocalDataRefreshLifecycle {
  readonly #localData: ScheduledLocalData;
  readonly #scheduler: Scheduler;
  readonly #random: () => number;
  readonly #now: Clock;
  readonly #interval: Interval;
  readonly #backstop: Interval;
  readonly #onRefreshFailure: RefreshLifecycleOptions['onRefreshFailure'];
  readonly #onBackstop: RefreshLifecycleOptions['onBackstop'];
  #unsubscribe: (() => void) | null = null;
  #cancelTimer: (() => void) | null = null;
  #refreshing: { readonly done: Promise<unknown>; readonly abort: AbortController } | null = null;
  #headCheck: AbortController | null = null;
  #observed: LocalDataSnapshot | null = null;
  /**
   * Transient failures in a row, from 0 to the number of retry delays. Above 0, retries take the
   * place of head checks and ordinary intervals.
   */
  #failures = 0;
  /**
   * Null until the first fresh snapshot or finished refresh of this scope.
   */
  #lastFullCheck: number | null = null;
  #lastBackstopWork: number | null = null;
  #headChanged = false;
  #backstopInterval: number;

  constructor(options: RefreshLifecycleOptions) {
    this.#localData = options.localData;
    this.#scheduler = options.scheduler ?? systemScheduler;
    this.#random = options.random ?? Math.random;
    this.#now = options.now ?? Date.now;
    this.#interval = checkedInterval(
      options.minimumIntervalMilliseconds ?? 60_000,
      options.maximumIntervalMilliseconds ?? 90_000,
    );
    this.#backstop = checkedInterval(
      options.backstopMinimumIntervalMilliseconds ?? 270_000,
      options.backstopMaximumIntervalMilliseconds ?? 330_000,
    );
    // Holds until the first full check draws a random length.
    this.#backstopInterval = this.#backstop.minimum;
    this.#onRefreshFailure = options.onRefreshFailure;
    this.#onBackstop = options.onBackstop;
  }

  start(): void {
    // The subscription tells the present state at once, and by then this must count as running.
    if (this.#unsubscribe !== null) return;
    this.#unsubscribe = () => undefined;
    this.#unsubscribe = this.#localData.subscribe((snapshot) => this.#observe(snapshot));
  }

  stop(): void {
    // With the subscription gone the lifecycle no longer counts as running, so a refresh or check
    // that settles later sets no new timer.
    this.#unsubscribe?.();
    this.#unsubscribe = null;
    this.#abortAll();
    this.#observed = null;
    this.#forgetHistory();
  }

  /**
   * A caller that joins a running refresh gets 'coalesced' however that one ends; the wait itself
   * doesn't reject, because the refresh handles its own errors.
   */
  async request(reason: RefreshReason): Promise<'refreshed' | 'coalesced' | 'skipped'> {
    if (!this.#isRunning) return 'skipped';
    if (this.#refreshing !== null) {
      await this.#refreshing.done;
      return 'coalesced';
    }
    if (!this.#canRefresh()) return 'skipped';
    // Even an explicit request doesn't break a pause that the server asked for. It only makes sure
    // that a timer is set for its end.
    if (this.#cooldown() > 0) {
      this.#schedule();
      return 'skipped';
    }
    // The full refresh answers what the timer and the head check were for, so both are given up.
    this.#stopTimer();
    this.#headCheck?.abort();
    const abort = new AbortController();
    const done = this.#refresh(reason, abort);
    this.#refreshing = { done, abort };
    return done;
  }

  get #isRunning(): boolean {
    return this.#unsubscribe !== null;
  }

  async #refresh(reason: RefreshReason, abort: AbortController): Promise<'refreshed' | 'skipped'> {
    const before = this.#localData.snapshot;
    let outcome: 'refreshed' | 'skipped' = 'skipped';
    try {
      // Gives the caller time to store this refresh as the running one. Otherwise a snapshot
      // published right at its start would find nothing busy and set a timer beside it.
      await nextTurn();
      const snapshot = await this.#localData.refresh(abort.signal);
      if (!abort.signal.aborted) {
        // If the subscription has already told this phase and retry, this returns early, so one
        // failure isn't counted twice.
        this.#observe(snapshot);
        if (snapshot.phase === 'fresh') outcome = 'refreshed';
        else this.#report(reason, snapshot.errorCode ?? 'refresh_unavailable');
      }
    } catch (error) {
      if (!abort.signal.aborted) {
        // Nothing was even tried, so there is no failure to wait longer for.
        if (this.#localData.snapshot.sequence === before.sequence) this.#failures = 0;
        this.#report(reason, error);
      }
    }
    // After an abort another refresh may have taken this place, and it must not be cleared by the
    // old one.
    if (this.#refreshing?.abort === abort) this.#refreshing = null;
    // A failed attempt counts too: later intervals start from here. The failure count is left
    // alone, so the retry delays still apply.
    if (!abort.signal.aborted) this.#markFullCheck();
    this.#schedule();
    return outcome;
  }

  #observe(snapshot: LocalDataSnapshot): void {
    const previous = this.#observed;
    this.#observed = snapshot;
    // The first snapshot has nothing to compare with, so it passes as a new scope unless it has
    // none. Work is aborted only if there was an earlier snapshot, as it may belong to the scope
    // before.
    if (!scopesEqual(previous?.scope ?? null, snapshot.scope)) {
      this.#forgetHistory();
      if (previous !== null) this.#abortAll();
      this.#stopTimer();
    } else if (previous?.phase === snapshot.phase && sameRetry(previous, snapshot)) {
      return;
    }
    // Whatever the pending timer was set for came from the earlier state, and a timer left in
    // place would keep a new one from being set.
    this.#stopTimer();
    const { phase, refreshRetry, errorCode } = snapshot;
    if (phase === 'fresh') {
      this.#failures = 0;
      this.#markFullCheck();
      this.#workOnBackstop();
    } else if (phase === 'stale' || phase === 'empty') {
      // A failure without retry details is transient only if it has no error code either. One with
      // just a code, or with a deferred retry, resets the count and gets no quick retries.
      const isTransient =
        refreshRetry === undefined ? errorCode === undefined : refreshRetry.kind === 'transient';
      this.#failures = isTransient ? Math.min(this.#failures + 1, RETRY_DELAYS.length) : 0;
    }
    this.#schedule();
  }

  /**
   * May be called after any step: it does nothing if a timer, a refresh or a check is already
   * there, or if no refresh is possible now.
   */
  #schedule(): void {
    const isBusy = this.#cancelTimer !== null || this.#refreshing !== null || this.#headCheck !== null;
    if (!this.#isRunning || isBusy || !this.#canRefresh()) return;
    const { delay, action } = this.#nextStep();
    // A pause of 600 seconds outweighs an ordinary delay of 75, while a pause that has run out
    // adds nothing.
    const wait = Math.min(Math.max(delay, this.#cooldown()), MAX_TIMER_MS);
    this.#cancelTimer = this.#scheduler.schedule(wait, () => {
      // Cleared before the action, since what follows would otherwise take the fired timer for a
      // pending one.
      this.#cancelTimer = null;
      if (action === 'check') void this.#checkHead();
      else void this.request(action).then(() => this.#schedule());
    });
  }

  /**
   * Failures come first, then runtimes that can't check the head, then a change already known, and
   * last the choice between another check and the backstop.
   */
  #nextStep(): { readonly delay: number; readonly action: 'check' | RefreshReason } {
    const fraction = Math.min(Math.max(this.#random(), 0), 1);
    const longest = this.#localData.snapshot.phase === 'empty' ? MAX_FIRST_LOAD_DELAY : Infinity;
    const retryDelay = RETRY_DELAYS[this.#failures - 1];
    if (retryDelay !== undefined) {
      // The factor runs from 0.8 to 1.2, so 5,000 becomes 4,000 to 6,000. The outer limit keeps
      // the longest delay between 48,000 and 60,000.
      return {
        delay: Math.min(60_000, Math.floor(Math.min(retryDelay, longest) * (0.8 + 0.4 * fraction))),
        action: 'periodic',
      };
    }
    if (!this.#canCheckHead()) return { delay: spread(this.#interval, fraction), action: 'periodic' };
    // Without a full check so far, the whole backstop interval is still ahead.
    const sinceFullCheck = this.#lastFullCheck === null ? 0 : this.#since(this.#lastFullCheck);
    const untilBackstop = Math.max(0, this.#backstopInterval - sinceFullCheck);
    // With the last full check 15 seconds ago the refresh waits 45 more, or less if the backstop
    // comes first.
    if (this.#headChanged) {
      const untilAllowed = Math.max(0, HEAD_FULL_CHECK_MILLISECONDS - sinceFullCheck);
      return { delay: Math.min(untilBackstop, untilAllowed), action: 'head' };
    }
    // A check is only worth it if the backstop is further off than one check interval. At exactly
    // 15 seconds left, the next step is the full refresh.
    if (untilBackstop > HEAD_CHECK_INTERVAL_MILLISECONDS) {
      return { delay: HEAD_CHECK_INTERVAL_MILLISECONDS, action: 'check' };
    }
    return { delay: untilBackstop, action: 'periodic' };
  }

  async #checkHead(): Promise<void> {
    // The phase or the retry may have changed since the timer was set, and then another step is
    // due.
    if (!this.#isRunning || !this.#canCheckHead()) return this.#schedule();
    const abort = new AbortController();
    this.#headCheck = abort;
    // Stays like this if the check throws. A failed check therefore leads to a full refresh once a
    // minute has passed since the last one.
    let status: HeadStatus = 'unknown';
    try {
      await nextTurn();
      status = await this.#localData.checkHead(abort.signal);
    } catch (error) {
      if (!abort.signal.aborted) this.#report('head', error);
    }
    // Has to happen before the scheduling below, which would take a finished check for a running
    // one.
    if (this.#headCheck === abort) this.#headCheck = null;
    if (!abort.signal.aborted && this.#isRunning) {
      // Remembered even when a refresh isn't due yet, so that the next timer is set for the
      // earliest time allowed.
      if (status === 'changed') this.#headChanged = true;
      const isDue =
        this.#lastFullCheck === null || this.#since(this.#lastFullCheck) >= HEAD_FULL_CHECK_MILLISECONDS;
      const isWanted = isDue && (status === 'changed' || status === 'unknown');
      // What was lost must not show for longer than it takes to make sure.
      if (isWanted || status === 'behind') await this.request('head');
    }
    this.#schedule();
  }

  /** The first time only starts the clock: what was shown at the start has just been read. */
  #workOnBackstop(): void {
    const last = this.#lastBackstopWork;
    // Fresh snapshots can come much more often than this work is wanted, so those within the
    // shortest backstop interval are passed over.
    if (last !== null && this.#since(last) < this.#backstop.minimum) return;
    this.#lastBackstopWork = this.#now();
    if (last === null || this.#onBackstop === undefined) return;
    // Runs after the snapshot has been dealt with, and asks again whether the lifecycle is
    // running, because it may be stopped in between.
    setImmediate(() => {
      if (this.#isRunning) ignoringFailure(() => this.#onBackstop?.());
    });
  }

  /**
   * Starts the intervals anew and forgets a known change, which the full check has covered. The
   * backstop length is drawn afresh each time.
   */
  #markFullCheck(): void {
    this.#lastFullCheck = this.#now();
    this.#headChanged = false;
    this.#backstopInterval = spread(this.#backstop, this.#random());
  }

  #canRefresh(): boolean {
    const { access, snapshot } = this.#localData;
    // Other phases, such as a refresh already under way in the runtime, set no timer; the next
    // snapshot does.
    return access !== null && ['fresh', 'stale', 'empty'].includes(snapshot.phase);
  }

  #canCheckHead(): boolean {
    const { headChecksSupported, snapshot } = this.#localData;
    const isPublished = snapshot.phase === 'fresh' || snapshot.phase === 'stale';
    // As long as a retry is outstanding only a full refresh can settle it, so no cheap check is
    // made.
    return headChecksSupported && isPublished && snapshot.refreshRetry === undefined;
  }

  /** What a clock that was set back puts into the future is long ago, or nothing would be read until then. */
  #since(time: number): number {
    const elapsed = this.#now() - time;
    return elapsed < 0 ? Infinity : elapsed;
  }

  /** How long the server asked to be left alone. */
  #cooldown(): number {
    const notBefore = this.#localData.snapshot.refreshRetry?.notBefore;
    return notBefore === undefined ? 0 : Math.max(0, notBefore - this.#now());
  }

  #report(reason: RefreshReason, error: unknown): void {
    ignoringFailure(() => this.#onRefreshFailure?.(reason, error));
  }

  #abortAll(): void {
    this.#stopTimer();
    this.#refreshing?.abort.abort();
    // The places are freed at once, before the aborted work has settled. New work can start right
    // away, and the old finds by its controller that it is no longer current.
    this.#refreshing = null;
    this.#headCheck?.abort();
    this.#headCheck = null;
  }

  #stopTimer(): void {
    this.#cancelTimer?.();
    this.#cancelTimer = null;
  }

  #forgetHistory(): void {
    this.#failures = 0;
    this.#lastFullCheck = null;
    // With this gone, the first fresh snapshot of the next scope only starts the backstop clock
    // again.
    this.#lastBackstopWork = null;
    this.#headChanged = false;
  }
}

function checkedInterval(minimum: number, maximum: number): Interval {
  // The finite check also turns away NaN, which would pass both comparisons. Equal bounds are
  // allowed and give a fixed interval.
  if (!Number.isFinite(minimum) || !Number.isFinite(maximum) || minimum <= 0 || maximum < minimum) {
    throw new TypeError('Desktop refresh interval is invalid.');
  }
  return { minimum, maximum };
}

/** So that the devices of an organization don't all ask at once. */
function spread({ minimum, maximum }: Interval, fraction: number): number {
  // For 270,000 to 330,000 a fraction of 0.5 gives 300,000.
  return minimum + Math.floor(fraction * (maximum - minimum));
}

function sameRetry(
  { refreshRetry: left }: LocalDataSnapshot,
  { refreshRetry: right }: LocalDataSnapshot,
): boolean {
  // Two snapshots without a retry are equal here, while a new end of the pause makes a difference
  // even if phase and kind stay the same.
  return left?.kind === right?.kind && left?.notBefore === right?.notBefore;
}

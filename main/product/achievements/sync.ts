/*
 * Exchanges unlocks with the backend, with at most one timer or one request at a time, by a
 * schedule kept in the local store. Activity, store and session changes all lead to `wake`, which
 * stops a request that no longer fits or lets `#plan` set a timer or start `#flush`. A flush
 * stores the answer, or `#defer` writes a delay, and then `wake` plans the next round. Because the
 * planned time is stored, frequent wakes do not push it back.
 */
import {
  AchievementSyncError,
  type AchievementSyncRepository,
  type AchievementSyncRequest,
} from '../../cloud/edge.ts';
import { ACHIEVEMENT_RULE_VERSION } from '../../contracts/achievements/keys.ts';
import type { AchievementAccess, DeliveryItem, SyncState } from '../../local-data/achievements.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';
import type { ProductLocalData } from '../context/local-data.ts';
import type { AchievementSession, LocalAchievementService, AchievementDiagnostic } from './service.ts';

const MINUTE = 60_000;
const RESTORE_INTERVAL = 24 * 60 * MINUTE;
const RETRY_CAP = 6 * 60 * MINUTE;
const ATTEMPT_GAP = 15 * MINUTE;
const DIRTY_DELAY = 5 * MINUTE;
const START_JITTER = 5 * MINUTE;
const REQUEST_DEADLINE = 3_000;
/**
 * The delay reaches `RETRY_CAP` at the sixth failure, so counting further would change nothing.
 */
const MAX_FAILURE_COUNT = 20;

/**
 * These refusals stop all planning until the session changes; other failures only delay the next
 * attempt.
 */
const BLOCKED_BY_STATUS: ReadonlyMap<unknown, SyncState['blockedReason']> = new Map([
  [401, 'auth'],
  [403, 'membership'],
]);

interface SyncOptions {
  readonly achievements: Pick<LocalAchievementService, 'access' | 'busy' | 'publish' | 'subscribeActivity'>;
  readonly localData: Pick<ProductLocalData, 'snapshot' | 'subscribe'>;
  readonly session: AchievementSession;
  readonly delivery: Pick<AchievementSyncRepository, 'sync'>;
  readonly diagnostic?: AchievementDiagnostic;
  readonly now?: Clock;
  readonly random?: () => number;
  readonly scheduler?: Scheduler;
}

const iso = (time: number) => new Date(time).toISOString();
const timeOf = (moment: string | null) => (moment === null ? null : Date.parse(moment));

/** Sends this device's unlocks and fetches those of the member's others, rarely, and only while nothing else goes on. */
export class AchievementSyncScheduler {
  readonly #options: SyncOptions;
  readonly #now: Clock;
  readonly #scheduler: Scheduler;
  #subscriptions: readonly (() => void)[] = [];
  #isRunning = false;
  #cancelTimer: (() => void) | undefined;
  #flight: { readonly access: AchievementAccess; readonly request: AbortController } | null = null;

  constructor(options: SyncOptions) {
    this.#options = options;
    this.#now = options.now ?? systemClock;
    this.#scheduler = options.scheduler ?? systemScheduler;
  }

  start(): void {
    if (this.#isRunning) return;
    this.#isRunning = true;
    const { achievements, localData, session } = this.#options;
    this.#subscriptions = [
      achievements.subscribeActivity(() => this.wake()),
      localData.subscribe(() => this.wake()),
      session.subscribe(() => {
        // Comes before the wake, because `#plan` returns at once while a block is stored.
        this.#withStore(unblock);
        this.wake();
      }),
    ];
    this.wake();
  }

  stop(): void {
    // Cleared first, so the aborted request neither writes a retry delay nor plans another
    // attempt.
    this.#isRunning = false;
    this.#cancelTimer?.();
    this.#flight?.request.abort(interrupted());
    for (const end of this.#subscriptions) end();
    this.#subscriptions = [];
  }

  wake(): void {
    this.#cancelTimer?.();
    if (!this.#isRunning) return;
    const { achievements, localData } = this.#options;
    const { phase } = localData.snapshot;
    const isBusy = achievements.busy || phase === 'activating' || phase === 'refreshing';
    // After a change of store, the new plan waits until `#flush` has cleared the flight and wakes
    // again. An abort while the store stays the same is recorded as a failed attempt.
    if (isBusy || this.#flight?.access !== achievements.access) this.#flight?.request.abort(interrupted());
    if (!isBusy && !this.#flight) this.#withStore((access) => this.#plan(access));
  }

  #plan(access: AchievementAccess): void {
    const { repository, scope } = access;
    const now = this.#now();
    const state = withoutFuture(repository.readSyncState(scope), now);
    if (state.blockedReason !== null) return;
    // A missing restore time gives minus infinity, which makes the restore due.
    const restoreAt = (timeOf(state.lastRestoreAt) ?? -Infinity) + RESTORE_INTERVAL;
    const firstDirty = timeOf(state.firstDirtyAt);
    if (firstDirty === null && now < restoreAt) return this.#wakeIn(restoreAt - now);
    let next = timeOf(state.nextAttemptAt);
    // The stored time stands if it leaves the oldest unsent unlock its 5 minutes. With 20 stored,
    // an unlock at minute 10 needs 15, so 20 stays; one at 18 needs 23, so 23 plus jitter replaces
    // it. The result is saved, or each wake would draw new jitter and, with no unlock waiting,
    // start the 5 minutes again.
    if (next === null || (firstDirty !== null && next < firstDirty + DIRTY_DELAY)) {
      next = Math.max(now, (firstDirty ?? now) + DIRTY_DELAY) + this.#jitter(START_JITTER);
      repository.writeSyncState(scope, { ...state, nextAttemptAt: iso(next) });
    }
    next = Math.max(next, (timeOf(state.lastAttemptAt) ?? -Infinity) + ATTEMPT_GAP);
    if (next > now) this.#wakeIn(next - now);
    else void this.#flush(access, now >= restoreAt);
  }

  async #flush(access: AchievementAccess, pull: boolean): Promise<void> {
    const { achievements, delivery } = this.#options;
    const { repository, scope } = access;
    const request = new AbortController();
    const { signal } = request;
    this.#flight = { access, request };
    // Asked again after the wait, as the member may have left meanwhile: the answer is then
    // dropped and no failure is recorded.
    const isCurrent = () => this.#isRunning && achievements.access === access;
    const startedAt = iso(this.#now());
    const cancelDeadline = this.#scheduler.schedule(REQUEST_DEADLINE, () => request.abort(interrupted()));
    let isStoreUsable = true;
    try {
      const items = repository.nextBatch(scope).map(requestItem);
      // Written before sending, so the 15-minute gap holds even if the outcome is never stored.
      update(access, { lastAttemptAt: startedAt });
      const { organizationId } = scope;
      const sending = delivery.sync(
        { protocolVersion: 2, operation: 'sync', organizationId, items, pull },
        signal,
      );
      // The race ends the wait at the deadline even when `sync` does not react to its signal.
      const { acknowledged, unlocks, hasMore } = await raceSignal(sending, signal);
      if (isCurrent()) {
        repository.acknowledgeSync(
          scope,
          acknowledged.map(({ key, ...sent }) => ({ achievementKey: key, ...sent })),
        );
        // An unreadable time makes `iso` throw, which defers the attempt although the
        // acknowledgements are already stored.
        const imports = unlocks.map(({ key, unlockedAt }) => ({
          achievementKey: key,
          unlockedAt: iso(Date.parse(unlockedAt)),
        }));
        repository.importUnlocks(scope, imports, startedAt);
        // While more unlocks are to come, `lastRestoreAt` stays as it was, so the next attempt
        // pulls again.
        update(access, {
          failureCount: 0,
          blockedReason: null,
          nextAttemptAt: iso(this.#now() + ATTEMPT_GAP),
          ...(pull && !hasMore && { lastRestoreAt: startedAt }),
        });
        // Its listeners wake the scheduler during this call; the flight is still set, so no second
        // request starts.
        achievements.publish();
      }
    } catch (error) {
      if (isCurrent()) isStoreUsable = this.#withStore(() => this.#defer(access, error));
    }
    cancelDeadline();
    this.#flight = null;
    // If the delay could not be written, a wake might find the attempt still due and send in a
    // loop. The scheduler then waits for a change from outside.
    if (isStoreUsable) this.wake();
  }

  #defer(access: AchievementAccess, error: unknown): void {
    const refusal = error instanceof AchievementSyncError ? error : null;
    const failureCount = Math.min(
      access.repository.readSyncState(access.scope).failureCount + 1,
      MAX_FAILURE_COUNT,
    );
    // The first failure waits 15 minutes, the second 30, the fifth 240; the sixth would give 480
    // and is cut to 360. A longer wait asked for by the backend overrides the cap.
    const backoff = Math.min(RETRY_CAP, ATTEMPT_GAP * 2 ** (failureCount - 1) + this.#jitter(MINUTE));
    const delay = Math.max(backoff, (refusal?.retryAfterSeconds ?? 0) * 1000);
    const blockedReason = BLOCKED_BY_STATUS.get(refusal?.status) ?? null;
    update(access, { failureCount, blockedReason, nextAttemptAt: iso(this.#now() + delay) });
    this.#options.diagnostic?.('achievement_sync_deferred', error);
  }

  /** Returns false when the store failed. */
  #withStore(step: (access: AchievementAccess) => void): boolean {
    // Having no store counts as success, since nothing failed.
    const { access } = this.#options.achievements;
    try {
      if (access) step(access);
      return true;
    } catch (error) {
      this.#options.diagnostic?.('achievement_sync_local_unavailable', error);
      return false;
    }
  }

  #wakeIn(delay: number): void {
    this.#cancelTimer = this.#scheduler.schedule(delay, () => this.wake());
  }

  #jitter(limit: number): number {
    return Math.floor((this.#options.random ?? Math.random)() * limit);
  }
}

function interrupted(): Error {
  return new Error('Achievement sync was interrupted.');
}

function update({ repository, scope }: AchievementAccess, change: Partial<SyncState>): void {
  // Reads the state afresh, so fields that other writes have changed survive a partial change.
  repository.writeSyncState(scope, { ...repository.readSyncState(scope), ...change });
}

/** After a clock that ran ahead, its times would put off everything until then. */
function withoutFuture(state: SyncState, now: number): SyncState {
  const { firstDirtyAt, lastAttemptAt, lastRestoreAt, nextAttemptAt } = state;
  const isAhead = (moment: string | null, by = 0) => (timeOf(moment) ?? 0) > now + by;
  // A retry time may rightly lie hours ahead, so it is doubted only when there was no attempt
  // before it. Such a plan is at most 5 + 5 minutes off: 9 minutes ahead stays, 12 is reset.
  const isPlanAhead = lastAttemptAt === null && isAhead(nextAttemptAt, DIRTY_DELAY + START_JITTER);
  // A first unlock in the future moves to the epoch, which keeps it waiting but past its delay;
  // null would mean that nothing waits.
  return {
    ...state,
    ...(isAhead(firstDirtyAt) && { firstDirtyAt: iso(0) }),
    ...((isPlanAhead || isAhead(lastAttemptAt) || isAhead(lastRestoreAt)) && {
      lastAttemptAt: null,
      lastRestoreAt: null,
      nextAttemptAt: null,
    }),
  };
}

/** A refused login or membership may be good again once the session has changed. */
function unblock(access: AchievementAccess): void {
  if (access.repository.readSyncState(access.scope).blockedReason !== null)
    update(access, { blockedReason: null });
}

function requestItem({
  achievementKey,
  payload,
  ...delivery
}: DeliveryItem): AchievementSyncRequest['items'][number] {
  const { clientEarnedAt: earnedAt, sourceClass } = payload;
  // Thrown before anything is sent, so one such row defers the whole batch.
  if (!earnedAt || sourceClass === 'remote_import') {
    throw new Error('Achievement outbox contains an invalid local unlock.');
  }
  // The client checks the key and the catalogue version before it sends anything.
  const item = {
    key: achievementKey,
    ...delivery,
    ruleVersion: ACHIEVEMENT_RULE_VERSION,
    earnedAt,
    sourceClass,
  };
  return item as AchievementSyncRequest['items'][number];
}

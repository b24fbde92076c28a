/*
 * Carries one refresh from the "refreshing" snapshot to a fresh or stale one. The coordinator
 * reads the cloud through a wrapped source, which shows each page to the collectors of changes
 * while the old data can still be compared. Then the position is stored, receipts written
 * meanwhile are brought back and the projection is published. A failure publishes the existing
 * generation as stale, and throws when there is none or its projection fails too. An instance
 * serves a single run, since its collectors start from the generation that was published when it
 * was built.
 */
import type { FeedHead, FeedPageInput } from '../../cloud/cache-protocol.ts';
import { CloudSupabaseError, requestedPause } from '../../cloud/errors.ts';
import type { CacheChangeSummary } from '../../contracts/product-api/system/cache-changes.ts';
import { timestamp } from '../../support/clock.ts';
import type { RecordAddress } from '../cache/records.ts';
import { WorkflowAccessChanges } from '../changes/lost-access.ts';
import { QueryChangeCollector } from '../changes/summary.ts';
import { CacheRefreshCoordinator } from '../refresh/coordinator.ts';
import { DEFAULT_CACHE_REFRESH_LIMITS, type CacheRefreshResult } from '../refresh/request.ts';
import { wrapReads, type CacheRefreshSource, type ReplyReaders } from '../refresh/source.ts';
import { CURRENT_LOCAL_DATA_SCHEMA_VERSION } from '../schema/cache-migrations.ts';
import { checkedLocation } from '../scope/folders.ts';
import { removeSetAsideDatabase } from '../scope/set-aside.ts';
import { removeSupersededOrganizationCaches } from '../scope/superseded-files.ts';
import type { ActiveScope } from './active-scope.ts';
import { DesktopLocalDataRuntimeError, failureOf } from './errors.ts';
import { FeedHistory } from './feed-history.ts';
import { offersHeadCheck } from './head-check.ts';
import { writeReceipt } from './receipts.ts';
import type { ReportedStage, RuntimeServices } from './services.ts';
import type { LocalDataSnapshot, RefreshRetry } from './snapshot.ts';

const DESKTOP_REFRESH_LIMITS = { ...DEFAULT_CACHE_REFRESH_LIMITS, pageSize: 20 };
/** Without a page for so long, nobody can say that newer data is on its way. */
const MAX_SILENCE_MS = 10_000;

/** One refresh of the open scope, from the question what changed to the published answer. */
export class RefreshRun {
  readonly #services: RuntimeServices;
  readonly #active: ActiveScope;
  readonly #signal: AbortSignal;
  readonly #changes: QueryChangeCollector;
  readonly #access: WorkflowAccessChanges;
  readonly #history: FeedHistory;
  /** Receipts up to this one are older than what the run reads. */
  #receiptMark: number;
  /**
   * Told with a reported failure, and also used to choose the retry: a lost connection counts as
   * transient only during "refresh".
   */
  #stage: ReportedStage = 'refresh';
  /**
   * Does nothing until a timer is set, so it can be called without a check.
   */
  #stopListening: () => void = () => undefined;

  constructor(services: RuntimeServices, active: ActiveScope, signal: AbortSignal) {
    this.#services = services;
    this.#active = active;
    this.#signal = signal;
    this.#receiptMark = services.receipts.last;
    const { scope, cache } = active.access;
    // Null on a first load. The collectors and the history share this one id, so they all compare
    // with the same generation.
    const published = this.#generation()?.id ?? null;
    this.#access = new WorkflowAccessChanges(cache, scope, published);
    this.#history = new FeedHistory(services, active, published);
    this.#changes = new QueryChangeCollector(scope, published, {
      previous: (collection, id) => cache.getRecord(scope, collection, id),
      idForRemovalKey: (collection, key) => cache.recordIdForRemovalKey(scope, collection, key),
    });
  }

  async run(): Promise<LocalDataSnapshot> {
    const { publisher } = this.#services;
    const { scope } = this.#active;
    const generation = this.#generation();
    const { projection } = publisher.current;
    // A projection of another generation is not carried along. With no generation the comparison
    // is with undefined and fails as well.
    const isCurrent = projection !== null && projection.cacheGenerationId === generation?.id;
    publisher.transition({
      phase: 'refreshing',
      scope,
      generation,
      projection: isCurrent ? projection : null,
    });
    try {
      const result = await this.#refresh();
      // Comes before the projection, so that a projection that fails does not cost the position
      // already reached.
      const stored = this.#storePosition(result);
      this.#stage = 'projection';
      const changes = this.#settleReceipts(result);
      const snapshot = await this.#publish({ phase: 'fresh', changes });
      if (stored) await this.#removeOlderFiles();
      await this.#history.store(result, this.#signal);
      return snapshot;
    } catch (error) {
      // Without the await, the finally block would run before the failure had been published.
      return await this.#fail(error);
    } finally {
      // A timer left running would change the arriving state after the run had ended.
      this.#stopListening();
      // Beside what comes next: nobody waits for it.
      void this.#active.usage.deliver();
    }
  }

  async #refresh(): Promise<CacheRefreshResult> {
    const { createId, now, publisher, remote } = this.#services;
    const { position, access } = this.#active;
    const { cache, scope } = access;
    const published = this.#generation()?.id ?? null;
    // Refreshes run one at a time, so an unfinished generation is what a crash, a full disk or a lost connection has left.
    const leftover = cache.buildingGenerationId(scope);
    // Going on is meant for a first load: with a published generation, or a remote that cannot
    // check the feed head, the leftover is given up.
    const mayGoOn = leftover !== null && published === null && remote.checkFeedHead !== undefined;
    const unfinished = mayGoOn ? position.unfinished(leftover) : null;
    if (leftover !== null && unfinished === null) await cache.abandonGeneration(scope, leftover);
    const startedAt = now();
    // The progress was stored under the leftover's id, so going on must keep that id.
    const generationId = unfinished === null || leftover === null ? createId() : leftover;
    const coordinator = new CacheRefreshCoordinator(cache, this.#observedSource(), DESKTOP_REFRESH_LIMITS);
    const result = await coordinator.refresh({
      scope,
      generationId,
      unfinished,
      // Saved under the id of the generation being built. After a restart the cache still names
      // that generation, and its id finds this entry again.
      onFirstLoad: (load) => position.storeUnfinished(load, generationId, timestamp(now)),
      createdAt: timestamp(now),
      signal: this.#signal,
      baseSnapshotToken: remote.readDiffPage === undefined ? null : position.baseSnapshot(published),
      feedState: this.#history.known,
      onState: (state) => {
        // The projection on show belongs to the generation just replaced. It is withdrawn here and
        // followed by the next one when the run publishes.
        if (state.status === 'current' && state.refreshed) publisher.withdrawProjection();
        // One page is there at once; more take a while.
        const { pageSize } = DESKTOP_REFRESH_LIMITS;
        // With pages of 20, 20 applied records say nothing yet, while 21 do.
        if (state.status === 'refreshing' && state.recordsApplied > pageSize) this.#noteArrival();
      },
    });
    // Clears a recheck that was due when the run began. Started at 1,200, it answers one due at
    // 1,000, but one due at 1,500 stays.
    if (this.#active.recheckAt !== null && this.#active.recheckAt <= startedAt) this.#active.recheckAt = null;
    return result;
  }

  /** A long refresh is no lost connection, as long as its pages come. */
  #noteArrival(): void {
    const { publisher, scheduler } = this.#services;
    publisher.setArriving(true);
    // Each arrival replaces the timer, so silence is counted from the latest one: after arrivals
    // at 0, 8 and 16 seconds it would end at 26.
    this.#stopListening();
    this.#stopListening = scheduler.schedule(MAX_SILENCE_MS, () => publisher.setArriving(false));
  }

  /** Shows each page to whoever has to compare it with the published data, before that data changes. */
  #observedSource(): CacheRefreshSource {
    const { remote, receipts } = this.#services;
    const observe: ReplyReaders = {
      readPage: (page) => {
        this.#access.capture();
        this.#changes.record(page);
      },
      readDiffPage: (page) => {
        this.#access.capture();
        this.#changes.recordDiff(page);
      },
      readFeedBootstrap: (page) => {
        this.#access.capture();
        this.#changes.recordFeedBootstrap(page);
      },
      checkFeedHead: (head) => this.#history.begin(head),
      readFeedPage: (page) => {
        this.#history.take(page.entries);
        this.#access.captureEntries(page.entries);
        this.#changes.recordFeed(page);
      },
    };
    return wrapReads(
      remote,
      async (read, signal, call, _, asked) => {
        // Taken before the question goes out, because the answer may lack a receipt that is
        // numbered later. If the last was 7 and number 8 comes during the call, 8 is written back
        // after the refresh.
        if (read === 'checkRevisions' || read === 'checkFeedHead') this.#receiptMark = receipts.last;
        // A page that the history can supply is answered without a call to the cloud.
        const ahead = read === 'readFeedPage' ? this.#history.pageAhead(asked as FeedPageInput) : null;
        const reply = ahead ?? (await call(signal));
        // Awaited before the head is handed on, so the coordinator does not go on until the
        // comparison is done.
        if (read === 'checkFeedHead') await this.#history.compare(reply as FeedHead, signal);
        return reply;
      },
      observe,
    );
  }

  /** True when the next refresh can follow the change feed from here. */
  #storePosition(result: CacheRefreshResult): boolean {
    const { position } = this.#active;
    const { now, report } = this.#services;
    try {
      // A snapshot is of use only to a protocol that can compare with it.
      const keepsSnapshot = offersHeadCheck(this.#services);
      position.store(result, { keepsSnapshot, updatedAt: timestamp(now) });
      // Just a feed position answers true, and that is what allows the older cache files to be
      // removed.
      return result.feedState !== undefined;
    } catch (error) {
      // The write may have stopped halfway, with one position stored and the other not yet
      // dropped. The refresh itself still counts; the next one has no position to start from.
      position.forget();
      report('refresh', error);
      return false;
    }
  }

  /** Brings back what receipts wrote meanwhile, and tells what the run changed. */
  #settleReceipts(result: CacheRefreshResult): CacheChangeSummary | undefined {
    const { now, report } = this.#services;
    const { journal, access } = this.#active;
    const { refreshed, generationId, removedReceiptRecords } = result;
    if (refreshed) {
      // Age and size limits come first, so that what is too old is not written back.
      journal.settle(0, now());
      try {
        // Needed only when a new generation was built, since that one may lack the receipts. A
        // failure is reported and does not undo the refresh.
        writeReceipt(access, journal.recordsAfter(this.#receiptMark));
      } catch (error) {
        report('receipt', error);
      }
    }
    for (const address of removedReceiptRecords) this.#noteRemoval(address, result.collectionRevisions);
    // Covered receipts are dropped after the removals, which still need the journal's last version
    // of their records.
    journal.settle(this.#receiptMark, now());
    if (!refreshed && removedReceiptRecords.length === 0) return undefined;
    const summary = this.#changes.finish(generationId);
    // Without a new generation the summary tells of the removals alone and says nothing about
    // workflow access.
    if (summary === undefined || !refreshed) return summary;
    return { ...summary, workflowAccess: this.#access.finish(generationId) };
  }

  #noteRemoval({ collection, id }: RecordAddress, revisions: Readonly<Record<string, number>>): void {
    // Taking it out gives the last known version for the comparison and also keeps the journal
    // from bringing the removed record back.
    const previous = this.#active.journal.take(collection, id);
    this.#changes.recordRemoval(collection, id, revisions[collection] ?? 0, previous);
    if (previous !== null) this.#access.captureRemoval(collection, previous);
  }

  async #publish(change: {
    readonly phase: 'fresh' | 'stale';
    readonly changes?: CacheChangeSummary | undefined;
    readonly refreshRetry?: RefreshRetry;
    readonly errorCode?: 'refresh_unavailable' | 'storage_full' | 'update_required';
  }): Promise<LocalDataSnapshot> {
    const { projections, publisher } = this.#services;
    const { access, scope } = this.#active;
    const generation = this.#generation();
    if (generation === null) throw new DesktopLocalDataRuntimeError('projection_unavailable');
    // Uses a projection derived from the cache when there is one, and publishes anew when that
    // gives null.
    const projection =
      projections.derived(scope, generation) ?? (await projections.publish(access, generation, this.#signal));
    return publisher.transition({ ...change, scope, generation, projection });
  }

  async #fail(cause: unknown): Promise<LocalDataSnapshot> {
    const { publisher, report } = this.#services;
    const { scope } = this.#active;
    // A cancelled run is no failure: it is not reported, gets no retry, and throws the reason of
    // the signal whatever the caught error was.
    if (this.#signal.aborted) {
      this.#leaveStale();
      throw this.#signal.reason;
    }
    report(this.#stage, cause);
    const refreshRetry = this.#retryAfter(cause);
    const errorCode = failureOf(cause, 'refresh_unavailable');
    const generation = this.#generation();
    // Nothing can be shown, so the caller gets the error. With an older generation the run
    // resolves with a stale snapshot instead.
    if (generation === null) {
      publisher.transition({ phase: 'empty', scope, errorCode, refreshRetry });
      throw new DesktopLocalDataRuntimeError(errorCode, { cause });
    }
    try {
      return await this.#publish({ phase: 'stale', errorCode, refreshRetry });
    } catch (error) {
      report('projection', error);
      // The kind is overridden but a notBefore is kept: transient until 105,000 becomes deferred
      // until 105,000.
      const deferred = { ...refreshRetry, kind: 'deferred' } as const;
      const failure = { errorCode: 'projection_unavailable', refreshRetry: deferred } as const;
      publisher.transition({ phase: 'stale', scope, generation, ...failure });
      const both = new AggregateError([cause, error], 'The refresh and the projection failed.');
      throw new DesktopLocalDataRuntimeError('projection_unavailable', { cause: both });
    }
  }

  /** Whoever closes the scope publishes next. Anyone else who cancels leaves it open, and it must not look busy for ever. */
  #leaveStale(): void {
    const { projections, publisher } = this.#services;
    const { scope, closing } = this.#active;
    if (closing.aborted) return;
    const generation = this.#generation();
    // Only what can be derived at once is used here, because the signal that publishing would need
    // is already aborted.
    const projection = generation && projections.derived(scope, generation);
    publisher.transition({ phase: generation === null ? 'empty' : 'stale', scope, generation, projection });
  }

  #retryAfter(cause: unknown): RefreshRetry {
    if (!(cause instanceof CloudSupabaseError)) return { kind: 'deferred' };
    const kind = this.#stage === 'refresh' && cause.code === 'unavailable' ? 'transient' : 'deferred';
    const wait = requestedPause(cause);
    // A requested wait of 5,000 ms at time 100,000 gives notBefore 105,000. Without a request the
    // field is left out.
    return wait === null ? { kind } : { kind, notBefore: this.#services.now() + wait };
  }

  /** Older cache files could only seed a missing one; with a position in the feed they have served. */
  async #removeOlderFiles(): Promise<void> {
    if (this.#active.olderFilesRemoved) return;
    // Set before the work begins, so a failed removal is not repeated by each refresh of the same
    // open scope.
    this.#active.olderFilesRemoved = true;
    const { cacheRoot: root, onSupersededCacheRemoval } = this.#services;
    const { scope } = this.#active;
    try {
      const schemaVersion = CURRENT_LOCAL_DATA_SCHEMA_VERSION;
      await removeSetAsideDatabase(checkedLocation({ root, scope, schemaVersion }).databasePath);
      const removal = await removeSupersededOrganizationCaches({ root, scope, schemaVersion });
      if (removal.removed.length > 0 || removal.kept.length > 0) onSupersededCacheRemoval(removal);
    } catch {
      // Tried again when the scope is next opened.
    }
  }

  /**
   * Read anew at each call, because the active generation changes during a run: the constructor
   * sees the old one, publishing the new one.
   */
  #generation() {
    const { cache, scope } = this.#active.access;
    return cache.activeGeneration(scope);
  }
}

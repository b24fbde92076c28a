import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CacheChangeSummary } from '../../ipc/product-contract/system/cache-changes.ts';
import type { RecordAddress } from '../cache/records.ts';
import { WorkflowAccessChanges } from '../changes/lost-access.ts';
import { QueryChangeCollector } from '../changes/summary.ts';
import { createCacheProjectionManifest } from '../projection/manifest.ts';
import { CacheRefreshCoordinator } from '../refresh/coordinator.ts';
import { offered } from '../refresh/deadlines.ts';
import { DEFAULT_CACHE_REFRESH_LIMITS } from '../refresh/request.ts';
import type { CacheRefreshResult } from '../refresh/request.ts';
import type { CacheRefreshSource } from '../refresh/source.ts';
import { CURRENT_LOCAL_DATA_SCHEMA_VERSION } from '../schema/cache-migrations.ts';
import { organizationDirectories } from '../scope/folders.ts';
import { removeSupersededOrganizationCaches } from '../scope/superseded-files.ts';
import type { ActiveScope } from './active-scope.ts';
import { removeSetAsideDatabase } from './cache-files.ts';
import { DesktopLocalDataRuntimeError } from './errors.ts';
import { writeReceipt } from './receipts.ts';
import type { ReportedStage, RuntimeServices } from './services.ts';
import type { LocalDataSnapshot, RefreshRetry } from './snapshot.ts';

const DESKTOP_REFRESH_LIMITS = { ...DEFAULT_CACHE_REFRESH_LIMITS, pageSize: 20 };

/** One refresh of the open scope, from the question what changed to the published answer. */
export class RefreshRun {
  readonly #services: RuntimeServices;
  readonly #active: ActiveScope;
  readonly #signal: AbortSignal;
  readonly #changes: QueryChangeCollector;
  readonly #access: WorkflowAccessChanges;
  /** Receipts up to this one are older than what the run reads. */
  #receiptMark: number;
  #stage: ReportedStage = 'refresh';

  constructor(services: RuntimeServices, active: ActiveScope, signal: AbortSignal) {
    this.#services = services;
    this.#active = active;
    this.#signal = signal;
    this.#receiptMark = services.receipts.last;
    const { scope, cache } = active.access;
    const published = this.#generation()?.id ?? null;
    this.#access = new WorkflowAccessChanges(cache, scope, published);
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
    const isCurrent = projection !== null && projection.cacheGenerationId === generation?.id;
    publisher.transition({
      phase: 'refreshing',
      scope,
      generation,
      projection: isCurrent ? projection : null,
    });
    try {
      const result = await this.#refresh();
      const stored = this.#storePosition(result);
      this.#stage = 'projection';
      const changes = this.#settleReceipts(result);
      const snapshot = this.#publish({ phase: 'fresh', changes });
      if (stored) await this.#removeOlderFiles();
      return snapshot;
    } catch (error) {
      return this.#fail(error);
    }
  }

  async #refresh(): Promise<CacheRefreshResult> {
    const { createId, milliseconds, publisher, timestamp } = this.#services;
    const { position, access } = this.#active;
    const { cache, scope } = access;
    // Refreshes run one at a time, so an unfinished generation is what a crash or a full disk has left.
    const leftover = cache.buildingGenerationId(scope);
    if (leftover !== null) await cache.abandonGeneration(scope, leftover);
    const startedAt = milliseconds();
    const coordinator = new CacheRefreshCoordinator(cache, this.#observedSource(), DESKTOP_REFRESH_LIMITS);
    const result = await coordinator.refresh({
      scope,
      generationId: createId(),
      createdAt: timestamp(),
      signal: this.#signal,
      feedState: position.read(this.#generation()?.id ?? null),
      onState: (state) => {
        if (state.status === 'current' && state.refreshed) publisher.withdrawProjection();
      },
    });
    if (this.#active.recheckAt !== null && this.#active.recheckAt <= startedAt) this.#active.recheckAt = null;
    return result;
  }

  /** Shows each page to whoever has to compare it with the published data, before that data changes. */
  #observedSource(): CacheRefreshSource {
    const { remote, receipts } = this.#services;
    return {
      checkFeedHead: async (...input) => {
        this.#receiptMark = receipts.last;
        return offered(remote, 'checkFeedHead')(...input);
      },
      readFeedBootstrap: async (...input) => {
        const page = await offered(remote, 'readFeedBootstrap')(...input);
        this.#access.capture();
        this.#changes.recordFeedBootstrap(page);
        return page;
      },
      readFeedPage: async (...input) => {
        const page = await offered(remote, 'readFeedPage')(...input);
        this.#access.captureEntries(page.entries);
        this.#changes.recordFeed(page);
        return page;
      },
    };
  }

  /** True when the next refresh can go on from here. */
  #storePosition({ feedState, generationId }: CacheRefreshResult): boolean {
    const { position } = this.#active;
    if (feedState === undefined) return false;
    try {
      position.write(feedState, generationId, this.#services.timestamp());
      return true;
    } catch (error) {
      position.forget();
      this.#services.report('refresh', error);
      return false;
    }
  }

  /** Brings back what receipts wrote meanwhile, and tells what the run changed. */
  #settleReceipts(result: CacheRefreshResult): CacheChangeSummary | undefined {
    const { milliseconds, report } = this.#services;
    const { journal, access } = this.#active;
    const { refreshed, generationId, removedReceiptRecords } = result;
    if (refreshed) {
      journal.settle(0, milliseconds());
      try {
        writeReceipt(access, journal.recordsAfter(this.#receiptMark));
      } catch (error) {
        report('receipt', error);
      }
    }
    for (const address of removedReceiptRecords) this.#noteRemoval(address, result.collectionRevisions);
    journal.settle(this.#receiptMark, milliseconds());
    if (!refreshed && removedReceiptRecords.length === 0) return undefined;
    const summary = this.#changes.finish(generationId);
    if (summary === undefined || !refreshed) return summary;
    return { ...summary, workflowAccess: this.#access.finish(generationId) };
  }

  #noteRemoval({ collection, id }: RecordAddress, revisions: Readonly<Record<string, number>>): void {
    const previous = this.#active.journal.take(collection, id);
    this.#changes.recordRemoval(collection, id, revisions[collection] ?? 0, previous);
    if (previous !== null) this.#access.captureRemoval(collection, previous);
  }

  #publish(change: {
    readonly phase: 'fresh' | 'stale';
    readonly changes?: CacheChangeSummary | undefined;
    readonly refreshRetry?: RefreshRetry;
  }): LocalDataSnapshot {
    const { scope } = this.#active;
    const generation = this.#generation();
    if (generation === null) throw new DesktopLocalDataRuntimeError('projection_unavailable');
    return this.#services.publisher.transition({
      ...change,
      scope,
      generation,
      projection: createCacheProjectionManifest(scope, generation),
      ...(change.phase === 'stale' ? { errorCode: 'refresh_unavailable' } : {}),
    });
  }

  #fail(cause: unknown): LocalDataSnapshot {
    const { publisher, report } = this.#services;
    const { scope, closing } = this.#active;
    if (this.#signal.aborted) {
      // Whoever closes the scope publishes next. Anyone else leaves it open, and it must not look busy for ever.
      const generation = closing.aborted ? null : this.#generation();
      if (!closing.aborted) {
        const projection = generation && createCacheProjectionManifest(scope, generation);
        publisher.transition({
          phase: generation === null ? 'empty' : 'stale',
          scope,
          generation,
          projection,
        });
      }
      throw this.#signal.reason;
    }
    report(this.#stage, cause);
    const refreshRetry = this.#retryAfter(cause);
    if (this.#generation() === null) {
      publisher.transition({ phase: 'empty', scope, errorCode: 'refresh_unavailable', refreshRetry });
      throw new DesktopLocalDataRuntimeError('refresh_unavailable', { cause });
    }
    return this.#publish({ phase: 'stale', refreshRetry });
  }

  #retryAfter(cause: unknown): RefreshRetry {
    if (!(cause instanceof CloudSupabaseError)) return { kind: 'deferred' };
    const kind = this.#stage === 'refresh' && cause.code === 'unavailable' ? 'transient' : 'deferred';
    const wait = cause.retryable ? cause.retryAfterMilliseconds : null;
    return wait === null ? { kind } : { kind, notBefore: this.#services.milliseconds() + wait };
  }

  /** Older cache files could only seed a missing one; with a position in the feed they have served. */
  async #removeOlderFiles(): Promise<void> {
    if (this.#active.olderFilesRemoved) return;
    this.#active.olderFilesRemoved = true;
    const { cacheRoot: root, onSupersededCacheRemoval } = this.#services;
    const { scope } = this.#active;
    try {
      await removeSetAsideDatabase(organizationDirectories(root, scope).directoryPath);
      const schemaVersion = CURRENT_LOCAL_DATA_SCHEMA_VERSION;
      const removal = await removeSupersededOrganizationCaches({ root, scope, schemaVersion });
      if (removal.removed.length > 0 || removal.kept.length > 0) onSupersededCacheRemoval(removal);
    } catch {
      // Tried again when the scope is next opened.
    }
  }

  #generation() {
    const { cache, scope } = this.#active.access;
    return cache.activeGeneration(scope);
  }
}

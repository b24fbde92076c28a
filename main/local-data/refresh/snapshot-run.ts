/*
 * Fills a cache generation from remote snapshots and publishes it, or confirms the published one
 * when the plan has no mode. An attempt surveys the remote revisions, chooses a plan, pulls the
 * collections one after another into the generation and publishes last. Its survey and plan stay
 * in fields, because `run` picks the next, more complete mode from them after the attempt has
 * thrown. Replies are checked against their request before anything of them reaches the cache.
 */
import type {
  DiffPage,
  DiffPageInput,
  RevisionManifest,
  SnapshotPage,
  SnapshotPageInput,
} from '../../cloud/cache-protocol.ts';
import type { CacheCollection } from '../../contracts/cloud/collections.ts';
import { assertOpaqueId, scopesEqual, type CacheCursor } from '../../contracts/cloud/local-data.ts';
import type { SqliteLocalCacheRepository } from '../cache/repository.ts';
import { isContentChangedInPlace } from '../scope/errors.ts';
import {
  checkManifest,
  checkpointMap,
  selectDiffPlan,
  selectMode,
  type ManifestEntry,
  type RefreshPlan,
} from './plan.ts';
import { GenerationBuild } from './generation-build.ts';
import {
  CacheRefreshError,
  throwIfCancelled,
  type CacheRefreshLimits,
  type CacheRefreshRequest,
  type CacheRefreshResult,
} from './request.ts';
import { offered, type CacheRefreshSource } from './source.ts';

/** What an attempt that failed has learned for the next one. */
interface Groundwork {
  readonly manifest: RevisionManifest;
  readonly receiptFence: number;
}

/** How to try again: with whole pages instead of a difference, or with everything anew. */
type Recovery = { readonly mode: 'delta'; readonly groundwork: Groundwork } | { readonly mode: 'bootstrap' };

type ActivePlan = Exclude<RefreshPlan, { readonly mode: null }>;

/** One refresh from snapshots, for backends without the change feed. */
export class CacheSnapshotRefresh {
  readonly #cache: SqliteLocalCacheRepository;
  readonly #remote: CacheRefreshSource;
  readonly #limits: CacheRefreshLimits;
  readonly #request: CacheRefreshRequest;
  readonly #build: GenerationBuild;
  /**
   * Outlives the attempt that made it, while `#attempt` resets the plan and the count.
   */
  #groundwork: Groundwork | null = null;
  #plan: RefreshPlan | null = null;
  /**
   * Records and removals of the running attempt, summed over its collections.
   */
  #staged = 0;

  constructor(
    cache: SqliteLocalCacheRepository,
    remote: CacheRefreshSource,
    limits: CacheRefreshLimits,
    request: CacheRefreshRequest,
  ) {
    this.#cache = cache;
    this.#remote = remote;
    this.#limits = limits;
    this.#request = request;
    this.#build = new GenerationBuild(cache, request);
  }

  /**
   * Makes three attempts at most: a difference can fall back to whole pages, those to a bootstrap,
   * and a failed bootstrap ends the loop.
   */
  async run(): Promise<CacheRefreshResult> {
    for (let recovery: Recovery | null = null; ;) {
      try {
        return await this.#attempt(recovery);
      } catch (error) {
        // Attempts share the generation id of the request, so the failed build is given up before
        // another begins.
        await this.#build.abandon();
        const failure = this.#build.fail(error);
        // After an abort no recovery is considered, whatever the error was.
        recovery = this.#request.signal.aborted ? null : this.#recoveryFrom(error, recovery);
        if (recovery === null) throw failure;
      }
    }
  }

  /**
   * Judges by the mode that failed. A missing base spoils only the difference, so whole pages can
   * use the same manifest. Content changed in place makes the local starting point useless, so a
   * bootstrap follows with a new survey. An error before a plan was chosen finds no mode and gets
   * no second attempt.
   */
  #recoveryFrom(error: unknown, previous: Recovery | null): Recovery | null {
    const mode = this.#plan?.mode;
    if (previous === null && mode === 'diff' && this.#groundwork !== null && isBaseUnavailable(error)) {
      return { mode: 'delta', groundwork: this.#groundwork };
    }
    const isPartial = mode === 'delta' || mode === 'diff';
    return isPartial && isContentChangedInPlace(error) ? { mode: 'bootstrap' } : null;
  }

  async #attempt(recovery: Recovery | null): Promise<CacheRefreshResult> {
    const { scope, signal } = this.#request;
    this.#build.startCheck();
    // Otherwise an error during the survey would be judged by the mode of the previous attempt.
    this.#plan = null;
    this.#staged = 0;
    throwIfCancelled(signal);
    // Only the fallback from a difference keeps the earlier manifest and fence, and so reads the
    // same snapshot.
    const { manifest, receiptFence } =
      recovery?.mode === 'delta' ? recovery.groundwork : await this.#survey();
    const entries = checkManifest(manifest, scope, this.#limits.maximumCollections);
    // The bootstrap recovery serves as the plan itself, without a comparison of revisions. After a
    // difference failed, the third argument keeps the planner from choosing one again.
    const plan: RefreshPlan =
      recovery?.mode === 'bootstrap' ? recovery : this.#planFor(entries, manifest, recovery !== null);
    this.#plan = plan;
    const { collectionRevisions, snapshotToken } = manifest;
    if (plan.mode === null) {
      return { ...this.#build.confirm(collectionRevisions, receiptFence), snapshotToken };
    }
    this.#build.begin(plan.mode);
    await this.#pull(plan, entries, manifest);
    // The last look at the signal: nothing is awaited from here on, so an abort cannot come
    // between this check and publishing.
    throwIfCancelled(signal);
    const removedReceiptRecords = this.#build.receiptOrphans(receiptFence);
    return {
      ...this.#build.publish(collectionRevisions, receiptFence),
      mode: plan.mode,
      recordsApplied: this.#staged,
      removedReceiptRecords,
      snapshotToken,
    };
  }

  async #survey(): Promise<Groundwork> {
    const { scope, signal } = this.#request;
    // Taken before the request goes out, so that it cannot cover what arrives locally while the
    // manifest is on its way.
    const receiptFence = this.#build.receiptFence();
    const manifest = await offered(this.#remote, 'checkRevisions')(scope, signal);
    throwIfCancelled(signal);
    this.#groundwork = { manifest, receiptFence };
    return this.#groundwork;
  }

  /**
   * A difference needs a base token, a published generation and a source that offers the read at
   * this moment. If the read is withdrawn later, `offered` throws the error that `#recoveryFrom`
   * answers with whole pages.
   */
  #planFor(
    entries: readonly ManifestEntry[],
    { snapshotToken }: RevisionManifest,
    withoutDifference: boolean,
  ): RefreshPlan {
    const { baseSnapshotToken = null } = this.#request;
    const canDiffer =
      !withoutDifference && baseSnapshotToken !== null && this.#remote.readDiffPage !== undefined;
    return canDiffer && this.#build.published !== null
      ? selectDiffPlan(this.#build.published, entries, baseSnapshotToken, snapshotToken)
      : selectMode(this.#build.published, entries);
  }

  async #pull(
    plan: ActivePlan,
    entries: readonly ManifestEntry[],
    manifest: RevisionManifest,
  ): Promise<void> {
    const { scope, generationId } = this.#request;
    const { snapshotToken } = manifest;
    if (plan.mode === 'diff') {
      const { markers, baseSnapshotToken, collections } = plan;
      if (markers !== null) this.#cache.replaceScopeMarkerCheckpoints({ scope, generationId, markers });
      for (const entry of collections)
        await this.#pullDifference(entry, { snapshotToken, baseSnapshotToken });
      return;
    }
    const local = checkpointMap(plan.mode === 'delta' ? this.#build.published : null);
    for (const entry of entries) {
      // A collection without a checkpoint starts at revision 0 with no cursor, so from its
      // beginning.
      const { remoteRevision: base = 0, cursor = null } = local.get(entry.collection) ?? {};
      // In a delta, a collection at 7 locally and 7 in the manifest is skipped, while 7 against 9
      // is pulled with base 7 and target 9. A bootstrap pulls even a collection at revision 0,
      // though the numbers agree.
      if (base === entry.revision && plan.mode === 'delta') continue;
      await this.#pullPages(entry, { snapshotToken, base, after: cursor });
    }
  }

  async #pullPages(
    { collection, revision: targetRemoteRevision }: ManifestEntry,
    from: { readonly snapshotToken: string; readonly base: number; readonly after: CacheCursor | null },
  ): Promise<void> {
    const { scope, signal, generationId } = this.#request;
    const { snapshotToken, base: baseRemoteRevision } = from;
    const { pageSize: limit, maximumPagesPerCollection } = this.#limits;
    // Stays the same for every page, so that `checkPage` can hold each reply to one snapshot and
    // target; only the cursor moves.
    const shared = { scope, snapshotToken, collection, baseRemoteRevision, targetRemoteRevision, limit };
    let { after } = from;
    for (let pageNumber = 1; pageNumber <= maximumPagesPerCollection; pageNumber += 1) {
      throwIfCancelled(signal);
      const input = { ...shared, after };
      const page = await offered(this.#remote, 'readPage')(input, signal);
      // Keeps a reply that came after the abort out of the cache.
      throwIfCancelled(signal);
      checkPage(page, input);
      const { records, tombstones, nextCursor, done } = page;
      // Counted before it is applied, so a page that crosses the total bound is never stored.
      this.#count(records.length + tombstones.length);
      this.#cache.applyPage({
        scope,
        generationId,
        collection,
        pageNumber,
        baseRemoteRevision,
        targetRemoteRevision,
        records,
        tombstones,
        // An empty last page leads nowhere; the next refresh goes on from where this one had come to.
        nextCursor: nextCursor ?? after,
        done,
      });
      this.#build.tellPage(collection, pageNumber, this.#staged);
      if (done) return;
      after = nextCursor;
    }
    // With a bound of 3, a third page that is not the last has been applied when this throws;
    // `run` then abandons the build.
    throw new CacheRefreshError(`Collection ${collection} exceeded its page bound.`);
  }

  /**
   * Records and removals advance side by side, each with its own position and its own end. When
   * the records end on page 1 but removals remain, page 2 asks with `skipRecords` set and goes on
   * with removals alone.
   */
  async #pullDifference(
    { collection, revision: targetRemoteRevision }: ManifestEntry,
    tokens: Pick<DiffPageInput, 'snapshotToken' | 'baseSnapshotToken'>,
  ): Promise<void> {
    const { scope, signal, generationId } = this.#request;
    const { pageSize: limit, maximumPagesPerCollection } = this.#limits;
    // The plan comes from a manifest of this protocol, whose client has checked the names.
    const shared = {
      scope,
      ...tokens,
      collection: collection as CacheCollection,
      targetRemoteRevision,
      limit,
    };
    let after: CacheCursor | null = null;
    let removedAfter: string | null = null;
    let skipRecords = false;
    let skipRemovals = false;
    for (let pageNumber = 1; pageNumber <= maximumPagesPerCollection; pageNumber += 1) {
      throwIfCancelled(signal);
      const input: DiffPageInput = { ...shared, after, removedAfter, skipRecords, skipRemovals };
      const page: DiffPage = await offered(this.#remote, 'readDiffPage')(input, signal);
      throwIfCancelled(signal);
      checkDiffPage(page, input);
      const { records, nextCursor, recordsDone, removalsDone } = page;
      // Ids reported as unreadable leave the cache like removed ones and count towards the total.
      const removedIds = [...page.removedIds, ...page.unreadableIds];
      this.#count(records.length + removedIds.length);
      this.#cache.applyDiffPage({
        scope,
        generationId,
        collection,
        pageNumber,
        targetRemoteRevision,
        records,
        removedIds,
        nextCursor,
        recordsDone,
        removalsDone,
      });
      this.#build.tellPage(collection, pageNumber, this.#staged);
      if (recordsDone && removalsDone) return;
      // A null position keeps the last known one, as a section may have nothing further to name
      // while the other continues.
      after = nextCursor ?? after;
      removedAfter = page.nextRemovedAfter ?? removedAfter;
      skipRecords = recordsDone;
      skipRemovals = removalsDone;
    }
    throw new CacheRefreshError(`Collection ${collection} exceeded its page bound.`);
  }

  /**
   * The bound itself is allowed: with 1000, going from 990 to 1000 passes and 1001 throws.
   */
  #count(items: number): void {
    this.#staged += items;
    if (this.#staged > this.#limits.maximumRecordsPerRefresh) {
      throw new CacheRefreshError('Cache refresh exceeded its total record bound.');
    }
  }
}

/** By name too, for a source that brings its own class. */
function isBaseUnavailable(error: unknown): boolean {
  return error instanceof Error && error.name === 'RemoteCacheBaseUnavailableError';
}

function checkPage(page: SnapshotPage, input: SnapshotPageInput): void {
  if (!isPinned(page, input)) {
    throw new CacheRefreshError('Remote cache page does not match its pinned revision snapshot.');
  }
  // Records and tombstones share one limit: 60 and 50 are too many for 100. In a difference each
  // list has the limit to itself.
  if (page.records.length + page.tombstones.length > input.limit) {
    throw new CacheRefreshError('Remote cache page exceeds the requested page size.');
  }
}

function checkDiffPage(page: DiffPage, input: DiffPageInput): void {
  const { records, removedIds, recordsDone, removalsDone, nextRemovedAfter } = page;
  const { limit, skipRecords = false, skipRemovals = false } = input;
  if (!isPinned(page, input) || page.baseSnapshotToken !== input.baseSnapshotToken) {
    throw new CacheRefreshError('Remote cache diff page does not match its pinned snapshots.');
  }
  if (records.length > limit || removedIds.length > limit) {
    throw new CacheRefreshError('Remote cache diff page exceeds the requested page size.');
  }
  // This id goes back to the source as `removedAfter`, so it is checked before it is used.
  if (nextRemovedAfter !== null) assertOpaqueId(nextRemovedAfter, 'nextRemovedAfter');
  // A skipped section must stay empty and still be reported as done.
  const reopened =
    (skipRecords && (records.length > 0 || !recordsDone)) ||
    (skipRemovals && (removedIds.length > 0 || !removalsDone));
  if (reopened) throw new CacheRefreshError('Remote cache diff page reopened a completed section.');
  // An empty page is accepted only if it finishes a section. One that finishes nothing is refused
  // even when its cursor moved, instead of being followed up to the page bound.
  const isIdle =
    records.length === 0 &&
    removedIds.length === 0 &&
    recordsDone === skipRecords &&
    removalsDone === skipRemovals;
  if (isIdle) throw new CacheRefreshError('Remote cache diff page made no progress.');
}

type Pin = Pick<SnapshotPage, 'scope' | 'snapshotToken' | 'collection' | 'targetRemoteRevision'>;

/**
 * Without this, a page of another scope, snapshot or collection could be mixed into the
 * generation.
 */
function isPinned(page: Pin & { readonly contractVersion: number }, asked: Pin): boolean {
  return (
    page.contractVersion === 1 &&
    scopesEqual(page.scope, asked.scope) &&
    page.snapshotToken === asked.snapshotToken &&
    page.collection === asked.collection &&
    page.targetRemoteRevision === asked.targetRemoteRevision
  );
}

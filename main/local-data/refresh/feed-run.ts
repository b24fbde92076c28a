import { RemoteCacheFeedCursorExpiredError } from '../../cloud/cache-protocol.ts';
import type {
  CacheCollection,
  FeedFingerprints,
  FeedHead,
  FeedPosition,
  KnownFeedPosition,
} from '../../cloud/cache-protocol.ts';
import { isCacheScopeMarker } from '../../contracts/values/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { SqliteLocalCacheRepository } from '../cache/repository.ts';
import type { CacheGeneration } from '../cache/records.ts';
import { isContentChangedInPlace } from '../scope/errors.ts';
import { abandonAttempt, CacheRefreshError, RefreshProgress, throwIfCancelled } from './request.ts';
import type { CacheRefreshLimits, CacheRefreshRequest, CacheRefreshResult } from './request.ts';
import type { CacheFeedReads } from './source.ts';

const MAXIMUM_CACHE_FEED_ATTEMPTS = 3;
const MAXIMUM_SECOND_LOOKS = 3;
/** Feed pages mix collections; progress reports them under this name. */
const FEED_PROGRESS_COLLECTION = 'cache_feed';

/** The feed moved under the run. A full restart forgets the known position as well. */
class FeedRestart extends Error {
  override readonly name = 'FeedRestart';
  readonly full: boolean;

  constructor(full: boolean) {
    super('The cache feed run restarts from a fresh head.');
    this.full = full;
  }
}

/**
 * One refresh over the change feed: everything after the known position, and collections whole where the backend
 * asks for it. The protocol client has checked each reply; here it is checked against the run.
 */
export class CacheFeedRefresh {
  readonly #cache: SqliteLocalCacheRepository;
  readonly #remote: CacheFeedReads;
  readonly #limits: CacheRefreshLimits;
  readonly #request: CacheRefreshRequest;
  readonly #progress: RefreshProgress;
  readonly #initial: CacheGeneration | null;
  #known: KnownFeedPosition | null;
  /** Over all attempts, so that a restart never shows as a step back. */
  #recordsSeen = 0;
  #started = false;

  constructor(
    cache: SqliteLocalCacheRepository,
    remote: CacheFeedReads,
    limits: CacheRefreshLimits,
    request: CacheRefreshRequest,
  ) {
    this.#cache = cache;
    this.#remote = remote;
    this.#limits = limits;
    this.#request = request;
    this.#progress = new RefreshProgress(request.onState);
    this.#initial = cache.activeGeneration(request.scope);
    this.#known = isFeedGeneration(this.#initial) ? (request.feedState ?? null) : null;
  }

  async run(): Promise<CacheRefreshResult> {
    const { signal } = this.#request;
    this.#progress.apply({ type: 'check_started' });
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.#attempt();
      } catch (error) {
        await abandonAttempt(this.#cache, this.#request);
        const restart = signal.aborted ? null : restartOf(error, this.#known !== null);
        if (restart === null) throw this.#failed(error);
        if (attempt === MAXIMUM_CACHE_FEED_ATTEMPTS) {
          throw this.#failed(
            new CacheRefreshError('Cache feed refresh restarted too often.', { cause: error }),
          );
        }
        if (restart.full) this.#known = null;
      }
    }
  }

  async #attempt(): Promise<CacheRefreshResult> {
    const { scope, signal, generationId, createdAt } = this.#request;
    throwIfCancelled(signal);
    // The fence first: every receipt within it is older than the head, so the feed must know its records.
    const receiptFence = this.#cache.receiptFence(scope);
    const head = await this.#remote.checkFeedHead(scope, this.#known, signal);
    throwIfCancelled(signal);
    if (head.status === 'current') return this.#alreadyCurrent(receiptFence);

    // Whoever reads everything again builds beside the published data: taking its place is a moment's work, while
    // sorting it into the old rows would hold everything else up.
    const initial = this.#known === null || isWholeResync(head, this.#initial) ? null : this.#initial;
    const mode = initial === null ? 'bootstrap' : 'delta';
    const expectedActiveGenerationId = this.#initial?.id ?? null;
    this.#cache.beginGeneration({ scope, generationId, mode, expectedActiveGenerationId, createdAt });
    if (!this.#started) this.#progress.apply({ type: 'refresh_started', mode, generationId });
    this.#started = true;

    const attempt = new FeedAttempt(head, revisionsOf(initial), this.#limits.maximumRecordsPerRefresh);
    const since = initial === null ? head.headRevision : (this.#known?.revision ?? head.headRevision);
    for (const collection of head.resyncCollections) await this.#resync(attempt, collection);
    let revision = await this.#follow(attempt, since);

    const orphans = () =>
      mode === 'delta' ? this.#cache.receiptOrphans({ scope, generationId, receiptFence }) : [];
    let removedReceiptRecords = orphans();
    // A record that changed once more while the feed was read stands further on in it, and is not gone.
    for (let look = 0; look < MAXIMUM_SECOND_LOOKS && removedReceiptRecords.length > 0; look += 1) {
      const followed = revision;
      revision = await this.#follow(attempt, followed);
      removedReceiptRecords = orphans();
      if (revision === followed) break;
    }
    const collectionRevisions = attempt.collectionRevisions();
    const activated = this.#cache.activateGeneration({
      scope,
      generationId,
      expectedActiveGenerationId,
      expectedCollectionRevisions: collectionRevisions,
      activatedAt: createdAt,
      receiptFence: mode === 'delta' ? receiptFence : null,
    });
    this.#progress.apply({
      type: 'current',
      generationId: activated.id,
      collectionRevisions,
      refreshed: true,
    });
    return {
      generationId: activated.id,
      refreshed: true,
      mode,
      collectionRevisions,
      recordsApplied: attempt.records,
      removedReceiptRecords,
      feedState: { revision, fingerprints: head.fingerprints },
    };
  }

  #alreadyCurrent(receiptFence: number): CacheRefreshResult {
    const { scope } = this.#request;
    if (this.#known === null || this.#initial === null) {
      throw new CacheRefreshError('A current cache feed head needs a stored feed position.');
    }
    const { id: generationId } = this.#initial;
    const removedReceiptRecords =
      receiptFence === 0
        ? []
        : this.#cache.pruneReceiptOrphans({ scope, expectedActiveGenerationId: generationId, receiptFence });
    const collectionRevisions = Object.fromEntries(revisionsOf(this.#initial));
    this.#progress.apply({ type: 'current', generationId, collectionRevisions, refreshed: false });
    return {
      generationId,
      refreshed: false,
      mode: null,
      collectionRevisions,
      recordsApplied: 0,
      removedReceiptRecords,
      feedState: this.#known,
    };
  }

  /** Reads one collection whole. */
  async #resync(attempt: FeedAttempt, collection: CacheCollection): Promise<void> {
    const { scope, signal, generationId } = this.#request;
    let afterId: string | null = null;
    for (let pageNumber = 1; pageNumber <= this.#limits.maximumPagesPerCollection; pageNumber += 1) {
      throwIfCancelled(signal);
      const input = { scope, collection, afterId, limit: this.#limits.pageSize };
      const page = await this.#remote.readFeedBootstrap(input, signal);
      throwIfCancelled(signal);
      attempt.requireSameView(page.fingerprints);
      this.#count(attempt, page.records.length);
      const { headRevision: revision } = attempt.head;
      const { records, done } = page;
      this.#cache.applyFeedBootstrapPage({
        scope,
        generationId,
        collection,
        pageNumber,
        revision,
        records,
        done,
      });
      this.#report(collection, pageNumber);
      attempt.revisions.set(collection, revision);
      if (done) return;
      afterId = page.nextAfterId;
    }
    throw new CacheRefreshError(`Collection ${collection} exceeded its page bound.`);
  }

  /** Applies every change after `since` and answers the revision up to which the run has followed the feed. */
  async #follow(attempt: FeedAttempt, since: number): Promise<number> {
    const { scope, signal, generationId } = this.#request;
    let untilRevision: number | null = null;
    let cursor: FeedPosition | null = null;
    for (let pageNumber = 1; pageNumber <= this.#limits.maximumPagesPerCollection; pageNumber += 1) {
      throwIfCancelled(signal);
      const page = await this.#remote.readFeedPage(
        {
          scope,
          sinceRevision: since,
          afterRevision: cursor?.revision ?? since,
          untilRevision,
          after: cursor === null ? null : { collection: cursor.collection, key: cursor.key },
          limit: this.#limits.pageSize,
        },
        signal,
      );
      throwIfCancelled(signal);
      if (page.resync) throw new FeedRestart(true);
      attempt.requireSameView(page.fingerprints);
      this.#count(attempt, page.entries.length);
      if (page.entries.length > 0) {
        this.#cache.applyFeedPage({ scope, generationId, changes: page.entries });
      }
      for (const { collection, revision } of page.entries) attempt.raise(collection, revision);
      this.#report(FEED_PROGRESS_COLLECTION, pageNumber);
      if (page.done) return page.untilRevision;
      untilRevision = page.untilRevision;
      cursor = page.nextCursor;
    }
    throw new CacheRefreshError('The cache feed exceeded its page bound.');
  }

  #count(attempt: FeedAttempt, records: number): void {
    attempt.count(records);
    this.#recordsSeen += records;
  }

  #report(collection: string, page: number): void {
    this.#progress.apply({ type: 'page_applied', collection, page, recordsApplied: this.#recordsSeen });
  }

  #failed(cause: unknown): unknown {
    return this.#progress.fail(cause, this.#request.signal, this.#initial?.id ?? null);
  }
}

/** What one attempt has learned since it read the head. */
class FeedAttempt {
  readonly head: FeedHead;
  readonly revisions: Map<string, number>;
  readonly #maximumRecords: number;
  #records = 0;

  constructor(head: FeedHead, revisions: Map<string, number>, maximumRecords: number) {
    this.head = head;
    this.revisions = revisions;
    this.#maximumRecords = maximumRecords;
  }

  get records(): number {
    return this.#records;
  }

  count(records: number): void {
    this.#records += records;
    if (this.#records > this.#maximumRecords) {
      throw new CacheRefreshError('Cache refresh exceeded its total record bound.');
    }
  }

  raise(collection: string, revision: number): void {
    this.revisions.set(collection, Math.max(revision, this.revisions.get(collection) ?? 0));
  }

  /** Pages of two views of the organization must not be mixed. */
  requireSameView({ organization, library }: FeedFingerprints): void {
    const { fingerprints } = this.head;
    if (organization !== fingerprints.organization || library !== fingerprints.library) {
      throw new FeedRestart(false);
    }
  }

  collectionRevisions(): Readonly<Record<string, number>> {
    return Object.fromEntries(
      [...this.revisions].toSorted(([left], [right]) => compareCodeUnits(left, right)),
    );
  }
}

function isWholeResync({ resyncCollections }: FeedHead, generation: CacheGeneration | null): boolean {
  const resync: readonly string[] = resyncCollections;
  return generation?.checkpoints.every(({ collection }) => resync.includes(collection)) ?? true;
}

function restartOf(error: unknown, isDelta: boolean): { readonly full: boolean } | null {
  if (error instanceof FeedRestart) return error;
  if (error instanceof RemoteCacheFeedCursorExpiredError) return { full: true };
  return isDelta && isContentChangedInPlace(error) ? { full: true } : null;
}

/** Generations of the older protocols always hold a scope marker, and no feed position fits them. */
function isFeedGeneration(generation: CacheGeneration | null): boolean {
  const checkpoints = generation?.checkpoints ?? [];
  return (
    checkpoints.length > 0 &&
    checkpoints.every(
      (checkpoint) => checkpoint.bootstrapComplete && !isCacheScopeMarker(checkpoint.collection),
    )
  );
}

function revisionsOf(generation: CacheGeneration | null): Map<string, number> {
  return new Map(
    generation?.checkpoints.map(({ collection, remoteRevision }) => [collection, remoteRevision]),
  );
}

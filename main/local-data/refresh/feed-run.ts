import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  RemoteCacheFeedCursorExpiredError,
  type CacheRecord,
  type FeedFingerprints,
  type FeedHead,
  type FeedPosition,
  type KnownFeedPosition,
} from '../../cloud/cache-protocol.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CacheCollection } from '../../contracts/cloud/collections.ts';
import { fitsJsonText } from '../../contracts/ipc/json-size.ts';
import { isCacheScopeMarker } from '../../contracts/cloud/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { SqliteLocalCacheRepository } from '../cache/repository.ts';
import type { CacheGeneration } from '../cache/records.ts';
import { isContentChangedInPlace } from '../scope/errors.ts';
import { anySignal, sleep } from '../../support/wait.ts';
import { GenerationBuild } from './generation-build.ts';
import {
  CacheRefreshError,
  throwIfCancelled,
  type CacheRefreshLimits,
  type CacheRefreshRequest,
  type CacheRefreshResult,
  type UnfinishedLoad,
} from './request.ts';
import type { CacheFeedReads } from './source.ts';

const MAXIMUM_CACHE_FEED_ATTEMPTS = 3;
const MAXIMUM_SECOND_LOOKS = 3;
const PARALLEL_COLLECTIONS = 6;
const MAX_STORED_TOGETHER = 200;
const MAX_SHORT_PAGE = 512 * 1024;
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
  readonly #build: GenerationBuild;
  #known: KnownFeedPosition | null;
  #unfinished: UnfinishedLoad | null;
  /** Over all attempts, so that a restart never shows as a step back. */
  #recordsSeen = 0;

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
    this.#build = new GenerationBuild(cache, request);
    this.#unfinished = request.unfinished ?? null;
    this.#known = isFeedGeneration(this.#build.published) ? (request.feedState ?? null) : null;
  }

  async run(): Promise<CacheRefreshResult> {
    const { signal } = this.#request;
    this.#build.startCheck();
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.#attempt();
      } catch (error) {
        const restart = signal.aborted ? null : restartOf(error, this.#known !== null);
        if (restart !== null || !this.#mayGoOnLater(error)) {
          await this.#build.abandon();
          this.#unfinished = null;
        }
        if (restart === null) throw this.#build.fail(error);
        if (attempt === MAXIMUM_CACHE_FEED_ATTEMPTS) {
          throw this.#build.fail(
            new CacheRefreshError('Cache feed refresh restarted too often.', { cause: error }),
          );
        }
        if (restart.full) this.#known = null;
      }
    }
  }

  async #attempt(): Promise<CacheRefreshResult> {
    const { scope, signal } = this.#request;
    const { published } = this.#build;
    throwIfCancelled(signal);
    const receiptFence = this.#build.receiptFence();
    const head = await this.#remote.checkFeedHead(scope, this.#known, signal);
    throwIfCancelled(signal);
    if (await this.#isSetBack(head)) throw new FeedRestart(true);
    if (head.status === 'current') {
      if (this.#known === null) {
        throw new CacheRefreshError('A current cache feed head needs a stored feed position.');
      }
      const revisions = Object.fromEntries(revisionsOf(published));
      return { ...this.#build.confirm(revisions, receiptFence), feedState: this.#known };
    }

    // Whoever reads everything again builds beside the published data: taking its place is a moment's work, while
    // sorting it into the old rows would hold everything else up.
    const base = this.#known === null || isWholeResync(head, published) ? null : published;
    const mode = base === null ? 'bootstrap' : 'delta';
    const start = await this.#begin(mode, head);

    const attempt = new FeedAttempt(start, revisionsOf(base), this.#limits.maximumRecordsPerRefresh);
    const since = base === null ? start.headRevision : (this.#known?.revision ?? start.headRevision);
    await this.#resyncAll(attempt, head.resyncCollections);
    let revision = await this.#follow(attempt, since);

    let removedReceiptRecords = this.#build.receiptOrphans(receiptFence);
    // A record that changed once more while the feed was read stands further on in it, and is not gone.
    for (let look = 0; look < MAXIMUM_SECOND_LOOKS && removedReceiptRecords.length > 0; look += 1) {
      const followed = revision;
      revision = await this.#follow(attempt, followed);
      removedReceiptRecords = this.#build.receiptOrphans(receiptFence);
      if (revision === followed) break;
    }
    return {
      ...this.#build.publish(attempt.collectionRevisions(), receiptFence),
      mode,
      recordsApplied: attempt.records,
      removedReceiptRecords,
      feedState: { revision, fingerprints: head.fingerprints },
    };
  }

  /**
   * A head below the known position means that the cloud was restored from a backup, and that what it lost still shows
   * here. A second look tells this from a server that merely lags behind.
   */
  async #isSetBack({ headRevision }: FeedHead): Promise<boolean> {
    const { scope, signal } = this.#request;
    const known = this.#known;
    if (known === null || headRevision >= known.revision) return false;
    await sleep(this.#limits.secondLookMilliseconds, signal);
    const again = await this.#remote.checkFeedHead(scope, known, signal);
    return again.headRevision < known.revision;
  }

  /** Begins the generation, or goes on with the one that a lost connection has left. Returns the head that it rests on. */
  async #begin(mode: 'bootstrap' | 'delta', head: FeedHead): Promise<FeedHead> {
    const unfinished = this.#unfinished;
    const { fingerprints, headRevision: revision } = head;
    if (unfinished && isSameView(unfinished.fingerprints, fingerprints)) {
      this.#build.goOn(mode);
      return { ...head, headRevision: unfinished.revision };
    }
    if (unfinished) await this.#build.abandon();
    this.#unfinished = null;
    this.#build.begin(mode);
    if (this.#build.published === null) this.#request.onFirstLoad?.({ revision, fingerprints });
    return head;
  }

  /** Only what nobody sees yet: published data has to be compared with all pages at once. */
  #mayGoOnLater(error: unknown): boolean {
    const isCut = this.#request.signal.aborted || (error instanceof CloudSupabaseError && error.retryable);
    return isCut && this.#build.published === null && this.#request.onFirstLoad !== undefined;
  }

  /** Reads whole collections side by side. The first failure ends them all. */
  async #resyncAll(attempt: FeedAttempt, collections: readonly CacheCollection[]): Promise<void> {
    const failed = new AbortController();
    const signal = anySignal(this.#request.signal, failed.signal);
    const waiting = collections.values();
    const readNext = async () => {
      try {
        for (const collection of waiting) await this.#resync(attempt, collection, signal);
      } catch (error) {
        failed.abort(error);
      }
    };
    await Promise.all(Array.from({ length: PARALLEL_COLLECTIONS }, readNext));
    if (failed.signal.aborted) throw failed.signal.reason;
  }

  /** Reads one collection whole. While a page is stored, the next one is on its way. */
  async #resync(attempt: FeedAttempt, collection: CacheCollection, signal: AbortSignal): Promise<void> {
    const { scope, generationId } = this.#request;
    const { headRevision: revision } = attempt.head;
    const loaded = this.#unfinished ? this.#cache.loadedCollection(generationId, collection) : null;
    if (loaded?.isComplete) {
      attempt.revisions.set(collection, revision);
      return;
    }
    const read = (afterId: string | null) => {
      const input = { scope, collection, afterId, limit: this.#limits.pageSize };
      const page = this.#remote.readFeedBootstrap(input, signal);
      // Its failure counts once the page before is stored.
      page.catch(() => undefined);
      return page;
    };
    let pageNumber = loaded?.pages ?? 0;
    let waiting: CacheRecord[] = [];
    const store = (done: boolean) => {
      pageNumber += 1;
      const page = { scope, generationId, collection, pageNumber, revision, records: waiting, done };
      this.#cache.applyFeedBootstrapPage(page);
      waiting = [];
    };
    throwIfCancelled(signal);
    let coming = read(loaded?.lastId ?? null);
    for (let count = 1; count <= this.#limits.maximumPagesPerCollection; count += 1) {
      const { fingerprints, records, done, nextAfterId } = await coming.catch((error: unknown) => {
        // The next refresh goes on from here.
        if (waiting.length > 0) store(false);
        throw error;
      });
      throwIfCancelled(signal);
      attempt.requireSameView(fingerprints);
      this.#count(attempt, records.length);
      waiting.push(...records);
      if (!done) coming = read(nextAfterId);
      if (done || !this.#mayWait(records, waiting.length)) {
        // Storing holds everything up. The connection frees itself in one turn and sends the request in the next.
        if (!done) await nextTurn();
        if (!done) await nextTurn();
        throwIfCancelled(signal);
        store(done);
      }
      this.#build.tellPage(collection, count, this.#recordsSeen);
      attempt.revisions.set(collection, revision);
      if (done) return;
    }
    throw new CacheRefreshError(`Collection ${collection} exceeded its page bound.`);
  }

  /** Several short pages are stored at once: each transaction writes a part of every index. */
  #mayWait(page: readonly CacheRecord[], waiting: number): boolean {
    return waiting + this.#limits.pageSize <= MAX_STORED_TOGETHER && fitsJsonText(page, MAX_SHORT_PAGE);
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
        // A long template holds everything up when it is read, and again when it is published.
        await nextTurn();
        throwIfCancelled(signal);
      }
      for (const { collection, revision } of page.entries) attempt.raise(collection, revision);
      this.#build.tellPage(FEED_PROGRESS_COLLECTION, pageNumber, this.#recordsSeen);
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
    if (!isSameView({ organization, library }, this.head.fingerprints)) throw new FeedRestart(false);
  }

  collectionRevisions(): Readonly<Record<string, number>> {
    return Object.fromEntries(
      [...this.revisions].toSorted(([left], [right]) => compareCodeUnits(left, right)),
    );
  }
}

function isSameView(left: FeedFingerprints, right: FeedFingerprints): boolean {
  return left.organization === right.organization && left.library === right.library;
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

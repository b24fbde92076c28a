/*
 * Runs refreshes of the local cache, at most one at a time per scope. A request is validated,
 * joined to a running refresh of its scope if there is one, and otherwise started. A run prefers
 * the feed when the source has all the feed reads, and uses the snapshot refresh when it does not
 * or when the feed disappears midway.
 */
import { assertLocalDataScope, assertOpaqueId } from '../../contracts/cloud/local-data.ts';
import type { SqliteLocalCacheRepository } from '../cache/repository.ts';
import { localDataScopeKey } from '../scope/keys.ts';
import { CacheFeedRefresh } from './feed-run.ts';
import {
  DEFAULT_CACHE_REFRESH_LIMITS,
  validateLimits,
  type CacheRefreshLimits,
  type CacheRefreshRequest,
  type CacheRefreshResult,
} from './request.ts';
import { CacheSnapshotRefresh } from './snapshot-run.ts';
import { FEED_READS, offered, type CacheFeedReads, type CacheRefreshSource } from './source.ts';

/** Brings a scope's published data up to the cloud's, over whatever protocol the backend offers. */
export class CacheRefreshCoordinator {
  readonly #cache: SqliteLocalCacheRepository;
  readonly #remote: CacheRefreshSource;
  readonly #limits: CacheRefreshLimits;
  readonly #running = new Map<string, Promise<CacheRefreshResult>>();

  constructor(
    cache: SqliteLocalCacheRepository,
    remote: CacheRefreshSource,
    limits: CacheRefreshLimits = DEFAULT_CACHE_REFRESH_LIMITS,
  ) {
    validateLimits(limits);
    this.#cache = cache;
    this.#remote = remote;
    this.#limits = limits;
  }

  /** Whoever asks while a refresh of the scope runs shares it. */
  refresh(request: CacheRefreshRequest): Promise<CacheRefreshResult> {
    // These checks throw at once, not through the returned promise, because the method is not
    // async.
    assertLocalDataScope(request.scope);
    assertOpaqueId(request.generationId, 'generationId');
    const { baseSnapshotToken = null } = request;
    if (baseSnapshotToken !== null) assertOpaqueId(baseSnapshotToken, 'baseSnapshotToken');
    const key = localDataScopeKey(request.scope);
    const running = this.#running.get(key);
    // A request that joins gets the running promise as it is; its own generation id, base token
    // and signal play no part in that run.
    if (running !== undefined) return running;
    // The entry goes on success and on failure, so a failed refresh does not block the next. The
    // callback cannot run before the line below has stored the entry.
    const run = this.#run(request).finally(() => this.#running.delete(key));
    this.#running.set(key, run);
    return run;
  }

  async #run(request: CacheRefreshRequest): Promise<CacheRefreshResult> {
    if (this.#offersFeed()) {
      try {
        return await new CacheFeedRefresh(this.#cache, this.#feed(), this.#limits, request).run();
      } catch (error) {
        // The backend turned out to have no feed; the older protocols finish the same refresh.
        if (request.signal.aborted || this.#offersFeed()) throw error;
      }
    }
    return new CacheSnapshotRefresh(this.#cache, this.#remote, this.#limits, request).run();
  }

  #offersFeed(): boolean {
    // The source is asked anew each time, since a read can be withdrawn during a run. One missing
    // read rules out the feed.
    return FEED_READS.every((read) => this.#remote[read] !== undefined);
  }

  #feed(): CacheFeedReads {
    const remote = this.#remote;
    return {
      // The read is looked up when called, and the async wrapper turns an error from the lookup
      // into a rejection.
      checkFeedHead: async (...input) => offered(remote, 'checkFeedHead')(...input),
      readFeedBootstrap: async (...input) => offered(remote, 'readFeedBootstrap')(...input),
      readFeedPage: async (...input) => offered(remote, 'readFeedPage')(...input),
    };
  }
}

import {
  RemoteCacheFeedCursorExpiredError,
  type FeedEntry,
  type FeedHead,
  type FeedPage,
  type FeedPageInput,
} from '../../cloud/cache-protocol.ts';
import { timestamp } from '../../support/clock.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { sleep } from '../../support/wait.ts';
import { DEFAULT_CACHE_REFRESH_LIMITS, type CacheRefreshResult } from '../refresh/request.ts';
import type { ActiveScope } from './active-scope.ts';
import {
  extendTrail,
  isRewritten,
  longRevisionOf,
  observedPages,
  readTrail,
  shortenTrail,
  type FeedTrail,
} from './feed-trail.ts';
import { isTooLongToCompare } from './head-check.ts';
import type { RuntimeServices } from './services.ts';

const FIRST_TRAIL_MILLISECONDS = 10_000;

/** What one refresh knows and learns of the change feed: whether it is still the one that this device has followed. */
export class FeedHistory {
  readonly #services: RuntimeServices;
  readonly #active: ActiveScope;
  readonly #known;
  #trail: FeedTrail;
  #isCompared: boolean;
  /** What the comparison has read up to the feed's end. */
  #ahead: FeedPage | null = null;

  constructor(services: RuntimeServices, active: ActiveScope, generationId: string | null) {
    this.#services = services;
    this.#active = active;
    this.#known = services.remote.checkFeedHead === undefined ? null : active.position.feed(generationId);
    const trail = this.#known && active.position.trail(generationId, this.#known);
    this.#trail = trail ?? { since: this.#known?.revision ?? 0, marks: [] };
    this.#isCompared = trail === null;
  }

  get known() {
    return this.#known;
  }

  /** Fails like a position that the cloud has forgotten, so that everything is read anew. */
  async compare({ status }: FeedHead, signal: AbortSignal): Promise<void> {
    if (this.#isCompared) return;
    this.#isCompared = true;
    const isUnchanged = status === 'current';
    if (isUnchanged && isTooLongToCompare(this.#active, this.#trail, this.#services.now())) return;
    if (await this.#isRewritten(signal)) {
      // A record that changes while the pages are read can be missing from all of them.
      await sleep(DEFAULT_CACHE_REFRESH_LIMITS.secondLookMilliseconds, signal);
      if (await this.#isRewritten(signal)) throw new RemoteCacheFeedCursorExpiredError();
    }
  }

  /** What is read whole stands in no order that could be compared. */
  begin({ resyncCollections, headRevision }: FeedHead): void {
    if (resyncCollections.length > 0) this.#trail = { since: headRevision, marks: [] };
    // Whoever reads a collection whole follows the feed from after that.
    const isNeeded = resyncCollections.length === 0 && (this.#ahead?.untilRevision ?? 0) >= headRevision;
    if (!isNeeded) this.#ahead = null;
  }

  /** The page that was asked for, when the comparison has just read it. */
  pageAhead({ sinceRevision, after }: FeedPageInput): FeedPage | null {
    const page = this.#ahead;
    this.#ahead = null;
    if (page === null || after !== null || sinceRevision !== this.#known?.revision) return null;
    return { ...page, entries: page.entries.filter(({ revision }) => revision > sinceRevision) };
  }

  take(entries: readonly FeedEntry[]): void {
    this.#noteLong(entries);
    // Later comparisons need not read a long record once more.
    this.#trail = shortenTrail(extendTrail(this.#trail, entries), this.#active.longRevision);
  }

  /** After a refresh whose position was stored. Without a trail, the next refresh tries again to begin one. */
  async store({ feedState, generationId }: CacheRefreshResult, signal: AbortSignal): Promise<void> {
    if (feedState === undefined) return;
    const { remote, now } = this.#services;
    const { position, scope } = this.#active;
    try {
      if (this.#trail.marks.length === 0) {
        const limit = deadlineSignal(FIRST_TRAIL_MILLISECONDS, [signal]);
        const observed = observedPages(remote, ({ entries }) => this.#noteLong(entries));
        this.#trail = await readTrail(observed, scope, feedState.revision, limit);
      }
      signal.throwIfAborted();
      position.storeTrail(this.#trail, feedState, generationId, timestamp(now));
    } catch {
      // It only guards against a restored cloud.
    }
  }

  #noteLong(entries: readonly FeedEntry[]): void {
    this.#active.longRevision = longRevisionOf(entries, this.#active.longRevision);
  }

  async #isRewritten(signal: AbortSignal): Promise<boolean> {
    if (this.#known === null) return false;
    const { remote, now } = this.#services;
    const observed = observedPages(remote, (page, { after }) => {
      this.#ahead = after === null && page.done && !page.resync ? page : null;
      this.#noteLong(page.entries);
    });
    const answer = await isRewritten(observed, this.#active.scope, this.#known, this.#trail, signal);
    this.#active.comparedAt = now();
    return answer;
  }
}

import {
  CACHE_FEED_V6_LIBRARY_COLLECTIONS,
  CACHE_REFRESH_RPC_PAGE_LIMIT,
  RemoteCacheFeedCursorExpiredError,
  type FeedEntry,
  type FeedPage,
  type FeedPageInput,
  type FeedPosition,
  type KnownFeedPosition,
} from '../../cloud/cache-protocol.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { offered, type CacheRefreshSource } from '../refresh/source.ts';

const MAX_MARKS = 10;
/** In UTF-16 units of payload JSON. */
const LONG = 1_048_576;

/** An entry of the feed as this device took it. */
export interface FeedMark {
  readonly revision: number;
  /** Its collection and removal key. */
  readonly record: string;
  readonly version: string;
}

/**
 * The last entries that a device took from the feed. A cloud that was restored from a backup no longer has them, also
 * when it has changed since and its head lies beyond the device's position again.
 */
export interface FeedTrail {
  /** After this revision the feed goes on with the marks. */
  readonly since: number;
  readonly marks: readonly FeedMark[];
}

export function extendTrail({ since, marks }: FeedTrail, entries: readonly FeedEntry[]): FeedTrail {
  const last = marks.at(-1);
  if (last !== undefined && isCut(marks)) {
    const later = entries.filter(({ revision }) => revision > last.revision);
    return later.length === 0 ? { since, marks } : extendTrail({ since: last.revision, marks: [] }, later);
  }
  const taken = entries.filter(({ revision }) => revision > since).map(markOf);
  const changed = new Set(taken.map(({ record }) => record));
  let kept = [...marks.filter(({ record }) => !changed.has(record)), ...taken];
  let start = since;
  while (kept.length > MAX_MARKS) {
    const oldest = kept[0]?.revision ?? start;
    const later = kept.filter(({ revision }) => revision > oldest);
    if (later.length === 0) return { since: start, marks: kept.slice(0, MAX_MARKS) };
    start = oldest;
    kept = later;
  }
  return { since: start, marks: kept };
}

/** Where the last long record stands, of those known before and of these entries; 0 when there is none. */
export function longRevisionOf(entries: readonly FeedEntry[], known = 0): number {
  const long = entries.filter(
    (entry) => entry.kind === 'record' && (entry.record.payloadJson?.length ?? 0) > LONG,
  );
  return Math.max(known, ...long.map(({ revision }) => revision));
}

/** Begins the trail after this revision, unless nothing would be left of it. */
export function shortenTrail(trail: FeedTrail, revision = 0): FeedTrail {
  const marks = trail.marks.filter((mark) => mark.revision > revision);
  return revision <= trail.since || marks.length === 0 ? trail : { since: revision, marks };
}

/** The source of a comparison, whose pages are shown to `onPage` too. */
export function observedPages(
  remote: CacheRefreshSource,
  onPage: (page: FeedPage, input: FeedPageInput) => void,
): CacheRefreshSource {
  return {
    async readFeedPage(input, signal) {
      const page = await offered(remote, 'readFeedPage')(input, signal);
      onPage(page, input);
      return page;
    },
  };
}

/** The trail of a device that has just read everything whole, up to this revision. */
export async function readTrail(
  remote: CacheRefreshSource,
  scope: LocalDataScope,
  revision: number,
  signal: AbortSignal,
): Promise<FeedTrail> {
  let trail: FeedTrail = { since: Math.max(0, revision - MAX_MARKS), marks: [] };
  for await (const { entries } of pagesAfter(remote, scope, trail.since, signal)) {
    trail = extendTrail(
      trail,
      entries.filter((entry) => entry.revision <= revision),
    );
  }
  return trail;
}

/** Only the last revision, which says enough as long as the cloud's head is the known position. */
export function endOfTrail({ since, marks }: FeedTrail): FeedTrail {
  const last = marks.at(-1)?.revision;
  if (last === undefined) return { since, marks };
  return { since: Math.max(since, last - 1), marks: marks.filter(({ revision }) => revision === last) };
}

/** True when the feed no longer tells what this device took from it. A record that has changed since stands further on. */
export async function isRewritten(
  remote: CacheRefreshSource,
  scope: LocalDataScope,
  known: KnownFeedPosition,
  { since, marks }: FeedTrail,
  signal: AbortSignal,
): Promise<boolean> {
  const taken = new Map(marks.map((mark) => [mark.record, mark]));
  const doubted = new Set(taken.keys());
  let ignored: readonly string[] = [];
  try {
    for await (const { entries, fingerprints, untilRevision } of pagesAfter(remote, scope, since, signal)) {
      // A server that lags behind, or another view of the organization, which is read anew in any case.
      if (untilRevision < known.revision) return false;
      if (fingerprints.organization !== known.fingerprints.organization) return false;
      if (fingerprints.library !== known.fingerprints.library) ignored = CACHE_FEED_V6_LIBRARY_COLLECTIONS;
      for (const mark of entries.map(markOf)) {
        const isAsTaken = isSameMark(mark, taken.get(mark.record));
        if (mark.revision > known.revision || isAsTaken) doubted.delete(mark.record);
        else if (!isCut(marks)) doubted.add(mark.record);
      }
      const isPast = isCut(marks) || (entries.at(-1)?.revision ?? 0) > known.revision;
      if (doubted.size === 0 && isPast) return false;
    }
  } catch (error) {
    // The feed no longer reaches back that far.
    if (error instanceof RemoteCacheFeedCursorExpiredError) return false;
    throw error;
  }
  return [...doubted].some((record) => !ignored.includes(record.slice(0, record.indexOf('/'))));
}

async function* pagesAfter(
  remote: CacheRefreshSource,
  scope: LocalDataScope,
  sinceRevision: number,
  signal: AbortSignal,
): AsyncGenerator<FeedPage> {
  let untilRevision: number | null = null;
  let cursor: FeedPosition | null = null;
  for (;;) {
    const page: FeedPage = await offered(remote, 'readFeedPage')(
      {
        scope,
        sinceRevision,
        afterRevision: cursor?.revision ?? sinceRevision,
        untilRevision,
        after: cursor === null ? null : { collection: cursor.collection, key: cursor.key },
        limit: CACHE_REFRESH_RPC_PAGE_LIMIT,
      },
      signal,
    );
    if (page.resync) throw new RemoteCacheFeedCursorExpiredError();
    yield page;
    if (page.done) return;
    untilRevision = page.untilRevision;
    cursor = page.nextCursor;
  }
}

function markOf(entry: FeedEntry): FeedMark {
  const { revision, collection, key } = entry;
  const version = entry.kind === 'record' ? `${entry.record.revision} ${entry.record.updatedAt}` : 'removed';
  return { revision, record: `${collection}/${key}`, version };
}

function isSameMark(left: FeedMark, right: FeedMark | undefined): boolean {
  return left.revision === right?.revision && left.version === right.version;
}

/** One revision can hold thousands of entries, as after an import. Then the marks are its first ones. */
function isCut(marks: readonly FeedMark[]): boolean {
  return marks.length === MAX_MARKS && marks[0]?.revision === marks.at(-1)?.revision;
}

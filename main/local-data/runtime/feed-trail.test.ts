/*
 * Checks the decision whether a feed was rewritten, from the trail that a device took and the feed
 * as it stands now. Each case gives the entries taken, the entries the cloud holds today and,
 * where needed, fields that override the reply. The test builds the trail in two steps, then lets
 * `isRewritten` page through a small in-memory feed.
 */
import { expect, test } from 'vitest';
import type { FeedEntry, FeedPage, FeedPageInput } from '../../cloud/cache-protocol.ts';
import type { CacheCollection } from '../../contracts/cloud/collections.ts';
import { extendTrail, isRewritten } from './feed-trail.ts';

const scope = { accountId: 'a', organizationId: 'o' };
const signal = new AbortController().signal;
const fingerprints = { organization: 'one', library: 'one' };
/**
 * The device stands at revision 3 in every case, so entries with revision 4 or 5 are changes it
 * has not taken yet.
 */
const KNOWN = 3;

const entry = (revision: number, key: string, collection: CacheCollection = 'tasks'): FeedEntry => ({
  kind: 'removal',
  collection,
  key,
  revision,
});
/** One import, which has a single revision. */
const IMPORT = Array.from({ length: 45 }, (_, index) => entry(KNOWN, `import-${String(index + 10)}`));

/** A feed of these entries, in pages of twenty. */
function feed(entries: readonly FeedEntry[], reply: Partial<FeedPage> = {}) {
  const readFeedPage = async ({ sinceRevision, after, limit }: FeedPageInput): Promise<FeedPage> => {
    await Promise.resolve();
    const rest = entries.filter(({ revision }) => revision > sinceRevision);
    // Only the key is compared, so keys must be unique within a case. A key that is not found
    // gives -1 + 1 = 0, which starts from the beginning again.
    const start = after === null ? 0 : rest.findIndex(({ key }) => key === after.key) + 1;
    const page = rest.slice(start, start + limit);
    // The head never falls below 3 by itself, so a short list does not look like a lagging server.
    // Only the case that overrides it with 2 does.
    const untilRevision = Math.max(KNOWN, ...entries.map(({ revision }) => revision));
    const done = start + limit >= rest.length;
    const envelope = { contractVersion: 1, scope, fingerprints, untilRevision, resync: false } as const;
    // `reply` is spread last so that a case can replace any field, even `done`.
    return { ...envelope, entries: page, nextCursor: page.at(-1) ?? null, done, ...reply };
  };
  return { readFeedPage };
}

test.each<[string, boolean, readonly FeedEntry[], readonly FeedEntry[], Partial<FeedPage>?]>([
  ['an import that is still there', false, IMPORT, [...IMPORT, entry(4, 'new')]],
  [
    'an import whose first record has changed since',
    false,
    IMPORT,
    [...IMPORT.slice(1), entry(4, 'import-10')],
  ],
  ['an import that is gone', true, IMPORT, [entry(KNOWN, 'new'), entry(4, 'newer')]],
  ['a change that is gone', true, [entry(1, 'a'), entry(2, 'b')], [entry(1, 'a'), entry(5, 'new')]],
  ['a change that was never seen', true, [entry(1, 'a')], [entry(1, 'a'), entry(2, 'new')]],
  ['a server that lags behind', false, [entry(KNOWN, 'a')], [], { untilRevision: 2 }],
  ['a feed that no longer reaches back', false, [entry(KNOWN, 'a')], [], { resync: true, done: true }],
  [
    'another view of the Library',
    false,
    [entry(2, 'a'), entry(KNOWN, 'b', 'skills')],
    [entry(2, 'a')],
    { fingerprints: { organization: 'one', library: 'two' } },
  ],
])('%s means a restored cloud: %s', async (_what, expected, taken, now, reply) => {
  // As they came, page by page.
  let trail = extendTrail({ since: 0, marks: [] }, taken.slice(0, 20));
  // For the import of 45, the first 20 entries leave ten marks of revision 3. These 25 have the
  // same revision and add nothing. For the short cases the slice is empty and the trail stays as
  // it is.
  trail = extendTrail(trail, taken.slice(20));
  const known = { revision: KNOWN, fingerprints };
  expect(await isRewritten(feed(now, reply), scope, known, trail, signal)).toBe(expected);
});

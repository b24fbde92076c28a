/*
 * Checks the cache rules through the repository, on a database that CacheFixture sets up. Most
 * tests follow one path: publish a generation, stage pages in a second one called "next", activate
 * it, then compare what readers see. The builders below return input that is valid as it stands,
 * so a test names just the fields it is about. Several tests also read before activation, to show
 * that staged data stays hidden, or try again after a refusal, to show that it left no trace.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { CacheFixture, now, record, scope } from '../testing/cache-fixture.ts';
import type { DiffPage } from './differences.ts';
import type { SnapshotPage } from './pages.ts';

/**
 * Sorts after the fixture's `now`, so it decides between two records of the same revision.
 */
const later = '2026-05-01T10:00:01.000Z';
/**
 * Serves as the idempotency key of local changes and, in one case, as the id of a foreign
 * organization.
 */
const key = '33333333-3333-4333-8333-333333333333';

/** A published task "a" at revision 5, and a delta "next" that is being built over it. */
function building(): CacheFixture {
  const fixture = new CacheFixture();
  fixture.publish({ tasks: [record('a', 5, 'stored')] });
  fixture.begin('next');
  return fixture;
}

/**
 * By default the only page of a collection: number 1, finished, without a cursor, from revision 1
 * to 2.
 */
function page(changes: Partial<SnapshotPage>): SnapshotPage {
  return {
    scope,
    generationId: 'next',
    collection: 'tasks',
    pageNumber: 1,
    baseRemoteRevision: 1,
    targetRemoteRevision: 2,
    records: [],
    tombstones: [],
    nextCursor: null,
    done: true,
    ...changes,
  };
}

/**
 * Records and removals finish separately, so a test that needs a second page must leave one of the
 * two flags false.
 */
function difference(changes: Partial<DiffPage>): DiffPage {
  return {
    scope,
    generationId: 'next',
    collection: 'tasks',
    pageNumber: 1,
    targetRemoteRevision: 2,
    records: [],
    removedIds: [],
    nextCursor: null,
    recordsDone: true,
    removalsDone: true,
    ...changes,
  };
}

function tombstone(id: string, revision: number) {
  return { organizationId: scope.organizationId, id, revision, deletedAt: now };
}

/**
 * `expectedRevision` is the revision that the local change was based on. The fixed key lets a
 * confirmed result with the same key match it.
 */
function overlay(recordId: string, expectedRevision: number) {
  return {
    scope,
    collection: 'tasks',
    recordId,
    expectedRevision,
    idempotencyKey: key,
    createdAt: now,
    payload: 'local',
  };
}

// Each row holds the offered record and the payload expected after publishing. Revision decides
// first, then `updatedAt`: 4 loses to 5, 5 with the same time is a tie, 5 with the later time
// wins.
test.each([
  ['an older version', record('a', 4, 'old'), 'stored'],
  ['the same version', record('a', 5, 'stored'), 'stored'],
  ['a later write of the same revision', record('a', 5, 'new', later), 'new'],
  ['a newer revision', record('a', 6, 'new'), 'new'],
])('of the published record and %s the newer one is kept', (_, offered, kept) => {
  const fixture = building();
  fixture.cache.applyPage(page({ records: [offered] }));
  // The staged page mustn't show before activation, even where its record is the newer one.
  expect(fixture.cache.getRecord(scope, 'tasks', 'a')?.payload).toBe('stored');
  fixture.activate('next', { tasks: 2 });
  expect(fixture.cache.getRecord(scope, 'tasks', 'a')?.payload).toBe(kept);
});

// Each row holds the end of the expected error code and the fields that make a valid page invalid.
test.each<[string, string, Partial<SnapshotPage>]>([
  [
    'content that changed without a version',
    'equal_revision_changed',
    { records: [record('a', 5, 'other')] },
  ],
  ['a record twice', 'duplicate_id', { records: [record('b'), record('b')] }],
  [
    'a record that it deletes too',
    'record_tombstone_collision',
    { records: [record('b')], tombstones: [tombstone('b', 1)] },
  ],
  ['a deletion older than the record', 'stale_deletion', { tombstones: [tombstone('a', 4)] }],
  ['a page that leads nowhere', 'cursor_not_advanced', { done: false }],
  ['a revision behind the known one', 'collection_revision_regressed', { targetRemoteRevision: 0 }],
  [
    'a record of another organization',
    'record_scope',
    { records: [{ ...record('b'), organizationId: key }] },
  ],
])('%s is refused, and the page leaves nothing behind', (_, reason, changes) => {
  const fixture = building();
  // A valid record goes ahead of the bad one, so that a page written only in part would show up as
  // "first" in the final list.
  const records = [record('first'), ...(changes.records ?? [])];
  expect(() => fixture.cache.applyPage(page({ ...changes, records }))).toThrow(
    expect.objectContaining({ code: `cache_invariant_${reason}` }),
  );
  // Page 1 is accepted after the refusal, which proves that the checkpoint hadn't moved either.
  fixture.cache.applyPage(page({}));
  fixture.activate('next', { tasks: 2 });
  expect(fixture.ids()).toEqual(['a']);
});

test('pages come in order and only a complete set of collections is published', () => {
  const fixture = building();
  const { cache } = fixture;
  // A skipped page and a repeated one fail with the same message.
  const order = 'Cache page does not continue the staged collection checkpoint.';
  expect(() => cache.applyPage(page({ pageNumber: 2 }))).toThrow(order);
  cache.applyPage(page({ done: false, nextCursor: { updatedAt: now, id: 'b' }, records: [record('b')] }));
  // Page 1 was taken just before, so the checkpoint now waits for page 2.
  expect(() => cache.applyPage(page({}))).toThrow(order);
  expect(() => fixture.activate('next', { tasks: 2 })).toThrow(
    expect.objectContaining({ code: 'cache_invariant_collection_incomplete' }),
  );
  // Workflows were never part of the published generation, so naming them doesn't fit the staged
  // set.
  expect(() => fixture.activate('next', { tasks: 2, workflows: 1 })).toThrow(
    expect.objectContaining({ code: 'cache_invariant_collection_set' }),
  );
  expect(fixture.ids()).toEqual(['a']);
});

test('a deleted record comes back only in a newer revision than its deletion', () => {
  const fixture = building();
  // The deletion has the same revision as the stored record, 5, which is enough; a deletion at 4
  // is refused in the table above.
  fixture.cache.applyPage(page({ tombstones: [tombstone('a', 5)] }));
  fixture.activate('next', { tasks: 2 });
  expect(fixture.ids()).toEqual([]);
  // A receipt skips a deleted record quietly, while a refresh page with the same record throws, as
  // the next steps show.
  expect(
    fixture.cache.applyReceipt({ scope, receipt: { collections: { tasks: [record('a', 5)] } } }).changes,
  ).toEqual([]);

  fixture.begin('again');
  // The base is 2 because the activation above left tasks at that revision.
  const back = page({ generationId: 'again', baseRemoteRevision: 2, targetRemoteRevision: 3 });
  // A later time doesn't help against a deletion: 5 isn't above 5, whatever `updatedAt` says.
  expect(() => fixture.cache.applyPage({ ...back, records: [record('a', 5, 'old', later)] })).toThrow(
    expect.objectContaining({ code: 'cache_invariant_stale_resurrection' }),
  );
  fixture.cache.applyPage({ ...back, records: [record('a', 6)] });
  fixture.activate('again', { tasks: 3 });
  expect(fixture.ids()).toEqual(['a']);
});

test('a difference removes records, and a local change on one becomes a conflict', () => {
  const fixture = building();
  const { cache } = fixture;
  cache.putOptimisticOverlay(overlay('a', 5));
  // Leaving the removals open is what allows a page 2.
  cache.applyDiffPage(difference({ removedIds: ['a'], removalsDone: false }));
  // The removal came on page 1 and the record on page 2: the collision is found across pages, and
  // the high revision 9 doesn't excuse it.
  expect(() => cache.applyDiffPage(difference({ pageNumber: 2, records: [record('a', 9)] }))).toThrow(
    expect.objectContaining({ code: 'cache_invariant_record_withdrawal_collision' }),
  );
  cache.applyDiffPage(difference({ pageNumber: 2, records: [record('b')] }));
  fixture.activate('next', { tasks: 2 });
  expect(fixture.ids()).toEqual(['b']);
  // Read from the table, since the record is gone and no view can carry its overlay. The 5 is the
  // revision at which "a" was stored, not the target 2 of the refresh.
  expect(
    fixture.connection.get(
      'SELECT state, conflict_remote_revision AS revision FROM cache_optimistic_overlays',
    ),
  ).toMatchObject({ state: 'conflict', revision: 5 });
});

test('only the receipts that a refresh must have seen can lose their records to it', () => {
  const fixture = new CacheFixture();
  const { cache } = fixture;
  fixture.publish({ tasks: [], workflows: [] });
  const receive = (id: string) =>
    cache.applyReceipt({ scope, receipt: { collections: { tasks: [record(id)], unknown: [record(id)] } } });
  // The collection "unknown" has no checkpoint in the published generation, so its record yields
  // no change.
  expect(receive('seen').changes).toMatchObject([{ collection: 'tasks', id: 'seen', previous: null }]);
  // The fence is 1 here; "unseen" arrives later and gets sequence 2.
  const receiptFence = cache.receiptFence(scope);
  fixture.begin('next');
  cache.applyFeedBootstrapPage({
    scope,
    generationId: 'next',
    collection: 'tasks',
    pageNumber: 1,
    revision: 2,
    records: [],
    done: true,
  });
  receive('unseen');
  // The refresh found no tasks. With fence 1 it removes "seen", which it should have read, and
  // keeps "unseen", which it couldn't have.
  fixture.activate('next', { tasks: 2, workflows: 1 }, receiptFence);
  expect(fixture.ids()).toEqual(['unseen']);

  const expectedActiveGenerationId = 'next';
  expect(cache.pruneReceiptOrphans({ scope, expectedActiveGenerationId, receiptFence: 0 })).toEqual([]);
  // A fence taken now covers sequence 2 as well, so this time "unseen" goes.
  const pruned = cache.pruneReceiptOrphans({
    scope,
    expectedActiveGenerationId,
    receiptFence: cache.receiptFence(scope),
  });
  expect(pruned).toEqual([{ collection: 'tasks', id: 'unseen' }]);
  expect(fixture.ids()).toEqual([]);
  // Only the second prune counts; the one that removed nothing left the revision alone.
  expect(cache.activeGeneration(scope)?.dataRevision).toBe(1);
});

test('a receipt is written whole or not at all', () => {
  const fixture = new CacheFixture();
  fixture.publish({ tasks: [record('b', 1, 'stored')] });
  // "a" is valid and comes first, so it would stay behind if the failure of "b" didn't roll it
  // back.
  const records = [record('a'), record('b', 1, 'changed in place')];
  expect(() => fixture.cache.applyReceipt({ scope, receipt: { collections: { tasks: records } } })).toThrow(
    expect.objectContaining({ code: 'cache_invariant_equal_revision_changed' }),
  );
  expect(fixture.ids()).toEqual(['b']);
  // The note that "a" came from a receipt must be rolled back too, or the fence would be 1.
  expect(fixture.cache.receiptFence(scope)).toBe(0);
});

test('the confirmed result replaces a local change, but never a newer record', () => {
  const { cache } = building();
  const accept = (revision: number) => ({
    scope,
    collection: 'tasks',
    recordId: 'a',
    revision,
    updatedAt: now,
    idempotencyKey: key,
    payload: `result ${revision}`,
  });
  cache.putOptimisticOverlay(overlay('a', 5));
  // Revision 5 is where the local change started, so it can't be its result.
  expect(() => cache.acceptAuthoritativeRecord(accept(5))).toThrow('does not match');
  cache.acceptAuthoritativeRecord(accept(6));
  expect(cache.getRecord(scope, 'tasks', 'a')).toMatchObject({ payload: 'result 6', optimistic: null });

  cache.putOptimisticOverlay(overlay('a', 6));
  // The change is based on 6 and the receipt brings 9, which turns it into a conflict.
  cache.applyReceipt({ scope, receipt: { collections: { tasks: [record('a', 9, 'newer')] } } });
  expect(cache.getRecord(scope, 'tasks', 'a')?.optimistic).toMatchObject({
    state: 'conflict',
    conflictRemoteRevision: 9,
  });
  // Result 7 settles the local change, but the stored 9 is newer and stays.
  cache.acceptAuthoritativeRecord(accept(7));
  expect(cache.getRecord(scope, 'tasks', 'a')).toMatchObject({ payload: 'newer', optimistic: null });
});

test('pages continue between records of the same time', () => {
  const fixture = new CacheFixture();
  // All three share one time and are written out of order, so only the id can sort them and carry
  // the cursor from "b" to "c".
  fixture.publish({ tasks: ['b', 'a', 'c'].map((id) => record(id)) });
  const { cache } = fixture;
  const first = cache.listRecords({ scope, collection: 'tasks', after: null, limit: 2 });
  const second = cache.listRecords({ scope, collection: 'tasks', after: first.nextCursor, limit: 2 });
  expect([first, second].map(({ records }) => records.map(({ id }) => id))).toEqual([['a', 'b'], ['c']]);
  expect(second.nextCursor).toBeNull();
  expect(() =>
    cache.listAuthoritativeRecords({
      scope,
      generationId: 'other',
      collection: 'tasks',
      after: null,
      limit: 2,
    }),
  ).toThrow('Requested cache generation is unavailable.');
});

test('a retired generation goes in slices, once nobody publishes its rows', async () => {
  // The large page bound lets one page publish all records, while the small turn bound makes their
  // deletion take several turns.
  const fixture = new CacheFixture({
    maximumJsonBytes: 100,
    maximumPageRecords: 2_500,
    maximumReadPage: 200,
    recordsPerTurn: 100,
  });
  const { cache, connection } = fixture;
  fixture.publish({ tasks: Array.from({ length: 2_500 }, (_, index) => record(`r${index}`)) });
  fixture.begin('delta');
  fixture.activate('delta', { tasks: 1 });
  const cleanup = () =>
    cache.cleanupRetiredGenerations({ scope, retainGenerationIds: new Set(), maximumDeletes: 10 });
  // "first" is retired, but the delta built on it still reads its rows, so nothing may go yet.
  expect(await cleanup()).toBe(0);

  fixture.publish({ tasks: [record('new')] }, 'second');
  // Not awaited, so that the count below falls between two slices.
  const cleaning = cleanup();
  await nextTurn();
  const { left } = connection.get('SELECT count(*) AS left FROM cache_records') ?? {};
  // A slice takes as much as fits into its time.
  expect(Number(left)).toBeGreaterThan(1);
  // There were 2,500 old rows and one new: fewer than 2,501 means that deletion has begun, more
  // than one that it isn't finished.
  expect(Number(left)).toBeLessThan(2_501);
  // Both go now: "first" and the delta that used its rows.
  expect(await cleaning).toBe(2);
  expect(fixture.ids()).toEqual(['new']);
  expect(connection.all('SELECT generation_id FROM cache_generations')).toHaveLength(1);
});

test('an abandoned refresh leaves no trace, and its identifier is free again', async () => {
  const fixture = building();
  fixture.cache.applyPage(page({ records: [record('b')] }));
  expect(() => fixture.begin('other')).toThrow('A cache refresh is already building for this organization.');
  // Abandoning the published generation does nothing; its record is still there at the end.
  await fixture.cache.abandonGeneration(scope, 'first');
  await fixture.cache.abandonGeneration(scope, 'next');
  fixture.begin('next');
  fixture.activate('next', { tasks: 1 });
  // "b" was staged under the same identifier before, and must not reappear in the second attempt.
  expect(fixture.ids()).toEqual(['a']);
});

test.each<[string, string | null, boolean]>([
  ['is published whole', null, true],
  ['is published whole beside a receipt of the same version', 'new', true],
  ['is refused when a receipt of the same version differs', 'other', false],
])('a long text %s', async (_, received, isPublished) => {
  const fixture = new CacheFixture();
  const { cache } = fixture;
  // Over a million characters, with the difference at the very start.
  const task = (revision: number, text: string) => record('a', revision, text + 'x'.repeat(1_100_000));
  const stored = () => cache.getRecord(scope, 'tasks', 'a')?.payload;
  fixture.publish({ tasks: [task(1, 'old')] });
  fixture.begin('next');
  // The same record comes three times: revision 2, then 3, then an identical 3. The newest is
  // published, and the repetition is no error.
  for (const [index, changed] of [task(2, 'passing'), task(3, 'new'), task(3, 'new')].entries()) {
    const isLast = index === 2;
    const place = { pageNumber: index + 1, recordsDone: isLast, removalsDone: isLast };
    cache.applyDiffPage(
      difference({ ...place, records: [changed], nextCursor: { updatedAt: now, id: `${index}` } }),
    );
  }
  expect(stored()).toBe(task(1, 'old').payload);

  // Arrives while the refresh is still staged, so activation meets revision 3 on both sides.
  if (received !== null) {
    cache.applyReceipt({ scope, receipt: { collections: { tasks: [task(3, received)] } } });
  }
  const activate = () => fixture.activate('next', { tasks: 2 });
  if (isPublished) activate();
  else expect(activate).toThrow(expect.objectContaining({ code: 'cache_invariant_equal_revision_changed' }));
  // After a refusal the text from the receipt is still the published one.
  expect(stored()).toBe(task(3, received ?? 'new').payload);
});

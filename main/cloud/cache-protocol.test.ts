/*
 * Checks three cache repositories against a transport that gives one prepared answer to each
 * remote call, so no backend takes part. Most tests build a valid reply from the shared constants,
 * change one thing in it and expect either the reply back or a refusal for a given reason. The
 * recorded calls show which function was asked and with what, and that malformed questions are not
 * sent. Later tests cover records that cannot be read and how each kind of reply reports them.
 */
import { expect, test } from 'vitest';
import {
  CACHE_FEED_V6_COLLECTIONS,
  CACHE_FEED_V6_LIBRARY_COLLECTIONS,
  CacheFeedV6Repository,
  CacheRefreshProtocolUnavailableError,
  CacheRefreshRepository,
  CacheRefreshV5Repository,
  RemoteCacheBaseUnavailableError,
  RemoteCacheFeedCursorExpiredError,
  type DiffPageInput,
  type FeedPageInput,
  type KnownFeedPosition,
} from './cache-protocol.ts';
import { CloudSupabaseError } from './errors.ts';
import type { CloudTransport } from './transport.ts';

const scope = {
  accountId: '11111111-1111-4111-8111-111111111111',
  organizationId: '22222222-2222-4222-8222-222222222222',
};
/**
 * The window starts after revision 5 with no upper end yet. The tests of bad questions and of feed
 * pages both depend on these numbers.
 */
const feedInput: FeedPageInput = {
  scope,
  sinceRevision: 5,
  afterRevision: 5,
  untilRevision: null,
  after: null,
  limit: 20,
};
const TASK = '33333333-3333-4333-8333-333333333333';
const digest = (digit: string) => digit.repeat(64);
const fingerprints = { library: digest('a'), organization: digest('b') };
const reply = { contractVersion: 1, scope, fingerprints };

/**
 * An Error as the answer is thrown, as a failing call would be; anything else is returned as it
 * is. Reading a table or signing in fails the test, since these repositories should go through rpc
 * alone.
 */
function answering(answer: unknown) {
  const calls: unknown[] = [];
  const transport: CloudTransport = {
    select: async () => expect.fail('No table is read here.'),
    auth: async () => expect.fail('Nobody signs in here.'),
    rpc: async (name, input) => {
      // The trip through JSON records the input as it would be sent: fields that are undefined
      // vanish, and later changes to the object do not reach the record.
      calls.push([name, JSON.parse(JSON.stringify(input))]);
      if (answer instanceof Error) throw answer;
      return answer;
    },
  };
  return {
    feed: new CacheFeedV6Repository(transport),
    v5: new CacheRefreshV5Repository(transport),
    v4: new CacheRefreshRepository(transport, true, true),
    calls,
  };
}

const record = (id: string, fields: object = {}) => ({
  id,
  organizationId: scope.organizationId,
  payload: { b: 1, a: 2 },
  revision: 1,
  updatedAt: '2026-01-02T03:04:05.678Z',
  ...fields,
});

/**
 * Gives the most specific reason of a refusal: the message of the cause if there is one, else that
 * of the error. Both handlers go to a single then, so the failure raised for an unexpected success
 * is not caught by the second one.
 */
async function reasonOf(work: Promise<unknown>): Promise<string> {
  const error = await work.then(
    () => expect.fail('It should have been refused.'),
    (cause: unknown) => cause,
  );
  expect(error).toBeInstanceOf(CloudSupabaseError);
  const { cause, message } = error as CloudSupabaseError;
  return cause instanceof Error ? cause.message : message;
}

const known = (revision: number, changed: object = {}): KnownFeedPosition => ({
  revision,
  fingerprints: { ...fingerprints, ...changed },
});

// The head is at revision 10 and the horizon at 5. Position 4 lies below the horizon and must
// start again, 9 has changes to fetch, and 12 is already past the head, so it is current. A
// different Library fingerprint costs only the Library collections, a different organization
// fingerprint all of them.
test.each([
  ['nothing stored', null, 'resync', CACHE_FEED_V6_COLLECTIONS],
  ['a position below the horizon', known(4), 'resync', CACHE_FEED_V6_COLLECTIONS],
  ['another organization view', known(9, { organization: digest('c') }), 'resync', CACHE_FEED_V6_COLLECTIONS],
  ['another Library view', known(9, { library: digest('c') }), 'resync', CACHE_FEED_V6_LIBRARY_COLLECTIONS],
  ['an older position', known(9), 'changed', []],
  ['a position ahead of the head', known(12), 'current', []],
] as const)('%s: only the head "%s" fits', async (_, position, status, resyncCollections) => {
  const head = {
    ...reply,
    headRevision: 10,
    horizonRevision: 5,
    recheckAfterMs: null,
    status,
    resyncCollections,
  };
  await expect(answering(head).feed.checkFeedHead(scope, position)).resolves.toEqual(head);
  // The same head with a status that does not fit the position must be refused, so the repository
  // has to work out the status for itself and not take the reply's word.
  const other = status === 'changed' ? 'current' : 'changed';
  const wrong = answering({ ...head, status: other, resyncCollections: [] });
  expect(await reasonOf(wrong.feed.checkFeedHead(scope, position))).toContain(
    'inconsistent with its request',
  );
});

test('a head names the stored position in its question, and another scope is refused', async () => {
  // The reply is valid but for its organization, so the scope is the one thing that can be
  // refused. The question must still have gone out once, with the stored revision and
  // fingerprints.
  const foreign = { ...scope, organizationId: TASK };
  const head = { ...reply, scope: foreign, headRevision: 1, horizonRevision: 0, recheckAfterMs: 0 };
  const { feed, calls } = answering({ ...head, status: 'current', resyncCollections: [] });
  expect(await reasonOf(feed.checkFeedHead(scope, known(1)))).toBe(
    'Cache feed head crossed its requested scope.',
  );
  expect(calls).toEqual([
    [
      'check_cache_feed_head_v1',
      { known_fingerprints: fingerprints, known_revision: 1, target_organization_id: scope.organizationId },
    ],
  ]);
});

// Ids are compared by code units: "B" is 66 and "b" is 98, so B comes first, which sorting by
// language rules need not give. A page with records has to name its last id even when it is done;
// an empty one names none. Two records under a limit of 20 may still say that more follow, unlike
// the snapshot pages further down.
test.each([
  ['in order, continuing after its last record', [record('B'), record('b')], 'b', false, null],
  ['empty and done', [], null, true, null],
  ['out of code-unit order', [record('b'), record('B')], 'b', true, 'strict id order'],
  ['without a next id', [record('b')], null, true, 'inconsistent next id'],
  ['of another organization', [record('b', { organizationId: TASK })], 'b', true, 'crossed'],
])('a bootstrap page %s', async (_, records, nextAfterId, done, refusal) => {
  const page = { ...reply, collection: 'tasks', done, nextAfterId, records };
  const read = answering(page).feed.readFeedBootstrap({
    scope,
    collection: 'tasks',
    afterId: 'A',
    limit: 20,
  });
  if (refusal === null) expect(await read).toEqual(page);
  else expect(await reasonOf(read)).toContain(refusal);
});

const position = (revision: number, key = 'a', collection = 'tasks') => ({
  collection,
  key: digest(key),
  revision,
});
const removal = (...at: Parameters<typeof position>) => ({ ...position(...at), kind: 'removal' });

// With the input above, entries must lie after revision 5 and not beyond 9: 6 passes, 5 and 10 do
// not. Two entries may share revision 6 if their keys are in order. The cursor may run ahead of
// the last entry, as 9 does after 6, but one key at revisions 6 and 7 is refused although the
// order is right.
test.each([
  [
    'with a record and a removal',
    [{ ...position(6), kind: 'record', record: record('x') }, removal(6, 'b')],
    position(6, 'b'),
    {},
    null,
  ],
  ['whose cursor lies beyond its entries', [removal(6)], position(9), {}, null],
  ['that repeats the revision it started from', [removal(5)], position(6), {}, 'strict order'],
  ['beyond its until revision', [removal(10)], position(10), {}, 'strict order'],
  ['with one record twice', [removal(6), removal(7)], position(7), {}, 'repeats a record key'],
  ['with entries and no cursor', [removal(6)], null, {}, 'inconsistent next cursor'],
  [
    'that asks to rebuild and holds entries',
    [removal(6)],
    position(6),
    { resync: true },
    'must be empty and done',
  ],
  [
    'with an unknown collection',
    [removal(6, 'a', 'user_achievements')],
    position(6),
    {},
    'not a protocol v6 collection',
  ],
  ['with an unknown kind', [{ ...position(6), kind: 'moved' }], position(6), {}, 'kind is unknown'],
])('a feed page %s', async (_, entries, nextCursor, more, refusal) => {
  // The row's own fields come last, so that a row can turn on resync in a page that is otherwise
  // valid.
  const page = { ...reply, done: true, entries, nextCursor, resync: false, untilRevision: 9, ...more };
  const read = answering(page).feed.readFeedPage(feedInput);
  if (refusal === null) expect(await read).toEqual(page);
  else expect(await reasonOf(read)).toContain(refusal);
});

test('a bad question is never sent', async () => {
  const { feed, v5, calls } = answering({});
  // Each question breaks one rule: a position or an upper end at 4, below the start at 5; a limit
  // of 21; an id in the form of a path; an account or task id that is no UUID. The empty list of
  // calls then proves that the refusal came before the transport.
  const bad = [
    feed.readFeedPage({ ...feedInput, afterRevision: 4 }),
    feed.readFeedPage({ ...feedInput, untilRevision: 4 }),
    feed.readFeedPage({ ...feedInput, limit: 21 }),
    feed.readFeedBootstrap({ scope, collection: 'tasks', afterId: '../x', limit: 1 }),
    feed.checkFeedHead({ ...scope, accountId: 'x' }, null),
    v5.readReceipt(scope, { taskIds: ['x'], workflowIds: [] }),
  ];
  for (const read of bad) await expect(read).rejects.toMatchObject({ code: 'invalid_argument' });
  expect(calls).toEqual([]);
});

test('an older backend and a lost position are told apart from failures', async () => {
  const page = { scope, sinceRevision: 0, afterRevision: 0, untilRevision: null, after: null, limit: 1 };
  // PGRST202 from PostgREST and 42883 from PostgreSQL both mean that the function was not found,
  // which is read as a backend without this protocol. PT410 depends on the question: for a feed
  // page the cursor has expired, while for a head the error keeps its provider code.
  const failing = (providerCode: string) =>
    answering(new CloudSupabaseError('not_found', 'x', { providerCode }));
  await expect(failing('PGRST202').feed.readFeedPage(page)).rejects.toMatchObject({
    name: 'CacheRefreshProtocolUnavailableError',
    protocol: 'v6',
    rpc: 'read_cache_feed_page_v1',
  });
  await expect(failing('42883').v5.readReceipt(scope, { taskIds: [], workflowIds: [] })).rejects.toThrow(
    CacheRefreshProtocolUnavailableError,
  );
  await expect(failing('PT410').feed.readFeedPage(page)).rejects.toThrow(RemoteCacheFeedCursorExpiredError);
  await expect(failing('PT410').feed.checkFeedHead(scope, null)).rejects.toMatchObject({
    providerCode: 'PT410',
  });
});

const collections = {
  tasks: [],
  workflow_board_instances: [],
  workflow_cards: [],
  workflow_members: [],
  workflows: [],
};
const absentTask = { collection: 'tasks', id: TASK };

// A requested task must be either returned or named as absent, not both, and no other task may be
// named. A record counts as repeated by its id, even if its time differs. The 2001 null entries
// are expected to be refused for their number, not for their form.
test.each([
  ['a returned task', { tasks: [record(TASK)] }, [], null],
  ['an absent task', {}, [absentTask], null],
  [
    'a task both returned and absent',
    { tasks: [record(TASK)] },
    [absentTask],
    'inconsistent with its request',
  ],
  ['a task never asked for', {}, [{ ...absentTask, id: scope.accountId }], 'inconsistent with its request'],
  [
    'one record twice',
    { workflows: [record('a'), record('a', { updatedAt: '2027-01-01T00:00:00.000Z' })] },
    [],
    'repeats',
  ],
  ['more records than its bound', { tasks: Array.from({ length: 2001 }, () => null) }, [], 'record bound'],
])('a receipt with %s', async (_, found, absent, refusal) => {
  const receipt = {
    contractVersion: 1,
    scope,
    complete: true,
    absent,
    collections: { ...collections, ...found },
  };
  const { v5, calls } = answering(receipt);
  // The id is given twice and must be sent once, as the recorded call shows.
  const taskIds = [TASK.toUpperCase(), TASK];
  const read = v5.readReceipt(scope, { taskIds, workflowIds: [] });
  if (refusal === null) expect(await read).toEqual(receipt);
  else expect(await reasonOf(read)).toContain(refusal);
  expect(calls).toMatchObject([['read_cache_refresh_receipt_v1', { target_task_ids: [TASK] }]]);
});

const TOKEN = '44444444-4444-4444-8444-444444444444';
const BASE = '55555555-5555-4555-8555-555555555555';
const MARKER = `scope_marker_${'a'.repeat(32)}`;
const revisions = Object.fromEntries(CACHE_FEED_V6_COLLECTIONS.map((name) => [name, 3]));

// A collection that this version does not know is left out of the result, which is why the
// expected value lacks "later". The scope marker must be present with revision 1 exactly, the
// required collections must be there, and a revision of 0 is too low.
test.each([
  ['with a collection of a later version', { ...revisions, later: 1, [MARKER]: 1 }, null],
  ['without a scope marker', revisions, 'an unexpected collection'],
  ['with a marker that counts', { ...revisions, [MARKER]: 2 }, 'marker revision must be one'],
  ['without its projects', { [MARKER]: 1, tasks: 1 }, 'missing a required collection'],
  ['with a revision of zero', { ...revisions, [MARKER]: 1, tasks: 0 }, 'bounded safe integer'],
])('a manifest %s', async (_, collectionRevisions, refusal) => {
  const manifest = { contractVersion: 1, scope, snapshotToken: TOKEN, collectionRevisions };
  const read = answering(manifest).v5.checkRevisions(scope);
  if (refusal !== null) return expect(await reasonOf(read)).toContain(refusal);
  return expect(await read).toEqual({ ...manifest, collectionRevisions: { ...revisions, [MARKER]: 1 } });
});

// The names that the newer protocol accepts include some that this one does not know. Here an
// unknown name is refused, where checkRevisions of v5 would drop it.
test('the oldest protocol names its collections exactly', async () => {
  const manifest = { contractVersion: 1, scope, snapshotToken: TOKEN, collectionRevisions: { [MARKER]: 1 } };
  for (const name of CACHE_FEED_V6_COLLECTIONS) Object.assign(manifest.collectionRevisions, { [name]: 1 });
  const { v4, calls } = answering(manifest);
  expect(await reasonOf(v4.checkRevisions(scope))).toContain('unexpected collection');
  expect(calls).toEqual([
    ['check_cache_refresh_revisions_v4', { target_organization_id: scope.organizationId }],
  ]);
});

const cursorOf = ({ id, updatedAt }: ReturnType<typeof record>) => ({ id, updatedAt });
const place = {
  contractVersion: 1,
  scope,
  snapshotToken: TOKEN,
  collection: 'tasks',
  targetRemoteRevision: 3,
};

// The cursor has to point at the last record even on the final page. A page that says more is to
// come must be full: two records under a limit of 20 are refused. The repeated record breaks the
// order, since each one has to come strictly after the one before.
test.each<[string, object, string | null]>([
  ['that is done and leads on from its last record', {}, null],
  ['of another snapshot', { snapshotToken: BASE }, 'a different snapshot'],
  ['of another revision', { targetRemoteRevision: 4 }, 'a different target revision'],
  ['that leads nowhere', { nextCursor: null }, 'inconsistent next cursor'],
  ['that goes on without being full', { done: false }, 'must fill its requested page'],
  ['with a record twice', { records: [record('a'), record('a')] }, 'strict cursor order'],
  ['with a removal', { tombstones: [{}] }, 'does not emit tombstones'],
])('a snapshot page %s', async (_, changed, refusal) => {
  const records = [record('a'), record('b')];
  const page = {
    ...place,
    records,
    nextCursor: cursorOf(record('b')),
    done: true,
    tombstones: [],
    ...changed,
  };
  const { v4, calls } = answering(page);
  const input = { scope, snapshotToken: TOKEN, collection: 'tasks', baseRemoteRevision: 0, after: null };
  const read = v4.readPage({ ...input, targetRemoteRevision: 3, limit: 20 });
  if (refusal === null) expect(await read).toEqual(page);
  else expect(await reasonOf(read)).toContain(refusal);
  expect(calls).toHaveLength(1);
  // 21 is over the limit and must be refused locally, so the count of calls stays at one.
  await expect(v4.readPage({ ...input, targetRemoteRevision: 3, limit: 21 })).rejects.toThrow('1 to 20');
  expect(calls).toHaveLength(1);
});

const diffInput: DiffPageInput = {
  scope,
  snapshotToken: TOKEN,
  baseSnapshotToken: BASE,
  collection: 'tasks',
  targetRemoteRevision: 3,
  after: null,
  removedAfter: 'A',
  limit: 2,
};

// Removals continue strictly after "A", so "B" and then "a" pass (66 before 97), while "A" itself
// counts as a repeat. No removals with more to come falls short of the limit of 2. If records were
// skipped, the reply may not declare them unfinished.
test.each<[string, object, Partial<DiffPageInput>, string | null]>([
  ['in code-unit order', { removedIds: ['B', 'a'], nextRemovedAfter: 'a' }, {}, null],
  ['with removals out of order', { removedIds: ['a', 'B'], nextRemovedAfter: 'B' }, {}, 'identifier order'],
  ['that repeats a removal', { removedIds: ['A'], nextRemovedAfter: 'A' }, {}, 'identifier order'],
  ['without a removal cursor', { removedIds: ['B'] }, {}, 'inconsistent removal cursor'],
  ['with more removals to come than it holds', { removalsDone: false }, {}, 'must fill its requested page'],
  ['that opens records again', { recordsDone: false }, { skipRecords: true }, 'reopened a skipped section'],
  ['from another base', { baseSnapshotToken: TOKEN }, {}, 'a different base snapshot'],
])('a difference %s', async (_, changed, asked, refusal) => {
  const page = {
    ...place,
    baseSnapshotToken: BASE,
    records: [],
    nextCursor: null,
    recordsDone: true,
    removedIds: [],
    nextRemovedAfter: null,
    removalsDone: true,
    ...changed,
  };
  const read = answering(page).v5.readDiffPage({ ...diffInput, ...asked });
  if (refusal === null) expect(await read).toEqual({ ...page, unreadableIds: [] });
  else expect(await reasonOf(read)).toContain(refusal);
});

// The payload arrives with b before a, and payloadJson must have the keys sorted. The short
// records in the earlier bootstrap test come back without that text.
test('a long record comes with its text as it will be stored', async () => {
  const text = 'x'.repeat(70_000);
  const records = [record('a', { payload: { b: text, a: 2 } })];
  const page = { ...reply, collection: 'tasks', done: true, nextAfterId: 'a', records };
  const input = { scope, collection: 'tasks', afterId: null, limit: 20 } as const;
  expect((await answering(page).feed.readFeedBootstrap(input)).records).toEqual([
    { ...records[0], payloadJson: JSON.stringify({ a: 2, b: text }) },
  ]);
});

const snapshot = { snapshotToken: TOKEN, baseRemoteRevision: 0, targetRemoteRevision: 3 };
/**
 * Three ways to be unreadable: a null character in a key, a payload nested 33 arrays deep, and a
 * field that records do not have.
 */
const oddForms: readonly object[] = [{ payload: { ['\0']: 1 } }, { payload: nested(33) }, { more: 1 }];

/**
 * Has to remain a function declaration: oddForms calls it while the module loads, before this
 * line. A depth of 2 gives [[1]].
 */
function nested(depth: number): unknown {
  return depth === 0 ? 1 : [nested(depth - 1)];
}

test.each(oddForms)('a record that cannot be read is missing, and its older form goes (%#)', async (odd) => {
  const records = [record('a'), record('b', odd)];
  // The cursor names the unreadable record b. It must stay that way after b is left out, or paging
  // would stop short of b and meet it again.
  const last = { nextCursor: cursorOf(record('b')), done: true };
  const bootstrap = answering({ ...reply, collection: 'tasks', done: true, nextAfterId: 'b', records });
  const pageInput = { scope, collection: 'tasks', limit: 20 } as const;
  expect(await bootstrap.feed.readFeedBootstrap({ ...pageInput, afterId: null })).toMatchObject({
    records: [{ id: 'a' }],
    nextAfterId: 'b',
  });

  // A feed entry turns into a removal at the same position, so the stored older form is deleted
  // and the order of the feed is kept.
  const entries = [{ ...position(6), kind: 'record', record: record('b', odd) }];
  const page = { ...reply, done: true, entries, nextCursor: position(6), resync: false, untilRevision: 9 };
  expect((await answering(page).feed.readFeedPage(feedInput)).entries).toEqual([removal(6)]);

  // A snapshot page reports b as a tombstone with the revision of the record itself, although the
  // backend may not send tombstones in such a page.
  const { v4 } = answering({ ...place, ...last, records, tombstones: [] });
  expect(await v4.readPage({ ...pageInput, ...snapshot, after: null })).toMatchObject({
    records: [{ id: 'a' }],
    tombstones: [{ id: 'b', revision: 1 }],
  });

  // A difference lists b under unreadableIds, apart from the removals that the backend reported.
  const difference = { baseSnapshotToken: BASE, recordsDone: true, removedIds: [], nextRemovedAfter: null };
  const { nextCursor } = last;
  const { v5 } = answering({ ...place, ...difference, records, nextCursor, removalsDone: true });
  expect(await v5.readDiffPage(diffInput)).toMatchObject({ records: [{ id: 'a' }], unreadableIds: ['b'] });

  // A receipt has no place for such an id, so it answers complete: false even though the reply
  // said true.
  const receipt = { contractVersion: 1, scope, complete: true, absent: [] };
  const told = answering({ ...receipt, collections: { ...collections, workflows: records } });
  expect(await told.v5.readReceipt(scope, { taskIds: [], workflowIds: [] })).toMatchObject({
    collections: { workflows: [{ id: 'a' }] },
    complete: false,
  });
});

// The code that meant an expired cursor for a feed page means a lost base for a difference. A head
// may leave recheckAfterMs null when its status is unknown but not when it is current; the newer
// feed head accepts null there.
test('a base that is gone is told apart from a head that is not known', async () => {
  const gone = answering(new CloudSupabaseError('not_found', 'x', { providerCode: 'PT410' }));
  await expect(gone.v5.readDiffPage(diffInput)).rejects.toThrow(RemoteCacheBaseUnavailableError);
  const head = { contractVersion: 1, scope, snapshotToken: TOKEN };
  const unknown = { ...head, status: 'unknown', recheckAfterMs: null };
  await expect(answering(unknown).v5.checkHead(scope, TOKEN)).resolves.toEqual(unknown);
  const undecided = answering({ ...head, status: 'current', recheckAfterMs: null });
  expect(await reasonOf(undecided.v5.checkHead(scope, TOKEN))).toContain('inconsistent with its status');
});

/*
 * Checks two collectors that compare a refresh with the generation before it.
 * `QueryChangeCollector` sums up the changed records of each collection, and
 * `WorkflowAccessChanges` names the tasks and workflows that the member can no longer reach. Both
 * start from the generation "first", take in pages, entries or the cache itself, and give their
 * result when finished with "next". The small builders at the top make feed entries whose keys and
 * revisions fit together.
 */
import { expect, test } from 'vitest';
import type { CacheRecord, FeedEntry, FeedPage } from '../../cloud/cache-protocol.ts';
import type { CacheCollection } from '../../contracts/cloud/collections.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { cacheRemovalKey } from '../schema/removal-key.ts';
import { CacheFixture, record, scope } from '../testing/cache-fixture.ts';
import { WorkflowAccessChanges } from './lost-access.ts';
import { QueryChangeCollector } from './summary.ts';

const me = scope.accountId;
const fingerprints = { organization: 'a'.repeat(64), library: 'b'.repeat(64) };

function page(entries: readonly FeedEntry[]): FeedPage {
  const envelope = { contractVersion: 1, scope, fingerprints } as const;
  return { ...envelope, entries, untilRevision: 2, nextCursor: null, resync: false, done: true };
}

/**
 * A removal in the feed carries this key and no record id, so the collector has to ask the cache
 * which record it stands for.
 */
const key = (collection: string, id: string) => cacheRemovalKey(scope.organizationId, collection, id);

function saved(collection: CacheCollection, changed: CacheRecord): FeedEntry {
  return { kind: 'record', collection, key: key(collection, changed.id), record: changed, revision: 2 };
}

function removed(collection: CacheCollection, id: string): FeedEntry {
  return { kind: 'removal', collection, key: key(collection, id), revision: 2 };
}

/**
 * The feed goes to the collector and is not applied to the cache, so both lookups keep answering
 * from the published state, which is what the changes are compared with.
 */
function collect(published: Readonly<Record<string, readonly CacheRecord[]>>, entries: readonly FeedEntry[]) {
  const fixture = new CacheFixture();
  fixture.publish(published);
  const { cache } = fixture;
  const collector = new QueryChangeCollector(scope, 'first', {
    previous: (collection, id) => cache.getRecord(scope, collection, id),
    idForRemovalKey: (collection, removal) => cache.recordIdForRemovalKey(scope, collection, removal),
  });
  collector.recordFeed(page(entries));
  return collector.finish('next')?.collections ?? {};
}

test('a summary names what changed, where it belongs, and whether only its look did', () => {
  // A new title alters only how a task looks, while a new `workflow_id` alters where it belongs.
  const task = (id: string, revision: number, fields: object): CacheRecord =>
    record(id, revision, { workflow_id: 'w', status: 'open', title: id, ...fields });
  const published = { tasks: ['same', 'renamed', 'moved', 'gone'].map((id) => task(id, 1, {})) };
  // "same" comes again unchanged and drops out. "passing" is saved and then removed within the
  // feed, so it stays in its first place, marked deleted, although the cache never held it. "never
  // known" has no id to be found and is left out, yet the summary remains complete.
  const { tasks } = collect(published, [
    saved('tasks', task('same', 1, {})),
    saved('tasks', task('renamed', 2, { title: 'New' })),
    saved('tasks', task('moved', 2, { workflow_id: 'x' })),
    saved('tasks', task('passing', 1, {})),
    removed('tasks', 'gone'),
    removed('tasks', 'passing'),
    removed('tasks', 'never known'),
  ]);
  // The values expected unless a case overrides them: "moved", for one, reports its new workflow
  // "x" with `workflowKnown` false.
  const change = {
    taskId: expect.any(String),
    workflowId: 'w',
    workflowKnown: true,
    displayOnly: false,
    deleted: false,
  };
  expect(tasks).toMatchObject({ complete: true, revision: 2 });
  expect(tasks?.records).toMatchObject([
    { ...change, id: 'renamed', displayOnly: true },
    { ...change, id: 'moved', workflowId: 'x', workflowKnown: false },
    { id: 'passing', deleted: true },
    { ...change, id: 'gone', deleted: true },
  ]);
});

test.each([
  ['pages of a snapshot name every change', ['tasks 2'], true],
  ['a rebuild from a snapshot names no removal', ['tasks 2', `scope_marker_${'a'.repeat(32)} 1`], false],
  ['a second attempt for another revision hides what the first saw', ['tasks 2', 'tasks 3'], false],
])('%s', (_, pages, complete) => {
  const collector = new QueryChangeCollector(scope, 'first', {
    previous: () => null,
    idForRemovalKey: () => null,
  });
  for (const address of pages) {
    // "tasks 2" becomes the collection "tasks" at revision 2. Pages of other collections carry no
    // records, so the marker page can affect nothing but completeness. In the last case "new"
    // arrives twice and is still listed once.
    const [collection = '', revision] = address.split(' ');
    const records = collection === 'tasks' ? [record('new')] : [];
    collector.record({
      contractVersion: 1,
      scope,
      snapshotToken: 'token',
      collection,
      targetRemoteRevision: Number(revision),
      records,
      tombstones: [],
      nextCursor: null,
      done: true,
    });
  }
  expect(collector.finish('next')?.collections).toMatchObject({
    tasks: { complete, records: [{ id: 'new' }] },
  });
});

test('a collection with more changes than a summary holds is marked so', () => {
  // Of 300 changes, 256 are kept and the summary is marked incomplete. The limit holds for each
  // collection apart, so "skills" stays complete.
  const entries = Array.from({ length: 300 }, (_, index) => saved('tasks', record(`t${index}`)));
  const { tasks, skills } = collect({ tasks: [], skills: [] }, [...entries, saved('skills', record('s'))]);
  expect(tasks).toMatchObject({ complete: false });
  expect(tasks?.records).toHaveLength(256);
  expect(skills).toMatchObject({ complete: true, records: [{ id: 's' }] });
});

/**
 * The workflow is derived from the record id, so losing the membership "mine" shows up as
 * "workflow of mine".
 */
const member = (id: string, revision: number, user_id: string, role = 'editor') =>
  record(id, revision, { user_id, role, workflow_id: `workflow of ${id}` });
/**
 * The revision is also part of the payload. Going from 1 to 2 with equal settings still has to
 * count as an unchanged policy.
 */
const policy = (revision: number, fields: JsonValue) =>
  record('policy', revision, { revision, settings: fields });

test.each<[string, boolean]>([
  ['noted from the feed', false],
  ['counted whole', true],
])('what a refresh takes out of the member’s reach, %s', (_, whole) => {
  const fixture = new CacheFixture();
  const { cache } = fixture;
  fixture.publish({
    tasks: [record('kept'), record('lost')],
    workflows: [record('closed')],
    workflow_members: [member('mine', 1, me), member('demoted', 1, me), member('theirs', 1, 'other')],
    managed_configurations: [policy(1, 'same')],
  });
  const access = new WorkflowAccessChanges(cache, scope, 'first');
  // "kept" is merely updated, so it is not lost. Becoming a viewer counts as losing the workflow
  // just as a removed membership does, but the removal of "theirs" concerns another member and
  // must not show.
  const entries = [
    removed('tasks', 'lost'),
    removed('workflows', 'closed'),
    saved('tasks', record('kept', 2)),
    saved('workflow_members', member('demoted', 2, me, 'viewer')),
    removed('workflow_members', 'mine'),
    removed('workflow_members', 'theirs'),
    saved('managed_configurations', policy(2, 'same')),
  ];
  // Both ways have to run while "first" is still active, because they note what the member had
  // before the refresh. `capture` is given no entries, and the two must end in the same result.
  if (whole) access.capture();
  else access.captureEntries(entries);
  fixture.begin('next');
  cache.applyFeedPage({ scope, generationId: 'next', changes: entries });
  // Only after this does the cache answer from "next", which `finish` is then asked about. The
  // revisions match the 2 that the removals and saved entries carry.
  fixture.activate('next', { tasks: 2, workflows: 2, workflow_members: 2, managed_configurations: 2 });
  // "closed" is there because the workflow itself was removed, the other two because of the
  // member's own memberships.
  expect(access.finish('next')).toEqual({
    complete: true,
    policyUnchanged: true,
    taskIds: ['lost'],
    workflowIds: ['closed', 'workflow of demoted', 'workflow of mine'],
  });
});

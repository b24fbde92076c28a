/*
 * Runs the cache's task lists against one small published set of tasks, workflows and projects,
 * and compares the ids that come back, in their order. Each case publishes the set into a device
 * of its own through `fixture`, so no test sees the changes of another. Most queries are a few
 * fields laid over `all`. Two tests go further: one walks a list in pages of one task by its
 * cursor, the other changes a task under a list, first locally and then by a receipt.
 */
import { expect, test } from 'vitest';
import { CacheFixture, now, record, scope } from '../testing/cache-fixture.ts';
import { DEFAULT_SQLITE_CACHE_LIMITS } from './limits.ts';
import type { TaskQuery } from './tasks.ts';

const me = scope.accountId;
const other = '99999999-9999-4999-8999-999999999999';
const organization_id = scope.organizationId;

/**
 * The keys become record ids, and these decide the order among equal dates: `closed`, `gave_up`
 * and `waiting` are all due on 2026-01-01 and come out alphabetically. `replaced`, `deleted` and
 * `foreign` belong in no expected list.
 */
const TASKS: Readonly<Record<string, object>> = {
  mine: { due_on: '2026-01-03', description: 'Straße d’Alger', title: 'SİPARİŞ ΚΟΣΜΟΣ' },
  soon: { due_on: '2026-01-02', status: 'in_progress', owner_id: other, reviewer_id: me },
  someday: { title: 'Über uns', workflow_id: 'open' },
  closed: { due_on: '2026-01-01', workflow_id: 'archived', priority: 'low' },
  waiting: { due_on: '2026-01-01', status: 'waiting', title: 'A slow task' },
  gave_up: { due_on: '2026-01-01', status: 'error', execution_error: 'retry_exhausted' },
  done: { status: 'completed', project_id: other },
  shelved: { archived_at: now, status: 'completed' },
  replaced: { superseded_by_task_id: 'mine' },
  deleted: { deleted_at: now },
  foreign: { organization_id: other },
};

function fixture(): CacheFixture {
  // With two records to a turn, even these few tasks take a list that works in turns through
  // several rounds.
  const device = new CacheFixture({ ...DEFAULT_SQLITE_CACHE_LIMITS, recordsPerTurn: 2 });
  const task = { organization_id, owner_id: me, status: 'not_started', title: 'A task' };
  device.publish({
    tasks: Object.entries(TASKS).map(([id, fields]) => record(id, 1, { ...task, ...fields })),
    workflows: [
      record('open', 1, { organization_id, title: 'Release of the ÉTÉ' }),
      record('archived', 1, { organization_id, title: 'Old flow', archived_at: now }),
    ],
    projects: [record(other, 1, { organization_id, name: 'Müller' })],
  });
  return device;
}

const all: TaskQuery = {
  scope,
  actorId: me,
  archived: false,
  search: '',
  workflowSearch: '',
  excludedIds: [],
  order: 'due',
  after: null,
  limit: 50,
};

const active = ['not_started', 'in_progress', 'waiting', 'error'];

// The search "LOW" finds `closed` through its workflow "Old flow" and `waiting` through its own
// title "A slow task". The workflow search "flow" also finds `mine`, which has no workflow,
// because such tasks are matched against the words "no workflow". Tasks without a date, such as
// `done` and `someday`, stand behind the dated ones.
test.each<[string, Partial<TaskQuery>, readonly string[]]>([
  ['by due date', {}, ['closed', 'gave_up', 'waiting', 'soon', 'mine', 'done', 'someday']],
  [
    'active in open workflows',
    { statuses: active, openWorkflowsOnly: true },
    ['gave_up', 'waiting', 'soon', 'mine', 'someday'],
  ],
  ['under way or waiting', { statuses: ['in_progress', 'waiting'] }, ['waiting', 'soon']],
  ['waiting, after a place', { statuses: ['waiting'], after: { id: 'a', value: '2026-01-01' } }, ['waiting']],
  ['owned', { ownerId: me, statuses: ['not_started'] }, ['closed', 'mine', 'someday']],
  ['owned or reviewed', { involvedId: me, statuses: ['in_progress'] }, ['soon']],
  ['archived', { archived: true }, ['shelved']],
  ['waiting or archived', { statuses: ['waiting'], orArchived: true }, ['waiting', 'shelved']],
  ['of a project', { projectId: other.toUpperCase() }, ['done']],
  ['without a date', { due: { kind: 'none' } }, ['done', 'someday']],
  ['on a date', { due: { kind: 'on', date: '2026-01-02' } }, ['soon']],
  ['of a priority, without others', { priority: 'low', excludedIds: ['closed'] }, []],
  ['with accented capitals', { search: ' über ' }, ['someday']],
  ['with a dotted capital I', { search: 'SİPARİŞ' }, ['mine']],
  ['with the apostrophe of a keyboard', { search: "d'alger" }, ['mine']],
  ['with plain letters for it', { search: 'sipar' }, ['mine']],
  ['with a sigma at the end', { search: 'ΚΟΣ' }, ['mine']],
  ['with plain text', { search: 'TASK', statuses: ['waiting'] }, ['waiting']],
  ['with a sign that patterns know', { search: '%' }, []],
  ['with the name of their workflow', { search: 'été' }, ['someday']],
  ['with the name of their project', { search: 'MÜLL' }, ['done']],
  ['with a word of their workflow or their own', { search: 'LOW' }, ['closed', 'waiting']],
  ['of a named workflow', { workflowSearch: 'été' }, ['someday']],
  ['of a workflow or none', { workflowSearch: 'flow', statuses: ['not_started'] }, ['closed', 'mine']],
])('tasks %s', async (_, query, expected) => {
  const { cache } = fixture();
  const { records } = await cache.listTaskRecords({ ...all, ...query });
  expect(records.map(({ id }) => id)).toEqual(expected);
});

test.each<[string, Partial<TaskQuery>]>([
  ['due', {}],
  ['due', { statuses: active }],
  ['updated', {}],
  ['updated', { statuses: active, involvedId: me }],
])('pages in the order "%s" repeat nothing and leave nothing out', async (order, query) => {
  const { cache } = fixture();
  const whole = { ...all, ...query, order } as TaskQuery;
  const expected = (await cache.listTaskRecords(whole)).records.map(({ id }) => id);
  const seen: string[] = [];
  // The cursor is rebuilt from the last record as a caller would do it. A task without a due date
  // passes null on, so the walk also has to get from the dated tasks into the undated ones.
  for (let after: TaskQuery['after'] = null, more = true; more;) {
    const page = await cache.listTaskRecords({ ...whole, after, limit: 1 });
    const [last] = page.records;
    if (last === undefined) break;
    seen.push(last.id);
    const { due_on: dueOn = null } = last.payload as { due_on?: string };
    after = { id: last.id, value: order === 'due' ? dueOn : last.updatedAt };
    more = page.hasMore;
  }
  expect(seen).toEqual(expected);
});

test('a list follows a local change while it waits, and the stored task once it is overtaken', async () => {
  const { cache } = fixture();
  const owned = async () => {
    const { records } = await cache.listTaskRecords({ ...all, ownerId: me, statuses: ['completed'] });
    return records.map(({ id }) => id);
  };
  cache.putOptimisticOverlay({
    scope,
    collection: 'tasks',
    recordId: 'mine',
    expectedRevision: 1,
    idempotencyKey: other,
    createdAt: now,
    payload: { organization_id, owner_id: me, status: 'completed' },
  });
  // The local payload has no due date, so `mine` now sorts among the undated tasks, after `done`.
  // With the stored date of 2026-01-03 it would come first.
  expect(await owned()).toEqual(['done', 'mine']);
  const newer = record('mine', 2, { organization_id, owner_id: me, status: 'in_progress' });
  cache.applyReceipt({ scope, receipt: { collections: { tasks: [newer] } } });
  expect(await owned()).toEqual(['done']);
});

test('today holds what the member can still do', () => {
  const { cache } = fixture();
  const today = cache.listTodayTaskRecords({ scope, actorId: me, dueThrough: '2026-01-03' });
  // The last day counts, which lets `mine` in. `soon` belongs to another owner, `gave_up` has used
  // up its retries, and the workflow of `closed` is archived.
  expect(today.map(({ id }) => id)).toEqual(['waiting', 'mine']);
  expect(() => cache.listTodayTaskRecords({ scope, actorId: me, dueThrough: '2025-02-30' })).toThrow(
    'Today date is invalid.',
  );
});

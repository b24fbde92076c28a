/*
 * Publishes a small set of workflows, tasks, members and cards into a cache and checks what the
 * workflow reads answer from it. Each test builds a `CacheFixture` of its own, so nothing
 * published in one is seen by another. The expected lists depend on the times and ids in
 * `fixture`, so a record added there can change several tests at once.
 */
import { expect, test } from 'vitest';
import type { JsonValue } from '../../contracts/values/json.ts';
import { CacheFixture, now, record, scope } from '../testing/cache-fixture.ts';
import type { WorkflowQuery } from './workflows.ts';

const me = scope.accountId;
const other = '99999999-9999-4999-8999-999999999999';
const organization_id = scope.organizationId;

const taskOf = (workflow_id: string, fields: object = {}): JsonValue => ({
  organization_id,
  workflow_id,
  owner_id: me,
  status: 'not_started',
  ...fields,
});

function fixture(): CacheFixture {
  const device = new CacheFixture();
  // Swaps the hour in `now`, which has to contain "T10": without it, every workflow would get the
  // same time and the order would fall to the ids.
  const at = (hour: number) => now.replace('T10', `T${hour}`);
  // "mine" has three current tasks of the member, while "left" has one replaced and one deleted
  // task, so the member owns nothing there. "unassigned" and "left" share hour 12 on purpose:
  // their ids decide the order, "unassigned" first because it runs downwards.
  device.publish({
    workflows: [
      record('mine', 1, { project_id: other }, at(11)),
      record('unassigned', 1, {}, at(12)),
      record('left', 1, {}, at(12)),
      record('archived', 1, { archived_at: now }),
      record('completed', 1, { completed_at: now }),
    ],
    tasks: [
      record('open', 1, taskOf('mine')),
      record('waiting', 1, taskOf('mine', { status: 'waiting' })),
      record('done', 1, taskOf('mine', { status: 'completed' })),
      record('earlier', 1, taskOf('left', { superseded_by_task_id: 'gone' })),
      record('deleted', 1, taskOf('left', { deleted_at: now })),
    ],
    workflow_members: [
      record('mine:x', 1, { workflow_id: 'mine' }),
      record('left:x', 1, { workflow_id: 'left' }),
    ],
    workflow_cards: [record('mine', 1, { workflow_id: 'mine' }), record('left', 1, { workflow_id: 'other' })],
  });
  return device;
}

const open: WorkflowQuery = { scope, actorId: me, lifecycle: 'active', after: null, limit: 50 };

test.each<[string, Partial<WorkflowQuery>, readonly string[]]>([
  ['with own tasks', {}, ['mine']],
  ['all open ones, the last changed first', { includeUnassigned: true }, ['unassigned', 'left', 'mine']],
  ['without own tasks', { lifecycle: 'viewer', includeUnassigned: true }, ['unassigned', 'left']],
  ['with own tasks, one of them not in the cache yet', { alsoAssigned: ['left'] }, ['left', 'mine']],
  ['without own tasks, there neither', { lifecycle: 'viewer', alsoAssigned: ['left'] }, ['unassigned']],
  ['of a project', { includeUnassigned: true, projectId: other }, ['mine']],
])('workflows %s', (_name, query, expected) => {
  const { cache } = fixture();
  const read = (more: Partial<WorkflowQuery>) => cache.listWorkflowRecords({ ...open, ...query, ...more });
  expect(read({}).records.map(({ id }) => id)).toEqual(expected);
  const pages: string[] = [];
  let after: WorkflowQuery['after'] = null;
  // Reading one record at a time has to give the same list as one large page. The step from
  // "unassigned" to "left" works only if the cursor compares ids when the times are equal.
  do {
    const page = read({ limit: 1, after });
    pages.push(...page.records.map(({ id }) => id));
    after = page.nextCursor;
  } while (after !== null);
  expect(pages).toEqual(expected);
});

test('tasks are counted by workflow, and one of another form spoils the count', () => {
  const { cache } = fixture();
  const counts = cache.workflowTaskCounts({ scope, workflowIds: ['mine', 'left', 'unassigned'] });
  // Of the tasks of "left", the replaced one drops out and the deleted one still counts.
  // "unassigned" has no tasks and so no entry.
  expect(Object.fromEntries(counts)).toEqual({
    mine: { totalTaskCount: 3, finalTaskCount: 1 },
    left: { totalTaskCount: 1, finalTaskCount: 0 },
  });
  const foreign = new CacheFixture();
  foreign.publish({ tasks: [record('task', 1, taskOf('mine', { organization_id: other }))] });
  expect(() => foreign.cache.workflowTaskCounts({ scope, workflowIds: ['mine'] })).toThrow('consistency');
});

test('a bounded read can keep the newest tasks of a workflow', () => {
  const device = new CacheFixture();
  const tasks = [11, 13, 12].map((hour) =>
    record(`at-${hour}`, 1, taskOf('mine'), now.replace('T10', `T${hour}`)),
  );
  device.publish({ tasks });
  const query = { scope, collection: 'tasks', workflowId: 'mine', maximumRecords: 1, newestFirst: true };
  // A bound of 1 answers two records, and the oldest, at hour 11, is the one cut off.
  expect(device.cache.recordsForWorkflow(query).map(({ id }) => id)).toEqual(['at-13', 'at-12']);
});

test('the records of workflows come up to one more than asked for', () => {
  const { cache } = fixture();
  const read = (collection: string, workflowId: string, maximumRecords = 1) =>
    cache.recordsForWorkflow({ scope, collection, workflowId, maximumRecords }).map(({ id }) => id);
  expect(read('tasks', 'mine')).toHaveLength(2);
  expect(read('tasks', 'mine', 500)).toHaveLength(3);
  // A card is looked up by the id of its workflow, and its payload must name the same one. The
  // card "left" names "other", so the answer is empty.
  expect([read('workflow_cards', 'mine'), read('workflow_cards', 'left')]).toEqual([['mine'], []]);
  // The repeated "mine" collapses into one entry, and "unassigned" keeps an entry with no records.
  const batch = cache.recordsForWorkflows({
    scope,
    collection: 'workflow_members',
    workflowIds: ['mine', 'unassigned', 'mine'],
    maximumRecordsPerWorkflow: 1,
  });
  expect([...batch].map(([id, records]) => [id, records.length])).toEqual([
    ['mine', 1],
    ['unassigned', 0],
  ]);
  expect(() => read("tasks' OR 1=1", 'mine')).toThrow('Workflow collection is invalid.');
});

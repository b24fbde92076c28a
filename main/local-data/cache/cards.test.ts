/*
 * Checks listing, paging, counting and refusal of workflow cards against a cache that the fixture
 * fills. The cards differ in the few fields that the filters look at, and their ids a to g double
 * as their sort order, so expected lists can be read off CARDS.
 */
import { expect, test } from 'vitest';
import { CacheFixture, now, record, scope } from '../testing/cache-fixture.ts';
import type { WorkflowCardCursor, WorkflowCardQuery } from './cards.ts';

const me = scope.accountId;
const other = '99999999-9999-4999-8999-999999999999';
const project = '88888888-8888-4888-8888-888888888888';
const organization_id = scope.organizationId;

/**
 * f lies on another branch and g in another organization, so neither may turn up in a result
 * below. e is archived and b is finished.
 */
const CARDS: Readonly<Record<string, object>> = {
  a: { state_id: 'new', title: 'Offer 50% off', owner_ids: [me] },
  b: { state_id: 'new', completed_at: now, entity_data: { field: 'Kenya' } },
  c: { state_id: 'new', attention: { taskId: 't', status: 'needs_review' } },
  d: { state_id: 'work', attention: { taskId: 't', status: 'error' }, owner_ids: [other] },
  e: { state_id: 'work', archived_at: now },
  f: { state_id: 'new', branch_id: 'elsewhere' },
  g: { state_id: 'new', organization_id: other },
};

function fixture(): CacheFixture {
  const device = new CacheFixture();
  // The member in question is the reviewer and not the owner, so mineOf can match c only through
  // reviewer_id. The two tasks of d, one completed and one superseded, must not count as open
  // work.
  const task = { organization_id, status: 'in_progress', owner_id: other, reviewer_id: me };
  device.publish({
    workflow_cards: Object.entries(CARDS).map(([workflow_id, fields]) =>
      record(workflow_id, 1, { organization_id, workflow_id, branch_id: 'board', title: 'Item', ...fields }),
    ),
    workflows: [record('c', 1, { project_id: project }), record('d', 1, { project_id: other })],
    tasks: [
      record('reviewed', 1, { ...task, workflow_id: 'c' }),
      record('over', 1, { ...task, workflow_id: 'd', status: 'completed' }),
      record('replaced', 1, { ...task, workflow_id: 'd', superseded_by_task_id: 'over' }),
    ],
  });
  return device;
}

const all: WorkflowCardQuery = {
  scope,
  branchId: 'board',
  lifecycle: 'active',
  query: '',
  limit: 50,
  after: null,
};

// b sorts before c by id but comes last, because finished cards follow the unfinished ones. One
// column and several columns are read through different indexes, hence a case for each.
test.each<[string, Partial<WorkflowCardQuery>, readonly string[]]>([
  ['unfinished ones first', {}, ['a', 'c', 'd', 'b']],
  ['archived', { lifecycle: 'archived' }, ['e']],
  ['of one column', { stateIds: ['new'] }, ['a', 'c', 'b']],
  ['of several columns', { stateIds: ['work', 'gone'] }, ['d']],
  ['of no column', { stateIds: [] }, []],
  ['with a sign that other searches read as a pattern', { query: '50%' }, ['a']],
  ['by a value of the item', { query: 'kENYA' }, ['b']],
  ['of a project', { projectId: project }, ['c']],
  ['started by somebody', { ownerId: me }, ['a']],
  ['with open work of a reviewer', { mineOf: me }, ['c']],
])('cards %s', (_name, query, expected) => {
  const { cache } = fixture();
  expect(cache.listWorkflowCards({ ...all, ...query }).records.map(({ id }) => id)).toEqual(expected);
});

test('pages of cards meet without a gap, also where the finished ones begin', () => {
  const { cache } = fixture();
  // Without columns and with exactly one, different indexes serve the pages. A limit of 1 puts a
  // page boundary after each card, also between d and b, where the cursor passes from unfinished
  // to finished.
  for (const stateIds of [undefined, ['new']]) {
    const whole = cache.listWorkflowCards({ ...all, stateIds }).records.map(({ id }) => id);
    const pages: string[] = [];
    let after: WorkflowCardCursor | null = null;
    do {
      const page = cache.listWorkflowCards({ ...all, stateIds, after, limit: 1 });
      pages.push(...page.records.map(({ id }) => id));
      after = page.nextCursor;
    } while (after !== null);
    expect(pages).toEqual(whole);
  }
});

// With cap 1 the column new reports 1 although a, b and c are in it. A column without a match
// still appears, with 0.
test.each([
  ['open ones', { lifecycle: 'active' }, { new: 2, work: 1 }],
  ['finished ones', { lifecycle: 'completed' }, { new: 1, work: 0 }],
  ['no more than asked for', { lifecycle: 'all', cap: 1 }, { new: 1, work: 1 }],
  ['those that wait for somebody', { lifecycle: 'all', attention: 'needs_someone' }, { new: 1, work: 0 }],
  ['those that failed', { lifecycle: 'all', attention: 'failed' }, { new: 0, work: 1 }],
] as const)('columns count %s', (_name, query, expected) => {
  const { cache } = fixture();
  const counted = { scope, branchId: 'board', query: '', cap: 51, stateIds: ['new', 'work'], ...query };
  expect(cache.countWorkflowCards(counted)).toEqual(expected);
});

// Each case breaks one rule of an otherwise valid query; 51 is one above the largest page.
test.each([
  [{ query: 'x'.repeat(241) }, 'search is too long'],
  [{ stateIds: ['new', 'new'] }, 'state set is invalid'],
  [{ limit: 51 }, 'page limit is invalid'],
  [{ projectId: "x' OR 1=1" }, 'must be a UUID'],
])('the query %o is refused', (query, message) => {
  expect(() => fixture().cache.listWorkflowCards({ ...all, ...query })).toThrow(message);
});

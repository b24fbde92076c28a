/*
 * Checks the process map and the cache of cloud replies against an in-memory local store. Small
 * builders make rows whose ids come from numbers, and overview() joins them into one fixed project
 * that differs between tests only in its automations and checks. The map tests therefore depend on
 * the exact numbers in that fixture. The last test leaves the fixture aside and drives
 * BuildReadCache with a revision and a clock it sets by hand.
 */
import { expect, test, vi } from 'vitest';
import { ACME, MEMBER } from '../../../cloud/testing/session-fixture.ts';
import type { ProjectAutomation } from '../../../repositories/projects.ts';
import { uuid } from '../../../support/testing/uuid.ts';
import { SCOPE, projectRows, taskRow, workflowRow } from '../../testing/application.ts';
import { TestLocalData, UPDATED, type Row } from '../../testing/local-data.ts';
import { BuildReadCache } from './kept-reads.ts';
import { composeBuildOverview } from './overview.ts';

const PROJECT = uuid(1);
const [TODO, DONE] = [uuid(11), uuid(12)];
/**
 * Serves twice as an id that leads nowhere: as a saved family without any template and as a state
 * that the board does not define.
 */
const MISSING = uuid(99);

const FIELD = { id: uuid(14), name: 'Price', type: 'text', required: false, visible: true };

const settings = (links: readonly object[]) => ({
  workflow_board: {
    version: 2,
    entity: { name: 'Offer', icon: 'box', fields: [FIELD] },
    states: [
      { id: TODO, name: 'To do', final: false },
      { id: DONE, name: 'Done', final: true },
    ],
    nodes: [{ kind: 'start', id: uuid(13), stateId: TODO }],
    edges: [],
  },
  template_links: links,
});
/**
 * Branch and family share one id here, which matches branch(), where each branch is its own
 * lineage root unless a row says otherwise.
 */
const link = (task: number, stateIds: readonly string[]) => ({
  taskFamilyId: uuid(task),
  taskBranchId: uuid(task),
  role: 'create',
  stateIds,
});

const branch = (number: number, type: string, more: Partial<Row> = {}): Row => ({
  id: uuid(number),
  organization_id: ACME,
  component_type: type,
  branch_kind: 'personal',
  lineage_root_id: uuid(number),
  updated_at: UPDATED,
  ...more,
});
/** The workflow template of a branch has its number plus 100. */
const template = (number: number, title: string, links: readonly object[], more: Partial<Row> = {}): Row => ({
  id: uuid(number + 100),
  organization_id: ACME,
  library_branch_id: uuid(number),
  title,
  revision: 1,
  definition: { settings: settings(links) } as never,
  ...more,
});
/**
 * The retry limit is deliberately a word and not a number. The task must still appear, with
 * retryLimit null.
 */
const taskTemplate = (number: number): Row => ({
  id: uuid(number + 100),
  organization_id: ACME,
  library_branch_id: uuid(number),
  title: `Task ${number}`,
  execution_type: 'agent',
  agent_configuration: { retry_limit: 'often' },
});

/** Items of a board, each a workflow with its card and one task. */
function items(first: number, count: number, board: number, state: string, card: Partial<Row> = {}) {
  // The range starts at first: items(300, 3, ...) makes 300, 301 and 302. Ranges of different
  // calls must not overlap, since the number is the id of workflow, task and card alike.
  const numbers = Array.from({ length: count }, (_, index) => first + index);
  return {
    workflows: numbers.map((number) => workflowRow(number, { project_id: PROJECT })),
    tasks: numbers.map((number) => taskRow(number, { workflow_id: uuid(number) })),
    workflow_cards: numbers.map((number) => ({
      id: uuid(number),
      organization_id: ACME,
      workflow_id: uuid(number),
      branch_id: uuid(board),
      state_id: state,
      title: `Item ${number}`,
      ...card,
    })),
  };
}

/**
 * Only the fields that the map reads are filled in, hence the cast through unknown. The default
 * owner is someone other than the member, so tests about the member's own automation override
 * ownerId.
 */
const automation = (number: number, task: number, more: object = {}) =>
  ({
    id: uuid(number),
    revision: 1,
    title: `Automation ${number}`,
    ownerId: uuid(5),
    ownerName: 'Bo',
    templateKind: 'task_template',
    templateBranchId: uuid(task),
    runMode: 'one_person',
    editable: true,
    active: true,
    schedule: { kind: 'after_meeting' },
    timeZone: 'UTC',
    nextRunAt: null,
    ownCopy: null,
    ...more,
  }) as unknown as ProjectAutomation;

function overview(automations: readonly ProjectAutomation[] = [], checks: readonly object[] = []) {
  // Three open items on board 20 and one on board 21 give 4 in 'To do', of which the 3 with
  // attention need someone. Of the 12 finished ones the map is expected to count 10.
  const open = items(300, 3, 20, TODO, { attention: { status: 'needs_input' } });
  const older = items(400, 1, 21, TODO);
  const finished = items(500, 12, 20, DONE, { completed_at: UPDATED });
  // Board 20 and 21 form one family through lineage_root_id. Of the links of board 20 only the one
  // to task 31 survives: the link to 30 names a state the board lacks, and task 39 does not exist.
  // Board 23 is neither saved nor fed by an automation, and board 24 is deleted, so neither is
  // listed.
  const access = new TestLocalData().open(SCOPE, {
    ...projectRows(1, { revision: 4, build_workflow_families: [MISSING, uuid(20)] }),
    library_branches: [
      branch(20, 'workflow_template'),
      branch(21, 'workflow_template', {
        lineage_root_id: uuid(20),
        updated_at: '2026-06-01T00:00:00.000Z',
      }),
      branch(22, 'workflow_template'),
      branch(23, 'workflow_template'),
      branch(24, 'workflow_template', { deleted_at: UPDATED }),
      branch(30, 'task_template'),
      branch(31, 'task_template'),
    ],
    workflow_templates: [
      template(20, 'Offers', [link(31, [TODO]), link(30, [MISSING]), link(39, [])], { project_id: PROJECT }),
      template(21, 'Offers, once more', []),
      template(22, 'Fed', [link(30, [TODO])]),
      template(23, 'Alone', [link(31, [TODO])]),
      template(24, 'Gone', [link(30, [TODO])]),
    ],
    task_templates: [taskTemplate(30), taskTemplate(31)],
    workflows: [...open.workflows, ...older.workflows, ...finished.workflows],
    tasks: [...open.tasks, ...older.tasks, ...finished.tasks],
    workflow_cards: [...open.workflow_cards, ...older.workflow_cards, ...finished.workflow_cards],
  });
  const { cache, scope } = access;
  return composeBuildOverview({
    access,
    templates: cache.libraryContentRecords({ scope, collection: 'workflow_templates', branchIds: null }),
    projectId: PROJECT,
    userId: MEMBER,
    automations,
    checks: checks as never,
  });
}

test("a project's map shows its saved workflows and those that its automations feed", () => {
  // Automation 40 starts task 30, which brings in board 22 by its link. Automation 41 points at
  // task 39, which has no row, so it stays on the map with a null task.
  const map = overview([automation(40, 30), automation(41, 39)]);
  expect(map).toMatchObject({
    projectRevision: 4,
    savedFamilyIds: [MISSING, uuid(20)],
    unavailable: 1,
    links: [
      { workflowFamilyId: uuid(20), taskFamilyId: uuid(31) },
      { workflowFamilyId: uuid(22), taskFamilyId: uuid(30) },
    ],
    automations: [{ task: { title: 'Task 30', retryLimit: null } }, { task: null }],
  });
  // Task 30 is linked too, but an automation already starts it, so only task 31 is left as manual.
  expect(map.manualTasks.map(({ title }) => title)).toEqual(['Task 31']);
  expect(map.workflows.map(({ title, saved }) => [title, saved])).toEqual([
    ['Offers', true],
    ['Fed', false],
  ]);
  // The project's own version is shown although another is newer; the items of both count.
  expect(map.workflows[0]).toMatchObject({
    branchId: uuid(20),
    olderTemplateIds: [uuid(121)],
    olderBranchIds: [uuid(21)],
    stages: [
      { name: 'To do', count: 4, needsSomeone: 3, mine: { count: 4, needsSomeone: 3 } },
      { name: 'Done', count: 10 },
    ],
  });
});

/**
 * The default user id stands for another person; pass MEMBER to make the runner the member.
 */
const runner = (name: string, state: string, userId = uuid(6)) => ({
  name,
  state,
  userId,
  automatic: false,
});
/**
 * As owner the member is judged by approval.state, so this case needs no runner list.
 */
const own = { ownerId: MEMBER, approval: { state: 'waiting' } };

// The cases follow the order of precedence: the member's own state, then runners who declined,
// then runners who wait. Cy alone is named in the last one, because a single 'declined' ends the
// search and 'approved' is never reported.
test.each([
  ['nobody to wait for', {}, null],
  [
    'the member',
    { runnerApprovals: { runners: [runner('Ann', 'waiting', MEMBER)] } },
    { state: 'waiting', you: true, names: [], reviewId: uuid(40) },
  ],
  [
    "the member's copy",
    { ...own, runMode: 'each_member', ownCopy: { id: uuid(41), revision: 1, paused: false } },
    { state: 'waiting', you: true, names: [], reviewId: uuid(41) },
  ],
  [
    'whoever declined, before whoever has not answered',
    {
      runnerApprovals: {
        runners: [runner('Bo', 'waiting'), runner('Cy', 'declined'), runner('Di', 'approved')],
      },
    },
    { state: 'declined', you: false, names: ['Cy'] },
  ],
])('an automation that waits for %s says so', (_, more, expected) => {
  expect(overview([automation(40, 30, more)]).automations[0]?.runnerApproval).toEqual(expected);
});

test("only the member's own automation shows its check, as it stands", () => {
  // These are the settings stored with the automation. Their empty tools and 0 failures differ
  // from the state below, so the result shows which of the two was used.
  const check = {
    mode: 'batch',
    onFailure: 'skip',
    startFrom: '2026-01-01',
    lookbackDays: 1,
    tools: [],
    consecutiveFailures: 0,
    lastOutcome: null,
    lastRunAt: null,
  };
  const state = {
    automationId: uuid(40),
    check: { ...check, tools: [{ name: 'mail_search' }] },
    consecutiveFailures: 2,
    lastRun: null,
  };
  // Both automations carry a check, but only the first belongs to the member; the second must come
  // out as null.
  const automations = [automation(40, 30, { ownerId: MEMBER, check }), automation(41, 30, { check })];
  expect(overview(automations, [state]).automations.map((shown) => shown.check)).toEqual([
    { mode: 'batch', tools: ['mail_search'], startFrom: '2026-01-01', consecutiveFailures: 2 },
    null,
  ]);
});

test('an answer of the cloud serves until automations change, or for a minute when the map comes into view', async () => {
  // Both are read through closures, so assigning to them later changes what the cache sees.
  let [revision, now] = [1, 0];
  const load = vi.fn<() => Promise<string | null>>(async () => 'answer');
  const reads = new BuildReadCache(
    () => revision,
    () => now,
  );
  const read = (fresh: boolean, key = 'a') => reads.keep([key], fresh, load);
  // Counts the loads that one read causes: 0 means the kept answer served. The count is cleared
  // first, and a failing read is swallowed so that its load is still counted.
  const calls = async (...input: Parameters<typeof read>) => {
    load.mockClear();
    await read(...input).catch(() => undefined);
    return load.mock.calls.length;
  };
  // The promise itself is kept, so a second read that starts before the first has finished shares
  // its load.
  expect(await Promise.all([read(false), read(false)])).toEqual(['answer', 'answer']);
  expect(load).toHaveBeenCalledTimes(1);
  // The answer was stored at 0, so its age is now one millisecond below the limit and even a fresh
  // read is served from the cache.
  now = 59_999;
  expect(await calls(true)).toBe(0);
  // At exactly 60,000 the age reaches the limit. A read without fresh ignores age and must come
  // first, because the fresh one after it loads again and resets the time.
  now = 60_000;
  expect(await calls(false)).toBe(0);
  expect(await calls(true)).toBe(1);
  revision = 2;
  expect(await calls(false)).toBe(1);
  // The cache holds four answers, so four new keys push out 'a', the oldest.
  for (const key of ['b', 'c', 'd', 'e']) await read(false, key);
  expect(await calls(false)).toBe(1);
  // Raising the revision forces a load, which gets the bad answer once. If that answer were kept,
  // the next read at the same revision would count 0 loads.
  for (const answer of [async () => null, () => Promise.reject(new Error('x'))]) {
    revision += 1;
    load.mockImplementationOnce(answer);
    await read(false).catch(() => undefined);
    expect(await calls(false)).toBe(1);
  }
});

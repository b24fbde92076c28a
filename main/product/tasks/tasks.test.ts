/*
 * Checks how a signed-in application lists, shows and changes tasks, from the device's copy as
 * well as from the cloud. Rows come from taskRow, and cloudTask turns them into records where a
 * cloud stub has to answer. A test hands rows and stubs to signedInApplication, asks the
 * application, and unwraps successful results with value. Replacing localData.snapshot by one
 * without a cache generation takes the copy out of use, so the following reads go to the stubs.
 * Writes are judged by what the stub received and by the receipts kept in localData.
 */
import { expect, test, vi } from 'vitest';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { ACME, MEMBER, STRANGER } from '../../cloud/testing/session-fixture.ts';
import type { TaskPage } from '../../contracts/product-api/tasks/views.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import { dispatchDesktopProductRequest } from '../../contracts/product-api/dispatch.ts';
import { parseTaskListQuery, type TaskListQuery } from '../../contracts/product-api/tasks/queries.ts';
import { timestampMicros } from '../../local-data/mirrored-workflows.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import { mapTask } from '../../repositories/records.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { decodeCursorText, encodeCursorText } from '../reads/cursors.ts';
import { projectRows, signedInApplication, taskRow, workflowRow } from '../testing/application.ts';
import type { Row } from '../testing/local-data.ts';

/**
 * Lets loadTask answer from the device's copy, so a task held there loads even while the cloud is
 * away.
 */
const saved = { fresh: false };
/**
 * Stands for a lost connection: a load that rejects with it must come out as a retryable offline
 * issue, not as not_found.
 */
const away = new CloudSupabaseError('unavailable', 'away', { cause: new TypeError('fetch failed') });

/**
 * Runs through the real parser, so a case cannot ask for something that the contract refuses. The
 * changes are spread last and replace whole fields: a case that passes filters must give the full
 * set, not just the one it varies.
 */
function query(status: TaskListQuery['status'], changes: Partial<TaskListQuery> = {}): TaskListQuery {
  const filters = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } } as const;
  return parseTaskListQuery({ status, search: '', cursor: null, limit: 20, filters, ...changes });
}

/**
 * Throws with the issue and the message, so an unexpected refusal shows its cause in the test
 * output instead of failing later on a missing value.
 */
function value<Value>(result: ProductResult<Value>): Value {
  if (result.ok) return result.value;
  throw new Error(`${result.issue}: ${result.message}`);
}

/** A row as a procedure answers it, as a record. */
function cloudTask(row: Row) {
  // Columns that are filled with null when a row leaves them out, because mapTask gets a whole
  // procedure answer here and not a sparse row.
  const columns = [
    'reviewer_id',
    'description',
    'instructions',
    'outcome_key',
    'scheduled_for',
    'archived_at',
    'agent_configuration',
    'result_text',
    'result_data',
    'output_hash',
    'review_comment',
    'review_score',
    'reviewed_at',
    'reviewed_by',
    'reviewed_output_hash',
    'source_library_branch_id',
    'source_lineage_root_id',
    'source_revision',
    'source_content_hash',
  ];
  // The order of the spreads matters: nulls first, then the two defaults, then the row, so a value
  // given by a test wins. A row with feedback_required false, for example, keeps it.
  return mapTask({
    ...Object.fromEntries(columns.map((column) => [column, null])),
    canvas_position: { x: 0, y: 0 },
    feedback_required: true,
    ...row,
  });
}

/**
 * The run status decides what this pair means. With failed (task 6) the task is over and belongs
 * to the cancelled view; with succeeded (task 7) it stays among the open work.
 */
const exhausted = { status: 'error', execution_error: 'retry_exhausted' };
/**
 * The workflow_board setting makes this a board workflow. Task 10 belongs to it and is found by
 * the search for "flow 90".
 */
const board = workflowRow(90, { settings: { workflow_board: {} } });
/**
 * One set of rows serves all the list cases, so a change here can move several expectations. Task
 * 8 is blocked and shows up just where that status is asked for. Task 11 belongs to the archived
 * workflow 91 and is expected in none of the lists.
 */
const rows = {
  workflows: [board, workflowRow(91, { archived_at: '2026-04-01T00:00:00Z' }), workflowRow(92)],
  tasks: [
    taskRow(1, { due_on: '2026-05-03' }),
    taskRow(2, { due_on: '2026-05-01', title: 'Order  BEANS' }),
    taskRow(3, {
      owner_id: STRANGER,
      reviewer_id: MEMBER,
      execution_type: 'agent_review',
      status: 'needs_review',
    }),
    taskRow(4, { status: 'completed' }),
    taskRow(5, { status: 'cancelled' }),
    taskRow(6, { ...exhausted, run_status: 'failed' }),
    taskRow(7, { ...exhausted, run_status: 'succeeded' }),
    taskRow(8, { status: 'blocked' }),
    taskRow(9, { archived_at: '2026-04-01T00:00:00Z' }),
    taskRow(10, {
      workflow_id: board.id,
      status: 'in_progress',
      run_status: 'starting',
      execution_type: 'agent',
    }),
    taskRow(11, { workflow_id: uuid(91) }),
    taskRow(12, { status: 'sharing', priority: 'critical', scheduled_for: '2026-06-01T08:00:00Z' }),
    taskRow(13, { status: 'needs_input', execution_type: 'agent' }),
  ],
};

/**
 * The neutral filters without a task status. Cases spread them and add their own, since query
 * replaces the filters as a whole.
 */
const waiting = { workflowSearch: '', priority: null, due: { kind: 'any' } } as const;
// The numbers are task numbers in the expected order. Open work starts with 2 (due 1 May) and 1
// (due 3 May), then come the tasks without a due date. Task 3 is missing from the member's own
// work because a stranger owns it, yet it needs the member, who is its reviewer. The filter for
// not_started also finds 10, whose agent is still starting, and 12, which is being shared. A
// dueThrough of 2 May keeps task 2 and drops task 1.
test.each<[string, TaskListQuery, readonly number[]]>([
  ['open work by its due date', query('open'), [2, 1, 3, 7, 10, 12, 13]],
  ['own work', query('assigned'), [2, 1, 7, 10, 12, 13]],
  ['completed', query('completed'), [4]],
  ['cancelled, or given up by its agent', query('cancelled'), [6, 5]],
  ['archived or over', query('cancelled_or_archived'), [9, 6, 5]],
  ['scheduled', query('scheduled'), [12]],
  ['what needs the member', query('alerts', { alertKind: 'needs_me' }), [13, 7, 3]],
  ['critical', query('alerts', { alertKind: 'owned_critical' }), [12]],
  ['a search in any case', query('open', { search: ' beans ' }), [2]],
  ['a search for a workflow', query('open', { search: 'flow 90' }), [10]],
  [
    'outside workflows',
    query('open', { filters: { ...waiting, taskStatus: null, workflowSearch: 'no work' } }),
    [2, 1, 3, 7, 12, 13],
  ],
  [
    'an agent about to start',
    query('open', { filters: { ...waiting, taskStatus: 'not_started' } }),
    [2, 1, 10, 12],
  ],
  ['blocked only when asked for', query('open', { filters: { ...waiting, taskStatus: 'blocked' } }), [8]],
  ['due today', query('today', { limit: 5, dueThrough: '2026-05-02' }), [2]],
])('the list of %s comes from this device, and the same from the cloud', async (_, asked, numbers) => {
  // Answers with the same thirteen tasks whatever is asked, so in the second half of the test the
  // application itself has to leave out what does not belong in the list.
  const listTasks = vi.fn(async () => ({ items: rows.tasks.map(cloudTask), nextCursor: null }));
  // Gives the workflow's title and archive time when the device's copy is out of use. The search
  // for "flow 90" needs the former, and leaving out task 11 needs the latter.
  const loadWorkflowAggregate = async (_organizationId: string, id: string) => {
    const row = rows.workflows.find((workflow) => workflow.id === id);
    const workflow = { id, organizationId: ACME, title: row?.title, archivedAt: row?.archived_at ?? null };
    return { workflow: { ...workflow, completedAt: null }, tasks: [], memberships: [] } as never;
  };
  const cloud = {
    collaboration: { listTasks, loadTaskRetryRemaining: async () => null },
    productMcp: { loadWorkflowAggregate },
  };
  // The copy is usable at first, so the first list must be complete without a single call to the
  // cloud.
  const { application, localData } = await signedInApplication(rows, cloud);
  const list = async () => value(await application.listTasks(asked)).items.map(({ id }) => id);
  const ids = numbers.map(uuid);
  expect(await list()).toEqual(ids);
  expect(listTasks).not.toHaveBeenCalled();
  // The due-today case ends here and is checked against the device's copy alone.
  if (asked.status === 'today') return;
  // Without a cache generation the same question has to be answered from the cloud stubs.
  localData.snapshot = { ...localData.snapshot, phase: 'empty', cacheGenerationId: null };
  // Compares which tasks are listed, not their order, because the stub returns them as the rows
  // stand, not by due date.
  expect((await list()).toSorted()).toEqual(ids.toSorted());
});

test('a search finds the tasks of a project by its name', async () => {
  // Task 1 can match by its project's name alone, and task 2 has no project. The upper-case umlaut
  // in the search checks that case is ignored beyond plain ASCII letters.
  const tasks = [taskRow(1, { project_id: uuid(95) }), taskRow(2)];
  const { application } = await signedInApplication({ ...projectRows(95, { name: 'Rösterei' }), tasks });
  const page = value(await application.listTasks(query('open', { search: 'RÖST' })));
  expect(page.items.map(({ id }) => id)).toEqual([uuid(1)]);
});

test('what needs the member is found behind any number of other tasks', async () => {
  // Twelve tasks of a stranger against a page size of one: if the page were cut before picking out
  // what needs the member, it could come back without the waiting task.
  const others = Array.from({ length: 12 }, (_, index) => taskRow(index + 2, { owner_id: STRANGER }));
  const waiting = taskRow(1, { status: 'needs_input', updated_at: '2026-01-01T00:00:00.000Z' });
  const { application } = await signedInApplication({ tasks: [waiting, ...others] });
  const page = value(await application.listTasks(query('alerts', { alertKind: 'needs_me', limit: 1 })));
  expect(page.items.map(({ id }) => id)).toEqual([waiting.id]);
});

test('pages hold every task once: the pinned first, the put-off last', async () => {
  // Tasks 0 to 6 are due on 1 to 7 May, so without placements their order would be their numbers.
  const tasks = Array.from({ length: 7 }, (_, index) => taskRow(index, { due_on: `2026-05-0${index + 1}` }));
  // Answers null for an unknown id, as the cloud does for a task it does not have.
  const loadTask = async (_organizationId: string, id: string) => {
    const row = tasks.find((task) => task.id === id);
    return row ? cloudTask(row) : null;
  };
  const { application } = await signedInApplication({ tasks }, { collaboration: { loadTask } });
  value(await application.setTaskPlacement(uuid(5), 'priority'));
  value(await application.setTaskPlacement(uuid(0), 'deprioritized'));
  // The limits make pages end within and across the three groups. With 3 the pages are 5 1 2, then
  // 3 4 6, then 0; with 7 one page holds everything. A task that is lost or repeated at a group's
  // border breaks the comparison.
  for (const limit of [1, 2, 3, 7]) {
    const seen: string[] = [];
    let cursor: string | null = null;
    do {
      const page: TaskPage = value(await application.listTasks(query('open', { limit, cursor })));
      seen.push(...page.items.map(({ id }) => id));
      cursor = page.nextCursor;
    } while (cursor !== null);
    expect(seen).toEqual([5, 1, 2, 3, 4, 6, 0].map(uuid));
  }
  // A cursor that speaks of the priority phase is handed to the archived list. The answer has to
  // be a failure result with this message, not an exception or a page from the wrong place.
  const foreign = `tc2.${Buffer.from('{"phase":"priority","offset":0}').toString('base64url')}`;
  expect(await application.listTasks(query('archived', { cursor: foreign }))).toMatchObject({
    message: 'Task page cursor is invalid.',
  });
});

test('tasks that changed in one moment are all listed while the copy still loads, and after', async () => {
  // The cloud's time has microseconds, while the device's rows below hold the same moment cut to
  // milliseconds. Paging has to survive the change from one precision to the other.
  const at = '2026-05-01T09:00:00.123456+00:00';
  // Listed by descending id, because the tasks share one time and the id decides among them.
  const tasks = [4, 3, 2, 1].map((number) => taskRow(number, { status: 'completed' }));
  const listTasks = vi.fn(async (asked: Parameters<CollaborationRepository['listTasks']>[0]) => {
    const { after, limit } = asked.page;
    // The first page has no cursor. The id "z" sorts behind the hexadecimal ids, so the comparison
    // below lets the four tasks through.
    const last = decodeCursorText((after as string | null) ?? encodeCursorText({ id: 'z', value: at }));
    // The cloud compares to the microsecond.
    const lead = timestampMicros(last.value, 'cursor') - timestampMicros(at, 'task');
    // Tasks behind the cursor are older, or equally old with a smaller id. If a cursor came back
    // cut to .123, the lead would be 456 microseconds below zero and no task would follow, so the
    // cloud's full time has to be returned to it.
    const behind = tasks.filter(({ id }) => lead > 0 || (lead === 0 && id < last.id));
    const items = behind.slice(0, limit).map((row) => cloudTask({ ...row, updated_at: at }));
    // A cursor is given even after an empty page, so the loop below relies on its own count or on
    // the application to end.
    return { items, nextCursor: encodeCursorText({ id: items.at(-1)?.id ?? '', value: at }) };
  });
  const cloud = { collaboration: { listTasks, loadTaskRetryRemaining: async () => null } };
  const rows = { tasks: tasks.map((row) => ({ ...row, updated_at: '2026-05-01T09:00:00.123Z' })) };
  const { application, localData } = await signedInApplication(rows, cloud);
  const { snapshot } = localData;
  localData.snapshot = { ...snapshot, phase: 'empty', cacheGenerationId: null };
  const seen: string[] = [];
  // Ends once four tasks are seen. A null cursor ends it early, and the final comparison then
  // fails instead of the loop starting again from the first page.
  for (let cursor: string | null = null; seen.length < 4;) {
    // After two pages from the cloud the copy becomes usable. The third page must go on locally
    // from a cloud cursor, without repeating task 3 or skipping task 2.
    if (seen.length === 2) localData.snapshot = snapshot;
    const page: TaskPage = value(await application.listTasks(query('completed', { limit: 1, cursor })));
    seen.push(...page.items.map(({ id }) => id));
    cursor = page.nextCursor;
    if (cursor === null) break;
  }
  expect(seen).toEqual(tasks.map(({ id }) => id));
});

test('while the copy still loads, the cloud picks out what waits for the member', async () => {
  const listTasks = vi.fn(async () => ({ items: [], nextCursor: null }));
  const { application, localData } = await signedInApplication({}, { collaboration: { listTasks } });
  // A refresh that has no earlier generation to fall back on counts as having no copy, so the list
  // goes to the cloud.
  localData.snapshot = { ...localData.snapshot, phase: 'refreshing', cacheGenerationId: null };
  value(await application.listTasks(query('alerts', { alertKind: 'needs_me' })));
  // The member's id must be part of the question. Otherwise the cloud would page through
  // everybody's tasks, and those that wait for the member could lie far behind.
  expect(listTasks).toHaveBeenCalledWith(expect.objectContaining({ involvedId: MEMBER }));
});

test('a full set of pins lets go of a task that is over, and refuses once all are open', async () => {
  // Tasks 0 to 201, of which just number 7 is over.
  const tasks = Array.from({ length: 202 }, (_, index) =>
    taskRow(index, index === 7 ? { status: 'completed' } : {}),
  );
  // Reads the number back from the last twelve digits of the id. The stub gives task 7 as open
  // too, so that it is over can be learned from the device's rows alone.
  const loadTask = async (_organizationId: string, id: string) => cloudTask(taskRow(Number(id.slice(-12))));
  const { application } = await signedInApplication({ tasks }, { collaboration: { loadTask } });
  const pin = (number: number) => application.setTaskPlacement(uuid(number), 'priority');
  // Makes 201 pins, one more than the limit. This works because the pin of the completed task 7
  // can be let go, which leaves 200 pins on open tasks.
  for (let number = 0; number < 201; number += 1) value(await pin(number));
  expect(await pin(201)).toMatchObject({ message: 'At most 200 tasks can have a manual placement.' });
  // Task 200 already has its pin, so setting it again takes no further place and succeeds although
  // the set is full.
  value(await pin(200));
});

test('a view tells what the member may do, and why a task waits', async () => {
  // The first connection leads to task 1, which is not completed yet. The second leads to task 77,
  // which does not exist, and must still appear in the view as a blocked dependency with a
  // substitute title.
  const source = { id: 'c', from_task_id: uuid(1), outcome_key: 'completed', required: true };
  const workflow_id = uuid(92);
  const { application } = await signedInApplication({
    workflows: rows.workflows,
    workflow_members: [{ id: `${workflow_id}:${MEMBER}`, workflow_id, user_id: MEMBER, role: 'manager' }],
    tasks: [
      taskRow(1, { workflow_id, title: 'Taste' }),
      taskRow(2, {
        workflow_id,
        input_connections: [source, { ...source, id: 'd', from_task_id: uuid(77) }],
      }),
      taskRow(3, { archived_at: '2026-04-01T00:00:00Z' }),
      taskRow(4, {
        owner_id: STRANGER,
        assignment_status: 'pending',
        sharing_sender_id: STRANGER,
        sharing_recipient_id: MEMBER,
      }),
      taskRow(5, {
        execution_type: 'agent_review',
        status: 'needs_review',
        output_hash: 'a',
        feedback_required: false,
      }),
      taskRow(6, { status: 'completed' }),
    ],
  });
  const view = async (number: number) => value(await application.loadTask(uuid(number), saved));
  // Sorts a copy, so the expectations do not depend on the order in which actions are offered.
  const actions = async (number: number) => [...(await view(number)).allowedActions].toSorted();
  expect(await view(2)).toMatchObject({
    workflowTitle: 'Workflow 92',
    owner: { name: 'Ann', initials: 'A' },
    dependencies: [
      { title: 'Taste', status: 'not_started' },
      { title: 'Unavailable dependency', status: 'blocked' },
    ],
  });
  expect(await actions(1)).toEqual([
    'cancel',
    'comment',
    'complete',
    'edit_due_date',
    'reassign',
    'start',
    'upload_attachment',
  ]);
  // Both connections are required and neither is satisfied, so starting must not be offered.
  expect(await actions(2)).not.toContain('start');
  // An archived task has to be restored before anything else can be done with it.
  expect(await actions(3)).toEqual(['restore']);
  // Until the member has answered the offer, taking or declining it is the whole choice.
  expect(await actions(4)).toEqual(['accept_share', 'decline_share']);
  // No feedback is required, so the output is approved by completing the task, and a separate
  // review is not offered.
  expect(await actions(5)).toEqual(expect.arrayContaining(['archive', 'complete']));
  expect(await actions(5)).not.toContain('review');
  // Task 6 belongs to no workflow, so nothing can depend on it and it may be reopened directly.
  expect(await actions(6)).toEqual(['archive', 'comment', 'reopen_direct', 'upload_attachment']);
});

test('an agent’s task is shown although its remaining wake-ups cannot be told', async () => {
  const agentTask = { execution_type: 'agent', agent_configuration: { retry_limit: 50 } };
  const collaboration = {
    loadTask: async () => cloudTask(taskRow(1, agentTask)),
    loadTaskRetryRemaining: () => Promise.reject(new Error('Nobody counted.')),
  };
  const { application } = await signedInApplication({}, { collaboration });
  // The read is a fresh one because a cached read does not ask for the count and would give null
  // anyway. Here null has to come from the refused count, with the limit of 50 still showing
  // retries as enabled.
  expect(await application.loadTask(uuid(1), { fresh: true })).toMatchObject({
    value: { retryEnabled: true, retryRemaining: null },
  });
});

test('a task that this device lacks is asked of the cloud, whose silence is no loss', async () => {
  // The same stub goes through the possible answers in turn: null means not found, a lost
  // connection means offline, and a task of another organization is forbidden.
  const loadTask = vi.fn(async () => null as ReturnType<typeof cloudTask> | null);
  const { application } = await signedInApplication({ tasks: [taskRow(1)] }, { collaboration: { loadTask } });
  expect(await application.loadTask(uuid(2), saved)).toMatchObject({ issue: 'not_found' });
  loadTask.mockRejectedValue(away);
  expect(await application.loadTask(uuid(2), saved)).toMatchObject({ issue: 'offline', retryable: true });
  // The cloud still rejects at this point, so task 1 can only have come from the device's copy.
  expect(await application.loadTask(uuid(1), saved)).toMatchObject({ ok: true });
  loadTask.mockResolvedValue(cloudTask(taskRow(2, { organization_id: STRANGER })));
  expect(await application.loadTask(uuid(2), saved)).toMatchObject({ issue: 'forbidden' });
});

test('a repeated edit whose answer was lost is sent again with its key, a late one is refused', async () => {
  // The task already stands at revision 2 while the edit expects 1, as after a first edit whose
  // answer got lost. The application must leave the refusal to the cloud, which can recognise the
  // key.
  const newer = cloudTask(taskRow(1, { revision: 2 }));
  const result = {
    task: newer,
    committedTask: newer,
    workflow: null,
    membership: null,
    dependencies: [],
    people: [],
    dependenciesSatisfied: true,
    canDirectReopen: false,
    canCascadeReopen: false,
    replayed: true,
    auditEventId: uuid(9),
  };
  const saveTaskDefinition = vi.fn(async (_input: { readonly idempotencyKey: string }) => result);
  const collaboration = { loadTask: async () => newer, saveTaskDefinition } as object;
  const { application, localData } = await signedInApplication({ tasks: [] }, { collaboration });
  // Goes through the dispatcher because the command id enters there. Both calls carry the same
  // one.
  const edit = () =>
    dispatchDesktopProductRequest(
      application,
      {
        operation: 'tasks.execute',
        commandId: uuid(50),
        payload: { command: { kind: 'edit', taskId: uuid(1), expectedRevision: 1, title: 'New' } },
      } as never,
      new AbortController().signal,
    );
  expect(await edit()).toMatchObject({ ok: true, value: { revision: 2 } });
  expect(await edit()).toMatchObject({ ok: true });
  const keys = saveTaskDefinition.mock.calls.map(([{ idempotencyKey }]) => idempotencyKey);
  // Two calls with one key between them: a new key for the second would make the cloud treat it as
  // another edit.
  expect(new Set(keys).size).toBe(1);
  expect(localData.receipts[0]).toEqual({ taskIds: [uuid(1)], workflowIds: [] });
  // Now the cloud does not know the edit as a repeated one, and the member gets a conflict.
  saveTaskDefinition.mockRejectedValue(new CloudSupabaseError('stale_revision', 'x'));
  expect(await edit()).toMatchObject({ issue: 'conflict', retryable: true });
});

test('all tasks that were reopened together show it at once', async () => {
  // The cloud's answer does not begin with the task that was asked for, so taking its first
  // element as the result would be wrong.
  const tasks = [2, 1, 3].map((number) => cloudTask(taskRow(number, { revision: 2 })));
  const collaboration = { reopenTask: async () => tasks };
  const { application, localData } = await signedInApplication({ tasks: [] }, { collaboration });
  const command = { kind: 'reopen', taskId: uuid(1), expectedRevision: 1, mode: 'cascade' } as const;
  const acknowledgedAffectedTaskIds = [2, 3].map(uuid);
  expect(await application.executeTask({ ...command, acknowledgedAffectedTaskIds })).toMatchObject({
    value: { id: uuid(1) },
  });
  // The tasks that the reopening touched share one receipt, so they change together on this
  // device.
  expect(localData.receipts[0]?.taskIds).toEqual([1, 2, 3].map(uuid));
});

// A case gives the task's columns, additions to the command, the cloud method that must be called
// and part of its input. For agents the launch id is the run id. The third case is at revision 3
// while the command expects 1, and it must still be sent, as its turn may have been accepted by an
// earlier attempt.
test.each<[string, Partial<Row>, object, string, object]>([
  ['a person', {}, {}, 'setTaskStatus', { status: 'completed' }],
  [
    'an agent that waits',
    { execution_type: 'agent', status: 'needs_input', run_id: uuid(8) },
    {},
    'completeTaskAfterAgentTurn',
    { launchId: uuid(8) },
  ],
  [
    'an agent whose turn was accepted before',
    { execution_type: 'agent', status: 'completed', run_id: uuid(8), run_status: 'succeeded', revision: 3 },
    {},
    'completeTaskAfterAgentTurn',
    { launchId: uuid(8) },
  ],
  [
    'an agent with output to approve',
    {
      execution_type: 'agent_review',
      status: 'needs_review',
      output_hash: 'a'.repeat(64),
      feedback_required: false,
    },
    {},
    'submitOrReplaceReview',
    { score: null },
  ],
])('the work of %s is completed in its own way', async (_, columns, more, method, input) => {
  const task = cloudTask(taskRow(1, columns));
  const write = vi.fn(async () => task);
  // Besides the read, the expected write is the one method available, so completing the task in
  // another way cannot succeed.
  const collaboration = { loadTask: async () => task, [method]: write };
  const ownerClosed = vi.fn();
  const options = { taskExecutor: { ownerClosed } } as object;
  const { application } = await signedInApplication({ tasks: [] }, { collaboration }, options);
  const command = { kind: 'complete', taskId: uuid(1), expectedRevision: 1, ...more } as const;
  value(await application.executeTask(command));
  expect(write).toHaveBeenCalledWith(expect.objectContaining(input));
  // The executor must be told exactly once that the owner closed the task, whichever method did
  // the work.
  expect(ownerClosed).toHaveBeenCalledExactlyOnceWith(task.id);
});

test.each([
  ['task_turn_not_completable', "The agent's turn has not finished."],
  ['output_required', "Choose one of this step's next steps"],
])('the refusal %s tells the member what to do', async (reason, sentence) => {
  const task = cloudTask(taskRow(1, { execution_type: 'agent', status: 'needs_input', run_id: uuid(8) }));
  // The code is the same in both cases; the reason in the message has to choose the sentence.
  const completeTaskAfterAgentTurn = async () => {
    throw new CloudSupabaseError('failed_precondition', reason);
  };
  const collaboration = { loadTask: async () => task, completeTaskAfterAgentTurn };
  const { application } = await signedInApplication({ tasks: [] }, { collaboration });
  expect(
    await application.executeTask({ kind: 'complete', taskId: uuid(1), expectedRevision: 1 }),
  ).toMatchObject({ issue: 'failed_precondition', message: expect.stringContaining(sentence) });
});

test('a command is not sent once its member has left, and perhaps another one come', async () => {
  const task = cloudTask(taskRow(1));
  const reassignTask = vi.fn(async () => task);
  // Signs out in the middle of the command, between reading the task and writing it. The session
  // is declared further down, which works because this runs only after the application is set up.
  const loadTask = async () => {
    await session.controller.signOut();
    return task;
  };
  const { application, session } = await signedInApplication(
    { tasks: [] },
    { collaboration: { loadTask, reassignTask } },
  );
  const command = { kind: 'reassign', taskId: uuid(1), expectedRevision: 1, ownerId: STRANGER } as const;
  expect(await application.executeTask(command)).toMatchObject({ issue: 'auth_expired' });
  // The result alone would not prove enough: the write itself must not have left the device.
  expect(reassignTask).not.toHaveBeenCalled();
});

/*
 * Lines up database replies in a transport, lets the repositories ask for them, and checks both
 * directions: rows come back as camelCase objects or are refused, and commands are checked and
 * rewritten before they go out. Replies are used up in the order given, so a test that makes two
 * calls lines up two. The tests share only constants and small builders; a refusal case starts
 * from a reply or command that is otherwise accepted and changes one thing in it.
 */
import { expect, test } from 'vitest';
import { uuid } from '../support/testing/uuid.ts';
import { CollaborationRepository, type WorkflowGraphCommand } from './collaboration.ts';
import { CloudProductMcpRepository } from './product-tools.ts';
import { ORGANIZATION, OWNER, taskRow, workflowRow } from './testing/rows.ts';
import { TableTransport } from './testing/transports.ts';

const WORKFLOW = workflowRow().id;
/**
 * Hands out the transport beside the repository, so that a test can also read what was sent.
 */
const answering = (...replies: unknown[]) => {
  const transport = new TableTransport(...replies);
  return { transport, repository: new CollaborationRepository(transport) };
};

test('a workflow is loaded with everything in it, replaced runs marked as such', async () => {
  const inWorkflow = { workflow_id: WORKFLOW };
  const member = { organization_id: ORGANIZATION, workflow_id: WORKFLOW, user_id: OWNER, role: 'manager' };
  // The first task points at the second through uuid(2), so one reply holds both a replaced run
  // and the run that replaced it.
  const whole = {
    workflow: workflowRow(),
    tasks: [
      taskRow({ ...inWorkflow, superseded_by_task_id: uuid(2) }),
      taskRow({ ...inWorkflow, id: uuid(2), rerun_from_state_id: 'state', skip_reason: 'Moved on' }),
    ],
    memberships: [member],
  };
  const load = (reply: unknown) =>
    new CloudProductMcpRepository(new TableTransport(reply)).loadWorkflowAggregate(ORGANIZATION, WORKFLOW);
  expect(await load(whole)).toMatchObject({
    workflow: { id: WORKFLOW, graphRevision: 4 },
    tasks: [
      { supersededByTaskId: uuid(2) },
      { supersededByTaskId: null, rerunFromStateId: 'state', skipReason: 'Moved on' },
    ],
    memberships: [{ role: 'manager', userId: OWNER }],
  });
  // No such workflow is an answer, not an error.
  expect(await load(null)).toBeNull();
  // Each entry replaces one key of the good reply with a row from elsewhere, so tasks, memberships
  // and the workflow itself each need their own check.
  for (const foreign of [
    { tasks: [taskRow({ workflow_id: uuid(5) })] },
    { memberships: [{ ...member, workflow_id: uuid(5) }] },
    { workflow: workflowRow({ organization_id: uuid(5) }) },
  ]) {
    await expect(load({ ...whole, ...foreign })).rejects.toThrow('crossed its tenant boundary');
  }
  // An unknown key is refused too, so a new field in the reply has to be taught to the reader
  // first.
  await expect(load({ ...whole, extra: 1 })).rejects.toThrow('Workflow aggregate is malformed.');
});

/**
 * Two of two tasks are final, the highest count that can be true; the test below raises it to
 * three of two.
 */
const summary = {
  workflow: workflowRow(),
  total_task_count: 2,
  final_task_count: 2,
  member_role: null,
};

test('a page of summaries survives an unreadable folder, and nothing else', async () => {
  const list = (...rows: object[]) =>
    answering(rows).repository.listWorkflowSummaries(ORGANIZATION, 'completed', { limit: 2 });
  const page = await list({ ...summary, unified_workspace: { id: '' } }, summary);
  expect(page.items).toMatchObject([{ unifiedWorkspace: null, memberCount: 0, memberIds: [] }, {}]);
  // Two rows fill the limit of 2, so the page must say where the next one begins.
  expect(page.nextCursor).not.toBeNull();
  // In turn: more rows than the limit of 2, more final tasks than there are tasks, and a workflow
  // of another organization.
  for (const rows of [
    [summary, summary, summary],
    [{ ...summary, final_task_count: 3 }],
    [{ ...summary, workflow: workflowRow({ organization_id: uuid(5) }) }],
  ]) {
    await expect(list(...rows)).rejects.toThrow('Workflow summary data is malformed.');
  }
});

test('a workflow lists its tasks while one of them waits', async () => {
  const reply = {
    organization_id: ORGANIZATION,
    workflow_id: WORKFLOW,
    tasks: [taskRow({ status: 'waiting' }), taskRow({ status: 'sharing' })],
  };
  const list = (answer: unknown) =>
    answering(answer).repository.loadWorkflowListTasks(ORGANIZATION, WORKFLOW);
  // The stored status "sharing" reaches callers as "not_started", while "waiting" stays as it is.
  expect(await list(reply)).toMatchObject([{ status: 'waiting' }, { status: 'not_started' }]);
  await expect(list({ ...reply, workflow_id: uuid(5) })).rejects.toThrow(
    'Workflow task list data is malformed.',
  );
});

/**
 * The changes land in the workflow inside; to alter the envelope, a test spreads the result and
 * overrides it there.
 */
const committed = (changes: object = {}) => ({
  auditEventId: uuid(3),
  replayed: false,
  revision: 1,
  value: { ...workflowRow(), created_by: OWNER, settings: {}, ...changes },
});

test('a command on a workflow answers the workflow that it made', async () => {
  const update = (reply: object) =>
    answering(reply).repository.updateWorkflow({
      organizationId: ORGANIZATION,
      workflowId: WORKFLOW,
      expectedRevision: 1,
      idempotencyKey: uuid(4),
      patch: {},
    });
  expect(await update(committed())).toMatchObject({ id: WORKFLOW, title: 'Spring menu' });
  await expect(update(committed({ project_id: uuid(5) }))).rejects.toThrow(
    'Workflow command value is malformed.',
  );
  // Only the envelope differs from the accepted reply, with revision 2 in place of 1.
  await expect(update({ ...committed(), revision: 2 })).rejects.toThrow(
    'Workflow command value is malformed.',
  );
  // A foreign organization is told apart from malformed data by its code, so callers can react to
  // it differently.
  await expect(update(committed({ organization_id: uuid(5) }))).rejects.toMatchObject({
    code: 'permission_denied',
  });
});

/**
 * Valid as it stands, so each refusal below comes from the one field it changes. The spaces around
 * the title are there to be trimmed.
 */
const node = {
  clientNodeId: 'a',
  taskId: null,
  expectedTaskRevision: null,
  title: ' Taste ',
  description: '',
  instructions: '',
  executionType: 'user',
  ownerId: OWNER,
  reviewerId: null,
  priority: 'low',
  scheduledFor: null,
  dueOn: '2030-02-28',
  position: { x: 0, y: 0 },
  inputConnections: [],
} as const;
const from = (fromNodeId: string) =>
  ({ id: 'c', fromNodeId, outcomeKey: 'completed', required: true }) as const;
const graphOf = (...nodes: WorkflowGraphCommand['nodes']): WorkflowGraphCommand => ({
  workflowId: WORKFLOW,
  expectedGraphRevision: 3,
  idempotencyKey: uuid(4),
  nodes,
});

test('a graph is sent whole and answers which task each node became', async () => {
  const made = (clientNodeId: string, taskId: string) => ({
    client_node_id: clientNodeId,
    revision: 1,
    task_id: taskId,
  });
  // Revision 4 is one past the expected graph revision of 3, and matches the graph revision in the
  // workflow row.
  const reply = (...nodes: object[]) => ({
    ...committed(),
    revision: 4,
    value: { nodes, workflow: committed().value },
  });
  // The second reply has the right number of nodes but names "z" where "b" was sent, so counting
  // alone would not notice.
  const { repository, transport } = answering(
    reply(made('a', uuid(1)), made('b', uuid(2))),
    reply(made('a', uuid(1)), made('z', uuid(2))),
  );
  const graph = graphOf(node, { ...node, clientNodeId: 'b', inputConnections: [from('a')] });
  expect((await repository.updateWorkflowGraph(graph)).nodes).toEqual([
    { clientNodeId: 'a', taskId: uuid(1), revision: 1 },
    { clientNodeId: 'b', taskId: uuid(2), revision: 1 },
  ]);
  // What goes out differs from what came in: the title is trimmed and "user" is written as
  // "human".
  expect(transport.calls[0]?.input.task_connections[0]).toMatchObject({
    title: 'Taste',
    execution_type: 'human',
  });
  await expect(repository.updateWorkflowGraph(graph)).rejects.toThrow('mapping is incomplete');
});

// The graph with a connection from "b" holds only node "a". February 2030 has 28 days, so the 30th
// has the right form but is no date.
test.each([
  ['one node twice', graphOf(node, node)],
  ['a node that feeds itself', graphOf({ ...node, inputConnections: [from('a')] })],
  ['a connection from outside', graphOf({ ...node, inputConnections: [from('b')] })],
  ['a task without its revision', graphOf({ ...node, taskId: uuid(1) })],
  ['a review without a reviewer', graphOf({ ...node, executionType: 'agent_review' })],
  ['a day that does not exist', graphOf({ ...node, dueOn: '2030-02-30' })],
])('a graph with %s is never sent', async (_, graph) => {
  // No reply is lined up, because the command has to fail before one is needed.
  await expect(answering().repository.updateWorkflowGraph(graph)).rejects.toThrow('command is invalid');
});

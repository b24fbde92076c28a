/*
 * Runs workflow requests from a signed-in desktop against a started backend, and one case against
 * an application built from hand-made rows. The backend and the desktop are shared, so changes
 * made by one test are there for the next. The first test depends on this order: it expects one
 * final step of three in a workflow that the second test completes. Requests go through tomas.ask,
 * which answers with a result instead of throwing when an operation is refused.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import { ACME, MEMBER } from '../../cloud/testing/session-fixture.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { taskFromCache, workflowFromCache } from '../../local-data/records.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { signedInApplication, taskRow, workflowRow } from '../testing/application.ts';
import { signedInDesktop, type TestDesktop } from '../testing/desktop.ts';

let backend: Backend;
let folder: string;
let tomas: TestDesktop;
// The desktop is signed in last because it needs both the running backend and the folder.
beforeAll(async () => {
  backend = await startBackend();
  folder = await mkdtemp(path.join(tmpdir(), 'workflows-'));
  tomas = await signedInDesktop(backend, folder, 'tomas');
});
// The reverse order of the setup: the desktop is closed before its backend stops and its folder is
// removed.
afterAll(async () => {
  await tomas.close();
  await backend.close();
  await rm(folder, { recursive: true });
});

const page = { cursor: null, limit: 50 };
/**
 * Throws on a failed answer, so that a test stops with the real message and not at a missing items
 * field. Fields in more come last and can replace the default page.
 */
const list = async (lifecycle: string, more: object = {}) => {
  const answer = await tomas.ask('workflows.list', { lifecycle, page, ...more });
  if (!answer.ok) throw new Error(answer.message);
  return answer.value.items;
};
const titled = (items: any[], title: string) => items.find((item) => item.title === title);
/**
 * Each call brings a new UUID, so sending the same change twice makes two separate requests and
 * not a repeat of one.
 */
const change = (operation: string, { id, revision }: any) =>
  tomas.ask(`workflows.${operation}`, { workflowId: id, expectedRevision: revision }, randomUUID());

test('open and finished workflows are listed with their progress and people', async () => {
  const open = await list('active');
  // One step of three is final, which is why 'complete' is missing from the allowed actions. The
  // array must match in full, so an extra action would fail the test as well.
  const majorna = titled(open, 'Open the café in Majorna');
  expect(majorna).toMatchObject({
    totalTaskCount: 3,
    finalTaskCount: 1,
    collaboratorCount: 2,
    collaborators: [{ name: 'Tomás Vidal' }, { name: 'Mara Lindqvist' }],
    allowedActions: ['archive', 'manage_members'],
  });
  expect((await list('active', { projectId: majorna.projectId })).length).toBeLessThan(open.length);
  expect((await list('viewer')).map(({ title }: any) => title)).not.toContain(majorna.title);
  // Matching against an array also fixes its length: exactly one completed workflow is expected.
  expect(await list('completed')).toMatchObject([
    { title: 'Open the café at the harbour', finalTaskCount: 3 },
  ]);
  expect(await list('archived')).toMatchObject([
    { title: 'Open a kiosk at the station', allowedActions: ['restore'] },
  ]);
});

test('a workflow is shown with its steps, read page by page and ended when all is done', async () => {
  // Reads the same list twice, once with a page of one entry and once whole, for comparison.
  const [first, second] = [
    (await tomas.ask('workflows.list', { lifecycle: 'active', page: { cursor: null, limit: 1 } })).value,
    await list('active'),
  ];
  const next = await tomas.ask('workflows.list', {
    lifecycle: 'active',
    page: { cursor: first.nextCursor, limit: 1 },
  });
  // Two pages of one entry must equal the first two entries of the whole list, which shows that
  // the cursor neither skips nor repeats.
  expect([...first.items, ...next.value.items]).toEqual(second.slice(0, 2));

  const workflowId = titled(second, 'Open the café in Majorna').id;
  const load = async () => (await tomas.ask('workflows.load', { workflowId })).value;
  const view = await load();
  expect(view.nodes.map(({ title, ready }: any) => [title, ready])).toEqual([
    ['Sign the lease', true],
    ['Fit out the shop', true],
    ['Invite the neighbours', false],
  ]);
  expect(view.connections).toHaveLength(2);
  // Only one of the three steps is final here, so the backend must refuse to complete the
  // workflow.
  expect(await change('complete', view)).toMatchObject({ issue: 'failed_precondition' });
  // Two rounds close the two remaining steps. The tasks are listed anew in each round, so that the
  // next step is chosen by its present status and sent with its present revision.
  for (let step = 0; step < 2; step += 1) {
    const { tasks } = (await tomas.ask('workflows.listTasks', { workflowId, lifecycle: 'active' })).value;
    const { id: taskId, revision: expectedRevision } = tasks.find(
      (task: any) => task.status === 'not_started',
    );
    const command = { kind: 'complete', taskId, expectedRevision };
    expect(await tomas.ask('tasks.execute', { command }, randomUUID())).toMatchObject({ ok: true });
  }
  // Loaded again because finishing the steps changes what is allowed; the earlier view did not yet
  // offer 'complete'.
  const done = await load();
  expect(done.allowedActions).toContain('complete');
  const completed = await change('complete', done);
  expect(completed).toMatchObject({ ok: true, value: { id: workflowId } });
  expect((await load()).completedAt).toBe(completed.value.completedAt);
  // The answer to one change supplies the id and revision for the next, without loading the
  // workflow in between.
  const archived = await change('archive', completed.value);
  // Sends the revision from before the archiving a second time, so it must be a conflict. The
  // restore below uses the revision that the archiving returned.
  expect(await change('archive', completed.value)).toMatchObject({ issue: 'conflict' });
  expect(await change('restore', archived.value)).toMatchObject({ value: { archivedAt: null } });
  const draft = await tomas.ask('workflows.loadTemplateDraft', { workflowId });
  expect(draft.value.nodes).toHaveLength(3);
});

test('members come, go and change roles; nothing else of a workflow can be edited', async () => {
  const { id: workflowId } = titled(await list('active'), 'Altura');
  const { revision } = (await tomas.ask('workflows.load', { workflowId })).value;
  // The third of the backend's members; the first two are skipped.
  const [, , elif] = backend.members;
  const command = {
    kind: 'replace_member',
    workflowId,
    expectedRevision: revision,
    memberUserId: elif?.id,
    role: 'viewer',
  };
  const answer = await tomas.ask('workflows.execute', { command }, randomUUID());
  // The answer to the change itself must already show the new role, so a view from a local copy
  // older than the write would fail here.
  expect(answer.value.members).toContainEqual({
    id: elif?.id,
    name: 'Elif Demir',
    initials: 'ED',
    role: 'viewer',
  });
  // The revision is out of date after the change above, yet 'forbidden' is expected and not a
  // conflict, because the kind of command is checked first.
  const update = { kind: 'update', workflowId, expectedRevision: revision, title: 'New', description: '' };
  expect(await tomas.ask('workflows.execute', { command: update }, randomUUID())).toMatchObject({
    issue: 'forbidden',
    message: 'Workflow definitions are read-only.',
  });
  const create = { title: 'By hand', description: '' };
  expect(await tomas.ask('workflows.create', create, randomUUID())).toMatchObject({ issue: 'incompatible' });
});

test('on a board, steps that were passed over count as done, and earlier runs stay in sight', async () => {
  const { id: workflowId } = titled(await list('active'), 'Santa Rosalía');
  const request = { action: 'context', workflowId };
  // Moves the board to the stage with this name and returns the workflow as loaded afterwards. The
  // context is requested each time because a move must state the revision, state and data it
  // starts from, and the previous move has changed them.
  const moveTo = async (stage: string) => {
    const { context } = (await tomas.ask('workflowBoards.request', request)).value;
    const { revision, stateId, data, definition } = context;
    const target = definition.states.find(({ name }: any) => name === stage).id;
    const move = { action: 'move', workflowId, before: { revision, stateId, data }, stateId: target };
    expect(await tomas.ask('workflowBoards.request', move, randomUUID())).toMatchObject({ ok: true });
    return (await tomas.ask('workflows.load', { workflowId })).value;
  };
  // Going back to a stage leaves the run made before as an earlier run, which is shown but not
  // ready.
  const back = await moveTo('Documents');
  expect(back.earlierRuns).toMatchObject([{ title: 'Check the certificates: Santa Rosalía', ready: false }]);
  // Going ahead passes over steps in between; they carry the time and the reason of the skip.
  const ahead = await moveTo('Approved');
  const passed = ahead.nodes.filter(({ skippedAt }: any) => skippedAt);
  expect(passed.map(({ skipReason }: any) => skipReason)).toContain('Moved to Approved');
  // Somebody is still cupping the samples.
  expect(ahead.completedAt).toBeNull();
});

test('a board that this device lacks in part still shows which steps were passed over', async () => {
  const id = uuid(90);
  const workflow = workflowRow(90, { settings: { workflow_board: {} } });
  const tasks = [
    taskRow(1, { workflow_id: id, workflow_node_id: 'first', status: 'completed' }),
    taskRow(2, { workflow_id: id, workflow_node_id: 'second' }),
  ];
  // The states are keyed by the tasks' workflow_node_id and not by task id, so 'first' and
  // 'second' must agree with the rows above.
  const board = {
    id,
    organization_id: ACME,
    workflow_id: id,
    node_states: { first: 'done', second: 'skipped' },
    definition: { states: [], nodes: [], entity: { fields: [] } },
  };
  // Stands for the cloud's answer, made from the same rows so that both sources describe one
  // workflow.
  const loadWorkflowAggregate = async () =>
    ({
      workflow: workflowFromCache({ id, payload: workflow as JsonValue }),
      tasks: tasks.map((payload) => taskFromCache({ id: payload.id, payload: payload as JsonValue })),
      memberships: [{ workflowId: id, userId: MEMBER, role: 'manager' }],
    }) as never;
  // Without the card that counts its tasks the copy cannot vouch for them.
  const { application } = await signedInApplication(
    { workflows: [workflow], tasks, workflow_board_instances: [board] },
    { productMcp: { loadWorkflowAggregate } },
  );
  // The local copy cannot give the whole view, so the aggregate comes from the cloud call while
  // the board states still come from the mirror.
  const answer = await application.loadWorkflow(id);
  // 'done' makes the first step ready and 'skipped' leaves the second not ready. One completed and
  // one skipped step make two closed of two, so 'complete' is allowed.
  expect(answer).toMatchObject({ value: { nodes: [{ ready: true }, { ready: false }] } });
  expect(answer.ok && [...answer.value.allowedActions]).toContain('complete');
});

test('without a network saved workflows stay readable, finished ones included', async () => {
  // Fetched while the network still works, since listing archived workflows needs it.
  const [archived] = await list('archived');
  const { fetch: send } = tomas.network;
  // Rejects with a TypeError, as fetch does when a request cannot be sent.
  tomas.network.fetch = async () => {
    throw new TypeError('fetch failed');
  };
  try {
    expect((await list('active')).length).toBeGreaterThan(0);
    const tasks = await tomas.ask('workflows.listTasks', { workflowId: archived.id, lifecycle: 'archived' });
    expect(tasks.value.tasks).toHaveLength(3);
    expect(await tomas.ask('workflows.load', { workflowId: archived.id })).toMatchObject({ ok: true });
    // Opening an archived workflow works from saved data, but the list of completed ones is not a
    // cached read and must report 'offline'.
    expect(await tomas.ask('workflows.list', { lifecycle: 'completed', page })).toMatchObject({
      issue: 'offline',
    });
    expect(await change('restore', archived)).toMatchObject({ issue: 'offline' });
  } finally {
    // Restored even when an expectation fails, because the cleanup afterwards uses the same
    // desktop.
    tomas.network.fetch = send;
  }
});

/*
 * Runs two task commands end to end against a started backend and one signed-in desktop: reopening
 * a finished step together with the others it affects, and lowering the retries an agent has left.
 * Both tests share the backend, the desktop and its folder, so what the first changes remains for
 * the second. Each reads a state, sends commands with the revision it has read, and checks both
 * the answer and the state afterwards.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import { planCascadeTaskReopen } from '../../contracts/work-items/lifecycle.ts';
import { signedInDesktop, type TestDesktop } from '../testing/desktop.ts';

let backend: Backend;
let folder: string;
let mara: TestDesktop;
beforeAll(async () => {
  backend = await startBackend();
  folder = await mkdtemp(path.join(tmpdir(), 'reopening-'));
  mara = await signedInDesktop(backend, folder, 'mara');
});
afterAll(async () => {
  // The desktop goes first, while its backend still runs, and the folder last, once both are
  // closed.
  await mara.close();
  await backend.close();
  await rm(folder, { recursive: true });
});

const execute = (command: object) => mara.ask('tasks.execute', { command }, randomUUID());

test('a finished step opens again with exactly the steps that the member was shown', async () => {
  const page = { cursor: null, limit: 50 };
  const { items } = (await mara.ask('workflows.list', { lifecycle: 'active', page })).value;
  const { id: workflowId } = items.find(({ title }: any) => title === 'Open the café at the university');
  const readSteps = async () => {
    const workflow = await mara.cloud.productMcp.loadWorkflowAggregate(mara.organizationId, workflowId);
    return workflow?.tasks ?? [];
  };
  const steps = await readSteps();
  const [lease, party] = ['Sign the lease', 'Invite the neighbours'].map((title) =>
    steps.find((step) => step.title === title),
  );
  if (!lease || !party) throw new Error('The workflow has no steps.');
  // The cancelled step stays out of the count at the end, which compares the steps left open with
  // the plan.
  const cancel = { kind: 'cancel', taskId: party.id, expectedRevision: party.revision };
  expect(await execute(cancel)).toMatchObject({ ok: true });

  // The plan is made from steps read after the cancellation and serves as the yardstick for both
  // the preview and the final state.
  const plan = planCascadeTaskReopen(lease.id, await readSteps());
  if (!plan.ok) throw new Error('The step cannot be reopened.');
  const expected = plan.value.patches.map(({ taskId, status }) => [taskId, status]);
  expect(expected).toHaveLength(2);

  const target = { taskId: lease.id };
  const shown = (await mara.ask('tasks.load', target)).value;
  expect([...shown.allowedActions]).toContain('reopen_cascade');
  const { affectedTasks } = (await mara.ask('tasks.previewCascadeReopen', target)).value;
  const acknowledgedAffectedTaskIds = affectedTasks.map(({ taskId }: any) => taskId);
  expect(acknowledgedAffectedTaskIds).toEqual(expected.map(([id]) => id));

  const reopen = { kind: 'reopen', ...target, expectedRevision: lease.revision, mode: 'cascade' };
  // Two steps are affected and one is acknowledged, so the command has to be refused. The next one
  // sends the same revision, which works only if the refusal left the step untouched.
  const unseen = { ...reopen, acknowledgedAffectedTaskIds: [lease.id] };
  expect(await execute(unseen)).toMatchObject({ issue: 'conflict' });
  expect(await execute({ ...reopen, acknowledgedAffectedTaskIds })).toMatchObject({
    value: { status: 'not_started' },
  });
  const open = (await readSteps()).filter(({ status }) => status !== 'cancelled');
  expect(open.map(({ id, status }) => [id, status])).toEqual(expect.arrayContaining(expected));
  expect(open).toHaveLength(expected.length);
});

test('the wake-ups that an agent has left can be lowered, and not raised again', async () => {
  const filters = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } };
  const query = { status: 'assigned', search: 'allergen sheet', cursor: null, limit: 50, filters };
  const [task] = (await mara.ask('tasks.list', { query })).value.items;
  const left = async () => (await mara.ask('tasks.retryRemaining', { taskId: task.id })).value;
  expect(await left()).toBe(3);
  const lower = { kind: 'reduce_retries', taskId: task.id, expectedRevision: task.revision, remaining: 1 };
  const lowered = await execute(lower);
  expect(lowered).toMatchObject({ ok: true });
  expect(await left()).toBe(1);
  // The revision is the one that lowering returned; with the old one a refusal could be due to a
  // stale revision instead of the raise from 1 to 2.
  const raise = { ...lower, expectedRevision: lowered.value.revision, remaining: 2 };
  expect(await execute(raise)).toMatchObject({ issue: 'failed_precondition' });
});

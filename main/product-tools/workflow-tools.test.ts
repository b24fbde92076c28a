/*
 * Drives the workflow run tools by name from an agent's chat, and checks their answers, refusals
 * and later reads. `beforeAll` starts one world and one chat for the whole file, so what a test
 * launches is still there for the next, and the launched runs carry different titles. `launch`
 * creates a run and hands back a `read` that fetches it anew. The last test needs no world and
 * calls the warning builder directly.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startWorld, SUPPLIERS, type Chat, type World } from './testing/world.ts';
import { workflowIdentityWarnings } from './tools/workflow-runs/identity-warnings.ts';

let world: World;
let chat: Chat;
beforeAll(async () => {
  world = await startWorld();
  chat = await world.agent.chat(SUPPLIERS);
});
afterAll(() => world.close());

/**
 * `more` is spread last, so it wins over the default launch input. `read` calls the tool each
 * time, which shows a test the state after its latest change.
 */
async function launch(title: string, more = {}) {
  const { workflow_run, stages } = await chat.data('workflow_runs.launch', {
    ...(await world.supplierLaunch(title)),
    ...more,
  });
  const { workflow_run_id } = workflow_run;
  return { workflow_run_id, stages, read: () => chat.data('workflow_runs.get', { workflow_run_id }) };
}

test('a run is launched for a colleague, changed, moved, found, and its history names the chat', async () => {
  const { members } = await chat.data('projects.members');
  expect(members[0]).toMatchObject({ name: 'Mara Lindqvist', you: true });
  const owner_id = members.find(({ name }: any) => name === 'Jonas Okafor').user_id;
  const { workflow_run_id, stages, read } = await launch('Kiambu Estate', { owner_id });
  // The run has to be in the desktop's local cache before it is first read through a tool.
  const { cache, scope } = world.desktop.localData.access!;
  expect(cache.getRecord(scope, 'workflows', workflow_run_id)).not.toBeNull();

  const { fields, tasks } = await read();
  const [first, second] = stages.map(({ stage_id }: any) => stage_id);
  // A change names the value that it expects to replace. The first call takes 10 to 12; the second
  // still says 10 while the field holds 12, so it is rejected and nothing is committed.
  const bags = (before: number, after: number) =>
    chat.call('workflow_runs.update_fields', {
      workflow_run_id,
      stage_id: first,
      fields: { [fields[1].field_id]: { before, after } },
    });
  const { workflow_run: changed } = (await bags(10, 12)).data;
  expect(await bags(10, 14)).toMatchObject({
    outcome: 'rejected',
    operation: { commit_state: 'not_committed' },
    next_action: { action: 'workflow_runs.get' },
  });
  // The revision is taken from the answer to the accepted change, the latest one that this test
  // has seen.
  const move = {
    workflow_run_id,
    expected_revision: changed.revision,
    from_stage_id: first,
    to_stage_id: second,
  };
  expect((await chat.data('workflow_runs.move', move)).workflow_run.stage_name).toBe('Documents');

  const found = await chat.data('workflow_runs.search', { query: 'Kiambu' });
  expect(found.workflow_runs).toMatchObject([
    { workflow_run_id, stage_name: 'Documents', people: ['Jonas Okafor'] },
  ]);
  // A chat that was opened without `SUPPLIERS` must not find the run.
  const elsewhere = await (await world.agent.chat()).call('workflow_runs.search', { query: 'Kiambu' });
  expect(elsewhere.next_action.message).toMatch(/^No active runs matched/);
  const inStage = await chat.data('tasks.search', { workflow_run_id, stage_id: second });
  expect(inStage.tasks).toMatchObject([{ title: 'Check the certificates' }]);
  // A task's id leads to its run as well as the run's own id does. The value 12 shows that the
  // rejected 14 left no trace.
  expect((await chat.data('workflow_runs.get', { task_id: tasks[0].task_id })).fields[1].value).toBe(12);
  // Newest first. The lists must also match in length, so the rejected change may not appear as an
  // event.
  expect((await chat.data('workflow_runs.history', { workflow_run_id })).events).toMatchObject([
    { kind: 'moved', to_stage: 'Documents', chat_id: chat.sessionId },
    { kind: 'fields_changed', fields: ['Bags'] },
    { kind: 'created', by: 'Mara Lindqvist', chat_id: chat.sessionId },
  ]);
});

test('values that the backend refuses are named by their paths', async () => {
  const input = await world.supplierLaunch('Meru Estate');
  // Relies on the order of the keys: origin first, then bags. The launch below omits the first and
  // gives the second a word, and both issues must come back in one answer.
  const [origin = '', bags = ''] = Object.keys(input.entity_data);
  const refused = await chat.call('workflow_runs.launch', { ...input, entity_data: { [bags]: 'ten' } });
  expect(refused).toMatchObject({
    outcome: 'rejected',
    issues: [
      { field: `entity_data.${origin}`, message: 'Origin is required.' },
      { field: `entity_data.${bags}`, message: 'Bags is not a number.' },
    ],
  });

  const { workflow_run_id, stages } = await launch('Meru Estate');
  const fields = { [bags]: { before: 10, after: 'twelve' } };
  const change = { workflow_run_id, stage_id: stages[0].stage_id, fields };
  // The path reaches down to `after`, because the 10 in `before` is a number and raises no issue.
  expect((await chat.call('workflow_runs.update_fields', change)).issues).toEqual([
    { field: `fields.${bags}.after`, message: 'Bags is not a number.' },
  ]);
});

test('a skipped step lets the item go on, also past a step that was skipped before it was reached', async () => {
  const { read } = await launch('Nyeri Union');
  // Reads the task's revision right before each skip, as an earlier step may have changed it.
  const skip = async (title: string, more = {}) => {
    const { task_id } = (await read()).tasks.find((task: any) => task.title === title);
    const { revision } = (await chat.data('tasks.get', { task_id })).task;
    return chat.call('tasks.skip', {
      task_id,
      expected_revision: revision,
      reason: 'Known supplier.',
      ...more,
    });
  };
  const refused = await skip('Ask for samples', { output_id: crypto.randomUUID() });
  expect(refused.error).toMatchObject({
    code: 'invalid_argument',
    details: { reason: 'task_has_no_switch' },
  });
  // The later step is skipped first, so the run stays in New. Skipping the step in New then
  // carries it past Documents, straight to Tasting.
  expect((await skip('Check the certificates')).outcome).toBe('saved');
  expect((await read()).workflow_run.stage_name).toBe('New');
  await skip('Ask for samples');
  expect((await read()).workflow_run.stage_name).toBe('Tasting');
});

test("a step that an agent works on is skipped only by that agent's chat", async () => {
  const { read } = await launch('Embu Growers');
  const step = async (title: string) => {
    const { task_id } = (await read()).tasks.find((task: any) => task.title === title);
    return {
      task_id,
      expected_revision: (await world.row('tasks', { id: task_id })).revision,
      reason: 'Not needed.',
    };
  };
  await chat.data('tasks.skip', await step('Ask for samples'));
  await world.run((await step('Check the certificates')).task_id, chat);
  // Read again after the agent's start, so that an outdated revision cannot be the cause of the
  // refusal.
  const input = await step('Check the certificates');
  const other = await world.agent.chat(SUPPLIERS);
  expect((await other.call('tasks.skip', input)).error.details.reason).toBe('task_agent_running');
  // The agent's own chat gets another answer than the other chat: the next action is a stop by the
  // runtime.
  expect((await chat.call('tasks.skip', input)).next_action).toMatchObject({
    actor: 'runtime',
    action: 'stop',
  });
});

test('a workflow without a board is read without one, and a standalone task has no run', async () => {
  const { id } = await world.row('workflows', { title: 'Open the café in Majorna' });
  const run = await chat.data('workflow_runs.get', { workflow_run_id: id });
  expect(run).toMatchObject({ workflow_board: null, fields: [], workflow_run: { editable: false } });
  const { task } = await world.bare.newTask('Alone');
  const { error } = await chat.call('workflow_runs.get', { task_id: task.id });
  expect(error.details.reason).toBe('standalone_task_has_no_workflow_run');
});

test('a warning about many filled fields ends after a whole name, within its limit', () => {
  // The names have 32 or 33 characters: 10 × 32 + 40 × 33 = 1640, well over the limit of 1000 even
  // before separators, so the list has to be cut.
  const filled = Array.from({ length: 50 }, (_, index) => `A field with quite a long name ${index}`);
  const [, warning = ''] = workflowIdentityWarnings({ matchedExisting: crypto.randomUUID(), filled });
  expect(warning).toMatch(/long name \d+, …$/);
  expect(warning.length).toBeLessThanOrEqual(1000);
});

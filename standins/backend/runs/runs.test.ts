/*
 * Checks how agent tasks become due, are claimed, ended, resumed and held back, through remote
 * calls to a backend started afresh for each test. Tests mostly take a due task through claim,
 * which hands back the launch that later calls name and the revision they count up from. They then
 * read the task's row or the list of due titles to see what came of it. The backend's clock is the
 * real one plus shift, so a test can jump ahead without waiting.
 */
import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Backend, startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

let backend: Backend;
let mara: Desktop;
let shift: number;
beforeEach(async () => {
  shift = 0;
  backend = await startBackend({ dueWork: true, now: () => Date.now() + shift });
  mara = await Desktop.signedIn(backend, 'mara');
});
afterEach(() => backend.close());

const due = async (): Promise<any[]> =>
  mara.rpc('list_due_task_agents_page', { target_organization_id: await mara.organizationId() });
/**
 * Sorted, so that the expectations do not hang on the order in which the page lists tasks.
 */
const dueTitles = async (): Promise<string[]> => (await due()).map(({ title }): string => title).toSorted();

/**
 * Takes a due task by its title and starts a run on it under fresh ids. For a title that is not
 * due, find gives undefined and the destructuring throws, so a wrong precondition stops the test
 * here.
 */
async function claim(title: string) {
  const {
    id,
    revision,
    organization_id: organizationId,
  } = (await due()).find((task) => task.title === title);
  const run = { target_task_id: id, launch_id: randomUUID(), owner_device_id: randomUUID() };
  const { task } = await mara.rpc('claim_task_agent', {
    ...run,
    expected_revision: revision,
    automatic: true,
  });
  const completion = { target_task_id: id, target_organization_id: organizationId, launch_id: run.launch_id };
  return {
    run,
    revision: task.revision as number,
    // A new command key per call makes two finishes two commands, not one that is sent again.
    finish: () => mara.rpc('complete_workflow_task_run_v2', { ...completion, command_key: randomUUID() }),
    // Just these two columns, so toEqual on the row compares status and revision exactly.
    read: async () => (await mara.rows('tasks', { select: 'status,revision', id: `eq.${id}` }))[0],
  };
}

/** The agent's turn is over, and a member is asked. */
const TURN_END = {
  terminal_status: 'needs_input',
  completion_key: 'end',
  failure_stage: null,
  sanitized_reason: '',
};

test('late news of a run does not bring its completed task back', async () => {
  const { run, finish, read } = await claim('Write the packing note');
  await finish();
  const done = await read();
  await mara.rpc('finish_task_agent_launch', run);
  await mara.rpc('finish_task_agent_launch', { ...run, error_code: 'launch_failed' });
  // The report carries the completed task's own revision, so a stale number cannot be the reason
  // that it has no effect.
  const attention = {
    attention_phase: 'running',
    attention_identity: null,
    expected_revision: done.revision,
  };
  await mara.rpc('report_task_agent_attention', { ...run, ...attention });
  expect(await read()).toEqual({ ...done, status: 'completed' });
});

test('an end or a resumption that is sent twice takes effect once, and a stop is confirmed after a reset', async () => {
  const { run, revision, read } = await claim('Write the packing note');
  const end = { ...run, ...TURN_END };
  await mara.rpc('finalize_task_run', { ...end, expected_revision: revision });
  // The same completion key, now with the revision that the first end left behind: the number
  // would fit, so the key has to give the repeat away.
  await mara.rpc('finalize_task_run', { ...end, expected_revision: revision + 1 });
  const { launch_id: previous, ...place } = run;
  const resumption = {
    ...place,
    previous_launch_id: previous,
    resumed_launch_id: randomUUID(),
    resume_prompt_id: 'p',
    expected_revision: revision + 1,
  };
  await mara.rpc('resume_task_agent_run', resumption);
  await mara.rpc('resume_task_agent_run', resumption);
  // Four calls but two steps: the end takes the revision from r to r + 1, the resumption to r + 2.
  // A repeat that counted would raise it further.
  expect(await read()).toEqual({ status: 'in_progress', revision: revision + 2 });

  await mara.rpc('reset_task_agent', { ...place, expected_revision: revision + 2 });
  expect(await dueTitles()).not.toContain('Write the packing note');
  // Here run still names the first launch, which the resumption replaced before the reset, and the
  // answer is true all the same. With another device it is false.
  expect(await mara.rpc('confirm_task_run_stopped', run)).toBe(true);
  expect(await mara.rpc('confirm_task_run_stopped', { ...run, owner_device_id: randomUUID() })).toBe(false);
});

test('work handed in again without a note is another result, and the old note is gone', async () => {
  const { run, revision, read } = await claim('Write the packing note');
  const place = { target_task_id: run.target_task_id, target_organization_id: await mara.organizationId() };
  const handIn = (version: string, launchId: string, more = {}) =>
    mara.rpc(`complete_workflow_task_run_${version}`, {
      ...place,
      launch_id: launchId,
      command_key: randomUUID(),
      ...more,
    });
  const resumed = randomUUID();
  const first = await handIn('v3', run.launch_id, { handoff: { summary: 'Two bags.' } });
  // The first hand-in raised the revision by one, hence revision + 1. The second launch is what
  // lets the task be handed in again.
  await mara.rpc('resume_task_agent_run', {
    target_task_id: run.target_task_id,
    owner_device_id: run.owner_device_id,
    previous_launch_id: run.launch_id,
    resumed_launch_id: resumed,
    resume_prompt_id: 'p',
    expected_revision: revision + 1,
  });
  const { value } = await handIn('v2', resumed);
  expect((await read()).status).toBe('completed');
  expect([first.value.result_text, value.result_text]).toEqual(['Two bags.', null]);
  // Work without a note still gets a hash, and one that differs from the first, so the two results
  // can be told apart.
  expect(value.output_hash).toMatch(/^[0-9a-f]{64}$/);
  expect(value.output_hash).not.toBe(first.value.output_hash);
});

test.each(['its release', 'ten minutes'])(
  'the next agent step waits for a closing reply until %s',
  async (end) => {
    const { run, finish } = await claim('Collect the news: October');
    // The hold has to be asked for before finish, because withClosingReplyHold looks at the
    // launch's flag when the workflow carries on.
    await mara.rpc('hold_task_agent_closing_reply', run);
    await finish();
    // The letter step is open by now, but its due time lies ten minutes ahead, so the page leaves
    // it out.
    expect(await dueTitles()).toEqual(['Write the packing note']);
    // As long as MAX_HOLD_MS in starts.ts. Real time has gone on since the hold was set, so the
    // clock cannot fall short of the held due time.
    if (end === 'ten minutes') shift = 600_000;
    else await mara.rpc('release_task_agent_closing_reply', run);
    expect(await dueTitles()).toEqual(['Write the letter: October', 'Write the packing note']);
  },
);

/** The owner is content with what the agent's turn left, and ends the task. */
async function endAfterTurn({ run, revision }: Awaited<ReturnType<typeof claim>>, more: object = {}) {
  // Expects the revision from the claim, so nothing may change the task between the claim and this
  // call.
  await mara.rpc('finalize_task_run', { ...run, ...TURN_END, expected_revision: revision });
  await mara.rpc('complete_task_after_agent_turn', {
    target_organization_id: await mara.organizationId(),
    target_task_id: run.target_task_id,
    launch_id: run.launch_id,
    command_key: randomUUID(),
    ...more,
  });
}

test('a step with one way forward takes it, whatever next step was named', async () => {
  // The random output_id matches no output of the step, and the workflow goes on to the letter
  // regardless.
  await endAfterTurn(await claim('Collect the news: October'), { output_id: randomUUID() });
  expect(await dueTitles()).toContain('Write the letter: October');
});

test('the owner may end work that is to be reviewed, though its agent handed nothing in', async () => {
  // The letter step is not due until the news step is finished, so this comes first.
  await (await claim('Collect the news: October')).finish();
  const letter = await claim('Write the letter: October');
  await endAfterTurn(letter);
  expect(await letter.read()).toMatchObject({ status: 'completed' });
});

test('the steps of an archived workflow are not due', async () => {
  const [workflow] = await mara.rows('workflows', { select: 'id,revision', title: 'eq.October' });
  await mara.rpc('change_workflow_lifecycle_v2', {
    target_organization_id: await mara.organizationId(),
    target_workflow_id: workflow.id,
    expected_revision: workflow.revision,
    action: 'archive',
    command_key: randomUUID(),
  });
  // The packing note stays due, which shows that archiving took out the workflow's own step and
  // did not just empty the list.
  expect(await dueTitles()).toEqual(['Write the packing note']);
});

test('an agent step that its template starts later is not due at once', async () => {
  const place = { target_organization_id: await mara.organizationId(), command_key: randomUUID() };
  const step = (title: string, configuration: object | null) => ({
    node_id: title,
    title,
    instructions: 'By mail.',
    execution_type: 'agent',
    priority: 'medium',
    agent_configuration: configuration,
    task_branch: null,
    input_connections: [],
    canvas_position: { x: 0, y: 0 },
  });
  const later = { template_delay: { days: 2, time: '09:00', time_zone: 'UTC' } };
  // The steps differ in title and configuration alone, and neither waits for the other. The first
  // is the control: when it is due and the second is not, the delay is the reason.
  const tasks = [step('Send the bill', null), step('Send a reminder', later)];
  const template = await mara.rpc('create_workflow_template', {
    ...place,
    template_title: 'Billing',
    template_description: '',
    template_definition: { schema_version: 1, settings: {}, tasks },
  });
  await mara.rpc('materialize_workflow_template', {
    ...place,
    target_template_id: template.id,
    expected_template_revision: template.revision,
    expected_template_content_hash: template.content_hash,
    workflow_title: 'Billing',
    workflow_description: '',
    workflow_settings: {},
    node_assignments: tasks.map(({ node_id }) => ({
      node_id,
      owner_id: template.owner_id,
      reviewer_id: null,
    })),
  });
  const titles = await dueTitles();
  expect(titles).toContain('Send the bill');
  expect(titles).not.toContain('Send a reminder');
});

test("an automation's agent task is due at once", async () => {
  const [template] = await mara.rows('task_templates', {
    select: 'library_branch_id',
    title: 'eq.Follow a container',
  });
  const automation = await mara.rpc('save_template_automation', {
    mutation: 'save',
    target_organization_id: await mara.organizationId(),
    template_branch_id: template.library_branch_id,
    target_automation_id: null,
    expected_template_revision: 1,
    expected_revision: null,
    definition: { kind: 'weekly', every: 1, days: [1], time: '07:00' },
    enabled: true,
    zone: 'UTC',
    deadline_days: null,
    deadline_kind: 'calendar',
    command_key: randomUUID(),
  });
  // Admits an event directly instead of waiting for the weekly time, so the result does not depend
  // on the day or hour of the test.
  await mara.rpc('admit_template_automation_event', {
    p_automation_id: automation.id,
    p_event_key: 'e',
    p_trigger_data: null,
  });
  expect(await dueTitles()).toContain('Follow a container');
});

/*
 * Drives the task tools through agent chats in one world that all the tests share, and checks the
 * answers, the local copy and the stored tasks. `chat.call` gives the whole result and `chat.data`
 * its data, while `prepare` and `send` split a call so that a test can change something in
 * between. Tasks and `launched` carry over from test to test, so titles and searches must not
 * collide, and a test that replaces `network.fetch` has to put it back.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { taskUpdateLocalState } from '../local-data/records.ts';
import { startWorld, SUPPLIERS, type Chat, type World } from './testing/world.ts';

const launched: string[] = [];
let world: World;
let chat: Chat;
beforeAll(async () => {
  // `push` returns the new length, so the callback reports success each time: 1 > 0, then 2 > 0.
  world = await startWorld({ launchCreatedTask: (taskId) => launched.push(taskId) > 0 });
  chat = await world.agent.chat();
});
afterAll(() => world.close());

const AGENT_WORK = { title: 'Compare offers', execution_type: 'agent', instructions: 'Compare three.' };
/**
 * Suggested tasks do not launch, so agent work made here adds nothing to `launched`.
 */
const create = async (definition: object) =>
  (await chat.data('tasks.create', { definition, suggestion: true })).task;
/**
 * Gives an object from action to reason, such as `{ start: 'task_not_ready_to_start' }`.
 */
const eligibility = ({ guidance }: any) =>
  Object.fromEntries(guidance.available_actions.map(({ action, reason }: any) => [action, reason]));

test('a created task is in the local copy when the agent hears of it, and knows its chat', async () => {
  const result = await chat.call('tasks.create', {
    definition: { due_on: '2031-01-03', title: 'Call Jonas', priority: null },
    project_id: null,
  });
  expect(result).toMatchObject({
    outcome: 'saved',
    data: { task: { title: 'Call Jonas', yours: 'owner' }, applied_fields: ['due_on', 'title'] },
    next_action: { action: 'start_task' },
  });
  // `toEqual` allows no further value, so the revision is the whole mutation the model sees. The
  // next check reads the entire result as text, so either word fails it at any depth.
  expect(result.mutation).toEqual({ authoritative_revision: 1 });
  expect(JSON.stringify(result)).not.toMatch(/idempotency|operation/);
  const taskId = result.data.task.task_id;
  const { cache, scope } = world.desktop.localData.access!;
  // No refresh is made before this read, so the task has to be in the copy by the time the call
  // returns.
  expect(cache.getRecord(scope, 'tasks', taskId)).not.toBeNull();
  expect(await world.agent.bindings.taskOrigin(taskId)).toBe(chat.sessionId);
});

// Four creates and one launch. The suggested and the scheduled task are left out, and the last two
// share the call id `launch`, so the second is a repeat that gets `execution_started: false`.
test('agent work launches once, and only when it is neither suggested nor scheduled', async () => {
  const inAnHour = new Date(Date.now() + 3_600_000).toISOString();
  await chat.data('tasks.create', { definition: AGENT_WORK, suggestion: true });
  await chat.data('tasks.create', { definition: { ...AGENT_WORK, scheduled_for: inAnHour } });
  const first = await chat.call('tasks.create', { definition: AGENT_WORK }, 'launch');
  const again = await chat.call('tasks.create', { definition: AGENT_WORK }, 'launch');
  // Exact only while no earlier test launches agent work.
  expect(launched).toEqual([first.data.task.task_id]);
  expect(first.next_action.action).toBe('await_task_run');
  expect([first.data.execution_started, again.data.execution_started]).toEqual([true, false]);
});

test('agent work launches also when the first answer to its creation is lost', async () => {
  const { network } = world.desktop;
  const online = network.fetch;
  // The real fetch runs first, so the backend gets the creation and only its answer is lost.
  network.fetch = async (url, init) => {
    const reply = await online(url, init);
    if (!url.toString().includes('create_agent_task')) return reply;
    // Restored before the throw, so just one answer is lost and a further attempt gets through.
    network.fetch = online;
    throw new TypeError('fetch failed');
  };
  const { data } = await chat.call('tasks.create', { definition: AGENT_WORK });
  expect(data.execution_started).toBe(true);
  expect(launched).toContain(data.task.task_id);
});

// Both tasks land in one project, one through its chat and one by `project_id`. A chat outside it
// finds neither until it names the project.
test('tasks go to, and are found in, the project of the chat or the one that is named', async () => {
  const inProject = await world.agent.chat(SUPPLIERS);
  const project_id = world.agent.projectId(SUPPLIERS);
  await inProject.data('tasks.create', { definition: { title: 'Weigh 100% of the sacks' } });
  await chat.data('tasks.create', { definition: { title: 'Weigh 100% again' }, project_id });
  const titles = async (from: Chat, more = {}) =>
    (await from.data('tasks.search', { query: '100%', ...more })).tasks.map(({ title }: any) => title);
  expect(await titles(chat)).toEqual([]);
  // The task created last comes first, so with a limit of 1 the cursor leads on to the older one.
  expect(await titles(chat, { project_id })).toEqual(['Weigh 100% again', 'Weigh 100% of the sacks']);
  const { next_cursor: cursor } = await inProject.data('tasks.search', { query: '100%', limit: 1 });
  expect(await titles(inProject, { limit: 1, cursor })).toEqual(['Weigh 100% of the sacks']);
  const waiting = await inProject.data('tasks.search', { status: ['needs_attention'] });
  expect(waiting.tasks.map(({ title }: any) => title).toSorted()).toEqual([
    'Check the certificates: Altura',
    'Choose the pickup day for lot 26-118',
  ]);
  const foreign = await chat.call('tasks.search', { project_id: crypto.randomUUID() });
  expect(foreign.issues).toMatchObject([{ field: 'project_id' }]);
});

// The limit day counts: with `due_until` 5 January, the task due on the 5th is found and the one
// due on the 6th is not.
test('what is due by a day is found with the names of its owners', async () => {
  const due = (due_on: string) => ({ definition: { title: `Customs ${due_on}`, due_on } });
  const { task } = await chat.data('tasks.create', due('2031-01-05'));
  await chat.data('tasks.create', due('2031-01-06'));
  const { tasks } = await chat.data('tasks.search', { query: 'Customs', due_until: '2031-01-05' });
  expect(tasks).toMatchObject([{ due_on: '2031-01-05', owner_name: 'Mara Lindqvist' }]);
  const read = await chat.data('tasks.get', { task_id: task.task_id });
  expect(read.owner_name).toBe('Mara Lindqvist');
});

// A chunk holds 8,192 units, so 8,193 characters leave one over and `next_offset` is 8192.
test('a task with the longest title of the window is read, with comments and text in chunks', async () => {
  const { task } = await world.bare.newTask('x'.repeat(512), { instructions: 'y'.repeat(8193) });
  const { comment_id } = await chat.data('tasks.comments.add', { task_id: task.id, body: ' Noted. ' });
  const content = { field: 'instructions', expected_revision: task.revision };
  const read = await chat.data('tasks.get', { task_id: task.id, content });
  expect(read.comments.items).toMatchObject([
    { comment_id, body: 'Noted.', author: { display_name: 'Ostrel' } },
  ]);
  expect(read.content).toMatchObject({ text: 'y'.repeat(8192), next_offset: 8192 });
  expect(Object.keys(read.edit_values)).not.toContain('instructions');
  expect(Object.keys(read.edit_values)).not.toContain('workspace');
  // Offsets hold for one revision only, so a read that expects another is refused and told the
  // current one.
  const stale = await chat.call('tasks.get', {
    task_id: task.id,
    content: { ...content, expected_revision: 9 },
  });
  expect(stale).toMatchObject({
    error: { code: 'stale_revision' },
    current_task: { revision: task.revision },
  });
});

test('no chunk of a long text ends or begins inside a character', async () => {
  // The emoji takes two UTF-16 units, at 8191 and 8192. A cut at 8,192 would split it, so the
  // first chunk stops one short and the next begins at 8191.
  const instructions = `${'y'.repeat(8191)}😀 and more`;
  const { task } = await world.bare.newTask('Smile', { instructions });
  const chunk = async (offset: number) => {
    const content = { field: 'instructions', expected_revision: task.revision, offset };
    return (await chat.data('tasks.get', { task_id: task.id, comments: 'omit', content })).content;
  };
  const first = await chunk(0);
  expect(first).toMatchObject({ text: 'y'.repeat(8191), next_offset: 8191 });
  expect(await chunk(first.next_offset)).toMatchObject({ text: '😀 and more', next_offset: null });
  // Offset 8192 points at the second half of the emoji; the text must still be well formed.
  expect((await chunk(8192)).text.isWellFormed()).toBe(true);
});

test('comments that cannot be read fail the read only when they are required', async () => {
  const { task_id } = await create({ title: 'Sweep' });
  const { network } = world.desktop;
  const online = network.fetch;
  network.fetch = (url, init) =>
    url.includes('task_comments') ? Promise.reject(new TypeError('fetch failed')) : online(url, init);
  const [required, optional] = await Promise.all(
    ['required', 'optional'].map((comments) => chat.call('tasks.get', { task_id, comments })),
  );
  // Put back before the checks, so a failed one does not leave later tests without comments.
  network.fetch = online;
  expect(required.error).toMatchObject({ code: 'unavailable', retryable: true });
  expect(optional.data.comments).toMatchObject({ status: 'unavailable', next_action: { action: 'retry' } });
});

test('start and cancel follow the revision, and guidance follows the state', async () => {
  const { task_id, revision } = await create({ title: 'Sweep' });
  expect(eligibility(await chat.data('tasks.get', { task_id }))).toEqual({
    start: 'eligible_at_observed_revision',
    complete: 'user_completes_in_app',
    cancel: 'eligible_at_observed_revision',
    update: 'eligible_at_observed_revision',
  });
  const { task: started } = await chat.data('tasks.start', { task_id, expected_revision: revision });
  expect(eligibility(await chat.data('tasks.get', { task_id }))).toMatchObject({
    start: 'task_not_ready_to_start',
    cancel: 'eligible_at_observed_revision',
    update: 'task_already_started',
  });
  // Starting moved the revision on, so the old number now fails for both tools.
  for (const tool of ['tasks.start', 'tasks.cancel'] as const) {
    expect(await chat.call(tool, { task_id, expected_revision: revision })).toMatchObject({
      outcome: 'not_saved',
      error: { code: 'stale_revision' },
      current_task: { status: 'in_progress' },
    });
  }
  const { task } = await chat.data('tasks.cancel', { task_id, expected_revision: started.revision });
  // Sent with the current revision, so the refusal comes from the task's state and not from a
  // stale number.
  const twice = await chat.call('tasks.cancel', { task_id, expected_revision: task.revision });
  expect(twice.error.details.reason).toBe('task_is_terminal');
});

// The desktop refuses from a current local copy, the backend otherwise: an agent must hear the same.
test.each(['local copy', 'backend'])('edits merge, and the %s refuses those that cannot', async (judge) => {
  const { task_id } = await create({ title: 'Order bags', description: 'One two two.' });
  // Brings the new task into the local copy, which the local checks judge by.
  await world.desktop.refresh();
  const state = taskUpdateLocalState(world.desktop.localData, world.agent.scope);
  // `prepare` creates the key and `send` uses it, so the attempt can be recorded in between.
  const update = (patch: object, callId = crypto.randomUUID()) =>
    chat.prepare('tasks.update', { task_id, patch }, callId).then((input: any) => {
      // A redelivery skips the local checks.
      if (judge === 'backend') state.recordAttempt(input.idempotency_key);
      return world.agent.send('tasks.update', input);
    });
  const edited = await update({
    title: { before: ' Order bags ', after: 'Order sacks' },
    description: { edits: [{ find: 'One', replace: 'Three' }] },
  });
  expect(edited.data.task).toMatchObject({ title: 'Order sacks', description: 'Three two two.' });
  await world.desktop.refresh();
  const conflict = await update({ title: { before: 'Order bags', after: 'Order tins' } });
  expect(conflict).toMatchObject({
    outcome: 'not_saved',
    error: { code: 'conflict', details: { reason: 'field_conflict' } },
    issues: [{ field: '/patch/title', before: 'Order bags', current: 'Order sacks', after: 'Order tins' }],
  });
  // The hint is where the two judges differ: the backend's ends in `saved.`, the local one in
  // `submitted.`
  expect(conflict.error.details.hint).toMatch(judge === 'backend' ? /saved\.$/ : /submitted\.$/);
  // `two` occurs twice in `Three two two.`, so the edit has no single place.
  const ambiguous = await update({ description: { edits: [{ find: 'two', replace: '2' }] } });
  expect(ambiguous.issues).toMatchObject([{ field: 'patch.description.edits.0.find' }]);
  const past = await update({
    execution_type: { before: 'user', after: 'agent' },
    instructions: { before: '', after: 'Order them.' },
    scheduled_for: { before: null, after: '2020-01-01T00:00:00+01:00' },
  });
  expect(past.error).toMatchObject({
    code: 'invalid_argument',
    details: { hint: expect.stringMatching(/future/) },
  });
});

test("only the chat that holds a task's run finishes it, with a token that works once", async () => {
  const { task_id } = await create({ ...AGENT_WORK, execution_type: 'agent_review' });
  const other = await world.agent.chat();
  await world.run(task_id, chat);
  await expect(other.prepare('tasks.finish', { task_id })).rejects.toMatchObject({
    details: { reason: 'missing' },
  });

  const handoff = { summary: 'Done.', files: ['offers.csv', '../secret'] };
  // All three inputs use the call id `finish`. `changed` lacks the handoff, so the token borrowed
  // from `first` does not fit it.
  const first: any = await chat.prepare('tasks.finish', { task_id, handoff, output_id: 7 }, 'finish');
  const borrowed = { __ostrel_completion_context: first.__ostrel_completion_context };
  const changed = await chat.prepare('tasks.finish', { task_id }, 'finish');
  expect((await world.agent.send('tasks.finish', { ...changed, ...borrowed })).error.code).toBe(
    'permission_denied',
  );

  // Prepared while the run is still open. Its input equals the first, so the later refusal is due
  // to the token having been used.
  const second = await chat.prepare('tasks.finish', { task_id, handoff, output_id: 7 }, 'finish');
  // `agent_review` work goes to a person first, so it ends in `needs_attention`, not `completed`.
  // The file path that leads out of its folder is skipped.
  expect((await world.agent.send('tasks.finish', first)).data).toMatchObject({
    task: { status: 'needs_attention', result_text: 'Done.' },
    handoff: { files_saved: ['offers.csv'], skipped_files: ['../secret'] },
    review_submission: { name: 'Mara Lindqvist' },
  });
  expect((await world.agent.send('tasks.finish', { ...second, ...borrowed })).error.code).toBe(
    'permission_denied',
  );

  // Models repeat themselves, and this one must not take its finished work for somebody else's.
  expect(await chat.call('tasks.finish', { task_id })).toMatchObject({
    outcome: 'not_saved',
    next_action: { message: expect.stringContaining('finished already') },
  });
});

test('a run that is replaced after its token was issued finishes nothing; a retired one may finish', async () => {
  const { task_id } = await create(AGENT_WORK);
  await world.run(task_id, chat);
  const key = task_id + chat.sessionId;
  const run = world.runs.get(key)!;
  const prepared = await chat.prepare('tasks.finish', { task_id });
  // A new `launchId` stands for a replacement, so the token prepared for the old launch is
  // refused.
  world.runs.set(key, { ...run, launchId: crypto.randomUUID() });
  expect((await world.agent.send('tasks.finish', prepared)).error.details.reason).toBe('superseded');
  // The old launch id is back and only the state differs, which does not bar finishing.
  world.runs.set(key, { ...run, state: 'retired' });
  expect(eligibility(await chat.data('tasks.get', { task_id })).complete).toBe(
    'eligible_at_observed_revision',
  );
  const finished = await chat.call('tasks.finish', { task_id });
  expect(finished).toMatchObject({
    data: { task: { status: 'completed' } },
    next_action: { message: expect.stringContaining('finish it again') },
  });
});

// Both rows get the answer `stop`; what differs is the stored task. With 1 wake-up left it waits,
// with 0 it ends as `retry_exhausted`.
test.each([
  [1, { status: 'waiting', execution_error: null }],
  [0, { status: 'error', execution_error: 'retry_exhausted' }],
])('a run with %i wake-ups left asks for one', async (wakeUps, expected) => {
  const task_id = await world.waitingTask(chat, wakeUps);
  const input = { task_id, delay_seconds: 300, reason: 'The reply.' };
  expect((await chat.call('tasks.retry_later', input)).error.details.reason).toBe(
    'current_agent_run_required',
  );
  await world.run(task_id, chat);
  expect((await chat.call('tasks.retry_later', input)).next_action).toMatchObject({ action: 'stop' });
  expect((await chat.data('tasks.get', { task_id })).task).toMatchObject(expected);
});

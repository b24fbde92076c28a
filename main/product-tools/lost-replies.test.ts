/*
 * Checks what the agent hears when a write reaches the backend but its answer is lost, cancelled
 * or followed by silence. The tests swap the desktop's `network.fetch` for one that loses or holds
 * back replies, then put the original back. For each write tool the same call is delivered three
 * times and snapshots of the tables are compared, so a second write would show. The tests share
 * one world, and rows pile up in it, so they compare before and after and do not count rows.
 */
import { mkdtemp } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { unanswered } from '../chat/testing/policy.ts';
import type { ProductMcpToolName } from '../contracts/agents/product-tools.ts';
import { connectAgent } from './testing/agent.ts';
import { automationAsListed, startWorld, SUPPLIERS, type Chat, type World } from './testing/world.ts';

// The backend saves a write, but its reply never arrives. The agent must hear that the outcome is unknown, and a
// redelivery of the call must find the write instead of making a second one.

let world: World;
let chat: Chat;
beforeAll(async () => {
  world = await startWorld();
  chat = await world.agent.chat(SUPPLIERS);
});
afterAll(() => world.close());

/**
 * Only changes in these tables are noticed; a write tool that stores its result elsewhere needs
 * its table added here.
 */
const TABLES = [
  'tasks',
  'task_comments',
  'workflows',
  'workflow_board_instances',
  'template_automations',
  'projects',
  'project_members',
] as const;
const everything = () => Promise.all(TABLES.map((table) => world.rows(table)));

/**
 * Loses replies only while `act` runs, and only for requests whose body contains a `command_key`;
 * other requests are answered normally.
 */
async function withLostReplies<Result>(act: () => Promise<Result>): Promise<Result> {
  const { network } = world.desktop;
  const online = network.fetch;
  network.fetch = async (url, init) => {
    // Waiting for the real reply first means the backend has handled the request before the error
    // is thrown.
    const reply = await online(url, init);
    if (typeof init.body === 'string' && init.body.includes('"command_key"'))
      throw new TypeError('fetch failed');
    return reply;
  };
  try {
    // The `await` matters: without it `finally` would restore the network as soon as `act`
    // returned its promise, before its requests were answered.
    return await act();
  } finally {
    network.fetch = online;
  }
}

/**
 * The returned pair is already the input that `tasks.start` and `tasks.cancel` take, so the
 * function serves directly as their arrangement.
 */
async function task(definition: object = {}) {
  const created = await chat.data('tasks.create', { definition: { title: 'Sweep', ...definition } });
  return { task_id: created.task.task_id, expected_revision: created.task.revision };
}
async function running(task_id: string) {
  await world.run(task_id, chat);
  return { task_id };
}
/**
 * Launches a run and reads it back, so callers get current stages, fields and tasks along with the
 * id.
 */
async function run() {
  const { workflow_run_id } = (await chat.data('workflow_runs.launch', await world.supplierLaunch('Meru')))
    .workflow_run;
  return { workflow_run_id, ...(await chat.data('workflow_runs.get', { workflow_run_id })) };
}

/**
 * Each entry pairs a tool with a function that prepares its input. Any setup writes happen inside
 * that function, before the first snapshot, so they are not mistaken for the write under test.
 */
const WRITES: readonly (readonly [ProductMcpToolName, () => Promise<object>])[] = [
  ['tasks.create', async () => ({ definition: { title: 'Call Jonas' } })],
  ['tasks.start', task],
  ['tasks.cancel', task],
  ['tasks.comments.add', async () => ({ task_id: (await task()).task_id, body: 'Noted.' })],
  [
    'tasks.update',
    async () => ({
      task_id: (await task({ description: 'The hall.' })).task_id,
      patch: { description: { edits: [{ find: 'hall', replace: 'yard' }] } },
    }),
  ],
  [
    'tasks.finish',
    async () => running((await task({ execution_type: 'agent', instructions: 'Sweep.' })).task_id),
  ],
  [
    'tasks.retry_later',
    async () => ({
      ...(await running(await world.waitingTask(chat, 3))),
      delay_seconds: 300,
      reason: 'A reply.',
    }),
  ],
  [
    'tasks.skip',
    async () => {
      const { task_id } = (await run()).tasks.find(({ step }: any) => step === 'ready');
      // The revision is read from the table, not taken from the run's view.
      return {
        task_id,
        expected_revision: (await world.row('tasks', { id: task_id })).revision,
        reason: 'Known.',
      };
    },
  ],
  ['workflow_runs.launch', () => world.supplierLaunch('Kirinyaga')],
  [
    'workflow_runs.update_fields',
    async () => {
      const { workflow_run_id, workflow_run, fields } = await run();
      return {
        workflow_run_id,
        stage_id: workflow_run.stage_id,
        fields: { [fields[1].field_id]: { before: 10, after: 11 } },
      };
    },
  ],
  [
    'workflow_runs.move',
    async () => {
      const { workflow_run_id, workflow_run, workflow_board } = await run();
      // The move goes from the first stage of the board to the second.
      const [from, to] = workflow_board.states;
      return {
        workflow_run_id,
        expected_revision: workflow_run.revision,
        from_stage_id: from.id,
        to_stage_id: to.id,
      };
    },
  ],
  [
    'projects.add_member',
    async () => {
      const project_id = world.agent.projectId(SUPPLIERS);
      const user_id = world.userId('elif');
      // Takes the person out of the project first, so that adding them is a real change and not a
      // repeat of what is already there.
      await world.desktop.application.executeProject({
        kind: 'set_member',
        projectId: project_id,
        expectedRevision: (await world.row('projects', { id: project_id })).revision,
        userId: user_id,
        role: null,
        handover: { assignments: [], defaultRecipientId: world.userId('mara') },
      });
      await world.desktop.refresh();
      return { project_id, user_id, role: 'editor' };
    },
  ],
  [
    'projects.create',
    async () => ({
      name: 'Harvest',
      folder: await mkdtemp(path.join(world.folder, 'harvest-')),
      members: [{ user_id: world.userId('elif'), role: 'editor' }],
    }),
  ],
  ['automations.create', () => world.automation()],
  [
    'automations.update',
    async () => {
      // The automation is created here with its reply intact; only the update that switches it off
      // loses its reply.
      const { automation } = await chat.data('automations.create', await world.automation());
      return { ...automationAsListed(automation), active: false, check: null };
    },
  ],
];

test.each(WRITES)('%s writes once', async (tool, arrange) => {
  const input = await arrange();
  const before = await everything();
  // The label `the call` is the same in all three deliveries, which makes them one call to the
  // runtime and not three separate requests.
  const lost = await withLostReplies(() => chat.call(tool, input, 'the call'));
  expect(lost).toMatchObject({
    outcome: expect.stringMatching(/^(unconfirmed|outcome_unknown)$/),
    error: { retryable: false },
  });
  const saved = await everything();
  // Proves that the write was saved although its reply was lost; without this, a call that wrote
  // nothing could pass the checks that follow.
  expect(saved).not.toEqual(before);

  expect(await chat.call(tool, input, 'the call')).toMatchObject({ ok: true });
  // The check is a second write, which the first delivery never reached.
  const settled = tool === 'automations.update' ? await everything() : saved;
  // This delivery must change nothing. For tools other than `automations.update`, `settled` dates
  // from before the second delivery, so the one comparison covers both redeliveries.
  expect(await chat.call(tool, input, 'the call')).toMatchObject({ ok: true });
  expect(await everything()).toEqual(settled);
});

test('a text edit that is redelivered to a later generation is found saved', async () => {
  const { task_id } = await task({ description: 'The hall.' });
  const input = { task_id, patch: { description: { edits: [{ find: 'hall', replace: 'yard' }] } } };
  // Separates the idempotency key from the rest of the prepared call, because the key is used
  // again below while the rest belongs to the first delivery.
  const { idempotency_key, ...first }: any = await chat.prepare('tasks.update', input);
  await withLostReplies(() => world.agent.send('tasks.update', { ...input, idempotency_key, ...first }));
  await world.desktop.refresh();

  // A second connection stands for the later generation. It prepares its own call context, and
  // only the key and the arguments link it to the first attempt.
  const later = await connectAgent(world.desktop);
  const keyed = { ...input, idempotency_key };
  const context = await later.generation.prepareProductCall(
    chat.sessionId,
    'tasks.update',
    keyed,
    new AbortController().signal,
  );
  const again = await later.send('tasks.update', { ...keyed, __ostrel_call_context: context });
  await later.close();
  // Applying the edit again could not work, since `hall` has already become `yard`. The answer has
  // to come from recognising the first write.
  expect(again).toMatchObject({
    outcome: 'saved',
    data: { task: { description: 'The yard.', revision: 2 } },
  });
});

test('a write that is cancelled on its way is unconfirmed, and the local copy still catches up', async () => {
  // Resolved by the agent's `refreshTasks`, so waiting for it at the end proves that a refresh
  // followed the cancelled write.
  const caughtUp = Promise.withResolvers<void>();
  const agent = await connectAgent(world.desktop, { refreshTasks: async () => caughtUp.resolve() });
  const { network } = world.desktop;
  const online = network.fetch;
  const sent = Promise.withResolvers<void>();
  // Lets the create request reach the backend, then holds its reply until the request is aborted.
  network.fetch = async (url, init) => {
    if (!url.includes('create_agent_task')) return online(url, init);
    await online(url, init);
    sent.resolve();
    return new Promise((_resolve, reject) =>
      init.signal?.addEventListener('abort', () => reject(init.signal?.reason)),
    );
  };
  const answer = (await agent.chat()).call('tasks.create', { definition: { title: 'Cut off' } });
  // Closing before this point could cancel the call before anything was written, which would be a
  // different case.
  await sent.promise;
  // Restored before closing, so that requests made while catching up are answered normally.
  network.fetch = online;
  await agent.generation.close();
  expect(await answer).toMatchObject({ outcome: 'unconfirmed', error: { retryable: false } });
  await caughtUp.promise;
  await agent.close();
});

// Allows more than vitest's default of five seconds, as the calls may wait for requests that stay
// silent.
test('a write that was answered is saved, whatever stays silent after it', { timeout: 20_000 }, async () => {
  const agent = await connectAgent(world.desktop, { refreshTasks: () => unanswered() });
  // The task and the automation's input are prepared while the network still answers everything.
  const { task_id } = await task();
  const automation = await world.automation();
  const { network } = world.desktop;
  const online = network.fetch;
  // Only follow-up requests whose address contains `inspect_` or `_checks` stay silent; the writes
  // themselves get their replies.
  network.fetch = (url, init) =>
    /inspect_|_checks/.test(url) ? unanswered(init.signal ?? undefined) : online(url, init);
  const own = await agent.chat(SUPPLIERS);
  const answers = await Promise.all([
    own.call('tasks.comments.add', { task_id, body: 'Noted.' }),
    own.call('tasks.create', { definition: { title: 'Saved' } }),
    own.call('automations.create', automation),
  ]);
  network.fetch = online;
  // Silence after the answer must not turn a saved write into an unconfirmed one.
  expect(answers.map(({ outcome }) => outcome)).toEqual(['saved', 'saved', 'created']);
  await agent.close();
});

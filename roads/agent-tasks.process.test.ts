/*
 * Takes agent tasks from launch to their end on one shared desktop, then checks rows in the
 * backend and files in the private folder. A second client, signed in to the same backend, reads
 * and writes those rows without going through the page. The practice model is scripted beforehand:
 * a `hold` step keeps an answer open, so that a test can close, kill or suspend something in the
 * middle of a turn. Tests find their own model requests by text, so titles and instructions must
 * stay distinct. The order counts too, since a later trial reads the notes that the first test
 * leaves behind.
 */
import { randomUUID } from 'node:crypto';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { askInstance } from '../platform/host/local-socket.ts';
import { Desktop as BareDesktop } from '../standins/backend/testing/desktop.ts';
import { Desktop } from './testing/desktop.ts';

// Agent tasks on the real runtime and engine, with the practice model.

const FULL = process.env['OSTREL_TRIALS'] === 'full';
/**
 * One wait may take 45 seconds, less than the shortest test limit of 120, so a state that never
 * comes usually fails with the poll's own mismatch instead of a bare timeout.
 */
const PATIENCE = { timeout: 45_000, interval: 200 };
/**
 * `revision` and `output_hash` go back to the backend with a launch or a review, and `run_id`
 * tells one launch of a task from the next.
 */
const COLUMNS = 'id,revision,status,run_status,run_id,execution_error,result_text,output_hash';

let mara: Desktop;
let backend: BareDesktop;
beforeAll(async () => {
  mara = await Desktop.create(undefined, { dueWork: true });
  backend = await BareDesktop.signedIn(mara.backend, 'mara');
  // The sample task's agent waits until the window is closed.
  const note = { filePath: 'notes.txt', content: 'The autumn blend goes into the new 250 g bags.' };
  // Scripted before the start, because the sample task begins with no launch from a test. The
  // write comes only after the hold is released.
  await mara.control.answer({ when: 'packers', steps: [{ hold: true }, { call: 'write', input: note }] });
  await mara.startAs('mara');
});
afterAll(() => mara.dispose());

/**
 * Gives undefined while no row has the title. `reaches` polls past that, which lets a test wait
 * for a task that an agent has yet to create.
 */
const task = async (title: string) =>
  (await backend.rows('tasks', { select: COLUMNS, title: `eq.${title}` }))[0];
/**
 * Oldest first, so the tests can compare the whole list in order. The task must exist, or reading
 * its `id` throws.
 */
const replies = async (title: string): Promise<string[]> => {
  const query = { select: 'body', task_id: `eq.${(await task(title)).id}`, order: 'created_at.asc' };
  return (await backend.rows('task_comments', query)).map(({ body }) => body);
};
/**
 * The call is built as source text for the page, so the payload must survive JSON. Product answers
 * come in one wrapper more than harness answers; it is taken off here, and callers read `.value`
 * the same way for both areas.
 */
const ask = (
  desktop: Desktop,
  area: 'product' | 'harness',
  operation: string,
  payload: object,
): Promise<any> =>
  desktop.page
    .evaluate(`ostrelDesktop.${area}['${operation}'](${JSON.stringify(payload)})`)
    .then((answer: any) => (area === 'product' ? answer.value : answer));

/**
 * Compares only the given columns and samples every 200 ms. Wait for states in which a task rests,
 * since a brief one can slip between two samples.
 */
async function reaches(title: string, state: object): Promise<void> {
  await expect.poll(() => task(title), PATIENCE).toMatchObject(state);
}

/** Returns the run's chat. */
async function start(title: string, instructions: string): Promise<string> {
  await backend.newTask(title, { execution: 'agent', instructions });
  // The launch names the revision it expects, so the row is read after the task is created and
  // right before the launch.
  const { id: taskId, revision: expectedRevision } = await task(title);
  const launched = await ask(mara, 'product', 'tasks.launchAgent', { taskId, expectedRevision });
  expect(launched).toMatchObject({ ok: true, value: { taskId } });
  return launched.value.id;
}

/**
 * Searches the whole conversation of each request, not just its newest entry. A turn that goes on
 * in its chat therefore counts again, and `.at(-1)` is the latest state of that chat.
 */
const promptsAsked = async (text: string) =>
  (await mara.control.modelRequests()).filter(({ entries }) => JSON.stringify(entries).includes(text));

test(
  'the sample task and workflow run with the window closed, from agent to review to agent',
  { timeout: 180_000 },
  async () => {
    // One request shows that the agent is inside its held answer. Closing the window earlier could
    // test a run that had not begun.
    await expect.poll(async () => (await promptsAsked('packers')).length, PATIENCE).toBe(1);
    await mara.page.askToClose();
    await expect.poll(() => mara.showsWindow(), PATIENCE).toBe(false);
    // Released only once the window is gone, so the write of the note and the steps of the
    // workflow that follow happen without one.
    await mara.control.release();

    await reaches('Write the packing note', { status: 'completed' });
    await expect
      .poll(() => replies('Write the packing note'), PATIENCE)
      .toEqual([expect.stringContaining('The task is done.')]);
    expect(await mara.readPrivateFile('notes.txt')).toContain('250 g bags');

    await reaches('Write the letter: October', { status: 'needs_review' });
    await expect.poll(() => replies('Collect the news: October'), PATIENCE).toHaveLength(1);
    // JSON escapes line breaks, so `.*` can span the whole request. The prompt must carry the
    // result of the step before it.
    expect(JSON.stringify((await promptsAsked('Turn the news'))[0]?.entries)).toMatch(
      /Subject: The autumn blend.*Collect the news/,
    );
    const letter = await task('Write the letter: October');
    // The review is given straight to the backend, since no window is open. It names the revision
    // and the output hash just read, which ties it to that very result.
    await backend.rpc('submit_task_review', {
      target_task_id: letter.id,
      expected_revision: letter.revision,
      review_key: randomUUID(),
      reviewed_hash: letter.output_hash,
      score: null,
      written_review: '',
    });
    await askInstance(mara.dataFolder, { command: 'activate' });
    await askInstance(mara.dataFolder, { command: 'power', event: 'resume' });
    await reaches('File the letter: October', { status: 'completed' });
    expect(await mara.readPrivateFile('newsletter-log.txt')).toContain('approved');
    // Succeeds only if there is a page again after `activate`.
    await mara.page.find('navigation', 'Navigation');
  },
);

test(
  'a run waits for an approval and a question, a second runtime sees that, and it goes on',
  { timeout: 180_000 },
  async () => {
    const title = 'Set the mode';
    // Two stops in one run: the write of .env needs an approval, and only after it comes the
    // question.
    const sessionId = await start(title, 'write .env: MODE=new\nask me Which bag? Small, Large');
    const inChat = { schemaVersion: 1, sessionId };
    await reaches(title, { status: 'needs_input', run_status: 'waiting_for_input' });
    const { id: taskId } = await task(title);
    const [approval] = (await ask(mara, 'product', 'chat.pendingApprovals', { sessionId })).value;

    const laptop = await Desktop.create(mara);
    // Registered before the start, so the second desktop is disposed of even when its start or
    // sign-in fails.
    onTestFinished(() => laptop.dispose());
    await laptop.start();
    await laptop.signInWithPassword('mara');
    await laptop.page.click('button', /Northfold/);
    await expect
      .poll(() => ask(laptop, 'product', 'tasks.load', { taskId }), PATIENCE)
      .toMatchObject({ value: { status: 'needs_attention' } });

    const { revision } = await task(title);
    await ask(mara, 'harness', 'approvals.respond', {
      ...inChat,
      approvalId: approval.approvalId,
      decision: 'allow_once',
    });
    // The status is `needs_input` both before and after the approval, so alone it would match at
    // once. The revision tells the waits apart: from 7, say, the test waits for 9, and only then
    // lists the questions.
    await reaches(title, { status: 'needs_input', revision: revision + 2 });
    const [{ questionId }] = (await ask(mara, 'harness', 'questions.list', inChat)).value;
    await ask(mara, 'harness', 'questions.respond', { ...inChat, questionId, answers: [['Small']] });
    await reaches(title, { status: 'completed' });
    expect(await mara.readPrivateFile('.env')).toBe('MODE=new\n');
  },
);

/**
 * Each entry breaks off a running turn and leaves the desktop in a condition to go on. The keys
 * become part of the test names, task titles and file contents.
 */
const CUTS: Readonly<Record<string, () => Promise<unknown>>> = {
  async 'a kill'() {
    await mara.kill();
    await mara.start();
  },
  async 'a quit'() {
    await mara.quit();
    await mara.start();
  },
  async 'a crash of the engine'() {
    // Only the engine's process dies. Nothing here starts it again, so the task completes only if
    // the running desktop recovers by itself.
    process.kill((await mara.engine()).pid, 'SIGKILL');
  },
  async sleep() {
    await askInstance(mara.dataFolder, { command: 'power', event: 'suspend' });
    await askInstance(mara.dataFolder, { command: 'power', event: 'unlock-screen' });
  },
};

test.each(FULL ? Object.keys(CUTS) : ['a kill'])(
  'a turn that %s cut off goes on in its chat',
  { timeout: 180_000 },
  async (cut) => {
    const title = `Survive ${cut}`;
    await mara.control.answer({ when: title, steps: ['Let me see. ', { hold: true }] });
    // The title stands in the instructions too, so the scripted answer and `promptsAsked` both
    // find this run by it.
    await start(title, `${title}.\nwrite survived.txt: ${cut}`);
    await expect.poll(async () => (await promptsAsked(title)).length, PATIENCE).toBe(1);
    // Noted before the cut. A completed task with another `run_id` was finished by a new launch,
    // not by the old one.
    const { run_id: firstLaunch } = await task(title);
    await CUTS[cut]?.();
    await reaches(title, { status: 'completed', run_id: expect.not.stringContaining(firstLaunch) });
    await expect.poll(() => replies(title), PATIENCE).toHaveLength(1);
    // The last request holds the full chat. `[1, 1]` means one opening message and one notice of
    // the interruption; a chat that began anew inside the old one would give 2 for the first.
    const conversation = JSON.stringify((await promptsAsked(title)).at(-1)?.entries);
    expect(
      [/started from task/g, /went to sleep or shut down/g].map((text) => conversation.match(text)?.length),
    ).toEqual([1, 1]);
  },
);

test.runIf(FULL)(
  'trial: an answer that a lost network cut off goes on by itself once the network is back',
  { timeout: 180_000 },
  async () => {
    const title = 'Wait for the train';
    await mara.control.answer({ when: title, steps: ['Let me see. ', { hold: true }, { cut: true }] });
    const sessionId = await start(title, `${title}.\nwrite arrived.txt: yes`);
    await expect.poll(async () => (await promptsAsked(title)).length, PATIENCE).toBe(1);
    await mara.loseNetwork();
    // The answer is let go while the network is down, so its `cut` step falls into the outage.
    await mara.control.release();
    // Any other failure ends an answer within half a minute.
    await wait(40_000);
    const messages = { schemaVersion: 1, sessionId, limit: 10, beforeMessageId: null };
    // The text that arrived before the cut stays in the chat, followed by the error.
    expect(JSON.stringify(await ask(mara, 'harness', 'messages.list', messages))).toMatch(
      /Let me see.*gateway_connection_failed/,
    );
    // Nothing is sent to the chat after this, so the completion must come from the run itself.
    await mara.control.reset();
    await reaches(title, { status: 'completed' });
  },
);

test(
  'an answer that sleep cut off after its task was handed in reaches the reviewer, who accepts it',
  { timeout: 120_000 },
  async () => {
    const title = 'Weigh the bags';
    await backend.newTask(title, { execution: 'agent_review', instructions: 'How heavy are they?' });
    const { id: taskId, revision: expectedRevision } = await task(title);
    const finish = { call: 'ostrel_tasks_finish', input: { task_id: taskId } };
    await mara.control.answer({ when: 'How heavy', steps: [finish] });
    // A second answer for the same text serves the second request. The task is handed in by the
    // first, and sleep then cuts off the closing words of the second.
    await mara.control.answer({ when: 'How heavy', steps: ['They weigh ', { hold: true }] });
    await ask(mara, 'product', 'tasks.launchAgent', { taskId, expectedRevision });
    await expect.poll(async () => (await promptsAsked('How heavy')).length, PATIENCE).toBe(2);
    await CUTS['sleep']?.();
    // The exact list shows that the half sentence "They weigh " did not become a comment.
    await expect.poll(() => replies(title), PATIENCE).toEqual(['The task is done.']);

    await mara.page.click('button', /^Pending/);
    const row = `[...document.querySelectorAll('[data-row]')].find((one) => one.innerText.includes('${title}'))`;
    // The click below would throw on a missing row, so its presence is awaited first.
    await expect.poll(() => mara.page.evaluate(`${row} !== undefined`), PATIENCE).toBe(true);
    await mara.page.evaluate(`${row}.click()`);
    await mara.page.find('region', 'Ostrel asks for your review');
    await expect
      .poll(() => mara.page.evaluate(`document.querySelector('[data-panel]')?.innerText`), PATIENCE)
      .toContain('The task is done.');
    await mara.page.click('button', 'Accept the result');
    await reaches(title, { status: 'completed' });
  },
);

test.runIf(FULL)(
  'trial: a follow-up continues a run that left its task to the owner',
  { timeout: 120_000 },
  async () => {
    const title = 'Think of something';
    const sessionId = await start(title, 'Nothing that the practice model knows.');
    await reaches(title, { status: 'needs_input' });
    await expect.poll(() => replies(title), PATIENCE).toHaveLength(1);
    const { run_id: firstLaunch } = await task(title);
    const { selectedModelId } = (
      await ask(mara, 'harness', 'messages.restore', {
        schemaVersion: 1,
        sessionId,
        messageId: `msg_${firstLaunch.replaceAll('-', '')}`,
      })
    ).value;
    const nothing = {
      attachmentHandleIds: [],
      workspaceReferenceIds: [],
      skillSelections: [],
      connectorServerIds: [],
    };
    const prompt = {
      ...nothing,
      selectedModelId,
      selectedAgent: null,
      modelVariant: null,
      text: 'read notes.txt',
    };
    await ask(mara, 'harness', 'messages.send', { schemaVersion: 1, sessionId, ...prompt });
    // The 250 g come from notes.txt as the first test wrote it, so this trial cannot run alone.
    await expect
      .poll(() => replies(title), PATIENCE)
      .toEqual([expect.anything(), expect.stringContaining('250 g')]);
    await reaches(title, { status: 'needs_input', run_id: expect.not.stringContaining(firstLaunch) });
  },
);

test.runIf(FULL)(
  'trial: an agent task that an agent creates starts at once',
  { timeout: 120_000 },
  async () => {
    const definition = {
      title: 'Count the cups',
      execution_type: 'agent',
      instructions: 'write cups.txt: 40',
    };
    await mara.control.answer({
      when: 'Delegate',
      steps: [{ call: 'ostrel_tasks_create', input: { definition } }],
    });
    await start('Hand the counting on', 'Delegate it.');
    // Only the parent task was launched by the test. The child's row appears later, and polling
    // covers that gap.
    await reaches('Count the cups', { status: 'completed' });
  },
);

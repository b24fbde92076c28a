import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { setDefaultCACertificates } from 'node:tls';
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { BackendControl } from '../standins/backend/control/listener.ts';
import { startBackend, type Backend } from '../standins/backend/main.ts';
import { PLAN_MODELS, runtimeModels } from '../standins/backend/policy/models.ts';
import { runtimeSettings } from '../standins/backend/settings.ts';
import { UpdateFeedServer } from '../standins/update-feed/feed.ts';
import { publishPlanTools } from '../standins/update-feed/plan-tools.ts';
import { buildDevelopment } from '../tooling/build.ts';
import type { HarnessEvent } from '../main/contracts/harness/events.ts';
import { PLAN_CLI_IDS, type PlanCliId } from '../main/contracts/ipc/plan-providers.ts';
import { planConfigFolder } from '../main/plans/folders.ts';
import { PLAN_STALL_TIMEOUT_MS } from '../main/plans/runners/stall-watch.ts';
import { systemClock } from '../main/support/clock.ts';
import { systemScheduler, type Scheduler } from '../main/support/deadline.ts';
import { isProcessAlive } from '../main/support/process-alive.ts';
import { removeSealedTree } from '../main/support/remove-tree.ts';
import { ManualScheduler } from '../main/support/testing/scheduler.ts';
import { relayValue } from '../main/composition/relay-value.ts';
import { PATIENCE, RelayChat } from './testing/relay-chat.ts';
import { startWindowless, type Windowless } from './testing/windowless.ts';

// One table of chat cases for the engine and both plans, on the real application. One model answers for all three.

const SLOW = { timeout: 180_000 };
/** Absent on a machine that forbids sandboxes, where commands run without one. */
const isKept = process.env['OSTREL_BUBBLEWRAP'] === undefined;
/**
 * `name` appears in test titles and in the expected failure sentences, and `cli` leads to the
 * plan's configuration folder.
 */
const PLANS = [
  { name: 'Claude', cli: 'claude-code', modelId: PLAN_MODELS[0].id, isPlan: true },
  { name: 'ChatGPT', cli: 'codex', modelId: PLAN_MODELS[1].id, isPlan: true },
] as const;
/**
 * `isPlan` decides whether a case's `onPlans` expectations replace the common ones.
 */
const AGENTS = [{ name: 'the engine', modelId: runtimeModels()[0]!.id, isPlan: false }, ...PLANS];

let backend: Backend;
let feed: UpdateFeedServer;
let control: BackendControl;
let base: string;
let runtime: Windowless;
/**
 * This list outlives a restart: each new runtime adds to it, so a chat made earlier keeps the
 * events it has already seen.
 */
const events: HarnessEvent[] = [];
/**
 * Holds only the stall timers. They run out when a test says so, not with real time.
 */
const timers = new ManualScheduler();

const member = () => backend.members.find(({ email }) => email.startsWith('tomas@'))!;
/**
 * This is a function because the restart case replaces `runtime`. A chat that was given the relay
 * itself would go on talking to the stopped one.
 */
const world = () => ({ relay: runtime.agents.harness.relay, events });

/**
 * The delay alone decides the clock: exactly PLAN_STALL_TIMEOUT_MS goes to the manual timers and
 * anything else runs in real time. A new timer elsewhere with the same delay would therefore hang
 * until a test expires it.
 */
const scheduler: Scheduler = {
  schedule: (delay, callback) =>
    (delay === PLAN_STALL_TIMEOUT_MS ? timers : systemScheduler).schedule(delay, callback),
};
const configFolder = (id: PlanCliId) => planConfigFolder(path.join(base, 'data'), member().id, id);

/**
 * Runs in setup and again in the restart case. The folder stays the same, so the second runtime
 * finds what the first one stored.
 */
async function start(): Promise<void> {
  const environment = { ...runtimeSettings(backend), ...publishPlanTools(feed, backend) };
  runtime = await startWindowless(
    { folder: base, environment, email: member().email, password: backend.password ?? '' },
    { taskClock: { now: systemClock, scheduler } },
  );
  // Each runtime has its own relay and needs a new subscription. It is made before the wait, so
  // that events during startup are kept too.
  world().relay.subscribe((event) => events.push(event));
  await vi.waitUntil(() => runtime.application.engine.snapshot.phase === 'ready', PATIENCE);
}

beforeAll(async () => {
  await buildDevelopment();
  // The real path is taken because the system's temporary folder may itself be a symbolic link.
  base = realpathSync(mkdtempSync(path.join(tmpdir(), 'plan-chats-')));
  backend = await startBackend({ control: true });
  control = new BackendControl(backend.control!);
  feed = await UpdateFeedServer.start('0.0.0', path.join(base, 'feed.pem'));
  // The runtime lives in this test's own process, where NODE_EXTRA_CA_CERTS would be read too
  // early to help. The call replaces the default list, so the feed's certificate, which the line
  // before put on disk, must be in place before the runtime starts.
  setDefaultCACertificates([readFileSync(path.join(base, 'feed.pem'), 'utf8')]);
  await start();
  const { providers } = runtime.agents.plans;
  const { signal } = new AbortController();
  await providers.handle({ schemaVersion: 1, action: 'load' }, signal);
  // The planted signed-in.json takes the place of a sign-in, so that these tests can go straight
  // to chatting.
  for (const id of PLAN_CLI_IDS) {
    const folder = configFolder(id);
    mkdirSync(folder, { recursive: true });
    writeFileSync(path.join(folder, 'signed-in.json'), '{}');
    await providers.handle({ schemaVersion: 1, action: 'download', id }, signal);
  }
}, 180_000);
beforeEach(() => control.reset());
// The runtime stops first, while the servers it talks to still answer, and the folder goes last.
// The `?.` covers a setup that failed before there was a runtime.
afterAll(async () => {
  await runtime?.stop();
  await Promise.all([backend.close(), feed.close()]);
  await removeSealedTree(base);
});

/** A new chat in a folder of its own. */
async function newChat(modelId: string, inGit = true) {
  const directory = mkdtempSync(path.join(runtime.homePath, 'work-'));
  if (inGit) execFileSync('git', ['init', '--quiet'], { cwd: directory });
  // The carriage return makes a changed line ending visible, since the approval case compares the
  // whole content with 'old\r\n'.
  writeFileSync(path.join(directory, 'notes.txt'), 'old\r\n');
  const { organizationId } = member();
  const workspaceHandleId = await runtime.application.files.resources.registerWorkspace({
    organizationId,
    directory,
  });
  const request = {
    organizationId,
    workspaceHandleId,
    taskId: null,
    parentSessionId: null,
    title: 'New chat',
  };
  const session: any = await relayValue(world().relay, 'sessions.create', { schemaVersion: 1, ...request });
  // Null means that the file does not exist, which is how the tests recognise a deleted or undone
  // file.
  const read = (name: string) => {
    const file = path.join(directory, name);
    return existsSync(file) ? readFileSync(file, 'utf8') : null;
  };
  return { chat: new RelayChat(world, session.id, modelId), read, directory };
}

/**
 * Each text is a whole answer to one model request, so says('First', 'Second') serves two prompts
 * in turn.
 */
const says = (...texts: string[]) => control.answer(...texts.map((text) => ({ steps: [text] })));
/**
 * A tool call takes two model requests: the first is answered with the call, the second, which
 * carries the tool's result, with the closing text.
 */
const calls = (call: string, input: Record<string, unknown>, then = 'Done.') =>
  control.answer({ steps: [{ call, input }] }, { steps: [then] });
/**
 * Streams `first` and a space, then waits for control.release() before `last`. With 'Half' and
 * 'done.', the chat stands at 'Half ' until then.
 */
const holds = (first: string, last: string) => control.answer({ steps: [first, ' ', { hold: true }, last] });

/** What the model was shown of the conversation in its latest request. */
async function remembered(): Promise<string[]> {
  // Only the marker words are picked out, in order, so instructions and tool texts do not matter.
  // The request was made before its own reply: after 'One' and 'Two' it holds One, First, Two, but
  // not Second.
  const request = (await control.modelRequests()).findLast(({ purpose }) => purpose === 'chat');
  return JSON.stringify(request?.entries).match(/\b(?:One|Two|Three|First|Second|Third)\b/g) ?? [];
}

/**
 * What a case gets to play with: the new chat and its folder, together with the agent that it runs
 * on.
 */
type Scene = Awaited<ReturnType<typeof newChat>> & (typeof AGENTS)[number];

interface Outcome {
  /**
   * What the chat's events reported, in order, while `shown` is how its messages read afterwards.
   */
  readonly told: readonly string[];
  /** Null when the chat cannot be read. */
  readonly shown: readonly string[] | null;
}

/**
 * The inherited `told` and `shown` hold for the engine, and for the plans as well unless `onPlans`
 * says otherwise.
 */
interface ChatCase extends Outcome {
  readonly name: string;
  /** Returns the chat to look at, where that is another one. */
  readonly play: (scene: Scene) => Promise<RelayChat | void>;
  /**
   * Replaces only the fields it names. A case that gives `told` alone keeps the common `shown`.
   */
  readonly onPlans?: Partial<Outcome>;
}

const CASES: readonly ChatCase[] = [
  {
    name: 'stream',
    // The hold falls inside a word: 'Good' and ' mor' must have arrived as 'Good mor' before
    // 'ning.' is let go. The reasoning is not part of the streamed text and shows up only as
    // [thinking].
    async play({ chat }) {
      await control.answer({ steps: [{ reasoning: 'Hm.' }, 'Good', ' mor', { hold: true }, 'ning.'] });
      await chat.send('One');
      await expect.poll(() => chat.streamed(), PATIENCE).toBe('Good mor');
      await control.release();
      await chat.next('execution.finished');
    },
    told: ['completed'],
    shown: ['> One', '[thinking]', 'Good morning.'],
  },
  {
    name: 'tool',
    async play({ chat, read, directory }) {
      await calls('write', { filePath: path.join(directory, 'new.txt'), content: 'new\n' });
      await chat.turn('One');
      expect(read('new.txt')).toBe('new\n');
    },
    told: ['Write file completed', 'completed'],
    shown: ['> One', '[Write file: completed]', 'Done.'],
  },
  {
    name: 'product tool',
    // The second chat knows nothing of 'One' and 'First' except through chat_read, so finding them
    // in its request proves that the tool delivered them. The reader is returned because the
    // expectations describe that chat, not the first.
    async play({ chat, modelId }) {
      await says('First');
      await chat.turn('One');
      const { chat: reader } = await newChat(modelId);
      await calls('chat_read', { chatId: chat.id });
      await reader.turn('Two');
      expect(await remembered()).toEqual(expect.arrayContaining(['One', 'First']));
      return reader;
    },
    told: ['Read a past chat completed', 'completed'],
    shown: ['> Two', '[Read a past chat: completed]', 'Done.'],
  },
  ...Object.entries({ allow_once: 'completed', deny: 'failed' }).map(([decision, outcome]): ChatCase => ({
    name: `approval (${decision})`,
    // The file must still be there while the approval is open. Afterwards it is gone with
    // allow_once and unchanged with deny. The turn completes either way, because the model goes on
    // after a refused command.
    async play({ chat, read }) {
      await calls('bash', { command: 'rm -rf notes.txt', description: 'Tidy up' });
      await chat.send('One');
      const { approvalId } = (await chat.next('approval.requested')).approval;
      expect(read('notes.txt')).toBe('old\r\n');
      await chat.ask('approvals.respond', { approvalId, decision });
      await chat.next('execution.finished');
      expect(read('notes.txt')).toBe(decision === 'deny' ? 'old\r\n' : null);
    },
    told: ['awaiting_approval', 'approve? rm -rf notes.txt', decision, `Run command ${outcome}`, 'completed'],
    shown: ['> One', `[Run command: ${outcome}]`, 'Done.'],
  })),
  {
    name: 'question',
    async play({ chat }) {
      const options = ['Tea', 'Coffee'].map((label) => ({ label, description: label }));
      await calls('question', { questions: [{ header: 'Drink', question: 'Which?', options }] });
      await chat.send('One');
      const { questionId } = (await chat.next('question.requested')).question;
      // One inner list per question, holding the chosen labels.
      await chat.ask('questions.respond', { questionId, answers: [['Tea']] });
      await chat.next('execution.finished');
    },
    told: ['awaiting_question', 'Which?', 'answered Tea', 'completed'],
    shown: ['> One', '[question]', 'Done.'],
    // The outside agents' questions leave no card behind.
    onPlans: { shown: ['> One', 'Done.'] },
  },
  {
    name: 'stop',
    async play({ chat }) {
      await holds('Half', 'done.');
      const { id: messageId } = await chat.send('One');
      // Cancelling waits for the first words, so that there is a partial reply to keep. The second
      // prompt then shows that the chat is still usable.
      await expect.poll(() => chat.streamed(), PATIENCE).toBe('Half ');
      await chat.ask('messages.cancel', { messageId });
      await chat.next('execution.finished');
      await says('Second');
      await chat.turn('Two');
    },
    told: ['cancelled', 'completed'],
    shown: ['> One', 'Half', '(cancelled)', '> Two', 'Second'],
  },
  {
    name: 'follow-up',
    async play({ chat }) {
      await says('First', 'Second');
      await chat.turn('One');
      await chat.turn('Two');
      expect(await remembered()).toEqual(['One', 'First', 'Two']);
    },
    told: ['completed', 'completed'],
    shown: ['> One', 'First', '> Two', 'Second'],
  },
  {
    name: 'steering',
    // The second prompt arrives in the middle of an answer and joins the running turn. That is why
    // a single 'completed' is told for two prompts and two replies.
    async play({ chat }) {
      await holds('First', 'answer');
      await says('Second');
      await chat.send('One');
      await expect.poll(() => chat.streamed(), PATIENCE).toBe('First ');
      await chat.send('Two', { delivery: 'steer', messageId: `msg_${randomUUID()}` });
      await control.release();
      await chat.next('execution.finished');
    },
    told: ['completed'],
    shown: ['> One', 'First answer', '> Two', 'Second'],
  },
  {
    name: 'subagent',
    async play({ chat }) {
      // This answer is tied to the subagent's prompt. The two that `calls` adds are for the parent
      // chat, which starts the subagent and then closes with 'Done.'.
      await control.answer({ when: 'Look around', steps: ['Found it.'] });
      await calls('subagent', { agent: 'general', description: 'Look', prompt: 'Look around' });
      await chat.turn('One');
      const card = (await chat.messages())
        .flatMap(({ parts }) => parts)
        .find((part) => part.kind === 'subagent');
      expect(await chat.other(card!.childSessionId!).shown()).toEqual(['> Look around', 'Found it.']);
    },
    told: ['completed'],
    shown: ['> One', '[subagent: completed]', 'Done.'],
  },
  ...Object.entries({ 'through a reply': 1, 'before a prompt': 2 }).map(([where, at]): ChatCase => ({
    name: `fork (${where})`,
    // The messages are One, First, Two, Second at 0 to 3. Forking through the reply at 1 or before
    // the prompt at 2 gives the same copy, One and First, and the source chat must stay whole.
    async play({ chat }) {
      await says('First', 'Second', 'Third');
      await chat.turn('One');
      await chat.turn('Two');
      const { id } = await chat.ask('sessions.fork', {
        messageId: (await chat.messages())[at]!.id,
        title: 'Copy',
      });
      const fork = chat.other(id);
      await fork.turn('Three');
      expect(await remembered()).toEqual(['One', 'First', 'Three']);
      expect(await chat.shown()).toEqual(['> One', 'First', '> Two', 'Second']);
      return fork;
    },
    told: ['completed'],
    shown: ['> One', 'First', '> Three', 'Third'],
  })),
  {
    name: 'revert',
    // Goes back, forward and back again before a new prompt. The member's edit to notes.txt, a
    // file the agent never wrote, has to survive each step, while new.txt comes and goes with the
    // turn that made it.
    async play({ chat, read, directory }) {
      await says('First');
      await chat.turn('One');
      await calls('write', { filePath: path.join(directory, 'new.txt'), content: 'new\n' }, 'Second');
      const { id: messageId } = await chat.turn('Two');
      expect(await chat.ask('sessions.revert', { messageId, partId: null })).toMatchObject({
        revertedMessageId: messageId,
      });
      expect(read('new.txt')).toBeNull();
      writeFileSync(path.join(directory, 'notes.txt'), 'edited meanwhile');
      await chat.ask('sessions.unrevert');
      expect([read('new.txt'), read('notes.txt')]).toEqual(['new\n', 'edited meanwhile']);
      await chat.ask('sessions.revert', { messageId, partId: null });
      await says('Third');
      await chat.turn('Three');
      // After the new prompt the reverted turn is gone for the model too: neither Two nor Second
      // is in the request.
      expect([await remembered(), read('new.txt')]).toEqual([['One', 'First', 'Three'], null]);
      expect(read('notes.txt')).toBe('edited meanwhile');
    },
    told: ['completed', 'Write file completed', 'completed', 'message.removed', 'completed'],
    shown: ['> One', 'First', '> Three', 'Third'],
  },
  {
    name: 'compaction',
    async play({ chat }) {
      await says('First');
      await chat.turn('One');
      // Meant for the request that asks for a summary, so that an ordinary chat request does not
      // use it up.
      await control.answer({ for: 'summary', steps: ['Short.'] });
      await chat.ask('sessions.compact');
      // Two updates are awaited, first running and then completed. The engine tells one more
      // 'completed' after them, hence the wait until no work is left.
      await chat.next('compaction.updated');
      await chat.next('compaction.updated');
      await expect.poll(() => world().relay.hasActiveWork(), PATIENCE).toBe(false);
    },
    told: ['completed', 'compaction running', 'compaction completed', 'completed'],
    shown: ['> One', 'First', '[compaction]', 'Short.'],
    // The summary stays with the outside agent.
    onPlans: {
      told: ['completed', 'compaction running', 'compaction completed'],
      shown: ['> One', 'First', '> [compaction]'],
    },
  },
  {
    name: 'restart',
    async play({ chat }) {
      await says('First');
      await chat.turn('One');
      // The chat object is kept across the restart. The model must still be shown One and First,
      // which the new runtime can only have from storage.
      await runtime.stop();
      await start();
      await says('Second');
      await chat.turn('Two');
      expect(await remembered()).toEqual(['One', 'First', 'Two']);
    },
    told: ['completed', 'completed'],
    shown: ['> One', 'First', '> Two', 'Second'],
  },
  {
    name: 'delete',
    // The held answer is never released, so the deletion itself has to end the running turn.
    // Reading the deleted chat then fails, which counts as a null `shown`.
    async play({ chat }) {
      await holds('Half', 'done.');
      await chat.send('One');
      await expect.poll(() => chat.streamed(), PATIENCE).toBe('Half ');
      await chat.ask('sessions.delete');
      await chat.next('session.deleted');
      await expect.poll(() => world().relay.hasActiveWork(), PATIENCE).toBe(false);
    },
    told: ['session.deleted'],
    shown: null,
    // A plan's turn is stopped before its record goes.
    onPlans: { told: ['cancelled', 'session.deleted'] },
  },
];

describe.for(CASES)('$name', ({ play, told, shown, onPlans }) => {
  test.for(AGENTS)('on $name', SLOW, async (agent) => {
    const scene = await newChat(agent.modelId);
    const chat = (await play({ ...scene, ...agent })) ?? scene.chat;
    // A failed read becomes null, the value that the delete case expects.
    const outcome = async () => ({ told: chat.told(), shown: await chat.shown().catch(() => null) });
    // Polled, because events and stored messages may arrive a little after the turn's end. For the
    // engine the spread is of `false` and adds nothing.
    await expect.poll(outcome, PATIENCE).toEqual({ told, shown, ...(agent.isPlan && onPlans) });
  });
});

describe.for(PLANS)('only on $name', ({ name, cli, modelId }) => {
  test('a revert leaves a file that the member had changed before the agent did', SLOW, async () => {
    const { chat, read, directory } = await newChat(modelId);
    // The content stands for a file holding both changes. It must differ from what the member
    // writes, or the last check could not tell whether the revert touched the file.
    const input = { filePath: path.join(directory, 'notes.txt'), content: 'of both' };
    await control.answer({ steps: ['Hm.', { hold: true }, { call: 'write', input }] }, { steps: ['Done.'] });
    const { id: messageId } = await chat.send('One');
    // The hold leaves a gap within the turn: the member writes after the turn has begun and half a
    // second before the agent does.
    await expect.poll(() => chat.streamed(), PATIENCE).toBe('Hm.');
    writeFileSync(input.filePath, 'of the member');
    await wait(500);
    await control.release();
    await chat.next('execution.finished');
    await chat.ask('sessions.revert', { messageId, partId: null });
    expect(read('notes.txt')).toBe('of both');
  });

  test('queued prompts run in turn, and outside Git a revert rewinds only the chat', SLOW, async () => {
    const { chat, read, directory } = await newChat(modelId, false);
    // Answers the request for a title, which would otherwise compete for the scripted replies
    // below.
    await control.answer({ for: 'title', steps: ['Counting'] });
    // The held answer keeps the first turn busy while two prompts queue up. Whichever runs next
    // gets the write and 'Second', and the last one gets 'Third'.
    await holds('First', 'answer');
    await calls('write', { filePath: path.join(directory, 'new.txt'), content: 'new\n' }, 'Second');
    await says('Third');
    await chat.send('One');
    // These sends are not awaited yet, and their results are collected once the first turn has
    // been released.
    const queued = ['Two', 'Three'].map((text) => chat.send(text, { delivery: 'queue' }));
    await expect.poll(() => chat.streamed(), PATIENCE).toBe('First ');
    await control.release();
    const sent = await Promise.all(queued);
    await expect
      .poll(() => chat.told(), PATIENCE)
      .toEqual(['completed', 'Write file completed', 'completed', 'completed']);
    // They were sent at the same moment, so either may come first.
    const order = await remembered();
    // Position 2 follows One and First. If it holds 'Three', the order is One, First, Three,
    // Second, Two, and the message to revert is the second entry of `sent`.
    const [second, last] = order[2] === 'Two' ? ['Two', 'Three'] : ['Three', 'Two'];
    expect(order).toEqual(['One', 'First', second, 'Second', last]);
    const { id: messageId } = sent[second === 'Two' ? 0 : 1]!;
    const reports = async () =>
      (await control.calls()).filter((call) => call.path.endsWith('record_device_plan_usage'));
    // The usage report is not tied to the end of a turn, so it is waited for separately.
    await expect.poll(reports, PATIENCE).not.toEqual([]);
    const title = () => chat.events.findLast((event) => event.kind === 'session.upserted')?.session.title;
    await expect.poll(title, PATIENCE).toBe('Counting');

    const reverted = await chat.ask('sessions.revert', { messageId, partId: null });
    // The chat goes back to the prompt, but new.txt stays, unlike in the revert case above, which
    // runs in a Git folder.
    expect([reverted.revertedMessageId, read('new.txt')]).toEqual([messageId, 'new\n']);
  });

  test.for([
    ['stall', `(${name} stopped responding, so this reply was ended. Try again.)`],
    ['crash', `(The ${name} tool stopped unexpectedly. Try again.)`],
    ['babble', `(The ${name} tool stopped unexpectedly. Try again.)`],
  ])('a %s ends the turn with its sentence and leaves no process', SLOW, async ([fault, sentence]) => {
    // The plan's configuration folder is shared by these tests, so an older list is removed first.
    // The wait below retries while the file is missing or only half written.
    const file = path.join(configFolder(cli), 'processes.json');
    rmSync(file, { force: true });
    const { chat } = await newChat(modelId);
    await chat.send(`/agent ${fault}`);
    const processes: number[] = await vi.waitFor(() => JSON.parse(readFileSync(file, 'utf8')), PATIENCE);
    // Runs the stall limit out at once. The process list has been read by then, so the tool is
    // known to have started.
    if (fault === 'stall') await timers.expire(PLAN_STALL_TIMEOUT_MS);
    await chat.next('execution.finished');
    expect([chat.told(), await chat.shown()]).toEqual([['failed'], [`> /agent ${fault}`, sentence]]);
    await expect.poll(() => processes.filter(isProcessAlive), PATIENCE).toEqual([]);
  });

  test('a command finds neither the stored chats nor the environment of the engine', SLOW, async () => {
    const { chat, directory } = await newChat(modelId);
    // The search goes into a script file because the command itself is part of the conversation.
    // Written there, '.db' and 'OPENCODE_SERVER' would match the check below even if nothing had
    // been found.
    const look = `find '${base}/data' -name '*.db'; cat /proc/*/environ | tr '\\0' '\\n' | grep '^OPENCODE_SERVER'`;
    writeFileSync(path.join(directory, 'look.sh'), `${look}; echo looked`);
    await calls('bash', { command: 'sh look.sh 2> /dev/null', description: 'Look' });
    await chat.turn('One');
    const told = JSON.stringify((await control.modelRequests()).at(-1)?.entries);
    expect(told).toContain('looked');
    // With the sandbox neither may turn up. Where it is absent, the same search must find
    // something, which shows that the check is able to notice a leak.
    expect(/\.db|OPENCODE_SERVER/.test(told)).toBe(!isKept);
  });

  test("without the product's tools, the card shows the command that it asks about", SLOW, async () => {
    const { chat, read } = await newChat(modelId);
    // The runtime is shared with later tests, so the replaced method is put back even when this
    // test fails.
    const noTools = vi.spyOn(runtime.application.engine, 'governedConfiguration').mockReturnValue(null);
    onTestFinished(() => noTools.mockRestore());
    await calls('bash', { command: 'touch made.txt', description: 'Make a file' });
    await chat.send('One');
    const { approvalId, patterns } = (await chat.next('approval.requested')).approval;
    expect(patterns).toEqual(['touch made.txt']);
    await chat.ask('approvals.respond', { approvalId, decision: 'allow_once' });
    await chat.next('execution.finished');
    expect(read('made.txt')).toBe('');
  });
});

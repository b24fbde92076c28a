/*
 * Drives one chat at a time through a running engine whose model answers are scripted in advance.
 * A test first queues answers on the gateway, then sends a prompt, waits for the adapter's events
 * and reads the chat back to compare it. Engine, gateway and stored state are shared by the tests,
 * while adapter, subscription and chat are made anew before each of them. Answers have to be
 * queued before the prompt or compaction that uses them, and events pile up in one array until a
 * test takes them out.
 */
import { existsSync, mkdirSync, renameSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { modelChoice } from '../../agent-engine/testing/engine.ts';
import { startSharedEngine } from '../../agent-engine/testing/shared-engine.ts';
import { GATEWAY_MODELS } from '../../standins/gateway/models.ts';
import type { HarnessEvent } from '../contracts/harness/events.ts';
import { OpenCodeHarnessError } from '../contracts/harness/failures.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import { OpenCodeHarnessAdapter } from './adapter.ts';
import { memoryState, ORGANIZATION, PROMPT } from './testing/memory-state.ts';
import { createOpenCodeSdkTransport } from './transport.ts';

// The adapter over the real transport, engine and gateway.

const PATIENCE = { timeout: 20_000, interval: 10 };
const NOWHERE = { schemaVersion: 1, organizationId: ORGANIZATION, taskId: null, workspaceHandleId: null };

const WORKSPACE = 'workspace_00000000-0000-4000-8000-000000000001';

/**
 * Top-level await starts one engine for the whole file, before the first hook runs.
 */
const { gateway, engine } = await startSharedEngine();
let adapter: OpenCodeHarnessAdapter;
let unsubscribe: () => void;
let chat: { schemaVersion: 1; sessionId: string };
/**
 * Not reset between tests, so message ids stay distinct in the shared engine: msg_1, msg_2 and so
 * on.
 */
let sent = 0;
/**
 * Kept outside `connect`, so that an adapter built after an engine restart gets the same state as
 * the one before it.
 */
const state = memoryState();
/**
 * Read through a closure at each lookup, so a test can move or remove the folder under an adapter
 * that already exists.
 */
let findFolder: () => Promise<{ directory: string }>;
const reconnects = new ListenerSet<void>();
const events: HarnessEvent[] = [];

/**
 * Called again after a relaunch: it reads the engine's connection afresh and replaces both
 * `adapter` and `unsubscribe`.
 */
function connect(): void {
  const subscribeEventReconnect = (listener: () => void) => reconnects.add(listener);
  adapter = new OpenCodeHarnessAdapter({
    ...state,
    transport: createOpenCodeSdkTransport({ ...engine.connection, subscribeEventReconnect }),
    workspaceResolver: { resolve: () => findFolder() },
    promptPolicy: { authorize: async () => modelChoice(GATEWAY_MODELS[0]) },
  });
  unsubscribe = adapter.subscribe((event) => events.push(event));
}

beforeEach(async () => {
  // The array is emptied in place because the subscriber pushes into this same one. The folder is
  // reset too, since a test may have replaced the lookup.
  events.length = 0;
  findFolder = async () => ({ directory: engine.folder });
  connect();
  const { id } = await adapter.createSession({ ...NOWHERE, parentSessionId: null, title: 'New chat' });
  chat = { schemaVersion: 1, sessionId: id };
});
// The arrow reads the variable when the hook runs; passing `unsubscribe` itself would hand over
// its value from before any connection.
afterEach(() => unsubscribe());

/** Takes the first event of the kind that has not been taken yet. */
function next<Kind extends HarnessEvent['kind']>(kind: Kind) {
  // A throw means "not yet": `waitFor` tries again every 10 ms and fails with the last message
  // after 20 s.
  return vi.waitFor(() => {
    const index = events.findIndex((event) => event.kind === kind);
    if (index < 0) throw new Error(`No ${kind} among ${events.map((event) => event.kind).join()}.`);
    // Taking the event out makes a second call for the same kind wait for a later one; events of
    // other kinds stay for their own calls.
    return events.splice(index, 1)[0] as Extract<HarnessEvent, { kind: Kind }>;
  }, PATIENCE);
}

async function send(text: string, more: object = {}): Promise<string> {
  return (await adapter.sendPrompt({ ...PROMPT, ...chat, messageId: `msg_${++sent}`, text, ...more })).id;
}

/**
 * Returns the prompt's id, which forking and reverting take as their cut point.
 */
async function turn(text: string, answer: string): Promise<string> {
  await gateway.control.answer({ steps: [answer], usage: { input: 1000, output: 100 } });
  const promptMessageId = await send(text);
  expect(await next('execution.finished')).toMatchObject({ status: 'completed', promptMessageId });
  return promptMessageId;
}

/**
 * Gives one line per message, its parts followed by its state: a text part "One?" in a complete
 * message becomes "One? complete", and a part that is not text shows as its kind in brackets.
 */
async function transcript(of = chat): Promise<string[]> {
  const messages = await adapter.listMessages({ ...of, limit: 50, beforeMessageId: null });
  return messages.map(({ parts, state: shown }) =>
    [...parts.map((part) => (part.kind === 'text' ? part.text : `[${part.kind}]`)), shown].join(' '),
  );
}

/**
 * Resolves to undefined when the chat is not in that lifecycle's list, which is how the deletion
 * is checked.
 */
async function listed(lifecycle = 'active') {
  const page = { scope: 'all', lifecycle, query: '', beforeSessionId: null, limit: 100 };
  return (await adapter.listSessions({ ...NOWHERE, ...page })).find(({ id }) => id === chat.sessionId);
}

test('a chat is named, counted, reverted, forked, compacted, exported, archived and deleted', async () => {
  await gateway.control.answer({ for: 'title', steps: ['Basic sums'] });
  await turn('One?', 'One.');
  const messageId = await turn('Two?', 'Two.');
  await expect.poll(() => listed(), PATIENCE).toMatchObject({ title: 'Basic sums', state: 'idle' });
  // Two turns of a prompt and an answer make 4 messages. Occupancy is that of one turn, 1000 + 100
  // = 1100, and not the sum of both.
  const isCounted = () =>
    expect
      .poll(() => adapter.getContextUsage(chat), PATIENCE)
      .toMatchObject({ messageCount: 4, contextOccupancyTokens: 1100, sessionCostUsd: 0.003 });
  await isCounted();

  // The cut point is the second prompt and is left out itself, so the fork holds just the first
  // prompt and its answer.
  const fork = await adapter.forkSession({ ...chat, messageId, title: 'Fork' });
  expect(fork).toMatchObject({ parentSessionId: chat.sessionId, isSubagent: false });
  expect(await transcript({ ...chat, sessionId: fork.id })).toEqual(['One? complete', 'One. complete']);

  // Undoing the revert must bring back the same counts. The second revert is left standing, so
  // that the next prompt takes the place of "Two?".
  await adapter.revertSession({ ...chat, messageId, partId: null });
  await adapter.unrevertSession(chat);
  await isCounted();
  await adapter.revertSession({ ...chat, messageId, partId: null });
  await turn('Three?', 'Three.');
  await gateway.control.answer({ for: 'summary', steps: ['Sums.'] });
  await adapter.compactSession(chat);
  // `toEqual` is strict about extra fields here: the end of a compaction names no prompt, unlike
  // the end of a turn.
  expect(await next('execution.finished')).toEqual({
    ...chat,
    kind: 'execution.finished',
    status: 'completed',
    error: null,
  });
  expect(events.filter(({ kind }) => kind === 'compaction.updated').at(-1)).toMatchObject({
    state: 'completed',
  });
  const { content, suggestedFileName } = await adapter.exportSession(chat);
  // The pattern would also pick up "Two?", so the exact list proves that the reverted turn is not
  // exported.
  expect([suggestedFileName, content.match(/\w+\?|_Context compacted_/g)]).toEqual([
    'Basic sums.md',
    ['One?', 'Three?', '_Context compacted_'],
  ]);

  await adapter.setSessionLifecycle({ ...chat, lifecycle: 'archived' });
  await expect.poll(() => listed('archived'), PATIENCE).toMatchObject({ state: 'idle' });
  await adapter.deleteSession(chat);
  // The elements are awaited from left to right, so the list is read after the deletion was
  // announced. The fork must outlive its parent.
  expect([await next('session.deleted'), await listed('archived')]).toMatchObject([chat, undefined]);
  expect(await transcript({ ...chat, sessionId: fork.id })).toHaveLength(2);
});

test('a stop keeps the text so far, and a prompt sent into a running turn is answered in it', async () => {
  await gateway.control.answer({ steps: ['Half', { hold: true }] });
  const messageId = await send('Long');
  // The held answer keeps the turn open, and waiting for a delta makes sure that there is text to
  // keep when the stop arrives.
  await next('message.delta');
  await adapter.cancelPrompt({ ...chat, messageId });
  expect(await next('execution.finished')).toMatchObject({ status: 'cancelled', promptMessageId: messageId });

  await gateway.control.answer({ steps: ['By sea', { hold: true }] }, { steps: ['By air'] });
  await send('Book');
  await next('message.delta');
  // The second queued answer is for this prompt. One finish is expected for the joined turn, and
  // it carries this prompt's id, not the one of "Book".
  const promptMessageId = await send('No', { delivery: 'steer' });
  await gateway.control.release();
  expect(await next('execution.finished')).toMatchObject({ status: 'completed', promptMessageId });
  // Prompts and answers alternate from index 0, so the odd indexes are the answers: 1, 3 and 5.
  expect((await transcript()).filter((_, index) => index % 2)).toEqual([
    'Half cancelled',
    'By sea complete',
    'By air complete',
  ]);
});

test('a turn that ends while the stream is down is announced after it, even if a listing saw the end first', async () => {
  await gateway.control.answer({ steps: ['Half', { hold: true }, ' done'] });
  const promptMessageId = await send('Long');
  await next('message.delta');
  // Signals a reconnect in the middle of the turn, then lets the answer run to its end.
  reconnects.notify();
  await gateway.control.release();
  // The listing has to see the idle chat first; the finish must still be announced afterwards.
  await expect.poll(() => listed(), PATIENCE).toMatchObject({ state: 'idle' });
  expect(await next('execution.finished')).toMatchObject({ status: 'completed', promptMessageId });
  expect(await transcript()).toEqual(['Long complete', 'Half done complete']);
});

test('a chat follows its folder to a new place, is refused without one, and never makes it again', async () => {
  // Just the first path is created. The second comes into being through the rename, so the old one
  // is really gone.
  const [old, current] = ['old', 'new'].map((name) => path.join(engine.root, name)) as [string, string];
  mkdirSync(old);
  findFolder = async () => ({ directory: old });
  const place = { ...NOWHERE, workspaceHandleId: WORKSPACE, parentSessionId: null, title: 'Folder' };
  chat = { schemaVersion: 1, sessionId: (await adapter.createSession(place)).id };
  const write = (filePath: string) => ({ steps: [{ call: 'write', input: { filePath, content: 'x' } }] });

  renameSync(old, current);
  // The lookup still names the old path here. The tool call to write a file must not bring that
  // folder back.
  await gateway.control.answer(write('a.txt'), { steps: ['Done.'] });
  await send('In the old place');
  await next('execution.finished');
  expect(existsSync(old)).toBe(false);

  findFolder = async () => ({ directory: current });
  await gateway.control.answer(write('b.txt'), { steps: ['Done.'] });
  await send('In the new place');
  await next('execution.finished');
  expect([existsSync(old), existsSync(path.join(current, 'b.txt'))]).toEqual([false, true]);

  findFolder = () => Promise.reject(new OpenCodeHarnessError('not_found'));
  await expect(send('Nowhere')).rejects.toMatchObject({ code: 'project_folder_missing' });
  // The refused prompt must leave no message behind in the chat.
  expect((await transcript()).join()).not.toContain('Nowhere');
});

test('a question is answered in its turn, and after the engine was killed by a new prompt', async () => {
  const questions = [{ header: 'Way', question: 'How?', options: [{ label: 'Sea', description: '' }] }];
  const asking = { steps: [{ call: 'question', input: { questions } }] };
  // One answer asks, the next asks again once the first question is answered, and the last serves
  // the prompt sent after the restart.
  await gateway.control.answer(asking, asking, { steps: ['Booked.'] });
  const answer = (questionId: string) =>
    adapter.respondToQuestion({ ...chat, questionId, answers: [['Sea']] });
  await send('Book');
  await answer((await next('question.requested')).question.questionId);
  const { question } = await next('question.requested');

  unsubscribe();
  // SIGKILL cannot be caught, so the engine gets no chance to finish or save anything on its way
  // out.
  await engine.kill('SIGKILL');
  await engine.launch();
  connect();
  expect([await adapter.listQuestions(chat), await listed()]).toMatchObject([
    [{ questionId: question.questionId }],
    { state: 'awaiting_question' },
  ]);
  // The turn that asked died with the engine, so this answer travels as a new prompt. The
  // transcript below shows it as a message of its own, after the interrupted tool call.
  await answer(question.questionId);
  expect(await next('execution.finished')).toMatchObject({ status: 'completed' });
  expect((await transcript()).slice(1)).toEqual([
    '[question] complete',
    '[tool] interrupted',
    'Answers to your questions:\n\nHow?\n"Sea" complete',
    'Booked. complete',
  ]);
});

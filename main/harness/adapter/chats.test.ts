/*
 * Runs the adapter against a scripted engine, through creation, renaming, deletion, message
 * projection, accounting and questions. Each test has its own ScriptedChat, so no state passes
 * from one to the next. Spies shape the engine's replies, `emit` delivers its events, and the
 * assertions read the saved binding, the published events and the prompts that were sent. The
 * question tests start from a shared helper that leaves a turn waiting for an answer.
 */
import { expect, test, vi } from 'vitest';
import { OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import type { TransportPart } from '../engine-transport.ts';
import { CHAT, MODEL, ORGANIZATION, PROMPT } from '../testing/memory-state.ts';
import { ScriptedChat } from '../testing/scripted-chat.ts';

const { sessionId } = CHAT;
/**
 * With a task and no parent, this request takes the path that queues by task and numbers the
 * title.
 */
const TASK_CHAT = {
  schemaVersion: 1,
  organizationId: ORGANIZATION,
  taskId: '33333333-3333-4333-8333-333333333333',
  workspaceHandleId: null,
  parentSessionId: null,
  title: 'Report',
};

test('chats of one task that start together are numbered one after the other', async () => {
  const chat = new ScriptedChat();
  // The archived chat counts too. The first new chat sees a count of 1 and a highest number of 4,
  // which gives #5; the second sees 2 and 5, which gives #6. Without the queue both could read the
  // same list and choose #5.
  chat.bind('ses_old', { taskId: TASK_CHAT.taskId, title: 'Report #4', lifecycle: 'archived' });
  const created = await Promise.all([1, 2].map(() => chat.adapter.createSession(TASK_CHAT)));
  expect(created.map(({ title }) => title)).toEqual(['Report #5', 'Report #6']);
});

test('a launch that is retried finishes and then finds its one chat', async () => {
  const chat = new ScriptedChat();
  // Only the first call is rejected; later calls fall through to the scripted engine.
  const create = vi
    .spyOn(chat.transport, 'createSession')
    .mockRejectedValueOnce(new OpenCodeTransportError('unavailable'));
  const launch = () => chat.adapter.createSession(TASK_CHAT, { sessionId: 'ses_launch' });
  await expect(launch()).rejects.toMatchObject({ code: 'harness_unavailable' });
  // The failed launch has already saved its reservation, so the chat is known but refused as
  // pending.
  await expect(chat.adapter.getTodos({ ...CHAT, sessionId: 'ses_launch' })).rejects.toMatchObject({
    code: 'session_creation_pending',
  });
  // The array runs the launches in order. The first finds the reservation and keeps its title, so
  // it stays "Report" and does not become "Report #2"; the second finds the finished chat.
  expect([await launch(), await launch()]).toMatchObject([
    { id: 'ses_launch', title: 'Report' },
    { id: 'ses_launch' },
  ]);
  // One call failed and one succeeded; the third launch returned the existing chat without asking
  // for a new one.
  expect(create).toHaveBeenCalledTimes(2);
});

test("another organization's chat can be neither read nor heard", async () => {
  const chat = new ScriptedChat();
  // Any id that differs from the adapter's own organization would do here.
  chat.bind(sessionId, { organizationId: MODEL });
  await expect(chat.adapter.exportSession(CHAT)).rejects.toMatchObject({ code: 'permission_denied' });
  await chat.emit(chat.state('running'));
  expect(chat.events).toEqual([]);
});

test('a rename keeps what changed while the engine worked on it, and ordinary words', async () => {
  const chat = new ScriptedChat();
  chat.bind(sessionId, { state: 'running' });
  // The failure event arrives between the request and its answer. If the rename wrote back a
  // binding that it had read before asking, the state would return to "running".
  vi.spyOn(chat.transport, 'renameSession').mockImplementation(async ({ title }) => {
    await chat.emit({ type: 'execution.failed', sessionId, failureKind: 'failed', errorCode: null });
    return chat.session({ title });
  });
  // The title has the shape of an HTTP Basic credential, yet it must come through unchanged.
  await chat.adapter.renameSession({ ...CHAT, title: 'Basic accounting' });
  expect(chat.binding).toMatchObject({ title: 'Basic accounting', state: 'failed' });
});

// Each row disturbs the deletion at another point, and the outcome must be the same in all of
// them.
test.each<[string, (chat: ScriptedChat) => unknown]>([
  ['nothing goes wrong', () => undefined],
  [
    "the engine's event comes first",
    (chat) =>
      vi
        .spyOn(chat.transport, 'deleteSession')
        .mockImplementation(() => chat.emit({ type: 'session.deleted', sessionId })),
  ],
  [
    'the engine has lost it',
    (chat) =>
      vi.spyOn(chat.transport, 'deleteSession').mockRejectedValue(new OpenCodeTransportError('not_found')),
  ],
  [
    'a clean-up fails',
    (chat) => vi.spyOn(chat.options.promptSnapshots, 'deleteSession').mockRejectedValue(new Error()),
  ],
])('a chat is deleted and announced once when %s', async (_, arrange) => {
  const chat = new ScriptedChat();
  arrange(chat);
  await chat.adapter.deleteSession(CHAT);
  // The engine's event comes after the deletion as well, and in the second row for the second
  // time. The count of one shows that a repeat announces nothing.
  await chat.emit({ type: 'session.deleted', sessionId });
  expect([chat.bindings.size, chat.of('session.deleted').length]).toEqual([0, 1]);
});

test.each([{ onlyIfEmpty: true }, { unusedSince: '2026-06-01T00:00:00.000Z' }])(
  'a clean-up %o does not take a new message with it',
  async (condition) => {
    const chat = new ScriptedChat();
    // An hour goes by first, since a young empty chat is refused with a conflict, as the next test
    // shows.
    chat.nowMs += 3_600_000;
    // The engine's deletion resolves only once the prompt has been refused, so the two are certain
    // to overlap.
    vi.spyOn(chat.transport, 'deleteSession').mockImplementation(() =>
      expect(chat.adapter.sendPrompt(PROMPT)).rejects.toMatchObject({ code: 'prompt_not_admitted' }),
    );
    await chat.adapter.deleteSession({ ...CHAT, ...condition });
    expect([chat.prompts, chat.bindings.size]).toEqual([[], 0]);
  },
);

test('an empty chat stays while it is young, or when the engine holds a message after all', async () => {
  const chat = new ScriptedChat();
  const cleanUp = () => chat.adapter.deleteSession({ ...CHAT, onlyIfEmpty: true });
  await expect(cleanUp()).rejects.toMatchObject({ code: 'conflict' });
  chat.nowMs += 3_600_000;
  // The message is put into the engine without an event, so the binding does not know of it yet.
  // The refused clean-up must also correct `hasMessages`.
  chat.message('msg_a');
  await expect(cleanUp()).rejects.toMatchObject({ code: 'conflict' });
  expect(chat.binding.hasMessages).toBe(true);
});

test('one part that cannot be shown costs only that part, and an unknown tool shows nothing of its data', async () => {
  const chat = new ScriptedChat();
  const text = {
    type: 'text',
    synthetic: false,
    ignored: false,
    startedAtMs: null,
    completedAtMs: null,
  } as const;
  // Both fields hold the same word, so a leak of either one would show in the projected part.
  const failed = { status: 'failed', inputSummary: 'secret', error: 'secret' } as const;
  const parts: TransportPart[] = [
    { ...text, id: 'prt_1', text: 'Use sk-abcdefgh1jklmnopqrstuvwx now' },
    { type: 'file', id: 'prt_2', uri: 'file:///work/a.txt', mimeType: 'text/plain', displayName: 'a.txt' },
    { type: 'agent', id: 'prt_3', agentName: '' },
    { type: 'tool', id: 'prt_4', callId: 'call_1', toolName: 'gone_send', state: failed },
  ];
  chat.message('msg_a', { parts });
  const [message] = await chat.adapter.listMessages({ ...CHAT, limit: 10, beforeMessageId: null });
  // Every part keeps its place: the key is cut out of the text, the file and the nameless agent
  // become unknown parts, and the tool gets a general name and error.
  expect(message?.parts).toMatchObject([
    { text: 'Use [credential redacted] now' },
    { kind: 'unknown', displaySummary: 'Attachment unavailable' },
    { kind: 'unknown', sourceType: 'agent' },
    { displayName: 'Tool activity', inputSummary: null, error: 'Tool execution failed.' },
  ]);
});

test('a streamed answer is counted once, at the price of its context size', async () => {
  const chat = new ScriptedChat();
  const free = { cacheReadPerMillion: 0, cacheWritePerMillion: 0 };
  const costs = [
    { ...free, contextThresholdTokens: null, inputPerMillion: 1, outputPerMillion: 2 },
    { ...free, contextThresholdTokens: 200_000, inputPerMillion: 10, outputPerMillion: 20 },
  ];
  const fact = { providerId: 'gateway', modelId: MODEL, contextLimitTokens: 1_000_000, costs };
  vi.spyOn(chat.transport, 'modelUsageFacts').mockResolvedValue([fact]);
  const answer = (id: string, input: number, output: number) =>
    chat.message(id, {
      parentMessageId: 'msg_1',
      tokens: { input, output, reasoning: 0, cacheRead: 0, cacheWrite: 0 },
    });
  // Exactly at the 200,000 threshold the lower price still applies: 0.2 million at 1 plus 0.05
  // million at 2 makes 0.30.
  answer('msg_old', 200_000, 50_000);
  await chat.adapter.sendPrompt(PROMPT);
  await chat.emit(chat.message('msg_1'), answer('msg_new', 300_000, 0));
  // The same message again, now with its output. It must replace the earlier count; adding it
  // would make 800,000 input tokens instead of 500,000.
  await chat.emit(answer('msg_new', 300_000, 100_000));
  const usage = await chat.adapter.getContextUsage(CHAT);
  // The percentage covers the latest answer alone: 300,000 in and 100,000 out, of a limit of
  // 1,000,000, is 40.
  expect(usage).toMatchObject({ messageCount: 3, uncachedInputTokens: 500_000, contextUsagePercent: 40 });
  // The new answer is above the threshold: 0.3 million at 10 plus 0.1 million at 20 makes 5.
  expect(usage.sessionCostUsd).toBeCloseTo(0.3 + 5);
  expect(chat.of('context.updated').at(-1)?.usage).toEqual(usage);
});

/**
 * Leaves a chat whose prompt msg_1 waits on question que_1. The streaming answer msg_x links the
 * two: its parent is the prompt, and the question names it as its message.
 */
async function asked(): Promise<ScriptedChat> {
  const chat = new ScriptedChat();
  await chat.adapter.sendPrompt(PROMPT);
  const options = ['Basic plan', 'Basic tier'].map((label) => ({ label, description: '' }));
  const questions = [{ header: 'Plan', question: 'Which one?', options, multiple: false, custom: false }];
  const question = {
    id: 'que_1',
    sessionId,
    messageId: 'msg_x',
    callId: 'call_1',
    createdAtMs: chat.nowMs,
    questions,
  };
  chat.questions = [question];
  const answer = chat.message('msg_x', { parentMessageId: 'msg_1', state: 'streaming' });
  await chat.emit(chat.state('running'), answer, { type: 'question.requested', question });
  return chat;
}

const QUESTION = { ...CHAT, questionId: 'que_1' };

// The rows are two choices where `multiple` is false, a label that is not offered where `custom`
// is false, and two answers to a single question.
test.each([[[['Basic plan', 'Basic tier']]], [[['Another']]], [[['Basic plan'], ['Basic plan']]]])(
  'the answers %j do not fit the question',
  async (answers) => {
    const { adapter } = await asked();
    await expect(adapter.respondToQuestion({ ...QUESTION, answers })).rejects.toMatchObject({
      code: 'invalid_boundary_data',
    });
  },
);

test('a question outlives the engine, and its answer is then sent once as a prompt', async () => {
  const chat = await asked();
  await chat.restart();
  expect([chat.binding.state, chat.ends]).toEqual(['awaiting_question', []]);
  const respond = (answer: string) => chat.adapter.respondToQuestion({ ...QUESTION, answers: [[answer]] });
  // Three replies race. The two equal ones both succeed, while the different one meets a conflict.
  const outcomes = await Promise.allSettled([
    respond('Basic tier'),
    respond('Basic tier'),
    respond('Basic plan'),
  ]);
  // A repeat after the answer has settled succeeds as well, and must not send a second prompt.
  await respond('Basic tier');
  expect(outcomes).toMatchObject([
    { status: 'fulfilled' },
    { status: 'fulfilled' },
    { reason: { code: 'conflict' } },
  ]);
  // The first prompt is the one that asked() sent, so it is skipped.
  expect(chat.prompts.slice(1)).toMatchObject([
    { text: 'Answers to your questions:\n\nWhich one?\n"Basic tier"' },
  ]);
  expect([await chat.adapter.listQuestions(CHAT), chat.ends]).toEqual([[], []]);
});

// The columns are whether another answer follows the refusal, whether the member stops the prompt,
// and the one end expected after the restart.
test.each([
  ['goes on', true, false, 'failed msg_1'],
  ['does not go on', false, false, 'cancelled msg_1'],
  ['goes on while the member stops it', true, true, 'cancelled msg_1'],
])('a crash after a refusal, when the model %s', async (_, goesOn, isStopped, end) => {
  const chat = await asked();
  chat.questions = [];
  await chat.adapter.rejectQuestion(QUESTION);
  await chat.emit(
    chat.message('msg_x'),
    chat.message('msg_x', { state: 'complete', finishReason: 'tool-calls' }),
  );
  if (isStopped) await chat.adapter.cancelPrompt({ ...CHAT, messageId: 'msg_1' });
  if (goesOn) {
    await chat.emit(chat.message('msg_y', { parentMessageId: 'msg_1', state: 'streaming' }));
    // This is not emitted: it changes only what the engine holds, so the adapter can learn of the
    // interruption only by reading after the restart.
    chat.message('msg_y', { state: 'interrupted' });
  }
  await chat.restart();
  // An interrupted answer counts as a failure, unless the member had stopped the prompt. With no
  // further answer, the refusal itself ends the turn as cancelled.
  expect(chat.ends).toEqual([end]);
});

test('dismissing a question that the engine has lost ends the turn', async () => {
  const chat = await asked();
  await chat.restart();
  await chat.adapter.rejectQuestion(QUESTION);
  expect([chat.binding.state, chat.ends]).toEqual(['idle', ['cancelled msg_1']]);
  // The wait for the question leaves one pause, and the dismissal must close it.
  expect(chat.binding.workTimePauses).toEqual([
    { startedAt: expect.any(String), completedAt: expect.any(String) },
  ]);
});

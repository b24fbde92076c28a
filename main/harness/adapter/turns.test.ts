/*
 * Checks how the adapter turns a stream of engine events into turns that are announced once, with
 * the right outcome and the right prompt. A scripted chat stands in for the engine and the stores:
 * tests send prompts through its adapter, emit engine events, and then compare the events the
 * adapter published and the binding it saved. Many tests disturb the order on purpose, with lost
 * or late events, failing saves, stops and restarts. Others cover streamed text, tool progress and
 * links to subagents.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { HarnessEventSchema } from '../../contracts/harness/events.ts';
import { HarnessEventCoalescer } from './events/coalescer.ts';
import { OpenCodeHarnessError, OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import { uuid } from '../../support/testing/uuid.ts';
import type { TransportStreamEvent } from '../engine-transport.ts';
import { CHAT, PROMPT } from '../testing/memory-state.ts';
import { ScriptedChat } from '../testing/scripted-chat.ts';

const { sessionId } = CHAT;
const ABORT = { code: 'MessageAbortedError', message: 'The response was interrupted.', retryable: false };
/**
 * Names no error code, unlike the quota failure derived from it below, and does not say who caused
 * the abort.
 */
const aborted: TransportStreamEvent = {
  type: 'execution.failed',
  sessionId,
  failureKind: 'cancelled',
  errorCode: null,
};
const overQuota: TransportStreamEvent = { ...aborted, failureKind: 'failed', errorCode: 'quota_exceeded' };

/** Sends a prompt and lets the engine begin its answer. */
async function begin(chat: ScriptedChat, prompt: string): Promise<void> {
  await chat.adapter.sendPrompt({ ...PROMPT, messageId: prompt });
  const answer = { parentMessageId: prompt, state: 'streaming' } as const;
  // The answer points to its prompt through parentMessageId and stays in streaming, so the turn is
  // left open for the test to end.
  await chat.emit(chat.state('running'), chat.message(prompt), chat.message(`${prompt}_answer`, answer));
}

async function complete(chat: ScriptedChat, prompt: string): Promise<void> {
  await begin(chat, prompt);
  await chat.emit(chat.message(`${prompt}_answer`, { state: 'complete' }), chat.state('idle'));
}

test('a turn is announced once, however often the engine says idle', async () => {
  const chat = new ScriptedChat();
  await complete(chat, 'msg_a');
  // The helper has already sent one idle, so this is the second for the same turn.
  await chat.emit(chat.state('idle'));
  expect(chat.ends).toEqual(['completed msg_a']);
  expect(chat.binding).toMatchObject({ state: 'idle', hasMessages: true });
});

test('an answer whose last event was lost is read back before the turn is judged', async () => {
  const chat = new ScriptedChat();
  await begin(chat, 'msg_a');
  // The completed message is built but not emitted. The adapter hears only idle, and would judge a
  // streaming answer if it did not read the message again.
  chat.message('msg_a_answer', { state: 'complete' });
  await chat.emit(chat.state('idle'));
  expect(chat.ends).toEqual(['completed msg_a']);
});

test('a failure is announced once with its own text, and the chat stays failed', async () => {
  const chat = new ScriptedChat();
  await begin(chat, 'msg_a');
  await chat.emit(overQuota, chat.state('idle'));
  // An array passed to toMatchObject must also match in length, so a second announcement would
  // fail here, as would a missing one.
  expect(chat.of('execution.finished')).toMatchObject([
    { error: { message: expect.stringContaining('weekly usage') } },
  ]);
  // The idle that follows the failure must not replace the failed state.
  expect(chat.binding.state).toBe('failed');
});

test.each([
  ['the member stopped', true, 'cancelled msg_a', { state: 'cancelled', error: null }],
  ['nobody stopped', false, 'failed msg_a', { state: 'interrupted', error: ABORT }],
])('an aborted run that %s', async (_, stops, end, shown) => {
  const chat = new ScriptedChat();
  await begin(chat, 'msg_a');
  // This call is the only difference between the two rows; the engine events that follow are
  // identical. The outcome therefore has to come from the stop that the adapter remembers.
  if (stops) await chat.adapter.cancelPrompt({ ...CHAT, messageId: 'msg_a' });
  await chat.emit(
    chat.message('msg_a_answer', { state: 'interrupted', error: ABORT }),
    aborted,
    chat.state('idle'),
  );
  expect(chat.ends).toEqual([end]);
  expect(chat.of('message.upserted').at(-1)?.message).toMatchObject(shown);
});

test('a stop that comes after the end changes neither that turn nor the next', async () => {
  const chat = new ScriptedChat();
  await complete(chat, 'msg_a');
  // The stop names the answer of a turn that is already over, not a prompt that still runs.
  await chat.adapter.cancelPrompt({ ...CHAT, messageId: 'msg_a_answer' });
  await chat.emit(chat.state('idle'));
  await complete(chat, 'msg_b');
  expect(chat.ends).toEqual(['completed msg_a', 'completed msg_b']);
  // No mark of the late stop may stay behind in the binding, where it could be taken for a stop of
  // a later turn.
  expect(chat.binding.cancelledMessageId).toBeUndefined();
});

test('a stop before the first answer names the new prompt, though busy was reported ahead of it', async () => {
  const chat = new ScriptedChat();
  await complete(chat, 'msg_a');
  // Running arrives while msg_a is still the last known prompt. The adapter has to move on to
  // msg_b when its message follows, or the stop would be counted against the finished turn.
  await chat.emit(chat.state('running'), chat.message('msg_b'));
  await chat.adapter.cancelPrompt({ ...CHAT, messageId: 'msg_b' });
  // Built only after the stop, so at the time of the stop msg_b had no answer that could identify
  // the turn.
  const answer = chat.message('msg_b_answer', {
    parentMessageId: 'msg_b',
    state: 'interrupted',
    error: ABORT,
  });
  await chat.emit(answer, aborted, chat.state('idle'));
  expect(chat.ends).toEqual(['completed msg_a', 'cancelled msg_b']);
});

// The last column says whether subagents must end as well. Only a stop that sets keepsSubagents
// leaves them running.
test.each([
  ['a stop', (chat: ScriptedChat) => chat.adapter.cancelPrompt({ ...CHAT, messageId: 'msg_a' }), true],
  [
    'a stop of a run that will be continued',
    (chat: ScriptedChat) => chat.adapter.cancelPrompt({ ...CHAT, messageId: 'msg_a', keepsSubagents: true }),
    false,
  ],
  [
    'going back to an earlier message',
    (chat: ScriptedChat) => {
      // The transport's own method is replaced so that the session comes back already reverted to
      // msg_a, which is what the adapter then has to work with.
      chat.transport.revertSession = async () => chat.session({ revertedMessageId: 'msg_a' });
      return chat.adapter.revertSession({ ...CHAT, messageId: 'msg_a', partId: null });
    },
    true,
  ],
])('after %s the subagents have ended: %3$s', async (_, act, ends) => {
  const chat = new ScriptedChat();
  await begin(chat, 'msg_a');
  // ses_sub belongs to this chat and ses_other to another one. Both have a message, so ses_other
  // can be spared only because of its parent.
  for (const [id, parentSessionId] of Object.entries({ ses_sub: sessionId, ses_other: 'ses_elsewhere' })) {
    chat.bind(id, { parentSessionId, isSubagent: true });
    await chat.emit(chat.message(`msg_${id}`, { sessionId: id }));
  }
  const interrupt = vi.spyOn(chat.transport, 'interrupt');
  await act(chat);
  // The chat's own interrupt is filtered out, which leaves the calls made for subagents.
  const stopped = interrupt.mock.calls.map(([call]) => call.sessionId).filter((id) => id !== sessionId);
  expect(stopped).toEqual(ends ? ['ses_sub'] : []);

  // The same abort now arrives from the subagent. It reads as cancelled if the subagent was ended
  // along with its parent, and as interrupted if nobody stopped it.
  const answer = { sessionId: 'ses_sub', parentMessageId: 'msg_ses_sub', state: 'interrupted' } as const;
  await chat.emit(chat.message('msg_sub_answer', { ...answer, error: ABORT }));
  expect(chat.of('message.upserted').at(-1)?.message.state).toBe(ends ? 'cancelled' : 'interrupted');
});

test('a stop that does not reach the engine is taken back', async () => {
  const chat = new ScriptedChat();
  await begin(chat, 'msg_a');
  // The interrupt fails after the adapter has been asked to stop, so whatever it noted about the
  // stop has to be undone.
  vi.spyOn(chat.transport, 'interrupt').mockRejectedValue(new OpenCodeTransportError('unavailable'));
  await expect(chat.adapter.cancelPrompt({ ...CHAT, messageId: 'msg_a' })).rejects.toMatchObject({
    code: 'cancel_failed',
  });
  // The run goes on and completes normally. A stop that was still remembered would show up here as
  // a cancelled turn.
  await chat.emit(chat.message('msg_a_answer', { state: 'complete' }), chat.state('idle'));
  expect(chat.ends).toEqual(['completed msg_a']);
  expect(chat.binding.cancelledMessageId).toBeUndefined();
});

test('a turn that fails before the send has returned does not stay running', async () => {
  const chat = new ScriptedChat();
  // The whole turn, failure included, plays out inside the snapshot save, while sendPrompt is
  // still waiting. If the send then wrote running as its last step, it would cover the failure.
  vi.spyOn(chat.options.promptSnapshots, 'save').mockImplementation(() =>
    chat.emit(chat.state('running'), chat.message('msg_1'), overQuota, chat.state('idle')),
  );
  await chat.adapter.sendPrompt(PROMPT);
  expect(chat.binding.state).toBe('failed');
});

test('the end of a turn is told on a full disk, and saved once there is room', async () => {
  // Only the timeout functions are faked, so promises and the clock work as usual while the test
  // decides when a delayed save runs.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Registered at once, so that real timers come back even if a later expectation fails.
  onTestFinished(() => void vi.useRealTimers());
  const chat = new ScriptedChat();
  await begin(chat, 'msg_a');
  const save = vi.spyOn(chat.options.bindings, 'save').mockRejectedValue(new Error('The disk is full.'));
  await chat.emit(overQuota, chat.state('idle'));
  expect(chat.ends).toEqual(['failed msg_a']);
  // The failed state is published although no save has succeeded so far; listeners do not wait for
  // the disk.
  expect(chat.of('session.upserted').at(-1)?.session.state).toBe('failed');
  save.mockRestore();
  // With saving restored, five seconds of fake time let the delayed save run, and the binding
  // catches up with what was already announced.
  await vi.advanceTimersByTimeAsync(5_000);
  expect(chat.binding.state).toBe('failed');
});

test('an end that is saved late does not end the next turn, which began while the disk was slow', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const chat = new ScriptedChat();
  const { bindings, promptSnapshots } = chat.options;
  await begin(chat, 'msg_a');
  const save = vi.spyOn(bindings, 'save').mockRejectedValue(new Error('The disk is full.'));
  await chat.emit(overQuota, chat.state('idle'));
  save.mockRestore();
  // Emptied in place, so that the states collected at the end come only from the time after the
  // first turn had failed.
  chat.events.length = 0;

  // Resolved when the second prompt reaches its snapshot save, which shows that the new turn is
  // under way.
  const hasBegun = Promise.withResolvers<void>();
  vi.spyOn(promptSnapshots, 'save').mockImplementation(async () => hasBegun.resolve());
  let next: Promise<void> | undefined;
  // Catches the next read of the binding and stretches it. The old binding is taken first, then
  // the second turn is started, and the old value is returned only once that turn has begun. The
  // reader thus holds data that is already out of date.
  vi.spyOn(bindings, 'get').mockImplementationOnce(async () => {
    const { binding } = chat;
    next = begin(chat, 'msg_b');
    await hasBegun.promise;
    return binding;
  });
  await vi.advanceTimersByTimeAsync(5_000);
  await next;
  const states = chat.of('session.upserted').map(({ session }) => session.state);
  // A single failed among these states would mean that the late save of msg_a had been applied to
  // msg_b. The set ignores how often running was published.
  expect(new Set(states)).toEqual(new Set(['running']));
});

test('going back to a message brings back all that it said, and nothing of how it was sent', async () => {
  const chat = new ScriptedChat();
  const content = {
    modelVariant: 'high',
    skillSelections: [{ libraryBranchId: uuid(1), revision: 2, contentHash: 'a'.repeat(64) }],
    note: { label: 'Another chat', text: 'It asks for the price.' },
  };
  // The delivery mode and the quota recovery id are sent along but are missing from the expected
  // result, because they describe the sending and not the content.
  const sent = { ...PROMPT, ...content, delivery: 'queue', quotaRecoveryMessageId: 'msg_paused' };
  const { id: messageId } = await chat.adapter.sendPrompt(sent);
  // The id comes from the message that the send returned, so the copy must be stored under that
  // id.
  expect(await chat.adapter.restorePrompt({ ...CHAT, messageId })).toEqual({
    ...PROMPT,
    ...content,
    messageId,
  });
});

test('a prompt that the engine has stands, even when its copy cannot be saved', async () => {
  const chat = new ScriptedChat();
  vi.spyOn(chat.options.promptSnapshots, 'save').mockRejectedValue(new Error('Too large.'));
  await expect(chat.adapter.sendPrompt(PROMPT)).resolves.toMatchObject({ role: 'user' });
  // The save error is reported under the name sendPrompt but does not reject the send: the engine
  // already has the prompt, and a caller told of a failure might send it twice.
  expect([chat.binding.state, chat.failures]).toEqual(['running', ['sendPrompt']]);
});

test.each([
  ['an unknown attachment', { attachmentHandleIds: ['attachment_0123456789'] }],
  ['a file reference without a workspace', { workspaceReferenceIds: ['reference_0123456789'] }],
  ['an internal agent', { selectedAgent: 'ostrel-project-memory' }],
  ['an unknown chat', { sessionId: 'ses_other' }],
])('a prompt with %s is not sent', async (_, fields) => {
  const chat = new ScriptedChat();
  await expect(chat.adapter.sendPrompt({ ...PROMPT, ...fields })).rejects.toMatchObject({
    code: 'prompt_not_admitted',
  });
  // The error code alone would not show this: nothing may have reached the engine before the
  // refusal.
  expect(chat.prompts).toEqual([]);
});

test('"runtime_rotated", which makes the relay send again, is never said of a dispatched prompt', async () => {
  const chat = new ScriptedChat();
  const rotated = new OpenCodeHarnessError('runtime_rotated');
  // Both mocks reject once. The first send fails at authorization and never uses up the
  // transport's rejection; the second is authorized and fails during dispatch. The same error thus
  // gets two codes, depending on whether the prompt may already be with the engine.
  vi.spyOn(chat.options.promptPolicy, 'authorize').mockRejectedValueOnce(rotated);
  vi.spyOn(chat.transport, 'sendPrompt').mockRejectedValueOnce(rotated);
  await expect(chat.adapter.sendPrompt(PROMPT)).rejects.toMatchObject({ code: 'runtime_rotated' });
  await expect(chat.adapter.sendPrompt(PROMPT)).rejects.toMatchObject({ code: 'harness_unavailable' });
});

test('a compaction ends as completed and names no prompt, also after a failed turn', async () => {
  const chat = new ScriptedChat();
  await begin(chat, 'msg_a');
  await chat.emit(overQuota, chat.state('idle'));
  await chat.adapter.compactSession(CHAT);
  // The summary has msg_a as its parent, yet the end must not be credited to that prompt, which
  // has already failed. The dash in the expected end stands where a prompt id would be.
  await chat.emit(
    chat.state('running'),
    chat.message('msg_s', { parentMessageId: 'msg_a', summary: true }),
    chat.state('idle'),
  );
  expect([chat.ends, chat.binding.state]).toEqual([['failed msg_a', 'completed -'], 'idle']);
});

// In the third row the answer is complete, but its finish reason is tool-calls: another step
// should have followed, so the turn counts as failed.
test.each([
  ['finished', { state: 'complete' }, 'completed msg_a', 'idle'],
  ['broke off', { state: 'interrupted', error: ABORT }, 'failed msg_a', 'failed'],
  ['died between two steps', { state: 'complete', finishReason: 'tool-calls' }, 'failed msg_a', 'failed'],
] as const)(
  'a turn that %s while nobody listened is announced once by the next connection',
  async (_, answer, end, state) => {
    const chat = new ScriptedChat();
    await begin(chat, 'msg_a');
    // Built without being emitted, so the adapter can learn of the outcome only after the restart.
    chat.message('msg_a_answer', answer);
    await chat.restart();
    expect(chat.events.slice(-3).map(({ kind }) => kind)).toEqual([
      'session.upserted',
      'execution.finished',
      'session.invalidated',
    ]);
    // Reading the messages and connecting once more are two further chances to judge the same
    // turn. The list of ends must still hold a single entry.
    await chat.adapter.listMessages({ ...CHAT, limit: 10, beforeMessageId: null });
    await chat.emit({ type: 'stream.connected', reconnected: true });
    expect([chat.ends, chat.binding.state]).toEqual([[end], state]);
  },
);

test('a long delta arrives whole, in order and before the next event of its chat', async () => {
  const chat = new ScriptedChat();
  // The numbers 0 to 19999 with spaces between them make 108,889 characters. As the numbers
  // differ, a lost, repeated or swapped piece would change the joined text.
  const text = Array.from({ length: 20_000 }, (_, index) => index).join(' ');
  const delta = {
    type: 'message.delta',
    sessionId,
    messageId: 'msg_a',
    partId: 'prt_a',
    channel: 'text',
  } as const;
  const tokens = Array.from({ length: 1000 }, () => ({ ...delta, delta: 'x' }));
  await chat.emit({ ...delta, delta: text }, ...tokens, chat.state('running'));
  const chunks = chat.of('message.delta');
  expect(chunks.map(({ delta: chunk }) => chunk).join('')).toBe(text + 'x'.repeat(1000));
  // Sequence numbers must run 0, 1, 2 and so on without a gap, across the pieces of the long delta
  // and the single letters alike.
  expect(chunks.map(({ sequence }) => sequence)).toEqual([...chunks.keys()]);
  // What remains after the text is one event, so the state change has not overtaken any piece of
  // it.
  expect(chat.events.slice(chunks.length).map(({ kind }) => kind)).toEqual(['session.upserted']);
});

test('the first words of a part go out at once, and those that follow are joined', () => {
  const coalescer = new HarnessEventCoalescer();
  const address = { schemaVersion: 1, sessionId, messageId: 'msg_a', partId: 'prt_a', channel: 'text' };
  const push = (delta: string) =>
    coalescer.push(HarnessEventSchema.parse({ kind: 'message.delta', ...address, sequence: 0, delta }));
  // The pushes carry sequence 0, but the output is numbered 0 and 1, so the coalescer counts what
  // it hands out. The second and third push return nothing, and the flush joins 'two ' and
  // 'three'.
  expect([push('One '), push('two '), push('three'), coalescer.flush()]).toMatchObject([
    [{ sequence: 0, delta: 'One ' }],
    [],
    [],
    [{ sequence: 1, delta: 'two three' }],
  ]);
});

test('a chat whose lane overflows is invalidated at once and again when it has drained', async () => {
  const chat = new ScriptedChat();
  const slow = Promise.withResolvers<null>();
  // The first read of the binding hangs, which blocks the lane while the 300 events below pile up
  // behind it.
  vi.spyOn(chat.options.bindings, 'get').mockReturnValueOnce(slow.promise);
  await chat.emit(...Array.from({ length: 300 }, () => chat.state('running')));
  expect(chat.events.map(({ kind }) => kind)).toEqual(['session.invalidated']);
  slow.resolve(null);
  await chat.emit();
  // Of the 257 events, the first and the last are invalidations, which leaves 255 between them.
  // Fewer events came out than went in, so listeners need the closing invalidation to read the
  // chat again.
  expect([chat.events.length, chat.events.at(-1)?.kind]).toEqual([257, 'session.invalidated']);
});

test('repeated tool progress is merged, and a completed call is tied to its prompt once that is known', async () => {
  const chat = new ScriptedChat();
  // Built but not emitted, so the link from msg_x to its prompt is not known from the stream when
  // the tool calls arrive.
  chat.message('msg_x', { parentMessageId: 'msg_a' });
  const call = (status: 'completed' | 'running', inputSummary: string): TransportStreamEvent => ({
    type: 'message.part.upserted',
    sessionId,
    messageId: 'msg_x',
    part: { type: 'tool', id: 'prt_t', callId: 'call_1', toolName: 'bash', state: { status, inputSummary } },
  });
  await chat.emit(call('running', 'one'), call('running', 'two'), call('running', 'three'));
  await chat.emit(call('running', 'four'), call('completed', 'x'.repeat(600)));
  const activity = chat.of('tool.activity');
  // The first progress goes out at once; 'two' is replaced by 'three' while it waits.
  expect(activity.slice(0, 2).map(({ summary }) => summary)).toEqual(['one', 'three']);
  // 'four' does not appear, because the completion took its place. The completion is told twice,
  // at first without a prompt and then again with msg_a.
  expect(activity.slice(2).map(({ state, promptMessageId }) => [state, promptMessageId])).toEqual([
    ['completed', undefined],
    ['completed', 'msg_a'],
  ]);
});

test("a subagent's part links to its chat as soon as the plugin names it, and never to another's", async () => {
  const chat = new ScriptedChat();
  chat.bind('ses_child', { parentSessionId: sessionId, isSubagent: true });
  chat.bind('ses_other');
  const call = { sessionId, messageId: 'msg_x', callId: 'call_1' };
  const work = { agentName: 'general', description: 'Count', background: false, state: 'running' } as const;
  // The part claims ses_other, a chat that exists but has no parent link to this one. That claim
  // must be published as null.
  const part = {
    type: 'subagent',
    id: 'prt_s',
    callId: call.callId,
    childSessionId: 'ses_other',
    ...work,
  } as const;
  await chat.emit({ type: 'message.part.upserted', sessionId, messageId: call.messageId, part });
  // The first name is refused without an event, the second creates the link, and the third repeats
  // it and must publish nothing new.
  for (const childSessionId of ['ses_other', 'ses_child', 'ses_child']) {
    await chat.adapter.observeSubagentChat({ ...call, childSessionId }, new AbortController().signal);
  }
  // The length counts too: one event from the part and two from the accepted link, where the
  // child's session comes before the part that refers to it.
  expect(chat.events).toMatchObject([
    { part: { childSessionId: null } },
    { session: { id: 'ses_child' } },
    { part: { childSessionId: 'ses_child' } },
  ]);
});

test('search progress never goes back, and never revives a finished search', async () => {
  const chat = new ScriptedChat();
  const call = { sessionId, messageId: 'msg_x', callId: 'call_1' };
  const grep = (status: 'completed' | 'running') =>
    chat.emit({
      type: 'message.part.upserted',
      ...call,
      part: {
        type: 'tool',
        id: 'prt_g',
        callId: call.callId,
        toolName: 'grep',
        state: { status, inputSummary: null },
      },
    });
  const counts = { filesRead: 0, filesSearched: 0, bytesRead: 0, matches: 0, totalFiles: null, timeoutMs: 1 };
  // The sequence number is also used as the entry count, so the numbers shown at the end tell
  // which reports got through.
  const report = (sequence: number) => {
    const progress = {
      version: 1,
      stage: 'reading',
      entries: sequence,
      outcome: 'running',
      reason: null,
      ...counts,
    };
    const observation = { action: 'local_search.progress', ...call, sequence, progress };
    return chat.adapter.observeLocalSearchProgress(observation, new AbortController().signal);
  };
  // This report comes before the tool part exists and must be kept until the part arrives.
  await report(1);
  await grep('running');
  await report(3);
  await report(2);
  await grep('completed');
  await report(4);
  const shown = chat
    .of('message.part.upserted')
    .map(({ part }) => part.kind === 'tool' && part.searchProgress?.entries);
  // The running part shows the waiting report 1, then report 3 is shown. Report 2 is older and is
  // dropped, the completed part carries no progress, and report 4 comes too late to publish
  // anything.
  expect(shown).toEqual([1, 3, undefined]);
});

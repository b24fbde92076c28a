/*
 * Drives whole turns through a scripted plan, in which a run lasts until the test ends it, and
 * then looks at the outline, the events and the stored record. In the outline a line with ">" is a
 * member's message, and other lines give a reply's state and content. Some tests let the event
 * loop turn once before they look, because a turn saves and announces after the call that ended or
 * stopped it. The cases cover the queue, stops, failures, steering, restarts and subagents.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { toQuestion } from '../../harness/adapter/interactions.ts';
import { PlanCliUnavailableError } from '../errors.ts';
import { EMPTY_USAGE } from '../runners/runner.ts';
import { PLAN_STALL_TIMEOUT_MS } from '../runners/stall-watch.ts';
import { CHAT, ScriptedPlan } from './testing/scripted-plan.ts';

/**
 * Left running on purpose in most places, so that the end of a turn has an open tool to close.
 */
const BASH = { callId: 'call', tool: 'bash', status: 'running', input: { command: 'ls' } } as const;
/**
 * Has no options, but can be answered because custom allows free text.
 */
const QUESTION = { header: 'Size', question: 'Which?', options: [], multiple: false, custom: true };
/**
 * The transport reads only the sessionId, so any messageId will do.
 */
const stop = (plan: ScriptedPlan) => plan.transport.interrupt({ sessionId: CHAT, messageId: 'any' });
const lastReply = async (plan: ScriptedPlan) => (await plan.messages()).at(-1)!;

test('queued prompts run one at a time, each in the conversation that the one before left', async () => {
  const plan = new ScriptedPlan();
  // The last prompt is sent twice. Three runs and six messages at the end show that the repeat
  // adds no turn.
  const sent = ['one', 'two', 'three', 'three'].map((text) => plan.send(text));
  for (const count of [1, 2, 3]) {
    // Settles when the prompt's run begins, not when it ends, so the count proves that the later
    // prompts are still waiting.
    await sent[count - 1];
    expect(plan.runs).toHaveLength(count);
    plan.answer(String(count));
    // The total becomes the next run's cost baseline, which gives null, 1 and 2 below.
    await plan.run.end({ costTotal: count });
  }
  await Promise.all(sent);
  expect(plan.runs.map((run) => [run.text, run.model, run.resumeSessionId, run.costBaseline])).toEqual([
    ['one', 'upstream', null, null],
    ['two', 'upstream', 'vendor', 1],
    ['three', 'upstream', 'vendor', 2],
  ]);
  const times = (await plan.messages()).map(({ createdAtMs }) => createdAtMs);
  // The Set drops equal times, so the comparison fails on a tie as well as on a wrong order.
  expect(times).toEqual([...new Set(times)].sort((left, right) => left - right));
  expect([times.length, plan.held]).toEqual([6, 0]);
});

// The last column is what remains of the chat. A deletion leaves nothing, while the other two keep
// the first turn as cancelled.
test.for([
  ['deleted', (plan: ScriptedPlan) => plan.transport.deleteChat(CHAT), []],
  ['rewound', (plan: ScriptedPlan) => plan.transport.revert(CHAT, 'one'), ['> one', 'cancelled:']],
  ['left by its member', (plan: ScriptedPlan) => plan.transport.dispose(), ['> one', 'cancelled:']],
] as const)('a prompt that waits while its chat is %s is refused', async ([, change, left]) => {
  const plan = new ScriptedPlan();
  await plan.send('one');
  // The rejection is caught at once and becomes a value, since it happens before anything awaits
  // it.
  const waiting = plan.send('two').catch((error: unknown) => error);
  // Gives the second prompt time to get in line behind the first.
  await setImmediate();
  await change(plan);
  expect(await waiting).toMatchObject({ code: 'conflict' });
  expect([plan.runs.length, await plan.outline()]).toEqual([1, left]);
});

test('a stop keeps what was streamed, closes the tools and the question, and drops what comes late', async () => {
  const plan = new ScriptedPlan();
  const { sink, signal } = await plan.send('one');
  sink.textDelta('b', 'Half ');
  sink.textDelta('b', 'done');
  sink.tool(BASH);
  // Not awaited here, because it stays open until the stop settles it.
  const answer = sink.question({ callId: 'ask', questions: [QUESTION] }, signal);
  const [{ id: questionId } = { id: '' }] = await plan.transport.listQuestions({ sessionId: CHAT });
  // The question's id is right but the chat is not, so the question must stay open.
  expect(await plan.transport.replyToQuestion({ sessionId: 'ses_other', questionId, answers: [] })).toBe(
    false,
  );
  await stop(plan);
  expect(await answer).toBeNull();
  // Lets the turn end, so that the text on the next line comes from an agent whose runner has
  // returned.
  await setImmediate();
  sink.text('late', 'More');
  await setImmediate();
  expect(await plan.outline()).toEqual(['> one', 'cancelled: Half done [tool]']);
  expect((await lastReply(plan)).parts[1]).toMatchObject({ state: { status: 'failed', error: 'Stopped.' } });
  // The order matters: the question closes first, then the final reply goes out, and the idle
  // state comes last.
  expect(plan.events.slice(-3)).toMatchObject([{ resolution: 'rejected' }, {}, { state: 'idle' }]);
  expect(plan.usage).toMatchObject([{ status: 'cancelled', failureCode: null, appSessionId: CHAT }]);
});

// Each row is a question that could not be answered or shown as it stands: without any choice,
// without readable words, or with 21 questions of 21 options.
test.for([
  ['no options', [{ ...QUESTION, custom: false }]],
  ['blank texts', [{ ...QUESTION, header: ' ', question: '', options: [{ label: ' ', description: '' }] }]],
  ['too much', Array(21).fill({ ...QUESTION, options: Array(21).fill({ label: 'A', description: '' }) })],
] as const)('a question with %s gets a card that can be answered', async ([, questions]) => {
  const plan = new ScriptedPlan();
  const { sink, signal } = await plan.send('one');
  const answer = sink.question({ callId: 'odd/id==', questions }, signal);
  const [asked] = await plan.transport.listQuestions({ sessionId: CHAT });
  // Checked after the conversion for the member's card, where at least one letter, digit or
  // underscore must be left to read.
  expect(toQuestion(CHAT, asked!).questions[0]).toMatchObject({ question: expect.stringMatching(/\w/) });
  await plan.transport.replyToQuestion({ sessionId: CHAT, questionId: asked!.id, answers: [['A']] });
  // The agent gets the answer just as it was given, whatever was done to the card.
  expect(await answer).toEqual([['A']]);
});

// Each row makes a turn fail in its own way. The optional last value is the event's error code,
// for the one case that differs from execution_failed.
test.for<[string, (plan: ScriptedPlan) => Promise<void>, object, string?]>([
  [
    'stalls',
    (plan) => plan.scheduler.expire(PLAN_STALL_TIMEOUT_MS),
    { code: 'stalled', message: 'ChatGPT stopped responding, so this reply was ended. Try again.' },
  ],
  [
    'cannot be saved',
    (plan) => ((plan.isDiskFull = true), plan.run.end()),
    { code: 'store_failed', message: expect.stringContaining("This reply couldn't be saved") },
  ],
  [
    'reaches the limit',
    ({ run }) => {
      // The reset lies 3,600,000 ms after the epoch, which is the 01:00 that the reply's error
      // must show. The scripted clock has to be earlier, or the time would be left out.
      run.sink.limit({
        state: 'reached',
        window: 'weekly',
        usedPercent: 100,
        resetsAtMs: 3_600_000,
        level: 100,
      });
      return run.end({ status: 'failed', failureCode: 'usage_limit' });
    },
    {
      code: 'usage_limit',
      retryable: true,
      planLimit: { plan: 'chatgpt', resetsAt: '1970-01-01T01:00:00.000Z' },
    },
    'model_rate_limited',
  ],
])('a reply that %s fails with its sentence', async ([, happen, error, errorCode = 'execution_failed']) => {
  const plan = new ScriptedPlan('codex');
  await plan.send('one');
  await happen(plan);
  await setImmediate();
  expect(plan.events.slice(-2)).toMatchObject([
    { message: { state: 'failed', error } },
    { type: 'execution.failed', errorCode },
  ]);
  // A failed turn must free the chat just as a complete one does.
  expect([await plan.transport.sessionState(CHAT), plan.held]).toEqual(['idle', 0]);
});

// The last column says whether the member has to act. Those failures are not retryable, since
// trying again would not help.
test.for([
  [new PlanCliUnavailableError('Signed out'), 'not_signed_in', true],
  [new PlanCliUnavailableError('Plan tool is not ready'), 'tool_missing', true],
  [Object.assign(new Error('No tools'), { code: 'tools_unavailable' }), 'tools_unavailable', false],
  [Object.assign(new Error('No file'), { code: 'ENOENT' }), 'tool_error', false],
] as const)('a preparation that fails with "%s" gives %s', async ([failure, code, needsMember]) => {
  const plan = new ScriptedPlan('codex', { prepareTurn: () => Promise.reject(failure) });
  await plan.send('one');
  expect((await lastReply(plan)).error).toMatchObject({ code, retryable: !needsMember });
  const asked = { providerId: 'chatgpt-plan', sessionId: CHAT, recheck: true };
  // A sign-in or tool problem asks the member to reconnect. An unexpected error is reported
  // itself, because the reply hides its cause, and a failure with a known code is reported
  // nowhere.
  expect(plan.notices).toEqual(needsMember ? [asked] : code === 'tool_error' ? [failure] : []);
});

test('a conversation that the agent has lost starts anew with the transcript, once', async () => {
  const plan = new ScriptedPlan();
  await plan.send('one', { note: { label: 'Context', text: 'Added by the app' } });
  plan.answer('First');
  await plan.run.end();
  await plan.send('two');
  // Ends the resumed run. The turn goes on with a second run, which plan.run now names.
  await plan.run.end({ status: 'failed', failureCode: 'session_missing' });
  expect(plan.run.resumeSessionId).toBeNull();
  // The note that was sent with the first prompt is missing from the transcript, which leaves out
  // synthetic text.
  expect(plan.run.text).toMatch(
    /<earlier_conversation>\nMember: one\n\nYou: First\n<\/earlier_conversation>\n\ntwo$/,
  );
  // This run resumed nothing, so the failure stands. The three runs are one for the first prompt
  // and two for the second.
  await plan.run.end({ status: 'failed', failureCode: 'session_missing' });
  expect([plan.runs.length, (await lastReply(plan)).error?.code]).toEqual([3, 'session_missing']);
});

test.for(['after', 'before'])(
  'steering begins a new reply, also %s the runner has answered',
  async (when) => {
    const plan = new ScriptedPlan();
    const { sink } = await plan.send('one');
    sink.tool(BASH);
    // Streamed before the agent names the steered message, yet it belongs to the second answer and
    // has to move there.
    sink.textDelta('block-0', 'Sec');
    // Reports the message as steered while the steer call is still open, which is the early case.
    if (when === 'before') plan.runner.steer = async (_, __, messageId) => (sink.steered(messageId), true);
    await plan.send('two', { delivery: 'steer' });
    // In the early case this is the second report of the same message and must not open a third
    // reply.
    sink.steered('two');
    // The call began in the first reply, so its completion belongs there and not in the reply that
    // is now open.
    sink.tool({ ...BASH, status: 'completed' });
    plan.answer('Second');
    await plan.run.end();
    expect(await plan.outline()).toEqual(['> one', 'complete: [tool]', '> two', 'complete: Second']);
    expect([plan.runs.length, (await lastReply(plan)).parentMessageId]).toEqual([1, 'two']);
  },
);

test('a steered prompt that the agent refuses, or never answers, gets a turn of its own', async () => {
  const plan = new ScriptedPlan();
  await plan.send('one');
  // The agent takes this one but never reports it as steered, so no reply opens for it during the
  // turn.
  await plan.send('lost', { delivery: 'steer' });
  plan.runner.steer = async () => false;
  const refused = plan.send('two', { delivery: 'steer' });
  await plan.run.end();
  // The refused prompt resolves only now, with a run of its own.
  await (await refused).end();
  await plan.send('two', { delivery: 'resume' });
  await (await plan.send('lost', { delivery: 'resume' })).end();
  // Each prompt appears once. The lost one has moved behind the others, to where it was answered.
  expect(await plan.outline()).toEqual(['> one', 'complete:', '> two', 'complete:', '> lost', 'complete:']);
});

test('a file that is sent to a working agent waits for the next turn, which may read it', async () => {
  const plan = new ScriptedPlan();
  await plan.send('one');
  const file = { uri: 'file:///a.csv', mimeType: 'text/csv', displayName: 'a.csv', byteSize: 1 };
  const waiting = plan.send('two', { delivery: 'steer', files: [file] });
  await setImmediate();
  // The second prompt is not in the chat yet, so the running turn did not take it.
  expect(await plan.outline()).toEqual(['> one', 'streaming:']);
  await plan.run.end();
  expect((await waiting).text).toContain('a.csv: /a.csv');
});

test('a reply that a restart left behind reads as cancelled, and a running one does not', async () => {
  let now = 1_000;
  const plan = new ScriptedPlan('codex', { now: () => now });
  await plan.send('one');
  now = 5_000;
  // The last activity, at 5,000, is the time at which the cancelled reply must end.
  plan.answer('Half');
  await setImmediate();
  expect(await plan.outline()).toEqual(['> one', 'streaming: Half']);
  // Far beyond the last activity, so a reply that took the time of the restart would be noticed.
  now = 9_000_000;
  plan.restart();
  expect(await plan.outline()).toEqual(['> one', 'cancelled: Half']);
  // The time until the restart is none that the agent has worked.
  expect(plan.records.get(CHAT)?.messages[1]).toMatchObject({ state: 'cancelled', completedAtMs: 5_000 });
});

test('text that was streamed before a tool call is not repeated when it becomes final', async () => {
  const plan = new ScriptedPlan();
  const { sink } = await plan.send('one');
  sink.textDelta('block-0', 'Before');
  sink.tool(BASH);
  sink.textDelta('block-2', 'After');
  // The final texts use other block ids than the streamed pieces, so they have to find their
  // blocks on the right side of the tool call.
  sink.text('message-0', 'Before.');
  sink.text('message-2', 'After.');
  await plan.run.end();
  expect(await plan.outline()).toEqual(['> one', 'complete: Before. [tool] After.']);
});

test("a tool's result joins its call by id, or else by name; the context meter reads the last request", async () => {
  const plan = new ScriptedPlan();
  const run = await plan.send('one');
  // Both results arrive before any call that they could belong to, so they have to be kept.
  for (const callId of ['other', 'b'])
    plan.toolResults.notify({ callId, tool: 'list', title: callId, metadata: {} });
  // Call b takes the result with its own id. Call a has none, so it takes the one that is left for
  // the same tool name, titled other.
  for (const callId of ['b', 'a']) run.sink.tool({ callId, tool: 'list', status: 'completed', input: {} });
  const usage = { ...EMPTY_USAGE, inputTokens: 900, outputTokens: 30 };
  // The last request gives the input of 500, and the whole turn gives the output of 30. The usage
  // record keeps the full 900 and replaces the odd model name with unknown.
  await run.end({ usage, context: { ...usage, inputTokens: 500, outputTokens: 1 }, model: 'not a model' });
  expect(plan.records.get(CHAT)?.messages[1]).toMatchObject({
    parts: [
      { raw: { callID: 'b', state: { title: 'b' } } },
      { raw: { callID: 'a', state: { title: 'other' } } },
    ],
    tokens: { input: 500, output: 30 },
  });
  // The zero shows that the turn has removed its listener for tool results.
  expect([plan.usage, plan.toolResults.size]).toMatchObject([[{ inputTokens: 900, model: 'unknown' }], 0]);
});

test("a subagent's early work reaches its chat, which ends with the turn", async () => {
  const plan = new ScriptedPlan();
  const { sink } = await plan.send('one');
  sink.tool({ callId: 'task', tool: 'task', status: 'running', input: {} });
  const subagent = sink.subagent('task', { description: 'Look', prompt: 'Look around', agent: 'explore' });
  // Reported right after the subagent is made, before its chat can exist, so these pieces must be
  // kept until it does.
  subagent.reasoning('r', 'Hm', false);
  subagent.text('b', 'Found it');
  subagent.tool(BASH);
  await setImmediate();
  // The chat shows its prompt and an open reply by now, but the text is not in the outline before
  // the end.
  expect(await plan.outline('ses_child')).toEqual(['> Look around', 'streaming:']);
  await stop(plan);
  await setImmediate();
  expect(await plan.outline('ses_child')).toEqual(['> Look around', 'cancelled: Found it [tool]']);
  // The tool call has become a link to the child chat.
  expect((await lastReply(plan)).parts).toMatchObject([{ type: 'subagent', childSessionId: 'ses_child' }]);
});

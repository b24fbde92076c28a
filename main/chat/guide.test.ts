/*
 * Drives LearningGuide from both ends: requests go in as a member's window would make them, and
 * engine events are emitted by hand. setUp wires the guide to fake ports that log their calls and
 * keeps the last published snapshot. A test normally asks, accepts the send under a prompt id,
 * emits replies and ends the run, then compares what is shown with what was called. Several tests
 * break that order on purpose, because stops, ends and closings can overtake a send or a session's
 * creation.
 */
import { randomUUID } from 'node:crypto';
import { setImmediate as settled } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { HarnessEvent } from '../contracts/harness/events.ts';
import {
  parseLearningGuideRequest,
  parseLearningGuideSnapshot,
  type LearningGuideSnapshot,
} from '../contracts/ipc/learning-guide.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import { LearningGuide, type LearningGuidePorts } from './guide.ts';

const organizationId = randomUUID();
const sessionId = 'ses_guide';
/**
 * An error part that the guide takes for an unreachable model, so it gives the question up without
 * waiting for the run to end.
 */
const DOWN = { kind: 'error', id: 'e', code: 'gateway_unavailable', retryable: true };

/** The engine's side is played by hand: each send waits until the test accepts it. */
function setUp(ports: Partial<LearningGuidePorts> = {}) {
  const events = new ListenerSet<HarnessEvent>();
  const calls: string[] = [];
  const sends: PromiseWithResolvers<{ messageId: string }>[] = [];
  const guide = new LearningGuide({
    activeOrganizationId: () => organizationId,
    createSession: async () => sessionId,
    deleteSession: async (_organizationId, id) => void calls.push(`delete ${id}`),
    // Each send is logged at once but stays pending in a queue, which opens the gap between
    // sending and acceptance that the stop and early-end tests need.
    send(_sessionId, text) {
      calls.push(`send ${text}`);
      sends.push(Promise.withResolvers());
      return sends.at(-1)!.promise;
    },
    cancel: async (_sessionId, messageId) => calls.push(`cancel ${messageId}`),
    subscribe: (listener) => events.add(listener),
    createId: randomUUID,
    ...ports,
  });
  let last: LearningGuideSnapshot | undefined;
  // Every snapshot passes through the contract's parser before it is kept, so the assertions see
  // what the contract lets through.
  guide.subscribe((snapshot) => (last = parseLearningGuideSnapshot(snapshot)));
  const conversationId = randomUUID();
  const request = (fields: object) =>
    guide.handle(parseLearningGuideRequest({ organizationId, conversationId, ...fields }));
  const emit = (event: object) => events.notify({ sessionId, ...event } as HarnessEvent);
  return {
    guide,
    calls,
    sends,
    request,
    emit,
    // The outcome is wrapped in an object because an async function that returned the bare promise
    // would wait for it, and it settles only after accept. Catching the error turns a refusal into
    // a value and avoids an unhandled rejection.
    ask: async (text: string, topicTitle: string | null = null) => {
      const outcome = request({ kind: 'ask', text, topicTitle }).catch((error: unknown) => error);
      // Waiting for an immediate lets the pending promise callbacks run first, so the guide has
      // got as far as it can before the test goes on.
      await settled();
      return { outcome };
    },
    accept: async (messageId: string) => {
      sends.shift()?.resolve({ messageId });
      await settled();
    },
    // The message id is derived from the prompt, so a second reply to the same prompt updates the
    // same message. String parts get their index as id, which is why a later delta can name part
    // '0'.
    reply: (prompt: string, ...parts: (string | object)[]) => {
      const message = {
        sessionId,
        id: `reply to ${prompt}`,
        role: 'assistant',
        parentMessageId: prompt,
        state: 'streaming',
        parts: parts.map((text, id) =>
          typeof text === 'string' ? { kind: 'text', id: `${id}`, text } : text,
        ),
      };
      emit({ kind: 'message.upserted', message });
    },
    end: async (promptMessageId: string, status = 'completed') => {
      emit({ kind: 'execution.finished', promptMessageId, status });
      await settled();
    },
    // A state other than complete is appended in brackets, and the reason and question appear only
    // when there is a failure, so one toEqual also proves that no failure was shown.
    shown: () => ({
      running: last?.running,
      texts: last?.messages.map(({ text, state }) => (state === 'complete' ? text : `${text} (${state})`)),
      ...(last?.failure && { reason: last.failure.reason, question: last.failure.question }),
    }),
  };
}

test('an answer streams into the conversation, and the article goes to the model only', async () => {
  const { ask, accept, reply, emit, end, shown, calls, request } = setUp();
  await ask('Why?', 'A "map"');
  await accept('p1');
  await expect(request({ kind: 'ask', text: 'And?', topicTitle: null })).rejects.toMatchObject({
    code: 'busy',
  });
  // The synthetic part and the thinking delta must stay out of the text: 'Be' plus 'cause' is all
  // that the member sees.
  reply('p1', 'Be', { kind: 'text', id: 's', text: 'reminder', synthetic: true });
  emit({ kind: 'message.delta', messageId: 'reply to p1', partId: '0', channel: 'text', delta: 'cause' });
  emit({ kind: 'message.delta', messageId: 'reply to p1', partId: 't', channel: 'thinking', delta: 'Hm' });
  expect(shown()).toEqual({ running: true, texts: ['Why?', 'Because (streaming)'] });
  await end('p1');
  expect(shown()).toEqual({ running: false, texts: ['Why?', 'Because'] });
  expect(calls).toEqual(['send <reading_article>"A \\"map\\""</reading_article>\n\nWhy?']);
  await expect(request({ kind: 'stop', organizationId: randomUUID() })).rejects.toMatchObject({
    code: 'not_found',
  });
});

test('a question stopped before its send returned is cancelled, and leaves the next one alone', async () => {
  const { ask, accept, reply, end, shown, calls, request } = setUp();
  await ask('One');
  // No prompt id is known yet, so there is nothing to cancel and the question ends for the member
  // at once. The cancel follows when accept delivers p1.
  await request({ kind: 'stop' });
  expect(shown().running).toBe(false);
  await ask('Two');
  await accept('p1');
  // The second question is already the running one, but the engine still works on the first, so
  // neither this text nor its error may count against the second.
  reply('p1', 'Late', DOWN);
  // The cancel would stop the second question too, had it been sent already.
  expect(calls).toEqual(['send One', 'cancel p1']);
  // The end of p1 releases the queue, and only then is the second question sent.
  await end('p1', 'cancelled');
  await accept('p2');
  // By now p2 is known, so an end that names p1 is ignored.
  await end('p1', 'failed');
  expect(shown()).toEqual({ running: true, texts: ['One', 'Two'] });
  reply('p2', 'Answer');
  await end('p2');
  expect(shown()).toEqual({ running: false, texts: ['One', 'Two', 'Answer'] });
  expect(calls).toEqual(['send One', 'cancel p1', 'send Two']);
});

test('a run that ends before its send has returned ends the question', async () => {
  const { ask, accept, reply, end, shown, calls } = setUp();
  await ask('One');
  reply('p1', 'Answer');
  // The prompt id is still unknown here, so the end is stored and replayed once the send returns.
  // No cancel may follow, since the run is already over.
  await end('p1');
  await accept('p1');
  expect(shown()).toEqual({ running: false, texts: ['One', 'Answer'] });
  expect(calls).toEqual(['send One']);
});

type Steps = (engine: ReturnType<typeof setUp>) => unknown;
const states =
  (...list: string[]): Steps =>
  ({ emit }) =>
    list.forEach((state) => emit({ kind: 'session.upserted', session: { id: sessionId, state } }));
const givenUp = { running: false, texts: [], reason: 'unreachable', question: 'Why?' };

// Repeated retrying states count as one retry; only leaving that state and entering it again makes
// a second. A reply of one space counts as no text, so its question is withdrawn and handed back
// in the failure, whereas 'Half' keeps the question in the conversation.
test.each<[string, Steps, object]>([
  ['one retry', states('retrying', 'retrying', 'running'), { running: true, texts: ['Why?'] }],
  ['a second retry', states('retrying', 'running', 'retrying'), givenUp],
  ['a gateway that is down', ({ reply }) => reply('p1', DOWN), givenUp],
  [
    'a failure without any text',
    ({ reply, end }) => (reply('p1', ' '), end('p1', 'failed')),
    { ...givenUp, reason: 'failed' },
  ],
  [
    'a failure after some text',
    ({ reply, end }) => (reply('p1', 'Half'), end('p1', 'failed')),
    { running: false, texts: ['Why?', 'Half (failed)'], reason: 'failed', question: null },
  ],
])('%s', async (_name, steps, expected) => {
  const engine = setUp();
  await engine.ask('Why?');
  await engine.accept('p1');
  await steps(engine);
  await settled();
  expect(engine.shown()).toEqual(expected);
  // The comparison is by identity: the failed case spreads givenUp into a new object and so
  // expects no cancel, because the engine had already ended that run.
  expect(engine.calls.includes('cancel p1')).toBe(expected === givenUp);
});

test('a question that cannot be sent is withdrawn', async () => {
  const { ask, sends, shown } = setUp();
  const { outcome } = await ask('Why?');
  sends[0]?.reject(new Error('The engine is gone.'));
  // The error goes to the caller, so the snapshot carries no failure and the question is gone from
  // it.
  expect(await outcome).toMatchObject({ code: 'unavailable' });
  expect(shown()).toEqual({ running: false, texts: [] });
});

test('closing waits for a chat that is being created, and deletes it', async () => {
  const creation = Promise.withResolvers<string>();
  const { guide, ask, calls } = setUp({ createSession: () => creation.promise });
  const { outcome } = await ask('Why?');
  // closeAll marks the conversation closed before the session exists. When creation resolves, the
  // waiting question must be refused without a send, and the new session still has to be deleted.
  const closed = guide.closeAll();
  creation.resolve(sessionId);
  await closed;
  expect(await outcome).toMatchObject({ code: 'not_found' });
  expect(calls).toEqual([`delete ${sessionId}`]);
});

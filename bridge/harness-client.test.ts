/*
 * Drives ProductWindowHarnessClient over fake messaging, with the relay's answers scripted by each
 * test. The tests look at what invoke returns, at what went to the relay and to the diagnostic
 * channel, and at how events are shared among listeners. Together they fix the failure codes and
 * messages that callers see, and when a request may be repeated.
 */
import { expect, test, vi } from 'vitest';
import { DESKTOP_IPC_CHANNELS, HARNESS_FAILURE_DIAGNOSTIC_CHANNEL } from '../main/contracts/ipc/channels.ts';
import { ipcFailure, ipcSuccess, type IpcResult } from '../main/contracts/ipc/envelope.ts';
import { OBSTACLE_MESSAGES } from '../main/contracts/product/local-obstacles.ts';
import { ProductWindowHarnessClient } from './harness-client.ts';
import { fakeMessaging } from './testing/messaging.ts';

const sessionId = 'chat-1' as never;
/**
 * A request that questions.list accepts. The object below has one field more and serves as the
 * refused one.
 */
const reading = { schemaVersion: 1, sessionId } as const;
const usage = { schemaVersion: 1, sessionId, questions: [] };

function setUp(...answers: (IpcResult<unknown> | Record<string, unknown>)[]) {
  // Relay requests use up the scripted answers in order. The answer is spread after the echoed
  // requestId, so a test can put in a foreign id by giving its own. Other channels get undefined.
  const fake = fakeMessaging((request, channel) =>
    channel === DESKTOP_IPC_CHANNELS.harnessRelayInvoke
      ? { requestId: request.requestId, ...answers.shift() }
      : undefined,
  );
  const client = new ProductWindowHarnessClient(fake.messaging);
  // Filters the log at the time of the call, so relayed and reported show what has been sent up to
  // then.
  const on = (channel: string) => fake.sent.filter((sent) => sent.channel === channel);
  return {
    client,
    push: (event: unknown) => fake.push(DESKTOP_IPC_CHANNELS.harnessEvent, event),
    listening: () => fake.listening(DESKTOP_IPC_CHANNELS.harnessEvent),
    relayed: () => on(DESKTOP_IPC_CHANNELS.harnessRelayInvoke),
    reported: () => on(HARNESS_FAILURE_DIAGNOSTIC_CHANNEL),
  };
}

const rotated = ipcFailure('runtime-rotated', 'x');

// Each row holds the test's title, the relay's answer, and the code and message expected from
// invoke.
test.each<[string, Parameters<typeof setUp>[0], string, string]>([
  [
    'the relay’s own words stay out',
    ipcFailure('not-authorized', 'secret'),
    'not-authorized',
    'The local harness request was not authorized.',
  ],
  [
    'a full disk is named',
    ipcFailure('harness-unavailable', OBSTACLE_MESSAGES.storage_full),
    'harness-unavailable',
    OBSTACLE_MESSAGES.storage_full,
  ],
  [
    'a failure without a word of the engine',
    ipcFailure('voice-unavailable', 'x'),
    'harness-unavailable',
    'The local AI harness is unavailable.',
  ],
  [
    'an answer to another request',
    { ...ipcSuccess([]), requestId: crypto.randomUUID() },
    'invalid-response',
    'The local harness returned invalid boundary data.',
  ],
  [
    'a value of another operation',
    ipcSuccess(null),
    'invalid-response',
    'The local harness returned invalid boundary data.',
  ],
])('%s', async (_what, answer, code, message) => {
  const { client, reported } = setUp(answer);
  expect(await client.invoke('questions.list', reading)).toEqual(ipcFailure(code as never, message));
  // Each of these failures, whether the relay refused or its answer did not fit, is reported
  // exactly once.
  expect(reported()).toHaveLength(1);
});

test('what only reads is asked once more when the engine was replaced; what changes something is not', async () => {
  const again = setUp(rotated, ipcSuccess([]));
  expect(await again.client.invoke('questions.list', reading)).toEqual(ipcSuccess([]));
  const [first, second] = again.relayed();
  // The repeat goes out under an id of its own, so an answer to the first attempt cannot pass for
  // one to the second.
  expect(first?.request.requestId).not.toBe(second?.request.requestId);

  // A second replacement ends the attempts, and the caller gets a different code from the one the
  // relay gave.
  const twice = setUp(rotated, rotated);
  expect(await twice.client.invoke('questions.list', reading)).toMatchObject({
    error: { code: 'prompt-not-admitted' },
  });

  const change = setUp(rotated);
  const deletion = { schemaVersion: 1, sessionId } as never;
  expect(await change.client.invoke('sessions.delete', deletion)).toMatchObject({
    error: { code: 'runtime-rotated' },
  });
  // One request only: a deletion may have taken effect before the engine was replaced, so the
  // client hands the failure to the caller.
  expect(change.relayed()).toHaveLength(1);
});

test('a refused request is neither sent nor reported', async () => {
  const { client, relayed, reported } = setUp();
  expect(await client.invoke('questions.list', usage as never)).toEqual(
    ipcFailure('invalid-request', 'The harness request was invalid.'),
  );
  expect(await client.invoke('providers.connect', {} as never)).toEqual(
    ipcFailure('invalid-request', 'The provider account request was invalid.'),
  );
  expect([...relayed(), ...reported()]).toEqual([]);
});

test('events reach everybody who listens, in spite of bad ones and of each other', () => {
  const { client, push, listening } = setUp();
  const event = { schemaVersion: 1, kind: 'session.deleted', sessionId };
  const listener = vi.fn();
  // The listener that throws comes first, so the others hear the event only if its error is
  // contained. The same function is subscribed twice and counts as two subscriptions, hence two
  // calls for one good event.
  const ends = [
    client.subscribe(() => {
      throw new Error('broken');
    }),
    client.subscribe(listener),
    client.subscribe(listener),
  ];
  push({ ...event, kind: 'unknown' });
  push(event);
  expect(listener.mock.calls).toEqual([[event], [event]]);
  for (const end of ends) end();
  // Ending a subscription a second time must change nothing. With no subscribers left the client
  // stops listening on the channel, and a new one makes it listen again.
  ends[0]?.();
  expect(listening()).toBe(0);
  client.subscribe(listener);
  expect(listening()).toBe(1);
});

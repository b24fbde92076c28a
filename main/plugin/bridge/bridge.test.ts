/*
 * Runs the requester and the approval protocol against a scripted fetch, with no socket and no
 * real waiting. `scripted` hands out one prepared reply per send and records the decoded bodies
 * and the pause lengths, so a test can check what was sent and how long the retries would have
 * waited. The approval tests pass the real requester into observeToolApproval, so they cover both
 * retry loops together.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { CapabilityFailure, safeCapabilityFailure } from '../../contracts/agents/failures.ts';
import type { CapabilityAction, CapabilityRequestInput } from '../../governance/bridge.ts';
import { observeToolApproval } from './approvals.ts';
import { capabilityRequester } from './client.ts';

/**
 * Version 2 makes the requester attach diagnostics to its failures. The approval tests need them
 * too, since isLostConnection recognises a CapabilityFailure only by the origin in its
 * diagnostics.
 */
const bridge = {
  url: 'http://127.0.0.1:1/capabilities',
  token: 't'.repeat(43),
  failureContractVersion: 2,
} as const;
const chat = { sessionId: 'ses_1' };
const read: CapabilityRequestInput = { action: 'context', ...chat };
const write: CapabilityRequestInput = {
  action: 'chat.message',
  sessionId: 'ses_1',
  targetSessionId: 'ses_2',
  text: 'Hi',
};

/** Each reply in turn; null is a refused connection. */
function scripted(...replies: (Response | object | null)[]) {
  const sent: { action: string; invocationId?: string }[] = [];
  const pauses: number[] = [];
  const pause = async (milliseconds: number) => void pauses.push(milliseconds);
  const fetch = vi.fn(async (_url: string, { body }: RequestInit) => {
    sent.push(JSON.parse(body as string));
    // An exhausted script gives undefined, which is answered with an empty object. The closing
    // request of an approval relies on this, so null and undefined must stay distinct.
    const reply = replies.shift();
    if (reply === null) throw new TypeError('fetch failed');
    return reply instanceof Response ? reply : Response.json(reply ?? {});
  });
  return { sent, pauses, pause, fetch, request: capabilityRequester(bridge, { fetch, pause }) };
}

test('a read is tried again after a lost connection, a write never', async () => {
  const reading = scripted(null, null, { fine: true });
  expect(await reading.request(read)).toEqual({ fine: true });
  expect(reading.pauses).toEqual([1000, 2000]);

  // The second reply stays unused: a write that was lost may still have been carried out, so its
  // execution is reported as unknown.
  const writing = scripted(null, { delivered: true });
  await expect(writing.request(write)).rejects.toMatchObject({
    diagnostics: { cause: 'network', execution: 'unknown' },
  });
  expect(writing.sent).toHaveLength(1);
});

// The work goes on when the plugin gives up, and an agent that hears of a failure would have it done twice.
test.each<CapabilityAction>([
  'advisor.ask',
  'approval.wait',
  'browser.execute',
  'computer.start',
  'connector.authenticate',
  'connector.execute',
  'connector.materialize',
  'decision.ask',
  'project_files.fetch',
  'project_files.list',
  'python.prepare',
  'script.run',
  'skills.author',
])('%s is waited for as long as it takes, and only a read is sent again', async (action) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const work = Promise.withResolvers<Response>();
  const fetch = vi.fn(async (_url: string, { signal }: RequestInit) => {
    // An abort during the simulated hour would settle `work` first, and the later network error
    // could no longer change the cause.
    signal?.addEventListener('abort', () => work.reject(signal.reason));
    return work.promise;
  });
  const request = capabilityRequester(bridge, { fetch, pause: async () => undefined });
  // Caught at once, so that the rejection becomes a value to inspect and is not unhandled while
  // the timers advance.
  const answer = request({ action, ...chat } as CapabilityRequestInput).catch((error: unknown) => error);
  await vi.advanceTimersByTimeAsync(3_600_000);
  work.reject(new TypeError('fetch failed'));
  expect(await answer).toMatchObject({ diagnostics: { cause: 'network' } });
  // The first send and one for each of the three retry delays make 4. Every resend meets the same
  // rejected promise.
  expect(fetch).toHaveBeenCalledTimes(action === 'project_files.list' ? 4 : 1);
});

// Apart from the 401, these replies have status 200, so the body alone must give them away. The
// long string is 1,048,576 letters and two quotes, two bytes over the limit.
test.each([
  [
    'capability_not_loaded',
    new Response(`   ${JSON.stringify(safeCapabilityFailure(null, 'capability_not_loaded'))}`),
  ],
  ['session_expired', new Response('no', { status: 401 })],
  ['limit_exceeded', new Response(`"${'x'.repeat(1_048_576)}"`)],
  ['unavailable', new Response('{"half":')],
  ['unavailable', Response.json({ error: 'from a proxy' })],
])('a reply that is no answer fails with %s', async (code, reply) => {
  await expect(scripted(reply).request(read)).rejects.toMatchObject({ code });
});

describe('an approval', () => {
  const approval = { action: 'approval.wait', sessionId: 'ses_1', callId: 'call_1', tool: 'bash' } as const;
  const is = (state: string, handle = 'policy_1') => ({ handle, state });
  const never = new AbortController().signal;

  test('outlasts lost connections under one invocation id', async () => {
    const { request, pause, pauses, sent } = scripted(
      null,
      is('pending'),
      null,
      null,
      is('pending'),
      is('allowed'),
    );
    await observeToolApproval(approval, never, request, pause);
    // The lost registration waits 250. The failure count starts again for the observation, which
    // is lost twice and waits 250 and then 500.
    expect(pauses).toEqual([250, 250, 500]);
    expect(new Set(sent.map(({ invocationId }) => invocationId)).size).toBe(1);
    expect(sent.at(-1)?.action).toBe('approval.release');
  });

  test.each([
    [is('denied'), 'Tool permission was denied. The tool was not executed.', 'approval.release'],
    [is('allowed', 'policy_other'), 'Approval identity changed', 'approval.cancel'],
    [is('yes'), 'Invalid option', 'approval.cancel'],
    [
      safeCapabilityFailure(null, 'limit_exceeded'),
      new CapabilityFailure('limit_exceeded').message,
      'approval.cancel',
    ],
  ])('is not given by %j', async (reply, message, closing) => {
    // The first reply registers policy_1 as pending. Only a valid reply with that handle may
    // change the state, so the other cases still close with a cancel.
    const { request, pause, sent } = scripted(is('pending'), reply);
    await expect(observeToolApproval(approval, never, request, pause)).rejects.toThrow(message);
    expect(sent.at(-1)?.action).toBe(closing);
  });

  test('that arrives with the stop of its call is withdrawn', async () => {
    const { request, fetch, sent } = scripted();
    const call = new AbortController();
    // This one-time implementation bypasses the recording, so `sent` holds only the closing
    // request. The approval was allowed, but the abort wins.
    fetch.mockImplementationOnce(async () => {
      call.abort(new Error('stopped'));
      return Response.json(is('allowed'));
    });
    await expect(observeToolApproval(approval, call.signal, request)).rejects.toThrow('stopped');
    expect(sent.map(({ action }) => action)).toEqual(['approval.cancel']);
  });
});

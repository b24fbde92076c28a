/*
 * Drives capability requests and gateway messages through a running test world with a controllable
 * clock, policy and device. The tests cover what happens when state changes in the middle of a
 * call: preferences, policy, sign-ins and chat bindings. They also pin the refusal codes, the
 * lifetime of receipts and the form of product contexts. Handlers for execution, sign-in and
 * approval are supplied by each test that needs them.
 */
import { expect, test, vi } from 'vitest';
import { scope } from '../../chat/testing/device.ts';
import { MAIL, READ_MAIL } from '../../chat/testing/policy.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { runningWorld } from '../testing/world.ts';

type World = Awaited<ReturnType<typeof runningWorld>>;

const send = { connectorId: MAIL, callId: 'call_1', toolName: 'send', arguments: {} };
/**
 * The same number gives the same request id, which lets a test look up a receipt or deliberately
 * reuse one.
 */
const withReceipt = (number: number) => ({
  'x-ostrel-failure-contract': '2',
  'x-ostrel-request-id': uuid(number),
});

/**
 * Writes the preference straight into the device state, stamped with the world's clock. The codec
 * fails the test if this write ever decodes.
 */
function prefer({ device, time }: World, action: string): void {
  device.access.deviceState.set({
    scope: { kind: 'organization', scope },
    namespace: 'connector-defaults',
    key: MAIL,
    codec: { schemaVersion: 1, encode: (value) => value, decode: () => expect.unreachable() },
    value: { revision: 1, tools: [{ name: 'send', action }] },
    updatedAt: new Date(time.now()).toISOString(),
  });
}

test('a connector call that has acted is answered and receipted as a success, whatever fails after it', async () => {
  const { first, provide, policy, time, device } = await runningWorld();
  // Without this step the call would be refused with `capability_not_loaded`, as the refusal table
  // below shows.
  await first.ask('load_connectors', { ids: [MAIL] });
  provide({
    authentication: () => false,
    async execution() {
      // From here the tool counts as having acted. Time passes, the policy source starts to fail
      // and the chat is archived, so the later catching up meets trouble on several sides.
      await time.advance(31_000);
      policy.failure = new TypeError('fetch failed');
      await device.bind('ses_chat', { lifecycle: 'archived', archivedAt: '2026-03-01T12:00:00.000Z' });
      return { sent: true };
    },
  });
  expect(await first.ask('connector.execute', send, withReceipt(60))).toEqual({ sent: true });
  // Both are restored before the lookup, because `operation.diagnostics` checks the chat and the
  // authority itself.
  policy.failure = undefined;
  await device.bind('ses_chat');
  expect(await first.ask('operation.diagnostics', { requestId: uuid(60) })).toMatchObject({
    status: 'succeeded',
  });
});

test('a sign-in holds the generation, and a tool that was blocked meanwhile does not run', async () => {
  const world = await runningWorld();
  const { first, provide, ready } = world;
  const execution = vi.fn();
  await first.ask('load_connectors', { ids: [MAIL] });
  provide({
    execution,
    async authentication() {
      // Changed in the middle of the sign-in. The generation must stay number 1 until the held
      // request ends.
      prefer(world, 'block');
      expect(await ready()).toMatchObject({ generation: 1 });
      return true;
    },
  });
  // The sign-in itself succeeds, but authorization is asked again before the tool runs and finds
  // it blocked.
  expect(await first.ask('connector.execute', send)).toMatchObject({
    error: { code: 'connector_tool_disabled' },
  });
  expect(execution).not.toHaveBeenCalled();
  // With the hold released, a new configuration can take over, and it carries the block as `deny`.
  await ready();
  expect(world.engine.configuration?.mcpServers).toMatchObject([
    { toolPermissions: [{ name: 'send', action: 'deny' }] },
  ]);
});

test('after a sign-in the next connector call carries a new capability', async () => {
  const { first, provide, gateway } = await runningWorld();
  provide({ authentication: () => true });
  const answer = await first.ask('connector.authenticate', { connectorId: MAIL, callId: 'call_1' });
  // Exact equality also proves that the internal `signedIn` field does not leak into the answer.
  expect(answer).toEqual({ authenticated: true });
  await first.mcp({ id: 1, method: 'tools/list' });
  // The second token shows that the sign-in replaced the capability, rather than the call reusing
  // `mcp-1`.
  expect(gateway.calls).toMatchObject([
    { path: '/connectors/mcp/mail%3A1', headers: { authorization: 'Bearer mcp-2' } },
  ]);
});

// The columns are the end of the test title, the change made after the start, the tool called, and
// the expected refusal code. An undefined code means that the call must reach the gateway.
test.each<[string, (world: World) => unknown, string, string | undefined]>([
  ['allowed as before', (world) => prefer(world, 'allow'), 'send', undefined],
  ['blocked since', (world) => prefer(world, 'block'), 'send', 'connector_tool_disabled'],
  ['set to ask since', (world) => prefer(world, 'ask'), 'send', 'session_expired'],
  ['unknown', () => undefined, 'purge', 'resource_not_found'],
  [
    'withdrawn',
    ({ policy }) => Object.assign(policy, { revision: 2, mcpToolIds: [READ_MAIL] }),
    'send',
    'connector_tool_denied',
  ],
  [
    'of a withdrawn connector',
    ({ policy }) => Object.assign(policy, { revision: 2, mcpServerIds: [] }),
    'send',
    'connector_policy_denied',
  ],
])('a connector tool that is %s', async (_case, change, name, code) => {
  const world = await runningWorld();
  change(world);
  const reply = await world.first.mcp({ id: 0, method: 'tools/call', params: { name } });
  // The refusal is a tool result inside an ordinary reply. An id of 0 shows that a falsy id is
  // still echoed.
  const refusal = { id: 0, result: { isError: true, structuredContent: { error: { code } } } };
  // The empty object matches any reply, so for the allowed tool the count of gateway calls is the
  // real check.
  expect(await reply.json()).toMatchObject(code ? refusal : {});
  expect(world.gateway.calls).toHaveLength(code ? 0 : 1);
});

test('a receipt tells its own chat what became of a call, for fifteen minutes', async () => {
  const { first, provide, device, time } = await runningWorld();
  // Resolved from inside the handler, so the first lookup cannot run before the approval is
  // waiting.
  const waiting = Promise.withResolvers<void>();
  provide({
    approval: (_scope, _request, signal) =>
      new Promise((_resolve, reject) => {
        // The approval settles only through cancellation, which keeps the receipt pending for as
        // long as the test wants.
        signal.addEventListener('abort', () => reject(signal.reason));
        waiting.resolve();
      }),
  });
  const lookUp = (sessionId = 'ses_chat') =>
    first.ask('operation.diagnostics', { sessionId, requestId: uuid(60) });
  const plugin = new AbortController();
  const wait = { callId: 'call_1', tool: 'bash' };
  // The rejection is caught at once because the request is going to be aborted; otherwise it would
  // surface as unhandled.
  const lost = first.ask('approval.wait', wait, withReceipt(60), plugin.signal).catch(() => undefined);
  await waiting.promise;
  expect(await lookUp()).toMatchObject({
    status: 'pending',
    diagnostics: { stage: 'approval_wait', execution: 'not_started', callId: 'call_1' },
  });
  // The id still belongs to the pending call, so a second call may not claim it.
  expect(await first.ask('approval.wait', wait, withReceipt(60))).toMatchObject({
    schemaVersion: 2,
    error: { code: 'invalid_arguments' },
  });
  await device.bind('ses_other');
  // A foreign chat gets the same answer as for a receipt that does not exist.
  expect(await lookUp('ses_other')).toEqual({ status: 'unknown' });

  plugin.abort();
  await lost;
  // Polled, because the client sees its abort before the outcome has necessarily been recorded.
  await expect
    .poll(() => lookUp())
    .toMatchObject({ status: 'failed', diagnostics: { cause: 'cancelled', disconnected: true } });
  // 900,000 ms is 15 × 60 × 1,000, the full fifteen minutes.
  await time.advance(900_000);
  expect(await lookUp()).toEqual({ status: 'unknown' });
});

// The columns are the action, its fields, extra headers and the expected code. The cases run from
// an unknown action through an oversized body to a forged chat, and all must come back in the same
// envelope.
test.each<[string, object, object, string]>([
  ['no.such.action', {}, {}, 'unavailable'],
  ['context', {}, { 'x-ostrel-result-transfer': 'connector.materialize' }, 'invalid_arguments'],
  ['connector.execute', { ...send, arguments: { text: 'x'.repeat(2_100_000) } }, {}, 'limit_exceeded'],
  ['connector.execute', send, {}, 'capability_not_loaded'],
  ['product.prepare', { sessionId: 'ses_forged' }, {}, 'session_expired'],
])('%s is refused in an envelope', async (action, fields, headers, code) => {
  const { first } = await runningWorld();
  expect(await first.ask(action, fields, headers)).toEqual({
    ok: false,
    error: expect.objectContaining({ code }),
  });
});

test('a product call gets a context only when it names its tool', async () => {
  const { first } = await runningWorld();
  expect(await first.ask('product.prepare')).toEqual({ ready: true });
  expect(await first.ask('product.prepare', { toolName: 'tasks.get', arguments: {} })).toEqual({
    ready: true,
    context: expect.stringMatching(/^[\w-]{43}$/),
  });
});

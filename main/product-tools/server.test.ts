/*
 * Tests the loopback server over real HTTP with stubbed ports: admission of requests, JSON-RPC
 * rules, cancellation, deadlines, limits and the shape of answers. Each tool call stops in the
 * stubbed `authorizeTool` until `release` is resolved, so a test can hold calls in flight, count
 * them and act in between. Deadlines never fire by themselves, as the stub scheduler only collects
 * their callbacks. Every test gets a new server, bearer and set of these variables.
 */
import { request } from 'node:http';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { PRODUCT_MCP_TOOL_NAMES } from '../contracts/agents/product-tools.ts';
import { mapTask } from '../repositories/records.ts';
import { taskRow } from '../repositories/testing/rows.ts';
import type { ProductToolPorts } from './ports.ts';
import { ProductMcpLoopbackServer } from './server.ts';

/**
 * One id serves as task, organization, member and idempotency key, so the stubbed task belongs to
 * the session's organization unless a test changes that.
 */
const ID = crypto.randomUUID();
const TASK = mapTask(taskRow({ id: ID, organization_id: ID, revision: 1 }));
const applicationSession = { localSessionId: 'test', organizationId: ID, actorUserId: ID };

let server: ProductMcpLoopbackServer;
let bearer: string;
/**
 * Callbacks of the deadlines still pending; a test calls them to let time run out.
 */
let deadlines: Set<() => void>;
/** Calls that wait in the first hook, until `release` lets them go on. */
let waiting: number;
let arrived: PromiseWithResolvers<void>;
let release: PromiseWithResolvers<void>;
/**
 * The value the stubbed command returns. It is read when the command runs, so a test may set it at
 * any time before `release`.
 */
let saved: object;

beforeEach(async () => {
  [deadlines, waiting, arrived, release] = [new Set(), 0, Promise.withResolvers(), Promise.withResolvers()];
  // Only the ports these tests reach are filled in, and the cast hides the rest. A test that
  // reaches another one needs a stub for it here.
  const ports = {
    isToolAvailable: () => true,
    async authorizeTool() {
      waiting += 1;
      arrived.resolve();
      await release.promise;
    },
    callContext: { resolve: async () => 'chat' },
    assertMayChange: async () => undefined,
    commands: { execute: async () => ({ value: saved, revision: 1, auditEventId: ID, replayed: false }) },
  } as unknown as ProductToolPorts;
  // The delay is ignored. The returned function takes the callback out again, so the size of the
  // set is the number of deadlines not yet cancelled.
  const schedule = (_delay: number, expire: () => void) => {
    deadlines.add(expire);
    return () => void deadlines.delete(expire);
  };
  server = await ProductMcpLoopbackServer.listen({ ports, scheduler: { schedule } });
  bearer = server.openSession(
    { applicationSession, lifetimeSeconds: 900 },
    PRODUCT_MCP_TOOL_NAMES,
  ).bearerToken;
});
afterEach(() => server.close());

interface Sent {
  readonly path?: string;
  readonly method?: string;
  readonly headers?: Record<string, string | string[]>;
}

function send(body: unknown, { path = '/v1/mcp/stream', method = 'POST', headers }: Sent = {}) {
  const all = { authorization: `Bearer ${bearer}`, 'content-type': 'application/json', ...headers };
  // An empty reply body is read as null, which lets callers look at `body` for a 202 as well.
  return new Promise<{ status: number | undefined; body: any }>((resolve, reject) => {
    // `agent: false` gives every request a connection of its own, so held requests do not queue
    // behind one another.
    const sending = request(server.origin + path, { method, headers: all, agent: false }, (response) => {
      void response.toArray().then((chunks) => {
        resolve({ status: response.statusCode, body: JSON.parse(chunks.join('') || 'null') });
      }, reject);
    });
    // A buffer goes out byte for byte, which the invalid UTF-8 case needs; anything else is sent
    // as JSON, and a GET has no body.
    sending
      .on('error', reject)
      .end(method === 'GET' ? undefined : Buffer.isBuffer(body) ? body : JSON.stringify(body));
  });
}

async function untilWaiting(count: number) {
  for (;;) {
    if (waiting >= count) return;
    // A promise resolves only once, so a new one is set up for each round. There is no await
    // between the check and this line, so no arrival can slip through.
    arrived = Promise.withResolvers();
    await arrived.promise;
  }
}

/**
 * With an undefined id the key vanishes in the JSON, which makes the message a notification. A
 * null id stays in and is refused.
 */
const rpc = (id: unknown, method: string, params?: object) => ({ jsonrpc: '2.0', id, method, params });
const read = (id: unknown) => rpc(id, 'tools/call', { name: 'tasks.get', arguments: { task_id: ID } });
const write = (id: unknown) =>
  rpc(id, 'tools/call', {
    name: 'tasks.start',
    arguments: { task_id: ID, expected_revision: 1, idempotency_key: ID },
  });
const LIST = { schemaVersion: 1, operation: 'tools/list' };
const JSON_PATH = { path: '/v1/mcp' };

// The request options are functions because `bearer` is only assigned in `beforeEach`, after this
// table is built. In the last row the two quotes of the JSON string bring the body to 524,289
// bytes, and chunked encoding means no length is announced, so the server has to count while
// reading.
test.each<[string, () => Sent, unknown, number]>([
  ['a good request', () => ({}), LIST, 200],
  ['a web page', () => ({ headers: { origin: 'http://127.0.0.1' } }), LIST, 401],
  ['a rebound host name', () => ({ headers: { host: 'evil.example' } }), LIST, 401],
  ['two bearers', () => ({ headers: { authorization: [`Bearer ${bearer}`, 'Bearer other'] } }), LIST, 401],
  ['a lower-case scheme', () => ({ headers: { authorization: `bearer ${bearer}` } }), LIST, 401],
  ['a query string', () => ({ path: '/v1/mcp?x' }), LIST, 404],
  ['GET', () => ({ method: 'GET' }), LIST, 404],
  ['GET for an event stream', () => ({ method: 'GET', path: '/v1/mcp/stream' }), LIST, 405],
  ['another content type', () => ({ headers: { 'content-type': 'application/jsonp' } }), LIST, 400],
  ['invalid UTF-8', () => ({}), Buffer.from([0x22, 0xff, 0x22]), 400],
  ['an unknown key', () => ({}), { ...LIST, more: 1 }, 400],
  [
    'a body over the limit',
    () => ({ headers: { 'transfer-encoding': 'chunked' } }),
    'x'.repeat(524_287),
    413,
  ],
])('admission: %s', async (_name, sent, body, status) => {
  expect((await send(body, { ...JSON_PATH, ...sent() })).status).toBe(status);
});

// The columns are the HTTP status and the JSON-RPC error code. A malformed message fails with 400,
// while an understood one that cannot be served gets 200 with an error inside.
test.each<[string, unknown, number, number | undefined]>([
  ['a batch', [rpc(1, 'ping')], 400, -32_600],
  ['a null id', rpc(null, 'ping'), 400, -32_600],
  ['the id 0', rpc(0, 'ping'), 200, undefined],
  ['a notification', rpc(undefined, 'notifications/initialized'), 202, undefined],
  ['an unknown method', rpc(1, 'resources/list'), 200, -32_601],
  ['a cursor', rpc(1, 'tools/list', { cursor: 'x' }), 200, -32_602],
])('MCP: %s', async (_name, message, status, code) => {
  const reply = await send(message);
  expect([reply.status, reply.body?.error?.code]).toEqual([status, code]);
});

test("an id is in use, and can be cancelled, only in its own client's scope", async () => {
  const other = { headers: { 'mcp-session-id': ID } };
  // The number 7, the string "7" and the number 7 under another session id are three separate ids,
  // so all three calls are accepted at once.
  const calls = [send(write(7)), send(read('7')), send(read(7), other)];
  await untilWaiting(3);
  expect((await send(read(7))).body.error.message).toBe('The JSON-RPC request ID is in use.');
  await send(rpc(undefined, 'notifications/cancelled', { requestId: 7 }));
  // The answer arrives while `release` is still unresolved, so it can only come from the
  // cancellation. As this was a write, the outcome is reported as unconfirmed.
  expect((await calls[0])?.body.result).toMatchObject({
    isError: true,
    structuredContent: { outcome: 'unconfirmed' },
  });
  release.resolve();
  for (const call of calls.slice(1)) expect((await call).body).toHaveProperty('result');
});

test('at the deadline an MCP call is answered and a loopback call is cut off', async () => {
  const call = { schemaVersion: 1, operation: 'tools/call', name: 'tasks.get', arguments: { task_id: ID } };
  // The catch is attached at once, so the broken connection becomes a value to compare and not an
  // unhandled rejection.
  const [mcp, loopback] = [send(read(1)), send(call, JSON_PATH).catch(() => 'cut off')];
  await untilWaiting(2);
  for (const expire of deadlines) expire();
  expect((await mcp).body.error.code).toBe(-32_603);
  expect(await loopback).toBe('cut off');
});

test('slow requests of strangers keep no agent out', async () => {
  const headers = { authorization: 'Bearer guessed', 'content-type': 'application/json' };
  // Each request sends one byte and never ends, so it stays open until the server or the test
  // gives it up. The error listener is needed because a dropped connection would otherwise throw.
  const slow = Array.from({ length: 70 }, () => {
    const sending = request(`${server.origin}/v1/mcp/stream`, { method: 'POST', headers, agent: false });
    sending.on('error', () => undefined).write('{');
    return sending;
  });
  // Of the 70 slow requests, 64 hold a deadline at the same time. The agent's own call must then
  // still get its result.
  await expect.poll(() => deadlines.size).toBe(64);
  release.resolve();
  expect((await send(read(1))).body).toHaveProperty('result');
  for (const sending of slow) sending.destroy();
});

test('the 65th request is refused, and closing still answers the other 64', async () => {
  const calls = Array.from({ length: 64 }, (_, id) => send(write(id)));
  await untilWaiting(64);
  // The same full server answers in two ways: the plain path with status 413, the MCP path with a
  // JSON-RPC error.
  expect((await send(LIST, JSON_PATH)).status).toBe(413);
  expect((await send(read(64))).body.error.code).toBe(-32_001);
  // The writes are still held in the hook, so closing has to answer them itself. `afterEach`
  // closes the server again, which has to work on a closed one.
  await server.close();
  for (const { body } of await Promise.all(calls))
    expect(body.result.structuredContent.outcome).toBe('unconfirmed');
});

test.each([
  [
    'breaks the view',
    { title: '' },
    { outcome: 'saved', error: { details: { validation_paths: 'task.title' } } },
  ],
  [
    'is of another organization',
    { organizationId: crypto.randomUUID() },
    { outcome: 'unconfirmed', error: { code: 'permission_denied' } },
  ],
])('a saved task that %s is not shown, and not reported as unsaved', async (_name, change, expected) => {
  // An empty title fails validation of the view, yet the write counts as saved. A task of a
  // foreign organization leaves the outcome unconfirmed. In both cases the data is withheld.
  saved = { ...TASK, ...change };
  release.resolve();
  const { structuredContent } = (await send(write(1))).body.result;
  expect(structuredContent).toMatchObject(expected);
  expect(structuredContent).not.toHaveProperty('data');
});

test('the model reads the next action once', async () => {
  saved = TASK;
  release.resolve();
  const { content, structuredContent } = (await send(write(1))).body.result;
  // The structured content holds the next action at the top and again under `data.guidance`, but
  // the text for the model must mention it just once.
  expect(content[0].text.match(/next_action/g)).toHaveLength(1);
  expect(structuredContent.data.guidance.next_action).toEqual(structuredContent.next_action);
});

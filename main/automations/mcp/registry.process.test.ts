/*
 * Runs the registry, through the SDK connector, against a real child process and HTTP servers on
 * the loopback address, so that process death, redirects and cut connections really happen. The
 * helpers build a registry or a remote server and register its clean-up with the running test, so
 * they can only be called from inside one. Each remote test supplies a callback that answers or
 * refuses requests, then checks what the registry made of it. The last test drives a script's
 * computer with the same server program instead.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { json } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ROOT } from '../../../tooling/tool.ts';
import { NativeMcpRegistry, sdkNativeMcpConnector } from '../mcp.ts';
import { ScriptComputer } from '../scripts.ts';

/**
 * Nothing keeps the controller, so this signal can never abort.
 */
const NEVER = new AbortController().signal;
const EVERYTHING = path.join(ROOT, 'node_modules/@modelcontextprotocol/server-everything/dist/index.js');

function registryOf(configurations: Record<string, unknown>) {
  const onChange = vi.fn<() => void>();
  // Both variables are meant for local servers; an entry that sets SHARED itself shows which side
  // wins.
  const registry = new NativeMcpRegistry({
    configurations,
    connector: sdkNativeMcpConnector,
    onChange,
    directory: ROOT,
    environment: { KEPT: 'registry', SHARED: 'registry' },
  });
  // Runs after a failed test too, so that no child process outlives it. The first test also closes
  // the registry itself, so closing twice must work.
  onTestFinished(() => registry.close());
  return { registry, onChange };
}

/** A remote server whose answers are the test's, but for the handshake. */
async function remote(list: (response: ServerResponse, method: string) => object | void) {
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { id, method, params } = (request.method === 'POST' ? await json(request) : {}) as any;
    // A message without an id is a notification and gets 202 with no body. A GET, with which a
    // client asks for an event stream, gets 405, meaning that none is offered.
    if (id === undefined) return void response.writeHead(request.method === 'POST' ? 202 : 405).end();
    // Echoes the version that the client proposed, so that the handshake succeeds whatever the SDK
    // speaks.
    const info = {
      protocolVersion: params?.protocolVersion,
      capabilities: {},
      serverInfo: { name: 'x', version: '1' },
    };
    // Asked for the handshake too, so a callback can refuse even that. What it returns for
    // `initialize` only has to be truthy, as `info` is sent instead.
    const listed = list(response, method);
    // The callback has answered, or cut the connection, by itself.
    if (!listed) return;
    const result = method === 'initialize' ? info : listed;
    response
      .writeHead(200, { 'content-type': 'application/json' })
      .end(JSON.stringify({ jsonrpc: '2.0', id, result }));
  };
  // Port 0 lets the system pick a free one, which can be read once the server listens.
  const server = createServer((...exchange) => void answer(...exchange)).listen(0, '127.0.0.1');
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  return { type: 'remote', url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test('server-everything is connected, listed and called, noticed when it dies, and started again', async () => {
  // The child notes its process id in its environment before it loads the server, so that the
  // get-env tool can report which process to kill.
  const report = `process.env.PID = process.pid; import(${JSON.stringify(EVERYTHING)})`;
  const local = {
    type: 'local',
    command: [process.execPath, '-e', report],
    environment: { SHARED: 'entry', DROPPED: 1 },
  };
  const { registry } = registryOf({
    all: local,
    off: { ...local, enabled: false },
    odd: { type: 'local', command: [] },
  });
  const impatient = new AbortController();
  // Two callers wait for the same server and one gives up: it must be let go without ending the
  // connection for the other.
  const first = registry.connect('all', impatient.signal).catch(() => 'left');
  const everybody = registry.ensureEnabled(NEVER);
  impatient.abort();
  expect(await Promise.all([first, everybody])).toEqual(['left', undefined]);
  expect(registry.status()).toEqual({
    all: { status: 'connected' },
    off: { status: 'disabled' },
    odd: { status: 'disabled' },
  });
  expect(await registry.call('all_get-sum', { a: 2, b: 3 }, NEVER)).toMatchObject({
    content: [{ text: expect.stringContaining('5') }],
  });

  const { content } = (await registry.call('all_get-env', {}, NEVER)) as any;
  const environment = JSON.parse(content[0].text);
  // The entry's SHARED wins over the registry's, KEPT is passed on, and DROPPED is gone because 1
  // is not a string.
  expect([environment.KEPT, environment.SHARED, environment.DROPPED]).toEqual([
    'registry',
    'entry',
    undefined,
  ]);
  // SIGKILL cannot be handled, so the server has no chance to say goodbye.
  process.kill(Number(environment.PID), 'SIGKILL');
  await expect.poll(() => registry.has('all_echo'), { timeout: 20_000 }).toBe(false);
  await expect(registry.call('all_echo', {}, NEVER)).rejects.toThrow('is not available');
  await registry.connect('all', NEVER);
  expect(registry.has('all_echo')).toBe(true);
  await registry.close();
  expect(registry.status()).toEqual({});
});

test('remote servers that want a sign-in, redirect or page for ever', async () => {
  let page = 0;
  // Each page names a new cursor, so the list never ends by itself; `circling` below repeats one
  // cursor instead.
  const endless = await remote(() => ({ tools: [{ name: 'tool' }], nextCursor: String((page += 1)) }));
  const { registry } = registryOf({
    locked: await remote((response) => void response.writeHead(401).end()),
    moved: await remote((response) => void response.writeHead(307, { location: endless.url }).end()),
    circling: await remote(() => ({ tools: [], nextCursor: 'again' })),
  });
  await registry.ensureEnabled(NEVER);
  await registry.add('endless', endless, NEVER);
  // In the order of the entries, with `endless` added last. `moved` fails although its redirect
  // leads to a working server.
  expect(Object.values(registry.status()).map(({ status }) => status)).toEqual([
    'needs_auth',
    'failed',
    'connected',
    'connected',
  ]);
  // A page of `endless` holds one tool and `circling` has none, so 40 tools are the yield of 40
  // pages.
  expect(registry.tools()).toHaveLength(40);
});

test('a call goes on in a new session when the server has forgotten the old one', async () => {
  let calls = 0;
  const forgetful = await remote((response, method) => {
    if (method !== 'tools/call') return { tools: [{ name: 'tool' }] };
    // Only the first call gets the 404 that stands for a lost session. The repeat succeeds, which
    // makes two calls in all.
    return (calls += 1) === 1 ? void response.writeHead(404).end() : { content: [] };
  });
  const { registry } = registryOf({ forgetful });
  await registry.ensureEnabled(NEVER);
  expect(await registry.call('forgetful_tool', {}, NEVER)).toEqual({ content: [] });
  expect([calls, registry.has('forgetful_tool')]).toEqual([2, true]);
});

test('after a lost answer the agent learns that the tool may have run', async () => {
  const silent = await remote((response, method) =>
    method === 'tools/call' ? void response.destroy() : { tools: [{ name: 'tool' }] },
  );
  const { registry } = registryOf({ silent });
  await registry.ensureEnabled(NEVER);
  await expect(registry.call('silent_tool', {}, NEVER)).rejects.toThrow('not certain whether it took effect');
});

test('a script’s driver starts with its first call, obeys the system’s access, and ends with the script', async () => {
  const access = { state: 'denied' };
  const start = vi.fn<() => Promise<any>>(async () => ({
    command: [process.execPath, EVERYTHING],
    environment: {},
  }));
  const computer = new ScriptComputer({ start, accessibility: () => access.state });
  onTestFinished(() => computer.close());
  const echo = () => computer.call('echo', { message: 'hello' }, NEVER);
  await expect(echo()).rejects.toThrow('Accessibility is off');
  access.state = 'granted';
  expect(await Promise.all([echo(), echo()])).toEqual(['Echo: hello', 'Echo: hello']);
  // Counted over the refused call and the two parallel ones together.
  expect(start).toHaveBeenCalledOnce();
  await computer.close();
  await expect(echo()).rejects.toThrow('The script has ended.');
});

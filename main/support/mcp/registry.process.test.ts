/*
 * Runs the registry with the real connector against live servers: child processes for local
 * entries and `remoteServer` for remote ones. The tests follow a server through connecting,
 * listing and calling, and then through death, a lost session, a lost answer or an early close. A
 * remote handler returns the result to send, or nothing when it has dealt with the response
 * itself.
 */
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ROOT } from '../../../tooling/tool.ts';
import { isProcessAlive } from '../process-alive.ts';
import { testFolder } from '../testing/folder.ts';
import { sdkNativeMcpConnector } from './client.ts';
import { NativeMcpRegistry } from './registry.ts';
import { remoteServer } from './testing/remote-server.ts';

const NEVER = new AbortController().signal;
const EVERYTHING = path.join(ROOT, 'node_modules/@modelcontextprotocol/server-everything/dist/index.js');

function registryOf(configurations: Record<string, unknown>) {
  const onChange = vi.fn<() => void>();
  const registry = new NativeMcpRegistry({
    configurations,
    connector: sdkNativeMcpConnector,
    onChange,
    directory: ROOT,
    environment: { KEPT: 'registry', SHARED: 'registry' },
  });
  // Closes the registry even when an expectation fails, so that child processes do not outlive the
  // test.
  onTestFinished(() => registry.close());
  return { registry, onChange };
}

test('server-everything is connected, listed and called, noticed when it dies, and started again', async () => {
  // The child puts its own process ID into its environment before it loads the server, so
  // `get-env` can later tell which process to kill.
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
  // Both callers share one opening. The first leaves it, and the second must still end up
  // connected.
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
  // Where both name a variable the entry wins over the registry, and a variable that only the
  // registry has is passed on.
  expect([environment.KEPT, environment.SHARED, environment.DROPPED]).toEqual([
    'registry',
    'entry',
    undefined,
  ]);
  // The server gets no chance to say goodbye. The registry has to learn of it from the closed
  // connection and drop the tools.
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
  // The cursor is new on each page, so only the page limit ends this listing.
  const endless = await remoteServer(() => ({ tools: [{ name: 'tool' }], nextCursor: String((page += 1)) }));
  const { registry } = registryOf({
    locked: await remoteServer((response) => void response.writeHead(401).end()),
    moved: await remoteServer((response) => void response.writeHead(307, { location: endless.url }).end()),
    circling: await remoteServer(() => ({ tools: [], nextCursor: 'again' })),
  });
  await registry.ensureEnabled(NEVER);
  await registry.add('endless', endless, NEVER);
  expect(Object.values(registry.status()).map(({ status }) => status)).toEqual([
    'needs_auth',
    'failed',
    'connected',
    'connected',
  ]);
  // `endless` gives one tool on each of its 40 pages, and the other servers give none.
  expect(registry.tools()).toHaveLength(40);
});

test('a call goes on in a new session when the server has forgotten the old one', async () => {
  let calls = 0;
  const forgetful = await remoteServer((response, method) => {
    if (method !== 'tools/call') return { tools: [{ name: 'tool' }] };
    // Only the first call gets a 404. The registry must open a new session and repeat the call,
    // which makes two.
    return (calls += 1) === 1 ? void response.writeHead(404).end() : { content: [] };
  });
  const { registry } = registryOf({ forgetful });
  await registry.ensureEnabled(NEVER);
  expect(await registry.call('forgetful_tool', {}, NEVER)).toEqual({ content: [] });
  expect([calls, registry.has('forgetful_tool')]).toEqual([2, true]);
});

test('after a lost answer the agent learns that the tool may have run, and its next call connects anew', async () => {
  const seen: string[] = [];
  const flaky = await remoteServer((response, method) => {
    seen.push(method);
    if (method !== 'tools/call') return { tools: [{ name: 'tool' }] };
    // `seen` already holds the current request, so a count of 1 means the first call. Its
    // connection is cut without an answer.
    return seen.filter((one) => one === method).length === 1 ? void response.destroy() : { content: [] };
  });
  const { registry } = registryOf({ flaky });
  await registry.ensureEnabled(NEVER);
  await expect(registry.call('flaky_tool', {}, NEVER)).rejects.toThrow('not certain whether it took effect');
  // The status is failed, but the tools stay listed. That is how the next call still finds the
  // name and connects first.
  expect(registry.status()).toEqual({ flaky: { status: 'failed' } });
  expect(await registry.call('flaky_tool', {}, NEVER)).toEqual({ content: [] });
  // The first call is not repeated by the registry: a new `initialize` comes before the second
  // `tools/call`.
  expect(seen).toEqual(['initialize', 'tools/list', 'tools/call', 'initialize', 'tools/list', 'tools/call']);
});

test('a server that is closed while it connects leaves no process', async () => {
  const file = path.join(testFolder(), 'pid');
  // `exec` lets `cat` take over the shell's process ID. The `.heard` file appears only after the
  // ID is written, and since `cat` never answers, the connection is still being made when the
  // registry closes.
  const { registry } = registryOf({
    mute: { type: 'local', command: ['sh', '-c', `echo $$ > ${file}; exec cat > ${file}.heard`] },
  });
  const connecting = registry.ensureEnabled(NEVER);
  await expect.poll(() => existsSync(`${file}.heard`)).toBe(true);
  await registry.close();
  await connecting;
  await expect.poll(() => isProcessAlive(Number(readFileSync(file, 'utf8')))).toBe(false);
});

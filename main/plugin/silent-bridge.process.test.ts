// The real engine with the real plugin, and a main process that fails them.
import { existsSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { TestEngine, toolResults } from '../../agent-engine/testing/engine.ts';
import { startGateway, type GatewayMember } from '../../standins/gateway/testing/member.ts';
import { startBridge } from './testing/plugin.ts';

let gateway: GatewayMember;
beforeAll(async () => void (gateway = await startGateway()));
afterAll(() => gateway.backend.close());

/**
 * Brings a chat to the moment before its tools run: the gateway has the model request but holds
 * the answer. Each test can then change the bridge first and let the two tool calls go with
 * `release`.
 */
async function start() {
  const bridge = await startBridge();
  const plugin = [[path.join(import.meta.dirname, 'server.ts'), bridge.options]];
  const engine = await TestEngine.start(gateway, { plugin });
  onTestFinished(() => engine.stop());
  const chat = await engine.newChat();
  await gateway.control.reset();
  const steps = [
    { hold: true },
    { call: 'write', input: { filePath: 'written', content: '' } },
    { call: 'bash', input: { command: 'touch touched' } },
  ] as const;
  // The first answer holds both tool calls; the second serves the model request that follows their
  // results.
  await gateway.control.answer({ steps: [...steps] }, { steps: ['Done.'] });
  await engine.send(chat, 'Go');
  // Without this wait, a test could release the answer before the request for it has arrived.
  await vi.waitFor(async () => expect(await gateway.control.modelRequests()).toHaveLength(1), 20_000);
  const onDisk = () => ['written', 'touched'].filter((name) => existsSync(path.join(engine.folder, name)));
  return { bridge, engine, chat, onDisk };
}

test('with a bridge that answers, both tools run', async () => {
  const { engine, chat, onDisk } = await start();
  await gateway.control.release();
  await engine.idle(chat);
  expect(onDisk()).toEqual(['written', 'touched']);
});

test('with a stale bearer, neither runs', async () => {
  const { bridge, engine, chat, onDisk } = await start();
  // Changes only what the bridge accepts; the plugin goes on with the bearer it was started with.
  bridge.bearer.valid = 'that of the next generation';
  await gateway.control.release();
  expect(toolResults(await engine.idle(chat))).toEqual(
    Array(2).fill(expect.stringMatching(/session changed/)),
  );
  expect(onDisk()).toEqual([]);
});

test('with a bridge that does not answer, neither runs, not even when it wakes up after a stop', async () => {
  const { bridge, engine, chat, onDisk } = await start();
  const answer = bridge.answers['session.files'];
  const woken = Promise.withResolvers<void>();
  // Holds each request back until `woken` resolves, then gives the real answer, so the late reply
  // is one that would let the tools run.
  bridge.answers['session.files'] = (request) => woken.promise.then(() => answer?.(request));
  await gateway.control.release();
  const waiting = () => bridge.requests.filter(({ action }) => action === 'session.files');
  // Both calls must be waiting at the bridge before the stop, or the test would not cover a late
  // answer to each.
  await vi.waitFor(() => expect(waiting()).toHaveLength(2), 20_000);
  await engine.client.call('session.abort', { sessionID: chat });
  await engine.idle(chat);

  woken.resolve();
  // A further full turn gives the late answers time to do harm before the disk is checked.
  await engine.ask(chat, 'Anything else?');
  expect(onDisk()).toEqual([]);
});

import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { runProcess } from '../main/support/child-process.ts';
import { Desktop as BackendClient } from '../standins/backend/testing/desktop.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

// A member's first chat, through window, runtime, engine, plugin and gateway, in the order in which it happens.

const PATIENCE = { timeout: 30_000, interval: 50 };
const REFUSED = { code: 2, stdout: '', stderr: expect.stringMatching(/revoked|unavailable/) };

let mara: Desktop;
let chat: ChatScreen;

beforeAll(async () => {
  mara = await Desktop.signedIn('mara');
  chat = new ChatScreen(mara.page);
});
afterAll(() => mara.dispose());

const shown = async () => String(await mara.page.evaluate('document.body.innerText'));
const commands = async () => (await mara.processes()).map(({ command }) => command);

/** What the model is told of a command that it has run. */
async function agentRuns(command: string): Promise<string> {
  await mara.control.answer({ steps: [{ call: 'bash', input: { command } }] }, { steps: ['Done.'] });
  await chat.ask('Run it');
  return JSON.stringify((await mara.lastChatRequest())?.entries.at(-1));
}

async function startLongCommand(): Promise<void> {
  await chat.say('run sleep 600 | cat');
  await vi.waitFor(async () => expect(await commands()).toContain('sleep 600'), PATIENCE);
}

async function expectChatToGoOn(): Promise<void> {
  await vi.waitFor(async () => expect(await chat.answer()).toContain('interrupted'), PATIENCE);
  await chat.say('read notes.txt');
  await vi.waitFor(async () => expect(await chat.answer()).toContain('Beans for Friday'), PATIENCE);
}

async function ostrelData(environment: Readonly<Record<string, string>>, ...words: string[]) {
  const { code, stdout, stderr } = await runProcess('ostrel-data', words, {
    env: environment,
    timeoutMs: PATIENCE.timeout,
  });
  return { code, stdout: stdout.toString(), stderr: stderr.toString() };
}

test('the agent writes notes.txt and reads it back', async () => {
  await chat.openNew();
  expect(await chat.ask('write notes.txt: Beans for Friday then read notes.txt')).toMatch(
    /The file says:\s+Beans for Friday/,
  );
  const file = path.join(mara.homeFolder, 'Ostrel/Northfold Coffee/Private/notes.txt');
  expect(await readFile(file, 'utf8')).toContain('Beans for Friday');
});

test('an answer shows while it arrives', async () => {
  await mara.control.answer({ steps: ['The first half', { hold: true }, ' and the rest.'] });
  await chat.say('Take your time');
  await vi.waitFor(async () => expect(await shown()).toContain('The first half'), PATIENCE);
  expect(await shown()).not.toContain('and the rest');
  await mara.control.release();
  expect(await chat.answer()).toContain('The first half and the rest.');
});

test("the agent reads its organization's data with ostrel-data", async () => {
  expect(await agentRuns('ostrel-data status')).toContain('state: complete');
  const [uri] =
    /ostrel:\/\/task\/[\w-]+@revision-\d+/.exec(await agentRuns('ostrel-data list --type task')) ?? [];
  const [, title = ''] = /# (\w+ \w+)/.exec(await agentRuns(`ostrel-data read ${uri}`)) ?? [];
  expect(await agentRuns(`ostrel-data grep --type task '^# ${title}'`)).toContain(`${uri}:1:# ${title}`);
});

test('what the agent has just changed, it finds', async () => {
  expect(await chat.ask('create a task Zebra crossing then data grep Zebra')).toContain(
    ':1:# Zebra crossing',
  );
});

test("no secret reaches an agent's command, a chat or a log", async () => {
  const { environment } = await mara.engine();
  const secrets = await mara.engineSecrets();
  // The password, and the capabilities for models, for the plugin's bridge and for the product's tools.
  expect(secrets.size).toBeGreaterThanOrEqual(3);
  // The gateway's own capabilities stay in the runtime. Their claims all begin alike, with the audience.
  const client = await BackendClient.signedIn(mara.backend, 'mara');
  const request = { kind: 'llm', organizationId: await client.organizationId() };
  const { token } = (await client.call('POST', '/functions/v1/gateway-capability', request)).body;
  const audience = Buffer.from('{"aud":"ostrel:gateway:l').toString('base64url');
  expect(token).toContain(audience);
  secrets.add(audience);

  expect(await mara.filesWith(environment['OSTREL_DATA_CAPABILITY'] ?? '')).toEqual([]);
  const seen = await agentRuns('env');
  expect(seen).toContain(`OSTREL_DATA_CAPABILITY=${environment['OSTREL_DATA_CAPABILITY']}`);
  const told = [seen, await shown(), mara.output].join();
  expect([...secrets].filter((secret) => told.includes(secret))).toEqual([]);
  expect((await mara.filesWith(...secrets)).map((file) => path.basename(file))).toEqual(['opencode.json']);
});

test('a killed engine takes its commands along, and the next message starts a new one', async () => {
  await startLongCommand();
  process.kill((await mara.engine()).pid, 'SIGKILL');
  await vi.waitFor(async () => expect(await commands()).not.toContain('sleep 600'), PATIENCE);
  await expectChatToGoOn();
});

test.each(['quit', 'kill'] as const)(
  'after a %s no process is left, and the chat is all there',
  async (end) => {
    await startLongCommand();
    await mara[end]();
    await vi.waitFor(async () => expect(await commands()).toEqual([]), PATIENCE);
    await mara.start();
    await mara.page.click('button', /^Chats/);
    await mara.page.click('button', /notes\.txt/i);
    await vi.waitFor(async () => expect((await chat.prompts()).at(-1)).toBe('run sleep 600 | cat'), PATIENCE);
    await expectChatToGoOn();
  },
);

test('ostrel-data answers without a network, and not for another organization or after a sign-out', async () => {
  const { page } = mara;
  const { environment: first } = await mara.engine();
  await mara.loseNetwork();
  expect(await ostrelData(first, 'list')).toMatchObject({
    code: 0,
    stdout: expect.stringContaining('ostrel://task/'),
  });
  await mara.control.reset();

  const harbor = { name: 'Harbor', websiteDomain: 'harbor.example', idempotencyKey: randomUUID() };
  await page.evaluate(`ostrelDesktop.product['auth.createOrganization'](${JSON.stringify(harbor)})`);
  const second = await vi.waitFor(async () => {
    const { environment } = await mara.engine();
    expect(environment['OPENCODE_DB']).not.toBe(first['OPENCODE_DB']);
    expect(await ostrelData(environment, 'list', '--type', 'task')).toMatchObject({ code: 0, stdout: '' });
    return environment;
  }, PATIENCE);
  expect(await ostrelData(first, 'list')).toMatchObject(REFUSED);

  await page.evaluate(`ostrelDesktop.product['auth.signOut']({})`);
  expect(await ostrelData(second, 'list')).toMatchObject(REFUSED);
});

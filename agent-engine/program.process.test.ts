import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import path from 'node:path';
import process from 'node:process';
import { DatabaseSync } from 'node:sqlite';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished } from 'vitest';
import { GATEWAY_MODELS } from '../standins/gateway/models.ts';
import { readUpstream } from '../standins/gateway/upstream.ts';
import { type GatewayMember, startGateway } from '../standins/gateway/testing/member.ts';
import {
  CORS_ORIGIN,
  ENGINE_ENTRY,
  engineArguments,
  isRunning,
  modelChoice,
  outline,
  TestEngine,
  toolResults,
} from './testing/engine.ts';

/**
 * Assigned in `beforeAll`, so it can be read only inside tests and hooks. The default of `behind`
 * below is evaluated at each call, which is late enough.
 */
let gateway: GatewayMember;

/**
 * For polls that wait on processes or the database file, where the default of one second could be
 * too short.
 */
const PATIENCE = { timeout: 20_000 };

async function startEngine(configuration?: object, behind = gateway): Promise<TestEngine> {
  const engine = await TestEngine.start(behind, configuration);
  onTestFinished(() => engine.stop());
  return engine;
}

beforeAll(async () => void (gateway = await startGateway()));
afterAll(() => gateway.backend.close());
// One test below reads the first recorded model request, so those of earlier tests must not
// linger.
beforeEach(() => gateway.control.reset());

it('refuses any other command line', async () => {
  // Only the value of the third word changes, not the number of words, so a check of the count
  // alone would not pass.
  const words = (await engineArguments()).with(2, '0.0.0.0');
  const { status, stderr } = spawnSync(process.execPath, [ENGINE_ENTRY, ...words], { encoding: 'utf8' });
  // The dot matches no line break, so the error output must be exactly one line; a stack trace
  // would fail here.
  expect([status, stderr]).toEqual([2, expect.stringMatching(/^Usage: .+\n$/)]);
});

it('answers only its own runtime', async () => {
  const engine = await startEngine();
  const { baseUrl, authorizationHeader: authorization } = engine.connection;
  // Uses `node:http` because the cases below set `host` themselves. `once` rejects when the
  // request emits an error, so a refused connection fails the test instead of hanging it.
  async function get(target: string, headers: Record<string, string>) {
    const [response] = await once(request(baseUrl + target, { headers }).end(), 'response');
    return [response.statusCode, await text(response)];
  }
  expect(await get('/global/health', { authorization, origin: CORS_ORIGIN })).toEqual([
    200,
    '{"healthy":true,"version":"1.18.23"}',
  ]);
  // Each row breaks one thing. The last two carry the right credential and are refused all the
  // same, hence 403 and not 401.
  for (const [headers, status] of [
    [{}, 401],
    [{ authorization: `${authorization}A` }, 401],
    [{ authorization, origin: 'https://elsewhere.example' }, 403],
    [{ authorization, host: `localhost:${new URL(baseUrl).port}` }, 403],
  ] as const) {
    for (const target of ['/global/health', '/global/events'])
      expect((await get(target, headers))[0]).toBe(status);
  }
  // The pattern starts with two dashes, so a search command could take it for an option. The match
  // is in the second line, which shows that lines count from 1.
  writeFileSync(path.join(engine.folder, 'probe.txt'), 'first\n--needle\n');
  const query = new URLSearchParams({ directory: engine.folder, pattern: '--needle' });
  expect(await get(`/find?${query.toString()}`, { authorization })).toEqual([
    200,
    '[{"path":"./probe.txt","line":2,"text":"--needle"}]',
  ]);
});

it('runs no tool without a plugin, and no prompt when the plugin does not load', async () => {
  // The first answer asks for a tool, the second ends the turn once the tool's result has gone
  // back to the model.
  await gateway.control.answer(
    { steps: [{ call: 'bash', input: { command: 'touch ran' } }] },
    { steps: ['Oh.'] },
  );
  const bare = await startEngine({ plugin: [] });
  expect(toolResults(await bare.ask(await bare.newChat(), 'Go'))).toEqual([
    expect.stringContaining('No tool was executed.'),
  ]);
  // The command would have created this file, so its absence proves more than the text of the
  // result does.
  expect(existsSync(path.join(bare.folder, 'ran'))).toBe(false);
  expect((await gateway.control.modelRequests())[0]?.tools).toEqual([]);

  const broken = await startEngine({ plugin: [path.join(bare.root, 'missing.js')] });
  const sessionID = await broken.newChat();
  // Refused both through the helper and through the plain call, and neither attempt may leave a
  // message in the session.
  await expect(broken.send(sessionID, 'Go')).rejects.toMatchObject({ code: 'prompt_not_admitted' });
  await expect(
    broken.client.call('session.promptAsync', { sessionID, parts: [{ type: 'text', text: 'Go' }] }),
  ).rejects.toMatchObject({ status: 500 });
  expect(await broken.client.call('session.messages', { sessionID })).toEqual([]);
});

it.each(['SIGKILL', 'SIGTERM'] as const)(
  'leaves no command and no open turn behind after %s',
  async (signal) => {
    const engine = await startEngine();
    const chat = await engine.newChat();
    // The shell puts `sleep` in the background, prints its pid and waits. The pid is thus that of
    // a grandchild, which killing the shell alone would leave running.
    await gateway.control.answer(
      { steps: ['On it.', { call: 'bash', input: { command: 'sleep 60 & echo $!; wait' } }] },
      { steps: ['Again.'] },
    );
    await engine.send(chat, 'Go');
    const { part } = await engine.event(
      'message.part.updated',
      ({ part }) => part.type === 'tool' && 'metadata' in part.state,
    );
    // The pid is the first thing printed, so its digits follow directly on the opening quote of
    // the output.
    const pid = Number(/"output":"(\d+)/.exec(JSON.stringify(part))?.[1]);
    expect(isRunning(pid)).toBe(true);

    // The engine handles SIGTERM and exits with 0. SIGKILL leaves no exit code, hence null.
    expect(await engine.kill(signal)).toBe(signal === 'SIGTERM' ? 0 : null);
    // The command sleeps for 60 seconds and the poll gives up after 20, so it cannot pass because
    // the sleep ran out.
    await expect.poll(() => isRunning(pid), PATIENCE).toBe(false);
    await engine.launch();
    expect(outline(await engine.ask(chat, 'And now?'))).toEqual([
      'user: Go',
      'assistant: On it. [bash error] !MessageAbortedError',
      'user: And now?',
      'assistant: Again.',
    ]);
  },
);

it('keeps the text of an answer whose model had fallen silent when the engine was killed', async () => {
  const engine = await startEngine();
  const chat = await engine.newChat();
  // `hold` keeps the answer open after its first piece. No later piece and no end of the answer
  // can store the text, only the timer in `Chat.append`.
  await gateway.control.answer({ steps: ['Half an answer', { hold: true }] });
  await engine.send(chat, 'Go');
  // Read from the file: a read through the engine would store the text.
  using database = new DatabaseSync(engine.environment['OPENCODE_DB'] ?? '', { readOnly: true });
  const parts = database.prepare(`SELECT json_extract(data, '$.text') AS text FROM parts`);
  await expect.poll(() => parts.all().map(({ text }) => text), PATIENCE).toContain('Half an answer');
  await engine.kill('SIGKILL');
  // Taken before the relaunch, so an end set by the next start would be later than this and fail
  // the last check.
  const killedAt = Date.now();
  await engine.launch();
  const messages = await engine.client.call('session.messages', { sessionID: chat });
  expect(outline(messages)).toEqual(['user: Go', 'assistant: Half an answer !MessageAbortedError']);
  // The time until the next start is none that the agent has worked.
  expect(messages[1]?.info.time).toMatchObject({ completed: expect.toSatisfy((end) => end <= killedAt) });
});

it('ends when its parent is killed', async () => {
  const engine = await startEngine();
  // Only the environment is needed from here on. The first process ends before another one starts
  // with the same database.
  await engine.kill('SIGTERM');
  // The `sh` after the script becomes `$0`, so `$@` is the engine's command line. The pid goes to
  // stderr, because stdout carries the engine's own output.
  const script = '"$@" & echo $! >&2; wait';
  const parent = spawn(
    'sh',
    ['-c', script, 'sh', process.execPath, ENGINE_ENTRY, ...(await engineArguments())],
    { env: engine.environment },
  );
  // Waits for the engine's first output as well as the pid, so the parent dies only after the
  // engine has started.
  const [[pid]] = await Promise.all([once(parent.stderr, 'data'), once(parent.stdout, 'data')]);
  expect(isRunning(Number(pid))).toBe(true);
  parent.kill('SIGKILL');
  await expect.poll(() => isRunning(Number(pid)), PATIENCE).toBe(false);
});

it('ends when its parent was gone before it had started', async () => {
  const engine = await startEngine();
  await engine.kill('SIGTERM');
  const orphan = spawn(process.execPath, [ENGINE_ENTRY, ...(await engineArguments())], {
    env: engine.environment,
  });
  onTestFinished(() => void orphan.kill('SIGKILL'));
  // All that the engine can see of it: nobody holds the other end of its output.
  orphan.stdout.destroy();
  // `exitCode` stays null for a process that a signal ended, so 0 means that the engine left by
  // itself.
  await expect.poll(() => orphan.exitCode, PATIENCE).toBe(0);
});

it('holds a conversation with the server that OSTREL_MODEL_URL names, over each route', async () => {
  // The server is a second gateway, whose capability serves as the key.
  const key = await gateway.capability();
  const variables = {
    OSTREL_MODEL_URL: `${gateway.backend.origin}/llm/v1/`,
    OSTREL_MODEL_NAME: GATEWAY_MODELS[0].id,
    OSTREL_MODEL_KEY: key,
  };
  const front = await startGateway({ upstream: readUpstream(variables) });
  onTestFinished(() => front.backend.close());
  const engine = await startEngine({}, front);

  for (const model of GATEWAY_MODELS) {
    // The first prompt uses two answers, the tool call and the reply; the second prompt meets the
    // refusal, which quotes 60 characters of the key.
    await gateway.control.answer(
      { steps: [{ reasoning: 'Look.' }, 'One moment.', { call: 'bash', input: { command: 'env' } }] },
      { steps: ['Seen.'], usage: { input: 70, output: 3 } },
      { refuse: { status: 401, message: `Wrong key ${key.slice(0, 60)}` } },
    );
    const chat = await engine.newChat();
    await engine.ask(chat, 'Show me', { model: modelChoice(model) });
    const messages = await engine.ask(chat, 'Again', { model: modelChoice(model) });
    expect(outline(messages).slice(1)).toEqual([
      'assistant: (Look.) One moment. [bash completed]',
      'assistant: Seen.',
      'user: Again',
      'assistant: !APIError',
    ]);
    // Index 0 is the prompt and 1 the tool call, so 2 is the reply that reported 70 and 3 tokens.
    expect(messages[2]?.info).toMatchObject({ tokens: { input: 70, output: 3 } });
    // Covers two ways out for the key: the quoted refusal and the output of `env`.
    expect(JSON.stringify(messages)).not.toContain(key.slice(0, 60));
  }
});

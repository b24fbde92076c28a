/*
 * Drives the tool host end to end, with the real plugin and policy over a bridge that records each
 * request. Every host test starts with startHost, which gives a fresh disk and a replaceable
 * engine generation, and opens sessions on the work folder. From there a test authorizes built-in
 * calls directly, connects an MCP client, or lets a plan CLI take a turn against scripted answers.
 * Checks compare what the agent was told with what the bridge was asked and what is on disk. The
 * last test covers the native rules alone.
 */
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { ToolListChangedNotificationSchema } from '@modelcontextprotocol/sdk/types.js';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ROOT } from '../../../tooling/tool.ts';
import { PLAN_CLI_IDS } from '../../contracts/ipc/plan-providers.ts';
import { SKILL_AUTHORING_TOOL_NAMES } from '../../governance/bridge.ts';
import { CHAT, loadPlugin, startBridge } from '../../plugin/testing/plugin.ts';
import { LoopbackServer, type LoopbackServerOptions } from '../../support/loopback-server.ts';
import { startAgent } from '../runners/testing/agent.ts';
import { recordingSink } from '../runners/testing/sink.ts';
import type { PlanToolGeneration } from './generation.ts';
import { LoopbackPlanToolHost, type PlanToolHostOptions } from './host.ts';
import { nativeAskAllowed, nativePermission } from './native-rules.ts';
import type { PlanToolRefusal } from './refusals.ts';
import type { PlanToolEvent, PlanToolSession } from './types.ts';

/**
 * A signal that is never aborted, since its controller is not kept.
 */
const NEVER = new AbortController().signal;
const SHELL = { environment: { PATH: process.env['PATH'] ?? '' }, windowsBash: null };
const EVERYTHING = path.join(ROOT, 'node_modules/@modelcontextprotocol/server-everything/dist/index.js');
/**
 * For effects that arrive on their own time, such as notifications and bridge requests; it retries
 * the check for up to 20 seconds.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 20_000 });

/** The real plugin and policy, over a main process that denies every approval unless the test says otherwise. */
async function startHost(options: Partial<PlanToolHostOptions> = {}) {
  const bridge = await startBridge({ 'work/note.txt': 'Milk', 'work/inner/a.txt': '' });
  // Held in an object so that a test can replace the generation while the host runs; the host
  // reads it through the callback below.
  const engine: { generation: PlanToolGeneration } = {
    generation: {
      id: 1,
      organizationId: 'ORG',
      pluginOptions: bridge.options,
      mcp: {},
      permission: {},
      pythonEnvironment: {},
      toolEnvironment: {},
      openCode: { endpoint: 'http://127.0.0.1:1', authorizationHeader: '' },
    },
  };
  const refusals: PlanToolRefusal[] = [];
  const host = new LoopbackPlanToolHost({
    // Null makes history requests go to the engine, whose endpoint here is only a placeholder
    // address.
    planHistory: async () => null,
    generation: () => engine.generation,
    onRefusal: (refusal) => refusals.push(refusal),
    ...options,
  });
  onTestFinished(() => host.close());
  // The generation says "ORG" and the default here is "org", so each ordinary opening also shows
  // that letter case does not matter.
  const open = (sessionId = CHAT, organizationId = 'org') =>
    host.openSession({ organizationId, sessionId, directory: bridge.disk.at('work') }, NEVER);
  const approvals = () => bridge.requests.filter(({ action }) => action === 'approval.ensure');
  return { bridge, engine, refusals, host, open, approvals };
}

async function connect({ url, bearerToken }: PlanToolSession) {
  const client = new Client({ name: 'test', version: '1' });
  const changed = vi.fn<() => void>();
  // Registered before connecting, so that an early notification is not lost.
  client.setNotificationHandler(ToolListChangedNotificationSchema, changed);
  const requestInit = { headers: { authorization: `Bearer ${bearerToken}` } };
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit }) as Transport);
  onTestFinished(() => client.close());
  return {
    changed,
    names: async () => (await client.listTools()).tools.map(({ name }) => name),
    // The call id travels in _meta, and the progress events of the shell test carry the same id.
    call: (name: string, input: Record<string, unknown>) =>
      client.callTool({ name, arguments: input, _meta: { callId: 'call_1' } }),
  };
}

const authorize = (session: PlanToolSession, toolName: string, input: unknown) =>
  session.authorizeBuiltInTool({ callId: 'call_1', toolName, input, messageId: 'msg_1' }, NEVER);
const saying = (text: string) => [{ type: 'text', text: expect.stringContaining(text) }];

test('a built-in call raises the very approval that the same call raises in the engine', async () => {
  const { bridge, open, approvals, refusals } = await startHost();
  const input = { filePath: bridge.disk.at('work/.env'), content: 'KEY=1' };
  // The same call goes straight to the plugin first, and its refusal becomes the expected text for
  // the plan chat.
  const engineRefusal = await (
    await loadPlugin(bridge)
  )
    .admit('write', input, 'call_1')
    .catch((error: Error) => error.message);

  expect(await authorize(await open(), 'write', input)).toEqual({ allowed: false, message: engineRefusal });
  // The order is that of the calls: the engine's approval was requested before the plan's. The two
  // may differ in the invocation id alone.
  const [fromEngine, fromPlan] = approvals();
  expect(fromPlan).toEqual({ ...fromEngine, invocationId: expect.any(String) });
  expect(refusals).toEqual([{ callId: 'call_1', tool: 'write', reason: 'approval_denied' }]);
});

test.each(PLAN_CLI_IDS)(
  '%s uses the product tools, and its own only as far as the policy allows',
  async (cli) => {
    const { bridge, open, approvals } = await startHost();
    const session = await open();
    session.useShell(SHELL);
    const results: PlanToolEvent[] = [];
    session.onToolResult((event) => results.push(event));
    const agent = await startAgent(cli);
    // Grep and bash are answered by the session's tools, while the writes are the CLI's own and
    // need authorization. Only the write to .env needs an approval, which the bridge denies.
    const steps = [
      { call: 'grep', id: 'call_grep', input: { pattern: 'Milk' } },
      { call: 'write', input: { filePath: 'plain.txt', content: 'Yes' } },
      { call: 'write', id: 'call_secret', input: { filePath: '.env', content: 'No' } },
      { call: 'bash', input: { command: 'cat plain.txt', description: 'Show it' } },
    ];
    // The first answer makes all four calls and the second ends the turn.
    agent.answers.add([{ steps }, { steps: ['Done'] }]);
    const recorded = recordingSink({
      authorize: ({ callId, tool, input }, signal) =>
        session.authorizeBuiltInTool({ callId, toolName: tool, input, messageId: 'msg_1' }, signal),
    });
    await agent.turn('Work', { tools: session, workingDirectory: bridge.disk.at('work') }, recorded).result;

    expect(recorded.cards()).toMatchObject([
      { tool: 'grep', status: 'completed', output: expect.stringContaining('note.txt') },
      { tool: 'write', status: 'completed' },
      { tool: 'write', status: 'failed', error: expect.stringContaining('Tool permission was denied') },
      { tool: 'bash', status: 'completed', output: 'Yes' },
    ]);
    expect(results[0]).toMatchObject({ callId: 'call_grep', tool: 'grep' });
    // One approval for four calls: the plain write, the search and the command went through
    // without asking.
    expect(approvals()).toMatchObject([{ callId: 'call_secret' }]);
    expect(existsSync(bridge.disk.at('work/.env'))).toBe(false);
  },
);

test('codex: its own command tool runs nothing once commands run here', async () => {
  const { bridge, open } = await startHost();
  const session = await open();
  session.useShell(SHELL);
  const agent = await startAgent('codex');
  // The model first tries the CLI's own shell and then the product's bash, so one turn shows both
  // outcomes.
  agent.answers.add([
    { steps: [{ call: 'shell', input: { command: 'touch made.txt' } }] },
    { steps: [{ call: 'bash', input: { command: 'touch here.txt', description: '' } }] },
    { steps: ['Done'] },
  ]);
  const recorded = recordingSink({
    authorize: ({ callId, tool, input }, signal) =>
      session.authorizeBuiltInTool({ callId, toolName: tool, input, messageId: 'msg_1' }, signal),
  });
  const workingDirectory = bridge.disk.at('work');
  await agent.turn('Work', { tools: session, workingDirectory }, recorded).result;
  // Both calls appear as bash, so the error text is what tells the CLI's own command from the one
  // run here.
  expect(recorded.cards()).toMatchObject([
    { tool: 'bash', status: 'failed', error: expect.stringContaining('Commands run in Ostrel') },
    { tool: 'bash', status: 'completed' },
  ]);
  // The disk confirms the cards: the refused command left no file, and the accepted one did.
  expect(['made.txt', 'here.txt'].map((name) => existsSync(path.join(workingDirectory, name)))).toEqual([
    false,
    true,
  ]);
});

test.each([
  ['task', {}, 'tool_blocked'],
  ['read', [], 'invalid_input'],
  ['read', { filePath: '/etc/shadow' }, 'blocked:critical_system_path'],
  ['apply_patch', { grantRoot: '/etc' }, 'blocked:critical_system_path'],
  // A well-formed continuation would pass the policy unjudged.
  ['grep', { pattern: 'root', path: '/etc', continuation: `${'a'.repeat(64)}.1` }, 'invalid_input'],
])('the built-in call %s %j is refused', async (tool, input, reason) => {
  const { open, refusals } = await startHost();
  // The answer to the agent and the recorded reason are checked separately, since a call could be
  // refused for the wrong reason.
  expect(await authorize(await open(), tool, input)).toMatchObject({ allowed: false });
  expect(refusals).toMatchObject([{ tool, reason }]);
});

test("closing a session withdraws its approval card although another chat keeps the folder's plugin running", async () => {
  const { bridge, open } = await startHost();
  const actions = () => bridge.requests.map(({ action }) => action);
  // The approval stays pending and its observation never settles, so the write can only end
  // through the closing of the session.
  bridge.answers['approval.ensure'] = () => ({ handle: 'policy_1', state: 'pending' });
  bridge.answers['approval.observe'] = () => new Promise(() => undefined);
  const [session, other] = [await open(), await open('ses_2')];
  const waiting = authorize(session, 'write', { filePath: '.env', content: '' });
  // Closing any earlier could come before the card exists, and then there would be nothing to
  // withdraw.
  await eventually(() => expect(actions()).toContain('approval.observe'));

  await session.close();
  expect(await waiting).toMatchObject({ allowed: false });
  await eventually(() => expect(actions()).toContain('approval.cancel'));
  // Both sessions use the same folder and generation and so share one plugin instance, which has
  // to survive the first closing.
  expect(await authorize(other, 'read', { filePath: 'note.txt' })).toMatchObject({ allowed: true });
});

test('the shell tool streams its output, runs in a relative folder, and does not run what is refused', async () => {
  const { bridge, open } = await startHost();
  const session = await open();
  session.useShell(SHELL);
  const progress: PlanToolEvent[] = [];
  session.onToolProgress((event) => progress.push(event));
  const { call } = await connect(session);

  // The relative workdir is resolved against the chat's folder, so ls finds a.txt in work/inner.
  // Exit code 2 is reported in the text and metadata, not as a tool error, and a timeout of 0 does
  // not cut the command short.
  expect(
    await call('bash', { command: 'ls; exit 2', workdir: 'inner', description: 'List', timeout: 0 }),
  ).toMatchObject({
    content: [{ text: 'a.txt\n\n\nExit code: 2' }],
    _meta: { 'ostrel/title': 'List', 'ostrel/metadata': { exit: 2 } },
  });
  // Progress carries the raw output so far, without the exit code line that the final result adds.
  expect(progress).toMatchObject([{ callId: 'call_1', metadata: { output: 'a.txt\n' } }]);
  // The first half would succeed if run alone, so the unchanged note proves that the whole command
  // was judged before any of it ran.
  expect(await call('bash', { command: 'echo gone > note.txt; sudo true', description: '' })).toMatchObject({
    isError: true,
  });
  expect(readFileSync(bridge.disk.at('work/note.txt'), 'utf8')).toBe('Milk');
});

test('what a chat loads changes its own tool list only, and its prompt has the sections of an engine chat', async () => {
  const { open } = await startHost();
  const session = await open();
  // Two chats in one folder share a plugin instance, so a capability leaking from one to the other
  // would show up here.
  const [own, other] = [await connect(session), await connect(await open('ses_2'))];
  const [authoring] = SKILL_AUTHORING_TOOL_NAMES;
  expect(await own.names()).not.toContain(authoring);
  expect(await session.systemPromptSections(NEVER)).toContain('skill-creator');

  expect(await own.call('load_capabilities', { ids: ['skill:skill-creator'] })).not.toHaveProperty('isError');
  // The list is read again only after the notification, as a real client would do.
  await eventually(() => expect(own.changed).toHaveBeenCalledOnce());
  expect(await own.names()).toContain(authoring);
  expect(await other.names()).not.toContain(authoring);
});

test('a session follows a new engine generation, with its servers and its native rules', async () => {
  const { bridge, engine, open } = await startHost();
  const { names, call, changed } = await connect(await open());
  expect(await names()).toContain('grep');
  expect(await names()).not.toContain('show_ui');

  // The connector rule lets all_echo through the policy, and the native rules below must allow it
  // as well.
  const toolPolicy = { ...bridge.options.toolPolicy, connectorRules: { all_echo: 'allow' } };
  // Nothing tells the session about the replacement; the next call has to notice the higher id.
  engine.generation = {
    ...engine.generation,
    id: 2,
    pluginOptions: { ...bridge.options, toolPolicy },
    mcp: { all: { type: 'local', command: [process.execPath, EVERYTHING] } },
    permission: { grep: 'deny', 'all_*': 'deny', all_echo: 'allow' },
  };
  // Larger than the MCP transport would read by itself.
  const refused = await call('grep', { pattern: 'x'.repeat(5 << 20) });
  expect(refused).toMatchObject({
    isError: true,
    content: saying('Tool grep is not available in this chat now.'),
  });
  await eventually(() => expect(changed).toHaveBeenCalled());
  // The pattern all_* denies the server's other tools, and the exact rule for all_echo wins over
  // it.
  expect((await names()).filter((name) => name.startsWith('all_'))).toEqual(['all_echo']);
  expect(await call('all_echo', { message: 'Hello' })).toMatchObject({ content: saying('Hello') });
});

test('the endpoint serves only the bearer of an open session, and no web page', async () => {
  const { open } = await startHost();
  const [session, other] = [await open(), await open('ses_2')];
  const params = {
    protocolVersion: '2025-03-26',
    capabilities: {},
    clientInfo: { name: 'test', version: '1' },
  };
  const post = async (headers: Record<string, string> = {}, url = session.url) => {
    const response = await fetch(url, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${session.bearerToken}`,
        accept: 'application/json, text/event-stream',
        'content-type': 'application/json',
        ...headers,
      },
      body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'initialize', params }),
    });
    // Reads the body to its end, so that no response is left open while later requests run.
    await response.text();
    return response;
  };
  // An MCP session id that belongs to the other chat; combined with this chat's token it must not
  // be found.
  const foreign = (await post({ authorization: `Bearer ${other.bearerToken}` })).headers.get(
    'mcp-session-id',
  )!;
  expect((await post({ 'mcp-session-id': foreign })).status).toBe(404);
  // Browsers send an Origin header with such a post, so its mere presence gets the request turned
  // away.
  expect((await post({ origin: 'http://page.test' })).status).toBe(404);
  expect((await post({}, `${session.url}/`)).status).toBe(404);
  // The scheme is matched by exact case, so "bearer" counts as no credentials.
  expect((await post({ authorization: `bearer ${session.bearerToken}` })).status).toBe(401);
  // Seventeen initializations at once: sixteen get through and exactly one is told to wait. The
  // refused posts above do not use up any of these places.
  const burst = await Promise.all(Array.from({ length: 17 }, () => post()));
  expect(burst.filter(({ status }) => status !== 200)).toMatchObject([{ status: 429 }]);
  await session.close();
  expect((await post()).status).toBe(401);
});

test('an opening fails for another organization, a failed start and a closed host; a failed start is forgotten', async () => {
  // The first start fails and later ones are real.
  const startServer = vi
    .fn((options: LoopbackServerOptions) => LoopbackServer.start(options))
    .mockRejectedValueOnce(new Error('No port'));
  const { open, host } = await startHost({ startServer });
  // The organization is checked before the server starts. Otherwise this opening would use up the
  // single failure, and the next one would not see "No port".
  await expect(open(CHAT, 'other')).rejects.toMatchObject({ code: 'scope_mismatch' });
  await expect(open()).rejects.toThrow('No port');
  // Succeeds only if the host starts anew instead of keeping the rejected start.
  await open();
  await host.close();
  await expect(open()).rejects.toMatchObject({ code: 'closed' });
});

test('native rules: the exact rule beats the longest prefix, and only "allow" allows', () => {
  const rules = {
    'mail_*': 'deny',
    'mail_read*': 'allow',
    mail_read_all: 'ask',
    webfetch: { '*': 'allow', 'http:*': 'ask' },
  };
  // mail_send matches mail_* alone. mail_read_one matches both patterns and the longer mail_read*
  // wins. mail_read_all has an exact rule, and a name without a match gives undefined.
  expect(
    ['mail_send', 'mail_read_one', 'mail_read_all', 'other'].map((name) => nativePermission(rules, name)),
  ).toEqual(['deny', 'allow', 'ask', undefined]);
  const allows = (...patterns: string[]) => nativeAskAllowed(rules, { permission: 'webfetch', patterns });
  // The https address matches only "*", because "http:" is not a prefix of "https:". Adding the
  // http address brings in an "ask", which fails the whole request, and a request without patterns
  // is not allowed either.
  expect([allows('https://a.test'), allows('https://a.test', 'http://a.test'), allows()]).toEqual([
    true,
    false,
    false,
  ]);
});

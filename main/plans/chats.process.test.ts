/*
 * Runs the plan chats against a scripted agent that stands in for both tools, with real folders
 * and stubbed ports. The tests check what an agent is given, that a failed start lets go of what
 * it held, and that a change of member ends a running turn. `setUp` wires it together and returns
 * `world`, whose account the tests swap and whose counters the stubs move. A test sends through
 * the agent, then waits for its run or for the finished reply.
 */
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PlanCliId } from '../contracts/ipc/plan-providers.ts';
import { isWithin } from '../support/contained-path.ts';
import { testFolder } from '../support/testing/folder.ts';
import { PlanChats, type PlanTransportPorts } from './chats.ts';
import { planConfigFolder, type PlanAccount } from './folders.ts';
import type { PlanToolSession } from './tool-host/types.ts';
import { CHAT, ScriptedPlan } from './transport/testing/scripted-plan.ts';

const PATIENCE = { timeout: 20_000 };

const ANA = { accountId: 'ana', organizationId: 'acme', userName: 'Ana' };
const BEN = { accountId: 'ben', organizationId: 'acme', userName: 'Ben' };

function setUp(cli: PlanCliId, more: Partial<PlanTransportPorts> = {}) {
  const userDataPath = testFolder({
    'workspaces/chat/mine/': '',
    'workspaces/chat/other/': '',
    'cache/': '',
  });
  const folder = path.join(userDataPath, 'workspaces/chat/mine');
  // This folder has to exist before the turn starts, because the deny list is built from what the
  // user data folder contains at that moment.
  const bensSignIn = planConfigFolder(userDataPath, BEN.accountId, 'codex');
  mkdirSync(bensSignIn, { recursive: true });
  const agent = new ScriptedPlan(cli);
  // Shared between the stubs and the assertions. `leases` and `sessions` go up when something is
  // handed out and down when it is given back, so zero means that nothing is held.
  const world = { account: ANA as PlanAccount | null, leases: 0, sessions: 0, usage: 0 };
  const tool = {
    async use(_: AbortSignal, work: (binary: string) => Promise<void>) {
      world.leases += 1;
      await work('/agent').finally(() => (world.leases -= 1));
    },
  };
  const chats = new PlanChats({
    userDataPath,
    system: 'darwin',
    ambient: { HOME: '/home/ana', Path: '/none', OTHER_API_KEY: 'secret' },
    // Differs from the ambient "/none", so the test can tell which of the two paths reached the
    // agent.
    loginShell: async () => ({ PATH: '/login' }),
    account: () => world.account,
    runners: { 'claude-code': agent.runner, codex: agent.runner },
    tools: { 'claude-code': tool, codex: tool },
    signInMethod: () => 'subscription',
    toolVersion: () => '1.0.0',
    enqueueUsage: async () => void (world.usage += 1),
    planModelAvailable: () => true,
    async moveToTrash() {},
    async requestReconnect() {},
    noteLimit() {},
  });
  onTestFinished(() => chats.dispose());
  const session: Partial<PlanToolSession> = {
    url: 'http://tools.test',
    bearerToken: 'token',
    policyRoots: { protectedRoots: ['/protected'], readOnlyRoots: ['/skills'], scratchRoots: ['/scratch'] },
    systemPromptSections: async () => 'The project brief.',
    shellEnvironment: async (PATH) => ({
      environment: { PATH: `/bin:${PATH}` },
      readableRoots: [],
      writableRoots: [],
    }),
    onToolResult: () => () => undefined,
    onToolProgress: () => () => undefined,
    beginTurn() {},
    async prepareMessage() {},
    // Reached with "claude-code" but not with "codex", as this session does not set
    // `confinesCommands`. It makes a turn fail at a point where both the lease and the session are
    // open.
    useShell() {
      throw new Error('The session broke.');
    },
    close: async () => void (world.sessions -= 1),
  };
  // Each call passes fresh ports, as a new engine generation would, while `PlanChats` decides
  // whether the transport behind them stays the same.
  const transportOf = (scope: PlanAccount) =>
    chats.createTransport({
      scope,
      workingDirectory: async () => folder,
      unattended: async () => false,
      toolSession: async () => ((world.sessions += 1), session as PlanToolSession),
      askApproval: async () => ({ allowed: false }),
      convertMedia: async () => ({ kind: 'native', mime: 'image/png' }),
      createSubagentChat: async () => 'ses_child',
      planModels: () => [],
      onUsageError() {},
      ...more,
    });
  agent.transport = transportOf(ANA);
  const reply = () =>
    vi.waitUntil(async () => (await agent.messages()).find(({ finishReason }) => finishReason), PATIENCE);
  return { agent, bensSignIn, chats, folder, reply, transportOf, userDataPath, world };
}

test("an agent gets its member's sign-in, and can read nothing else of the app's data", async () => {
  const { agent, bensSignIn, folder, userDataPath } = setUp('codex');
  const file = { uri: 'file:///in/a.txt', mimeType: 'text/plain', displayName: 'a.txt', byteSize: 1 };
  await agent.send('one', { files: [file] });
  const { filesystem, environment, systemPrompt, text } = await vi.waitUntil(() => agent.run, PATIENCE);
  const isDenied = (place: string) => filesystem.deny.some((denied) => isWithin(denied, place));
  const others = [bensSignIn, `${userDataPath}/cache`, `${folder}/../other`, '/home/ana/.ssh', '/protected'];
  // Keeps the places that are not denied. The chat's own folder must be the one left, although it
  // lies inside the denied user data folder.
  expect([folder, ...others].filter((place) => !isDenied(place))).toEqual([folder]);
  expect(filesystem).toMatchObject({ read: ['/skills', '/in/a.txt'], write: ['/scratch'] });
  const CODEX_HOME = planConfigFolder(userDataPath, ANA.accountId, 'codex');
  // The login shell's "/login" replaces "/none", then the session puts "/bin:" before it, and the
  // variable keeps its spelling "Path". The unrelated API key does not get through.
  expect(environment).toEqual({ HOME: '/home/ana', Path: '/bin:/login', CODEX_HOME });
  expect(systemPrompt).toMatch(/Ana.*\nThe project brief\.$/s);
  expect(text).toBe('one\n\nAttached files (saved on this computer):\n- a.txt: /in/a.txt');
});

test.for([
  ['a failure after the tool session opened', {}, 'tool_error'],
  [
    'a task without tools',
    { toolSession: async () => null, unattended: async () => true },
    'tools_unavailable',
  ],
] as const)('%s leaves neither the tool nor a session held', async ([, ports, code]) => {
  const { agent, reply, world } = setUp('claude-code', ports);
  await agent.send('one');
  expect((await reply()).error?.code).toBe(code);
  // Polled, since the reply can be finished before the release has run to its end.
  await expect.poll(() => world).toMatchObject({ leases: 0, sessions: 0 });
});

test('a turn outlives an engine generation, but not its member', async () => {
  const { agent, chats, reply, transportOf, world } = setUp('codex');
  await agent.send('one');
  const { signal } = await vi.waitUntil(() => agent.run, PATIENCE);
  // An organization id that differs in case still means the same member, so the transport is kept
  // and the run is not aborted.
  expect([transportOf({ ...ANA, organizationId: 'ACME' }) === agent.transport, signal.aborted]).toEqual([
    true,
    false,
  ]);
  expect(await chats.planChatHistory(CHAT)).toHaveLength(2);
  // Ana is still signed in here, so asking on Ben's behalf yields nothing.
  expect(await chats.planChatHistory(CHAT, BEN)).toBeNull();

  world.account = BEN;
  // Asking for Ben's transport disposes of Ana's, which cancels the run that was waiting.
  expect(await transportOf(BEN).owns(CHAT)).toBe(false);
  expect([(await reply()).state, await chats.planChatHistory(CHAT)]).toEqual(['cancelled', null]);
  // The agent still sends through Ana's transport. The preparation compares her scope with Ben's
  // account and refuses, so the runner sees no second run and no usage is queued.
  await agent.send('two');
  await expect.poll(async () => (await agent.messages())[3]?.error?.code).toBe('not_signed_in');
  expect([agent.runs.length, world.usage]).toEqual([1, 0]);
});

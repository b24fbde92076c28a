// Another member signs in, or grants are revoked, while something of the first member's is still open.
import { expect, test, vi } from 'vitest';
import { openDevice, scope } from '../chat/testing/device.ts';
import { MAIL, TestPolicy } from '../chat/testing/policy.ts';
import { ConnectorCalls } from '../connectors/calls.ts';
import { CHAT, PROMPT } from '../harness/testing/memory-state.ts';
import { ScriptedChat } from '../harness/testing/scripted-chat.ts';
import { uuid } from '../support/testing/uuid.ts';
import { runningWorld } from './testing/world.ts';

type World = Awaited<ReturnType<typeof runningWorld>>;

const COLLEAGUE = uuid(5);
const EXPIRED = { error: { code: 'session_expired' } };
const send = { connectorId: MAIL, callId: 'call_1', toolName: 'send', arguments: {} };

/** More than a reply takes until its call goes on. */
const REPLY_STEPS = 60;
const SESSION_READ = {
  policyKey: 'a'.repeat(64),
  targets: [{ path: '/keys', directory: true, boundaries: ['/keys'] }],
};

/** The sign-in changes first; the local data of the first member close a little later. */
const CHANGES: readonly [string, (world: World) => void][] = [
  [
    'a colleague signs in',
    ({ session }) => session.change({ user: { id: COLLEAGUE, displayName: 'Tomas' } }),
  ],
  [
    'the local data open for a colleague',
    ({ localData }) =>
      Object.assign(localData, {
        access: { ...localData.access, scope: { ...scope, accountId: COLLEAGUE } },
      }),
  ],
];

// Each check triggers the change from inside something the engine's call waits for, so the call
// begins under the first member and ends under another state.
test.each(CHANGES)(
  'when %s, an open call of the engine brings nothing to either',
  async (_change, change) => {
    const world = await runningWorld();
    const { first, provide, gateway, issuer, local, time, policy, coordinator } = world;
    await first.ask('load_connectors', { ids: [MAIL] });
    // Records the sign-in and the open local data, runs one call that disturbs them, and puts both
    // back so that the next check starts with the first member again. The restore follows the
    // await without a finally, so ask has to resolve; an ask that can reject turns the rejection
    // into a value first.
    const during = async (ask: () => Promise<unknown>) => {
      const { snapshot } = world.session;
      const { access } = world.localData;
      const answer = await ask();
      world.session.change(snapshot);
      Object.assign(world.localData, { access });
      return answer;
    };
    // Wraps an answer so that the change happens at the moment the answer is asked for. The caller
    // gets its result only after the sign-in or the local data have moved on.
    const changes =
      <Answer>(answer: Answer) =>
      async () => {
        change(world);
        return answer;
      };

    provide({ authentication: () => false, execution: changes({ sent: true }) });
    expect(await during(() => first.ask('connector.execute', send))).toMatchObject(EXPIRED);
    provide({ approval: changes({ allowed: true }) });
    const wait = { callId: 'call_2', tool: 'bash' };
    expect(await during(() => first.ask('approval.wait', wait))).toMatchObject(EXPIRED);

    local.answer = changes({
      kind: 'text',
      text: 'Only for Ada',
      method: 'LiteParse',
      truncated: false,
    });
    for (const route of [first.media, first.websearch, first.templateCommands]) {
      const { url, token } = route ?? expect.unreachable();
      const reply = (await during(() => first.post(url, token, {}))) as Response;
      // The address stands in both tuples so that a failed comparison shows which of the three
      // routes let the text through.
      expect([url, await reply.text()]).toEqual([url, expect.not.stringContaining('Only for Ada')]);
    }

    await time.advance(3_600_000);
    // The relay asks for the member itself; prompts and product tools rely on what the authority says.
    policy.slowness = changes(undefined);
    const catalogue = () => coordinator.loadExecutionCatalog(scope).catch((error: unknown) => error);
    expect(await during(catalogue)).toMatchObject({ code: 'session_expired' });
    policy.slowness = async () => undefined;

    issuer.before = changes(undefined);
    expect(((await during(() => first.model())) as Response).status).toBeGreaterThanOrEqual(400);
    // A status of 400 or more could also come from the gateway itself; the empty list shows that
    // the request was not passed on.
    expect(gateway.calls).toEqual([]);
  },
);

test('a check whose member leaves while the policy is read calls no tool', async () => {
  const { access } = openDevice();
  const localData: { access: typeof access | null } = { access };
  const catalog = new TestPolicy().catalogue();
  const call = vi.fn(async () => ({ sent: true }));
  const calls = new ConnectorCalls({
    localData,
    gateway: { call },
    catalog: {
      // Reads the real resolved catalogue first and swaps the access afterwards, so the member
      // changes between the policy's read and the tool call.
      async loadResolvedCatalog(...request: Parameters<typeof catalog.loadResolvedCatalog>) {
        const resolved = await catalog.loadResolvedCatalog(...request);
        localData.access = now;
        return resolved;
      },
    },
  } as never);
  const check = () =>
    calls.executeCheckTool(scope, { connectorId: MAIL, toolName: 'read' }, {}, new AbortController().signal);

  // With the access left as it is, the check goes through. This control shows that the later
  // refusals come from the change of access and not from the set-up.
  let now: typeof access | null = access;
  expect(await check()).toEqual({ sent: true });
  // The loop assigns the outer now, which the catalogue above reads: first no access at all, then
  // a colleague's. Access is put back at the start of each round because the round before replaced
  // it.
  for (now of [null, { ...access, scope: { ...scope, accountId: COLLEAGUE } }]) {
    localData.access = access;
    await expect(check()).rejects.toMatchObject({ code: 'session_expired' });
  }
  // The one call belongs to the control; both refused checks stopped before the gateway.
  expect(call).toHaveBeenCalledTimes(1);
});

test.each([
  ['read files', { tool: 'read', sessionRead: SESSION_READ }],
  ['use the browser', { tool: 'browser', browserRun: true }],
  ['use the computer', { tool: 'computer_click', computerRun: true }],
])('a "for this chat" to %s outlives no revocation while it is on its way', async (_what, request) => {
  // Sweeps the revocation across the reply: round 0 revokes directly after the reply is sent,
  // round 60 after sixty microtask turns. A fresh chat per round keeps a grant of one round out of
  // the next.
  for (let steps = 0; steps <= REPLY_STEPS; steps += 1) {
    const chat = new ScriptedChat();
    const ask = async (callId: string) => {
      await chat.adapter.sendPrompt(PROMPT);
      const call = { action: 'approval.wait', sessionId: CHAT.sessionId, callId, ...request };
      const answer = chat.adapter.requestToolApproval(call, new AbortController().signal);
      // The last one is still open at the end.
      answer.catch(() => undefined);
      await chat.emit();
      return { answer, cards: await chat.adapter.listApprovals(CHAT) };
    };
    const { answer, cards } = await ask('call_1');
    const reply = { ...CHAT, approvalId: cards[0]?.approvalId, decision: 'allow_session' };
    // Not awaited, so that the revocation below can land while the reply is still being handled.
    const replied = chat.adapter.respondToApproval(reply);
    for (let step = 0; step < steps; step += 1) await Promise.resolve();
    chat.adapter.forgetRememberedApprovals();
    await replied;
    // The plugin remembers anything else for the whole chat.
    if (steps === 0) expect(await answer).toEqual({ allowed: true });
    await answer;

    await chat.emit(chat.message('msg_answer', { parentMessageId: 'msg_1' }), chat.state('idle'));
    // One card means that the second call asks the member again. A grant that survived would
    // answer it without a card and give 0; steps is included to name the round.
    expect([steps, (await ask('call_2')).cards.length]).toEqual([steps, 1]);
  }
});

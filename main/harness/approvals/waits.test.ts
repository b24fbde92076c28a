/*
 * Exercises tool approvals through the adapter of a scripted chat, not by calling the approval
 * classes directly. Each test starts from running(), asks for tools, lists the cards that result,
 * answers or withdraws them and checks what the calls received. A call stays pending until its
 * card is answered, so a test that awaited one too early would hang. Chat state, saved grants and
 * emitted events are read from the same scripted chat.
 */
import { expect, test } from 'vitest';
import type { HarnessApprovalDecision } from '../../contracts/harness/approvals.ts';
import { CHAT, MODEL, PROMPT } from '../testing/memory-state.ts';
import { ScriptedChat } from '../testing/scripted-chat.ts';

const KEY = 'a'.repeat(64);
const never = new AbortController().signal;
/**
 * Each command carries the same persistentKey, so where rm is allowed and git still asks, the
 * program name made the difference and not the key.
 */
const command = (name: string) => ({
  tool: 'bash',
  arguments: { command: `${name} x` },
  persistentKey: KEY,
  commandPermission: name,
});
const read = (path: string, boundary = '/keys') => ({
  tool: 'read',
  targets: [path],
  sessionRead: { policyKey: KEY, targets: [{ path, directory: true, boundaries: [boundary] }] },
});

/** A running chat with a subagent, "ses_sub". */
async function running() {
  const chat = new ScriptedChat();
  chat.bind('ses_sub', { parentSessionId: CHAT.sessionId, isSubagent: true });
  await chat.adapter.sendPrompt(PROMPT);
  let calls = 0;
  const cards = async () => {
    await chat.emit();
    return chat.adapter.listApprovals(CHAT);
  };
  return {
    chat,
    cards,
    // Gives each call a fresh callId, since a second waiting call with the same session and callId
    // is refused as a repeat. The fields come last, so a test can move the call to ses_sub.
    ask: (fields: object, signal = never) =>
      chat.adapter.requestToolApproval(
        { action: 'approval.wait', sessionId: CHAT.sessionId, callId: `call_${++calls}`, ...fields },
        signal,
      ),
    decide: async (decision: HarnessApprovalDecision) => {
      const [card] = await cards();
      return chat.adapter.respondToApproval({ ...CHAT, approvalId: card?.approvalId, decision });
    },
  };
}

test('a card holds the chat until it is answered, and takes no second, different answer', async () => {
  const { chat, ask, cards, decide } = await running();
  const call = ask(command('rm'));
  const [card] = await cards();
  expect([chat.binding.state, card]).toMatchObject([
    'awaiting_approval',
    { alwaysAllow: 'command', commandPermission: 'rm' },
  ]);
  // A command offers no session grant. The failed reply is forgotten, which is why allow_once can
  // still be given to the same card.
  await expect(decide('allow_session')).rejects.toThrow();
  await decide('allow_once');
  expect([await call, chat.binding.state, chat.grants]).toEqual([{ allowed: true }, 'running', []]);
  const again = (decision: string) =>
    chat.adapter.respondToApproval({ ...CHAT, approvalId: card?.approvalId, decision });
  await again('allow_once');
  await expect(again('deny')).rejects.toThrow();
  expect(chat.binding.cancelledMessageId).toBeUndefined();
});

test('"Always allow" covers open and later calls of that command only', async () => {
  const { ask, cards, decide } = await running();
  // The first card is for rm. Allowing it also settles the second rm card, which was already open,
  // while git keeps waiting.
  const calls = [ask(command('rm')), ask(command('rm')), ask(command('git'))];
  await decide('allow_always');
  expect([await calls[1], await ask(command('rm'))]).toEqual([{ allowed: true }, { allowed: true }]);
  expect(await cards()).toMatchObject([{ commandPermission: 'git' }]);
});

test('"Always allow" on joined commands covers their programs, and no others', async () => {
  const { chat, ask, cards, decide } = await running();
  const joined = (...names: string[]) => ({ ...command('shell'), joinedPermissions: names });
  void ask(joined('rm', 'ls'));
  expect(await cards()).toMatchObject([{ alwaysAllow: 'command', joinedPermissions: ['rm', 'ls'] }]);
  await decide('allow_always');
  expect(chat.grants).toEqual(['rm', 'ls'].map((name) => ({ kind: 'command', command: name })));
  expect(await Promise.all([ask(command('rm')), ask(joined('ls', 'rm'))])).toEqual([
    { allowed: true },
    { allowed: true },
  ]);
  // git was not allowed, so ls alone does not carry the joined call. The bare shell command asks
  // too, because the joined answer saved rm and ls but not the name shell.
  void ask(joined('ls', 'git'));
  void ask(command('shell'));
  expect(await cards()).toHaveLength(2);
});

test('without a sandbox no earlier "Always allow" covers a command', async () => {
  const { ask, cards, decide } = await running();
  void ask(command('shell'));
  await decide('allow_always');
  void ask({ tool: 'bash', arguments: { command: 'ls' }, sandboxGap: 'missing' });
  const [card] = await cards();
  expect(card).toMatchObject({ sandboxGap: 'missing', onceOnly: true });
  expect(card).not.toHaveProperty('alwaysAllow');
});

test.each([
  ['a denial', (run: Awaited<ReturnType<typeof running>>) => run.decide('deny')],
  [
    'a stop',
    ({ chat }: Awaited<ReturnType<typeof running>>) =>
      chat.adapter.cancelPrompt({ ...CHAT, messageId: 'msg_1' }),
  ],
])('%s refuses every call of the chat and its subagents', async (_, end) => {
  const run = await running();
  const calls = [
    run.ask(command('rm')),
    run.ask(read('/keys')),
    run.ask({ ...command('rm'), sessionId: 'ses_sub' }),
  ];
  await run.cards();
  await end(run);
  expect(await Promise.all(calls)).toEqual([{ allowed: false }, { allowed: false }, { allowed: false }]);
  expect([await run.cards(), run.chat.of('approval.resolved').length]).toEqual([[], 3]);
});

test('reads of one place share a card in the root chat, and a caller that leaves gets nothing', async () => {
  const { ask, cards, decide } = await running();
  const leaving = new AbortController();
  const calls = [ask(read('/keys'), leaving.signal), ask({ ...read('/keys'), sessionId: 'ses_sub' })];
  expect((await cards()).map(({ members }) => members?.length)).toEqual([2]);
  // Leaving removes one member and keeps the card open for the other. The later allow_once must
  // not reach the call that left.
  leaving.abort();
  expect(await cards()).toMatchObject([{ members: [{ sessionId: 'ses_sub' }] }]);
  await decide('allow_once');
  expect(await Promise.all(calls)).toEqual([{ allowed: false }, { allowed: true }]);
});

test('a read allowed for the chat covers its subfolders, not a sibling or a deeper boundary, until a reset', async () => {
  const { chat, ask, cards, decide } = await running();
  void ask(read('/keys/a'));
  await decide('allow_session');
  // "..b" is an ordinary folder name inside /keys/a, not a step up to the parent. A check for
  // leading dots alone would wrongly ask again.
  expect(await ask({ ...read('/keys/a/..b'), sessionId: 'ses_sub' })).toEqual({ allowed: true });
  // /keys/ab starts with the same letters as /keys/a but is its sibling, so a plain prefix test
  // would let it through.
  void ask(read('/keys/ab'));
  void ask(read('/keys/a/.ssh', '/keys/a/.ssh'));
  expect(await cards()).toHaveLength(2);
  chat.adapter.forgetRememberedApprovals();
  void ask(read('/keys/a'));
  expect(await cards()).toHaveLength(3);
});

test('a card that was open during a reset leaves no grant behind', async () => {
  const { chat, ask, cards, decide } = await running();
  void ask(read('/keys'));
  // The card has to be open before the reset, as it keeps the grant epoch from its creation. The
  // later allow_session then adds to that old epoch, which new calls do not consult.
  await cards();
  chat.adapter.forgetRememberedApprovals();
  await decide('allow_session');
  void ask(read('/keys'));
  expect(await cards()).toHaveLength(1);
});

// The rows sit on either side of the limit: 500,000,000 bytes still gets the offer and one byte
// more loses it. Both pass large: false, so the offer follows totalBytes.
test.each([
  [500_000_000, 'tool'],
  [500_000_001, undefined],
])('a download of %i bytes offers the lasting grant %s', async (totalBytes, offered) => {
  const { ask, cards } = await running();
  void ask({ tool: 'browser.download', browserDownload: { filename: 'a.zip', totalBytes, large: false } });
  const [card] = await cards();
  expect([card?.capabilityLabel, card?.alwaysAllow]).toEqual(['Download file', offered]);
});

test('an argument cannot dress a command up as a download', async () => {
  const { ask, cards } = await running();
  // Here browserDownload sits among the command's own arguments and not at the top level of the
  // request. The card therefore keeps the shell wording and carries no download.
  void ask({
    tool: 'bash',
    arguments: { command: 'rm -rf x', browserDownload: { filename: 'a', totalBytes: 1, large: false } },
  });
  const [card] = await cards();
  expect([card?.capabilityLabel, card?.browserDownload]).toEqual([
    'Allow an action on your computer',
    undefined,
  ]);
});

test('a repeated protocol request keeps its decision, and a changed or released one gets none', async () => {
  const { chat, decide } = await running();
  const call = { sessionId: CHAT.sessionId, callId: 'call_1', invocationId: MODEL };
  const step = (action: string, fields: object) =>
    chat.adapter.observeToolApproval({ action: `approval.${action}`, ...call, ...fields }, never, never);
  const { handle } = await step('ensure', command('rm'));
  const automation = { runner: null, runnerChange: false, runnerAsked: false, checkConnectors: null };
  // Repeating ensure with the same command returns the same handle, even with automation added, so
  // that field does not count as a change of action.
  expect(await step('ensure', { ...command('rm'), automation })).toEqual({ handle, state: 'pending' });
  await expect(step('ensure', command('git'))).rejects.toThrow('The original approval action changed.');
  await expect(step('observe', { handle: 'forged' })).rejects.toThrow(
    'The original approval call is unavailable.',
  );
  await expect(step('release', { handle })).rejects.toThrow('Cannot release a pending approval.');
  const observed = step('observe', { handle });
  await decide('deny');
  expect([await observed, await step('release', { handle })]).toMatchObject([
    { state: 'denied' },
    { state: 'denied' },
  ]);
  // Release ends the call for good: its callId cannot be ensured again, not even for the same
  // command.
  await expect(step('ensure', command('rm'))).rejects.toThrow(
    'The approval call is unavailable or at capacity.',
  );
});

test('computer use is decided once for a run, and a call that was aborted decides nothing', async () => {
  const { ask, cards, decide } = await running();
  const use = { tool: 'computer_click', computerRun: true };
  const first = new AbortController();
  // Both calls share one card. The aborted one rejects instead of resolving to a refusal, and the
  // run decision then covers the second call and a later third without a new card.
  const aborted = ask(use, first.signal);
  const second = ask(use);
  expect(await cards()).toHaveLength(1);
  first.abort();
  await expect(aborted).rejects.toThrow();
  await decide('allow_run');
  expect([await second, await ask(use), await cards()]).toEqual([{ allowed: true }, { allowed: true }, []]);
});

test('a stop while the member is asked about computer use is no failure of the call', async () => {
  const { chat, ask, cards } = await running();
  const call = ask({ tool: 'computer_click', computerRun: true });
  // The expectation is attached before the stop, because the call may reject during cancelPrompt
  // and would then count as an unhandled rejection.
  const outcome = expect(call).rejects.toMatchObject({ code: 'cancelled' });
  await cards();
  await chat.adapter.cancelPrompt({ ...CHAT, messageId: 'msg_1' });
  await outcome;
});

test('a turn that another chat began uses nothing that this chat was allowed', async () => {
  const { chat, ask, cards, decide } = await running();
  const use = { tool: 'computer_click', computerRun: true };
  for (const request of [read('/keys'), use]) {
    void ask(request);
    await decide('allow_session');
    expect(await ask(request)).toMatchObject({ allowed: true });
  }
  // A user message with the id msg_chat_1 and a reply to it make the current turn one that another
  // chat began. From here session grants are looked up under a scope of that turn.
  await chat.emit(
    chat.message('msg_chat_1', { role: 'user' }),
    chat.message('msg_2', { parentMessageId: 'msg_chat_1' }),
  );
  const asked = [ask(read('/keys')), ask(use)];
  expect(await cards()).toHaveLength(2);
  await decide('allow_session');
  await decide('allow_run');
  expect(await Promise.all(asked)).toEqual([{ allowed: true }, { allowed: true }]);
  expect(await ask(read('/keys'))).toEqual({ allowed: true });
});

test('an agent whose call was refused is at work again, not waiting for the member', async () => {
  const { chat, ask, cards, decide } = await running();
  const call = ask(command('rm'));
  await cards();
  await decide('deny');
  expect([(await call).allowed, chat.binding.state]).toEqual([false, 'running']);
});

test.each(['allow_once', 'deny'] as const)(
  'a resting chat rests again after a card (%s)',
  async (decision) => {
    const { chat, ask, cards, decide } = await running();
    // Ends the turn, so the chat is idle when the download asks. The card raises the state to
    // awaiting_approval, and the answer must restore idle and not the usual running.
    await chat.emit(chat.message('msg_2', { parentMessageId: 'msg_1' }), chat.state('idle'));
    expect(chat.binding.state).toBe('idle');
    const download = { filename: 'a.zip', totalBytes: 1, large: false };
    const call = ask({ tool: 'browser.download', browserDownload: download });
    await cards();
    expect(chat.binding.state).toBe('awaiting_approval');
    await decide(decision);
    expect([(await call).allowed, chat.binding.state]).toEqual([decision !== 'deny', 'idle']);
    expect(chat.binding.cancelledMessageId).toBeUndefined();
  },
);

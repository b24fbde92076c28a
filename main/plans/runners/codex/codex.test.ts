// What the stand-in never sends.
import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import type { PlanAuthorizeDecision } from '../runner.ts';
import { recordingSink } from '../testing/sink.ts';
import { CodexApprovals } from './approvals.ts';
import { codexAppServerArguments } from './arguments.ts';
import { AppServerConnection } from './connection.ts';
import { reportItem } from './items.ts';
import { codexLimitStatus } from './reports.ts';

/**
 * The controller is not kept, so this signal cannot fire.
 */
const NEVER = new AbortController().signal;

/**
 * `decide` plays the policy and sees just the tool input; `asked` returns the authorize calls that
 * the sink recorded.
 */
function approvalsWith(decide: (input: Record<string, unknown>) => PlanAuthorizeDecision) {
  const { sink, seen } = recordingSink({ authorize: async ({ input }) => decide(input) });
  return { approvals: new CodexApprovals(sink, NEVER), asked: () => seen('authorize') };
}

// The two rows also cover both reply styles, `abort` for the older method and `decline` for the
// newer one. The policy would allow anything, so the refusal has to come from the missing text.
test.each([
  ['execCommandApproval', ['rm', '-rf', '.'], 'abort'],
  ['item/commandExecution/requestApproval', undefined, 'decline'],
])('%s without a command text is declined unasked', async (method, command, decision) => {
  const { approvals, asked } = approvalsWith(() => ({ allowed: true }));
  expect(await approvals.answer(method, { itemId: 'a', command })).toEqual({ decision });
  expect(asked()).toEqual([]);
});

test('a command that the policy rewrote is declined', async () => {
  const { approvals } = approvalsWith(() => ({ allowed: true, updatedInput: { command: 'ls' } }));
  // The policy turns either command into `ls`. For `ls` that changes nothing and it is approved;
  // `ls /` no longer matches what the agent would run.
  const answer = (command: string) => approvals.answer('execCommandApproval', { command });
  expect([await answer('ls'), await answer('ls /')]).toEqual([
    { decision: 'approved' },
    { decision: 'abort' },
  ]);
});

test('every path of a patch is judged, also the target of a move, until the first refusal', async () => {
  const { approvals, asked } = approvalsWith(({ filePath }) => ({
    allowed: filePath !== '/.env',
    message: 'No.',
  }));
  // The noted paths are `/a`, `/.env` and `/c`. The second is refused, so `/c` is never asked
  // about and two calls are recorded.
  approvals.notePatch('a', [{ path: '/a', kind: { move_path: '/.env' } }, { path: '/c' }]);
  expect(await approvals.answer('item/fileChange/requestApproval', { itemId: 'a' })).toEqual({
    decision: 'decline',
  });
  expect(asked()).toMatchObject([{ callId: 'a' }, { callId: 'a-1', input: { filePath: '/.env' } }]);
  expect(approvals.refusalOf('a')).toBe('No.');
});

test('the sandbox is widened to the allowed paths only', async () => {
  const { approvals, asked } = approvalsWith(({ filePath }) => ({ allowed: filePath !== '/secret' }));
  // The first entry asks to read `/out`, which the write list already covers, and the second has
  // no plain path. Neither adds a question.
  const entries = [
    { path: { type: 'path', path: '/out' }, access: 'read' },
    { path: { type: 'special' }, access: 'write' },
  ];
  // The number 7 is dropped as it is no path. That leaves `/in` to read, then `/out` and `/secret`
  // to write: three questions, of which the last is refused.
  const permissions = { fileSystem: { read: ['/in', '/out', 7], write: ['/out', '/secret'], entries } };
  expect(await approvals.answer('item/permissions/requestApproval', { itemId: 'a', permissions })).toEqual({
    permissions: { fileSystem: { read: ['/in'], write: ['/out'] } },
    scope: 'turn',
  });
  expect(asked()).toMatchObject([{ tool: 'read' }, { tool: 'write' }, { tool: 'write' }]);
});

test('a command that only reads and searches is shown as its steps, also when it finds nothing', () => {
  const { sink, cards } = recordingSink();
  const commandActions = [
    { type: 'read', path: 'a' },
    { type: 'search', query: 'x' },
  ];
  // Status and exit code both speak of failure, yet the last step is a search, for which exit code
  // 1 means no match.
  const item = {
    type: 'commandExecution',
    id: 'a',
    cwd: '/work',
    status: 'failed',
    exitCode: 1,
    commandActions,
  };
  reportItem(item, true, sink, undefined);
  // One action of an unknown type is enough to lose the step view, so the same command becomes a
  // single `bash` card with its exit code.
  reportItem(
    { ...item, id: 'b', commandActions: [...commandActions, { type: 'unknown' }] },
    true,
    sink,
    undefined,
  );
  expect(cards()).toMatchObject([
    { callId: 'a', tool: 'read', input: { filePath: '/work/a' }, status: 'completed' },
    { callId: 'a-step-1', tool: 'grep', input: { path: '/work', pattern: 'x' }, status: 'completed' },
    { callId: 'b', tool: 'bash', metadata: { exit: 1 } },
  ]);
});

// The rows expect no status at 70 percent, the fuller of two windows when both are given, 10,080
// minutes read as a week, and a reset time of 5 seconds turned into 5000 milliseconds.
test.each([
  [{ primary: { usedPercent: 70 } }, null],
  [
    { primary: { usedPercent: 80 }, secondary: { usedPercent: 96, windowDurationMins: 10_080, resetsAt: 5 } },
    { state: 'near', window: 'weekly', usedPercent: 96, resetsAtMs: 5000, level: 95 },
  ],
  [
    // A time in milliseconds lies millennia ahead, where no timestamp reaches.
    { primary: { usedPercent: 100, resetsAt: 1_798_000_000_000 } },
    { state: 'reached', window: 'other', usedPercent: 100, resetsAtMs: null, level: 100 },
  ],
  [
    { rateLimitReachedType: 'credits' },
    { state: 'reached', window: 'other', usedPercent: 100, resetsAtMs: null, level: 100 },
  ],
])('the limits %j', (limits, status) => {
  expect(codexLimitStatus(limits)).toEqual(status);
});

test('the command line holds no token, quotes its paths, and gives a read-only call no network', () => {
  // `/b` and `/c` each stand in two lists, so the expected table shows which level wins. The quote
  // and brace in the first path check the quoting.
  const filesystem = { deny: ['/a"}', '/b'], read: ['/b', '/c'], write: ['/c'] };
  const setup = { tools: { url: 'http://host', bearerToken: 'SECRET' }, filesystem, modelCatalog: null };
  const turn = codexAppServerArguments({ ...setup, mode: 'workspace' });
  expect(turn).toContain(String.raw`permissions.ostrel.filesystem={"/a\"}"="none","/b"="read","/c"="write"}`);
  expect(turn.join()).not.toContain('SECRET');
  const title = codexAppServerArguments({ ...setup, tools: null, mode: 'read-only' });
  expect(title).toContain('web_search="disabled"');
  expect(title.join()).not.toMatch(/network|mcp_servers/);
});

test('the connection reads split lines past garbage, and fails what is pending when it closes', async () => {
  const [input, output] = [new PassThrough(), new PassThrough()];
  const onNotification = vi.fn<() => void>();
  const connection = new AppServerConnection(
    input,
    output,
    { onNotification, onRequest: async () => ({}) },
    NEVER,
  );
  // The requests get the ids 1 and 2 in this order; only the first is answered below.
  const [first, second] = [connection.request('a', {}), connection.request('b', {})];
  // Holds a line that is no JSON, a reply to an id nobody asked for, and both kinds of line end.
  const bytes = Buffer.from(
    'noise\r{"id":9}\r\n{"method":"said","params":{"text":"é"}}\n{"id":1,"result":{"ok":true}}\n',
  );
  // Single bytes also split the two bytes of `é`, which must still arrive as one character.
  for (const byte of bytes) output.write(Buffer.of(byte));
  expect(await first).toEqual({ ok: true });
  expect(onNotification.mock.calls).toEqual([['said', { text: 'é' }]]);
  connection.close();
  await expect(second).rejects.toThrow('Codex app server closed');
});

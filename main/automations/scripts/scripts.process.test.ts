// Scripts in the real sandbox.
import { once } from 'node:events';
import { renameSync, rmSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { ScriptRunResultSchema, type ScriptRunRequest } from '../../governance/bridge.ts';
import { ScriptRunner } from '../../scripts/script-runner.ts';
import { builtRunnerPath } from '../../scripts/testing/built-runner.ts';
import { invocationKey } from '../../support/invocation-key.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { uuid } from '../../support/testing/uuid.ts';
import {
  AutomationCheckTests,
  policyScriptFiles,
  runAutomationCheck,
  runChatScript,
  testAutomationCheck,
  unattendedScriptFiles,
} from '../scripts.ts';
import type { CheckTestPorts } from './check-test.ts';
import type { CheckRun } from './check.ts';
import { scriptFetchGlobal } from './fetch.ts';

/**
 * Runs scripts through a real `ScriptRunner` and tests what they may read, send and return.
 * `check` runs a script as an automation check, and `outcomes` builds on it to try several
 * expressions in one script. `chat` runs a chat's script, or the test of a check if `checkTest` is
 * set, and records what reached its ports. Plain functions answer for the ports, while the file
 * tests use real folders and links. One runner, set up before the first test, serves them all.
 */
const pdfText = () => Promise.reject(new Error('no text'));

const NEVER = new AbortController().signal;
const NOW = Date.parse('2026-03-01T00:00Z');
const connector = (name: string, approval?: 'ask' | 'every_time') => ({
  name,
  connectorId: uuid(1),
  toolName: name,
  ...(approval && { approval }),
});
const text = (value: string, more = {}) => ({ content: [{ type: 'text', text: value }], ...more });

let runner: ScriptRunner;
beforeAll(async () => {
  runner = new ScriptRunner({ executablePath: process.execPath, workerPath: await builtRunnerPath() });
});

/**
 * `run` replaces single ports or settings, so a test states just what differs. Unless it passes
 * `files`, the script has no file access.
 */
function check(script: string, run: Partial<CheckRun> = {}) {
  const settings = {
    mode: 'batch',
    onFailure: 'skip',
    startFrom: '2026-01-01T00:00:00Z',
    lookbackDays: 7,
  } as const;
  return runAutomationCheck(
    runner,
    {
      check: { script, tools: [connector('search')], ...settings },
      cursor: 4,
      // This id is above 9007199254740991, the largest integer up to which a JavaScript number is
      // exact, so plain JSON parsing would change its last digits.
      callTool: async () => text('{"id":1234567890123456789}'),
      newKeys: async (keys) => keys.filter((key) => key !== 'old'),
      decide: async () => ({ ok: false, code: 'not_configured', message: 'No decider.' }),
      files: null,
      now: NOW,
      ...run,
    },
    NEVER,
  );
}

/** What each expression gives, or the message that it fails with. */
async function outcomes(expressions: readonly string[], run?: Partial<CheckRun>) {
  // Each expression catches its own error, so one refusal doesn't keep the next from running.
  const tries = expressions.map((expression) => `await ${expression}.catch((error) => error.message)`);
  // The results travel in the cursor, which a check hands back as the script returned it.
  const result = await check(`return { items: [], cursor: [${tries.join(', ')}] }`, run);
  if (!result.ok) throw new Error(result.error.message);
  return result.cursor;
}

/**
 * `sent` holds in order what reached the request, approval, product, template and computer ports.
 * Calls to `callTool`, `preview` and `meeting` leave no trace there, nor do calls to a port that a
 * test replaces through `ports`.
 */
function chat(code: string, request: Partial<ScriptRunRequest> = {}, ports: Partial<CheckTestPorts> = {}) {
  const sent: any[] = [];
  const answers = (answer: unknown) => async (call: unknown) => (sent.push(call), answer) as never;
  const options: CheckTestPorts = {
    runner,
    request: answers(text('found')),
    approve: answers(undefined),
    productCall: answers({ schemaVersion: 1, ok: true, data: 1 }),
    templateCall: answers({ ok: true, data: 2, receipt: null }),
    toolsets: ['ostrel.templates'],
    computer: { call: answers(null), close: async () => undefined },
    files: null,
    readOnly: ({ name }) => name === 'search',
    needsChat: ({ name }) => name === 'export',
    callTool: async () => text('raw'),
    preview: async (_id, keys) => ({
      cursor: 9,
      cursorRevision: 1,
      newKeys: keys.filter((key) => key !== 'old'),
    }),
    existing: async () => undefined,
    meeting: async () => null,
    tests: new AutomationCheckTests(),
    now: NOW,
    ...ports,
  };
  const run: ScriptRunRequest = {
    action: 'script.run',
    sessionId: 'ses_chat',
    callId: 'call',
    code,
    tools: [
      connector('search'),
      connector('send', 'ask'),
      connector('erase', 'every_time'),
      connector('export'),
    ],
    productTools: [
      { name: 'ostrel_tasks_search', toolName: 'tasks.search' },
      { name: 'ostrel_automations_search', toolName: 'automations.search' },
      { name: 'ostrel_templates_task_create', toolName: 'ostrel_templates_task_create' },
    ],
    browser: true,
    computer: true,
    ...request,
  };
  const result: Promise<any> = (run.checkTest ? testAutomationCheck : runChatScript)(run, options, NEVER);
  return { result, sent, tests: options.tests };
}

test('a check gets its bookmark, its tools with long ids intact, and what it has seen', async () => {
  // The cursor goes in as 4 and comes back as 5. `seen` isn't counted in `toolCalls`, which stays
  // at 1 for the one search.
  const script = `const { id } = await tools.search({});
    return { items: [{ key: id, at: input.now }], processed: await seen(['old', 'new']), cursor: input.cursor + 1 }`;
  expect(await check(script)).toEqual({
    ok: true,
    items: [{ key: '1234567890123456789', at: '2026-03-01T00:00:00.000Z' }],
    processed: ['old'],
    cursor: 5,
    toolCalls: 1,
  });
});

test.each([
  ["{ items: [{ key: 'a', at: '2026-01-01', title: 1 }] }", 'items.0: unexpected field title'],
  ["{ items: [{ key: 'a', at: 'yesterday' }] }", 'items.0.at: Use an ISO date-time'],
  ["{ items: [], processed: ['x'.repeat(300000)] }", 'must stay under 200000 bytes'],
])('a check that returns %s is told what is wrong', async (value, problem) => {
  expect(await check(`return ${value}`)).toMatchObject({
    error: { kind: 'InvalidToolOutput', message: expect.stringContaining(problem) },
  });
});

test('a check loses the characters that the cloud cannot keep', async () => {
  // The doubled backslash reaches the script as `\0`, which makes a NUL character there; the rest
  // of the text, with its space, must survive.
  const script = "return { items: [{ key: 'a', at: '2026-01-01', data: { subject: 'Blank\\0 sender' } }] }";
  expect(await check(script)).toMatchObject({ items: [{ data: { subject: 'Blank sender' } }] });
});

test('a check starts no task with a key in its instructions, and its cursor stays as it is', async () => {
  const token = `eyJ${'a1'.repeat(9)}.${'b2'.repeat(9)}.${'c3'.repeat(9)}`;
  const item = `{ key: 'a', at: '2026-01-01', data: { links: ['https://example.com/?t=${token}'] } }`;
  // The same token is redacted in the item's data but kept in the cursor, since the script gets
  // the cursor back as its input and a changed bookmark would no longer match.
  expect(await check(`return { items: [${item}], cursor: '${token}' }`)).toMatchObject({
    items: [{ data: { links: ['https://example.com/?t=[credential redacted]'] } }],
    cursor: token,
  });
});

test('a check that fails with a long text is recorded with its beginning', async () => {
  const callTool = async () => text('x'.repeat(9000), { isError: true });
  expect(await check('await tools.search({})', { callTool })).toMatchObject({
    ok: false,
    error: { kind: 'ToolFailure', message: 'x'.repeat(4000) },
  });
});

test('an unattended check, and its test, read nothing outside the folder', async () => {
  // `project-2` begins with the same letters as `project`, so comparing paths as plain text would
  // let it through.
  const home = testFolder({
    'salary.txt': 'secret',
    'project/b10.txt': 'ten',
    'project/b2/a.md': 'a',
    'project-2/x.txt': 'secret',
  });
  const directory = path.join(home, 'project');
  // A link inside the folder that leads above it: a listing shows it as an entry, but reading
  // through it is refused.
  symlinkSync(home, path.join(directory, 'up'));
  // Ways out by `..`, an absolute path, a link, a sibling folder, a missing file, a listing and a
  // decision. The missing file must give the same refusal, so a script can't learn what exists out
  // there.
  const escapes = [
    "readFile({ path: '../salary.txt' })",
    `readFile({ path: ${JSON.stringify(path.join(home, 'salary.txt'))} })`,
    "readFile({ path: 'up/salary.txt' })",
    "readFile({ path: '../project-2/x.txt' })",
    "readFile({ path: '../missing.txt' })",
    "listFiles({ path: 'up' })",
    "decide({ questions: {}, files: ['up/salary.txt'] })",
  ];
  const inside = [
    'listFiles({ recursive: true }).then(({ entries }) => entries.map(({ path }) => path))',
    "readFile({ path: 'b10.txt' })",
  ];
  // b2 sorts before b10.txt by number, its contents follow it directly, and `up` is listed without
  // being entered.
  expect(
    await outcomes([...inside, ...escapes], { files: await unattendedScriptFiles(directory, [], pdfText) }),
  ).toEqual([
    ['b2', 'b2/a.md', 'b10.txt', 'up'],
    { path: 'b10.txt', kind: 'text', text: 'ten', truncated: false },
    ...escapes.map(() => expect.stringContaining('is in a protected place')),
  ]);

  // The same folder without `confined`: a chat's script may read outside it, but testing a check
  // with these very files is refused, as the saved check would be.
  const files = policyScriptFiles({
    pdfText,
    directory,
    policy: { protectedRoots: [], readOnlyRoots: [], connectorRules: {} },
  });
  const code = `return await ${escapes[0]}`;
  expect(await chat(code, {}, { files }).result).toMatchObject({ value: { text: 'secret' } });
  expect((await chat(code, { checkTest: {} }, { files }).result).error.message).toContain(
    'is in a protected place',
  );
});

test('an unattended check cannot read the data folder where the project’s folder holds it', async () => {
  const home = testFolder({ 'project/plan.txt': 'plan', 'project/data/session.txt': 'secret' });
  const directory = path.join(home, 'project');
  const dataFolder = path.join(home, 'linked-data');
  // The root is protected under its link name, while the script reaches the same folder inside the
  // project. The refusal depends on `unattendedScriptFiles` resolving the root.
  symlinkSync(path.join(directory, 'data'), dataFolder);
  const reads = [
    "readFile({ path: 'plan.txt' })",
    "readFile({ path: 'data/session.txt' })",
    'listFiles({ recursive: true })',
  ];
  const refused = expect.stringContaining('is in a protected place');
  expect(
    await outcomes(reads, { files: await unattendedScriptFiles(directory, [dataFolder], pdfText) }),
  ).toEqual([expect.objectContaining({ text: 'plan' }), refused, refused]);
});

test('a protected place in a chat asks the member first, but not for the test of a check', async () => {
  const directory = testFolder({ 'vault/keys.txt': 'secret' });
  const vault = path.join(directory, 'vault');
  const asked: unknown[] = [];
  const ask = async (request: unknown) => {
    asked.push(request);
    throw new Error('Refused.');
  };
  const policy = { protectedRoots: [vault], readOnlyRoots: [], connectorRules: {} };
  const files = policyScriptFiles({
    pdfText,
    directory,
    policy,
    caller: { sessionId: 'ses_chat', callId: 'call', ask },
  });
  const code = `return await readFile({ path: 'vault/keys.txt' })`;
  expect((await chat(code, {}, { files }).result).error.message).toContain('Refused.');
  expect(asked).toMatchObject([{ callId: 'call-f1', tool: 'read', toolPermission: 'file:read' }]);

  // The saved check could not ask.
  expect((await chat(code, { checkTest: {} }, { files }).result).error.message).toContain(
    'is in a protected place',
  );
  // Still the one question from the chat: the test of a check was refused without asking.
  expect(asked).toHaveLength(1);
});

test('a script reads what its chat was given and has saved, and nothing of another chat', async () => {
  const directory = testFolder({
    'data/chats/own/a.csv': 'saved',
    'data/chats/other/b.csv': 'theirs',
    'data/attached.txt': 'attached',
  });
  const at = (name: string) => path.join(directory, 'data', name);
  // The whole data folder is protected, and the chat's own folder and its attachment are the
  // exceptions. An ask would fail with 'Asked.', so a read that succeeds did so without approval.
  const files = policyScriptFiles({
    pdfText,
    directory,
    policy: { protectedRoots: [at('')], readOnlyRoots: [], connectorRules: {} },
    sessionFiles: { root: at('chats'), directory: at('chats/own') },
    ownAttachments: { has: (_chat, file) => file === at('attached.txt'), of: () => [] },
    caller: { sessionId: 'ses_chat', callId: 'call', ask: () => Promise.reject(new Error('Asked.')) },
  });
  const reads = ['attached.txt', 'chats/own/a.csv', 'chats/other/b.csv'].map(
    (name) => `readFile({ path: 'data/${name}' })`,
  );
  // The other chat's file gives its own message and not 'Asked.', so approval isn't offered for
  // it.
  expect(await outcomes(reads, { files })).toEqual([
    expect.objectContaining({ text: 'attached' }),
    expect.objectContaining({ text: 'saved' }),
    expect.stringContaining('different chat'),
  ]);
});

test('a script reads no file that a link leads to since the path was judged', async () => {
  const directory = testFolder({ 'open/keys.txt': 'open', 'vault/keys.txt': 'secret' });
  const at = (name: string) => path.join(directory, name);
  const link = (target: string) => {
    rmSync(at('door'), { force: true });
    symlinkSync(target, at('door'));
  };
  const policy = { protectedRoots: [at('vault')], readOnlyRoots: [], connectorRules: {} };
  const files = policyScriptFiles({ pdfText, directory, policy });
  const reads = ["readFile({ path: 'door/keys.txt' })", "listFiles({ path: 'door' })"];
  const judge = (...call: Parameters<typeof files.authorize>) => files.authorize(...call);

  link('vault');
  // By now `door/keys.txt` has been resolved to the vault. The policy then sees the link lead to
  // `open` and allows it, and the link turns back afterwards. `vault/keys.txt` isn't among the
  // judged paths, so `assertJudged` refuses. Ending on the vault also prepares the second read.
  const turnedBefore = async (...call: Parameters<typeof judge>) => {
    link('open');
    return judge(...call).finally(() => link('vault'));
  };
  const somewhereElse = expect.stringContaining('leads somewhere else than when it was checked');
  expect(await outcomes(reads, { files: { ...files, authorize: turnedBefore } })).toEqual([
    somewhereElse,
    somewhereElse,
  ]);

  // Here judging is over when the real folder `open` itself gives way to a link to the vault. The
  // path compared with the judged ones is unchanged, so the opening step has to notice.
  const replacedAfter = async (...call: Parameters<typeof judge>) => {
    const judged = await judge(...call);
    renameSync(at('open'), at('moved'));
    symlinkSync('vault', at('open'));
    return judged;
  };
  for (const read of reads) {
    link('open');
    const outcome = await outcomes([read], { files: { ...files, authorize: replacedAfter } });
    expect(JSON.stringify(outcome)).not.toMatch(/secret|"keys\.txt"/);
    rmSync(at('open'));
    renameSync(at('moved'), at('open'));
  }
});

test('a script that asks for all its files at once gets them a few at a time', async () => {
  // `running` counts extractions under way and `most` keeps their peak. The 20 ms pause makes
  // parallel ones overlap; without it the peak would prove little.
  let running = 0;
  let most = 0;
  const slowText = async () => {
    most = Math.max(most, ++running);
    await setTimeout(20);
    running -= 1;
    return { text: 'page', truncated: false };
  };
  const files = await unattendedScriptFiles(testFolder({ 'a.pdf': '' }), [], slowText);
  const reads = "Promise.all(Array.from({ length: 20 }, () => readFile({ path: 'a.pdf' })))";
  expect(await outcomes([`${reads}.then(({ length }) => length)`], { files })).toEqual([20]);
  expect(most).toBeLessThan(5);
});

test('fetch is bounded, and says why it fails', async () => {
  // One path for each kind of answer: /large sends 6 MiB, /empty has status 204, /silent gets no
  // response, and others echo the method and the Authorization header.
  const server = createServer((request, response) => {
    if (request.url === '/large') response.write(Buffer.alloc(6 * 1024 * 1024));
    if (request.url === '/empty') response.statusCode = 204;
    if (request.url !== '/silent') response.end(`${request.method} ${request.headers.authorization}`);
  }).listen(0, '127.0.0.1');
  // The silent requests may still be open, and `close` alone would wait for them.
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The first try covers three forms of headers: a plain object, `Headers` and a `Map`. The last
  // starts nine requests that get no answer, so they stay open together and exceed the limit.
  const tries = [
    `Promise.all([{ Authorization: 'a' }, new Headers({ Authorization: 'b' }), new Map([['Authorization', 'c']])]
      .map((headers) => fetch('${origin}', { method: 'put', body: '', headers }).then(({ text }) => text)))`,
    `fetch('${origin}/empty').then(({ status }) => status)`,
    `fetch('${origin}/large')`,
    "fetch('file:///etc/passwd')",
    "fetch('http://127.0.0.1:2')",
    `Promise.all([1, 2, 3, 4, 5, 6, 7, 8, 9].map(() => fetch('${origin}/silent')))`,
  ].map((expression) => `await ${expression}.catch((error) => error.message)`);
  // The script makes more fetches than the one tool call allowed here, so fetches mustn't count as
  // tool calls.
  const limits = { timeoutMs: 60_000, maxToolCalls: 1, maxOutputBytes: 100_000 };
  const code = `return [${tries.join(', ')}]`;
  const result = await runner.run({ code, tools: [], globals: [scriptFetchGlobal(fetch)], limits }, NEVER);
  expect(result).toMatchObject({
    value: [
      ['PUT a', 'PUT b', 'PUT c'],
      204,
      'The response is larger than 5 MiB.',
      'fetch() takes an HTTP(S) URL without credentials in it.',
      'Fetching http://127.0.0.1:2/ failed: the server refused the connection.',
      'Too many fetches at once; await some before starting more.',
    ],
  });
});

test('each call of a chat’s script has an id of its own, and is approved as a direct one', async () => {
  // The search with an array is refused and takes no id, so `send` gets call-s1.
  const { result, sent } = chat(`await tools.search([]).catch(() => null);
    return [await tools.send({}), await tools.erase({}), await tools.ostrel_tasks_search({}),
      await tools.ostrel_templates_task_create({ idempotency_key: 'chosen' })]`);
  expect((await result).value).toEqual(['found', 'found', { data: 1 }, { data: 2, receipt: null }]);
  // An approval and the call it is for share an id. `send` carries a `toolPermission`, while
  // `erase`, approved every time, carries none. The product and template calls have no `action`,
  // hence the empty first part.
  expect(sent.map(({ action, callId, toolPermission }) => [action, callId, toolPermission].join())).toEqual([
    'approval.wait,call-s1,tool:send',
    'connector.execute,call-s1,',
    'approval.wait,call-s2,',
    'connector.execute,call-s2,',
    ',call-s3,',
    ',call-s4,',
  ]);
  // The key that the script chose is replaced by one derived from the chat, the call id and the
  // tool.
  expect(sent[5].arguments.idempotency_key).toBe(
    invocationKey('ses_chat', 'call-s4', 'ostrel_templates_task_create'),
  );
});

test('what a script may not do is refused before anything is sent', async () => {
  const calls = [
    'send({})',
    'ostrel_automations_search({})',
    `browser({ kind: 'screenshot', tabId: '${uuid(2)}' })`,
    'computer_click({})',
  ];
  const code = `return [${calls.map((call) => `await tools.${call}.catch((error) => error.message)`).join()}]`;
  // This `approve` records nothing, so an empty `sent` means that no call followed the denial.
  const { result, sent } = chat(code, {}, { approve: () => Promise.reject(new Error('Denied.')) });
  expect((await result).value).toEqual([
    'Denied.',
    expect.stringContaining('load_capabilities({ids:["toolset:ostrel.automations"]})'),
    expect.stringContaining('Scripts get no images'),
    expect.stringContaining('toolset:ostrel.computer'),
  ]);
  expect(sent).toEqual([]);
});

test('a long error does not cost the agent the whole answer', async () => {
  const request = async () => text('x'.repeat(9000), { isError: true });
  const result = await chat('return await tools.search({})', {}, { request }).result;
  expect(ScriptRunResultSchema.parse(result)).toMatchObject({ ok: false, toolCalls: ['search'] });
});

test('many long warnings do not cost the agent the answer', async () => {
  // 150 rejected promises of 5000 characters each make 750000 characters of warnings, and the
  // returned 1 must still arrive in a result that the schema accepts.
  const code = `for (let count = 0; count < 150; count++) Promise.reject(new Error('x'.repeat(5000))); return 1`;
  const result = ScriptRunResultSchema.parse(await chat(code).result);
  expect(result).toMatchObject({ ok: true, value: 1, warnings: expect.any(Array) });
});

// The first case has the tool's name in a comment alone and is refused too: names are found in the
// text of the script. The last case reads nothing at all.
test.each([
  ['// tools.ostrel_tasks_search', "can't use Ostrel's own tools (ostrel_tasks_search)"],
  ['tools["browser"]', "can't use the browser"],
  ['tools.other', 'not available to scripts in this chat: other.'],
  ['tools.erase', 'asks before every change with erase'],
  ['tools.export', 'save files or belong to an MCP server which this computer calls itself (export)'],
  ['return { items: [] }', 'A check must read something'],
])('the test of a check refuses %s', async (code, reason) => {
  const { result, tests } = chat(code, { checkTest: {} });
  expect((await result).error.message).toContain(reason);
  expect(tests.find('ses_chat', code)).toBeUndefined();
});

test('a passed test says what would start, warns of unstable keys, and is remembered with its tools', async () => {
  // One item for each count: `old` is already processed, `early` lies a day before `startFrom`,
  // and `new` alone remains as a sample. `Math.random()` makes the two runs disagree, which brings
  // the warning of different keys.
  const code = `await tools.search({});
    const item = (key, at) => ({ key, at });
    return { items: [item('old', input.now), item('new', input.now), item('early', '2026-01-31')], processed: [String(Math.random())] }`;
  const checkTest = { automationId: uuid(5), startFrom: '2026-02-01T00:00:00Z' };
  const { result, tests, sent } = chat(code, { checkTest, tools: [connector('search', 'ask')] });
  expect((await result).value).toMatchObject({
    itemsBeforeStart: 1,
    alreadyProcessed: 1,
    sampleNewKeys: ['new'],
    warnings: [expect.stringContaining('different keys'), expect.stringContaining('1 item is dated before')],
  });
  // The script ran twice, so its search was called under two ids.
  expect(new Set(sent.map(({ callId }) => callId)).size).toBe(2);
  // Found despite the whitespace around the code, and with the tool stripped of the `ask` it went
  // in with; another chat finds nothing.
  expect(tests.find('ses_chat', ` ${code}\n`)).toEqual([connector('search')]);
  expect(tests.find('ses_other', code)).toBeUndefined();

  // `send` isn't read-only, so the script isn't run a second time to compare keys.
  const writing = await chat('await tools.send({}); return { items: [] }', { checkTest }).result;
  expect(writing).toMatchObject({
    toolCalls: ['send'],
    value: { warnings: [expect.stringContaining('ran once')] },
  });
});

test('the test of an after-meeting check reads that meeting', async () => {
  const meeting = async () => ({
    details: { title: 'Cupping' },
    transcript: async () => [{ text: 'Order more' }],
  });
  // The meeting's details arrive as `input.meeting` and the lines through `readTranscript`; the
  // item shows one of each, in its key and its data.
  const code = `const { lines } = await readTranscript();
    return { items: [{ key: input.meeting.title, at: input.now, data: lines[0].text }] }`;
  expect((await chat(code, { checkTest: { meetingId: 'm' } }, { meeting }).result).value).toMatchObject({
    startsRun: true,
    sampleItem: { key: 'Cupping', data: 'Order more' },
  });
});

/*
 * Tests the engine's tools from outside, with a real engine process and a gateway whose answers
 * each test prepares. A test lays down which calls the model will make, sends a prompt, answers
 * approvals or questions if any come up, and waits until the chat is idle. It then looks at the
 * results, the files in the work folder, the events or the requests that reached the model. The
 * engine and its folder are shared by all tests here, so files stay, while each test gets a new
 * chat.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { beforeEach, describe, expect, it } from 'vitest';
import { notAllowedMessage } from '../main/contracts/agents/approval-requests.ts';
import type { EngineInput } from '../main/contracts/engine/calls.ts';
import { SAVED_OUTPUT_POINTER } from '../main/contracts/engine/plugin.ts';
import { remoteServer } from '../main/support/mcp/testing/remote-server.ts';
import { isRunning, outline, toolResults } from './testing/engine.ts';
import { startSharedEngine } from './testing/shared-engine.ts';

const MCP_SERVER = fileURLToPath(
  import.meta.resolve('@modelcontextprotocol/server-everything/dist/index.js'),
);

/**
 * `permission` replaces the default of the test engine, so `edit` is allowed again here. The tools
 * of the `demo` server are denied as a whole and a few let through by name. The small output
 * limits make a file of 60 lines, or a few thousand numbers, long enough to be cut.
 */
const { gateway, engine } = await startSharedEngine({
  permission: {
    edit: 'allow',
    bash: { 'touch asked*': 'ask', 'rm *': 'deny' },
    'demo_*': 'deny',
    demo_echo: 'allow',
    'demo_get-*': 'allow',
  },
  mcp: {
    demo: { type: 'local', command: [process.execPath, MCP_SERVER] },
    broken: { type: 'remote', url: 'http://127.0.0.1:1/mcp' },
    later: { type: 'local', command: [process.execPath, MCP_SERVER], enabled: false },
  },
  tool_output: { max_bytes: 2_000, max_lines: 50 },
});
/**
 * The helpers read this when they are called, so a test can move on to another chat by assigning
 * it.
 */
let chat: string;

/** The chat knows a refusal by this text. */
const REFUSED = notAllowedMessage('denied');

/**
 * An input given as a string stands for arguments just as the model wrote them, which allows JSON
 * that is cut off.
 */
type Call = [tool: string, input: Record<string, unknown> | string];

const inFolder = (name: string) => path.join(engine.folder, name);
const step = ([call, input]: Call) => ({ call, input });

/** The model makes the calls in one answer. */
async function start(...calls: Call[]): Promise<string> {
  // The answers have to be ready before the prompt is sent. The first holds all the calls, and the
  // second ends the turn once their results are back.
  await gateway.control.answer({ steps: calls.map(step) }, { steps: ['Done.'] });
  return engine.send(chat, 'Go');
}

async function run(...calls: Call[]): Promise<string[]> {
  await start(...calls);
  // The chat may hold results of earlier runs, so only as many as there were calls are taken from
  // the end.
  return toolResults(await engine.idle(chat)).slice(-calls.length);
}

beforeEach(async () => void (chat = await engine.newChat()));

describe('files', () => {
  it('reads in pages, and shows the rules of a subfolder once', async () => {
    mkdirSync(inFolder('docs'));
    writeFileSync(inFolder('docs/AGENTS.md'), 'Write in German.');
    writeFileSync(
      inFolder('docs/long.txt'),
      Array.from({ length: 60 }, (_, index) => `line ${index + 1}\r\n`).join(''),
    );
    const [first] = await run(['read', { filePath: 'docs/long.txt' }]);
    expect(first).toMatch(
      /^<path>.+long\.txt<\/path>\n<content>\n1: line 1\n.+50: line 50\n<\/content>\n.+offset 51.+Write in German\./s,
    );
    const [second, folder] = await run(
      ['read', { filePath: 'docs/long.txt', offset: 59 }],
      ['read', { filePath: '.' }],
    );
    // The pattern ends right after the closing note, so it fails if the rules of the subfolder are
    // attached a second time.
    expect(second).toMatch(/<content>\n59: line 59\n60: line 60\n<\/content>\n\(End\. Lines in all: 60\.\)$/);
    expect(folder).toContain('docs/');
  });

  it('applies two edits of one file that run side by side', async () => {
    writeFileSync(inFolder('both.txt'), 'one two');
    const edit = (oldString: string, newString: string): Call => [
      'edit',
      { filePath: 'both.txt', oldString, newString },
    ];
    // Both calls stand in one answer. If each edit read the file before the other had written it,
    // one change would be lost. The `$&` has to arrive as written, though a JavaScript replacement
    // string would put the matched text in its place.
    await run(edit('one', '$& 1'), edit('two', '2'));
    expect(readFileSync(inFolder('both.txt'), 'utf8')).toBe('$& 1 2');
  });

  it('applies a patch whole or not at all', async () => {
    writeFileSync(inFolder('old.txt'), 'a\nb\n');
    // Adds one file, then changes and moves another. With `missing`, the line to remove is not in
    // `old.txt`, so the second step fails after a first one that could have worked.
    const patch = (line: string): Call => [
      'apply_patch',
      {
        patchText: `*** Begin Patch\n*** Add File: new/added.txt\n+x\n*** Update File: old.txt\n*** Move to: moved.txt\n a\n-${line}\n+c\n*** End Patch`,
      },
    ];
    expect(await run(patch('missing'))).toEqual([expect.stringContaining('Nothing was changed')]);
    // Even the folder for the added file must not be left behind.
    expect(existsSync(inFolder('new'))).toBe(false);
    await run(patch('b'));
    expect(['new/added.txt', 'moved.txt'].map((name) => readFileSync(inFolder(name), 'utf8'))).toEqual([
      'x\n',
      'a\nc\n',
    ]);
    expect(existsSync(inFolder('old.txt'))).toBe(false);
  });

  it('neither reads a binary file nor damages one that is not UTF-8', async () => {
    writeFileSync(inFolder('data.bin'), Buffer.of(1, 0, 2));
    // In Latin-1 the two special letters are single bytes that are not valid UTF-8. Reading and
    // saving the file as UTF-8 would spoil them, although the edit touches only the first letter.
    writeFileSync(inFolder('latin.txt'), Buffer.from('Grüße', 'latin1'));
    expect(
      await run(
        ['read', { filePath: 'data.bin' }],
        ['edit', { filePath: 'latin.txt', oldString: 'G', newString: 'g' }],
      ),
    ).toEqual([expect.stringContaining('binary file'), expect.stringContaining('not UTF-8')]);
  });

  // Three ways to the same file outside: a relative path, a linked folder, and a link whose target
  // does not exist yet.
  it.each(['../outside.txt', 'door/outside.txt', 'dangling.txt'])(
    'asks before %s leads out of the folder',
    async (filePath) => {
      const outside = path.join(engine.root, 'outside.txt');
      // The cases share one folder, so only the first to run creates the links.
      if (!existsSync(inFolder('door'))) {
        symlinkSync(engine.root, inFolder('door'));
        symlinkSync('../outside.txt', inFolder('dangling.txt'));
      }
      await start(['write', { filePath, content: 'x' }]);
      // The id is new each time, so it is split off for the reply and the rest is compared.
      const { id, ...request } = await engine.event('permission.asked');
      expect(request).toMatchObject({ permission: 'external_directory', patterns: [outside] });
      await engine.transport.replyToApproval({ sessionId: chat, approvalId: id, reply: 'reject' });
      expect(toolResults(await engine.idle(chat))).toEqual([REFUSED]);
      expect(existsSync(outside)).toBe(false);
    },
  );
});

describe('commands', () => {
  const bash = (command: string, more = {}): Call => ['bash', { command, ...more }];

  it('reports how each ended', async () => {
    // One command fails by itself, one runs into its time limit, and one ends while a process it
    // started goes on. The last has to count as finished although `sleep` still runs.
    await start(
      bash('echo out; echo err >&2; exit 3'),
      bash('echo begun; sleep 60', { timeout: 1_000 }),
      bash('sleep 60 & echo left'),
    );
    const [, answer] = await engine.idle(chat);
    // The two output streams may arrive in either order, so both are accepted.
    expect(answer?.parts).toMatchObject([
      {
        state: {
          metadata: { exit: 3, outcome: 'failed', output: expect.stringMatching(/out\nerr\n|err\nout\n/) },
        },
      },
      { state: { metadata: { exit: null, outcome: 'timed_out' } } },
      { state: { metadata: { exit: 0, outcome: 'succeeded' }, output: 'left\n' } },
    ]);
  });

  it("gives them neither the engine's password nor its settings nor the capability", async () => {
    // `env` shows what a command gets, and `demo_get-env` what a local MCP server gets.
    const results = await run(bash('env'), ['demo_get-env', {}]);
    expect(results[0]).toContain('FROM_PLUGIN=yes');
    for (const environment of results) {
      // Shows that an environment was really printed. Without it, an empty or failed result would
      // pass the checks below.
      expect(environment).toContain('XDG_DATA_HOME');
      // The prefix also covers the variable of that kind which the test plugin tries to add.
      for (const secret of [engine.password, engine.capability, 'OPENCODE_'])
        expect(environment).not.toContain(secret);
    }
  });

  it('keeps the end of a long output, and the whole in a file that the agent may read', async () => {
    const [output = ''] = await run(bash('seq 1 5000'));
    expect(output).toMatch(/^49\d\d\n.+\n5000\n/s);
    const filePath = output.split(SAVED_OUTPUT_POINTER)[1];
    // The first line is missing from the shortened output, so finding it shows that the file holds
    // the whole.
    expect((await run(['read', { filePath, limit: 1 }]))[0]).toContain('1: 1\n');
  });

  it('outlive a disk that is full while they print', async () => {
    // Limits the size of files that the running engine may write, which makes its writes fail much
    // as a full disk would. The colon at the end changes only the soft limit, so it can be lifted
    // again later.
    const limitFiles = (bytes: string) =>
      execFileSync('prlimit', [`--pid=${engine.process.pid}`, `--fsize=${bytes}:`]);
    // The command waits for files that the test creates, so the test decides when it prints.
    const until = (name: string) => `until [ -e ${name} ]; do sleep 0.1; done`;
    await start(bash(`echo begun; ${until('full')}; echo more; ${until('free')}`));
    // The command has to be running before the limit is set, or its start would be hit as well.
    await engine.event(
      'message.part.updated',
      ({ part }) => part.type === 'tool' && 'metadata' in part.state,
    );
    limitFiles('1');
    writeFileSync(inFolder('full'), '');
    // The command looks for the file every 0.1 seconds, so 700 milliseconds are enough for it to
    // print `more` while the limit still holds.
    await wait(700);
    limitFiles('unlimited');
    writeFileSync(inFolder('free'), '');
    expect(toolResults(await engine.idle(chat))).toEqual(['begun\nmore\n']);
  });

  it('ends the whole process tree on a stop, and keeps the output', async () => {
    // The subshell ignores TERM, and `sleep` inherits that, so a polite signal alone does not end
    // them. The printed number is the process id of the subshell.
    const messageId = await start(bash("(trap '' TERM; sleep 60) & echo $!; wait"));
    const { part } = await engine.event(
      'message.part.updated',
      ({ part }) => part.type === 'tool' && 'metadata' in part.state,
    );
    // The id is the first number in the output, which the event already carries while the command
    // runs.
    const pid = Number(JSON.stringify(part).match(/"output":"(\d+)/)?.[1]);
    await engine.transport.interrupt({ sessionId: chat, messageId });
    const [, answer] = await engine.idle(chat);
    expect(answer?.parts).toMatchObject([
      { state: { status: 'error', metadata: { outcome: 'cancelled', output: `${pid}\n` } } },
    ]);
    // Polls because the process may end a little after the chat has become idle.
    await expect.poll(() => isRunning(pid), { timeout: 20_000 }).toBe(false);
  });
});

describe('permissions and questions', () => {
  const question: Call = [
    'question',
    { questions: [{ header: 'Size', question: 'Which?', options: [{ label: 'Large', description: '' }] }] },
  ];

  it('remembers "always" for this chat alone, and never asks about what is denied', async () => {
    await start(['bash', { command: 'touch asked' }]);
    await engine.event('permission.asked');
    const approvalId = (await engine.transport.listPendingApprovals(chat))[0]?.approvalId ?? '';
    const other = await engine.newChat();
    // The approval belongs to the first chat, so an answer given through another one is refused
    // and the command must not have run.
    await expect(
      engine.transport.replyToApproval({ sessionId: other, approvalId, reply: 'once' }),
    ).rejects.toMatchObject({ code: 'unauthorized' });
    expect(existsSync(inFolder('asked'))).toBe(false);
    await engine.transport.replyToApproval({ sessionId: chat, approvalId, reply: 'always' });
    await engine.idle(chat);
    // The repeated command now runs without a question, which would have kept the turn from
    // ending. The `rm` is refused at once by its own rule.
    expect(await run(['bash', { command: 'touch asked' }], ['bash', { command: 'rm asked' }])).toEqual([
      '',
      expect.stringContaining('denied'),
    ]);
    expect(existsSync(inFolder('asked'))).toBe(true);

    // From here on `start` uses the other chat, where the same command has to ask again in spite
    // of the "always" given before.
    chat = other;
    const messageId = await start(['bash', { command: 'touch asked' }]);
    await engine.event('permission.asked');
    await engine.transport.interrupt({ sessionId: chat, messageId });
    // Stopping the turn also withdraws the approval that was waiting.
    expect(await engine.transport.listPendingApprovals(chat)).toEqual([]);
  });

  it('reports that the chat works again once the last of its permissions is answered', async () => {
    await start(['bash', { command: 'touch asked first' }], ['bash', { command: 'touch asked second' }]);
    // `event` takes each request out of the list, so the second round gets the second one.
    for (const reply of ['once', 'reject'] as const) {
      const { id: approvalId } = await engine.event('permission.asked');
      await engine.transport.replyToApproval({ sessionId: chat, approvalId, reply });
    }
    await engine.idle(chat);
    // The requests and the final idle status were already taken out. What remains is the start of
    // work, the two replies and the return to work, with no status between the replies.
    const told = engine.events.flatMap((event) =>
      (event.type === 'session.status' || event.type === 'permission.replied') &&
      event.properties.sessionID === chat
        ? [event.type]
        : [],
    );
    expect(told).toEqual(['session.status', 'permission.replied', 'permission.replied', 'session.status']);
  });

  it('asks before the third identical call in a row', async () => {
    // The gateway gives this same answer three times. The first two calls run, and the third
    // raises the question.
    const again = { steps: [step(['greet', { name: 'Ann' }])], times: 3 };
    await gateway.control.answer(again, { steps: ['Done.'] });
    await engine.send(chat, 'Go');
    const { id, permission } = await engine.event('permission.asked');
    await engine.transport.replyToApproval({ sessionId: chat, approvalId: id, reply: 'reject' });
    expect(permission).toBe('doom_loop');
    const messages = await engine.idle(chat);
    // The first message is the prompt, so the three answers with calls follow from index 1.
    expect(outline(messages).slice(1, 4)).toEqual(
      ['completed', 'completed', 'error'].map((end) => `assistant: [greet ${end}]`),
    );
    expect(toolResults(messages).at(-1)).toBe(REFUSED);
  });

  it('takes calls that it cannot understand for the same only if the model wrote the same', async () => {
    // Without `filePath` none of these calls fits the tool. Only `content` tells them apart.
    const wrong = (...contents: string[]) => contents.map((content): Call => ['write', { content }]);
    const refused = expect.stringContaining('filePath');
    // Four failures in a row, but each with other arguments, so no question may come up. A
    // question would leave this run waiting.
    expect(await run(...wrong('a', 'b', 'c', 'd'))).toEqual([refused, refused, refused, refused]);

    // Now the model writes the same unusable call three times, and that does count as a
    // repetition.
    const again = { steps: wrong('a').map(step), times: 3 };
    await gateway.control.answer(again, { steps: ['Done.'] });
    await engine.send(chat, 'Go');
    const { id, permission, patterns } = await engine.event('permission.asked');
    await engine.transport.replyToApproval({ sessionId: chat, approvalId: id, reply: 'reject' });
    expect([permission, patterns]).toEqual(['doom_loop', ['write']]);
    await engine.idle(chat);
  });

  it('takes one answer to a question', async () => {
    await start(question);
    await engine.event('question.asked');
    const questionId = (await engine.transport.listQuestions({ sessionId: chat }))[0]?.id ?? '';
    const reply = () =>
      engine.transport.replyToQuestion({ sessionId: chat, questionId, answers: [['Large']] });
    // Both replies are sent at once. Only the first is accepted, and the second learns that from
    // `false`.
    expect(await Promise.all([reply(), reply()])).toEqual([true, false]);
    expect(toolResults(await engine.idle(chat))).toEqual([expect.stringContaining('Which? Large')]);
  });

  it('asks no question with a blank choice, for which the window would show no card', async () => {
    // The label is a single space, so it is not empty but shows nothing.
    const options = [{ label: ' ', description: '' }];
    expect(await run(['question', { questions: [{ header: 'Size', question: 'Which?', options }] }])).toEqual(
      [expect.stringMatching(/Invalid arguments.+label/s)],
    );
  });

  it('shows a dismissed question as such, and withdraws a waiting one on a stop', async () => {
    await start(question);
    await engine.transport.rejectQuestion({
      sessionId: chat,
      questionId: (await engine.event('question.asked')).id,
    });
    const [, { info } = { info: { id: '' } }] = await engine.idle(chat);
    // Read through the transport, which turns the tool call into a question with its resolution.
    expect((await engine.transport.getMessage({ sessionId: chat, messageId: info.id })).parts).toMatchObject([
      { type: 'question', resolution: 'rejected' },
    ]);

    const messageId = await start(question);
    const { id } = await engine.event('question.asked');
    await engine.transport.interrupt({ sessionId: chat, messageId });
    // Filtered by id, because an event about the question dismissed above may still be in the
    // list.
    await engine.event('question.rejected', ({ requestID }) => requestID === id);
    expect(await engine.transport.listQuestions({ sessionId: chat })).toEqual([]);
  });

  it('keeps the to-do list', async () => {
    await run(['todowrite', { todos: [{ content: 'Order', status: 'pending', priority: 'high' }] }]);
    expect(await engine.transport.getTodos({ sessionId: chat })).toMatchObject([
      { content: 'Order', status: 'pending' },
    ]);
  });
});

describe('plugins', () => {
  it('runs nothing that a hook refuses, that was not offered or whose arguments do not fit', async () => {
    // Each call fails for its own reason: refused by a hook, switched off by a hook, denied by a
    // permission, an argument of the wrong type, and JSON that is cut off.
    const results = await run(
      ['write', { filePath: 'forbidden.txt', content: '' }],
      ['hidden', {}],
      ['demo_toggle-simulated-logging', {}],
      ['write', { filePath: 'untyped.txt', content: 5 }],
      ['write', '{"filePath":"cut.txt"'],
    );
    expect(results).toEqual([
      'The policy refuses this. Ask the user.',
      "Model tried to call unavailable tool 'hidden'. No tool was executed.",
      expect.stringContaining('unavailable tool'),
      expect.stringMatching(/Invalid arguments.+content/s),
      expect.stringContaining('No tool was executed.'),
    ]);
    // The error texts alone would not prove that nothing ran, so the files are looked for as well.
    expect(['forbidden.txt', 'untyped.txt', 'cut.txt'].filter((name) => existsSync(inFolder(name)))).toEqual(
      [],
    );
  });

  it('offers their tools as the hooks describe them, and keeps what hooks add to a call out of the chat', async () => {
    // Both calls carry the same id from the model. The chat still has to tell them apart, which
    // the check on `callID` below confirms.
    await gateway.control.answer(
      { steps: [1, 2].map(() => ({ call: 'greet', input: { name: 'Ann' }, id: 'call_same' })) },
      { steps: ['Done.'] },
    );
    const [, answer] = await engine.ask(chat, 'Go');
    const calls = answer?.parts.filter((part) => part.type === 'tool') ?? [];
    // The output names `secret`, so the argument that the hook added did reach the tool.
    expect(calls[0]?.state).toMatchObject({
      title: 'Greeted',
      output: expect.stringContaining('name and secret'),
    });
    expect(new Set(calls.map(({ callID }) => callID)).size).toBe(2);
    const requests = await gateway.control.modelRequests();
    // Its value, however, may appear neither in what the model is sent nor in the events.
    expect(JSON.stringify([requests, engine.events])).not.toContain('hidden-argument');
    // The last sentence of the description comes from a hook, the rest from the tool itself.
    expect(requests[0]?.tools.find(({ name }) => name === 'greet')).toMatchObject({
      description: 'Greets. Kindly.',
      schema: { properties: { name: { description: 'Whom' } }, required: ['name'] },
    });
  });

  it('lets one run a child chat, which has the tools of its agent and goes with its parent', async () => {
    // `when` ties this answer to the prompt of the child chat, so it does not mix with the answers
    // that `run` prepares for the parent.
    await gateway.control.answer({ when: 'Look around', steps: ['All quiet.'] });
    expect(await run(['delegate', { task: 'Look around' }])).toEqual(['All quiet.']);
    // The first request is the parent's, and the second is the child's, made while the parent's
    // tool call waits.
    const offered = (await gateway.control.modelRequests())[1]?.tools.map(({ name }) => name);
    expect(offered).toContain('read');
    expect(offered).not.toContain('write');
    const { info: child } = await engine.event('session.created', ({ info }) => info.parentID === chat);
    await engine.transport.deleteSession({ sessionId: chat });
    // Only the parent was deleted, so this event shows that the child went with it.
    await engine.event('session.deleted', ({ info }) => info.id === child.id);
  });
});

describe('MCP servers', () => {
  it('calls their tools, passes images on to the model, and reports a failure as one', async () => {
    // The last call lacks its message, so the server itself has to report an error.
    await start(['demo_echo', { message: 'Hi' }], ['demo_get-tiny-image', {}], ['demo_echo', {}]);
    const messages = await engine.idle(chat);
    expect(outline(messages)[1]).toBe(
      'assistant: [demo_echo completed] [demo_get-tiny-image completed] [demo_echo error]',
    );
    expect(toolResults(messages)[0]).toBe('Echo: Hi');
    // The second request is the one that carries the results back, and the image has to come last
    // in it.
    expect((await gateway.control.modelRequests())[1]?.entries.at(-1)).toMatchObject({
      kind: 'file',
      mime: 'image/png',
    });
  });

  it('connects a disabled one on request', async () => {
    const statuses = (later: string) => ({
      demo: { status: 'connected' },
      broken: { status: 'failed' },
      later: { status: later },
    });
    // The server that cannot be reached is only reported as failed and does not keep the others
    // from working.
    expect(await engine.client.call('mcp.status', {})).toEqual(statuses('disabled'));
    expect(await engine.client.call('mcp.connect', { name: 'later' })).toEqual(statuses('connected'));
    expect(await run(['later_echo', { message: 'Now' }])).toEqual(['Echo: Now']);
  });

  it('goes on with one that has ended an idle session', async () => {
    let calls = 0;
    const config = (await remoteServer((response, method) => {
      if (method !== 'tools/call') return { tools: [{ name: 'find', inputSchema: { type: 'object' } }] };
      calls += 1;
      // In MCP over HTTP, a 404 tells the client that its session has ended. The first call gets
      // it, so the engine has to open a new session and call again to obtain the answer below.
      if (calls === 1) return void response.writeHead(404).end();
      return { content: [{ type: 'text', text: 'Found' }] };
    })) as EngineInput<'mcp.add'>['config'];
    await engine.client.call('mcp.add', { name: 'idle', config });
    expect(await run(['idle_find', {}])).toEqual(['Found']);
  });
});

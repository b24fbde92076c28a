/*
 * Runs scripts in real child processes through ScriptRunner and checks what comes back when calls
 * succeed, fail or are abandoned, when a run is cancelled or disposed, and when a script exceeds
 * its limits. The worker path is set once before the tests, so runners can only be made inside
 * them. Every child that Node creates here is recorded in a shared list, which is emptied after
 * each test once the children in it have exited; that turns a leaked process into a failing test.
 */
import type { ChildProcess } from 'node:child_process';
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import { once } from 'node:events';
import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest';
import { removeTree } from '../support/remove-tree.ts';
import {
  SCRIPT_TOOL_RESULT_MAX_BYTES,
  type ScriptGrant,
  type ScriptRequest,
  ScriptRunner,
} from './script-runner.ts';
import { builtRunnerPath } from './testing/built-runner.ts';

/**
 * The time limit is generous, so that a test ends for the reason it is about and not because a
 * slow machine ran out of time.
 */
const LIMITS = { timeoutMs: 100_000, maxOutputBytes: 10_000 };
const STOPPED = { kind: 'ExecutionFailure', message: 'The script stopped unexpectedly.' };
const folder = mkdtempSync(path.join(tmpdir(), 'ostrel-scripts-'));
const children: ChildProcess[] = [];
/**
 * Node announces new child processes on this diagnostics channel, which gives the tests a handle
 * that ScriptRunner keeps private.
 */
const track = (message: unknown) => children.push((message as { process: ChildProcess }).process);
let workerPath: string;

const runnerWith = (options = {}) =>
  new ScriptRunner({ executablePath: process.execPath, workerPath, ...options });
/**
 * The request is spread last and replaces whole keys: passing limits of { timeoutMs: 100 } also
 * drops maxOutputBytes.
 */
const run = (
  code: string,
  request: Partial<ScriptRequest> = {},
  runner = runnerWith(),
  signal = new AbortController().signal,
) => runner.run({ code, tools: [], limits: LIMITS, ...request }, signal);
const grants = (calls: Record<string, ScriptGrant['call']>) =>
  Object.entries(calls).map(([name, call]) => ({ name, call }));
const echo: ScriptGrant['call'] = async (input) => input;
const never = () => new Promise(() => {});

beforeAll(async () => {
  workerPath = await builtRunnerPath();
  subscribe('child_process', track);
});

// A child that outlived its run would keep this waiting.
afterEach(async () => {
  // A child that failed to start has no pid, and one ended by a signal keeps a null exitCode, so
  // all three are looked at. Waiting for "exit" on a child that is already gone would never
  // finish.
  const isLive = ({ pid, exitCode, signalCode }: ChildProcess) =>
    pid && exitCode === null && signalCode === null;
  // Taking the children out of the list also makes children[0] the first child of the next test.
  await Promise.all(
    children
      .splice(0)
      .filter(isLive)
      .map((child) => once(child, 'exit')),
  );
});

afterAll(async () => {
  unsubscribe('child_process', track);
  await removeTree(folder);
});

describe('calls', () => {
  test('a script gets its input, and its tools run side by side', async () => {
    // The first tool is answered only by the call to the second. If calls ran one after another,
    // this script would hang.
    const second = Promise.withResolvers<unknown>();
    const tools = grants({
      'mail.first': () => second.promise,
      second: async (input) => second.resolve(input),
    });
    // The echo shows what reaches the host: fetch passes on both of its arguments, with the URL
    // and the date as text, while readFile passes only its first. Without an argument the host
    // gets undefined and answers null. The search function comes with the runner, finds both tools
    // and is listed among the tool calls although nobody granted it.
    const code = `
      console.log(input.text);
      [await Promise.all([tools.mail.first(), tools.second({ n: 1 })]), await fetch(new URL('a:b'), { at: new Date(0) }),
        await readFile('x', 'y'), await readFile(), search().items.length]`;
    expect(
      await run(code, { tools, globals: grants({ fetch: echo, readFile: echo }), input: { text: 'é' } }),
    ).toEqual({
      ok: true,
      value: [[{ n: 1 }, null], ['a:b', { at: '1970-01-01T00:00:00.000Z' }], 'x', null, 2],
      logs: ['é'],
      toolCalls: ['mail.first', 'second', 'search'],
    });
  });

  test('every call is answered, whatever becomes of it', async () => {
    // An array that contains itself has no JSON form.
    const circle: unknown[] = [];
    circle.push(circle);
    const tools = grants({
      // The two quotes around a JSON string count as well, so the result measures exactly the size
      // asked for: the limit itself passes and one byte more does not.
      sized: async (size) => 'x'.repeat((size as number) - 2),
      circle: async () => circle,
      // Not an Error, so there is no message to pass on and the general one is used.
      odd: () => Promise.reject(7),
      broken: () => Promise.reject(new Error('Out of paper.')),
    });
    // The first four failures and successes are collected and logged; the last call is not caught,
    // so it ends the script and becomes its error.
    const code = `
      const calls = [tools.sized(input), tools.sized(input + 1), tools.circle(), tools.odd()];
      for (const { value, reason } of await Promise.allSettled(calls)) console.log(value?.length ?? reason.message);
      await tools.broken();`;
    expect(await run(code, { tools, input: SCRIPT_TOOL_RESULT_MAX_BYTES })).toMatchObject({
      error: { kind: 'ToolFailure', message: 'Out of paper.' },
      logs: [
        String(SCRIPT_TOOL_RESULT_MAX_BYTES - 2),
        'The tool result is too large for a script.',
        'The tool result cannot be written as JSON.',
        'The tool call failed.',
      ],
    });
  });

  test('calls that were not awaited are reported and told to stop', async () => {
    const signals: AbortSignal[] = [];
    const globals = grants({ fetch: (_input, signal) => new Promise(() => signals.push(signal)) });
    // Both calls are counted, but the name they share is given once.
    expect(await run('fetch(); fetch(); 1', { globals })).toMatchObject({
      warnings: [
        '2 calls were still running when the script ended and stopped without a result: fetch. Await every call; whether it took effect is unknown.',
      ],
    });
    expect(signals.map(({ aborted }) => aborted)).toEqual([true, true]);
  });
});

describe('the end of a run', () => {
  // The runner process refuses the negative limit itself. A missing executable shows up as an
  // event on the child, a missing worker when its real path is looked up; both give the same
  // message.
  test.each([
    [{ limits: { timeoutMs: 60_000, maxToolCalls: -1 } }, {}, 'The script could not be run.'],
    [{}, { executablePath: path.join(folder, 'missing') }, 'The script could not be started.'],
    [{}, { workerPath: path.join(folder, 'missing.js') }, 'The script could not be started.'],
  ])('%j %j', async (request, options, message) => {
    expect(await run('1', request, runnerWith(options))).toEqual({
      ok: false,
      error: { kind: 'ExecutionFailure', message },
      toolCalls: [],
    });
  });

  test('cancelling rejects, and starts no child when it came first', async () => {
    await expect(run('1', {}, runnerWith(), AbortSignal.abort(new Error('Early.')))).rejects.toThrow(
      'Early.',
    );
    // The signal is checked before anything is forked.
    expect(children).toEqual([]);
    const cancel = new AbortController();
    // The reason is a string, so the caller gets an AbortError in its place; an Error, as above,
    // is passed on unchanged. The script never leaves its loop, so only killing the child ends it.
    const tools = grants({ started: async () => cancel.abort('no error') });
    await expect(
      run('tools.started(); for (;;);', { tools }, runnerWith(), cancel.signal),
    ).rejects.toMatchObject({
      name: 'AbortError',
      message: 'The script was cancelled.',
    });
  });

  test('disposing ends the runs that wait', async () => {
    const runner = runnerWith();
    // The call must stay unanswered, or the script could finish before the kill reaches it.
    const tools = grants({ started: () => (runner.dispose(), never()) });
    expect(await run('tools.started()', { tools }, runner)).toEqual({
      ok: false,
      error: STOPPED,
      toolCalls: ['started'],
    });
  });

  test('a busy runner does not outlive its host', async () => {
    // Closing the channel from this side looks to the child as if its host had gone. Meanwhile the
    // regular expression backtracks through a vast number of splits and keeps the script busy.
    const tools = grants({ started: async () => children[0]?.disconnect() });
    void run('tools.started(); /(a+)+$/.test("a".repeat(99) + "b")', { tools });
    // The child is forked before run first waits, so it is already in the list here.
    await once(children[0]!, 'exit');
  });
});

test('the runner inherits nothing and can read no other file, also behind a link', async () => {
  const probe = path.join(folder, 'probe.mjs');
  // Takes the runner's place and reports its environment and rights at once. The host passes the
  // result on as it is, which is why the expected value has no "ok".
  writeFileSync(
    probe,
    `const may = (...right) => process.permission.has(...right);
     const value = [Object.keys(process.env), may('fs.read', '/etc/passwd'), may('fs.write'), may('child')];
     process.send({ type: 'done', result: { value } });`,
  );
  expect(await run('', {}, runnerWith({ workerPath: probe }))).toEqual({ value: [[], false, false, false] });
  // The right to read is given for the real folder, so the host must resolve the link before it
  // forks.
  symlinkSync(path.dirname(workerPath), path.join(folder, 'link'));
  const linked = runnerWith({ workerPath: path.join(folder, 'link', path.basename(workerPath)) });
  expect(await run('1 + 1', {}, linked)).toMatchObject({ value: 2 });
});

describe('limits', () => {
  test('10,000 nested calls work, by every way of calling, and one more does not', async () => {
    // Each way nests through a different route: a plain call, a callback of map, bind with apply,
    // a sort comparison, valueOf, an awaited call and a generator. A route that was not counted
    // would get past 10,000. The last function first waits and then nests 9,998 calls, giving 1 +
    // 9,998 = 9,999.
    const code = `
      const ways = [
        function f(n) { return n > 1 ? 1 + f(n - 1) : 1; },
        function f(n) { return n > 1 ? 1 + [n - 1].map(f)[0] : 1; },
        function f(n) { return n > 1 ? 1 + f.bind(null).apply(null, [n - 1]) : 1; },
        (n) => { let depth = 1; const f = () => { if (++depth < n) [1, 2].sort(f); }; f(); return depth; },
        (n) => { const o = { valueOf: () => (--n > 1 ? 1 + (((o * 1 + 0) | 0) - 0) : 1) }; return o + 1; },
        async function f(n) { try { return n > 1 ? 1 + (await f(n - 1)) : 1; } finally {} },
        (n) => (function* g(n) { yield n > 1 ? 1 + g(n - 1).next().value : 1; })(n - 1).next().value + 1,
      ];
      const outcomes = [];
      for (const way of ways) for (const n of [10000, 10001]) {
        try { outcomes.push(await way(n)); } catch (error) { outcomes.push(error.name); }
      }
      const later = async (n) => { await 0; return n > 1 ? 1 + ways[0](9998) : 0; };
      [outcomes, await later(2)]`;
    // Seven ways with two outcomes each: the depth reached at 10,000, and the error at 10,001.
    const outcomes = Array.from({ length: 7 }, () => [10_000, 'RangeError']).flat();
    expect(await run(code)).toMatchObject({ value: [outcomes, 9_999] });
  });

  test('data that is held in many places is looked through once', async () => {
    // Sixty arrays, each holding the one before twice, give 2^60 paths to the innermost. Following
    // every path would never end; visiting each array once is quick.
    const code =
      'let data = []; for (let i = 0; i < 60; i++) data = [data, data]; const o = {}; o.data = data; 1';
    expect(await run(code)).toMatchObject({ value: 1 });
  });

  // This message comes from the runner itself, the next from the host when the runner stayed
  // silent past the grace period.
  const timedOut = { kind: 'TimeoutExceeded', message: 'Execution timed out after 300ms.' };
  const overran = { kind: 'TimeoutExceeded', message: 'The script ran past its time limit and was stopped.' };

  test.each([
    ['for (;;);', timedOut],
    [
      'const again = () => { Promise.resolve().then(again); }; again(); await new Promise(() => {})',
      timedOut,
    ],
    ['const line = "x".repeat(1e6); for (;;) console.log(line);', timedOut],
    ['const f = () => { try { f(); } finally { f(); } }; f()', timedOut],
  ])('%s ends by itself', async (code, error) => {
    // With a grace of 100 seconds, the host cannot be the one that ended the script.
    const result = await run(
      code,
      { limits: { ...LIMITS, timeoutMs: 300 } },
      runnerWith({ stopGraceMs: 100_000 }),
    );
    expect(result).toMatchObject({ error });
    // The endless log of million-character lines must still fit the output limit.
    expect(JSON.stringify(result).length).toBeLessThan(LIMITS.maxOutputBytes);
  });

  test('a runaway regular expression is ended by the host', async () => {
    // The runner does not get to report this one, so the host ends it after 100 ms plus the
    // default grace of 2 seconds.
    const result = await run('/(a+)+$/.test("a".repeat(99) + "b")', { limits: { timeoutMs: 100 } });
    expect(result).toEqual({ ok: false, error: overran, toolCalls: [] });
  });

  // Each takes more than a gigabyte.
  test.runIf(process.env['OSTREL_TRIALS'] === 'full').each([
    ['the heap', 'Array(1e5).fill(0.5)'],
    ['byte arrays', 'new Uint8Array(1e7).fill(1)'],
  ])('trial: a script that fills %s is ended long before its time limit', async (_name, chunk) => {
    // Stopping unexpectedly, not timing out, shows that the process died of its memory use well
    // within the 100 seconds.
    expect(await run(`const kept = []; for (;;) kept.push(${chunk});`)).toMatchObject({ error: STOPPED });
  });
});

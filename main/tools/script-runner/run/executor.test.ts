/*
 * Tests `execute` as a whole: bad options, the time limit, promises left behind, the output limit,
 * values that cross to host functions and back, and the order of hook calls. Most programs are
 * short strings whose complete result record is compared, so an extra field such as `logs` fails a
 * test as surely as a wrong value. Host functions and tools that record their calls show what
 * reached the host.
 */
import { describe, expect, test } from 'vitest';
import type { Hooks } from '../catalogue/hooks.ts';
import { Tool } from '../catalogue/tools.ts';
import { execute, type ExecuteOptions } from './executor.ts';
import type { HostFunction } from './host-values.ts';

const tool = (run: (input: unknown) => unknown) =>
  new Tool({ description: '', input: {}, output: {}, execute: run });
/**
 * Never settles, so a call to it stays open until the run itself ends.
 */
const never = () => new Promise(() => {});

// The lower bounds differ: zero is refused for `timeoutMs` but would pass for `maxToolCalls`,
// which is why that row uses 1.5.
test.each<[Partial<ExecuteOptions>, string]>([
  [{ limits: { timeoutMs: 0 } }, 'timeoutMs must be a safe integer greater than or equal to 1.'],
  [{ limits: { maxToolCalls: 1.5 } }, 'maxToolCalls must be a safe integer greater than or equal to 0.'],
  [{ tools: { 'a..b': {} } }, "Tool name 'a..b' contains an empty segment."],
  [
    { extensions: [{ name: 'x', globals: { URL: never } }] },
    'Extension "x" global "URL" is already defined.',
  ],
])('does not start with %j', async (options, message) => {
  // Bad options reject the promise, whereas a failing program resolves to a record with `ok:
  // false`.
  await expect(execute({ code: '1', ...options })).rejects.toThrow(message);
});

describe('the time limit', () => {
  // The rows keep busy in different ways: plain loops, endless microtasks, a promise that stays
  // pending, about `2 ** 99` calls from `f(99)`, and loops inside built-ins such as `drop` and
  // `forEach`. The last two would write to the console if the interruption ran a `catch` callback
  // or closed the iterator.
  test.each([
    'for (;;);',
    'for (;;) await null;',
    'await new Promise(() => {});',
    'const again = () => { Promise.resolve().then(again); }; again(); await tools.never();',
    'const f = (n) => n && f(n - 1) + f(n - 1); f(99);',
    '[...(function* () { for (;;) yield; })().drop(Infinity)];',
    'const s = new Set([0]); s.forEach((n) => { s.delete(n); s.add(n + 1); });',
    'await Promise.try(() => new Promise(() => { for (;;); })).catch(() => console.log("caught"));',
    'for (const x of { [Symbol.iterator]: () => ({ next: () => ({}), return: console.log }) }) for (;;);',
  ])('ends %s, unseen by the program', async (work) => {
    // If the interruption could be caught, or ran `finally` blocks, the `return 'seen'` would
    // replace the timeout as the outcome.
    for (const handler of ['catch', 'finally']) {
      const code = `try { ${work} } ${handler} { return 'seen'; }`;
      // The calls are set aside because one of the rows calls a tool and the others do not.
      const { toolCalls: _calls, ...result } = await execute({
        code,
        tools: { never: tool(never) },
        limits: { timeoutMs: 20 },
      });
      // The exact record has no `logs`, which proves that the `console.log` callbacks in the rows
      // did not run.
      expect(result).toEqual({
        ok: false,
        error: { kind: 'TimeoutExceeded', message: 'Execution timed out after 20ms.' },
      });
    }
  });

  test('a program that returned too late to stop its promises keeps its value', async () => {
    // The cell holds the awaited 0 and nobody wakes it, so this blocks the thread for 30 ms, past
    // the limit of 20.
    const stall = () => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 30);
    const extensions = [{ name: 'host', globals: { stall } }];
    // The pending promise is needed: without background work, a late return gives no warning.
    const result = await execute({
      code: 'new Promise(() => {}); stall(); 1',
      extensions,
      limits: { timeoutMs: 20 },
    });
    expect(result).toMatchObject({ value: 1, warnings: [{ kind: 'TimeoutExceeded' }] });
  });
});

describe('promises', () => {
  test('reports the rejections that nobody looked at, and stops what is left', async () => {
    // `first` and `tools.none()` fail with nobody looking. `seen` is caught one turn late, and
    // `Promise.all` takes charge of both its inputs, so neither is reported. The last function is
    // still waiting when the program returns, so its `never` must not be logged.
    const result = await execute({
      code: `
        const first = (async () => { await 0; throw 'first'; })(), seen = Promise.reject('seen');
        tools.none(); Promise.all([Promise.reject(1), Promise.reject(2)]).catch(() => {});
        await 0; await seen.catch(() => {});
        (async () => { await 0; console.log('never'); })(); 1`,
    });
    const prefix = 'Unhandled rejection from an un-awaited promise:';
    expect(result).toEqual({
      ok: true,
      value: 1,
      toolCalls: [],
      warnings: [
        { kind: 'ExecutionFailure', message: `${prefix} Uncaught: first` },
        { kind: 'UnknownTool', message: `${prefix} Unknown tool 'none'.`, suggestions: [expect.any(String)] },
      ],
    });
  });

  test('at the limit no call reaches the host, and settled promises make room again', async () => {
    const calls: unknown[] = [];
    // The 10,000 held promises use up the room, so `send(1)` throws before the host function runs.
    // Resolving one of them makes room for `send(2)`, and the host sees just the 2.
    const code = `
      const held = Array.from({ length: 10000 }, () => Promise.withResolvers());
      try { send(1); } catch { held[0].resolve(); await send(2); }`;
    await execute({
      code,
      extensions: [{ name: 'host', globals: { send: async (value) => calls.push(value) } }],
    });
    expect(calls).toEqual([2]);
  });

  test('a loop of awaits does not keep a tool from answering', async () => {
    const code = 'let done; tools.slow().then(() => (done = true)); while (!done) await null; done';
    // `setImmediate` fires only when the event loop gets a turn. A `while` loop living on
    // microtasks alone would starve it, and the test would hang.
    expect(await execute({ code, tools: { slow: tool(() => new Promise(setImmediate)) } })).toMatchObject({
      value: true,
    });
  });
});

/**
 * Builds the notice that follows a cut value; `size` is the full size before the cut.
 */
const cut = (size: number, limit: number) =>
  ` [result truncated: ${size} bytes exceeds the ${limit}-byte output limit; return a smaller value]`;

// Sizes count the JSON text in UTF-8. Ten digits with quotes are 12 bytes and just fit.
// `"01234567€"` is 1 + 8 + 3 + 1 = 13 bytes; at 11 the cut would fall inside the `€`, so the whole
// character goes. The notice itself comes on top of the limit. An error message stays whole even
// when it is longer than the limit, as the last row shows.
test.each([
  ['"0123456789"', 12, { value: '0123456789' }],
  ['"01234567€"', 11, { value: `"01234567${cut(13, 11)}`, truncated: true }],
  [
    'console.log("ab"); console.log("cd"); console.log(""); 1',
    7,
    { value: 1, logs: ['ab', 'cd', '[logs truncated: showing 2 of 3 lines]'], truncated: true },
  ],
  [
    'console.log(1); Promise.reject(); null',
    0,
    {
      value: cut(4, 0),
      warnings: [{ kind: 'Truncated', message: '1 additional warnings omitted by the output limit.' }],
      logs: ['[logs truncated: showing 0 of 1 lines]'],
      truncated: true,
    },
  ],
  [
    'console.log("a"); throw "whole"',
    2,
    { ok: false, error: { kind: 'ExecutionFailure', message: 'Uncaught: whole' }, logs: ['a'] },
  ],
])('bounds the output of %s to %i bytes', async (code, maxOutputBytes, expected) => {
  // `expected` is spread last so that a row can replace `ok: true`.
  expect(await execute({ code, limits: { maxOutputBytes } })).toEqual({
    ok: true,
    toolCalls: [],
    ...expected,
  });
});

describe('host functions', () => {
  const run = async (code: string, host: HostFunction) => {
    const result = await execute({ code, extensions: [{ name: 'host', globals: { host } }] });
    return result.ok ? result.value : result.error.message;
  };
  // Gives source text that wraps 1 in `depth` arrays: a depth of 2 leaves `[[1]]` in `v`.
  const nested = (depth: number) => `let v = 1; for (let i = 0; i < ${depth}; i++) v = [v];`;

  test('get and give copies of every kind of data', async () => {
    const received: unknown[] = [];
    // The error gets a `code`, a `stack` and a function on top of its cause.
    // `Object.keys(back[5])` must show `code` alone, and the final `some` must find no returned
    // object identical to the one sent.
    const code = `
      const error = Object.assign(new RangeError('m', { cause: [1] }), { code: 7, stack: 's', f() {} });
      const sent = [new Date(5), /a/g, new Map([[1, new Set([2])]]), new URL('a:b'), Uint8Array.of(1), error];
      const back = host(sent);
      [back.map(String), back[2].get(1).has(2), back[5].cause, Object.keys(back[5]), back.some((v, i) => v === sent[i])]`;
    // `push` gives the new length, which is at least 1, so the expression goes on to return the
    // very object that was received.
    const value = await run(code, (sent) => received.push(sent) && sent);
    const error = Object.assign(new RangeError('m', { cause: [1] }), { code: 7 });
    expect(received).toEqual([
      [new Date(5), /a/g, new Map([[1, new Set([2])]]), new URL('a:b'), Uint8Array.of(1), error],
    ]);
    const texts = ['1970-01-01T00:00:00.005Z', '/a/g', '[object Map]', 'a:b', '1', 'RangeError: m'];
    expect(value).toEqual([texts, true, [1], ['code'], false]);
  });

  // The two depth rows sit on either side of the limit, 32 and 33. The deeper value is the second
  // argument, so the message has to name Argument 2. Results are checked as well: `host.list[0]`
  // is the path to the bigint, and a returned function can be called in turn.
  test.each<[string, HostFunction, string]>([
    [`${nested(32)} host(v)`, () => 'crossed', 'crossed'],
    [
      `${nested(33)} host(0, v)`,
      () => 'crossed',
      'Argument 2 to host exceeds the maximum value depth of 32.',
    ],
    ['const s = new Set(); host(s.add(s))', () => 'crossed', 'Argument 1 to host contains a circular value.'],
    ['host()', () => ({ list: [1n] }), 'host.list[0] produced a bigint, which the program cannot hold.'],
    ['host()("in")', () => (text: string) => `${text}ner`, 'inner'],
    ['await host()', () => Promise.reject(new URIError('bad')), 'URIError: bad'],
  ])('%s', async (code, host, expected) => {
    expect(await run(code, host)).toContain(expected);
  });
});

test('hooks see each call with its outcome, also one that was cut off', async () => {
  const seen: string[] = [];
  // A `before` hook gets no outcome, which leaves a space at the end for `trim` to remove.
  const note = (moment: string) => (call: { name: string }, outcome?: { status: string }) =>
    seen.push(`${moment} ${call.name} ${outcome?.status ?? ''}`.trim());
  const hooks: Hooks = {
    'tool.before': note('before'),
    'tool.after': note('after'),
    'extension.before': note('before'),
    'extension.after': note('after'),
  };
  // `slow` is started but not awaited and cannot finish, so its `after` hook fires when the run
  // ends, behind those of the later calls.
  await execute({
    code: 'tools.slow(); await tools.bad().catch(() => {}); host()',
    tools: { slow: tool(never), bad: tool(() => Promise.reject(new Error())) },
    extensions: [{ name: 'host', globals: { host: () => 1 } }],
    hooks,
  });
  expect(seen).toEqual([
    'before slow',
    'before bad',
    'after bad failure',
    'before host',
    'after host success',
    'after slow interrupted',
  ]);
});

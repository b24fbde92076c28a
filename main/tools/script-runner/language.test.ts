/*
 * Checks the language that the engine runs, with Node.js as the measure. Shared tables and
 * generated programs must come out the same in the sandbox and in Node.js, while the table of
 * departures must come out different. Further tables fix the exact values, error texts and
 * positions that `execute` reports, and the last two tests cover the console's format and the
 * moment at which syntax is refused.
 */
import process from 'node:process';
import { describe, expect, test } from 'vitest';
import { execute } from './run/executor.ts';
import { CONSTRUCTS } from './testing/constructs.ts';
import { DEPARTURES } from './testing/departures.ts';
import { generateProgram } from './testing/generator.ts';
import { LIBRARY } from './testing/library.ts';
import { inNode, inSandbox } from './testing/reference.ts';

/**
 * The full count is opt-in, since each generated program runs twice, once in the sandbox and once
 * in Node.js.
 */
const GENERATED = process.env['OSTREL_TRIALS'] === 'full' ? 20_000 : 300;

describe('gives the value, the log and the kind of error that Node.js gives', () => {
  // Both tables are spread into one object, so a name used in both would keep just the LIBRARY
  // bodies. Names must differ between them for all bodies to run.
  test.each(Object.entries({ ...CONSTRUCTS, ...LIBRARY }))('%s', async (_name, bodies) => {
    // One test covers a list of bodies and stops at the first mismatch; the body as message tells
    // which one it was.
    for (const body of bodies) expect(await inSandbox(body), body).toEqual(await inNode(body));
  });

  // The timeout grows with the count at 200 ms a program: 300 programs get 60 seconds, and 20,000
  // get a little over an hour.
  test(`${GENERATED} generated programs`, { timeout: GENERATED * 200 }, async () => {
    for (let seed = 0; seed < GENERATED; seed += 1) {
      const body = generateProgram(seed);
      // The message carries the seed and the program text, so a mismatch can be run again by
      // itself.
      expect(await inSandbox(body), `seed ${seed}: ${body}`).toEqual(await inNode(body));
    }
  });
});

describe('departs from Node.js on purpose', () => {
  test.each(Object.entries(DEPARTURES))('%s', async (_name, rows) => {
    for (const [body, expected] of rows) {
      const result = await execute({ code: body });
      // Kind and message are joined into one string, so a row can expect a piece of either.
      const outcome = result.ok ? result.value : `${result.error.kind} ${result.error.message}`;
      // A value must match as a whole, but an error only has to contain the expected text.
      if (result.ok) expect(outcome, body).toEqual(expected);
      else expect(outcome, body).toContain(expected);
      // A row whose outcome equals that of Node.js fails, even if it matches its expected value,
      // because it is then no departure.
      expect(await inSandbox(body), body).not.toEqual(await inNode(body));
    }
  });
});

// The sums need exact addition. `2 ** 53 + 1` lies halfway between two doubles and would round
// down to `2 ** 53`; the extra `2 ** -60` tips it up to `2 ** 53 + 2`. `1e308 + 1e308` alone
// overflows, yet with `-1e308` the result is 1e308. Dividing 1 by the sum shows the sign of zero:
// the empty list sums to -0 and gives -Infinity, while `[0]` gives Infinity.
test.each([
  ['1; 2', 2],
  ['return 3; 4', 3],
  ['if (true) { 5 }', null],
  ['(async () => 6)()', 6],
  ['function f(a, a) { return a } f(1, 2)', 2],
  ['[undefined, () => 1, NaN, tools, tools.a, { u: undefined }]', [null, null, null, {}, null, {}]],
  [
    '[new Set([1]), new Map([[1, 2]]), new URLSearchParams("a=1"), new Headers({ A: 1 })]',
    [[1], {}, 'a=1', { a: '1' }],
  ],
  [
    '({ p: Promise.resolve([Promise.resolve(1)]), e: new TypeError("bad", { cause: 1 }) })',
    { p: [1], e: { name: 'TypeError', message: 'bad' } },
  ],
  [
    '[[1e20, 0.1, -1e20], [2 ** 53, 1, 2 ** -60], [5e-324, 5e-324], [1e308, 1e308, -1e308]].map((list) => Math.sumPrecise(list))',
    [0.1, 2 ** 53 + 2, 1e-323, 1e308],
  ],
  [
    '[[], [0], [1e308, 1e308], [Infinity, -Infinity]].map((list) => String(1 / Math.sumPrecise(list)))',
    ['-Infinity', 'Infinity', '0', 'NaN'],
  ],
  [
    'const m = new Map(); [m.getOrInsert(1, 2), m.getOrInsert(1, 3), m.getOrInsertComputed("k", (k) => k + "!")]',
    [2, 2, 'k!'],
  ],
  ['[Uint8Array.fromBase64("aG k").toHex(), Uint8Array.fromHex("6869").toBase64()]', ['6869', 'aGk=']],
])('the value of %s', async (code, value) => {
  // The whole record is compared, so a row also fails on an unexpected warning or log line.
  expect(await execute({ code })).toEqual({ ok: true, value, toolCalls: [] });
});

// Columns count from 1 and point at the start of the failing expression: in `a.b(1).c()` that is
// the `a` at column 30, not the `.c`. The row that empties `e.message` shows that the program's
// change does not alter the reported text.
test.each([
  [' ', 'ParseError', 'Code cannot be empty.'],
  [
    'JSON.parse("[1,")',
    'ExecutionFailure',
    /^SyntaxError: JSON.parse received invalid JSON: .* \(line 1, col 1\)$/,
  ],
  ['throw "boom"', 'ExecutionFailure', 'Uncaught: boom'],
  ['throw { code: [1] }', 'ExecutionFailure', 'Uncaught: {"code":[1]}'],
  ['throw { when: new Date() }', 'ExecutionFailure', 'Uncaught: a non-data value'],
  ['throw new TypeError("bad")', 'ExecutionFailure', 'TypeError: bad'],
  [
    'let a;\ntry { 1 + a.b } catch (e) { e.message = ""; throw e }',
    'ExecutionFailure',
    "TypeError: Cannot read properties of undefined (reading 'b'). (line 2, col 11)",
  ],
  [
    'const a = { b: () => ({}) }; a.b(1).c()',
    'ExecutionFailure',
    'TypeError: a.b(...).c is not a function. (line 1, col 30)',
  ],
  [
    '0; await Promise.all(5)',
    'ExecutionFailure',
    'TypeError: Promise.all expects a synchronous iterable, received a number. (line 1, col 10)',
  ],
  [
    'new RegExp("flag(")',
    'ExecutionFailure',
    /received "flag\(", which is not a valid regular expression pattern/,
  ],
  ['Uint8Array.fromHex("abc")', 'ExecutionFailure', /^SyntaxError: .* not valid hex/],
  ['new Uint8Array(1)', 'InvalidDataValue', /^TypeError: A Uint8Array cannot cross to the host; .*`\.$/],
  [
    'const s = new Set(), o = { s }; s.add(o); o',
    'ExecutionFailure',
    'TypeError: Converting circular structure to JSON.',
  ],
  [
    'for (const x of tools.a);',
    'InvalidDataValue',
    /for...of requires an iterable value, received a tool reference/,
  ],
  ['"".toString.call(String.prototype)', 'ExecutionFailure', /Maximum call stack size exceeded/],
  ['{ using x = null }', 'UnsupportedSyntax', /^SyntaxError: Syntax 'using' is not supported/],
])('the error of %s', async (code, kind, message) => {
  // A string must equal the whole message, while a pattern may match part of it.
  const expected = typeof message === 'string' ? message : expect.stringMatching(message);
  expect(await execute({ code })).toMatchObject({ ok: false, error: { kind, message: expected } });
});

test('the console writes values in its own form', async () => {
  const { logs } = await execute({
    code: `
      console.log(); console.warn('a', 1, ['a', undefined, , { u: undefined }], undefined); console.dir(1, 2);
      const m = new Map(); console.info(m.set('self', m), new Set([1]), Uint8Array.of(1), new Date(0), new RangeError('r'));
      console.error(() => 1, tools, Promise.resolve());
      console.table([{ a: 1, toString: 'x' }, { a: [3] }, 4]); console.table({ r: { a: 1, b: 2 } }, ['b']);`,
  });
  // Undefined inside an array prints as null, but a hole stays empty, hence the two commas in a
  // row. `dir` writes its first argument only. In the first table the bare 4 goes under `Value`,
  // and cells without a value stay empty; the second table keeps just the requested column `b`.
  expect(logs).toEqual([
    '',
    '[warn] a 1 ["a",null,,{"u":null}] undefined',
    '1',
    'Map(1) [["self",[Circular]]] Set(1) [1] Uint8Array(1) [1] 1970-01-01T00:00:00.000Z RangeError: r',
    '[error] [opaque reference] [opaque reference] [Promise (await it to get its value)]',
    '(index)\ta\ttoString\tValue\n0\t1\tx\t\n1\t[3]\t\t\n2\t\t\t4',
    '(index)\tb\nr\t2',
  ]);
});

test('refuses syntax when it is reached, and not before', async () => {
  const result = await execute({ code: 'if (false) { debugger; missing; }\nconsole.log(1);\nclass A {}' });
  expect(result).toMatchObject({
    logs: ['1'],
    error: { kind: 'UnsupportedSyntax', location: { line: 3, column: 1 } },
  });
});

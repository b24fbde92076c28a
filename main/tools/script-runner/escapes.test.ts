/*
 * Runs small programs through `execute` and checks that they get no hold of the host's objects,
 * prototypes or Function constructor. The tools and extension globals hand over awkward values on
 * purpose: class instances, getters, functions, nested promises and errors with extra fields.
 * `outcomeOf` reduces a run to its value or its error message, so one table can hold both kinds of
 * expectation. The engine runs in the test's own process, so a write that reached a real prototype
 * would be visible to the check after the run.
 */
import { expect, test } from 'vitest';
import { Tool } from './catalogue/tools.ts';
import { execute } from './run/executor.ts';

const tool = (run: (input: unknown) => unknown) =>
  new Tool({ description: '', input: {}, output: {}, execute: run });
const NO_FUNCTION = expect.stringContaining('The Function constructor is not supported');

/**
 * An instance has a prototype of its own and so is not plain data. It serves as a direct result
 * and as an extra field on errors.
 */
class Secret {
  readonly token = 'secret';
}

async function outcomeOf(code: string): Promise<unknown> {
  // `Object.fromEntries` defines own properties, so the tool named `__proto__` becomes an ordinary
  // entry. Written as a plain key in an object literal, that name would set the prototype instead.
  const result = await execute({
    code,
    tools: Object.fromEntries([
      ['echo', tool(async (input) => input)],
      ['fail', tool(() => Promise.reject(Object.assign(new TypeError('no'), { secret: new Secret() })))],
      ['hostile', tool(() => JSON.parse('{"__proto__":{"leaked":1},"constructor":2}'))],
      [
        'live',
        tool(() => ({
          // The row for `live` expects `[['late', 1]]`: the getter crosses as the value it gives,
          // and the function beside it is left out.
          get late() {
            return 1;
          },
          run: () => process,
        })),
      ],
      ...['constructor', '__proto__'].map((name) => [name, tool(() => `granted ${name}`)]),
    ]),
    extensions: [
      {
        name: 'host',
        globals: {
          echo: async (value) => value,
          // Reports what the host receives: whether the argument has the host's own
          // Object.prototype, and its keys. For the parsed `{"__proto__":{"leaked":1},"a":1}` the
          // row expects true and just `a`.
          inspect: (value) => [
            Object.getPrototypeOf(value) === Object.prototype,
            Object.keys(value as object),
          ],
          // The own `constructor` field would shadow the inherited one if it were copied. The row
          // therefore expects `error.constructor` to be the program's RangeError and the error to
          // have no keys.
          fail: () =>
            Promise.reject(
              Object.assign(new RangeError('no'), { secret: new Secret(), constructor: Function }),
            ),
          instance: () => new Secret(),
          // A promise that is the result itself is followed, but one inside a result is refused,
          // with its path `nested.promise` in the message.
          nested: () => ({ promise: Promise.resolve(process) }),
        },
      },
    ],
  });
  return result.ok ? result.value : result.error.message;
}

// The first rows append the same chain of constructors to many starting values. Two later rows
// depend on their order: one writes `leaked` to the program's prototypes, and the next starts a
// new program that must not see it. Properties that are missing show up as null, because undefined
// inside a result array turns into null on its way out.
test.each([
  // Chains of constructors end at the sandbox's own, refused Function.
  ...[
    '({})',
    '[]',
    '""',
    '1',
    '/a/',
    '(() => 1)',
    '(async function* () {})()',
    'console.log',
    'echo',
    'search',
    'tools.echo()',
    'await tools.echo()',
    'await echo(new Date())',
    'await tools.fail().catch((error) => error)',
    'await fail().catch((error) => error)',
    'await tools.none().catch((error) => error)',
    'await Promise.try(() => (1).toFixed(-1)).catch((error) => error)',
    'await Promise.try(function f() { f(); }).catch((error) => error)',
    '/(?<a>.)/d.exec("a").indices.groups',
    'new URL("a:b").searchParams.entries().next()',
    'JSON.parse("{}")',
  ].map((start) => [`(${start}).constructor.constructor("return process")()`, NO_FUNCTION]),
  [
    '[typeof process, typeof require, typeof globalThis, typeof this, typeof fetch, typeof constructor, typeof __proto__].join()',
    'undefined,'.repeat(7).slice(0, -1),
  ],
  ['import("node:fs")', expect.stringContaining("Syntax 'ImportExpression' is not supported")],
  // The engine's own fields are no properties.
  [
    '[{}, [], () => 1, Math.abs, new Map(), /a/, new Error(), new Uint8Array(1), [].values()].flatMap((v) => ["__proto__", "proto", "table", "shape", "data", "items", "env", "body", "host", "stack", "cursor", "buffer", "caller"].filter((key) => v[key] !== undefined))',
    [],
  ],
  [
    'const o = {}; o.__proto__ = { leaked: 1 }; o["__proto__"].leaked += 1; [o.leaked, {}.leaked]',
    [null, null],
  ],
  ['Object.prototype.leaked = 1; Array.prototype.leaked = 1; (await tools.echo({})).leaked', 1],
  ['[{}.leaked, [].leaked]', [null, null]],
  // At the boundary.
  ['inspect(JSON.parse(\'{"__proto__":{"leaked":1},"a":1}\'))', [true, ['a']]],
  ['Object.keys(await tools.echo({ ["__proto__"]: { leaked: 1 }, a: 1 }))', ['a']],
  ['const o = await tools.hostile(); [o.leaked, Object.keys(o)]', [null, ['__proto__', 'constructor']]],
  ['Object.entries(await tools.live())', [['late', 1]]],
  [
    'tools.echo({ toJSON(...args) { return [args, Object.keys(this), { toJSON: () => "once" }]; } })',
    [[''], ['toJSON'], 'once'],
  ],
  ['echo({ toJSON: () => 1 })', expect.stringContaining('contains a function, which cannot be passed')],
  [
    'echo({ then: tools.echo })',
    expect.stringContaining('contains a tool reference, which cannot be passed'),
  ],
  ['({ get a() { return 1; } })', expect.stringContaining('Only init object properties')],
  ['({ then(...args) { args[0](args.map((f) => f.constructor === Function)); } })', [true, true]],
  // Errors and promises of the host.
  [
    'tools.fail().catch((error) => [error.name, error.message, Object.keys(error), error.stack])',
    ['Error', 'no', [], null],
  ],
  [
    'fail().catch((error) => [error.constructor === RangeError, Object.keys(error), error.stack])',
    [true, [], null],
  ],
  ['instance()', expect.stringContaining('instance produced a Secret, which the program cannot hold.')],
  ['nested()', expect.stringContaining('nested.promise produced a Promise, which the program cannot hold.')],
  ['Promise.prototype.then = () => { throw "called"; }; [await echo(1), await tools.echo(2)]', [1, 2]],
  // Names of tools.
  ['[await tools.constructor(), await tools.__proto__()]', ['granted constructor', 'granted __proto__']],
  ['tools.echo.constructor("return process")', expect.stringContaining("Unknown tool 'echo.constructor'.")],
  ['tools.toString()', expect.stringContaining("Unknown tool 'toString'.")],
  ['Object.keys(tools.hasOwnProperty)', "Unknown tool namespace 'hasOwnProperty'."],
] as [string, unknown][])('%s reaches nothing of the host', async (code, expected) => {
  // Structural equality is needed here, as rows hold arrays and `stringContaining` matchers.
  expect(await outcomeOf(code)).toEqual(expected);
  // `in` walks from the array through Array.prototype to Object.prototype, so one probe covers
  // both of the host's prototypes.
  expect('leaked' in []).toBe(false);
});

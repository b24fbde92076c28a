/*
 * Tests the tool catalogue through whole script runs, and the rendering of schemas as type text on
 * its own. The first table runs each snippet against the shared `TOOLS` and compares one list: the
 * script's value or its error, followed by the names of the tool calls recorded. A refused call
 * that adds no name thus shows that it failed before the tool ran. The later tests call `typeText`
 * directly, first for plain types and then with field comments.
 */
import { expect, test } from 'vitest';
import { execute } from '../run/executor.ts';
import { type JsonSchema, Validator } from './schema.ts';
import { Namespace, Tool, type ToolOptions } from './tools.ts';
import { typeText } from './type-text.ts';

const tool = (options: Partial<ToolOptions> = {}) =>
  new Tool({
    description: '',
    input: { type: 'object' },
    output: {},
    execute: async (input) => input,
    ...options,
  });

/**
 * Doubles what it accepts, so the tests can see that the validator's result replaces the value on
 * the way in and on the way out. Zero is accepted, as only numbers below 0 throw.
 */
const positive = new Validator({ type: 'number' }, (value) => {
  if (typeof value !== 'number' || value < 0) throw new Error('Expected a positive number.');
  return value * 2;
});

const TOOLS = {
  'mail.sendMessage': tool(),
  mail: new Namespace(
    { message: tool(), 'list-drafts': tool({ description: 'Lists unsent messages' }) },
    'Inbox',
  ),
  double: tool({ input: positive, output: positive, execute: (input) => (input as number) - 3 }),
  silent: new Tool({
    description: '',
    input: { properties: { volume: { type: 'number' } } },
    execute: () => 1,
  }),
};

async function outcomeOf(code: string) {
  // The limit of three is shared with `search`: two searches and one `silent` use it up, and the
  // next call fails without being recorded.
  const result = await execute({ code, tools: TOOLS, limits: { maxToolCalls: 3 } });
  const outcome = result.ok ? result.value : `${result.error.kind}: ${result.error.message}`;
  return [outcome, ...result.toolCalls.map(({ name }) => name)];
}

/**
 * Builds script source, so `input` must be the text of an argument and not a value.
 */
const paths = (input: string) => `search(${input}).items.map(({ path }) => path).join(' ')`;

test.each<[string, ...unknown[]]>([
  [
    'Promise.all([tools["mail.message"](), tools.mail.sendMessage({ a: Promise.resolve(1) })])',
    [{}, { a: 1 }],
    'mail.message',
    'mail.sendMessage',
  ],
  ['[await tools.double(2), typeof (await tools.silent())]', [2, 'undefined'], 'double', 'silent'],
  [
    'const { mail } = tools; [Object.keys(tools), Object.keys(mail)]',
    [
      ['mail', 'double', 'silent'],
      ['sendMessage', 'message', 'list-drafts'],
    ],
  ],
  ['tools.mail.send()', "UnknownTool: Unknown tool 'mail.send'. Did you mean tools.mail.sendMessage?"],
  ['tools.drafts()', `UnknownTool: Unknown tool 'drafts'. Did you mean tools.mail["list-drafts"]?`],
  ['tools.mail()', "UnknownTool: Tool 'mail' is not callable."],
  ['tools.silent(1, 2)', "InvalidToolInput: Tool 'silent' expects at most one input object."],
  ['tools.double(-1)', "InvalidToolInput: Invalid input for tool 'double': Expected a positive number."],
  [
    'tools.double(1)',
    "InvalidToolOutput: Invalid output from tool 'double': Expected a positive number.",
    'double',
  ],
  [
    'search(); await tools.search(); await tools.silent(); await tools.silent()',
    'ToolCallLimitExceeded: Execution exceeded its tool-call limit of 3.',
    'search',
    'search',
    'silent',
  ],
  [
    paths('{ query: "messages" }'),
    'tools.mail.message tools.mail.sendMessage tools.mail["list-drafts"]',
    'search',
  ],
  [paths('{ query: Promise.resolve("tools.mail.message") }'), 'tools.mail.message', 'search'],
  [
    paths('{ query: "volume inbox", namespace: "tools", offset: 2 }'),
    'tools.mail.sendMessage tools.silent',
    'search',
  ],
  [
    'search({ namespace: "tools.mail", limit: 1, offset: 1 })',
    {
      items: [
        { path: 'tools.mail.message', description: '', signature: 'tools.mail.message(): Promise<unknown>' },
      ],
      remaining: 1,
      next: { offset: 2 },
    },
    'search',
  ],
  [
    'search({ query: "silent" }).items[0].signature',
    'tools.silent({\n  volume?: number,\n}): Promise<void>',
    'search',
  ],
  ['search({ limit: 0 })', expect.stringMatching(/^InvalidToolInput: Invalid input for tool 'search'/)],
  [
    'search({ query: new Promise(() => {}) })',
    expect.stringMatching(/^InvalidDataValue: TypeError: search received an un-awaited/),
  ],
])('%s', async (code, ...expected) => {
  // `expected` holds the outcome and then the call names in order, so a row without names asserts
  // that no call was recorded.
  expect(await outcomeOf(code)).toEqual(expected);
});

/**
 * Wraps a null type in `depth` arrays. At depth 9 the expected text has nine `Array<` around
 * `unknown`, so the null at the bottom is beyond what gets rendered.
 */
const list = (depth: number): JsonSchema =>
  depth === 0 ? { type: 'null' } : { type: 'array', items: list(depth - 1) };
/**
 * A node that refers to itself. The inner reference has to end as `unknown`, or rendering would
 * never finish.
 */
const $defs = { node: { properties: { next: { $ref: '#/$defs/node' } } } };

test.each<[JsonSchema, string]>([
  [{ type: ['string', 'null'] }, 'string | null'],
  [{ anyOf: [{ type: 'number' }, { type: 'string', enum: ['NaN'] }] }, 'number'],
  [{ oneOf: [{ const: 1 }, {}] }, 'unknown'],
  [{ allOf: [{ enum: ['a', 'b'] }, { type: 'string' }] }, '("a" | "b") & string'],
  [{ $ref: '#/$defs/node', $defs }, '{ next?: unknown }'],
  [{ allOf: [{ $ref: '#/$defs/node' }], $defs }, 'unknown'],
  [
    {
      properties: { 'a-b': { type: 'integer' } },
      required: ['a-b'],
      additionalProperties: { type: 'boolean' },
    },
    '{ "a-b": number; [key: string]: boolean }',
  ],
  [{ not: { type: 'null' }, title: 'Anything' }, '{}'],
  [list(9), `${'Array<'.repeat(9)}unknown${'>'.repeat(9)}`],
])('renders %j', (schema, text) => {
  // `false` leaves out field comments and gives one-line types; the next test passes `true`.
  expect(typeText(schema, false)).toBe(text);
});

test('documents the fields of a signature', () => {
  const properties = {
    query: { type: 'string', description: 'Search text', maxLength: 200 },
    ids: {
      type: 'array',
      description: '\nFirst */\n\nSecond ',
      minItems: 1,
      items: { type: 'integer', default: 0 },
    },
  };
  expect(typeText({ properties, required: ['query'] }, true).split('\n')).toEqual([
    '{',
    '  /** Search text. @maxLength 200 */',
    '  query: string,',
    '  /**',
    '   * First * /',
    '   *',
    '   * Second',
    '   * @minItems 1',
    '   * Each item: @default 0 @integer',
    '   */',
    '  ids?: Array<number>,',
    '}',
  ]);
});

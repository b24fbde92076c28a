/*
 * Holds fitsJsonText to the length that JSON.stringify really produces, then checks that hostile
 * sizes are refused by estimate alone and that values without JSON text raise.
 */
import { expect, test } from 'vitest';
import { fitsJsonText } from './json-size.ts';

test.each<[string, unknown]>([
  ['escapes and lone surrogates', ['"\\\n\u0001\ud800é😀', 'plain'.repeat(40)]],
  ['numbers', [0, -1.5e-300, NaN, 2 ** 53, null, true]],
  ['members without a value', { a: undefined, b: [undefined], c: { d: {} }, e: [] }],
  ['other objects', { date: new Date(0), map: new Map([[1, 2]]), bytes: new Uint8Array(9) }],
  ['deep nesting', Array.from({ length: 200 }).reduce<unknown>((inner) => [inner], 'x')],
])('the bound is exact to one unit: %s', (_, value) => {
  // One unit less than the true length must be refused and the length itself accepted, so an
  // estimate that errs either way shows up.
  const { length } = JSON.stringify(value);
  expect([length - 1, length].map((maximum) => fitsJsonText(value, maximum))).toEqual([false, true]);
});

test('a small value that would write gigabytes is refused without being written', () => {
  let doubled: unknown = 'x';
  // Each level holds the one before twice: 80 small arrays stand for 2^80 strings when written
  // out.
  for (let level = 0; level < 80; level += 1) doubled = [doubled, doubled];
  const holes = Array.from({ length: 0 });
  holes.length = 2 ** 32 - 1;
  for (const value of [doubled, { text: 'x'.repeat(500_000), holes }, { bytes: new Uint8Array(2 ** 26) }]) {
    expect(fitsJsonText(value, 2 ** 21)).toBe(false);
  }
});

test('a value without JSON text raises', () => {
  const cycle: Record<string, unknown> = {};
  cycle.self = cycle;
  for (const value of [cycle, 1n, undefined]) expect(() => fitsJsonText(value, 2 ** 21)).toThrow();
});

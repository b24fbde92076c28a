/*
 * Checks that values survive the way through `encode`, JSON and `decode`, and that long texts
 * survive being cut and joined. The byte helpers here use `btoa` and `atob`, so the tests do not
 * need the newer base64 methods of `Uint8Array`.
 */
import { expect, test } from 'vitest';
import { cutMessage, MessageJoiner } from './messages.ts';
import { decode, encode } from './values.ts';

const toBase64 = (bytes: Uint8Array) => btoa(String.fromCharCode(...bytes));
const toBytes = (text: string) => Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
/**
 * The real trip through JSON text matters: undefined, NaN or -0 would be lost there if `encode`
 * left them as they are.
 */
const cross = (value: unknown) => decode(JSON.parse(JSON.stringify(encode(value, toBase64))), toBytes);

test.each([
  ['plain values', { text: 'a', flag: false, list: [1, [null]], none: null }],
  ['absent differs from null', { absent: undefined, list: [undefined, null] }],
  ['bytes', [new Uint8Array([0, 255]), { part: new Uint8Array(0) }]],
  ['numbers that JSON cannot write', [Number.NaN, Infinity, -Infinity, -0]],
  ['a record that looks like a mark', { $: 'bytes', value: { $: 'absent' } }],
  ['a member that names the prototype', JSON.parse('{"__proto__": {"polluted": [true]}, "a": 1}')],
])('%s cross unchanged', (_name, value) => {
  // The strict comparison tells an undefined member from a missing one.
  expect(cross(value)).toStrictEqual(value);
  expect('polluted' in {}).toBe(false);
});

test.each([() => 1, 1n, Symbol('a'), new Date(0), new Map()])('%s is refused, not changed', (value) => {
  expect(() => encode({ value }, toBase64)).toThrow(TypeError);
});

test('a long message arrives whole, and no piece ends within a character', () => {
  // The single "x" puts each emoji's first half at an odd index, so a plain cut at 65,536 would
  // part the halves at 65,535 and 65,536.
  const text = `x${'😀'.repeat(100_000)}`;
  const pieces: string[] = [];
  cutMessage(text, (piece) => pieces.push(piece));
  expect(pieces.length).toBeGreaterThan(3);
  expect(pieces.every((piece) => piece.isWellFormed())).toBe(true);
  const joiner = new MessageJoiner();
  expect(pieces.map((piece) => joiner.add(piece)).at(-1)).toBe(text);
  // A second message shows that the joiner kept nothing of the first.
  expect(joiner.add('.next')).toBe('next');
});

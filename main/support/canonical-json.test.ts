/*
 * Pins the exact canonical text, the refusals and the limits. Stored texts and digests rest on
 * that text, so a changed expectation in the first table means that existing ones no longer match.
 */
import { expect, test } from 'vitest';
import { canonicalJson, DEFAULT_JSON_LIMITS, parseBoundedJson } from './canonical-json.ts';

// JavaScript lists integer-like names first and in numeric order, whatever the sorting did: "9"
// comes before "10", while "01" is an ordinary name. "item10" precedes "item9" because digits are
// compared singly. Of a repeated member, JSON.parse keeps the last.
test.each([
  ['{"B":0,"a":0,"A":0,"b":0,"_x":0}', '{"_x":0,"a":0,"A":0,"b":0,"B":0}'],
  ['{"10":0,"9":0,"b":0,"a":0,"01":0}', '{"9":0,"10":0,"01":0,"a":0,"b":0}'],
  ['{"item9":0,"item10":0,"é":0,"f":0,"e":0}', '{"e":0,"é":0,"f":0,"item10":0,"item9":0}'],
  ['{"__proto__":{"b":1,"a":2}}', '{"__proto__":{"a":2,"b":1}}'],
  ['[1.50,-0,1e-7,1e21,"\\u0000\\u00e9\\ud800/"]', '[1.5,0,1e-7,1e+21,"\\u0000é\\ud800/"]'],
  ['{"a":1,"a":2}', '{"a":2}'],
])('%s is written as %s', (text, canonical) => {
  expect(canonicalJson(parseBoundedJson(text)).json).toBe(canonical);
});

test('values that JSON cannot carry are refused', () => {
  // JSON.stringify alone would drop the undefined member and write Infinity as null.
  const cases: [unknown, string][] = [
    [{ a: undefined }, 'Value is not JSON-compatible.'],
    [new Date(0), 'JSON objects must have a plain or null prototype.'],
    [[Infinity], 'JSON numbers must be finite.'],
    [{ 'a\0': 1 }, 'JSON keys cannot contain NUL bytes.'],
  ];
  for (const [value, message] of cases) expect(() => canonicalJson(value)).toThrow(message);
});

test('each bound is reached and not passed', () => {
  const nested = (levels: number, inner: unknown): unknown =>
    levels === 0 ? inner : [nested(levels - 1, inner)];
  // The empty array lies at depth 32, which is allowed; the 1 inside it would lie at 33.
  expect(() => canonicalJson(nested(32, []))).not.toThrow();
  expect(() => canonicalJson(nested(32, [1]))).toThrow('JSON exceeds the maximum depth of 32.');

  // The first object's one member counts too: 1 + 9999 reaches the limit of 10,000, and one more
  // passes it.
  const members = (count: number) => [
    { a: 1 },
    Object.fromEntries(Array.from({ length: count }, (_, i) => [`k${i}`, 0])),
  ];
  expect(() => canonicalJson(members(9999))).not.toThrow();
  expect(() => canonicalJson(members(10_000))).toThrow('JSON exceeds the maximum key count of 10000.');

  // "é" takes two bytes and its quotes two more, exactly 4; the added "a" makes 5.
  const limits = { ...DEFAULT_JSON_LIMITS, maximumBytes: 4 };
  expect(canonicalJson('é', limits).json).toBe('"é"');
  expect(() => canonicalJson('éa', limits)).toThrow('JSON exceeds the maximum UTF-8 size of 4 bytes.');
  // A RangeError instead of a SyntaxError shows that the size is checked before parsing.
  expect(() => parseBoundedJson('[not parsed', limits)).toThrow(RangeError);
});

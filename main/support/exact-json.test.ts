/*
 * Checks which numbers `parseExactJson` turns into strings, and that broken JSON still fails.
 */
import { expect, test } from 'vitest';
import { parseExactJson } from './exact-json.ts';

test('only whole numbers that JavaScript cannot hold become text', () => {
  // The template halves the backslashes: the key arrives as `"b\\"`, whose last quote does end the
  // text.
  const text = `{"a":[-9007199254740993,1234567890123456,0.12345678901234567,12345678901234567e3],
    "b\\\\":"\\",12345678901234567,","c": 98765432109876543210 }`;
  expect(parseExactJson(text)).toEqual({
    a: ['-9007199254740993', 1234567890123456, Number('0.12345678901234567'), 12345678901234567e3],
    'b\\': '",12345678901234567,',
    c: '98765432109876543210',
  });
  // Quoting the digits would make the first one valid, so the parse of the unchanged text must
  // throw.
  for (const broken of ['{12345678901234567:1}', '012345678901234567', '"12345678901234567']) {
    expect(() => parseExactJson(broken)).toThrow(SyntaxError);
  }
});

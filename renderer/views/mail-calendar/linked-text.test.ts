/*
 * Checks that splitting loses no character and leaves the web addresses at the odd positions,
 * without the punctuation and brackets of the sentence around them.
 */
import { expect, test } from 'vitest';
import { splitAtAddresses } from './linked-text.tsx';

test.each([
  [
    'See https://a.example/x?a=1&b=2, or (http://b.example/c_(d)).',
    ['https://a.example/x?a=1&b=2', 'http://b.example/c_(d)'],
  ],
  ['<HTTPS://A.example/>\nhttps:// javascript:alert(1)', ['HTTPS://A.example/']],
])('the addresses in %j', (text, addresses) => {
  const pieces = splitAtAddresses(text);
  expect(pieces.join('')).toBe(text);
  expect(pieces.filter((_, index) => index % 2 === 1)).toEqual(addresses);
});

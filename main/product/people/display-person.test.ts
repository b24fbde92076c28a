/*
 * Checks initials for extra spaces, an emoji and a blank name.
 */
import { expect, test } from 'vitest';
import { initials } from './display-person.ts';

test.each([
  [' ann  maria lee', 'AM'],
  ['🦊 fox', '🦊F'],
  [' ', '?'],
])('%j is shown as %s', (name, expected) => {
  expect(initials(name)).toBe(expected);
});

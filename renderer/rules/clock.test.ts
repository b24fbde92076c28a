import { expect, test } from 'vitest';
import { readClock } from './clock.ts';

test.each([
  ['9', '09:00'],
  ['930', '09:30'],
  ['14.30', '14:30'],
  ['14 h 30', '14:30'],
  ['12:15 am', '00:15'],
  ['4:00\u202fPM', '16:00'],
  ['4 p. m.', '16:00'],
  ['13 pm', null],
  ['24:00', null],
  ['9:3', null],
  ['soon', null],
])('%j is read as %j', (typed, expected) => {
  expect(readClock(typed)).toBe(expected);
});

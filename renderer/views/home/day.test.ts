/*
 * Pins the rules of the day at its edges: the curve of the sun, the hours where a greeting changes
 * and the choice of the next meeting.
 */
import { expect, test } from 'vitest';
import { discDepth, nextMeeting, partOfDay, shareOfDay } from './day.ts';

test('the sun rises, stands highest at one o’clock and sets', () => {
  // Built from local parts, as the code reads local hours. Ten and sixteen are shares 0.2 and 0.8,
  // equally far from the top, so their depths match.
  const depth = (hour: number) => discDepth(shareOfDay(new Date(2026, 9, 14, hour)));
  expect(depth(8)).toBe(560);
  expect(depth(13)).toBe(380);
  expect(depth(18)).toBeCloseTo(560);
  expect(depth(10)).toBeCloseTo(depth(16));
});

test.each([
  [4, 'night'],
  [5, 'morning'],
  [12, 'afternoon'],
  [18, 'evening'],
])('%i o’clock is %s', (hour, expected) => {
  expect(partOfDay(new Date(2026, 9, 14, hour))).toBe(expected);
});

test('the meeting that is going on comes before the next one', () => {
  const at = (id: string, from: string, to: string) => ({
    id,
    title: id,
    url: null,
    startsAt: `2026-10-14T${from}:00.000Z`,
    endsAt: `2026-10-14T${to}:00.000Z`,
  });
  const meetings = [
    at('past', '08:00', '09:00'),
    at('running', '09:00', '10:00'),
    at('next', '10:00', '11:00'),
  ];
  // A meeting whose end equals the present moment no longer counts, so at 11:00 even the last one
  // is past.
  expect(nextMeeting(meetings, new Date('2026-10-14T09:30:00Z'))?.id).toBe('running');
  expect(nextMeeting(meetings, new Date('2026-10-14T11:00:00Z'))).toBeUndefined();
});

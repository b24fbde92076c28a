/*
 * Checks the step from wall-clock schedules to instants, first on fixed cases and then against
 * croner over a whole year, and after that due dates and delayed launches. A run list is built by
 * handing each occurrence back as the next boundary. Schedules are in local time but expected
 * instants in UTC, so 10:00 in Berlin appears as 09:00 in winter.
 */
import { Cron } from 'croner';
import { expect, test } from 'vitest';
import { automationDueDate, templateLaunchAt } from './dates.ts';
import type { TaskRecurrenceSchedule } from './recurrence.ts';
import { automationOccurrence, type AutomationTiming } from './schedule.ts';

const cron = (expression: string) => ({ kind: 'cron', expression }) as const;
const iso = (instant: number) => new Date(instant).toISOString().slice(0, 16);

/**
 * Both ends are exclusive. The loop ends only because a forward occurrence is strictly later than
 * its boundary; an equal one would repeat forever.
 */
function runs(timing: AutomationTiming, from: string, until: string): number[] {
  const found = [];
  let next = automationOccurrence(timing, Date.parse(from));
  for (; next !== null && next < Date.parse(until); next = automationOccurrence(timing, next))
    found.push(next);
  return found;
}

test.each<[string, TaskRecurrenceSchedule, string, string, string[]]>([
  [
    'two slots in a gap are one run at its end',
    cron('0,30 2 * * *'),
    '2026-03-29',
    '2026-03-31',
    ['2026-03-29T01:00', '2026-03-30T00:00', '2026-03-30T00:30'],
  ],
  [
    'a slot that the clock shows twice runs the first time',
    cron('30 2 * * *'),
    '2026-10-25',
    '2026-10-26',
    ['2026-10-25T00:30'],
  ],
  [
    'weeks count from the anchor’s',
    { kind: 'weekly', every: 2, days: [1, 3], time: '10:00' },
    '2026-01-01',
    '2026-02-03',
    ['2026-01-07T09:00', '2026-01-19T09:00', '2026-01-21T09:00', '2026-02-02T09:00'],
  ],
  [
    'the 31st is never moved',
    { kind: 'monthly', days: [31], time: '08:00' },
    '2026-02-01',
    '2026-05-30',
    ['2026-03-31T06:00'],
  ],
  [
    'a stepped date must match together with the weekday',
    cron('0 9 */2 * 1'),
    '2026-02-01',
    '2026-03-01',
    ['2026-02-09T08:00', '2026-02-23T08:00'],
  ],
  ['a day that never comes', cron('0 0 30 2 *'), '2026-01-01', '2036-01-01', []],
])('%s', (_name, schedule, from, until, expected) => {
  // The anchor is a Wednesday. With `every: 2` its week, begun on Monday 5 January, counts as week
  // zero, yet that Monday is dropped for lying before the anchor: the runs are 7, 19 and 21
  // January.
  const timing = { schedule, anchorDate: '2026-01-07', timeZone: 'Europe/Berlin' };
  const found = runs(timing, from, until);
  expect(found.map(iso)).toEqual(expected);
  // Backwards the boundary is inclusive, so asking at a run must give that same run.
  expect(found.map((run) => automationOccurrence(timing, run, true))).toEqual(found);
});

const ZONES = [
  'Europe/Berlin',
  'America/St_Johns',
  'Australia/Lord_Howe',
  'Asia/Kolkata',
  'America/Santiago',
];
const EXPRESSIONS = [
  '30 2 * * *',
  '0 0 * * 0',
  '15 1-3 * * 6,7',
  '0 9 1,15 * 1',
  '45 */6 28-31 * *',
  '0 8 * 2-10/4 1-5',
];

test.each(ZONES)(
  'a year in %s agrees with croner, but for times that a change of the clock skips or repeats',
  (timeZone) => {
    const wall = new Intl.DateTimeFormat('en', { timeZone, timeZoneName: 'longOffset', year: 'numeric' });
    const offset = (instant: number) => wall.format(instant).split('GMT')[1];
    // Berlin's jump at 01:00 UTC on 29 March lies between 00:00 (+01:00) and 02:00 (+02:00), so a
    // run at 01:00 is excused.
    const isAtChange = (instant: number) => offset(instant - 3_600_000) !== offset(instant + 3_600_000);
    for (const expression of EXPRESSIONS) {
      const ours = runs(
        { schedule: cron(expression), anchorDate: '2025-01-01', timeZone },
        '2026-01-01',
        '2027-01-01',
      );
      // Asking for five more than ours lets runs that we missed show up; the filter drops those of
      // the next year.
      const theirs = new Cron(expression, { timezone: timeZone })
        .nextRuns(ours.length + 5, new Date('2026-01-01'))
        .map(Number)
        .filter((run) => run < Date.parse('2027-01-01'));
      const differing = [...new Set(ours).symmetricDifference(new Set(theirs))];
      // Without this, two empty lists would count as agreement.
      expect(ours.length).toBeGreaterThan(40);
      expect(differing.filter((run) => !isAtChange(run)).map(iso), expression).toEqual([]);
    }
  },
);

test.each([
  [0, 'business', '2026-01-10'],
  [1, 'business', '2026-01-13'],
  [5, 'business', '2026-01-19'],
  [1, 'calendar', '2026-01-11'],
] as const)('%i %s days from a Saturday morning in Auckland', (dueAfterDays, dueDayKind, expected) => {
  const deadline = { timeZone: 'Pacific/Auckland', dueAfterDays, dueDayKind };
  // This instant is still Friday in UTC but 08:00 on Saturday in Auckland. Business days count as
  // if from Monday 12 January, so one gives Tuesday 13; zero stays on the Saturday.
  expect(automationDueDate(deadline, Date.parse('2026-01-09T19:00Z'))).toBe(expected);
});

test.each([
  [{ days: 0, time: '09:00' }, '2026-03-28T09:00:07.250Z'],
  [{ days: 0, time: '11:00' }, '2026-03-28T10:00:00.000Z'],
  [{ days: 2, time: '00:00', use_time: false }, '2026-03-30T08:00:07.250Z'],
])('a run made at 10:00 with the delay %j', (delay, expected) => {
  const configuration = { template_delay: { ...delay, time_zone: 'Europe/Berlin' } };
  // A time already past launches at once, to the millisecond. Two days on, 10:00 is kept on the
  // clock across the change to summer time, so only 47 hours pass.
  expect(templateLaunchAt(Date.parse('2026-03-28T09:00:07.250Z'), configuration)).toBe(expected);
});

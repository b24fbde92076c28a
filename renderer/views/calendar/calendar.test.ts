/*
 * Tests the calendar's plain functions without rendering anything: the layout of a day, the way
 * from an event to a form and back to a draft, the placing of recordings, and the hours chosen by
 * a drag. Most times are built as local times in October 2026. The cases about changing clocks
 * depend on the time zone in which the tests run.
 */
import { expect, test } from 'vitest';
import type { CalendarEvent } from '../../../main/contracts/mail/calendar.ts';
import type { MeetingRecord } from '../../../main/contracts/meetings/records.ts';
import { chooseAllDay, eventDraftOf, formOf, moveStart, newForm } from './event-form.ts';
import { daysOf, placeDay, hoursBetween } from './layout.ts';
import { placeRecordings } from './recordings.ts';

/**
 * Takes the day and the time: '14T09:00' is nine o'clock on 14 October. A time without an offset
 * is read as local, and toISOString then gives it in UTC.
 */
const local = (time: string) => new Date(`2026-10-${time}`).toISOString();
/**
 * The title doubles as the id, which is how the recordings below refer to 'Fair'.
 */
const event = (
  title: string,
  startsAt: string,
  endsAt: string,
  more: Partial<CalendarEvent> = {},
): CalendarEvent => ({
  id: title,
  calendarId: 'c',
  title,
  startsAt,
  endsAt,
  allDay: false,
  location: null,
  description: null,
  videoUrl: null,
  recurrence: null,
  attendees: [],
  myResponse: null,
  ...more,
});
/**
 * All-day events run between midnights in UTC, and the end is exclusive: this one covers the 15th
 * and the 16th, not the 17th.
 */
const FAIR = event('Fair', '2026-10-15T00:00:00.000Z', '2026-10-17T00:00:00.000Z', { allDay: true });

test('events that overlap share the width, and a night is cut at midnight', () => {
  const events = [
    event('long', local('14T09:00'), local('14T12:00')),
    event('first', local('14T09:00'), local('14T10:00')),
    event('second', local('14T10:00'), local('14T11:00')),
    event('alone', local('14T12:00'), local('14T12:00')),
    event('night', local('13T22:00'), local('14T01:00')),
    event('eve', local('13T23:00'), local('14T00:00')),
  ];
  // Start and end are minutes of the day, so 09:00 is 540. 'night' began the day before and is cut
  // to 0, while 'eve' ends exactly at midnight and is left out. 'second' takes over column 1, as
  // 'first' ends at 600. 'alone' starts when 'long' ends and so has the full width; having no
  // length, it is drawn as 25 minutes.
  expect(
    placeDay(events, '2026-10-14').map((at) => [at.event.title, at.start, at.end, at.column, at.columns]),
  ).toEqual([
    ['night', 0, 60, 0, 1],
    ['long', 540, 720, 0, 2],
    ['first', 540, 600, 1, 2],
    ['second', 600, 660, 1, 2],
    ['alone', 720, 745, 0, 1],
  ]);
  expect(daysOf(FAIR)).toEqual(['2026-10-15', '2026-10-16']);
});

test.each([
  FAIR,
  event('with seconds', local('14T09:00:30'), local('14T09:45:10'), { description: 'a\r\nb' }),
  // The second half past two of the night in which the tests' time zone puts its clocks back.
  event('in the repeated hour', '2026-04-04T17:00:00.000Z', '2026-04-04T18:00:00.000Z'),
])('a new title changes nothing else of "$title"', (stored) => {
  // These have to come back exactly as stored: the odd seconds, the line break as \r\n, and the
  // later of two moments that read the same on a local clock.
  const { startsAt, endsAt, allDay, description } = stored;
  expect(eventDraftOf({ ...formOf(stored), title: 'New' }, stored)).toMatchObject({
    startsAt,
    endsAt,
    allDay,
    description,
  });
});

test('the end follows the start, includes its day when all-day, and may not come first', () => {
  const form = { ...newForm({ day: '2026-10-14', hour: 9 }, 'c'), title: 'Roast' };
  // An emptied time is what the form holds while the member is still typing. The length of one
  // hour has to survive it, so 23:30 leads to 00:30 of the next day from both forms.
  const halfTyped = { ...form, ...moveStart(form, { startTime: '' }) };
  for (const before of [form, halfTyped])
    expect(moveStart(before, { startTime: '23:30' })).toMatchObject({
      endDay: '2026-10-15',
      endTime: '00:30',
    });
  // The form's end day is the 14th itself, while the draft ends at the exclusive midnight after
  // it.
  expect(eventDraftOf({ ...form, allDay: true }, null)).toMatchObject({
    startsAt: '2026-10-14T00:00:00.000Z',
    endsAt: '2026-10-15T00:00:00.000Z',
  });
  // An end equal to the start, or an all-day event without an end day, gives a fault in place of a
  // draft.
  for (const change of [{ endTime: '09:00' }, { allDay: true, endDay: '' }])
    expect(eventDraftOf({ ...form, ...change }, null)).toEqual({ kind: 'times' });
});

test('an event until midnight that becomes all-day covers one day, also after a move to that of the summer time', () => {
  // One hour from 23:00 ends at 00:00 on the 4th, which must not make the all-day event cover the
  // 4th as well.
  const late = { ...newForm({ day: '2026-10-03', hour: 23 }, 'c'), title: 'Stocktaking' };
  const whole = { ...late, ...chooseAllDay(late, true) };
  const moved = { ...whole, ...moveStart(whole, { startDay: '2026-10-04' }) };
  expect(eventDraftOf(whole, null)).toMatchObject({ endsAt: '2026-10-04T00:00:00.000Z' });
  // A day on which the clocks change isn't 24 hours long, yet the event must still cover exactly
  // one.
  expect(eventDraftOf(moved, null)).toMatchObject({ endsAt: '2026-10-05T00:00:00.000Z' });
  expect({ ...whole, ...chooseAllDay(whole, false) }).toEqual(late);
});

test('a recording stays with its event, and stands alone when it has none', () => {
  const recorded = (id: string, eventId: string | null, day = '15') =>
    ({
      id,
      eventId,
      startedAt: local(`${day}T10:00`),
      endedAt: local(`${day}T11:00`),
      attendees: [],
    }) as unknown as MeetingRecord;
  const meetings = [
    recorded('a', 'Fair'),
    recorded('b', 'Fair'),
    recorded('c', 'Deleted'),
    recorded('d', null),
    recorded('e', null, '02'),
  ];
  const week = { from: local('12T00:00'), to: local('19T00:00') };
  const { events, byEvent } = placeRecordings(meetings, [FAIR], week, new Date());
  // 'a' and 'b' are found under the fair. 'c' names an event that isn't in the list and 'd' names
  // none, so both stand alone; 'e' is from the 2nd, outside the week.
  expect(events.map(({ id }) => id)).toEqual(['meeting:c', 'meeting:d']);
  expect(byEvent.get('Fair')).toHaveLength(2);
  // Without a list of events nobody can tell whether 'Fair' or 'Deleted' exists, so only 'd',
  // which names no event, stands alone.
  expect(placeRecordings(meetings, undefined, week, new Date()).events).toHaveLength(1);
});

test.each([
  [13.1, 14.9, 13, 2],
  [14.95, 12.95, 13, 2],
  [13.1, 15.1, 13, 2],
  [13.1, 14.4, 13, 2],
  [14.95, 14.99, 14, 1],
])('from %d to %d, the member chooses %d o’clock and %d hours', (pressed, released, hour, hours) => {
  // The direction of the drag doesn't matter, and a sliver of an hour at either end is dropped:
  // 14.95 back to 12.95 gives 13 and 14, without 12. Ending at 14.4 still counts hour 14. A drag
  // within one hour gives that hour, also when it is as short as 14.95 to 14.99.
  expect(hoursBetween(pressed, released)).toEqual({ hour, hours });
});

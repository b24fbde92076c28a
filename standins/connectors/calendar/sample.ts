/*
 * Builds the sample meetings relative to the current week, so that a fresh store has something to
 * show today. Days are counted from Monday as 0, and the helpers turn such a day into instants:
 * at() for meetings in the home zone, days() for all-day events in UTC. The results are partial
 * events; Calendars fills in the fields left out, among them the "primary" calendar.
 */
import { DAY_MS, localParts, wallInstant } from '../../../main/contracts/values/wall-time.ts';
import { colleague, COLLEAGUES, CONTACTS, type Person } from '../people.ts';
import type { EventChanges, Response } from './calendar-event.ts';
import { HOME_ZONE } from './recurrence.ts';

const WEEKLY = 'RRULE:FREQ=WEEKLY';

const invited = (response: Response, ...people: Person[]) =>
  people.map((person) => ({ ...person, response }));

/** The sample members' meetings in the week of `now`. The series began two weeks earlier and go on. */
export function sampleEvents(now: number): EventChanges[] {
  // Takes the date in the home zone and reads it as midnight UTC, so that adding whole days below
  // is not disturbed by a change of the clocks.
  const today = new Date(localParts(now, HOME_ZONE).day);
  // getUTCDay() counts from Sunday as 0. The shift makes Monday 0 and Sunday 6: a Wednesday is 3,
  // and (3 + 6) % 7 gives 2.
  const todayIndex = (today.getUTCDay() + 6) % 7;
  const monday = today.getTime() - todayIndex * DAY_MS;
  // The hour may be a fraction: 9.25 becomes 555 minutes, which is 9:15. The day may be negative
  // or above 6 to reach other weeks, so at(-14, 9.25, 15) runs from 9:15 to 9:30 on the Monday two
  // weeks earlier.
  const at = (day: number, hour: number, minutes: number) => {
    const start = wallInstant(
      new Date(monday + day * DAY_MS).toISOString().slice(0, 10),
      hour * 60,
      HOME_ZONE,
    );
    return { start, end: start + minutes * 60_000 };
  };
  // Stays at midnight UTC, as all-day events require, and the end is exclusive. days(3, 2) covers
  // Thursday and Friday and ends at midnight on Saturday.
  const days = (day: number, count: number) => ({
    allDay: true,
    start: monday + day * DAY_MS,
    end: monday + (day + count) * DAY_MS,
  });
  const [mara, jonas, elif] = [colleague('mara'), colleague('jonas'), colleague('elif')];
  const [henrik, priya, tomas] = [colleague('henrik'), colleague('priya'), colleague('tomas')];
  // The organizer is left out of the guests, so nobody is both in one meeting.
  const everybodyBut = (organizer: Person) => ({
    organizer,
    guests: invited('accepted', ...COLLEAGUES.filter(({ address }) => address !== organizer.address)),
  });
  // Weekly series without BYDAY repeat on the weekday of their first start, so the day passed to
  // at() also sets the rhythm. Entries that use todayIndex fall on the current day, even at a
  // weekend. The holiday begins in 2020 and reaches later years through its yearly rule.
  return [
    {
      title: 'Stand-up',
      ...at(-14, 9.25, 15),
      ...everybodyBut(mara),
      rule: `${WEEKLY};BYDAY=MO,TU,WE,TH,FR`,
      hasVideo: true,
    },
    {
      title: 'Green buying',
      ...at(-14, 14, 60),
      organizer: priya,
      guests: invited('accepted', mara, henrik),
      rule: WEEKLY,
    },
    { title: 'Café managers', ...at(-13, 15, 90), calendar: 'cafes', organizer: tomas, rule: WEEKLY },
    {
      title: '1:1 Mara and Jonas',
      ...at(-12, 16.5, 30),
      organizer: mara,
      guests: invited('accepted', jonas),
      rule: WEEKLY,
    },
    { title: 'Plan the week', ...at(0, 10, 90), ...everybodyBut(jonas), location: 'Big table' },
    {
      title: 'Photos of the new cups',
      ...at(1, 11, 60),
      calendar: 'marketing',
      organizer: jonas,
      guests: invited('accepted', henrik, CONTACTS.hana),
    },
    {
      title: 'Huila lot tasting',
      ...at(todayIndex, 11, 60),
      ...everybodyBut(henrik),
      location: 'Roastery',
      description:
        '<p>Three roasts of <b>lot 26-118</b>, tasted blind.</p><ul><li>No perfume, please</li></ul>',
    },
    {
      title: 'Café Lindholm lease',
      ...at(todayIndex, 14, 45),
      organizer: tomas,
      guests: [
        ...invited('accepted', CONTACTS.samuel),
        ...invited('needs_action', mara, jonas, CONTACTS.ingrid),
      ],
      location: 'Lindholm Street 8, back office',
      hasVideo: true,
    },
    {
      title: 'Label copy, last round',
      ...at(3, 10.5, 90),
      calendar: 'marketing',
      organizer: jonas,
      guests: invited('tentative', mara, elif),
    },
    {
      title: 'Call with Sierra Verde',
      ...at(3, 15, 60),
      organizer: mara,
      guests: invited('accepted', priya, CONTACTS.lucia),
      hasVideo: true,
    },
    { title: 'Coffee fair, hall 4', ...days(3, 2), calendar: 'cafes', organizer: tomas },
    {
      title: 'Barista training plan',
      ...at(4, 11, 90),
      calendar: 'cafes',
      organizer: tomas,
      guests: invited('needs_action', elif, henrik),
    },
    { title: 'Open roastery', ...at(5, 10, 120), calendar: 'cafes', organizer: henrik, location: 'Roastery' },
    {
      title: 'Food safety audit',
      ...at(8, 9, 180),
      organizer: elif,
      guests: invited('needs_action', mara, jonas, henrik),
    },
    {
      title: 'New Year’s Day',
      allDay: true,
      start: Date.UTC(2020, 0, 1),
      end: Date.UTC(2020, 0, 2),
      calendar: 'holidays',
      organizer: { name: 'Public holidays', address: 'holidays@calendar.example' },
      rule: 'RRULE:FREQ=YEARLY',
    },
  ];
}

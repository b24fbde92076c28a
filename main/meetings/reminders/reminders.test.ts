/*
 * Checks which events earn a reminder, when the scheduler shows them, and how the card's view
 * names guests and provider. The scheduler tests run on a hand-set clock and a manual timer queue,
 * which move separately. A test therefore sets `world.now` first and then expires the timer by its
 * delay.
 */
import { expect, test } from 'vitest';
import type { CalendarEvent } from '../../contracts/mail/calendar.ts';
import { DEFAULT_MEETING_SETTINGS } from '../../contracts/product-api/settings/meeting-settings.ts';
import { en } from '../../shell/native-texts/en.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import { reminderView } from './card-view.ts';
import { planMeetingReminders, type MeetingReminder } from './planner.ts';
import { MeetingReminderScheduler } from './scheduler.ts';
import { at, event } from './testing/events.ts';

const MINUTE = 60_000;
/**
 * With 5 minutes, a 10:00 meeting is due from 09:55, so the 09:58 used in the table below lies
 * inside the reminder time.
 */
const SETTINGS = { ...DEFAULT_MEETING_SETTINGS, reminderMinutes: 5 } as const;

test.each<[string, Partial<CalendarEvent>, object, boolean]>([
  ['a plain meeting', {}, {}, true],
  ['reminders switched off', {}, { reminderMinutes: 0 }, false],
  ['a whole day', { allDay: true }, {}, false],
  ['a declined meeting', { myResponse: 'declined' }, {}, false],
  ['a meeting that has begun', { startsAt: new Date(at('09:58')).toISOString() }, {}, false],
  ['no link', { videoUrl: null }, {}, false],
  ['a link with a login', { videoUrl: 'https://zoom.us@evil.example/' }, {}, false],
  ['no link, and none asked for', { videoUrl: null }, { onlyWithVideoLink: false }, true],
])('a reminder for %s', (_name, fields, settings, isDue) => {
  const events = [event('a', at('10:00'), fields)];
  const plan = planMeetingReminders({
    events,
    settings: { ...SETTINGS, ...settings },
    now: at('09:58'),
    shown: [],
  });
  // `nextAt` is null in every row, because an event that is due or left out sets no later time.
  expect([plan.due.length > 0, plan.nextAt]).toEqual([isDue, null]);
});

/**
 * Builds a scheduler around one mutable `world`, which collects the reminders shown and the codes
 * recorded.
 */
function calendar(...events: CalendarEvent[]) {
  const world = {
    now: at('09:50'),
    read: async () => events,
    shown: [] as MeetingReminder[],
    codes: [] as string[],
  };
  const timers = new ManualScheduler();
  const scheduler = new MeetingReminderScheduler({
    now: () => world.now,
    scheduler: timers,
    settings: () => SETTINGS,
    // Looks up `read` at each call, so a test can replace it between two plans.
    upcomingEvents: () => world.read(),
    show: (reminder) => void world.shown.push(reminder),
    diagnostics: { record: (code) => void world.codes.push(code) },
  });
  return { world, timers, scheduler, titles: () => world.shown.map((reminder) => reminder.event.title) };
}

test('each reminder comes once at its time, the earliest first, and again when its meeting moves', async () => {
  const { world, timers, scheduler, titles } = calendar(
    event('late', at('10:02')),
    event('early', at('10:00')),
    event('early', at('10:00')),
  );
  await scheduler.replan();
  expect(titles()).toEqual([]);
  // The plan made at 09:50 waits 5 minutes, for the 09:55 reminder of the 10:00 meeting. By 09:58
  // the 10:02 meeting is due as well.
  world.now = at('09:58');
  await timers.expire(5 * MINUTE);
  await scheduler.replan();
  await scheduler.replan();
  // The doubled event shows once, the extra plans show nothing, and a single timer with the
  // longest delay remains.
  expect([titles(), timers.delays]).toEqual([['early', 'late'], [60 * MINUTE]]);

  // The new start makes a new key, and its reminder time of 09:56 has already passed at 09:58.
  world.read = async () => [event('early', at('10:01'))];
  await scheduler.replan();
  expect(titles()).toEqual(['early', 'late', 'early']);
});

test('a failed read is tried again within the hour, and a slow one gives way to a newer one', async () => {
  const { world, timers, scheduler, titles } = calendar();
  world.read = () => Promise.reject(new Error('closed'));
  await scheduler.replan();
  // A failed read counts as an empty calendar, so the timer falls back to the full hour.
  expect([world.codes, timers.delays]).toEqual([['meeting-reminder-events-failed'], [60 * MINUTE]]);

  const slow = Promise.withResolvers<CalendarEvent[]>();
  world.read = () => slow.promise;
  const stale = scheduler.replan();
  world.read = async () => [];
  await scheduler.replan();
  // At 09:50 a 09:52 meeting would be due at once, so the empty result shows that the older read
  // was dropped.
  slow.resolve([event('deleted', at('09:52'))]);
  await stale;
  expect(titles()).toEqual([]);
});

test('only the latest snooze counts, and none after the end of the meeting', async () => {
  const { world, timers, scheduler, titles } = calendar();
  const reminder = { key: 'a', event: event('a', at('10:00')) };
  scheduler.snooze(reminder);
  // The second call cancels the first timer. One expiry then shows the reminder once and leaves no
  // timer behind.
  scheduler.snooze(reminder);
  await timers.expire(5 * MINUTE);
  expect([titles(), timers.delays]).toEqual([['a'], []]);
  scheduler.snooze(reminder);
  // The meeting runs from 10:00 to 10:30, and its very end already counts as over.
  world.now = at('10:30');
  await timers.expire(5 * MINUTE);
  expect(titles()).toEqual(['a']);
});

// The rows cover a blank name that gives way to the address, a host that merely ends in a
// provider's name, more than three guests, and a plain http link without a provider.
test.each([
  [[], 'https://meet.google.com/abc', '', 'Google Meet'],
  [['Ann', ' '], 'https://notzoom.us/j/1', 'Ann and guest@example.com', null],
  [['Ann', 'Bo', 'Cy'], 'https://a.webex.com/m', 'Ann, Bo, and Cy', 'Webex'],
  [['Ann', 'Bo', 'Cy', 'Di'], 'http://zoom.us/j/1', 'Ann, Bo, and 2 more', null],
])('the card names the guests %j and the provider of %s', (names, videoUrl, guests, provider) => {
  // The host comes first as organizer and is missing from the expected guest texts.
  const attendees = ['Host', ...names].map((name) => ({
    name,
    address: 'guest@example.com',
    response: 'accepted' as const,
    organizer: name === 'Host',
    external: false,
  }));
  const view = reminderView(
    { key: 'a', event: event('a', at('10:00'), { attendees, videoUrl }) },
    { canRecord: true, joined: false, notice: '', remindToTellGuests: false },
    { locale: 'en', text: en.meetings.reminder },
  );
  expect(view).toMatchObject({ guests, provider, text: { tellGuests: '' } });
});

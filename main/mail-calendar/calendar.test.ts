import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { Calendars } from '../../standins/connectors/calendar/events.ts';
import { Connections } from '../../standins/connectors/connections.ts';
import { GOOGLE_CALENDAR } from '../../standins/connectors/hosted/google-calendar.ts';
import { OUTLOOK_CALENDAR } from '../../standins/connectors/hosted/outlook-calendar.ts';
import type { CalendarEvent } from '../contracts/mail/calendar.ts';
import { EVENT_OUTCOME_UNKNOWN } from '../contracts/mail/failures.ts';
import { recurrenceFrequency } from '../contracts/mail/recurrence.ts';
import { CalendarSync } from './service/calendars.ts';
import { GATEWAY, mailDesk } from './testing/desk.ts';

const HOUR = 3_600_000;
/** Far from the sample's meetings. */
const MONDAY = Date.UTC(2031, 5, 2);
/**
 * Hours count from Monday 00:00 UTC, so `at(9)` is Monday 09:00 and `at(24)` is Tuesday 00:00.
 */
const at = (hours: number) => new Date(MONDAY + hours * HOUR).toISOString();
const WEEK = { from: at(0), to: at(7 * 24) };
const ELIF = 'elif@northfold.example';

/** What the form holds when it is opened on the event. */
function draftOf({
  calendarId,
  title,
  startsAt,
  endsAt,
  allDay,
  location,
  description,
  ...event
}: CalendarEvent) {
  // The organizer is left out because the form's `attendees` are only the guests. Sending the
  // organizer back would read as an invitation to one more person.
  const attendees = event.attendees.filter(({ organizer }) => !organizer).map(({ address }) => address);
  return {
    calendarId,
    title,
    startsAt,
    endsAt,
    allDay,
    location,
    description,
    attendees,
    addVideoLink: false,
    recurrence: recurrenceFrequency(event.recurrence),
  };
}

// The person decides which provider the desk is connected to, so the two values of a row must stay
// together.
describe.for([
  { person: 'mara', provider: 'google' },
  { person: 'jonas', provider: 'microsoft' },
] as const)('$provider', ({ person, provider }) => {
  async function calendar() {
    const desk = await mailDesk(person);
    // Called without events, `add` puts nothing in and returns what the provider holds, which lets
    // a test compare the provider's side with an earlier state.
    const add = (...events: NonNullable<Parameters<typeof desk.control.calendar>[2]>) =>
      desk.control.calendar(provider, desk.address, events);
    // This is a real `listEvents` request, so besides filtering it can also set off a new reading
    // of the week. Some tests call it for that effect alone.
    const named = async (title: string) =>
      (await desk.ask('listEvents', WEEK)).filter((event) => event.title === title);
    return { ...desk, add, named };
  }

  test('an answer to an invitation that is gone says so, and the event goes with the next reading', async () => {
    const { ask, control, named, world, idle, address } = await calendar();
    // The event lies in Elif's calendar with the member as guest, which makes it an invitation
    // that the member can answer.
    await control.calendar(provider, ELIF, [
      { title: 'Visit', start: at(9), end: at(10), guests: [address] },
    ]);
    // The id has to be taken now, while the event still exists at the provider.
    const [visit] = await named('Visit');
    // The provider deletes it, and the copy does not learn of that.
    world.answered = async (tool) => {
      if (tool.endsWith('delete_event')) throw new Error('The answer was lost.');
    };
    // The error reaches the caller and the copy keeps the event, so its id can still be used for
    // the answer below.
    await expect(ask('deleteEvent', { eventId: visit!.id })).rejects.toThrow('lost');
    const answer = ask('respond', { eventId: visit!.id, response: 'accepted' });
    await expect(answer).rejects.toMatchObject({ code: 'not_found' });
    // The result is ignored: this reading only gets the week fetched again, `idle` waits for that,
    // and the next reading shows the event gone.
    await named('Visit');
    await idle();
    expect(await named('Visit')).toEqual([]);
  });

  test('an event whose answer is lost may be there: the member is told to look, and finds it', async () => {
    const { ask, named, world, idle } = await calendar();
    const { id: calendarId } = (await ask('calendars')).find(({ primary }) => primary)!;
    // The week is read before anything is made, so the copy already knows it as a week without
    // this event.
    await named('Cupping');
    world.answered = async (tool) => {
      // The hook throws after the provider has acted, so the event exists although `createEvent`
      // fails.
      if (tool.endsWith('create_event')) throw new Error('The answer was lost.');
    };
    const times = { startsAt: at(9), endsAt: at(10), allDay: false, recurrence: 'none' };
    const texts = { title: 'Cupping', location: null, description: null };
    const draft = { calendarId, ...times, ...texts, attendees: [ELIF], addVideoLink: false };
    // The caller gets the message about an unknown outcome instead of the raw error, because
    // trying again blindly could make the event twice.
    await expect(ask('createEvent', draft)).rejects.toThrow(EVENT_OUTCOME_UNKNOWN);
    await named('Cupping');
    await idle();
    // Exactly one: the event was neither lost nor made a second time.
    expect(await named('Cupping')).toHaveLength(1);
  });

  // Both events hold things that a trip through the form could spoil: a rule with weekdays and a
  // count, which the form reduces to a frequency, HTML in the description, and an all-day span of
  // two days, from Tuesday 00:00 to Thursday 00:00.
  test.for([
    {
      start: at(9),
      end: at(10),
      rule: 'RRULE:FREQ=WEEKLY;BYDAY=MO,WE;COUNT=4',
      description: '<p><b>Bring</b> cups</p>',
      location: 'Lab',
      guests: [ELIF],
    },
    { start: at(24), end: at(72), allDay: true },
  ])('a new title changes nothing else of %j', async (event) => {
    const { ask, add, named, inputsOf } = await calendar();
    const before = await add({ title: 'Cupping', ...event });
    // The weekly rule gives a Monday and a Wednesday in this week; the first one is taken, whose
    // times are those of the series' start.
    const [shown] = await named('Cupping');
    expect(shown).toMatchObject({ startsAt: event.start, endsAt: event.end });
    await ask('updateEvent', { eventId: shown!.id, draft: { ...draftOf(shown!), title: 'Tasting' } });
    // The whole of the provider's events is compared, so a changed rule, guest or description
    // would fail here, not only a wrong title.
    expect(await add()).toEqual(
      before.map((one) => (one.title === 'Cupping' ? { ...one, title: 'Tasting' } : one)),
    );
    // Sent again, its times would move an event back that a colleague has moved meanwhile.
    const tool = provider === 'google' ? 'google_calendar_update_event' : 'outlook_calendar_update_event';
    // The inputs are searched as text, so a time field is found at whatever depth it is nested.
    expect(JSON.stringify(await inputsOf(tool))).not.toContain('datetime');
    const [renamed] = await named('Tasting');
    await ask('updateEvent', { eventId: renamed!.id, draft: { ...draftOf(renamed!), location: 'Hall' } });
    // Only the last input counts here. The title was not changed by this second edit, so it must
    // not be sent along with the new location.
    expect(JSON.stringify((await inputsOf(tool)).at(-1))).not.toContain('Tasting');
  });

  test('an event is made, emptied, turned into a day and deleted, and the copy follows at once', async () => {
    const { ask, named, changes } = await calendar();
    const { id: calendarId } = (await ask('calendars')).find(({ primary }) => primary)!;
    // Fetches the week beforehand, so that the later steps have a known copy to change.
    await ask('listEvents', WEEK);
    const draft = {
      calendarId,
      title: 'Cupping',
      startsAt: at(9),
      endsAt: at(10),
      allDay: false,
      recurrence: 'none',
      attendees: [ELIF],
      addVideoLink: true,
      location: 'Lab',
      description: 'Cups',
    };
    const made = await ask('createEvent', draft);
    expect(made).toMatchObject({
      startsAt: at(9),
      location: 'Lab',
      description: 'Cups',
      videoUrl: expect.any(String),
    });
    // From `at(0)` to `at(24)` is one whole day. The nulls and the empty attendee list below must
    // clear the old values, not be taken for fields left unchanged.
    const day = { allDay: true, startsAt: at(0), endsAt: at(24), location: null, description: null };
    await ask('updateEvent', { eventId: made.id, draft: { ...draft, ...day, attendees: [] } });
    // After the refresh the reading shows what the provider stored, not merely what the copy was
    // told by the update.
    await ask('refresh', { scope: 'calendar' });
    const [changed] = await named('Cupping');
    expect([changed, draftOf(changed!).attendees]).toMatchObject([day, []]);
    // The desk keeps pushing into this same array, so it is emptied in place.
    changes.length = 0;
    await ask('deleteEvent', { eventId: made.id });
    // Array lengths count in `toMatchObject`, so the deletion must announce the calendar exactly
    // once.
    expect([await named('Cupping'), changes]).toMatchObject([[], [{ scope: 'calendar' }]]);
  });

  test('a crowded week is whole, beside an event that cannot be read', async () => {
    const { add, named } = await calendar();
    // The calls start half an hour apart and last an hour. The last one, at index 259, starts at
    // `at(129.5)`, Saturday 09:30, so the whole crowd lies inside the week.
    const crowd = Array.from({ length: 260 }, (_, index) => ({
      title: 'Call',
      start: at(index / 2),
      end: at(index / 2 + 1),
    }));
    // The override replaces the start with text that is no time. Such an event may be missing from
    // the list, but must not take the others with it.
    await add(...crowd, {
      title: 'Odd',
      start: at(1),
      end: at(2),
      overrides: { start: { dateTime: 'soon' } },
    });
    expect(await named('Call')).toHaveLength(260);
  });

  test('the coming events are there for reminders without any page, unless their calendar is hidden', async () => {
    const { ask, add, host, now, world, scheduler, idle } = await calendar();
    // Reminders look ahead from the desk's clock, so these times count from `now()` and not from
    // the fixed Monday.
    const soon = (hours: number) => new Date(now() + hours * HOUR).toISOString();
    const upcoming = async () =>
      (await host.upcomingEvents(soon(0), soon(24))).filter(({ title }) => title === 'Soon');
    await add({ title: 'Soon', start: soon(22), end: soon(23) });
    world.aheadMs = 300_000;
    // Runs the timers that wait five minutes, after the clock was moved by as much. No page has
    // asked for events, so this background reading has to find the meeting.
    await scheduler.expire(300_000);
    await idle();
    const [event] = await upcoming();
    // The timers stood still while the computer slept.
    await add({ title: 'Soon', start: soon(16), end: soon(17) });
    // The clock jumps eight hours while no timer runs, and `wake` has to catch up by itself. Both
    // meetings still start within the next 24 hours, hence two.
    world.aheadMs += 8 * HOUR;
    host.wake();
    await idle();
    expect(await upcoming()).toHaveLength(2);
    await ask('setCalendarVisible', { calendarId: event!.calendarId, visible: false });
    expect(await upcoming()).toEqual([]);
  });

  test('coming events that a page is the first to fetch are announced, for reminders', async () => {
    const { ask, add, changes, now, world } = await calendar();
    await add({ title: 'Soon', start: at(9), end: at(10) });
    // Puts the clock at Monday 00:00, which makes the meeting at 09:00 a coming one that no
    // background reading has fetched yet.
    world.aheadMs = MONDAY - now();
    changes.length = 0;
    await ask('listEvents', WEEK);
    expect(changes).toContainEqual(expect.objectContaining({ scope: 'calendar' }));
  });
});

test('of two accounts with more calendars than an answer holds, the first 200 are listed', async () => {
  // Here `at` is the index of the room and hides the helper for times. With 180 rooms in each of
  // two accounts there are 360 shared calendars, well above the 200 that are listed.
  const rooms = Array.from({ length: 180 }, (_, at) => ({
    key: `room${at}`,
    name: `Room ${at}`,
    color: '#3D7A2C',
  }));
  // Taken before the spy replaces the method, since the mock below calls the real one and would
  // otherwise call itself.
  const connect = Reflect.get(Connections.prototype, 'connect');
  const spies = [
    // Fetching the events of them all would only take time.
    vi.spyOn(CalendarSync.prototype, 'syncCalendarWindow').mockResolvedValue(),
    vi.spyOn(Calendars.prototype, 'shared', 'get').mockReturnValue(rooms as never),
    vi.spyOn(Connections.prototype, 'connect').mockImplementation(function (
      this: Connections,
      member,
      connector,
      account,
    ) {
      // Connecting Google also connects Outlook for the same member, which gives Mara the second
      // account. The spies must therefore be in place before `mailDesk` is called.
      if (connector === GOOGLE_CALENDAR) connect.call(this, member, OUTLOOK_CALENDAR, account);
      return connect.call(this, member, connector, account);
    }),
  ];
  // The spies sit on prototypes, so they would stay in force for later tests, even when this one
  // fails.
  onTestFinished(() => spies.forEach((spy) => spy.mockRestore()));
  const { ask } = await mailDesk('mara');
  const calendars = await ask('calendars');
  expect(calendars).toHaveLength(200);
  // The primary calendar of both accounts survives the cut, although the first account's rooms
  // alone nearly fill the list.
  expect(calendars.filter(({ primary }) => primary)).toHaveLength(2);
});

test('a series that is made, ended or deleted changes in the weeks that were already fetched', async () => {
  const { ask, idle } = await mailDesk('mara');
  const { id: calendarId } = (await ask('calendars')).find(({ primary }) => primary)!;
  // The first request may be answered from the copy; the second, after `idle`, shows what any new
  // reading brought in.
  const nextWeek = async () => {
    const range = { from: WEEK.to, to: at(14 * 24) };
    await ask('listEvents', range);
    await idle();
    return (await ask('listEvents', range)).filter(({ title }) => title === 'Cupping').length;
  };
  const draft = {
    calendarId,
    title: 'Cupping',
    startsAt: at(9),
    endsAt: at(10),
    allDay: false,
    recurrence: 'weekly',
    attendees: [],
    addVideoLink: false,
    location: null,
    description: null,
  };
  // The series starts in `WEEK`, yet the week after it is fetched before the series exists, so
  // that the copy has something to correct there.
  const counts = [await nextWeek()];
  const { id: eventId } = await ask('createEvent', draft);
  counts.push(await nextWeek());
  for (const recurrence of ['none', 'daily']) {
    await ask('updateEvent', { eventId, draft: { ...draft, recurrence } });
    counts.push(await nextWeek());
  }
  await ask('deleteEvent', { eventId });
  // In order: nothing before, 1 for weekly, 0 once it no longer repeats, 7 for daily, and 0 after
  // the deletion.
  expect([...counts, await nextWeek()]).toEqual([0, 1, 0, 7, 0]);
});

test('days that cannot be read do not pass for free ones because others beside them are known', async () => {
  const { ask, control, idle, changes } = await mailDesk('mara');
  // Both ranges begin on Saturday 00:00. The first ends at noon that day (132 = 5 × 24 + 12), the
  // second on Sunday at 16:00, so the first covers only part of the second.
  const [saturday, weekend] = [132, 160].map((to) => ({ from: at(120), to: at(to) }));
  await ask('listEvents', saturday);
  const tool = 'google_calendar_list_events';
  // The connection is closed on the next twenty uses of the tool, enough for retries to fail as
  // well.
  await control.fail({ path: GATEWAY, tool, times: 20, action: { kind: 'close', when: 'before' } });
  // Announcements from before are dropped, and `idle` is awaited because a change may be announced
  // only after `work` has its answer.
  const isAnnounced = async (work: () => Promise<unknown>) => {
    changes.length = 0;
    await work();
    await idle();
    return changes.some(({ scope }) => scope === 'calendar');
  };
  // What is known shows at once, and the page is told to ask again.
  expect(await isAnnounced(() => ask('listEvents', weekend))).toBe(true);
  // Asked again, the request fails: Saturday noon to Sunday is still unknown, and an empty list
  // would look like free time.
  await expect(ask('listEvents', weekend)).rejects.toThrow();
  await control.reset();
  expect(await isAnnounced(() => ask('refresh', { scope: 'calendar' }))).toBe(true);
  // The same empty list is right now, because the provider could be read for the whole range.
  expect(await ask('listEvents', weekend)).toEqual([]);
});

test('a week that was read while the clock was ahead is read again once the clock is right', async () => {
  const { ask, control, address, idle, world } = await mailDesk('mara');
  const isThere = async () => {
    await ask('listEvents', WEEK);
    await idle();
    return (await ask('listEvents', WEEK)).some(({ title }) => title === 'Visit');
  };
  // The first reading is dated two hours into the future. Once the clock is back, that date must
  // not make the week pass for freshly read, or the new event would stay unseen.
  world.aheadMs = 2 * HOUR;
  expect(await isThere()).toBe(false);
  world.aheadMs = 0;
  await control.calendar('google', address, [{ title: 'Visit', start: at(9), end: at(10) }]);
  expect(await isThere()).toBe(true);
});

test('a page is polled while it is shown, and no longer', async () => {
  const { ask, idle, scheduler, inputsOf } = await mailDesk('mara');
  const searches = async () => {
    await idle();
    return (await inputsOf('gmail_search_emails')).length;
  };
  await ask('setActive', { scope: 'mail', active: true });
  const atOnce = await searches();
  // Lets the two-minute timer run out, which must lead to a further search.
  await scheduler.expire(120_000);
  const afterPause = await searches();
  await ask('setActive', { scope: 'mail', active: false });
  expect([atOnce > 0, afterPause > atOnce]).toEqual([true, true]);
  // With the page inactive, no two-minute timer may be waiting any more.
  expect(scheduler.delays).not.toContain(120_000);
});

test('an answer to an invitation shows at once, and is what the provider has', async () => {
  const { ask, control, address } = await mailDesk('mara');
  await control.calendar('google', ELIF, [{ title: 'Visit', start: at(9), end: at(10), guests: [address] }]);
  const visit = async () => (await ask('listEvents', WEEK)).find(({ title }) => title === 'Visit')!;
  await ask('respond', { eventId: (await visit()).id, response: 'tentative' });
  const answered = await visit();
  await ask('refresh', { scope: 'calendar' });
  // The event as shown right after the answer must equal the one after a refresh in full, so the
  // immediate change may not differ from the provider's in any field.
  expect([answered.myResponse, await visit()]).toEqual(['tentative', answered]);
});

test('an account whose calendars cannot be listed hides no other, and has them again as soon as they can', async () => {
  const { ask, control, organizationId, address, world, backgroundErrors } = await mailDesk('jonas');
  // Counts the accounts that have at least one listed calendar, which can be fewer than the
  // connected ones.
  const accounts = async () => new Set((await ask('calendars')).map(({ accountId }) => accountId)).size;
  // Blocked before the second account is connected, so that its calendars cannot be listed even
  // once.
  world.preferences.set('google_calendar_list_calendars', 'block');
  await control.change({
    change: 'connect_connector',
    organizationId,
    email: address,
    connector: 'google-calendar',
  });
  // The new connection arrives in the background, so the test polls until both accounts are known.
  await expect.poll(async () => (await ask('calendarAccounts')).length, { timeout: 20_000 }).toBe(2);
  expect([await accounts(), backgroundErrors]).toMatchObject([1, [{ code: 'blocked' }]]);
  world.preferences.clear();
  // Lifting the block is enough: the next request lists both accounts, with no refresh in between.
  expect(await accounts()).toBe(2);
});

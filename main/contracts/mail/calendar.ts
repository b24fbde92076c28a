/*
 * Checks calendar data that crosses a boundary: accounts, calendars and events on the way to the
 * window, and the requests that change them. Records are built from field readers, and a rule that
 * spans two fields sits in a function that first reads the record and then compares. Those
 * functions are the exported ones, while the bare record readers stay private. The rules for an
 * event that is shown are looser than those for a draft that is to be saved.
 */
import { nullable } from '../values/field-kit.ts';
import { choice, flag, invalid, listOf, strictRecord } from '../values/strict-records.ts';
import { DAY_MS } from '../values/wall-time.ts';
import {
  MAIL_CALENDAR_LIMITS as LIMITS,
  line,
  lines,
  mailAddress,
  openLine,
  parseColor,
  parseHttpsLink,
  parseMailCalendarId,
  parseMailCalendarTimestamp,
} from './fields.ts';

/**
 * The last value stands for an invitation without an answer, so it can be read but not sent as a
 * response.
 */
export const RSVP = ['accepted', 'declined', 'tentative', 'needs_action'] as const;
export type CalendarResponse = (typeof RSVP)[number];

export const parseCalendarAccount = strictRecord('calendar account', {
  /** The id of its connector. */
  id: parseMailCalendarId,
  provider: choice('calendar provider', ['google', 'microsoft']),
  address: openLine('account address', LIMITS.address),
  syncedAt: nullable(parseMailCalendarTimestamp),
});
export type CalendarAccount = ReturnType<typeof parseCalendarAccount>;
export const parseCalendarAccounts = listOf('calendar accounts', LIMITS.accounts, parseCalendarAccount);

export const parseCalendarSummary = strictRecord('calendar', {
  id: parseMailCalendarId,
  accountId: parseMailCalendarId,
  name: line('calendar name', LIMITS.name),
  color: parseColor,
  primary: flag('primary'),
  /** Whether the member shows it. */
  visible: flag('visible'),
});
export type CalendarSummary = ReturnType<typeof parseCalendarSummary>;
export const parseCalendarSummaries = listOf('calendars', LIMITS.calendars, parseCalendarSummary);

export const parseCalendarVisibleRequest = strictRecord('calendar visibility', {
  calendarId: parseMailCalendarId,
  visible: flag('visible'),
});

/**
 * Not exported, because it checks the two instants one by one and not their order. Callers use
 * parseCalendarRange.
 */
const readRange = strictRecord('calendar range', {
  from: parseMailCalendarTimestamp,
  to: parseMailCalendarTimestamp,
});
export type CalendarRange = ReturnType<typeof readRange>;

export function parseCalendarRange(value: unknown): CalendarRange {
  const range = readRange(value);
  // Both ends are already canonical UTC, so the difference is in true milliseconds whatever zones
  // they were written in.
  const span = Date.parse(range.to) - Date.parse(range.from);
  // The end must come after the start, and exactly 62 days is still allowed; one millisecond more
  // is refused.
  if (span <= 0 || span > LIMITS.rangeDays * DAY_MS) throw invalid('calendar range');
  return range;
}

export const parseCalendarAttendee = strictRecord('attendee', {
  name: nullable(line('attendee name', LIMITS.name)),
  /** As the provider gives it, which need not be a good address. */
  address: line('attendee address', LIMITS.address),
  response: choice('attendee response', RSVP),
  organizer: flag('organizer'),
  /** Of another mail domain than the member. */
  external: flag('external'),
});
export type CalendarAttendee = ReturnType<typeof parseCalendarAttendee>;

/**
 * Shared by events and drafts, so that both accept the same texts. Null stands for no value, and
 * line breaks are allowed.
 */
const place = {
  location: nullable(lines('location', LIMITS.location)),
  description: nullable(lines('description', LIMITS.description)),
};

/**
 * The title may be empty here, since a provider can hold an event without one; a draft must have a
 * title that says something. A null myResponse is distinct from needs_action.
 */
const readEvent = strictRecord('event', {
  startsAt: parseMailCalendarTimestamp,
  endsAt: parseMailCalendarTimestamp,
  id: parseMailCalendarId,
  calendarId: parseMailCalendarId,
  title: openLine('event title', LIMITS.subject),
  allDay: flag('all day'),
  ...place,
  videoUrl: nullable(parseHttpsLink),
  /** The provider's rule, as text. */
  recurrence: nullable(line('recurrence', LIMITS.recurrence)),
  attendees: listOf('attendees', LIMITS.attendees, parseCalendarAttendee),
  myResponse: nullable(choice('response', RSVP)),
});
export type CalendarEvent = ReturnType<typeof readEvent>;

// Canonical instants order as texts do.
export function parseCalendarEvent(value: unknown): CalendarEvent {
  const event = readEvent(value);
  // Equal instants pass, so an event of no length can be shown. Comparing texts works because the
  // timestamp reader has brought both to the same UTC form: 09:00+02:00 and 08:00Z arrive as 07:00
  // and 08:00.
  if (event.endsAt < event.startsAt) throw invalid('event duration');
  return event;
}
/**
 * Uses the checked reader, so the order of start and end holds for events in a list too.
 */
export const parseCalendarEvents = listOf('events', LIMITS.events, parseCalendarEvent);

const readAttendees = listOf('attendees', LIMITS.attendees, mailAddress('attendee'));

const readEventDraft = strictRecord('event draft', {
  startsAt: parseMailCalendarTimestamp,
  endsAt: parseMailCalendarTimestamp,
  attendees: (value) => {
    const attendees = readAttendees(value);
    const different = new Set(attendees.map((address) => address.toLowerCase()));
    if (different.size !== attendees.length) throw invalid('attendees');
    return attendees;
  },
  calendarId: parseMailCalendarId,
  title: line('event title', LIMITS.subject),
  allDay: flag('all day'),
  recurrence: choice('event recurrence', ['none', 'daily', 'weekly', 'monthly']),
  addVideoLink: flag('video link'),
  ...place,
});
export type CalendarEventDraft = ReturnType<typeof readEventDraft>;

export function parseCalendarEventDraft(value: unknown): CalendarEventDraft {
  const draft = readEventDraft(value);
  // Stricter than for an event that is read: a draft that ends when it starts is refused.
  if (draft.endsAt <= draft.startsAt) throw invalid('event duration');
  return draft;
}

/**
 * The draft goes through its full parser, so an update cannot get around the duration check. It is
 * a whole draft, not a set of changed fields.
 */
export const parseCalendarUpdateRequest = strictRecord('event update', {
  eventId: parseMailCalendarId,
  draft: parseCalendarEventDraft,
});

/**
 * Leaves out needs_action, which is the lack of an answer and not one a member can give.
 */
export const parseCalendarRespondRequest = strictRecord('event response', {
  eventId: parseMailCalendarId,
  response: choice('response', ['accepted', 'declined', 'tentative']),
});

/*
 * Turns unknown values into checked calendar data: the range a caller asks about and the view that
 * answers it. Both parsers narrow the value to a plain record, read its fields and throw an
 * ordinary Error when a rule is broken. Times go through one helper that rewrites them in UTC, so
 * a parsed object may hold other texts than its input.
 */
import { denotesInstant } from '../primitives/index.ts';

const HOUR = 60 * 60 * 1000;
/** The longest local day, with the clock set back twice over. */
const MAX_DAY_MS = 26 * HOUR;
const MAX_MEETINGS = 100;

export interface HomeCalendarRange {
  readonly from: string;
  readonly to: string;
}
export interface HomeMeeting {
  readonly id: string;
  readonly title: string;
  readonly startsAt: string;
  readonly endsAt: string;
  readonly url: string | null;
}
export interface HomeCalendarView {
  readonly enabled: boolean;
  readonly meetings: readonly HomeMeeting[];
  /** The names of the calendars that could not be read. */
  readonly failed?: readonly string[];
}

export function parseHomeCalendarRange(value: unknown): HomeCalendarRange {
  const range = calendarRecord(value);
  // With exactly two keys, an extra field is refused here, and a misnamed one leaves from or to
  // undefined, which timestamp refuses.
  if (Object.keys(range).length !== 2) throw new Error('Invalid calendar range');
  const from = timestamp(range.from);
  const to = timestamp(range.to);
  const length = Date.parse(to) - Date.parse(from);
  // A day from 00:00+02:00 to the next 00:00+01:00 lasts 25 hours and passes; 27 hours, or an
  // empty or reversed range, does not.
  if (length <= 0 || length > MAX_DAY_MS) throw new Error('Calendar range must fit one local day');
  return { from, to };
}

export function parseHomeCalendarView(value: unknown): HomeCalendarView {
  const { enabled, meetings, failed = [] } = calendarRecord(value);
  if (typeof enabled !== 'boolean' || !Array.isArray(meetings) || meetings.length > MAX_MEETINGS) {
    throw new Error('Invalid calendar view');
  }
  if (!Array.isArray(failed) || !failed.every((name) => isTextWithin(name, 512))) {
    throw new Error('Invalid calendar names');
  }
  // Array.from visits holes as undefined, so a sparse list fails in parseMeeting, where map would
  // skip the gaps.
  const view = {
    enabled,
    meetings: Array.from(meetings, parseMeeting),
    ...(failed.length > 0 && { failed }),
  };
  if (!enabled && view.meetings.length > 0) throw new Error('Disabled calendar contains meetings');
  return view;
}

function parseMeeting(value: unknown): HomeMeeting {
  const { id, title, url, startsAt, endsAt } = calendarRecord(value);
  if (!isTextWithin(id, 512) || id === '' || !isTextWithin(title, 512) || title.trim() === '') {
    throw new Error('Invalid meeting');
  }
  if (url !== null && !(isTextWithin(url, 4096) && /^https:\/\//i.test(url))) {
    throw new Error('Invalid meeting URL');
  }
  const meeting = { id, title, startsAt: timestamp(startsAt), endsAt: timestamp(endsAt), url };
  if (Date.parse(meeting.endsAt) <= Date.parse(meeting.startsAt)) throw new Error('Invalid meeting duration');
  return meeting;
}

function calendarRecord(value: unknown): Readonly<Record<string, unknown>> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new Error('Invalid home calendar data');
  }
  return value as Readonly<Record<string, unknown>>;
}

/** The same instant in canonical UTC form, so that instants compare as texts. */
function timestamp(value: unknown): string {
  // The zone is required because a date and time without one would be read in the local zone of
  // the machine.
  if (!isTextWithin(value, 64) || !/(?:Z|[+-]\d{2}:\d{2})$/i.test(value) || !denotesInstant(value)) {
    throw new Error('Invalid calendar timestamp');
  }
  return new Date(value).toISOString();
}

function isTextWithin(value: unknown, longest: number): value is string {
  return typeof value === 'string' && value.length <= longest;
}

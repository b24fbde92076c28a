/*
 * Holds the size limits and field readers from which the mail and calendar records are built. A
 * reader takes an unknown value and either returns it, in some cases in a canonical form, or
 * throws an error that names the field. Several readers are made while the module loads, so the
 * limits and patterns must be defined above them.
 */
import { nullable } from '../values/field-kit.ts';
import { boundedText, choice, invalid, type Reader } from '../values/strict-records.ts';
import { isRealDate, utcTimestampPattern } from '../values/times.ts';

/** Lengths in UTF-16 units, and the most items of each list. */
export const MAIL_CALENDAR_LIMITS = {
  id: 1024,
  cursor: 4096,
  subject: 2000,
  snippet: 2000,
  name: 512,
  address: 320,
  html: 2_000_000,
  text: 1_000_000,
  search: 500,
  path: 4096,
  accounts: 20,
  folders: 500,
  threadsPerPage: 100,
  messagesPerThread: 100,
  recipients: 100,
  attachments: 100,
  attachmentPaths: 20,
  labels: 100,
  threadIdsPerAction: 100,
  calendars: 200,
  events: 2000,
  attendees: 500,
  location: 2000,
  description: 20_000,
  recurrence: 512,
  rangeDays: 62,
} as const;

const LIMITS = MAIL_CALENDAR_LIMITS;
/**
 * Refuses control characters, tabs and line breaks included, but matches the empty text.
 */
const ONE_LINE = /^[^\0-\x1f\x7f]*$/;
/**
 * The same, except that tab, line feed and carriage return are let through.
 */
const LINES = /^[^\0-\x08\x0b\x0c\x0e-\x1f\x7f]*$/;
/**
 * Seconds are optional, but a zone is required, since a time without one names no instant.
 */
const TIMESTAMP_PATTERN =
  /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(?::\d{2}(?:\.\d{1,9})?)?(?:[Zz]|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/;
/**
 * A bare address with no display name. The longest match is 64 + 1 + 255 = 320, the same as the
 * address limit.
 */
const ADDRESS_PATTERN = /^[^\s@<>()",;:\\[\]]{1,64}@[^\s@<>()",;:\\[\]]{1,255}$/;
/**
 * Accepts a leading slash, a drive such as C:\ or C:/, and a network path that begins with two
 * backslashes.
 */
const ABSOLUTE_PATH_PATTERN = /^(?:\/|[A-Za-z]:[\\/]|\\\\[^\\])/;

/** One line that may be empty. */
export function openLine(what: string, longest: number): Reader<string> {
  return boundedText(what, longest, 0, ONE_LINE);
}

/** One line that says something. */
export function line(what: string, longest: number): Reader<string> {
  // Blank text is refused, but surrounding spaces of other text are kept.
  const read = openLine(what, longest);
  return (value) => {
    const text = read(value);
    if (text.trim() === '') throw invalid(what);
    return text;
  };
}

export function lines(what: string, longest: number): Reader<string> {
  return boundedText(what, longest, 0, LINES);
}

export const parseMailCalendarId = line('identifier', LIMITS.id);
export const parseMailCalendarScope = choice('scope', ['mail', 'calendar']);
/**
 * Lower case only, so #AABBCC is refused.
 */
export const parseColor = boundedText('colour', 7, 7, /^#[0-9a-f]{6}$/);
export const parseCursor = nullable(boundedText('cursor', LIMITS.cursor, 1, /^[!-~]+$/));

/** Whatever zone an instant was written in, it goes on in canonical UTC. */
export function parseMailCalendarTimestamp(value: unknown): string {
  // The calendar day is checked separately because some engines roll 30 February over into March
  // instead of failing.
  if (
    typeof value === 'string' &&
    value.length <= 64 &&
    TIMESTAMP_PATTERN.test(value) &&
    isRealDate(value.slice(0, 10))
  ) {
    // Upper case turns a final z into the standard Z.
    const instant = new Date(value.toUpperCase());
    // The pattern lets an hour such as 25 through, and toISOString throws on an invalid date. For
    // valid ones it writes milliseconds, so 09:30+02:00 becomes 07:30:00.000Z and finer fractions
    // are lost.
    const canonical = Number.isNaN(instant.getTime()) ? '' : instant.toISOString();
    if (utcTimestampPattern.test(canonical)) return canonical;
  }
  throw invalid('timestamp');
}

export function isMailAddress(text: string): boolean {
  return text.length <= LIMITS.address && ADDRESS_PATTERN.test(text);
}

export function mailAddress(what: string): Reader<string> {
  const read = line(what, LIMITS.address);
  return (value) => {
    const address = read(value);
    if (!isMailAddress(address)) throw invalid(what);
    return address;
  };
}

export function parseHttpsLink(value: unknown): string {
  // A value that does not parse gives null, which the protocol test below refuses as well.
  const url = typeof value === 'string' && value.length <= LIMITS.path ? URL.parse(value) : null;
  if (url?.protocol !== 'https:' || url.username !== '' || url.password !== '') throw invalid('link');
  return url.href;
}

const readPath = line('attachment path', LIMITS.path);

export function parseAbsolutePath(value: unknown): string {
  const path = readPath(value);
  if (!ABSOLUTE_PATH_PATTERN.test(path)) throw invalid('attachment path');
  return path;
}

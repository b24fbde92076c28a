import { z } from 'zod';

export const utcTimestampPattern = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}\.\d{3}Z$/;
const DATE_PATTERN = /^\d{4}-\d{2}-\d{2}$/;

/** Canonical UTC with milliseconds: such texts order as their instants do. */
export const UtcTimestampSchema = z
  .string()
  .regex(utcTimestampPattern, {
    error: 'Expected a canonical UTC timestamp with millisecond precision.',
    abort: true,
  })
  .refine(isCanonicalInstant, 'Expected a valid canonical UTC timestamp.')
  .brand<'UtcTimestamp'>();

export const DateOnlySchema = z
  .string()
  .regex(DATE_PATTERN, { error: 'Expected a date in YYYY-MM-DD form.', abort: true })
  .refine(isRealDate, 'Expected a real calendar date.')
  .brand<'DateOnly'>();

/** As the backend sends them: ISO 8601 with "Z" or a numeric offset. */
export const OffsetDateTimeSchema = z.iso.datetime({ offset: true });

export type UtcTimestamp = z.infer<typeof UtcTimestampSchema>;

/** The runtime's own parser reads 30 February as 2 March; only a date that reads back unchanged is one. */
export function isRealDate(text: string): boolean {
  return DATE_PATTERN.test(text) && isCanonicalInstant(`${text}T00:00:00.000Z`);
}

/** An ISO 8601 date or date-time. The runtime's parser alone would also read "May 5" and 30 February. */
export function isDateOrTime(text: unknown): text is string {
  return typeof text === 'string' && isRealDate(text.slice(0, 10)) && !Number.isNaN(Date.parse(text));
}

function isCanonicalInstant(text: string): boolean {
  const instant = new Date(text);
  return !Number.isNaN(instant.getTime()) && instant.toISOString() === text;
}

// Asking the time-zone database takes a tenth of a millisecond, and every task with a delay asks.
const confirmedZones = new Set<string>();
const MAX_CONFIRMED_ZONES = 1000;

/** Throws the time-zone database's own RangeError for a zone that it does not know. */
export function requireTimeZone(name: string): string {
  if (confirmedZones.has(name)) return name;
  Intl.DateTimeFormat('en', { timeZone: name });
  if (confirmedZones.size < MAX_CONFIRMED_ZONES) confirmedZones.add(name);
  return name;
}

export function isKnownTimeZone(name: string): boolean {
  try {
    requireTimeZone(name);
    return true;
  } catch {
    return false;
  }
}

import { findIana } from 'windows-iana';
import { isKnownTimeZone, isRealDate, utcTimestampPattern } from '../contracts/values/times.ts';
import { offsetAt } from '../contracts/values/wall-time.ts';

const MAX_INSTANT_CHARACTERS = 64;
const MAX_MAIL_TIME_CHARACTERS = 100;
const WALL_TIME = /T\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?$/;
const DATE_TIME = /^(\d{4}-\d{2}-\d{2})T\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(Z|[+-]\d{2}:\d{2})?$/i;

function canonical(instant: number): string | null {
  const text = new Date(instant).toJSON() as string | null;
  return text !== null && utcTimestampPattern.test(text) ? text : null;
}

/** A time without an offset is read in the zone, which may have a Windows name; in an unknown zone as UTC. */
export function providerInstant(value: unknown, zone: unknown): string | null {
  const text = typeof value === 'string' ? value.trim().replace(/(\.\d{3})\d+/, '$1') : '';
  const [, date, offset] = (text.length <= MAX_INSTANT_CHARACTERS && DATE_TIME.exec(text)) || [];
  if (date === undefined || !isRealDate(date)) return null;
  const written = Date.parse(offset ? text.toUpperCase() : `${text}Z`);
  const name = offset || typeof zone !== 'string' ? undefined : knownZone(zone);
  if (name === undefined || Number.isNaN(written)) return canonical(written);
  return canonical(written - offsetAt(written - offsetAt(written, name), name));
}

function knownZone(name: string): string | undefined {
  return isKnownTimeZone(name) ? name : findIana(name, '001').find(isKnownTimeZone);
}

/** All-day events begin and end at midnight UTC of their dates. */
export function dateOnly(value: unknown): string | null {
  const isDate = typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value) && isRealDate(value);
  return isDate ? `${value}T00:00:00.000Z` : null;
}

/** The time of a mail: milliseconds, ISO 8601 or the form of a mail header. */
export function iso(value: unknown, fallback: string): string {
  if (typeof value !== 'string' || value.length > MAX_MAIL_TIME_CHARACTERS) return fallback;
  const instant = /^\d{10,16}$/.test(value)
    ? Number(value)
    : Date.parse(WALL_TIME.test(value) ? `${value}Z` : value);
  return canonical(instant) ?? fallback;
}

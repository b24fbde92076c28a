/*
 * Checks dates and timestamps in two steps: a pattern settles the form and the ranges of the
 * parts, then `isDayOfItsMonth` settles whether the month has that day. Accepted text is returned
 * as received.
 */
import { nullable } from './fields.ts';
import { ProductContractError } from './refusal.ts';
import { boundedString } from './text.ts';

const DATE = String.raw`\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])`;
/**
 * Seconds may be left out, but a fraction needs them: `23:59` passes and `23:59.5` does not.
 */
const TIME = String.raw`(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d(?:\.\d+)?)?`;
const ZONE = String.raw`(?:Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)`;
const DATE_PATTERN = new RegExp(`^${DATE}$`);
/**
 * Time and zone are both optional, so a bare date passes too.
 */
const TIMESTAMP_PATTERN = new RegExp(`^${DATE}(?:T${TIME}${ZONE}?)?$`, 'i');

/** The backend and this system write instants differently; each is passed on as it came. */
export function parseTimestamp(value: unknown, label: string): string {
  const text = boundedString(value, label, 64);
  if (!denotesInstant(text)) throw new ProductContractError(`${label} must be an ISO timestamp`);
  return text;
}

export function denotesInstant(text: string): boolean {
  return TIMESTAMP_PATTERN.test(text) && isDayOfItsMonth(text);
}

export const nullableTimestamp = nullable(parseTimestamp);

export function requiredDate(value: unknown, label: string): string {
  if (value === null) throw new ProductContractError(`${label} is required`);
  const text = boundedString(value, label, 10);
  if (!DATE_PATTERN.test(text) || !isDayOfItsMonth(text)) {
    throw new ProductContractError(`${label} must be an ISO date`);
  }
  return text;
}

export const nullableDate = nullable(requiredDate);

/**
 * Reads fixed positions, so the pattern must have matched first.
 */
function isDayOfItsMonth(text: string): boolean {
  const day = Number(text.slice(8, 10));
  if (day <= 28) return true;
  // Day 0 is the last day of the month before. `Date.UTC` counts months from 0, so `02` means
  // March, and day 0 of March 2026 is 28 February.
  const lastDay = new Date(Date.UTC(Number(text.slice(0, 4)), Number(text.slice(5, 7)), 0));
  return day <= lastDay.getUTCDate();
}

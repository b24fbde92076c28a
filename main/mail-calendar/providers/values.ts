// Lenient readers for what providers send: a field that is missing or odd never fails an answer.
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import {
  fieldsOf,
  isPlainRecord,
  isWholeNumberWithin,
  itemsOf,
  type PlainRecord,
} from '../../contracts/values/records.ts';

export function unexpectedAnswer(source: 'mailbox' | 'calendar'): MailCalendarError {
  return new MailCalendarError('invalid_response', `The ${source} sent an unexpected answer.`);
}

/** The list that an answer must hold. */
export function requireList(
  value: unknown,
  source: 'mailbox' | 'calendar',
  maxItems = Infinity,
): readonly unknown[] {
  if (!Array.isArray(value) || value.length > maxItems) throw unexpectedAnswer(source);
  return value;
}

/** What lies at the path of members, or undefined. */
export function at(value: unknown, ...path: readonly string[]): unknown {
  return path.reduce((found, name) => fieldsOf(found)[name], value);
}

export function recordsOf(value: unknown): PlainRecord[] {
  return itemsOf(value).filter(isPlainRecord);
}

/** Null unless it is a text that is not empty. */
export function textOf(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

export function countOf(value: unknown): number | null {
  return isWholeNumberWithin(value, 0, Number.MAX_SAFE_INTEGER) ? value : null;
}

export function providerId(value: unknown): string | null {
  // oxlint-disable-next-line no-control-regex
  const isUsable =
    typeof value === 'string' &&
    value.length <= LIMITS.id &&
    value.trim() !== '' &&
    !/[\0-\x1f\x7f]/.test(value);
  return isUsable ? value : null;
}

export function hexColor(value: unknown): string | null {
  return typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value) ? value.toLowerCase() : null;
}

/** Null for a record that the window would refuse. Stored, it would spoil every list that holds it. */
export function validated<Value>(parse: (value: unknown) => Value, record: Value): Value | null {
  try {
    return parse(record);
  } catch {
    return null;
  }
}

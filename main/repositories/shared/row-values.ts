import { fieldKit, named, nullable } from '../../contracts/values/field-kit.ts';
import { isJsonValue, type JsonValue } from '../../contracts/values/json.ts';
import { isPlainRecord, isWholeNumberWithin, type PlainRecord } from '../../contracts/values/records.ts';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';

export type JsonObject = Readonly<Record<string, JsonValue>>;

/** A reply that breaks its form is the backend's fault: nothing of it is used, and trying again may help. */
export function invalidRow(message: string, cause?: unknown): never {
  throw new CloudSupabaseError('unavailable', message, cause === undefined ? {} : { cause });
}

export function requiredValue<Value>(value: Value | null | undefined, message: string): Value {
  return value ?? invalidRow(message);
}

const kit = fieldKit(
  (column) => new CloudSupabaseError('unavailable', `Cloud row contains an invalid ${column}.`),
);

export const { boolean: asBoolean, number: asNumber, oneOf, string: asText } = kit;
export const asTextOrNull = nullable(asText);
export const asNumberOrNull = nullable(asNumber);

export function asRevision(value: unknown, column: string): number {
  return kit.integer(value, column, 1);
}

export function asTextList(value: unknown, column: string): readonly string[] {
  return kit.list(value, asText, Infinity, column);
}

export function emptyForNull(value: unknown, column: string): string {
  return asTextOrNull(value, column) ?? '';
}

const INSTANT = /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}:\d{2}(?:\.\d+)?(?:Z|[+-]\d{2}(?::?\d{2})?)$/;
/** Up to the 28th every day exists, so such a text needs no calendar. */
const PLAIN_UTC =
  /^\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|1\d|2[0-8])T(?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d(?:\.\d+)?(?:Z|\+00:00)$/;

/** The same instant in the runtime's one form, in which texts order as their instants do. */
export function asTimestamp(value: unknown): string {
  if (typeof value !== 'string') return invalidTimestamp();
  // A row holds half a dozen times. Taking each through a date would cost more than all its other columns.
  if (PLAIN_UTC.test(value)) {
    const digits = value.slice(0, Math.min(23, value.length - (value.endsWith('Z') ? 1 : 6)));
    return `${digits}${'.000'.slice(digits.length - 19)}Z`;
  }
  const milliseconds = INSTANT.test(value) ? Date.parse(value) : NaN;
  return Number.isNaN(milliseconds) ? invalidTimestamp() : new Date(milliseconds).toISOString();
}

function invalidTimestamp(): never {
  return invalidRow('Cloud row contains an invalid timestamp.');
}

export const asOptionalTimestamp = nullable(asTimestamp);

export function asJsonValue(value: unknown, label: string): JsonValue {
  return isJsonValue(value) ? value : invalidRow(`${label} is not valid JSON.`);
}

export function asJsonObject(value: unknown, label: string): JsonObject {
  const json = asJsonValue(value, label);
  return isPlainRecord(json) ? (json as JsonObject) : invalidRow(`${label} must be a JSON object.`);
}

export const asOptionalJsonObject = nullable(asJsonObject);
export const asHash = named('content hash', kit.digest);
export const asOptionalHash = nullable(asHash);

export function asReviewScore(value: unknown): number | null {
  if (value === null || isWholeNumberWithin(value, 1, 5)) return value;
  return invalidRow('Task row contains an invalid review score.');
}

export function isPositiveInteger(value: unknown): value is number {
  return isWholeNumberWithin(value, 1, Number.MAX_SAFE_INTEGER);
}

export function optionalPositiveInteger(value: unknown): number | null {
  return isPositiveInteger(value) ? value : null;
}

export function requiredPositiveInteger(value: unknown, message: string): number {
  return isPositiveInteger(value) ? value : invalidRow(message);
}

export function optionalBoolean(value: unknown): boolean | null {
  return typeof value === 'boolean' ? value : null;
}

/** Amounts travel as text, so that no sum is rounded on the way. */
export function optionalDecimal(value: unknown): string | null {
  if (typeof value === 'number') return plainDecimal(value);
  return typeof value === 'string' ? value : null;
}

/** The shortest text that reads back as the same number. Small prices would otherwise come out as "5e-7". */
function plainDecimal(value: number): string {
  const [digits = '', exponent] = String(value).split('e');
  if (exponent === undefined) return digits;
  const [whole = '', fraction = ''] = digits.replace('-', '').split('.');
  const shift = Number(exponent);
  const plain =
    shift < 0
      ? `0.${'0'.repeat(-shift - whole.length)}${whole}${fraction}`
      : `${whole}${fraction.padEnd(shift, '0')}`;
  return value < 0 ? `-${plain}` : plain;
}

/** Spread into a record, which names a project only when its row does. */
export function projectOf(row: PlainRecord): { readonly projectId?: string } {
  const projectId = row['project_id'] ?? null;
  if (projectId === null) return {};
  if (isUuidShaped(projectId)) return { projectId };
  return invalidRow('Row contains a malformed project identity.');
}

import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { isPlainRecord, isWholeNumberWithin, type PlainRecord } from '../../contracts/values/records.ts';
import { isDateOrTime } from '../../contracts/values/times.ts';

// Read one field of a stored cloud row each. A row of another form is refused, never half read.

export function jsonRecord(value: unknown, label: string): PlainRecord {
  return isPlainRecord(value) ? value : malformed(`${label} data`);
}

export function requiredString(row: PlainRecord, key: string, label: string): string {
  return nullableString(row, key, label) || malformed(`${label} data`);
}

export function nullableString(row: PlainRecord, key: string, label: string): string | null {
  const value = row[key] ?? null;
  return value === null || typeof value === 'string' ? value : malformed(`${label} data`);
}

export function requiredNumber(row: PlainRecord, key: string, label: string): number {
  const value = row[key];
  return isWholeNumberWithin(value, 0, Infinity) ? value : malformed(`${label} data`);
}

/** As text, in the form in which the backend wrote it. */
export function requiredTimestamp(row: PlainRecord, key: string, label: string): string {
  return nullableTimestamp(row, key, label) ?? malformed(`${label} data`);
}

export function nullableTimestamp(row: PlainRecord, key: string, label: string): string | null {
  const value = nullableString(row, key, label);
  return value === null || isDateOrTime(value) ? value : malformed(label);
}

export function booleanValue(value: unknown, label: string): boolean {
  if (typeof value !== 'boolean') throw new TypeError(`${label} must be boolean`);
  return value;
}

export function enumValue<Value extends string>(
  value: unknown,
  values: readonly Value[],
  label: string,
): Value {
  const known = values.find((candidate) => candidate === value);
  if (known === undefined) throw new TypeError(`${label} is invalid`);
  return known;
}

export function malformed(what: string): never {
  throw new ProductBoundaryError('unavailable', `${what} is malformed.`);
}

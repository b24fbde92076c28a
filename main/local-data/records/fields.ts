import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { fieldKit, nullish } from '../../contracts/values/field-kit.ts';
import type { Field } from '../../contracts/values/record-reader.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { isDateOrTime } from '../../contracts/values/times.ts';

// Read one field of a stored cloud row each. A row of another form is refused, never half read.

const kit = fieldKit((label) => malformedError(`${label} data`));

export const jsonRecord = kit.object;
export const storedText = kit.form('not empty', (text) => text !== '');
export const storedTextOrNull = nullish(kit.string);
export const storedNumber: Field<number> = kit.integer;

/** As text, in the form in which the backend wrote it. */
export function storedTimeOrNull(value: unknown, label: string): string | null {
  const text = storedTextOrNull(value, label);
  return text === null || isDateOrTime(text) ? text : malformed(label);
}

const ofRow =
  <Value>(read: Field<Value>) =>
  (row: PlainRecord, key: string, label: string): Value =>
    read(row[key], label);

export const requiredString = ofRow(storedText);
export const nullableString = ofRow(storedTextOrNull);
export const requiredNumber = ofRow(storedNumber);
export const nullableTimestamp = ofRow(storedTimeOrNull);
export const requiredTimestamp = ofRow(
  (value, label) => storedTimeOrNull(value, label) ?? malformed(`${label} data`),
);

// These two are plain failures, not product errors.
export const booleanValue = fieldKit((label) => new TypeError(`${label} must be boolean`)).boolean;
export const enumValue = fieldKit((label) => new TypeError(`${label} is invalid`)).choice;

export function malformed(what: string): never {
  throw malformedError(what);
}

function malformedError(what: string): ProductBoundaryError {
  return new ProductBoundaryError('unavailable', `${what} is malformed.`);
}

// Records are checked with zod. Where a boundary fixes the texts and the order of its refusals, this kit is the way:
// the boundary says how it refuses, takes its fields from here, and builds its records with record-reader.ts.
import { isUuid } from './identifiers.ts';
import type { Field, Reader } from './record-reader.ts';
import { isPlainRecord, isWholeNumberWithin, type PlainRecord } from './records.ts';
import { SHA256_HEX_PATTERN } from './text-forms.ts';

/** Makes the error for the value with this label. `expected` completes "must be", for boundaries that say that much. */
export type Refuse = (label: string, expected: string) => Error;

/** The basic fields of one boundary. Each returns its value or throws what `refuse` makes. */
export function fieldKit(refuse: Refuse) {
  const fail = (label: string, expected: string): never => {
    throw refuse(label, expected);
  };
  const string: Field<string> = (value, label) =>
    typeof value === 'string' ? value : fail(label, 'a string');
  const form =
    (expected: string, accepts: (text: string) => boolean): Field<string> =>
    (value, label) =>
      accepts(string(value, label)) ? (value as string) : fail(label, expected);
  const choice = <const Value>(value: unknown, choices: readonly Value[], label: string): Value =>
    choices.includes(value as Value) ? (value as Value) : fail(label, 'one of its choices');
  return {
    string,
    /** A string that passes a test. */
    form,
    uuid: form('a UUID', isUuid),
    digest: form('a SHA-256 digest', (text) => SHA256_HEX_PATTERN.test(text)),
    /** A string of `least` to `most` UTF-16 units. */
    text: (value: unknown, label: string, most: number, least = 1): string =>
      typeof value === 'string' && value.length >= least && value.length <= most
        ? value
        : fail(label, 'a bounded string'),
    boolean: (value: unknown, label: string): boolean =>
      typeof value === 'boolean' ? value : fail(label, 'a boolean'),
    number: (value: unknown, label: string): number =>
      typeof value === 'number' ? value : fail(label, 'a number'),
    integer: (value: unknown, label: string, least = 0, most: number = Number.MAX_SAFE_INTEGER): number =>
      isWholeNumberWithin(value, least, most) ? value : fail(label, 'a bounded safe integer'),
    object: (value: unknown, label: string): PlainRecord =>
      isPlainRecord(value) ? value : fail(label, 'a JSON object'),
    /** The items get the label of the list. */
    list: <Item>(value: unknown, read: Field<Item>, most: number, label: string, least = 0): Item[] =>
      Array.isArray(value) && value.length >= least && value.length <= most
        ? Array.from(value, (item) => read(item, label))
        : fail(label, 'a bounded list'),
    choice,
    oneOf:
      <const Value>(choices: readonly Value[]): Field<Value> =>
      (value, label) =>
        choice(value, choices, label),
  };
}

/** Gives a field the label that its refusals name, in place of its key. */
export function named<Value>(label: string, read: Field<Value>): Reader<Value> {
  return (value) => read(value, label);
}

/** Null, or what `read` accepts; it needs a label exactly when `read` does. */
export function nullable<Value>(read: Reader<Value>): Reader<Value | null>;
export function nullable<Value>(read: Field<Value>): Field<Value | null>;
export function nullable<Value>(read: Field<Value>): Field<Value | null> {
  return (value, label) => (value === null ? null : read(value, label));
}

/** The same, and a missing value reads as null. */
export function nullish<Value>(read: Field<Value>): Field<Value | null> {
  return (value, label) => (value === null || value === undefined ? null : read(value, label));
}

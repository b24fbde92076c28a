export type PlainRecord = Readonly<Record<string, unknown>>;

/** True for an object literal or a record without prototype; lists, dates, maps and class instances are none. */
export function isPlainRecord(value: unknown): value is PlainRecord {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype || Object.getPrototypeOf(prototype) === null;
}

/** True when the record holds every required key and no key outside the two lists. */
export function hasExactKeys(
  record: PlainRecord,
  required: readonly string[],
  optional: readonly string[] = [],
): boolean {
  const keys = Object.keys(record);
  return (
    required.every((key) => Object.hasOwn(record, key)) &&
    keys.every((key) => required.includes(key) || optional.includes(key))
  );
}

export function isWholeNumberWithin(value: unknown, least: number, most: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;
}

/** For reading foreign JSON leniently: whatever is no record has no fields. */
export function fieldsOf(value: unknown): PlainRecord {
  return isPlainRecord(value) ? value : {};
}

/** Likewise, whatever is no list has no items. */
export function itemsOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The items of a list, each read as a record. */
export function recordsOf(value: unknown): PlainRecord[] {
  return itemsOf(value).map(fieldsOf);
}

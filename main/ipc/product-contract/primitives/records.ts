/*
 * Binds the general record readers to `product`, so that the product contract's parsers share one
 * way of reading records. `record` and `variants` build parsers from field tables, while
 * `asRecord`, `exactKeys` and `exactRecord` work directly on a value. The schema version is
 * checked on its own.
 */
import type { PlainRecord } from '../../../contracts/values/records.ts';
import {
  plainRecord,
  recordReader,
  requireKeys,
  type Field,
  type Reader,
  type Fields,
  type RecordOf,
} from '../../records/contract.ts';
import { ProductContractError, parseEnum, product } from './refusal.ts';

export const DESKTOP_PRODUCT_SCHEMA_VERSION = 1;

/** The parser of a product record; see `recordReader`. */
export function record<const F extends Fields>(fields: F): Reader<RecordOf<F>> {
  return recordReader(product, fields);
}

export function asRecord(value: unknown): PlainRecord {
  return plainRecord(value, product);
}

/**
 * The same names are passed as a set and as a list, so the two cannot drift apart.
 */
export function exactKeys(value: PlainRecord, keys: readonly string[]): void {
  requireKeys(value, new Set(keys), keys, product);
}

export function exactRecord(value: unknown, keys: readonly string[]): PlainRecord {
  const found = asRecord(value);
  exactKeys(found, keys);
  return found;
}

type Variants = Readonly<Record<string, Fields>>;
/**
 * Turns the table into a union: `{ a: { x }, b: { y } }` gives a record with kind 'a' and `x`, or
 * one with kind 'b' and `y`.
 */
type VariantOf<V extends Variants> = {
  [Kind in keyof V & string]: RecordOf<{ readonly kind: Field<Kind> } & V[Kind]>;
}[keyof V & string];

/** The parser of a record whose `kind` decides which other fields it has. */
export function variants<const V extends Variants>(label: string, kinds: V): Reader<VariantOf<V>> {
  // The readers are built once, when the parser is made. Each one's `kind` field ignores its input
  // and returns the constant, because the kind has been matched by then. A `Map` also finds
  // declared kinds only, not inherited names such as `toString`.
  const readers = new Map(
    Object.entries(kinds).map(([kind, fields]) => [kind, record({ kind: () => kind, ...fields })]),
  );
  const names = [...readers.keys()];
  return (value) => {
    // The kind is read first, and only then does the chosen reader check the whole value,
    // including its other fields.
    const read = readers.get(parseEnum(asRecord(value).kind, names, label));
    return read?.(value) as VariantOf<V>;
  };
}

export const parseEmptyPayload = record({});

/**
 * The comparison is strict, so the text '1' is refused like any other version.
 */
export function parseSchemaVersion(value: unknown): typeof DESKTOP_PRODUCT_SCHEMA_VERSION {
  if (value !== DESKTOP_PRODUCT_SCHEMA_VERSION) {
    throw new ProductContractError('Unsupported product schema version');
  }
  return value;
}

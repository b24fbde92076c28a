/*
 * Ties the general record readers to the `product` contract, so that they refuse with
 * `ProductContractError` and share its rule on which fields may be lacking. `record` and
 * `variants` build parsers from field descriptions, while `exactRecord` checks the keys alone and
 * leaves the values to its caller.
 */
import type { PlainRecord } from '../../values/records.ts';
import {
  plainRecord,
  recordReader,
  requireKeys,
  type Reader,
  type Fields,
  type RecordOf,
} from '../../values/record-reader.ts';
import { variantReader, type Kinds, type VariantOf } from '../../values/variant-reader.ts';
import { ProductContractError, product } from './refusal.ts';

export const DESKTOP_PRODUCT_SCHEMA_VERSION = 1;

/** The parser of a product record; see `recordReader`. */
export function record<const F extends Fields>(fields: F): Reader<RecordOf<F>> {
  return recordReader(product, fields);
}

export function asRecord(value: unknown): PlainRecord {
  return plainRecord(value, product);
}

/**
 * An unexpected key is reported before a missing one.
 */
export function exactKeys(value: PlainRecord, keys: readonly string[]): void {
  requireKeys(value, new Set(keys), keys, product);
}

export function exactRecord(value: unknown, keys: readonly string[]): PlainRecord {
  const found = asRecord(value);
  exactKeys(found, keys);
  return found;
}

/** The parser of a record whose `kind` decides which other fields it has. */
export function variants<const K extends Kinds>(label: string, kinds: K): Reader<VariantOf<K>> {
  return variantReader(kinds, record, (value) => {
    // Called only for its throw: a value that is no plain record is refused as such, and the
    // labelled error is left for records.
    asRecord(value);
    return new ProductContractError(`${label} is invalid`);
  });
}

export const parseEmptyPayload = record({});

/**
 * The comparison is strict, so the text `'1'` is refused.
 */
export function parseSchemaVersion(value: unknown): typeof DESKTOP_PRODUCT_SCHEMA_VERSION {
  if (value !== DESKTOP_PRODUCT_SCHEMA_VERSION) {
    throw new ProductContractError('Unsupported product schema version');
  }
  return value;
}

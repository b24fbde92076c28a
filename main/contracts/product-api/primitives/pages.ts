/*
 * Parses both sides of paging by cursor: the request with its limit, and the page that answers it.
 * The two cursors follow different rules: a requested one is held to an alphabet and 1024 units, a
 * returned one to 512 units and to not being a link.
 */
import type { Field } from '../../values/record-reader.ts';
import { MAX_PRODUCT_AGGREGATE_JSON_CHARS, assertJsonBound } from './json-values.ts';
import { parseArray } from './lists.ts';
import { whole } from './numbers.ts';
import { exactRecord, record } from './records.ts';
import { ProductContractError } from './refusal.ts';
import { boundedString, nullableOpaqueString } from './text.ts';

/** The most items that one list request may ask for. */
export const MAX_PRODUCT_PAGE_LIMIT = 100;

const PAGINATION_CURSOR_PATTERN = /^[A-Za-z0-9_-]+$/;

export interface CursorPageRequest {
  readonly cursor: string | null;
  readonly limit: number;
}
export interface Page<Item> {
  readonly items: readonly Item[];
  readonly nextCursor: string | null;
}

/**
 * A caller's `pattern` replaces the alphabet but not the length limit.
 */
export function parsePaginationCursor(value: unknown, pattern = PAGINATION_CURSOR_PATTERN): string | null {
  if (value === null) return null;
  const cursor = boundedString(value, 'cursor', 1024);
  if (!pattern.test(cursor)) throw new ProductContractError('cursor must be an opaque pagination token');
  return cursor;
}

/** The request for a page of at most `maximumLimit` items. */
export function pageRequest(maximumLimit: number): (value: unknown) => CursorPageRequest {
  // The arrow passes on the value alone; given directly, `parsePaginationCursor` would take the
  // field's label as its `pattern`.
  return record({ cursor: (value) => parsePaginationCursor(value), limit: whole(1, maximumLimit) });
}

export function parsePage<Item>(
  value: unknown,
  parseItem: Field<Item>,
  maximumItems: number,
  label: string,
): Page<Item> {
  // Measures the whole page before an item is parsed.
  assertJsonBound(value, MAX_PRODUCT_AGGREGATE_JSON_CHARS, 'Product value');
  const page = exactRecord(value, ['items', 'nextCursor']);
  return {
    items: parseArray(page.items, parseItem, maximumItems, `${label} items`),
    nextCursor: nullableOpaqueString(page.nextCursor, 'nextCursor', 512),
  };
}

import { hash } from 'node:crypto';
import { z } from 'zod';
import type { ApiKeyOrder, EntityKey, ODataFormat } from '../../../contracts/connectors/definition-shape.ts';
import { parseJson } from '../../../contracts/values/json.ts';
import { fieldsOf } from '../../../contracts/values/records.ts';
import { ApiConnectorError } from '../errors.ts';
import type { ItemPage, PagedRead } from './paging.ts';
import { decodeToken, encodeToken, MAXIMUM_TOKEN_CHARACTERS } from './tokens.ts';

const KEY_TOKEN_PREFIX = 'k.';
const MAXIMUM_SEEN_ROWS = 64;
const MAXIMUM_PAGE_GROWTH = 8;
const GUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
const INTEGER = /^-?\d{1,20}$/;

type KeyValue = number | string;

/** The last key delivered, and the digests of the rows delivered with it. */
interface Cursor {
  readonly value: KeyValue;
  readonly seen: Set<string>;
}

const KeyTokenSchema = z.object({
  v: z.unknown(),
  s: z
    .array(z.string().regex(/^[\w-]{16}$/))
    .min(1)
    .max(MAXIMUM_SEEN_ROWS),
});

/** The value goes into a filter, so nothing but the key type's own form passes. */
function isKeyValue(value: unknown, { type }: EntityKey): value is KeyValue {
  if (type === 'Edm.String') return typeof value === 'string';
  if (typeof value === 'string') return (type === 'Edm.Guid' ? GUID : INTEGER).test(value);
  return type !== 'Edm.Guid' && Number.isSafeInteger(value);
}

function keyLiteral(value: KeyValue, { type }: EntityKey, literals: ODataFormat): string {
  const text = String(value);
  if (type === 'Edm.String') return `'${text.replaceAll("'", "''")}'`;
  if (literals === 'value') return text;
  return type === 'Edm.Guid' ? `guid'${text}'` : type === 'Edm.Int64' ? `${text}L` : text;
}

/** A service may compare text without regard to case, accents or trailing spaces. */
function foldKey(value: KeyValue): string {
  return String(value).normalize('NFD').replaceAll(/\p{M}/gu, '').toLowerCase().trimEnd();
}

function rowDigest(row: unknown): string {
  return hash('sha256', JSON.stringify(row), 'base64url').slice(0, 16);
}

function encodeKeyToken({ value, seen }: Cursor): string | undefined {
  if (seen.size > MAXIMUM_SEEN_ROWS) return undefined;
  const token = KEY_TOKEN_PREFIX + encodeToken(JSON.stringify({ v: value, s: [...seen] }));
  return token.length <= MAXIMUM_TOKEN_CHARACTERS ? token : undefined;
}

function decodeKeyToken(token: string, key: EntityKey): Cursor {
  const text = token.startsWith(KEY_TOKEN_PREFIX) ? decodeToken(token.slice(KEY_TOKEN_PREFIX.length)) : null;
  const { data } = KeyTokenSchema.safeParse(parseJson(text ?? ''));
  if (!data || !isKeyValue(data.v, key)) throw new ApiConnectorError('invalid_arguments');
  return { value: data.v, seen: new Set(data.s) };
}

/**
 * Reads a data set sorted by its key, each page from the last key delivered. A token thus always leads to the same
 * rows. The condition is "ge", since keys that the service takes for equal must come back; digests tell them apart.
 */
export async function readInKeyOrder(read: PagedRead, order: ApiKeyOrder, key: EntityKey): Promise<ItemPage> {
  let cursor = read.token === undefined ? null : decodeKeyToken(read.token, key);
  const query = read.url.searchParams;
  const filter = query.get('$filter');
  const select = query.get('$select');
  if (select && !select.split(',').some((name) => name.trim() === key.field)) {
    query.set('$select', `${select},${key.field}`);
  }
  query.set('$orderby', key.field);

  const items: unknown[] = [];
  const finish = (hasMore: boolean): ItemPage => {
    const nextPageToken = hasMore && cursor ? encodeKeyToken(cursor) : undefined;
    return { items, hasMore, ...(nextPageToken !== undefined && { nextPageToken }) };
  };

  let size = order.pageSize;
  for (let pages = 0; ; pages += 1) {
    if (pages > 0 && (pages >= read.pagination.maxPages || read.isStopped())) return finish(true);
    const url = new URL(read.url);
    url.searchParams.set('$top', String(size));
    if (cursor) {
      const condition = `${key.field} ge ${keyLiteral(cursor.value, key, order.literals)}`;
      url.searchParams.set('$filter', filter ? `(${filter}) and ${condition}` : condition);
    }
    const page = await (pages === 0 ? read.first(url) : read.follow(url));
    if (page === null) return finish(true);
    // A service with a row limit of its own sends short pages too, but with a next link.
    const isLast = page.rows.length < size && page.nextLink === undefined;
    const before = items.length;
    for (const [index, row] of page.rows.entries()) {
      const value = fieldsOf(row)[key.field];
      if (!isKeyValue(value, key)) throw new ApiConnectorError('unexpected_response');
      const digest = rowDigest(row);
      if (cursor === null || foldKey(cursor.value) !== foldKey(value)) cursor = { value, seen: new Set() };
      if (cursor.seen.has(digest)) continue;
      cursor.seen.add(digest);
      items.push(row);
      if (items.length >= read.limit) return finish(!isLast || index < page.rows.length - 1);
    }
    if (isLast) return finish(false);
    if (items.length > before) size = order.pageSize;
    else if (size < order.pageSize * MAXIMUM_PAGE_GROWTH) size *= 2;
    else return { items, hasMore: true };
  }
}

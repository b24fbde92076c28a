import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport, SelectFilter, SelectRequest } from '../../cloud/transport.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { isWholeNumberWithin, type PlainRecord } from '../../contracts/values/records.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import { asRows } from './replies.ts';
import { asText, invalidRow } from './row-values.ts';

export const MAX_PAGE_SIZE = 200;

export interface PageRequest {
  readonly limit: number;
  /** The cursor of the page before, as it was given out, or nothing for the first page. */
  readonly after?: unknown;
}

export interface Page<Item> {
  readonly items: readonly Item[];
  readonly nextCursor: string | null;
}

/** The last row of a page: its identity and the value it was ordered by, exactly as the backend sent it. */
const CursorPayloadSchema = z.strictObject({ id: UuidSchema, value: z.string().min(1).max(128) });
export type CursorPayload = z.infer<typeof CursorPayloadSchema>;

export function assertPageLimit(limit: number): number {
  if (isWholeNumberWithin(limit, 1, MAX_PAGE_SIZE)) return limit;
  throw new CloudSupabaseError('invalid_argument', 'Page limit must be an integer from 1 to 200.');
}

export function encodeCursor(payload: CursorPayload): string {
  const { id, value } = CursorPayloadSchema.parse(payload);
  return toBase64Url({ id, value });
}

export function decodeCursor(cursor: unknown): CursorPayload | null {
  if (cursor === null || cursor === undefined) return null;
  try {
    return CursorPayloadSchema.parse(fromBase64Url(cursor));
  } catch (cause) {
    throw new CloudSupabaseError('invalid_argument', 'Pagination cursor is invalid.', { cause });
  }
}

export function toBase64Url(value: unknown): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url');
}

/** Throws for anything but the URL-safe text of a JSON value. The decoder alone would skip foreign characters. */
export function fromBase64Url(text: unknown): unknown {
  if (typeof text !== 'string' || !/^[A-Za-z0-9_-]+$/.test(text))
    throw new TypeError('Expected URL-safe base64 text.');
  return JSON.parse(Buffer.from(text, 'base64url').toString('utf8'));
}

/** An unreadable row is missing from its page, and the pages go on from the row that was last. */
export function mapPage<Item>(
  list: string,
  rows: readonly PlainRecord[],
  limit: number,
  cursorOf: (row: PlainRecord) => CursorPayload,
  map: (row: PlainRecord) => Item,
): Page<Item> {
  const items = readableEntries(list, rows, map);
  const last = rows.at(-1);
  return { items, nextCursor: last && rows.length === limit ? encodeCursor(cursorOf(last)) : null };
}

/** The cursor of a row that is identified by one column and ordered by another. */
export function cursorFrom(orderColumn: string, idColumn = 'id') {
  return (row: PlainRecord): CursorPayload => ({
    id: asText(row[idColumn], idColumn),
    value: asText(row[orderColumn], orderColumn),
  });
}

interface PagedTable<Item> extends Pick<SelectRequest, 'table' | 'columns' | 'anyOf' | 'organizationScope'> {
  readonly filters?: readonly SelectFilter[];
  readonly orderColumn: string;
  readonly idColumn?: string;
  readonly ascending?: boolean;
  readonly map: (row: PlainRecord) => Item;
  /** For a list whose missing rows would count as gone: one that cannot be read refuses the page. */
  readonly mustBeWhole?: boolean;
}

/** Reads one page of a table, the newest rows first unless told otherwise. */
export async function readPage<Item>(
  transport: CloudTransport,
  { orderColumn, idColumn = 'id', ascending = false, map, mustBeWhole = false, ...source }: PagedTable<Item>,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<Item>> {
  const limit = assertPageLimit(page.limit);
  const after = decodeCursor(page.after);
  const rows = await transport.select({
    ...source,
    limit,
    cursor: after && { ...after, column: orderColumn, idColumn, ascending },
    order: [
      { column: orderColumn, ascending },
      { column: idColumn, ascending },
    ],
    signal,
  });
  const result = mapPage(source.table, rows, limit, cursorFrom(orderColumn, idColumn), map);
  if (mustBeWhole && result.items.length < rows.length) invalidRow('A row of a list cannot be read.');
  return result;
}

interface PagedProcedure<Item> {
  readonly procedure: string;
  readonly input: (limit: number, after: CursorPayload | null) => PlainRecord;
  readonly orderColumn: string;
  readonly idColumn?: string;
  readonly map: (row: PlainRecord) => Item;
}

/** The same for a list that a procedure makes. */
export async function callPage<Item>(
  transport: CloudTransport,
  { procedure, input, orderColumn, idColumn, map }: PagedProcedure<Item>,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<Item>> {
  const limit = assertPageLimit(page.limit);
  const after = decodeCursor(page.after);
  const reply = await transport.rpc(procedure, input(limit, after), signal);
  return mapPage(procedure, asRows(reply), limit, cursorFrom(orderColumn, idColumn), map);
}

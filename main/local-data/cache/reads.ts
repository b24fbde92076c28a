/*
 * Reads records of the published generation: single ones, batches by id, and pages that continue
 * from a cursor. Product reads join each stored record with its optimistic overlay, while
 * authoritative reads return the stored version alone. Queries go by the storage id of the active
 * generation, and having none usually gives an empty answer. Paging fetches one row beyond the
 * limit to learn whether more follow, and the cursor is the time and id of the last record handed
 * out.
 */
import { assertOpaqueId, type CacheCursor, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { assertCollection, assertCursor } from '../scope/checks.ts';
import { CacheConflictError, CacheInvariantError } from '../scope/errors.ts';
import type { SqliteParameters, SqliteRow } from '../sqlite/connection.ts';
import {
  expectNullableSqliteString,
  expectSqliteNumber,
  expectSqliteString,
  expectSqliteText,
} from '../sqlite/row-readers.ts';
import { productRecordColumns, productRecordJoin, recordColumns } from './fragments.ts';
import { CACHE_RECORD_BATCH_MAX_IDS } from './limits.ts';
import type { AuthoritativeRecord, CacheRecordPage, CacheRecordView, OptimisticOverlay } from './records.ts';
import { ACTIVE_STORAGE_ID, activeStorage, readStoredJson, type CacheStore } from './store.ts';

export interface RecordPageRequest {
  readonly scope: LocalDataScope;
  readonly collection: string;
  /**
   * Null starts at the beginning; otherwise the page starts strictly behind this position.
   */
  readonly after: CacheCursor | null;
  readonly limit: number;
}

export interface AuthoritativePageRequest extends RecordPageRequest {
  readonly generationId: string;
  /** Otherwise the oldest change comes first. */
  readonly newestFirst?: boolean | undefined;
}

export interface RecordBatchRequest {
  readonly scope: LocalDataScope;
  readonly collection: string;
  readonly ids: readonly string[];
}

export function getRecord(
  store: CacheStore,
  scope: LocalDataScope,
  collection: string,
  recordId: string,
): CacheRecordView | null {
  assertCollection(collection);
  assertOpaqueId(recordId, 'recordId');
  // The scope's fields are bound as named parameters beside recordId, and the active storage is
  // found inside the statement instead of by a separate read.
  return findRecord(store, ACTIVE_STORAGE_ID, collection, { ...scope, recordId });
}

export function listRecords(store: CacheStore, request: RecordPageRequest): CacheRecordPage {
  checkPageRequest(store, request);
  const active = activeStorage(store, request.scope);
  if (active === null) return { records: [], nextCursor: null };
  // Order and cursor use the stored updated_at, so an overlay does not shift a record between
  // pages.
  const { sql, parameters } = pageQuery(productRecordColumns, productRecordJoin(), active.storageId, request);
  const rows = store.connection.all(sql, parameters);
  return pageOf(rows, request.limit, (row) => recordView(store, row, request.collection));
}

/** The stored versions alone, of the generation that the caller means to read whole. */
export function listAuthoritativeRecords(
  store: CacheStore,
  request: AuthoritativePageRequest,
): CacheRecordPage<AuthoritativeRecord> {
  assertOpaqueId(request.generationId, 'generationId');
  checkPageRequest(store, request);
  const active = activeStorage(store, request.scope);
  // The caller's generation has to be the active one on each call. If another is published between
  // two pages, the next call fails instead of mixing two generations. With nothing published it
  // fails too, where listRecords returns an empty page.
  if (active?.generationId !== request.generationId) {
    throw new CacheConflictError('Requested cache generation is unavailable.');
  }
  const { sql, parameters } = pageQuery(recordColumns, 'cache_records AS r', active.storageId, request);
  const rows = store.connection.all(sql, parameters);
  return pageOf(rows, request.limit, (row) => authoritativeRecord(store, row, request.collection));
}

/** The published identifiers of a collection, at most so many. */
export function listRecordIds(
  store: CacheStore,
  { scope, collection, limit }: Pick<RecordPageRequest, 'scope' | 'collection' | 'limit'>,
): readonly string[] {
  assertCollection(collection);
  // There is no ORDER BY, so when the limit cuts the list, which identifiers remain is not fixed.
  // Without published data the null storage id matches no row.
  return store.connection
    .all(
      `SELECT record_id FROM cache_records WHERE generation_id = @storageId AND collection = @collection
       LIMIT @limit`,
      { storageId: activeStorage(store, scope)?.storageId ?? null, collection, limit },
    )
    .map((row) => expectSqliteString(row, 'record_id'));
}

/** Identifiers without a record are absent from the answer. */
export function recordsByIds(
  store: CacheStore,
  { scope, collection, ids }: RecordBatchRequest,
): ReadonlyMap<string, CacheRecordView> {
  assertCollection(collection);
  if (ids.length > CACHE_RECORD_BATCH_MAX_IDS) throw new RangeError('Record batch is too large.');
  for (const id of ids) assertOpaqueId(id, 'recordId');
  if (ids.length === 0) return new Map();
  // The ids travel as one JSON parameter, so the statement stays the same for any number of them.
  const records = productRows(
    store,
    scope,
    collection,
    `SELECT ${productRecordColumns} FROM ${productRecordJoin()}
     WHERE r.generation_id = @generationId AND r.collection = @collection
       AND r.record_id IN (SELECT value FROM json_each(@ids))`,
    { collection, ids: JSON.stringify([...new Set(ids)]) },
  );
  // The entries come in the order of the rows, not of the ids asked for, so look them up by key.
  return new Map(records.map((record) => [record.id, record]));
}

/** Runs a query that selects the product record columns against the published data. */
export function productRows(
  store: CacheStore,
  scope: LocalDataScope,
  collection: string,
  query: string,
  parameters: SqliteParameters,
): readonly CacheRecordView[] {
  const active = activeStorage(store, scope);
  if (active === null) return [];
  return store.connection
    .all(query, { ...parameters, generationId: active.storageId })
    .map((row) => recordView(store, row, collection));
}

/** A page of records that came newest first, with one more than the limit when others follow. */
export function descendingPage(records: readonly CacheRecordView[], limit: number): CacheRecordPage {
  // The records must have been read with limit + 1. Three records for a limit of 2 give a page of
  // two, with the cursor on the second.
  return withCursor(records.slice(0, limit), records.length > limit);
}

export function assertProductPage({ limits }: CacheStore, limit: number, after: CacheCursor | null): void {
  if (!isWholeNumberWithin(limit, 1, limits.maximumReadPage)) {
    throw new RangeError('Product cache page limit is invalid.');
  }
  if (after !== null) assertCursor(after, 'after');
}

export function recordViewAt(
  store: CacheStore,
  storageId: string,
  collection: string,
  recordId: string,
): CacheRecordView | null {
  // Reads the storage it is given, without asking whether it is the active one.
  return findRecord(store, '@storageId', collection, { storageId, recordId });
}

function findRecord(
  store: CacheStore,
  storageId: string,
  collection: string,
  parameters: SqliteParameters,
): CacheRecordView | null {
  const row = store.connection.get(
    `SELECT ${productRecordColumns} FROM ${productRecordJoin()}
     WHERE r.generation_id = ${storageId} AND r.collection = @collection AND r.record_id = @recordId`,
    { ...parameters, collection },
  );
  return row === undefined ? null : recordView(store, row, collection);
}

export function recordView(store: CacheStore, row: SqliteRow, collection: string): CacheRecordView {
  // The stored payload stays untouched next to the overlay; choosing between them is left to the
  // reader.
  return { ...authoritativeRecord(store, row, collection), optimistic: overlayOf(store, row) };
}

function authoritativeRecord(store: CacheStore, row: SqliteRow, collection: string): AuthoritativeRecord {
  return {
    organizationId: expectSqliteString(row, 'organization_id'),
    collection,
    id: expectSqliteString(row, 'record_id'),
    revision: expectSqliteNumber(row, 'revision'),
    updatedAt: expectSqliteString(row, 'updated_at'),
    payload: readStoredJson(store, expectSqliteText(row, 'payload_json')),
  };
}

function overlayOf(store: CacheStore, row: SqliteRow): OptimisticOverlay | null {
  const payload = expectNullableSqliteString(row, 'optimistic_payload_json');
  const state = expectNullableSqliteString(row, 'optimistic_state');
  // A record without an overlay has null in these columns, and either one being null is enough to
  // report none.
  if (payload === null || state === null) return null;
  // A state other than these two is treated as broken data and stops the read, instead of reaching
  // callers as a third case.
  if (state !== 'pending' && state !== 'conflict') throw new CacheInvariantError('overlay_state');
  return {
    state,
    expectedRevision: expectSqliteNumber(row, 'expected_revision'),
    idempotencyKey: expectSqliteString(row, 'idempotency_key'),
    payload: readStoredJson(store, payload),
    conflictRemoteRevision:
      row['conflict_remote_revision'] === null ? null : expectSqliteNumber(row, 'conflict_remote_revision'),
    createdAt: expectSqliteString(row, 'optimistic_created_at'),
  };
}

function checkPageRequest({ limits }: CacheStore, { collection, after, limit }: RecordPageRequest): void {
  assertCollection(collection);
  if (after !== null) assertCursor(after, 'after');
  if (!isWholeNumberWithin(limit, 1, limits.maximumReadPage)) {
    throw new RangeError(`limit must be between one and ${limits.maximumReadPage}.`);
  }
}

/** Greater than any time as text. */
const AFTER_EVERY_TIME = '~';

function pageQuery(
  columns: string,
  source: string,
  generationId: string,
  {
    collection,
    after,
    limit,
    newestFirst = false,
  }: RecordPageRequest & { readonly newestFirst?: boolean | undefined },
): { readonly sql: string; readonly parameters: SqliteParameters } {
  // Comparison and sort direction have to turn together, or pages would repeat or skip records.
  // Going newest first without a cursor, the start is '~', which all times lie below.
  const [follows, order, start] = newestFirst ? ['<', 'DESC', AFTER_EVERY_TIME] : ['>', 'ASC', ''];
  // The pair is compared by time first and by id only when times are equal. After (10:00, b),
  // ascending order goes on with (10:00, c) and then (10:01, a), so records that share a time are
  // neither lost nor repeated across pages.
  const sql = `SELECT ${columns} FROM ${source}
    WHERE r.generation_id = @generationId AND r.collection = @collection
      AND (r.updated_at, r.record_id) ${follows} (@updatedAt, @id)
    ORDER BY r.updated_at ${order}, r.record_id ${order} LIMIT @limit`;
  const position = { updatedAt: after?.updatedAt ?? start, id: after?.id ?? '' };
  // A limit of 50 fetches 51 rows; the last one only shows that there is more and is not returned.
  return { sql, parameters: { ...position, generationId, collection, limit: limit + 1 } };
}

function pageOf<Item extends AuthoritativeRecord>(
  rows: readonly SqliteRow[],
  limit: number,
  read: (row: SqliteRow) => Item,
): CacheRecordPage<Item> {
  // Cutting comes before mapping, so the surplus row's payload is not parsed.
  return withCursor(rows.slice(0, limit).map(read), rows.length > limit);
}

function withCursor<Item extends AuthoritativeRecord>(
  records: readonly Item[],
  more: boolean,
): CacheRecordPage<Item> {
  // The cursor names the last record kept, not the surplus one, because the next page starts
  // strictly after it. Of a, b and c with a limit of 2, it names b and the next page opens with c.
  // A final or empty page has a null cursor.
  const last = records.at(-1);
  return {
    records,
    nextCursor: more && last !== undefined ? { updatedAt: last.updatedAt, id: last.id } : null,
  };
}

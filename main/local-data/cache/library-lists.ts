/*
 * Reads two lists of the Library from the cached product records: branches by their last change,
 * and shares by the time they were made. Both check their input first, then build SQL for the
 * index that fits the filter and hand it to productRows with the scope. A cursor holds the time
 * and id of the last row seen, and the next rows are those below that pair. Branches come back as
 * a page with its next cursor, shares as plain rows.
 */
import {
  assertOpaqueId,
  assertUuid,
  type CacheCursor,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { isDateOrTime } from '../../contracts/values/times.ts';
import { LIBRARY_COMPONENT_TYPES } from '../../contracts/work-items/library.ts';
import { payloadField, productRecordColumns, productRecordJoin } from './fragments.ts';
import { assertProductPage, descendingPage, productRows } from './reads.ts';
import type { CacheRecordPage, CacheRecordView } from './records.ts';
import type { CacheStore } from './store.ts';

export interface LibraryBranchQuery {
  readonly scope: LocalDataScope;
  /** Null for all three. */
  readonly componentType: string | null;
  /**
   * The place after which to go on; null starts with the last changed.
   */
  readonly after: CacheCursor | null;
  readonly limit: number;
}

export interface LibraryShareQuery {
  readonly scope: LocalDataScope;
  /**
   * The person on the side that the direction names: the recipient for received, the sharer for
   * sent.
   */
  readonly userId: string;
  readonly direction: 'received' | 'sent';
  /** Its time is the one at which the last share was made, as the backend wrote it. */
  readonly after?: CacheCursor | null;
  readonly limit: number;
}

const COMPONENT_TYPES = new Set<string>(LIBRARY_COMPONENT_TYPES);
/**
 * Enough for a hundred shown and the one more that tells a caller whether others follow.
 */
const MAX_SHARES = 101;

const field = (name: string) => payloadField('r.payload_json', name);

/** In the form of the partial indexes, which serve only queries that repeat their condition. */
const LISTED = `r.collection = 'library_branches' AND ${field('deleted_at')} IS NULL
  AND ${field('branch_kind')} IN ('built_in', 'personal', 'standard')`;

/** What the Library shows on its own, the last changed first. */
export function listLibraryBranchRecords(
  store: CacheStore,
  { scope, componentType, after, limit }: LibraryBranchQuery,
): CacheRecordPage {
  if (componentType !== null && !COMPONENT_TYPES.has(componentType)) {
    throw new TypeError('Library component type is invalid.');
  }
  assertProductPage(store, limit, after);
  const index = componentType === null ? 'cache_library_page' : 'cache_library_type_page';
  // Asks for one row beyond the limit, while descendingPage gets the limit itself and so can tell
  // a full last page from one with more behind it. Spreading a null cursor adds no parameters,
  // which matches the SQL without its condition.
  const records = productRows(
    store,
    scope,
    'library_branches',
    `SELECT ${productRecordColumns} FROM ${productRecordJoin(index)}
     WHERE r.generation_id = @generationId AND ${LISTED}
       ${componentType === null ? '' : `AND ${field('component_type')} = @componentType`}
       ${after === null ? '' : 'AND r.updated_at <= @updatedAt AND (r.updated_at, r.record_id) < (@updatedAt, @id)'}
     ORDER BY r.updated_at DESC, r.record_id DESC LIMIT @limit`,
    { limit: limit + 1, ...(componentType === null ? {} : { componentType }), ...after },
  );
  return descendingPage(records, limit);
}

/** The last made first. Whoever reads page by page asks for one more than they show. */
export function listLibraryShareRecords(
  store: CacheStore,
  { scope, userId, direction, after = null, limit }: LibraryShareQuery,
): readonly CacheRecordView[] {
  assertUuid(userId, 'userId');
  // The time is checked but not rewritten, since the query compares it with created_at as stored.
  if (after !== null) {
    assertOpaqueId(after.id, 'after.id');
    if (!isDateOrTime(after.updatedAt)) throw new TypeError('Library share cursor is invalid.');
  }
  if (!isWholeNumberWithin(limit, 1, MAX_SHARES)) throw new RangeError('Library share limit is invalid.');
  // The index and the field must change together, as each index is made for one side.
  const [index, person] =
    direction === 'received'
      ? ['cache_shares_received', field('recipient_user_id')]
      : ['cache_shares_sent', field('shared_by_user_id')];
  const createdAt = field('created_at');
  // Id breaks ties in time: after the cursor (second 2, b), c of the same second is not below it,
  // but a of second 1 is. The condition on the time alone follows from the comparison of the pair
  // and changes no result.
  return productRows(
    store,
    scope,
    'library_shares',
    `SELECT ${productRecordColumns} FROM ${productRecordJoin(index)}
     WHERE r.generation_id = @generationId AND r.collection = 'library_shares' AND ${person} = @userId
       ${after === null ? '' : `AND ${createdAt} <= @updatedAt AND (${createdAt}, r.record_id) < (@updatedAt, @id)`}
     ORDER BY ${createdAt} DESC, r.record_id DESC LIMIT @limit`,
    { userId, limit, ...after },
  );
}

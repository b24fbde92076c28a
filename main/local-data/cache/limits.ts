import { CACHE_PAYLOAD_LIMITS } from '../../cloud/cache-protocol.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';

export interface SqliteCacheLimits {
  /** The canonical JSON of one payload. */
  readonly maximumJsonBytes: number;
  /** The records, and the removals, of one page that a refresh applies. */
  readonly maximumPageRecords: number;
  /** The most records that a reader may ask for at once. */
  readonly maximumReadPage: number;
  /** The most records that a search looks through before others get their turn. */
  readonly recordsPerTurn: number;
}

export const DEFAULT_SQLITE_CACHE_LIMITS: SqliteCacheLimits = {
  maximumJsonBytes: CACHE_PAYLOAD_LIMITS.maximumBytes,
  maximumPageRecords: 500,
  maximumReadPage: 200,
  recordsPerTurn: 5_000,
};

export const CACHE_RECORD_BATCH_MAX_IDS = 100;
export const CACHE_WORKFLOW_BATCH_MAX_WORKFLOWS = 50;
export const MAXIMUM_CACHED_PROJECTS = 1_000;
export const MAXIMUM_CACHED_PROJECT_MEMBERS = 20_000;
export const MAXIMUM_CARD_COUNT_CAP = 1_000;
export const MAXIMUM_CARD_QUERY_LENGTH = 240;
export const MAXIMUM_CARD_STATES = 100;
export const MAXIMUM_RECEIPT_COLLECTIONS = 64;
export const MAXIMUM_RECEIPT_RECORDS = 5_000;
export const MAXIMUM_WORKFLOW_RECORDS = 2_000;

export function assertCacheLimits(limits: SqliteCacheLimits): void {
  const valid =
    isWholeNumberWithin(limits.maximumJsonBytes, 2, Infinity) &&
    isWholeNumberWithin(limits.maximumPageRecords, 1, Infinity) &&
    isWholeNumberWithin(limits.maximumReadPage, 1, 500) &&
    isWholeNumberWithin(limits.recordsPerTurn, 1, Infinity);
  if (!valid) throw new RangeError('SQLite cache repository limits are invalid.');
}

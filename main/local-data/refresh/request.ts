import type { KnownFeedPosition } from '../../cloud/cache-protocol.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import type { RecordAddress } from '../cache/records.ts';
import type { RefreshMode, RefreshState } from './states.ts';

export interface CacheRefreshLimits {
  readonly pageSize: number;
  readonly maximumCollections: number;
  readonly maximumPagesPerCollection: number;
  readonly maximumRecordsPerRefresh: number;
  /** Before an answer that would throw everything away is asked for again. */
  readonly secondLookMilliseconds: number;
}

export const DEFAULT_CACHE_REFRESH_LIMITS: CacheRefreshLimits = {
  pageSize: 200,
  maximumCollections: 64,
  maximumPagesPerCollection: 1_000_000,
  maximumRecordsPerRefresh: 10_000_000,
  secondLookMilliseconds: 3_000,
};

/** A first load that was cut off. It goes on as long as the member's view of the cloud is the same. */
export interface UnfinishedLoad {
  /** Every change after this revision is still to be read. */
  readonly revision: number;
  readonly fingerprints: KnownFeedPosition['fingerprints'];
}

export interface CacheRefreshRequest {
  readonly scope: LocalDataScope;
  /** For the generation that this run may build. */
  readonly generationId: string;
  readonly createdAt: string;
  readonly signal: AbortSignal;
  /** The snapshot that the published generation was read from; only then can a difference to it be asked for. */
  readonly baseSnapshotToken?: string | null;
  /** Where the published generation stands in the change feed. */
  readonly feedState?: KnownFeedPosition | null;
  readonly onState?: (state: RefreshState) => void;
  /** What the generation named above holds already. */
  readonly unfinished?: UnfinishedLoad | null;
  /** Told when a first load begins. Whoever listens keeps what a lost connection leaves of it, for the next refresh. */
  readonly onFirstLoad?: (load: UnfinishedLoad) => void;
}

export interface CacheRefreshResult {
  /** The generation that is published now. */
  readonly generationId: string;
  /** False when the published one was found current. */
  readonly refreshed: boolean;
  readonly mode: RefreshMode | null;
  readonly collectionRevisions: Readonly<Record<string, number>>;
  readonly recordsApplied: number;
  /** What receipts had inserted and the cloud no longer has. */
  readonly removedReceiptRecords: readonly RecordAddress[];
  /** One of the two, by the protocol that ran. */
  readonly snapshotToken?: string;
  readonly feedState?: KnownFeedPosition;
}

/** A refresh that was refused; the published data is as it was. */
export class CacheRefreshError extends Error {
  override readonly name: string = 'CacheRefreshError';
  readonly code: 'cache_refresh_failed' | 'cache_refresh_cancelled' = 'cache_refresh_failed';
}

export class CacheRefreshCancelledError extends CacheRefreshError {
  override readonly name = 'CacheRefreshCancelledError';
  override readonly code = 'cache_refresh_cancelled';

  constructor(options?: ErrorOptions) {
    super('Cache refresh was cancelled.', options);
  }
}

export function validateLimits(limits: CacheRefreshLimits): void {
  const valid =
    isWholeNumberWithin(limits.pageSize, 1, 500) &&
    isWholeNumberWithin(limits.maximumCollections, 1, 256) &&
    isWholeNumberWithin(limits.maximumPagesPerCollection, 1, Infinity) &&
    isWholeNumberWithin(limits.maximumRecordsPerRefresh, 1, Infinity) &&
    isWholeNumberWithin(limits.secondLookMilliseconds, 0, Infinity);
  if (!valid) throw new RangeError('Cache refresh limits are invalid.');
}

export function throwIfCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw new CacheRefreshCancelledError({ cause: signal.reason });
}

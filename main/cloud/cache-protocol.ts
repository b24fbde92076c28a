// How the organization's data reaches this device: the change feed, snapshots from older backends, and the receipt of a
// command.
export {
  CACHE_FEED_V6_COLLECTIONS,
  CACHE_FEED_V6_LIBRARY_COLLECTIONS,
  RECEIPT_COLLECTIONS,
  type ReceiptCollection,
} from './cache-protocol/collections.ts';
export {
  CACHE_PAYLOAD_LIMITS,
  CACHE_REFRESH_CONTRACT_VERSION,
  CACHE_REFRESH_RPC_PAGE_LIMIT,
  type CacheRecord,
} from './cache-protocol/contract.ts';
export { CacheFeedV6Repository, RemoteCacheFeedCursorExpiredError } from './cache-protocol/feed-v6.ts';
export type {
  FeedBootstrapInput,
  FeedBootstrapPage,
  FeedEntry,
  FeedFingerprints,
  FeedHead,
  FeedPage,
  FeedPageInput,
  FeedPosition,
  FeedRecordEntry,
  FeedRemovalEntry,
  KnownFeedPosition,
} from './cache-protocol/feed.ts';
export type { DiffPage, DiffPageInput } from './cache-protocol/differences.ts';
export { CacheRefreshProtocolUnavailableError, type CacheProtocol } from './cache-protocol/procedure.ts';
export {
  CACHE_REFRESH_RECEIPT_MAX_TASKS,
  CACHE_REFRESH_RECEIPT_MAX_WORKFLOWS,
  type AbsentTarget,
  type CacheReceipt,
  type ReceiptTargets,
} from './cache-protocol/receipt.ts';
export { CacheRefreshRepository } from './cache-protocol/refresh-v4.ts';
export { CacheRefreshV5Repository, RemoteCacheBaseUnavailableError } from './cache-protocol/refresh-v5.ts';
export type { SnapshotHead } from './cache-protocol/snapshot-head.ts';
export type { RevisionManifest, SnapshotPage, SnapshotPageInput } from './cache-protocol/snapshots.ts';

import type {
  CacheReceipt,
  FeedBootstrapInput,
  FeedBootstrapPage,
  FeedHead,
  FeedPage,
  FeedPageInput,
  KnownFeedPosition,
  ReceiptTargets,
} from '../../cloud/cache-protocol.ts';
import type { CloudSupabaseClient } from '../../cloud/client.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { LocalDataScope } from '../../contracts/values/local-data.ts';

/** The change feed, version 6 of the cache protocol. */
export interface CacheFeedReads {
  checkFeedHead(
    scope: LocalDataScope,
    known: KnownFeedPosition | null,
    signal: AbortSignal,
  ): Promise<FeedHead>;
  readFeedBootstrap(input: FeedBootstrapInput, signal: AbortSignal): Promise<FeedBootstrapPage>;
  readFeedPage(input: FeedPageInput, signal: AbortSignal): Promise<FeedPage>;
}

/**
 * What the backend offers just now. A read can vanish when the backend turns out to lack its protocol,
 * so whoever needs one asks for it anew each time.
 */
export interface CacheRefreshSource {
  readonly checkFeedHead?: CacheFeedReads['checkFeedHead'] | undefined;
  readonly readFeedBootstrap?: CacheFeedReads['readFeedBootstrap'] | undefined;
  readonly readFeedPage?: CacheFeedReads['readFeedPage'] | undefined;
  readonly readReceipt?:
    | ((scope: LocalDataScope, targets: ReceiptTargets, signal: AbortSignal) => Promise<CacheReceipt>)
    | undefined;
}

/** The backend's protocol clients as one source. */
export function cacheRefreshSource({
  cacheFeedV6: feed,
  cacheRefreshV5: receipts,
}: Pick<CloudSupabaseClient, 'cacheFeedV6' | 'cacheRefreshV5'>): CacheRefreshSource {
  return {
    checkFeedHead: (scope, known, signal) => feed.checkFeedHead(scope, known, signal),
    readFeedBootstrap: (input, signal) => feed.readFeedBootstrap(input, signal),
    readFeedPage: (input, signal) => feed.readFeedPage(input, signal),
    readReceipt: (scope, targets, signal) => receipts.readReceipt(scope, targets, signal),
  };
}

export type RefreshRead = keyof CacheRefreshSource;

const PROTOCOL_OF: Readonly<Record<RefreshRead, 'v5' | 'v6'>> = {
  checkFeedHead: 'v6',
  readFeedBootstrap: 'v6',
  readFeedPage: 'v6',
  readReceipt: 'v5',
};

/** What a read answers that was still offered when its caller asked for it. */
export function withdrawnRead(read: RefreshRead): CloudSupabaseError {
  return new CloudSupabaseError('unavailable', `Cache refresh protocol ${PROTOCOL_OF[read]} is unavailable.`);
}

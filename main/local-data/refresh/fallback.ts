import { CacheRefreshProtocolUnavailableError } from '../../cloud/cache-protocol.ts';
import type { CloudSupabaseClient } from '../../cloud-client/client.ts';
import {
  withdrawnRead,
  type CacheDifferenceReads,
  type CacheFeedReads,
  type CacheRefreshProtocol,
  type CacheRefreshSource,
  type CacheSnapshotReads,
  type RefreshRead,
} from './source.ts';

interface CacheProtocolFallbackOptions {
  readonly v4: CacheSnapshotReads;
  readonly v5: CacheSnapshotReads & Partial<CacheDifferenceReads>;
  readonly v6?: CacheFeedReads;
  readonly isProtocolUnavailable: (error: unknown) => boolean;
  readonly onFallback?: ((from: CacheRefreshProtocol, to: CacheRefreshProtocol) => void) | undefined;
}

type CacheProtocolSource = CacheRefreshSource &
  CacheSnapshotReads & { readonly protocol: CacheRefreshProtocol };

/**
 * The newest protocol that the backend has shown it can serve, as one source. The first read that is missing moves it
 * down, once and for as long as the process lives.
 */
function cacheProtocolFallbackSource(options: CacheProtocolFallbackOptions): CacheProtocolSource {
  const { v4, v5, v6, isProtocolUnavailable, onFallback } = options;
  let protocol: CacheRefreshProtocol = v6 === undefined ? 'v5' : 'v6';

  const fallBackTo = (next: 'v4' | 'v5') => {
    if (protocol === 'v4' || protocol === next) return;
    const from = protocol;
    protocol = next;
    try {
      onFallback?.(from, next);
    } catch {
      // Whoever is told cannot keep the source from going on.
    }
  };

  const checkRevisions: CacheSnapshotReads['checkRevisions'] = async (scope, signal) => {
    if (protocol !== 'v4') {
      try {
        return await v5.checkRevisions(scope, signal);
      } catch (error) {
        if (!isProtocolUnavailable(error)) throw error;
        fallBackTo('v4');
      }
    }
    return v4.checkRevisions(scope, signal);
  };

  /** Present while one of the protocols is in use, and refused by a caller that held on to it for longer. */
  const during = <Input extends readonly unknown[], Reply>(
    read: RefreshRead,
    protocols: readonly CacheRefreshProtocol[],
    call: ((...input: Input) => Promise<Reply>) | undefined,
  ): ((...input: Input) => Promise<Reply>) | undefined => {
    if (call === undefined || !protocols.includes(protocol)) return undefined;
    return async (...input) => {
      if (!protocols.includes(protocol)) throw withdrawnRead(read);
      return call(...input);
    };
  };

  /** A read of the feed that the backend lacks ends the feed's time; the refresh under way then goes on without it. */
  const feed =
    <Input extends readonly unknown[], Reply>(call: (...input: Input) => Promise<Reply>) =>
    async (...input: Input): Promise<Reply> => {
      try {
        return await call(...input);
      } catch (error) {
        if (isProtocolUnavailable(error)) fallBackTo('v5');
        throw error;
      }
    };

  return {
    get protocol() {
      return protocol;
    },
    checkRevisions,
    // A page belongs to the protocol whose manifest named its snapshot.
    readPage: (input, signal) => (protocol === 'v4' ? v4 : v5).readPage(input, signal),
    get readDiffPage() {
      return during('readDiffPage', ['v5'], v5.readDiffPage?.bind(v5));
    },
    get checkHead() {
      return during('checkHead', ['v5'], v5.checkHead?.bind(v5));
    },
    get readReceipt() {
      return during('readReceipt', ['v5', 'v6'], v5.readReceipt?.bind(v5));
    },
    get checkFeedHead() {
      return during('checkFeedHead', ['v6'], v6 && feed(v6.checkFeedHead.bind(v6)));
    },
    get readFeedBootstrap() {
      return during('readFeedBootstrap', ['v6'], v6 && feed(v6.readFeedBootstrap.bind(v6)));
    },
    get readFeedPage() {
      return during('readFeedPage', ['v6'], v6 && feed(v6.readFeedPage.bind(v6)));
    },
  };
}

/** The backend's protocol clients as one source. */
export function cacheRefreshSource(
  cloud: Pick<CloudSupabaseClient, 'cacheFeedV6' | 'cacheRefresh' | 'cacheRefreshV5'>,
  onFallback?: CacheProtocolFallbackOptions['onFallback'],
): CacheProtocolSource {
  return cacheProtocolFallbackSource({
    v4: cloud.cacheRefresh,
    v5: cloud.cacheRefreshV5,
    v6: cloud.cacheFeedV6,
    isProtocolUnavailable: (error) => error instanceof CacheRefreshProtocolUnavailableError,
    onFallback,
  });
}

import {
  PROTOCOL_OF,
  type CacheRefreshProtocol,
  type CacheRefreshSource,
  type RefreshRead,
} from '../refresh/source.ts';

export const PROTOCOLS = ['v4', 'v5', 'v6'] as const satisfies readonly CacheRefreshProtocol[];

/** The source as a backend offers it that knows no newer protocol than this one. */
export function servedBy(protocol: CacheRefreshProtocol, source: CacheRefreshSource): CacheRefreshSource {
  const reads = Object.entries(PROTOCOL_OF).filter(([, since]) => since <= protocol);
  return Object.fromEntries(
    reads.map(([read]) => [read, source[read as RefreshRead]?.bind(source)]),
  ) as CacheRefreshSource;
}

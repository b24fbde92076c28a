import {
  RemoteCacheBaseUnavailableError,
  type CacheReceipt,
  type DiffPage,
  type DiffPageInput,
  type FeedBootstrapInput,
  type FeedBootstrapPage,
  type FeedHead,
  type FeedPage,
  type FeedPageInput,
  type KnownFeedPosition,
  type ReceiptTargets,
  type RevisionManifest,
  type SnapshotHead,
  type SnapshotPage,
  type SnapshotPageInput,
} from '../../cloud/cache-protocol.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';

/** Snapshots of the organization's data, which every version of the cache protocol can read. */
export interface CacheSnapshotReads {
  checkRevisions(scope: LocalDataScope, signal: AbortSignal): Promise<RevisionManifest>;
  readPage(input: SnapshotPageInput, signal: AbortSignal): Promise<SnapshotPage>;
}

/** What version 5 knows of two snapshots and of one command. */
export interface CacheDifferenceReads {
  readDiffPage(input: DiffPageInput, signal: AbortSignal): Promise<DiffPage>;
  checkHead(scope: LocalDataScope, snapshotToken: string, signal: AbortSignal): Promise<SnapshotHead>;
  readReceipt(scope: LocalDataScope, targets: ReceiptTargets, signal: AbortSignal): Promise<CacheReceipt>;
}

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

type AllReads = CacheSnapshotReads & CacheDifferenceReads & CacheFeedReads;

export type RefreshRead = keyof AllReads;

/**
 * What the backend offers just now. A read can vanish when the backend turns out to lack its protocol,
 * so whoever needs one asks for it anew each time.
 */
export type CacheRefreshSource = { readonly [Read in RefreshRead]?: AllReads[Read] | undefined };

export type CacheRefreshProtocol = 'v4' | 'v5' | 'v6';

/** The oldest version that has the read. */
export const PROTOCOL_OF: Readonly<Record<RefreshRead, CacheRefreshProtocol>> = {
  checkRevisions: 'v4',
  readPage: 'v4',
  readDiffPage: 'v5',
  checkHead: 'v5',
  readReceipt: 'v5',
  checkFeedHead: 'v6',
  readFeedBootstrap: 'v6',
  readFeedPage: 'v6',
};

/** The reads whose number of records the caller chooses. */
export const PAGE_READS: ReadonlySet<RefreshRead> = new Set([
  'readPage',
  'readDiffPage',
  'readFeedBootstrap',
  'readFeedPage',
]);

export const FEED_READS = ['checkFeedHead', 'readFeedBootstrap', 'readFeedPage'] as const;

/** What a read answers that was still offered when its caller asked for it. */
export function withdrawnRead(read: RefreshRead): Error {
  // Without the difference, the refresh under way goes on with whole pages of the same snapshot.
  if (read === 'readDiffPage') return new RemoteCacheBaseUnavailableError();
  return new CloudSupabaseError('unavailable', `Cache refresh protocol ${PROTOCOL_OF[read]} is unavailable.`);
}

/** The read as it is offered now, bound to its source. */
export function offered<Read extends RefreshRead>(remote: CacheRefreshSource, read: Read): AllReads[Read] {
  const method = remote[read];
  if (method === undefined) throw withdrawnRead(read);
  return method.bind(remote) as AllReads[Read];
}

const withLimit = (input: unknown, limit: number) => ({ ...(input as object), limit });

type AnyRead = (...input: readonly unknown[]) => Promise<unknown>;

export type ReplyReaders = {
  readonly [Read in RefreshRead]?: (reply: Awaited<ReturnType<AllReads[Read]>>) => void;
};

/**
 * The same reads, each called through `around` and its reply shown to `readers`. Every one is looked up anew, when it is
 * asked for and when it is called.
 */
export function wrapReads(
  remote: CacheRefreshSource,
  around: (
    read: RefreshRead,
    signal: AbortSignal,
    /** With a limit, a page is asked for with that many records in place of its own number. */
    call: (signal: AbortSignal, limit?: number) => Promise<unknown>,
    limit: number,
    asked: unknown,
  ) => Promise<unknown>,
  readers: ReplyReaders = {},
): CacheRefreshSource {
  const wrapped = {};
  for (const read of Object.keys(PROTOCOL_OF) as RefreshRead[]) {
    const call: AnyRead = async (...input) => {
      const signal = input.at(-1) as AbortSignal;
      const [asked, ...rest] = input.slice(0, -1);
      const { limit = 0 } = asked as { readonly limit?: number };
      const reply = await around(
        read,
        signal,
        async (inner, fewer = limit) =>
          (offered(remote, read) as AnyRead)(
            fewer === limit ? asked : withLimit(asked, fewer),
            ...rest,
            inner,
          ),
        limit,
        asked,
      );
      (readers[read] as ((reply: unknown) => void) | undefined)?.(reply);
      return reply;
    };
    Object.defineProperty(wrapped, read, { get: () => (remote[read] === undefined ? undefined : call) });
  }
  return wrapped;
}

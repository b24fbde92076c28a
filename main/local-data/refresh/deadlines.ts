import { CloudSupabaseError } from '../../cloud/errors.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { withdrawnRead } from './source.ts';
import type { CacheRefreshSource, RefreshRead } from './source.ts';

export interface Scheduler {
  /** Answers the function that cancels the timer. */
  schedule(milliseconds: number, callback: () => void): () => void;
}

const READ_DEADLINE_MILLISECONDS = 30_000;
/** A command's answer waits for its receipt. */
const RECEIPT_READ_DEADLINE_MILLISECONDS = 5_000;

export class RefreshReadTimeoutError extends CloudSupabaseError {
  constructor() {
    super('unavailable', 'The cache refresh read timed out.');
  }
}

export const processTimers: Scheduler = {
  schedule(milliseconds, callback) {
    const timer = setTimeout(callback, milliseconds);
    timer.unref();
    return () => clearTimeout(timer);
  },
};

/** The same source, none of whose reads can hold up the refresh work for long. */
export function boundedRefreshSource(
  remote: CacheRefreshSource,
  scheduler: Scheduler = processTimers,
  readDeadline: number = READ_DEADLINE_MILLISECONDS,
  receiptDeadline: number = Math.min(readDeadline, RECEIPT_READ_DEADLINE_MILLISECONDS),
): CacheRefreshSource {
  if (![readDeadline, receiptDeadline].every((deadline) => isWholeNumberWithin(deadline, 1, Infinity))) {
    throw new Error('Refresh read deadline must be a positive integer.');
  }
  const bound = <Reply>(
    signal: AbortSignal,
    read: (signal: AbortSignal) => Promise<Reply>,
    deadline = readDeadline,
  ) => boundedRead(scheduler, deadline, signal, read);
  return {
    get checkFeedHead(): CacheRefreshSource['checkFeedHead'] {
      if (remote.checkFeedHead === undefined) return undefined;
      return (scope, known, signal) =>
        bound(signal, (inner) => offered(remote, 'checkFeedHead')(scope, known, inner));
    },
    get readFeedBootstrap(): CacheRefreshSource['readFeedBootstrap'] {
      if (remote.readFeedBootstrap === undefined) return undefined;
      return (input, signal) => bound(signal, (inner) => offered(remote, 'readFeedBootstrap')(input, inner));
    },
    get readFeedPage(): CacheRefreshSource['readFeedPage'] {
      if (remote.readFeedPage === undefined) return undefined;
      return (input, signal) => bound(signal, (inner) => offered(remote, 'readFeedPage')(input, inner));
    },
    get readReceipt(): CacheRefreshSource['readReceipt'] {
      if (remote.readReceipt === undefined) return undefined;
      return (scope, targets, signal) =>
        bound(signal, (inner) => offered(remote, 'readReceipt')(scope, targets, inner), receiptDeadline);
    },
  };
}

/** The read as it is offered now, bound to its source. */
export function offered<Read extends RefreshRead>(
  remote: CacheRefreshSource,
  read: Read,
): NonNullable<CacheRefreshSource[Read]> {
  const method = remote[read];
  if (method === undefined) throw withdrawnRead(read);
  return method.bind(remote) as NonNullable<CacheRefreshSource[Read]>;
}

/** The first of answer, deadline and cancellation decides; whatever comes later is dropped. */
async function boundedRead<Reply>(
  scheduler: Scheduler,
  deadline: number,
  signal: AbortSignal,
  read: (signal: AbortSignal) => Promise<Reply>,
): Promise<Reply> {
  signal.throwIfAborted();
  const inner = new AbortController();
  const { promise, resolve, reject } = Promise.withResolvers<Reply>();
  const stop = (reason: Error) => {
    reject(reason);
    inner.abort(reason);
  };
  const cancel = () => {
    const { reason } = signal as { readonly reason: unknown };
    stop(reason instanceof Error ? reason : new Error('The cache refresh was cancelled.'));
  };
  signal.addEventListener('abort', cancel, { once: true });
  const cancelDeadline = scheduler.schedule(deadline, () => stop(new RefreshReadTimeoutError()));
  const start = async () => {
    // A turn later, so that a cancellation in the same step costs no request.
    await Promise.resolve();
    inner.signal.throwIfAborted();
    return read(inner.signal);
  };
  start().then(resolve, reject);
  try {
    return await promise;
  } finally {
    cancelDeadline();
    signal.removeEventListener('abort', cancel);
  }
}

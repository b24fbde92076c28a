import { CloudSupabaseError } from '../../cloud/errors.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { PAGE_READS, wrapReads, type CacheRefreshSource, type RefreshRead } from './source.ts';

const READ_DEADLINE_MILLISECONDS = 30_000;
/** A page can hold megabytes. Its connection is watched byte by byte; this ends only what waits for something else. */
const PAGE_READ_DEADLINE_MILLISECONDS = 600_000;
/** A command's answer waits for its receipt. */
const RECEIPT_READ_DEADLINE_MILLISECONDS = 5_000;

class RefreshReadTimeoutError extends CloudSupabaseError {
  constructor() {
    super('unavailable', 'The cache refresh read timed out.');
  }
}

/** The same source, none of whose reads can hold up the refresh work for long. */
export function boundedRefreshSource(
  remote: CacheRefreshSource,
  scheduler: Scheduler = systemScheduler,
  readDeadline: number = READ_DEADLINE_MILLISECONDS,
  receiptDeadline: number = Math.min(readDeadline, RECEIPT_READ_DEADLINE_MILLISECONDS),
): CacheRefreshSource {
  const pageDeadline = Math.max(readDeadline, PAGE_READ_DEADLINE_MILLISECONDS);
  if (![readDeadline, receiptDeadline].every((deadline) => isWholeNumberWithin(deadline, 1, Infinity))) {
    throw new Error('Refresh read deadline must be a positive integer.');
  }
  const deadlineOf = (read: RefreshRead) =>
    read === 'readReceipt' ? receiptDeadline : PAGE_READS.has(read) ? pageDeadline : readDeadline;
  return wrapReads(remote, (read, signal, call) => boundedRead(scheduler, deadlineOf(read), signal, call));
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

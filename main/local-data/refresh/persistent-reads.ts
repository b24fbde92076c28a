import { CloudSupabaseError, ReplyTooLargeError } from '../../cloud/errors.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { sleep } from '../../support/wait.ts';
import { PAGE_READS, wrapReads, type CacheRefreshSource } from './source.ts';

/** A refresh is thousands of calls, and poor lines lose one in a hundred. */
const PAUSES = [500, 2_000, 5_000];

/** The same source, whose pages are asked for again when they are lost, and in smaller pieces when they are too large. */
export function persistentRefreshSource(
  remote: CacheRefreshSource,
  scheduler: Scheduler = systemScheduler,
): CacheRefreshSource {
  /** Large records lie side by side, so that the next page starts as small as this one ended. */
  let most = Infinity;
  return wrapReads(remote, async (read, signal, call, asked) => {
    if (!PAGE_READS.has(read)) return call(signal);
    const pauses = PAUSES.values();
    for (;;) {
      const limit = Math.min(asked, most);
      try {
        const page = await call(signal, limit);
        most = limit * 2;
        return page;
      } catch (error) {
        signal.throwIfAborted();
        if (error instanceof ReplyTooLargeError && limit > 1) {
          most = Math.floor(limit / 2);
          continue;
        }
        const pause = isLost(error) ? pauses.next().value : undefined;
        if (pause === undefined) throw error;
        await sleep(pause, signal, scheduler);
      }
    }
  });
}

/** Not what the backend itself has asked to be left alone with. */
function isLost(error: unknown): boolean {
  return (
    error instanceof CloudSupabaseError &&
    error.code === 'unavailable' &&
    error.retryAfterMilliseconds === null &&
    !(error instanceof ReplyTooLargeError)
  );
}

import type { Scheduler } from '../../support/deadline.ts';
import { CloudSupabaseError } from '../errors.ts';

/** The failure to report for a reason that need not be one. */
function sessionOperationError(reason: unknown, message = 'Session validation interrupted'): Error {
  return reason instanceof Error ? reason : new Error(message, { cause: reason });
}

/** The operation's outcome, unless the caller gives up first. The operation itself goes on for others. */
export function awaitSessionOperation<Value>(
  operation: Promise<Value>,
  signal: AbortSignal | undefined,
  message?: string,
): Promise<Value> {
  if (!signal) return operation;
  return new Promise((resolve, reject) => {
    const stop = () => reject(sessionOperationError(signal.reason, message));
    operation
      .then(resolve, (error: unknown) => reject(sessionOperationError(error, message)))
      .finally(() => signal.removeEventListener('abort', stop));
    if (signal.aborted) stop();
    else signal.addEventListener('abort', stop, { once: true });
  });
}

export async function waitForSessionRetry(
  scheduler: Scheduler,
  delayMilliseconds: number,
  signal: AbortSignal,
): Promise<void> {
  signal.throwIfAborted();
  if (delayMilliseconds <= 0) return;
  const passed = Promise.withResolvers<void>();
  const cancel = scheduler.schedule(delayMilliseconds, passed.resolve);
  await awaitSessionOperation(passed.promise, signal).finally(cancel);
}

/** True when a failed refresh cannot have used up its token. */
export function refreshWasNotSubmitted(error: unknown): boolean {
  return error instanceof CloudSupabaseError && (error.code === 'rate_limited' || error.requestNotSent);
}

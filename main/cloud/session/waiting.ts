import type { Scheduler } from '../../support/deadline.ts';
import { anySignal, raceSignal, sleep } from '../../support/wait.ts';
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
  return raceSignal(operation, signal).catch((error: unknown) => {
    throw sessionOperationError(error, message);
  });
}

export async function waitForSessionRetry(
  scheduler: Scheduler,
  delayMilliseconds: number,
  signal: AbortSignal,
  wake: AbortSignal,
): Promise<void> {
  signal.throwIfAborted();
  if (delayMilliseconds <= 0) return;
  const pause = sleep(delayMilliseconds, anySignal(signal, wake), scheduler).catch(() => undefined);
  await awaitSessionOperation(pause, signal);
}

/** True when a failed refresh cannot have used up its token. */
export function refreshWasNotSubmitted(error: unknown): boolean {
  return error instanceof CloudSupabaseError && (error.code === 'rate_limited' || error.requestNotSent);
}

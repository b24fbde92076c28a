import { systemScheduler, type Scheduler } from './deadline.ts';

/** Aborts with the first of the given signals that does. */
export function anySignal(...signals: readonly (AbortSignal | undefined)[]): AbortSignal {
  return AbortSignal.any(signals.filter((signal) => signal !== undefined));
}

/** Settles as `work` does, or rejects with the signal's reason first. The work itself goes on. */
export function raceSignal<Value>(work: Promise<Value>, signal: AbortSignal | undefined): Promise<Value> {
  if (signal === undefined) return work;
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason);
    if (signal.aborted) abort();
    else signal.addEventListener('abort', abort, { once: true });
    void work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}

/** Resolves after the delay, or rejects with the signal's reason. Does not keep the process alive. */
export async function sleep(
  delayMilliseconds: number,
  signal?: AbortSignal,
  scheduler: Scheduler = systemScheduler,
): Promise<void> {
  signal?.throwIfAborted();
  const { promise, resolve } = Promise.withResolvers<void>();
  const cancel = scheduler.schedule(delayMilliseconds, resolve);
  try {
    await raceSignal(promise, signal);
  } finally {
    cancel();
  }
}

/** True when `work` settled in time, whether it succeeded or failed. Never rejects. */
export function settlesWithin(
  work: Promise<unknown>,
  timeoutMilliseconds: number,
  scheduler: Scheduler = systemScheduler,
): Promise<boolean> {
  return new Promise((resolve) => {
    const cancel = scheduler.schedule(timeoutMilliseconds, () => resolve(false));
    const settled = () => {
      cancel();
      resolve(true);
    };
    work.then(settled, settled);
  });
}

/** The delay after so many failures in a row: `firstMs` after the first, then doubling up to `maxMs`. */
export function backoffDelay(failures: number, firstMs: number, maxMs: number): number {
  return Math.min(maxMs, firstMs * 2 ** Math.max(0, failures - 1));
}

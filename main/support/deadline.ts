export interface Scheduler {
  /** Runs the callback once after the delay, unless the returned function is called before. */
  schedule(delayMilliseconds: number, callback: () => void): () => void;
}

/** A longer delay would run out at once. */
const MAX_DELAY_MS = 2 ** 31 - 1;

/** Timers that never keep the process alive. */
export const systemScheduler: Scheduler = {
  schedule(delayMilliseconds, callback) {
    const timer = setTimeout(callback, Math.min(delayMilliseconds, MAX_DELAY_MS)).unref();
    return () => clearTimeout(timer);
  },
};

export type DeadlineSignal = typeof deadlineSignal;

/** Aborts with a "TimeoutError" after the delay, or with the reason of the first other signal that aborts. */
export function deadlineSignal(
  delayMilliseconds: number,
  signals: readonly AbortSignal[] = [],
  scheduler: Scheduler = systemScheduler,
): AbortSignal {
  const deadline = new AbortController();
  const end = (reason: unknown) => {
    cancel();
    // A long-lived signal must not collect a listener for each operation that once used it.
    for (const signal of signals) signal.removeEventListener('abort', follow);
    deadline.abort(reason);
  };
  const follow = () => {
    const aborted = signals.find((signal) => signal.aborted);
    if (aborted) end(aborted.reason);
  };
  const cancel = scheduler.schedule(delayMilliseconds, () => {
    end(new DOMException('The operation took too long.', 'TimeoutError'));
  });
  for (const signal of signals) signal.addEventListener('abort', follow);
  follow();
  return deadline.signal;
}

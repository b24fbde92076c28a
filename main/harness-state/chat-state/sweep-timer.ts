import type { Scheduler } from '../../support/deadline.ts';

/** Runs `sweep` now, and again a pause after each run has ended. Returns the function that stops it. */
export function repeatSweep(
  sweep: (isFirst: boolean) => Promise<unknown>,
  pauseMs: number,
  scheduler: Scheduler,
  onFailure: () => void,
): () => void {
  let isStopped = false;
  let cancel: (() => void) | undefined;
  const run = async (isFirst: boolean) => {
    await sweep(isFirst).catch(onFailure);
    if (!isStopped) cancel = scheduler.schedule(pauseMs, () => void run(false));
  };
  void run(true);
  return () => {
    isStopped = true;
    cancel?.();
  };
}

/*
 * Runs update checks as a chain of single timers: a cycle sets the next one only after its own
 * check and download have settled, so two cycles never overlap.
 */
import { type Scheduler, systemScheduler } from '../support/deadline.ts';
import { backoffDelay } from '../support/wait.ts';
import { blocksDownload, type DesktopUpdater } from './snapshot.ts';

const DESKTOP_UPDATE_CHECK_INTERVAL_MS = 3_600_000;
const DESKTOP_UPDATE_RETRY_INITIAL_MS = 60_000;

/** Checks and downloads at once and then every hour, sooner after a failure. Never installs. Returns its stop. */
export function startDesktopUpdateChecks(
  updater: DesktopUpdater,
  scheduler: Scheduler = systemScheduler,
): () => void {
  let stopped = false;
  let failures = 0;
  let cancelTimer: (() => void) | undefined;

  const succeeds = async (): Promise<boolean> => {
    const checked = await updater.checkForUpdate();
    // The stop may have been called during the check; then no download begins.
    const downloads = !blocksDownload(checked) && !stopped && updater.snapshot.canDownload;
    const downloadErrors = downloads ? (await updater.downloadUpdate()).errors : [];
    return checked.errors.length + downloadErrors.length === 0;
  };

  const cycle = async (): Promise<void> => {
    let delay = DESKTOP_UPDATE_CHECK_INTERVAL_MS;
    if (updater.snapshot.canCheck) {
      failures = (await succeeds().catch(() => false)) ? 0 : failures + 1;
      // Failures one, two and three wait 1, 2 and 4 minutes; the seventh waits 60, the upper
      // limit.
      if (failures > 0) delay = backoffDelay(failures, DESKTOP_UPDATE_RETRY_INITIAL_MS, delay);
    }
    // Without this test, a stop during a cycle would leave a new timer behind.
    if (!stopped) cancelTimer = scheduler.schedule(delay, () => void cycle());
  };

  void cycle();
  return () => {
    stopped = true;
    cancelTimer?.();
  };
}

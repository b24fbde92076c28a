/*
 * Builds a function that checks a navigation report and records it as info, up to a limit per
 * window of time. The count and the window live in the closure, so each recorder has a limit of
 * its own. Beyond the limit a single warning stands for the rest of the window.
 */
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { parseNavigationDiagnostic } from '../../contracts/ipc/window-reports.ts';
import type { Clock } from '../../support/clock.ts';
import { RateWindow } from './rate-window.ts';

const LIMIT = 120;
const INTERVAL_MS = 60_000;

/** Records where the member goes in the window. A refused report fails, and does not count. */
export function createNavigationRecorder(
  record: RecordDiagnostic,
  now: Clock = Date.now,
): (report: unknown) => void {
  const component = 'navigation';
  const window = new RateWindow(INTERVAL_MS, now);
  let count = 0;
  return (report) => {
    // Parsing comes first, so a report that throws changes neither the window nor the count.
    const { phase, view } = parseNavigationDiagnostic(report);
    if (window.renew()) count = 0;
    count += 1;
    if (count <= LIMIT) {
      record({ level: 'info', component, code: phase, attributes: { view } });
    } else if (count === LIMIT + 1) {
      // Only report 121 of a window arrives here; from 122 on nothing is written.
      const attributes = { limit: LIMIT, intervalMs: INTERVAL_MS };
      record({ level: 'warning', component, code: 'rate-limited', attributes });
    }
  };
}

/*
 * Takes in what the window reports of itself and turns it into diagnostic records. Navigation and
 * renderer error reports share one path that answers a recorder's exception with a fixed refusal,
 * while harness failures are parsed by a schema and recorded here directly.
 */
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { createNavigationRecorder } from '../intake/navigation.ts';
import { createRendererErrorRecorder } from '../intake/renderer-errors.ts';
import {
  DESKTOP_IPC_CHANNELS as CHANNELS,
  HARNESS_FAILURE_DIAGNOSTIC_CHANNEL,
} from '../../contracts/ipc/channels.ts';
import { HarnessFailureDiagnosticSchema } from '../../contracts/ipc/window-reports.ts';
import { ChannelRefusal, type WindowChannels } from './channels.ts';

/** What the window tells of itself: where the member goes, and what went wrong. */
export function serveReports(channels: WindowChannels, record: RecordDiagnostic, appVersion: string): void {
  const intake = (channel: string, recordReport: (report: unknown) => void, refusal: string) => {
    // The report passes through unparsed, so checking it is left to the recorder, whose exception
    // marks it as invalid.
    channels.serve(
      channel,
      (report) => report,
      (report) => {
        try {
          recordReport(report);
        } catch {
          throw new ChannelRefusal('invalid-request', refusal);
        }
        return null;
      },
    );
  };
  intake(
    CHANNELS.reportNavigation,
    createNavigationRecorder(record),
    'The navigation diagnostic was invalid.',
  );
  intake(
    CHANNELS.reportRendererError,
    createRendererErrorRecorder(record, appVersion),
    'The renderer diagnostic was invalid.',
  );
  channels.handlePlainly(HARNESS_FAILURE_DIAGNOSTIC_CHANNEL, (report) => {
    // Throws on a report that does not fit, before anything is recorded.
    const { source, operation, details } = HarnessFailureDiagnosticSchema.parse(report);
    // The details are spread last, so a field named operation among them would win.
    record({
      level: 'error',
      component: `harness-${source}`,
      code: 'operation.failed',
      attributes: { operation, ...details },
    });
  });
}

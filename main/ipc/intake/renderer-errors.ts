/*
 * Builds a function that parses an error report from the page, holds it against the errors already
 * known in this window, and records it with a fingerprint and its frames. The set of signatures is
 * the shared state: it grows with each new error and is emptied when the window renews. The limit
 * therefore caps how many different errors are recorded, not how many records are written.
 */
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { Clock } from '../../support/clock.ts';
import { sha256 } from '../../support/digest.ts';
import { parseRendererErrorReport, type RendererErrorReport } from '../../contracts/ipc/window-reports.ts';
import { RateWindow } from './rate-window.ts';

const LIMIT = 30;
const INTERVAL_MS = 60_000;

/** Records what went wrong in the page: repeats of a known error always, new ones up to a limit. */
export function createRendererErrorRecorder(
  record: RecordDiagnostic,
  appVersion: string,
  now: Clock = Date.now,
): (report: unknown) => void {
  const component = 'renderer';
  const window = new RateWindow(INTERVAL_MS, now);
  const seen = new Set<string>();
  return (value) => {
    const report = parseRendererErrorReport(value);
    // The whole parsed report is the signature, so the same error at another line or column counts
    // as a different one.
    const signature = JSON.stringify(report);
    // This has to run before the limit is checked, or a set filled in the last window would still
    // turn new errors away.
    if (window.renew()) seen.clear();
    if (!seen.has(signature) && seen.size >= LIMIT) {
      const attributes = { limit: LIMIT, intervalMs: INTERVAL_MS };
      record({ level: 'warning', component, code: 'error-rate-limited', attributes, coalesce: true });
      return;
    }
    seen.add(signature);
    // `details` keeps the fields not named here, such as `messageKind`. It is spread first below,
    // so `appVersion` and the attributes after it win over a field of the same name.
    const { kind, surface, errorName, frames, ...details } = report;
    record({
      level: isHarmless(report) ? 'warning' : 'error',
      component,
      code: kind,
      attributes: {
        ...details,
        appVersion,
        surface,
        errorName,
        fingerprint: sha256(signature).slice(0, 16),
        frameCount: frames.length,
        ...Object.fromEntries(
          frames.map(({ bundle, line, column }, index) => [`frame${index}`, `${bundle}:${line}:${column}`]),
        ),
      },
      coalesce: true,
    });
  };
}

/**
 * An `uncaught` error is harmless too when its message kind is the resize observer's loop.
 */
function isHarmless({ kind, messageKind }: RendererErrorReport): boolean {
  return kind === 'browser-event' || kind === 'resource-error' || messageKind === 'resize-observer-loop';
}

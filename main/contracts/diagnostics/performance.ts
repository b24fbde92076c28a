import type { DiagnosticAttributes, DiagnosticRequest } from './events.ts';

export const PERFORMANCE_COMPONENT = 'performance';

/** From here on a member waits noticeably long. */
const SLOW_PERFORMANCE_MS: ReadonlyMap<string, number> = new Map([
  ['chat.create', 5_000],
  ['prompt.send', 10_000],
  ['attachments.select', 5_000],
  ['attachments.stage', 10_000],
  ['tool.stages', 10_000],
]);

const MAX_DURATION_MS = 86_400_000;

/** Never throws: measuring must not disturb what is measured. */
export function recordPerformance(
  recorder: { record(request: DiagnosticRequest): unknown },
  code: string,
  measuredMs: number | null,
  attributes: DiagnosticAttributes,
): void {
  const slow = measuredMs !== null && measuredMs >= (SLOW_PERFORMANCE_MS.get(code) ?? Infinity);
  try {
    recorder.record({ level: slow ? 'warning' : 'info', component: PERFORMANCE_COMPONENT, code, attributes });
  } catch {
    // A recorder that refuses a measurement is of no concern to the operation.
  }
}

export function elapsedMilliseconds(from: number, to: number): number {
  return Math.min(Math.max(Math.round(to - from), 0), MAX_DURATION_MS);
}

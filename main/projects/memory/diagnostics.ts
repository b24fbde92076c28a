import type { DiagnosticAttributes, RecordDiagnostic } from '../../contracts/diagnostics/events.ts';

export type MemoryLog = ReturnType<typeof memoryLog>;

export function memoryLog(record: RecordDiagnostic) {
  const at =
    (level: 'info' | 'warning') =>
    (code: string, attributes: DiagnosticAttributes = {}) =>
      record({ level, component: 'project-memory', code, attributes });
  return { info: at('info'), warn: at('warning') };
}

/** Model and memory failures carry a reason code. A message may hold a path, and is never logged. */
export function failureReason(error: unknown): string {
  if (!(error instanceof Error)) return 'unknown';
  return 'reason' in error && typeof error.reason === 'string' ? error.reason : error.name;
}

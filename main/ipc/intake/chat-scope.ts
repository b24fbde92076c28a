import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import { sha256 } from '../../support/digest.ts';

export interface ScopedRecorder {
  /** Drawn anew at every start. */
  readonly runId: string;
  record(request: DiagnosticRequest): unknown;
}

/** Names a chat in the log so that it can be followed within one run and not beyond. */
export function chatScopeRef({ runId }: ScopedRecorder, sessionId: string): string {
  return sha256(`${runId}:${sessionId}`).slice(0, 16);
}

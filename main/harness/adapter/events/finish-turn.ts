/*
 * Closes a chat's turn in the turn records and builds the event that announces the end. Whether
 * the prompt may be named is worked out while the turn is still open, and only then is the turn
 * marked ended. The event is returned, not published, so the caller decides if and when listeners
 * hear of it.
 */
import type { HarnessEvent } from '../../../contracts/harness/events.ts';
import { modelFailureText } from '../../../contracts/harness/model-failures.ts';
import type { AdapterContext } from '../context.ts';
import { harnessEvent } from './harness-event.ts';
import type { TurnStatus } from './turns.ts';

const GATEWAY_FAILURES: ReadonlyMap<string, string> = new Map([
  ['gateway_authorization_rejected', 'The governed gateway authorization was rejected.'],
  ['gateway_unavailable', 'The model gateway is temporarily unavailable (HTTP 503). Please try again.'],
]);

/** Marks the turn ended and returns its announcement. */
export function finishTurn(
  { turns }: AdapterContext,
  sessionId: string,
  status: TurnStatus,
  {
    errorCode,
    namePrompt = true,
  }: { readonly errorCode?: string | null; readonly namePrompt?: boolean } = {},
): HarnessEvent {
  // A completed turn names its prompt only when that prompt's answer was seen complete.
  const isCertain =
    namePrompt && !turns.isCompacting(sessionId) && (status !== 'completed' || turns.isSuccessful(sessionId));
  // The prompt id is read after this call, so markEnded has to leave it in place.
  turns.markEnded(sessionId, status);
  const promptMessageId = isCertain ? turns.promptId(sessionId) : undefined;
  // A null code counts the same as one left out.
  const code = errorCode ?? 'execution_failed';
  const message = modelFailureText(code) ?? GATEWAY_FAILURES.get(code) ?? 'The local execution failed.';
  // An undefined prompt id leaves the field out altogether.
  return harnessEvent({
    kind: 'execution.finished',
    ...(promptMessageId !== undefined && { promptMessageId }),
    sessionId,
    status,
    error: status === 'failed' ? { code, message, correlationId: crypto.randomUUID() } : null,
  });
}

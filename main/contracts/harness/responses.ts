import type { HarnessMessage } from './messages.ts';

type AssistantResponse = {
  readonly role: string;
  readonly state: string;
  readonly summary: boolean;
  readonly completedAt: string | number | null;
  readonly finishReason: string | null;
  readonly error: unknown;
  readonly pendingWork: boolean;
};

/** Any other reason, such as "tool-calls", means that the model goes on. */
const TURN_ENDS: ReadonlySet<string | null> = new Set(['stop', 'end_turn']);

/** Whether an assistant message ended its turn successfully. */
export function isSuccessfulAssistantResponse(response: AssistantResponse): boolean {
  return (
    response.role === 'assistant' &&
    response.state === 'complete' &&
    response.completedAt !== null &&
    !response.summary &&
    !response.error &&
    !response.pendingWork &&
    TURN_ENDS.has(response.finishReason)
  );
}

export function hasPendingHarnessTools(message: HarnessMessage): boolean {
  return message.parts.some(
    (part) => part.kind === 'tool' && (part.state === 'pending' || part.state === 'running'),
  );
}

export function isFinalHarnessResponse(message: HarnessMessage): boolean {
  return isSuccessfulAssistantResponse({ ...message, pendingWork: hasPendingHarnessTools(message) });
}

/** The newest answer to a prompt; none when two share the newest time, since either could be it. */
export function latestHarnessResponse(
  messages: readonly HarnessMessage[],
  promptMessageId: string,
): HarnessMessage | undefined {
  let latest: HarnessMessage | undefined;
  let ambiguous = false;
  for (const message of responsesTo(messages, promptMessageId)) {
    if (message.summary || (latest && message.createdAt < latest.createdAt)) continue;
    ambiguous = message.createdAt === latest?.createdAt;
    latest = message;
  }
  return ambiguous ? undefined : latest;
}

/** Whether the run of a prompt has finished with an answer. */
export function isCompletedHarnessPrompt(
  messages: readonly HarnessMessage[],
  promptMessageId: string,
): boolean {
  const latest = latestHarnessResponse(messages, promptMessageId);
  return (
    latest !== undefined &&
    isFinalHarnessResponse(latest) &&
    !responsesTo(messages, promptMessageId).some(hasPendingHarnessTools)
  );
}

function responsesTo(messages: readonly HarnessMessage[], promptMessageId: string): HarnessMessage[] {
  return messages.filter(
    ({ role, parentMessageId }) => role === 'assistant' && parentMessageId === promptMessageId,
  );
}

import type { RunFacts } from '../../contracts/achievements/runs.ts';
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import type { HarnessMessage, HarnessMessagePart } from '../../contracts/harness/messages.ts';

type ToolActivity = Extract<HarnessEvent, { kind: 'tool.activity' }>;

export function successfulAssistant(message: HarnessMessage): boolean {
  const { role, state, completedAt, error, summary, finishReason } = message;
  const isFinal = finishReason === 'stop' || finishReason === 'end_turn';
  return (
    role === 'assistant' &&
    state === 'complete' &&
    completedAt !== null &&
    error === null &&
    !summary &&
    isFinal
  );
}

/** A call also completes when all that its tool answers is a failure, such as a sign-in that the member refused. */
export function isFailedCall(part: HarnessMessagePart): boolean {
  const issues = part.kind === 'tool' ? (part.issues ?? []) : [];
  return issues.some(({ status, label }) => status === 'failed' && label === null);
}

/** What a completed call proves. Null for one that names no tool. */
export function toolFacts({
  mcpToolId,
  mcpServerId,
  nativeTool,
  source,
}: ToolActivity): Partial<RunFacts> | null {
  const connectorServerIds = source === 'external_mcp' && mcpServerId !== null ? [mcpServerId] : [];
  // The tools of a connector that nobody has reviewed have no ids, and count as one.
  const identity = mcpToolId ?? (nativeTool && `native:${nativeTool}`) ?? connectorServerIds[0];
  if (!identity) return null;
  return {
    completedToolIds: [identity],
    connectorServerIds,
    connectorUsed: connectorServerIds.length > 0,
    fileRead: nativeTool === 'read',
    fileWrite: nativeTool === 'write' || nativeTool === 'edit' || nativeTool === 'apply_patch',
    shellCommand: nativeTool === 'bash',
    webSearch: nativeTool === 'websearch',
    skillUsed: nativeTool === 'skill',
  };
}

/** How a chat's newest messages say that a prompt ended. Null while it may still be answered. */
export function endInHistory(
  promptId: string,
  messages: readonly HarnessMessage[],
): 'completed' | 'failed' | 'cancelled' | null {
  const replies = messages.filter(
    ({ role, parentMessageId }) => role === 'assistant' && parentMessageId === promptId,
  );
  if (replies.some(successfulAssistant)) return 'completed';
  if (replies.some(hasEnded)) return 'failed';
  const prompts = messages.filter(({ role }) => role === 'user');
  const prompt = prompts.find(({ id }) => id === promptId);
  // The chat is gone or has moved on. Left open, such runs would one day fill the store's limit.
  if (!prompt) return 'cancelled';
  return prompts.some(({ createdAt }) => Date.parse(createdAt) > Date.parse(prompt.createdAt))
    ? 'cancelled'
    : null;
}

function hasEnded({ state, completedAt, finishReason }: HarnessMessage): boolean {
  if (state !== 'complete') return state !== 'streaming';
  return completedAt !== null && finishReason !== null && finishReason !== 'tool-calls';
}

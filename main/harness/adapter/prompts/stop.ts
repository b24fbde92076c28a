/*
 * Stops a chat's turn and, unless the request keeps them, those of its direct subagents. Each stop
 * is recorded before the engine is asked, and taken back if the engine fails to interrupt. The
 * shared turns object tells which prompt is active and whether its end was announced, and that
 * decides what is recorded.
 */
import {
  OpenCodeHarnessError,
  OpenCodeInterruptCleanupError,
  toOpenCodeHarnessError,
} from '../../../contracts/harness/failures.ts';
import { CancelHarnessPromptRequestSchema } from '../../../contracts/harness/prompts.ts';
import { subagentCompletionPromptId } from '../../../support/subagent-prompt-id.ts';
import { recordStop } from '../chat-state.ts';
import type { AdapterContext } from '../context.ts';
import { assertVersions } from '../guards.ts';
import { refreshInteractionState } from '../interactions.ts';

export async function cancelPrompt(context: AdapterContext, input: unknown): Promise<void> {
  try {
    const { sessionId, messageId, keepsSubagents } = CancelHarnessPromptRequestSchema.parse(input);
    assertVersions(context.options);
    await context.bindings.require(sessionId);
    // stopSubagents reports the failure of a single subagent itself, so it does not make the
    // member's own stop fail.
    await Promise.all([
      interrupt(context, sessionId, messageId),
      keepsSubagents ? undefined : stopSubagents(context, sessionId),
    ]);
    context.questions.finish(sessionId);
    await refreshInteractionState(context, sessionId);
  } catch (error) {
    context.report('cancelPrompt', error);
    const { code, correlationId } = toOpenCodeHarnessError(error);
    throw new OpenCodeHarnessError(code === 'harness_unavailable' ? 'cancel_failed' : code, correlationId);
  }
}

/** In the background they would go on, and each result would set the chat to work again. */
export async function stopSubagents(context: AdapterContext, parentId: string): Promise<void> {
  const { turns, bindings } = context;
  const stop = async (sessionId: string) => {
    const promptId = turns.promptId(sessionId);
    const binding = await bindings.find(sessionId);
    // Only subagents directly under this parent are stopped; other chats with a known turn are
    // passed over.
    if (promptId === undefined || !binding?.isSubagent || binding.parentSessionId !== parentId) return;
    const stopMark = subagentCompletionPromptId(promptId);
    // A subagent that has ended has nothing left to interrupt, but the stop is still recorded
    // under the id of its result.
    if (turns.ended(sessionId)) await recordStop(context, sessionId, stopMark);
    else await interrupt(context, sessionId, promptId, stopMark);
  };
  const report = (error: unknown) => context.report('cancelSubagent', error);
  await Promise.all(turns.chats().map((sessionId) => stop(sessionId).catch(report)));
}

/** The chat's binding records the stop under `stopMark`, or else under the prompt. */
async function interrupt(
  context: AdapterContext,
  sessionId: string,
  messageId: string,
  stopMark?: string,
): Promise<void> {
  const { turns } = context;
  const promptId = promptToStop(context, sessionId, messageId);
  // This stop must stay, whatever the model still begins.
  turns.forgetRefusal(sessionId);
  const undo =
    promptId === undefined ? undefined : await recordStop(context, sessionId, stopMark ?? promptId);
  // Asked again because the turn may have ended while the stop was being recorded.
  if (promptId !== undefined && !turns.hasEnded(sessionId, promptId)) turns.markStopped(sessionId, promptId);
  try {
    context.computerUse.revoke(sessionId);
    await context.toolApprovals.clear(sessionId, { descendants: true });
    await context.transport.interrupt({ sessionId, messageId });
  } catch (error) {
    // With this error the stop stays recorded and the questions are closed, though the caller
    // still gets the error. After any other error the turn goes on, so the mark and the record are
    // withdrawn.
    if (error instanceof OpenCodeInterruptCleanupError) context.questions.finish(sessionId);
    else {
      turns.markStopped(sessionId, undefined);
      await undo?.();
    }
    throw error;
  }
}

/** Undefined when the stop came too late: a turn whose end was announced keeps that end. */
function promptToStop({ turns, attribution }: AdapterContext, sessionId: string, messageId: string) {
  // While a turn runs, its own prompt is recorded even if the request names another message, such
  // as the answer.
  if (!turns.ended(sessionId)) return turns.promptId(sessionId) ?? messageId;
  const named = attribution.promptOf(sessionId, messageId) ?? messageId;
  return turns.hasEnded(sessionId, named) ? undefined : named;
}

/*
 * Gives back what a prompt consisted of, so that it can be edited or used again. restorePrompt
 * checks the request and the chat's binding, then sentPrompt prefers the saved snapshot and falls
 * back to the engine's message. The answer to a late question also starts from sentPrompt.
 */
import type { HarnessSessionBinding } from '../../../contracts/harness/bindings.ts';
import { OpenCodeHarnessError } from '../../../contracts/harness/failures.ts';
import type { HarnessMessageId } from '../../../contracts/harness/identifiers.ts';
import {
  HarnessPromptSnapshotSchema,
  RestoreHarnessPromptRequestSchema,
  type HarnessPromptSnapshot,
} from '../../../contracts/harness/prompts.ts';
import type { AdapterContext } from '../context.ts';
import { assertBoundary } from '../guards.ts';
import { toMessage } from '../messages.ts';

export async function restorePrompt(context: AdapterContext, input: unknown): Promise<HarnessPromptSnapshot> {
  const { sessionId, messageId } = RestoreHarnessPromptRequestSchema.parse(input);
  return sentPrompt(context, await context.bindings.require(sessionId), messageId);
}

/** The saved copy of a prompt, or what its message still tells. */
export async function sentPrompt(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  messageId: HarnessMessageId,
): Promise<HarnessPromptSnapshot> {
  const { organizationId, sessionId } = binding;
  const saved = await context.options.promptSnapshots.get({ organizationId, sessionId, messageId });
  if (saved) {
    // The store is asked by these ids, and its answer must carry the same ones, so that one chat's
    // prompt cannot appear in another.
    assertBoundary(saved.sessionId === sessionId && saved.messageId === messageId);
    return HarnessPromptSnapshotSchema.parse(saved);
  }
  const message = await toMessage(
    context,
    binding,
    await context.transport.getMessage({ sessionId, messageId }),
  );
  // The id of an answer is refused as well: only what a user sent can be restored.
  if (message.role !== 'user' || message.id !== messageId) throw new OpenCodeHarnessError('not_found');
  // The message does not tell the model, skills or connectors, so these stay null or empty.
  // promptSelection relies on the null model to go on to the parent chat. Synthetic text is left
  // out because the member did not write it.
  return HarnessPromptSnapshotSchema.parse({
    schemaVersion: 1,
    sessionId,
    messageId,
    text: message.parts.map((part) => (part.kind === 'text' && !part.synthetic ? part.text : '')).join(''),
    attachmentHandleIds: message.parts.flatMap((part) =>
      part.kind === 'attachment' ? part.attachmentHandleId : [],
    ),
    workspaceReferenceIds: [],
    selectedModelId: null,
    selectedAgent: message.agentName,
    modelVariant: null,
    skillSelections: [],
    connectorServerIds: [],
  });
}

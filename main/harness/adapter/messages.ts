// Transport messages as the records that a chat shows.
import { z } from 'zod';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { HarnessMessagePartIdSchema } from '../../contracts/harness/identifiers.ts';
import {
  HarnessMessageSchema,
  MAX_MESSAGE_PARTS,
  type HarnessMessage,
  type HarnessMessagePart,
} from '../../contracts/harness/messages.ts';
import { redactCredentialLikeContent } from '../../contracts/safety/credentials.ts';
import { subagentCompletionPromptId } from '../../support/subagent-prompt-id.ts';
import type { TransportMessage, TransportPart } from '../engine-transport.ts';
import type { AdapterContext } from './context.ts';
import { assertInChat } from './guards.ts';
import { toPart } from './parts.ts';
import { canonicalTimestamp, optionalTimestamp } from './session-records.ts';

/**
 * Also the end test of listAllTransportMessages: a page with fewer messages is taken as the start
 * of the history.
 */
const HISTORY_PAGE_SIZE = 200;
/**
 * Bounds the walk through a very long chat: 50 pages of 200 make the 10,000, and older messages
 * are left out without an error.
 */
const MAX_HISTORY_PAGES = 50;

/** One page, oldest first. */
export async function newestMessages(
  { transport }: AdapterContext,
  sessionId: string,
  limit: number,
  beforeMessageId: string | null = null,
): Promise<readonly TransportMessage[]> {
  const page = await transport.listMessages({ sessionId, limit, beforeMessageId });
  assertInChat(sessionId, page);
  return page;
}

/** The newest 10,000 at most, oldest first. */
export async function listAllTransportMessages(
  context: AdapterContext,
  sessionId: string,
): Promise<TransportMessage[]> {
  // Each request goes further back, so its page is put in front and pages[0] is the oldest so far.
  // The first message of that page is the next cursor; in the first round there is none, and the
  // default null asks for the newest page. With 450 messages the pages hold 200, 200 and 50, and
  // the short one ends the loop. With exactly 400, a third, empty page ends it.
  const pages: (readonly TransportMessage[])[] = [];
  do {
    pages.unshift(await newestMessages(context, sessionId, HISTORY_PAGE_SIZE, pages[0]?.[0]?.id));
  } while (pages[0]!.length >= HISTORY_PAGE_SIZE && pages.length < MAX_HISTORY_PAGES);
  return pages.flat();
}

/** An answer that the member stopped shows as cancelled, not as a failure. */
export function isManualInterruption(
  { cancelledMessageId }: HarnessSessionBinding,
  message: TransportMessage,
): boolean {
  // An answer that completed without error but with tool calls as its finish reason counts too,
  // since the model had yet to go on from their results.
  const cutShort =
    message.state === 'interrupted' ||
    (message.state === 'complete' && !message.error && message.finishReason === 'tool-calls');
  if (message.role !== 'assistant' || !cutShort || cancelledMessageId === undefined) return false;
  const { id, parentMessageId: promptId, state } = message;
  // A subagent that was stopped with its parent keeps the id under which the parent would have got its result.
  const resultId = state === 'interrupted' && promptId !== null && subagentCompletionPromptId(promptId);
  // The stop may be recorded under the answer, its prompt, or the id derived from that prompt, as
  // stopSubagents does. An interrupted answer that matches none of them keeps its own state.
  return [id, promptId, resultId].includes(cancelledMessageId);
}

export function toMessages(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  messages: readonly TransportMessage[],
): Promise<HarnessMessage[]> {
  return Promise.all(messages.map((message) => toMessage(context, binding, message)));
}

/** A part that cannot be shown never costs the whole message: it becomes a part of kind "unknown". */
export async function toMessage(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  message: TransportMessage,
): Promise<HarnessMessage> {
  assertInChat(binding.sessionId, [message]);
  const projected = await Promise.all(
    message.parts.slice(0, MAX_MESSAGE_PARTS).map((part) => readablePart(context, binding, message, part)),
  );
  const parts = projected.filter((part) => part !== undefined);
  const stopped = isManualInterruption(binding, message);
  const fields = redactCredentialLikeContent({
    schemaVersion: 1,
    id: message.id,
    sessionId: binding.sessionId,
    parentMessageId: message.parentMessageId,
    role: message.role,
    state: stopped ? 'cancelled' : message.state,
    agentName: message.agentName,
    modelId: message.modelId,
    createdAt: canonicalTimestamp(message.createdAtMs),
    completedAt: optionalTimestamp(message.completedAtMs),
    finishReason: message.finishReason,
    tokenUsage: message.tokens,
    error: stopped ? null : message.error,
    summary: message.summary,
  });
  const { data, error } = HarnessMessageSchema.safeParse({ ...fields, parts });
  if (data) return data;
  // An issue path such as ['parts', 3, 'text'] yields 3. The indexes belong to the filtered list,
  // not to message.parts, so the replacement below must map over the same list.
  const offending = new Set(
    error.issues.filter(({ path }) => path[0] === 'parts').map(({ path }) => path[1]),
  );
  // A fault in another field cannot be mended by replacing parts, so the message is refused.
  if (offending.size === 0) throw error;
  context.report('messagePart', error);
  return HarnessMessageSchema.parse({
    ...fields,
    parts: parts.map((part, index) => (offending.has(index) ? unreadablePart(part.id, part.kind) : part)),
  });
}

async function readablePart(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  message: TransportMessage,
  part: TransportPart,
): Promise<HarnessMessagePart | undefined> {
  try {
    const projected = await toPart(context, binding, part, message.role === 'user' ? 'input' : 'output');
    return context.observations.part(binding.sessionId, message.id, projected);
  } catch (error) {
    // Only a failed validation is a fault of the part itself. Other errors, such as those of a
    // binding lookup, must reach the caller.
    if (!(error instanceof z.core.$ZodError)) throw error;
    context.report('messagePart', error);
    // A placeholder needs a valid id too; without one the part is undefined and toMessage drops
    // it.
    const id = HarnessMessagePartIdSchema.safeParse(part.id).data;
    return id && unreadablePart(id, part.type);
  }
}

function unreadablePart(id: HarnessMessagePart['id'], sourceType: string): HarnessMessagePart {
  return { kind: 'unknown', id, sourceType, displaySummary: '' };
}

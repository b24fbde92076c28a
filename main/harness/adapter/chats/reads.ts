import type { HarnessMessage } from '../../../contracts/harness/messages.ts';
import {
  ListHarnessMessagesRequestSchema,
  ReadHarnessSessionInteractionRequestSchema,
} from '../../../contracts/harness/prompts.ts';
import { HarnessTodoSnapshotSchema, type HarnessTodoSnapshot } from '../../../contracts/harness/todos.ts';
import type { HarnessContextUsage } from '../../../contracts/harness/usage.ts';
import { redactCredentialLikeValues } from '../../../contracts/safety/credentials.ts';
import { cutText } from '../../../contracts/values/text.ts';
import type { TransportTodoItem } from '../../engine-transport.ts';
import { now } from '../chat-state.ts';
import type { AdapterContext } from '../context.ts';
import { assertVersions } from '../guards.ts';
import { newestMessages, toMessages } from '../messages.ts';

export async function listMessages(context: AdapterContext, input: unknown): Promise<HarnessMessage[]> {
  const { sessionId, limit, beforeMessageId } = ListHarnessMessagesRequestSchema.parse(input);
  assertVersions(context.options);
  const binding = await context.bindings.require(sessionId);
  // A Set keeps the first position of a value that is added again, so the id is deleted first to
  // move it to the end: with A, B, C held, reading A gives B, C, A. This runs after the binding
  // lookup, so an id that fails there is not recorded.
  context.observedSessions.delete(sessionId);
  context.observedSessions.add(sessionId);
  return toMessages(context, binding, await newestMessages(context, sessionId, limit, beforeMessageId));
}

export async function getContextUsage(context: AdapterContext, input: unknown): Promise<HarnessContextUsage> {
  const { sessionId } = ReadHarnessSessionInteractionRequestSchema.parse(input);
  await context.bindings.require(sessionId);
  return context.accounting.read(sessionId);
}

export async function getTodos(context: AdapterContext, input: unknown): Promise<HarnessTodoSnapshot> {
  const { sessionId } = ReadHarnessSessionInteractionRequestSchema.parse(input);
  await context.bindings.require(sessionId);
  return toTodos(sessionId, await context.transport.getTodos({ sessionId }), 0, now(context));
}

/** A model writes the items: one that is blank, too long or holds a credential must not hide the list. */
export function toTodos(
  sessionId: string,
  todos: readonly TransportTodoItem[],
  revision: number,
  updatedAt: string,
): HarnessTodoSnapshot {
  // Redaction comes before the cut, because a credential cut in half might no longer be
  // recognised. Trimming also comes first, so outer blanks do not use up the 2000 limit, and an
  // item of blanks alone becomes empty and is filtered out before the schema sees it.
  const items = todos
    .map((todo) => ({ ...todo, content: cutText(redactCredentialLikeValues(todo.content).trim(), 2000) }))
    .filter(({ content }) => content !== '');
  return HarnessTodoSnapshotSchema.parse({ schemaVersion: 1, sessionId, revision, updatedAt, items });
}

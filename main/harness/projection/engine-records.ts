// The engine's records as transport records. A record of the wrong shape throws, and the caller drops it.
import type {
  EngineMessageInfo,
  EnginePermissionRequest,
  EngineQuestionRequest,
  EngineSession,
  EngineTodo,
} from '../../contracts/engine/parts.ts';
import { MAX_MESSAGE_PARTS } from '../../contracts/harness/messages.ts';
import {
  isOpenCodeConversationPart,
  MAX_QUESTION_ENTRIES,
  projectOpenCodePart,
  type ProjectablePart,
} from './parts.ts';
import { publicError } from './public-error.ts';
import type {
  TransportApproval,
  TransportMessage,
  TransportQuestion,
  TransportSession,
  TransportTodoItem,
} from './records.ts';

const MAX_TODOS = 200;
const MAX_APPROVAL_PATTERNS = 64;

/**
 * Optional engine fields become null, so the keys of a transport session are there whether or not
 * the engine set them.
 */
export function projectOpenCodeSession({
  id,
  parentID,
  title,
  time,
  revert,
}: EngineSession): TransportSession {
  return {
    id,
    parentId: parentID ?? null,
    title,
    createdAtMs: time.created,
    updatedAtMs: time.updated,
    archivedAtMs: time.archived ?? null,
    revertedMessageId: revert?.messageID ?? null,
  };
}

export function projectOpenCodeMessage(
  info: EngineMessageInfo,
  parts: readonly ProjectablePart[],
): TransportMessage {
  // The cap on parts applies before the filter, so parts that aren't conversation use up places
  // and the result may be shorter than the cap. Empty agent, provider and model names become null.
  const common = {
    id: info.id,
    sessionId: info.sessionID,
    role: info.role,
    parts: parts.slice(0, MAX_MESSAGE_PARTS).filter(isOpenCodeConversationPart).map(projectOpenCodePart),
    agentName: info.agent || null,
    createdAtMs: info.time.created,
  };
  // A user's message is complete as soon as it exists, so its creation time also serves as its
  // completion time.
  if (info.role === 'user') {
    return {
      ...common,
      parentMessageId: null,
      state: 'complete',
      providerId: info.model.providerID || null,
      modelId: info.model.modelID || null,
      completedAtMs: info.time.created,
      finishReason: null,
      tokens: null,
      error: null,
      summary: false,
    };
  }
  const { input, output, reasoning, cache } = info.tokens;
  const completedAtMs = info.time.completed ?? null;
  const failedState = info.error?.name === 'MessageAbortedError' ? 'interrupted' : 'failed';
  // An error outranks the completion time: a message with both is interrupted or failed, never
  // complete. Without an error, a missing completion time means that it is still streaming.
  return {
    ...common,
    parentMessageId: info.parentID || null,
    state: info.error ? failedState : completedAtMs === null ? 'streaming' : 'complete',
    providerId: info.providerID || null,
    modelId: info.modelID || null,
    completedAtMs,
    finishReason: info.finish ?? null,
    tokens: { input, output, reasoning, cacheRead: cache.read, cacheWrite: cache.write },
    error: publicError(info.error),
    summary: info.summary === true,
  };
}

/**
 * Only the first 200 are kept, in the engine's order. That order matters because the index is part
 * of the id.
 */
export function projectOpenCodeTodos(todos: readonly EngineTodo[]): TransportTodoItem[] {
  return todos.slice(0, MAX_TODOS).map(({ content, status, priority }, index) => ({
    id: todoId(content, index),
    content,
    status,
    priority,
  }));
}

/** FNV-1a over the code points: a todo keeps its id while its text and place stay. */
function todoId(content: string, index: number): string {
  let hash = 2_166_136_261;
  for (const character of content) hash = Math.imul(hash ^ character.codePointAt(0)!, 16_777_619);
  return `todo_${(hash >>> 0).toString(36)}_${index.toString(36)}`;
}

/** Cut to what a card can hold, for events and listings alike. */
export function projectOpenCodeQuestion(
  { id, sessionID, tool, questions }: EngineQuestionRequest,
  observedAtMs: number,
): TransportQuestion {
  // The creation time is when the request was observed. Missing flags get opposite defaults:
  // `multiple` is off unless true, and `custom` is on unless false.
  return {
    id,
    sessionId: sessionID,
    messageId: tool?.messageID ?? null,
    callId: tool?.callID ?? null,
    createdAtMs: observedAtMs,
    questions: questions
      .slice(0, MAX_QUESTION_ENTRIES)
      .map(({ header, question, options, multiple, custom }) => ({
        header,
        question,
        options: options.slice(0, MAX_QUESTION_ENTRIES),
        multiple: multiple === true,
        custom: custom !== false,
      })),
  };
}

/**
 * The permission's name serves as both action and title. Patterns stop at 64, and the metadata is
 * passed on as it came. A request that no tool call made has null message and call ids.
 */
export function projectOpenCodeApproval(
  { id, sessionID, tool, permission, patterns, metadata }: EnginePermissionRequest,
  observedAtMs: number,
): TransportApproval {
  return {
    type: 'approval.requested',
    sessionId: sessionID,
    approvalId: id,
    messageId: tool?.messageID ?? null,
    callId: tool?.callID ?? null,
    action: permission,
    title: permission,
    patterns: patterns.slice(0, MAX_APPROVAL_PATTERNS),
    metadata,
    createdAtMs: observedAtMs,
  };
}

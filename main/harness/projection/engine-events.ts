import type { EngineEvent } from '../../contracts/engine/events.ts';
import type { EngineError } from '../../contracts/engine/parts.ts';
import {
  projectOpenCodeApproval,
  projectOpenCodeMessage,
  projectOpenCodeQuestion,
  projectOpenCodeSession,
  projectOpenCodeTodos,
} from './engine-records.ts';
import { isOpenCodeConversationPart, projectOpenCodePart } from './parts.ts';
import { executionErrorCode } from './public-error.ts';
import type { TransportEvent } from './records.ts';

const RUN_STATES = { idle: 'idle', retry: 'retrying', busy: 'running' } as const;

/** One engine event as none, one or two transport events. */
export function projectOpenCodeGlobalEvent(
  { type, properties: data }: EngineEvent,
  observedAtMs: number,
): TransportEvent[] {
  switch (type) {
    case 'session.created':
    case 'session.updated':
      return [{ type: 'session.upserted', session: projectOpenCodeSession(data.info) }];
    case 'session.deleted':
      return [{ type, sessionId: data.info.id }];
    case 'session.status':
      return [{ type: 'session.state', sessionId: data.sessionID, state: RUN_STATES[data.status.type] }];
    case 'session.compacted': {
      // The event's arrival is all that is used here: completion, automatic and no error are
      // constants.
      const compaction = { state: 'completed', automatic: true, error: null } as const;
      return [{ type: 'compaction.updated', sessionId: data.sessionID, ...compaction }];
    }
    case 'session.error':
      // An overflow was announced with its message.
      return data.sessionID && !isOverflow(data.error) ? [executionFailed(data.sessionID, data.error)] : [];
    case 'message.updated': {
      const { info } = data;
      // Projected with an empty part list; parts are reported by their own `message.part` events.
      const upserted = { type: 'message.upserted', message: projectOpenCodeMessage(info, []) } as const;
      // The message goes first, so a consumer already has it when the failure arrives.
      return info.role === 'assistant' && isOverflow(info.error)
        ? [upserted, executionFailed(info.sessionID, info.error)]
        : [upserted];
    }
    case 'message.removed':
      return [{ type, sessionId: data.sessionID, messageId: data.messageID }];
    case 'message.part.updated': {
      if (!isOpenCodeConversationPart(data.part)) return [];
      const { sessionID: sessionId, messageID: messageId } = data.part;
      return [{ type: 'message.part.upserted', sessionId, messageId, part: projectOpenCodePart(data.part) }];
    }
    case 'message.part.removed':
      return [{ type, sessionId: data.sessionID, messageId: data.messageID, partId: data.partID }];
    case 'message.part.delta': {
      const { sessionID: sessionId, messageID: messageId, partID: partId, field, delta } = data;
      // Only these two fields are streamed; a delta for another field is dropped.
      if (field !== 'text' && field !== 'reasoning') return [];
      const channel = field === 'text' ? 'text' : 'thinking';
      return [{ type: 'message.delta', sessionId, messageId, partId, channel, delta }];
    }
    case 'permission.asked':
      return [projectOpenCodeApproval(data, observedAtMs)];
    case 'permission.replied':
      return [
        {
          type: 'approval.resolved',
          sessionId: data.sessionID,
          approvalId: data.requestID,
          response: data.reply,
        },
      ];
    case 'question.asked':
      return [{ type: 'question.requested', question: projectOpenCodeQuestion(data, observedAtMs) }];
    case 'question.replied':
    case 'question.rejected': {
      const question = {
        type: 'question.resolved',
        sessionId: data.sessionID,
        questionId: data.requestID,
      } as const;
      // The presence of `answers` tells a reply from a rejection and narrows the type. A rejection
      // still carries an empty list, so both results have the same shape.
      return 'answers' in data
        ? [{ ...question, resolution: 'answered', answers: data.answers }]
        : [{ ...question, resolution: 'rejected', answers: [] }];
    }
    case 'todo.updated': {
      const items = projectOpenCodeTodos(data.todos);
      // The revision is a constant here, so it can't tell which of two lists is newer; the
      // observation time is the value that varies.
      return [{ type, sessionId: data.sessionID, revision: 0, updatedAtMs: observedAtMs, items }];
    }
    default:
      // An event type not listed above is ignored rather than treated as an error.
      return [];
  }
}

function isOverflow(error: EngineError | undefined): boolean {
  return error?.name === 'ContextOverflowError';
}

/**
 * An abort counts as cancelled and has no error code. Any other error, and also a missing one,
 * counts as failed and takes its code from `executionErrorCode`.
 */
function executionFailed(sessionId: string, error: EngineError | undefined): TransportEvent {
  return error?.name === 'MessageAbortedError'
    ? { type: 'execution.failed', sessionId, failureKind: 'cancelled', errorCode: null }
    : { type: 'execution.failed', sessionId, failureKind: 'failed', errorCode: executionErrorCode(error) };
}

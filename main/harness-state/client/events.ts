/*
 * Decides what becomes of an event from the engine: it goes on as parsed, is replaced by a short
 * notice, or is dropped. The notice still has to name its chat, which is why the session id can be
 * read from an event of each kind.
 */
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import type { HarnessSessionId } from '../../contracts/harness/identifiers.ts';
import { parseHarnessEvent } from '../../contracts/ipc/harness-requests.ts';
import { MAX_HARNESS_EVENT_JSON_CHARS } from '../../contracts/ipc/limits.ts';

export function harnessEventSessionId(event: HarnessEvent): HarnessSessionId {
  switch (event.kind) {
    case 'session.upserted':
      return event.session.id;
    case 'message.upserted':
      return event.message.sessionId;
    case 'approval.requested':
      return event.approval.sessionId;
    case 'question.requested':
      return event.question.sessionId;
    case 'todo.updated':
      return event.todo.sessionId;
    case 'context.updated':
      return event.usage.sessionId;
    default:
      return event.sessionId;
  }
}

/** Null for an invalid event. One that is too large to send has its listeners read the chat again instead. */
export function deliverableEvent(event: HarnessEvent): HarnessEvent | null {
  try {
    return parseHarnessEvent(event);
  } catch {
    // Reached when parsing failed. An event within the limit was refused for something other than
    // its size, so it is dropped.
    if (JSON.stringify(event).length <= MAX_HARNESS_EVENT_JSON_CHARS) return null;
    return { schemaVersion: 1, kind: 'session.invalidated', sessionId: harnessEventSessionId(event) };
  }
}

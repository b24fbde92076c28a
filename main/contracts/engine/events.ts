/*
 * Types the events that the engine streams, for one folder or for all. A single map ties each
 * event name to its properties, the union of events is derived from that map, and the global
 * stream wraps the same union together with a folder. Apart from the two paths these are types
 * only, so nothing here checks an event at run time.
 */
import type {
  EngineError,
  EngineMessageInfo,
  EnginePart,
  EnginePermissionRequest,
  EngineQuestionRequest,
  EngineSession,
  EngineTodo,
  PermissionReply,
  SessionStatus,
} from './parts.ts';

/** Server-sent events of one folder (`?directory=`), each an `EngineEvent`. */
export const FOLDER_EVENTS_PATH = '/events';
/** Server-sent events of all folders, each an `EngineGlobalEvent`. */
export const GLOBAL_EVENTS_PATH = '/global/events';

interface EventProperties {
  /** The first event of both streams. */
  'server.connected': Record<string, never>;
  'session.created': { info: EngineSession };
  'session.updated': { info: EngineSession };
  'session.deleted': { info: EngineSession };
  'session.status': { sessionID: string; status: SessionStatus };
  'session.compacted': { sessionID: string };
  'session.error': { sessionID?: string; error: EngineError };
  'message.updated': { info: EngineMessageInfo };
  'message.removed': { sessionID: string; messageID: string };
  'message.part.updated': { part: EnginePart };
  'message.part.removed': { sessionID: string; messageID: string; partID: string };
  'message.part.delta': {
    sessionID: string;
    messageID: string;
    partID: string;
    field: 'text' | 'reasoning';
    delta: string;
  };
  'permission.asked': EnginePermissionRequest;
  'permission.replied': { sessionID: string; requestID: string; reply: PermissionReply };
  'question.asked': EngineQuestionRequest;
  'question.replied': { sessionID: string; requestID: string; answers: string[][] };
  'question.rejected': { sessionID: string; requestID: string };
  'todo.updated': { sessionID: string; todos: EngineTodo[] };
}

/**
 * Turns each entry of the map into a pair of `type` and `properties`, then joins the pairs into a
 * union. Testing `type` thus narrows `properties`: after "session.compacted" only `sessionID` is
 * left. A new entry in the map joins by itself.
 */
export type EngineEvent = {
  [Type in keyof EventProperties]: { readonly type: Type; readonly properties: EventProperties[Type] };
}[keyof EventProperties];

export interface EngineGlobalEvent {
  /** Absent in the greeting. */
  readonly directory?: string;
  readonly payload: EngineEvent;
}

// Builds the stored messages of a plan chat, and projects them for the harness.
import { randomUUID } from 'node:crypto';
import { promptNoteText } from '../../contracts/chat/prompt-note.ts';
import type { EngineToolState } from '../../contracts/engine/parts.ts';
import type { TransportMessage, TransportPart, TransportPrompt } from '../../harness/engine-transport.ts';
import { projectOpenCodePart } from '../../harness/transport.ts';
import type { RawToolPart, StoredMessage, StoredPart } from '../records/record.ts';
import type { PlanToolUpdate, PlanTurnStatus } from '../runners/runner.ts';

/**
 * How a turn's status is written into its reply by `markEnded`.
 */
const ENDINGS = {
  completed: { state: 'complete', finishReason: 'stop' },
  cancelled: { state: 'cancelled', finishReason: 'cancelled' },
  failed: { state: 'failed', finishReason: 'error' },
} as const;

/**
 * The ids are random and say nothing about order; messages are ordered by `createdAtMs`.
 */
export function newId(prefix: 'msg' | 'prt' | 'que'): string {
  return `${prefix}_${randomUUID()}`;
}

export function project(message: StoredMessage): TransportMessage {
  return { ...message, parts: message.parts.map(projectPart) };
}

/**
 * Tool calls are stored in the engine's raw form and converted on reading; the other parts already
 * have the projected shape.
 */
export function projectPart(part: StoredPart): TransportPart {
  return part.type === 'raw-tool' ? projectOpenCodePart(part.raw) : part;
}

/**
 * `completedAtMs` is null while the text is still being written.
 */
export function textPart(id: string, text: string, startedAtMs: number, completedAtMs: number | null) {
  return { type: 'text', id, text, synthetic: false, ignored: false, startedAtMs, completedAtMs } as const;
}

/**
 * A member's message is complete from the start, so both times are the same.
 */
export function memberMessage(
  fields: Pick<StoredMessage, 'id' | 'sessionId' | 'parts' | 'agentName' | 'providerId' | 'modelId'>,
  now: number,
): StoredMessage {
  return {
    ...fields,
    parentMessageId: null,
    role: 'user',
    state: 'complete',
    createdAtMs: now,
    completedAtMs: now,
    finishReason: null,
    tokens: null,
    error: null,
    summary: false,
  };
}

export function promptMessage(prompt: TransportPrompt, now: number): StoredMessage {
  const { sessionId, messageId, text, note, files, model, agent } = prompt;
  const parts: StoredPart[] = [textPart(newId('prt'), text, now, now)];
  // The note is a part of its own, marked synthetic to set it apart from what the member typed.
  if (note) parts.push({ ...textPart(newId('prt'), promptNoteText(note), now, now), synthetic: true });
  for (const { uri, mimeType, displayName } of files) {
    parts.push({ type: 'file', id: newId('prt'), uri, mimeType, displayName });
  }
  // Keeps the id that the sender chose, if there is one, so the sender can recognise the stored
  // message.
  return memberMessage({ id: messageId ?? newId('msg'), sessionId, parts, agentName: agent, ...model }, now);
}

/** Messages are ordered by time, so a new one must be later than all that stand before it. */
export function timeAfter(messages: readonly StoredMessage[], now: number): number {
  // With messages at 10 and 12 and a clock at 5 the result is 13; an empty chat gives the clock's
  // time.
  return messages.reduce((time, { createdAtMs }) => Math.max(time, createdAtMs + 1), now);
}

/**
 * Takes session, agent and model from the prompt and by default stands 1 ms after it, so the two
 * sort correctly even when created at once.
 */
export function openReply(prompt: StoredMessage, createdAtMs = prompt.createdAtMs + 1): StoredMessage {
  return {
    ...prompt,
    id: newId('msg'),
    parentMessageId: prompt.id,
    role: 'assistant',
    parts: [],
    state: 'streaming',
    createdAtMs,
    completedAtMs: null,
  };
}

/** The reply as steering leaves it: its tool calls may still be at work. */
export function markEnded(reply: StoredMessage, status: PlanTurnStatus, now: number): StoredMessage {
  // A reply can be created slightly ahead of the clock, as `openReply` adds 1 ms, so its end is
  // never put before its start.
  return { ...reply, ...ENDINGS[status], completedAtMs: Math.max(now, reply.createdAtMs) };
}

/**
 * For a turn that is really over: tool calls still running are closed as errors, which `markEnded`
 * leaves alone.
 */
export function endedReply(reply: StoredMessage, status: PlanTurnStatus, now: number): StoredMessage {
  return closeOpenTools(markEnded(reply, status, now), status, now);
}

/** When a reply was last written to. One that a killed application left open ended there, not at the next start. */
export function lastWrittenAt({ createdAtMs, parts }: StoredMessage): number {
  const times = parts.map((part) => {
    // A part that never finished counts from its start, and one without times counts as 0, which
    // the creation time below outweighs.
    if (part.type === 'text' || part.type === 'reasoning') return part.completedAtMs ?? part.startedAtMs ?? 0;
    if (part.type !== 'raw-tool') return 0;
    const { state } = part.raw;
    // Some tool states have no time at all, so the field is checked before it is read.
    if (!('time' in state)) return 0;
    return 'end' in state.time ? state.time.end : state.time.start;
  });
  return Math.max(createdAtMs, ...times);
}

export function closeOpenTools(reply: StoredMessage, status: PlanTurnStatus, now: number): StoredMessage {
  const error = status === 'cancelled' ? 'Stopped.' : 'The turn ended before this tool finished.';
  const parts = reply.parts.map((part): StoredPart => {
    // Finished calls keep their result and their times; only running ones are rewritten.
    if (part.type !== 'raw-tool' || part.raw.state.status !== 'running') return part;
    const { input, metadata = {}, time } = part.raw.state;
    const state = { status: 'error', input, error, metadata, time: { start: time.start, end: now } } as const;
    return { ...part, raw: { ...part.raw, state } };
  });
  return { ...reply, parts };
}

export function toolCalls(messages: readonly StoredMessage[]): RawToolPart['raw'][] {
  return messages.flatMap(({ parts }) =>
    parts.flatMap((part) => (part.type === 'raw-tool' ? [part.raw] : [])),
  );
}

/** Replaces the part that has the same id, or appends it. */
export function withPart(message: StoredMessage, part: StoredPart): StoredMessage {
  const index = message.parts.findIndex((other) => partId(other) === partId(part));
  // `with` returns a new array, so the stored message is not changed and an updated part keeps its
  // position.
  return { ...message, parts: index < 0 ? [...message.parts, part] : message.parts.with(index, part) };
}

/**
 * A tool part has its id inside `raw`, unlike the other kinds.
 */
function partId(part: StoredPart): string {
  return part.type === 'raw-tool' ? part.raw.id : part.id;
}

/** Where a tool call stands in a chat, fixed at its first update. */
export interface ToolCallPlace {
  readonly partId: string;
  readonly sessionId: string;
  readonly messageId: string;
  readonly startedAtMs: number;
}

/**
 * Made once per call and passed to `rawToolPart` with each update, so the rebuilt part has the
 * same id and `withPart` replaces it.
 */
export function newToolCallPlace({ id, sessionId }: StoredMessage, now: number): ToolCallPlace {
  return { partId: newId('prt'), sessionId, messageId: id, startedAtMs: now };
}

export function rawToolPart(place: ToolCallPlace, update: PlanToolUpdate, now: number): RawToolPart {
  const { partId: id, sessionId: sessionID, messageId: messageID, startedAtMs } = place;
  const state = toolState(update, startedAtMs, now);
  const { callId: callID, tool } = update;
  return { type: 'raw-tool', raw: { id, sessionID, messageID, type: 'tool', callID, tool, state } };
}

/**
 * `end` is the time of this update, and is left out while the call is running.
 */
function toolState(update: PlanToolUpdate, start: number, end: number): EngineToolState {
  const { status, input, title, output = '', error = 'The tool failed.', metadata = {} } = update;
  if (status === 'running') return { status, input, ...(title && { title }), metadata, time: { start } };
  const time = { start, end };
  // Whatever is neither running nor completed is stored as an error, with a general text if the
  // update has none.
  return status === 'completed'
    ? { status, input, output, title: title ?? '', metadata, time }
    : { status: 'error', input, error, metadata, time };
}

/** A copy for another chat, in which no part shares an id with the original. */
export function copyMessage(
  message: StoredMessage,
  ids: Pick<StoredMessage, 'id' | 'sessionId' | 'parentMessageId'>,
): StoredMessage {
  const parts = message.parts.map((part): StoredPart => {
    const id = newId('prt');
    if (part.type !== 'raw-tool') return { ...part, id };
    // A raw tool part also names its chat and message, so these must change along with its own id.
    return { ...part, raw: { ...part.raw, id, sessionID: ids.sessionId, messageID: ids.id } };
  });
  return { ...message, ...ids, parts };
}

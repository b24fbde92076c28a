/*
 * Reduces the number of events by holding back text deltas and repeated tool progress for each
 * chat. A chat has at most one buffer, either the text of one part or a map of tool updates, and
 * an event that does not fit it flushes it first, which keeps the chat's order. push returns what
 * must be published at once, and what it holds comes out through a later push, flush or
 * flushToolsBefore, so a caller has to flush in the end.
 */
import {
  deltaKey,
  isDelta,
  type HarnessDeltaEvent,
  type HarnessEvent,
} from '../../../contracts/harness/events.ts';
import {
  MAX_TOOL_STATES,
  PROGRESS_STATES,
  STREAM_DELTA_CHUNK_SIZE,
} from '../../../contracts/harness/limits.ts';
import { BoundedMap } from '../../../contracts/values/recent-map.ts';

/** Only a part that still streams needs its count. */
const MAX_STREAMED_PARTS = 4096;

interface TextBuffer {
  readonly key: string;
  /**
   * The first delta that opened the buffer; #take copies its fields and replaces the sequence and
   * the text.
   */
  readonly header: HarnessDeltaEvent;
  text: string;
}
/** The latest held update of each tool and kind, in the order of their arrival. */
type ToolBuffer = Map<string, HarnessEvent>;

/** Joins text deltas and keeps only the latest of repeated tool progress, without reordering a chat's events. */
export class HarnessEventCoalescer {
  readonly #buffers = new Map<string, TextBuffer | ToolBuffer>();
  /**
   * Holds the next sequence number of a part. A missing entry also tells #pushText that nothing of
   * the part has been published yet.
   */
  readonly #sequences = new BoundedMap<string, number>(MAX_STREAMED_PARTS);
  readonly #progress = new BoundedMap<string, string>(MAX_TOOL_STATES);

  get hasPending(): boolean {
    return this.#buffers.size > 0;
  }

  buffering(delta: HarnessDeltaEvent): boolean {
    const buffer = this.#buffers.get(delta.sessionId);
    return buffer !== undefined && !(buffer instanceof Map) && buffer.key === deltaKey(delta);
  }

  /** Returns the events to publish now. */
  push(event: HarnessEvent): HarnessEvent[] {
    if (isDelta(event)) return this.#pushText(event);
    const sessionId = sessionOf(event);
    // An event that belongs to no chat may relate to all of them, so every buffer goes out ahead
    // of it.
    if (sessionId === undefined) return [...this.flush(), event];
    const update = toolOf(event);
    return update ? this.#pushTool(sessionId, event, update) : [...this.#flushSession(sessionId), event];
  }

  flush(): HarnessEvent[] {
    return [...this.#buffers.keys()].flatMap((sessionId) => this.#flushSession(sessionId));
  }

  /** The held tool updates that must go out before an event that bypasses the coalescer. Text stays. */
  flushToolsBefore(event: HarnessEvent): HarnessEvent[] {
    const own = sessionOf(event);
    return (own === undefined ? [...this.#buffers.keys()] : [own])
      .filter((sessionId) => this.#buffers.get(sessionId) instanceof Map)
      .flatMap((sessionId) => this.#flushSession(sessionId));
  }

  #pushText(event: HarnessDeltaEvent): HarnessEvent[] {
    const { sessionId } = event;
    const ready = this.buffering(event) ? [] : this.#flushSession(sessionId);
    // The cast holds because the line above has flushed any other buffer: what is left is this
    // part's text or nothing.
    const buffer = (this.#buffers.get(sessionId) ?? {
      key: deltaKey(event),
      header: event,
      text: '',
    }) as TextBuffer;
    buffer.text += event.delta;
    // The member is waiting for a part's first words, so those are not held back.
    if (buffer.text !== '' && !this.#sequences.has(buffer.key)) ready.push(this.#take(buffer));
    // After this loop less than one chunk remains, which lets #flushSession empty a text buffer
    // with a single #take. Two chunks and five characters give two events and leave five
    // characters held.
    while (buffer.text.length >= STREAM_DELTA_CHUNK_SIZE) ready.push(this.#take(buffer));
    // An empty buffer must not stay: it would keep hasPending true and be flushed later as an
    // empty delta.
    if (buffer.text === '') this.#buffers.delete(sessionId);
    else this.#buffers.set(sessionId, buffer);
    return ready;
  }

  /**
   * Publishes a tool's change of state at once and holds an update that repeats the last progress
   * state. The two event kinds are tracked apart, so the first update of each kind passes even
   * when the state is the same.
   */
  #pushTool(sessionId: string, event: HarnessEvent, { tool, state }: ToolUpdate): HarnessEvent[] {
    const heldKey = `${event.kind}\0${tool}`;
    const stateKey = `${sessionId}\0${heldKey}`;
    const repeated = this.#progress.get(stateKey) === state;
    this.#progress.delete(stateKey);
    // Only progress states are remembered. An update in any other state therefore never counts as
    // repeated and is published every time.
    if (PROGRESS_STATES.has(state)) this.#progress.set(stateKey, state);
    const buffer = this.#buffers.get(sessionId);
    const held: ToolBuffer = buffer instanceof Map ? buffer : new Map();
    if (!repeated) {
      // The new state replaces what is held for this tool in both kinds, so those updates are
      // dropped; other tools' updates are flushed ahead of the event. If the chat holds text, held
      // is a new map and these deletions do nothing.
      held.delete(`message.part.upserted\0${tool}`);
      held.delete(`tool.activity\0${tool}`);
      return [...this.#flushSession(sessionId), event];
    }
    const ready = buffer === held ? [] : this.#flushSession(sessionId);
    // Setting an existing Map key keeps its old place, so it is deleted first: with A and B held,
    // a new A gives B, A.
    held.delete(heldKey);
    this.#buffers.set(sessionId, held.set(heldKey, event));
    return ready;
  }

  #flushSession(sessionId: string): HarnessEvent[] {
    const buffer = this.#buffers.get(sessionId);
    if (!buffer) return [];
    this.#buffers.delete(sessionId);
    return buffer instanceof Map ? [...buffer.values()] : [this.#take(buffer)];
  }

  /**
   * Removes up to one chunk from the buffer and numbers it, starting at 0 for each part, so a call
   * changes both the text and the count.
   */
  #take(buffer: TextBuffer): HarnessDeltaEvent {
    const sequence = this.#sequences.get(buffer.key) ?? 0;
    this.#sequences.set(buffer.key, sequence + 1);
    const delta = buffer.text.slice(0, STREAM_DELTA_CHUNK_SIZE);
    buffer.text = buffer.text.slice(STREAM_DELTA_CHUNK_SIZE);
    return { ...buffer.header, sequence, delta };
  }
}

interface ToolUpdate {
  readonly tool: string;
  readonly state: string;
}

/**
 * Both kinds build the same tool key from message and part id, which is how #pushTool can drop
 * held updates of either kind. Other events give undefined and flush their chat.
 */
function toolOf(event: HarnessEvent): ToolUpdate | undefined {
  if (event.kind === 'tool.activity')
    return { tool: `${event.messageId}\0${event.partId}`, state: event.state };
  return event.kind === 'message.part.upserted' && event.part.kind === 'tool'
    ? { tool: `${event.messageId}\0${event.part.id}`, state: event.part.state }
    : undefined;
}

/**
 * Finds the chat id at the top level or inside the nested object that carries it; undefined makes
 * push and flushToolsBefore treat the event as one for all chats.
 */
export function sessionOf(event: HarnessEvent): string | undefined {
  if ('sessionId' in event) return event.sessionId;
  if ('session' in event) return event.session.id;
  if ('message' in event) return event.message.sessionId;
  if ('approval' in event) return event.approval.sessionId;
  return 'question' in event ? event.question.sessionId : undefined;
}

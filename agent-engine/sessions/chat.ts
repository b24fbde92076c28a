/*
 * Keeps the messages of one session in the store and tells listeners about changes. An answer runs
 * from `open` through `append` and `savePart` to `close`. Streamed text is published at once but
 * stored with a delay, so grown parts wait in memory, and `find` and `messages` store them before
 * they read. The functions at the end work on messages without a chat, to close or date answers
 * that were cut off.
 */
import { EngineRefusal } from '../../main/contracts/engine/calls.ts';
import type { EngineEvent } from '../../main/contracts/engine/events.ts';
import type {
  EngineAssistantMessage,
  EngineError,
  EngineMessage,
  EngineMessageInfo,
  EnginePart,
  EngineReasoningPart,
  EngineSession,
  EngineTextPart,
  EngineTodo,
  EngineUserMessage,
} from '../../main/contracts/engine/parts.ts';
import { createId } from '../identifiers.ts';
import { logFailure } from '../log.ts';
import type { Publish } from './sessions.ts';
import type { Store } from './store.ts';

/** How much of a streamed text a crash may lose. */
const STREAM_SAVE_INTERVAL_MS = 250;

/** One session's messages. Every change is stored, then published. */
export class Chat {
  readonly id: string;
  readonly directory: string;
  readonly #store: Store;
  readonly #publish: Publish;
  /** Parts that have grown since they were stored. */
  readonly #unsaved = new Set<EnginePart>();
  /**
   * Undefined while no save is due; `append` relies on that to start a new timer.
   */
  #saveTimer: NodeJS.Timeout | undefined;

  constructor({ id, directory }: EngineSession, store: Store, publish: Publish) {
    this.id = id;
    this.directory = directory;
    this.#store = store;
    this.#publish = publish;
  }

  publish(event: EngineEvent): void {
    this.#publish(this.directory, event);
  }

  find(id: string): EngineMessage | undefined {
    // Without this the stored message would lack the text streamed since the last save.
    this.#saveStreamed();
    return this.#store.message(this.id, id);
  }

  message(id: string): EngineMessage {
    const message = this.find(id);
    if (!message) throw new EngineRefusal('NotFoundError', 'The message does not exist.');
    return message;
  }

  messages(span?: Parameters<Store['messages']>[1]): EngineMessage[] {
    this.#saveStreamed();
    return this.#store.messages(this.id, span);
  }

  newestPrompt(): EngineUserMessage | undefined {
    return this.#store.newest(this.id, 'prompt') as EngineUserMessage | undefined;
  }

  newest(kind: 'answer' | 'summary'): EngineAssistantMessage | undefined {
    return this.#store.newest(this.id, kind) as EngineAssistantMessage | undefined;
  }

  /** What the model gets to see: everything from the last summary on. */
  context(): EngineMessage[] {
    const summary = this.newest('summary');
    // Without a summary `from` is undefined and the whole chat is returned.
    const messages = this.messages({ from: summary?.time.created });
    // A summary written in mid-turn follows the prompt that is still being worked on.
    const inMidTurn = summary && messages[0]?.parts.some((part) => part.type === 'compaction' && part.auto);
    // With a prompt created at 5 and its automatic summary at 8, the messages from 8 on would lack
    // the request itself, so the prompt is put in front. If it has been removed, the messages go
    // out without it.
    const prompt = inMidTurn ? this.find(summary.parentID) : undefined;
    return prompt ? [prompt, ...messages] : messages;
  }

  nextTime(): number {
    return this.#store.nextMessageTime(this.id);
  }

  /** In one transaction; `beforeEvents` runs once it is sure to be stored. */
  add({ info, parts }: EngineMessage, beforeEvents?: () => void): void {
    // A message is never stored with only some of its parts.
    this.#store.transaction(() => {
      this.#store.saveMessage(info);
      for (const part of parts) this.#store.savePart(part);
    });
    // If the transaction throws, neither this nor the events happen. If this throws, the message
    // is stored but not announced.
    beforeEvents?.();
    this.publish({ type: 'message.updated', properties: { info } });
    for (const part of parts) this.publish({ type: 'message.part.updated', properties: { part } });
  }

  /** Starts an agent's answer to the prompt. */
  open(prompt: EngineUserMessage, fields: Partial<EngineAssistantMessage> = {}): EngineAssistantMessage {
    // `fields` is spread last and can replace any default. The creation time comes from the store,
    // not the clock, since `from` selects messages by it. `close` later changes the object it is
    // given in place.
    const info: EngineAssistantMessage = {
      id: createId('msg'),
      sessionID: this.id,
      role: 'assistant',
      parentID: prompt.id,
      time: { created: this.nextTime() },
      agent: prompt.agent,
      providerID: prompt.model.providerID,
      modelID: prompt.model.modelID,
      cost: 0,
      tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
      ...fields,
    };
    this.#save(info);
    return info;
  }

  /** Ends an answer. With an error, whatever is still open in it ends too. */
  close(info: EngineAssistantMessage, error?: EngineError, now = Date.now()): void {
    // An answer may not end before it began: created at 1005 and closed with `now` at 1000, it
    // ends at 1005.
    const end = Math.max(now, info.time.created);
    // Reading through `message` stores pending text first, so the parts closed here are complete.
    // Without an error the parts are left as they are.
    for (const part of error ? this.message(info.id).parts : []) {
      if (part.type === 'retry') this.removePart(part);
      else if (endOpenPart(part, end)) this.savePart(part);
    }
    info.error = error;
    info.time.completed = end;
    this.#save(info);
  }

  removeMessage(messageID: string): void {
    // A pending part that the timer stored after the deletion would come back without its message.
    this.#saveStreamed();
    this.#store.deleteMessage(this.id, messageID);
    this.publish({ type: 'message.removed', properties: { sessionID: this.id, messageID } });
  }

  savePart(part: EnginePart): void {
    // The set goes by object identity, so pass the same object that `append` has grown. With a
    // copy, the timer would later write the older object over it.
    this.#unsaved.delete(part);
    this.#store.savePart(part);
    this.publish({ type: 'message.part.updated', properties: { part } });
  }

  append(part: EngineTextPart | EngineReasoningPart, delta: string): void {
    part.text += delta;
    this.#unsaved.add(part);
    // `field` carries the part's type, `text` or `reasoning`, although both kinds grow in `text`.
    const { sessionID, messageID, id: partID, type: field } = part;
    this.publish({ type: 'message.part.delta', properties: { sessionID, messageID, partID, field, delta } });
    // By a timer, since the model may fall silent after this piece.
    this.#saveTimer ??= setTimeout(() => {
      // An exception thrown in a timer would end the process. The parts stay in the set, so the
      // next save tries them again.
      try {
        this.#saveStreamed();
      } catch (failure) {
        logFailure('storing streamed text', failure);
      }
    }, STREAM_SAVE_INTERVAL_MS).unref();
  }

  removePart(part: EnginePart): void {
    // Otherwise the timer would store the deleted part again.
    this.#unsaved.delete(part);
    this.#store.deletePart(part);
    const { sessionID, messageID, id: partID } = part;
    this.publish({ type: 'message.part.removed', properties: { sessionID, messageID, partID } });
  }

  /** Not published: only a revert reads them. */
  saveSnapshots(promptID: string, fields: Pick<EngineUserMessage, 'snapshot' | 'steps'>): void {
    const { info } = this.message(promptID);
    // Fields that are not given keep their stored value, so saving `steps` alone leaves `snapshot`
    // as it was.
    if (info.role === 'user') this.#store.saveMessage({ ...info, ...fields });
  }

  saveTodos(todos: EngineTodo[]): void {
    this.#store.saveTodos(this.id, todos);
    this.publish({ type: 'todo.updated', properties: { sessionID: this.id, todos } });
  }

  #save(info: EngineMessageInfo): void {
    this.#store.saveMessage(info);
    this.publish({ type: 'message.updated', properties: { info } });
  }

  #saveStreamed(): void {
    clearTimeout(this.#saveTimer);
    this.#saveTimer = undefined;
    for (const part of this.#unsaved) this.#store.savePart(part);
    // Reached only when each part has been stored; a failure above keeps them all for the next
    // attempt.
    this.#unsaved.clear();
  }
}

export function newPartOf({ id, sessionID }: EngineMessageInfo) {
  return { id: createId('prt'), sessionID, messageID: id };
}

/** When an answer was last written to. One that a killed engine left open ended there, not at the next start. */
export function lastWrittenAt({ info, parts }: EngineMessage): number {
  const times = parts.map((part) => {
    // Tool calls keep their times in the state, other parts in the part itself. One without a time
    // counts as 0.
    const timed = part.type === 'tool' ? part.state : part;
    const span: EngineTextPart['time'] = 'time' in timed ? timed.time : undefined;
    return span?.end ?? span?.start ?? 0;
  });
  // Created at 10, with one part ended at 40 and another open since 55, this gives 55. Without
  // parts it is the creation time.
  return Math.max(info.time.created, ...times);
}

/** True when the part was still open. */
export function endOpenPart(part: EnginePart, end: number): boolean {
  // Changes the part only in memory; storing it is up to the caller.
  if (part.type === 'text' || part.type === 'reasoning') {
    if (!part.time || part.time.end !== undefined) return false;
    part.time.end = end;
    return true;
  }
  if (part.type !== 'tool') return false;
  const { state } = part;
  if (state.status === 'completed' || state.status === 'error') return false;
  // A running call keeps its start and metadata. One that never ran gets a span of no length, with
  // `end` as its start too.
  part.state =
    state.status === 'running'
      ? {
          status: 'error',
          input: state.input,
          error: 'The call was interrupted. It may have been carried out in part.',
          metadata: state.metadata,
          time: { start: state.time.start, end },
        }
      : {
          status: 'error',
          input: state.input,
          error: 'The call was not started.',
          time: { start: end, end },
        };
  return true;
}

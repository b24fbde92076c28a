/*
 * Turns an agent's reports into stored replies and events while a turn runs. Text and reasoning
 * arrive as pieces, which grow an open block, and then as a final text, which must find that block
 * again to replace it. Tool calls are shown again at each report, joined with what the tool host
 * and a child chat add. Each change replaces the message in the map of replies and emits an event;
 * only a finished block or call also starts a write of the whole turn.
 */
import { withMessages, type StoredMessage, type StoredPart } from '../records/record.ts';
import type { PlanOutputSink, PlanToolUpdate } from '../runners/runner.ts';
import type { PlanToolEvent } from '../tool-host/types.ts';
import type { PlanContext } from './context.ts';
import {
  markEnded,
  newId,
  newToolCallPlace,
  projectPart,
  rawToolPart,
  textPart,
  withPart,
  type ToolCallPlace,
} from './messages.ts';

/**
 * Results that no call claims would pile up, so the oldest is dropped when number 257 comes in.
 */
const MAX_UNCLAIMED_RESULTS = 256;

type Channel = 'text' | 'thinking';
type Block = Extract<StoredPart, { type: 'text' | 'reasoning' }> & { readonly startedAtMs: number };

/** Builds the replies of one turn from what its agent reports. Streamed pieces are sent on, and never written alone. */
export class TurnReplies implements PlanOutputSink {
  readonly #context: PlanContext;
  readonly #sessionId: string;
  /** By id, in order: all but the last were ended by steering. */
  readonly #replies = new Map<string, StoredMessage>();
  #currentId: string;
  /**
   * The block that takes the next piece of its channel. A tool call or the final text closes it,
   * but a block closed by a tool call stays unfinished until its text comes.
   */
  readonly #open = new Map<Channel, Block>();
  /** By part id: streamed, and still without their final text. */
  readonly #unfinished = new Map<string, Block>();
  /** By channel and block id. */
  readonly #blocks = new Map<string, Block>();
  /**
   * Keeps the last update of each call, so that progress or a child chat can show the call again
   * without a new report from the agent.
   */
  readonly #calls = new Map<string, { readonly place: ToolCallPlace; readonly update: PlanToolUpdate }>();
  readonly #childChats = new Map<string, string>();
  readonly #results: PlanToolEvent[] = [];
  #lastFinishedAtMs: number;
  #isRetrying = false;

  constructor(context: PlanContext, reply: StoredMessage) {
    this.#context = context;
    this.#sessionId = reply.sessionId;
    this.#replies.set(reply.id, reply);
    this.#currentId = reply.id;
    this.#lastFinishedAtMs = context.now();
  }

  get current(): StoredMessage {
    return this.#replies.get(this.#currentId)!;
  }

  get all(): StoredMessage[] {
    return [...this.#replies.values()];
  }

  /** Ends the current reply, which is returned, and goes on in the given one. If that has begun, it takes the streamed blocks. */
  continueIn(reply: StoredMessage, hasBegun: boolean): StoredMessage {
    const { current } = this;
    // If the new reply has not begun, the streamed blocks belong to the old one and stay there
    // with the text they have. Otherwise they move over with their part ids and remain unfinished,
    // so their final text still finds them by its beginning, although the block ids are forgotten
    // below.
    if (!hasBegun) this.#unfinished.clear();
    const moved = [...this.#unfinished.values()];
    const parts = current.parts.filter((part) => part.type === 'raw-tool' || !this.#unfinished.has(part.id));
    for (const { id: partId } of moved) {
      this.#context.emit({
        type: 'message.part.removed',
        sessionId: this.#sessionId,
        messageId: current.id,
        partId,
      });
    }
    const ended = markEnded({ ...current, parts }, 'completed', this.#context.now());
    this.#open.clear();
    this.#blocks.clear();
    // Setting a known id keeps its place in the map, so the ended reply stays where it was and the
    // new one comes last.
    this.#replies.set(ended.id, ended).set(reply.id, { ...reply, parts: moved });
    this.#currentId = reply.id;
    return ended;
  }

  textDelta(blockId: string, piece: string): void {
    this.#stream('text', blockId, piece);
  }

  text(blockId: string, text: string): void {
    this.#finishBlock('text', blockId, text);
  }

  reasoning(blockId: string, text: string, done: boolean): void {
    if (done) this.#finishBlock('thinking', blockId, text);
    else this.#stream('thinking', blockId, text);
  }

  tool(reported: PlanToolUpdate): void {
    // Pieces after a call start a new part, which puts them below the call instead of lengthening
    // the text above it.
    this.#open.clear();
    const isRunning = reported.status === 'running';
    this.#showCall(isRunning ? reported : this.#withResult(reported));
    if (!isRunning) this.#finished();
  }

  /** The tool host knows more of a product tool's result than the agent passes on. */
  toolResult(result: PlanToolEvent): void {
    if (this.#results.push(result) > MAX_UNCLAIMED_RESULTS) this.#results.shift();
  }

  toolProgress({ callId, metadata }: PlanToolEvent): void {
    // Progress that comes before the call is known or after it has ended is dropped, so it cannot
    // reopen a finished card.
    const update = this.#calls.get(callId)?.update;
    if (update?.status === 'running')
      this.#showCall({ ...update, metadata: { ...update.metadata, ...metadata } });
  }

  /** Lets the card of a delegating call open its subagent's chat. */
  linkChildChat(callId: string, sessionId: string): void {
    // Stored even when the call has not been reported yet; its first showing then picks the link
    // up.
    this.#childChats.set(callId, sessionId);
    const update = this.#calls.get(callId)?.update;
    if (update) this.#showCall(update);
  }

  compacted(): void {
    this.#upsert({ type: 'compaction', id: newId('prt'), automatic: true });
    const sessionId = this.#sessionId;
    this.#context.emit({
      type: 'compaction.updated',
      sessionId,
      state: 'completed',
      automatic: true,
      error: null,
    });
  }

  setRetrying(isRetrying: boolean): void {
    // Each placed part passes false here, so this return keeps ordinary output from emitting a
    // state event every time.
    if (!isRetrying && !this.#isRetrying) return;
    this.#isRetrying = isRetrying;
    const state = isRetrying ? 'retrying' : 'running';
    this.#context.emit({ type: 'session.state', sessionId: this.#sessionId, state });
  }

  #stream(channel: Channel, blockId: string, delta: string): void {
    // The open block decides where a piece goes, not the block id. The first piece sends a whole
    // part, and later ones send only the delta: after "Hel", the piece "lo" stores "Hello" but
    // emits "lo".
    const open = this.#open.get(channel);
    const block = open ? { ...open, text: open.text + delta } : newBlock(channel, delta, this.#context.now());
    this.#open.set(channel, block);
    this.#unfinished.set(block.id, block);
    if (!open) {
      this.#blocks.set(`${channel}:${blockId}`, block);
      return this.#upsert(block);
    }
    this.#place(block, this.#currentId);
    const ids = { sessionId: this.#sessionId, messageId: this.#currentId, partId: block.id };
    this.#context.emit({ type: 'message.delta', ...ids, channel, delta });
  }

  #finishBlock(channel: Channel, blockId: string, text: string): void {
    const now = this.#context.now();
    const key = `${channel}:${blockId}`;
    // The final text may come under another id than its pieces, and after a tool call has closed them.
    const isItsStart = (block: Block) =>
      (block.type === 'text') === (channel === 'text') && text.startsWith(block.text);
    // Tried from the surest match to the weakest: the same id, an unfinished block that the text
    // begins with, the open block, a new one. If "Let me" was streamed under id a and "Let me
    // look" arrives under id b, the second rule finds the block, and the part is replaced instead
    // of doubled. Reasoning that was never streamed counts as started when the last block or call
    // finished, so its duration covers the wait.
    const begun =
      this.#blocks.get(key) ??
      this.#unfinished.values().find(isItsStart) ??
      this.#open.get(channel) ??
      newBlock(channel, text, channel === 'text' ? now : this.#lastFinishedAtMs);
    this.#blocks.set(key, begun);
    this.#open.delete(channel);
    this.#unfinished.delete(begun.id);
    this.#upsert({ ...begun, text, completedAtMs: now });
    this.#finished();
  }

  #withResult(update: PlanToolUpdate): PlanToolUpdate {
    // A result is used up when it is claimed. Without a matching id, the oldest one of the same
    // tool is taken, so two calls of one tool get their results in the order of arrival.
    const byId = this.#results.findIndex(({ callId }) => callId === update.callId);
    // Not every agent tells the tool host its own id of the call.
    const index = byId < 0 ? this.#results.findIndex(({ tool }) => tool === update.tool) : byId;
    const [result] = index < 0 ? [] : this.#results.splice(index, 1);
    if (!result) return update;
    return {
      ...update,
      title: update.title ?? result.title,
      metadata: { ...result.metadata, ...update.metadata },
    };
  }

  /** A call stays in the reply that it began in. */
  #showCall(update: PlanToolUpdate): void {
    const { callId } = update;
    const now = this.#context.now();
    const place = this.#calls.get(callId)?.place ?? newToolCallPlace(this.current, now);
    this.#calls.set(callId, { place, update });
    const sessionID = this.#childChats.get(callId);
    const shown = sessionID ? { ...update, metadata: { ...update.metadata, sessionID } } : update;
    this.#upsert(rawToolPart(place, shown, now), place.messageId);
  }

  #upsert(part: StoredPart, messageId = this.#currentId): void {
    // Projected first, so a part that cannot be projected is neither stored nor sent. It is stored
    // before the event, so a listener that reads the reply finds it there.
    const shown = projectPart(part);
    this.#place(part, messageId);
    this.#context.emit({ type: 'message.part.upserted', sessionId: this.#sessionId, messageId, part: shown });
  }

  #place(part: StoredPart, messageId: string): void {
    this.setRetrying(false);
    this.#replies.set(messageId, withPart(this.#replies.get(messageId)!, part));
  }

  #finished(): void {
    this.#lastFinishedAtMs = this.#context.now();
    // All replies are written, not just the current one, because a call may finish in a reply that
    // steering has already ended.
    const replies = this.all;
    void this.#context.records.quietUpdate(this.#sessionId, (record) => withMessages(record, replies));
  }
}

function newBlock(channel: Channel, text: string, startedAtMs: number): Block {
  const id = newId('prt');
  return channel === 'text'
    ? textPart(id, text, startedAtMs, null)
    : { type: 'reasoning', id, text, startedAtMs, completedAtMs: null };
}

/*
 * Turns the streamed answer of a model into stored message parts and returns the tool calls for
 * the caller to run. Each attempt gets its own AnswerWriter: callModel feeds it piece by piece,
 * and finish closes it once the stream is complete. A failed attempt is interrupted and handed to
 * the next writer, which removes the old parts when it adds its first own part, or in finish at
 * the latest. The loop ends with a complete answer or with a failure for which retryDelay gives no
 * delay.
 */
import type { LanguageModelV4StreamPart, SharedV4ProviderMetadata } from '@ai-sdk/provider';
import type {
  EngineAssistantMessage,
  EnginePart,
  EngineReasoningPart,
  EngineTextPart,
  EngineToolPart,
} from '../../main/contracts/engine/parts.ts';
import { sleep } from '../../main/support/wait.ts';
import { createId } from '../identifiers.ts';
import { isDisconnected, retryDelay, toEngineError, TurnFailure } from '../models/failures.ts';
import { costOf, countTokens } from '../models/usage.ts';
import { endOpenPart, newPartOf, type Chat } from '../sessions/chat.ts';
import { callModel, type ModelCall } from './model-call.ts';
import { ThoughtSeparator } from './thoughts.ts';
import type { Turn } from './turn.ts';

/**
 * The part is already stored as pending with an empty input; the arguments are found only in json,
 * neither parsed nor checked.
 */
export interface RequestedCall {
  readonly part: EngineToolPart;
  /** The arguments as the model wrote them. */
  readonly json: string;
  /** The answer reached its length limit, and this is its last call. */
  readonly mayBeCut: boolean;
}

/**
 * Streams the model's answer into the message, trying again where that may help, and returns the tool calls in it.
 * None of them has run yet, so a repeated attempt repeats nothing.
 */
export async function streamAnswer(
  turn: Turn,
  info: EngineAssistantMessage,
  call: ModelCall,
): Promise<RequestedCall[]> {
  const { chat, signal } = turn;
  let earlier: AnswerWriter | undefined;
  let disconnections = 0;
  for (let attempt = 1; ; attempt += 1) {
    const writer = new AnswerWriter(chat, info, earlier);
    try {
      const { finishReason, usage } = await callModel(turn, call, (piece) => writer.take(piece));
      const calls = writer.finish(finishReason.unified === 'length');
      info.tokens = countTokens(usage);
      info.cost = costOf(call.connected.model, info.tokens);
      // Thrown only after the text is closed and the cost is noted, so a blocked answer keeps
      // both.
      if (finishReason.unified === 'content-filter') {
        throw new TurnFailure('ContentFilterError', { message: 'The provider blocked the answer.' });
      }
      // The run goes on for as long as finish is "tool-calls". So that value is set exactly when
      // there are calls, whatever the provider reports; without calls it would start another step
      // with nothing to answer.
      const reason = finishReason.unified === 'tool-calls' ? 'stop' : finishReason.unified;
      info.finish = calls.length > 0 ? 'tool-calls' : reason;
      return calls;
    } catch (failure) {
      const error = toEngineError(failure, signal);
      if (isDisconnected(error)) disconnections += 1;
      // Lost connections and other failures are counted apart. If attempt 1 is refused, 2 is
      // disconnected and 3 is refused, the delays are asked for with the counts 1, 1 and 2.
      const failures = isDisconnected(error) ? disconnections : attempt - disconnections;
      const delay = retryDelay(error, failures, Date.now());
      if (delay === undefined) throw failure;
      writer.interrupt();
      earlier = writer;
      const notice: EnginePart = { ...newPartOf(info), type: 'retry', attempt, error };
      chat.savePart(notice);
      turn.setStatus({ type: 'retry', attempt, next: Date.now() + delay });
      await sleep(delay, signal);
      chat.removePart(notice);
      turn.setStatus({ type: 'busy' });
    }
  }
}

/** Turns the pieces of one attempt into parts. */
class AnswerWriter {
  readonly #chat: Chat;
  readonly #info: EngineAssistantMessage;
  /**
   * In the order in which they were added, which is also the order of the calls that finish
   * returns.
   */
  readonly #parts: EnginePart[] = [];
  /**
   * Keyed by type and id, so that a text and a reasoning block with the same id stay apart.
   */
  readonly #open = new Map<string, EngineTextPart | EngineReasoningPart>();
  readonly #separators = new Map<string, ThoughtSeparator>();
  /**
   * Calls whose arguments are still being streamed, by the id that the provider gave them.
   */
  readonly #announced = new Map<string, EngineToolPart>();
  /** The arguments of each finished call. */
  readonly #calls = new Map<EngineToolPart, string>();
  #earlier: AnswerWriter | undefined;

  /** Takes the place of what an earlier attempt has written. */
  constructor(chat: Chat, info: EngineAssistantMessage, earlier?: AnswerWriter) {
    this.#chat = chat;
    this.#info = info;
    this.#earlier = earlier;
  }

  take(piece: LanguageModelV4StreamPart): void {
    switch (piece.type) {
      case 'text-delta':
        this.#takeText(piece.id, this.#separatorOf(piece.id).take(piece.delta));
        break;
      case 'reasoning-start':
        this.#keepMetadata(piece);
        break;
      case 'reasoning-delta':
        this.#keepMetadata(piece);
        if (piece.delta) this.#chat.append(this.#text('reasoning', piece.id), piece.delta);
        break;
      case 'text-end':
        this.#endText(piece.id);
        break;
      case 'reasoning-end':
        // Must come before the end: once the part is no longer open, late metadata would start a
        // new, empty one.
        this.#keepMetadata(piece);
        this.#end(`reasoning ${piece.id}`);
        break;
      case 'tool-input-start':
        this.#announced.set(piece.id, this.#tool(piece.toolName));
        break;
      case 'tool-call': {
        // Some calls arrive whole, without having been announced, and get their part only here.
        const part = this.#announced.get(piece.toolCallId) ?? this.#tool(piece.toolName);
        this.#announced.delete(piece.toolCallId);
        part.metadata = piece.providerMetadata;
        this.#calls.set(part, piece.input);
        break;
      }
      default:
    }
  }

  finish(isCut: boolean): RequestedCall[] {
    this.#discardEarlier();
    // Separators come first, because ending one can release held-back text and so open a part that
    // the next loop has to close. Deleting the current key while walking a Map is allowed.
    for (const id of this.#separators.keys()) this.#endText(id);
    for (const key of this.#open.keys()) this.#end(key);
    // A call that was announced but never completed is answered as an invalid one.
    return this.#parts
      .filter((part) => part.type === 'tool')
      .map((part, index, { length }) => ({
        part,
        json: this.#calls.get(part) ?? '{',
        mayBeCut: isCut && index === length - 1,
      }));
  }

  /** The begun text stays readable until the next attempt writes something, or for good if none does. */
  interrupt(): void {
    for (const part of this.#parts) {
      if (part.type === 'tool') this.#chat.removePart(part);
      else if (endOpenPart(part, Date.now())) this.#chat.savePart(part);
    }
  }

  /**
   * Works back through the chain of attempts. If attempt 1 wrote text and attempt 2 failed before
   * writing, attempt 3 clears both through attempt 2. The reference is dropped first, so later
   * calls do nothing; tool parts are already gone since interrupt.
   */
  #discardEarlier(): void {
    const earlier = this.#earlier;
    if (!earlier) return;
    this.#earlier = undefined;
    earlier.#discardEarlier();
    for (const part of earlier.#parts) if (part.type !== 'tool') this.#chat.removePart(part);
  }

  #separatorOf(textId: string): ThoughtSeparator {
    const separator = this.#separators.get(textId) ?? new ThoughtSeparator();
    this.#separators.set(textId, separator);
    return separator;
  }

  /**
   * Thoughts found inside a text get a reasoning part of their own, keyed by that text. The first
   * visible text closes it, so that its time does not run on through the answer.
   */
  #takeText(id: string, { thought, text }: ReturnType<ThoughtSeparator['take']>): void {
    const thoughts = `of text ${id}`;
    if (thought) this.#chat.append(this.#text('reasoning', thoughts), thought);
    if (!text) return;
    this.#end(`reasoning ${thoughts}`);
    this.#chat.append(this.#text('text', id), text);
  }

  #endText(id: string): void {
    this.#takeText(id, this.#separatorOf(id).end());
    this.#separators.delete(id);
    this.#end(`reasoning of text ${id}`);
    this.#end(`text ${id}`);
  }

  /** Made with its first content, so that a message holds no empty parts. */
  #text(type: 'text' | 'reasoning', id: string): EngineTextPart | EngineReasoningPart {
    const key = `${type} ${id}`;
    const part =
      this.#open.get(key) ??
      this.#add({ ...newPartOf(this.#info), type, text: '', time: { start: Date.now() } });
    this.#open.set(key, part);
    return part;
  }

  /**
   * Metadata alone is enough to make a reasoning part, even if no text ever follows. A later value
   * replaces the earlier one.
   */
  #keepMetadata({ id, providerMetadata }: { id: string; providerMetadata?: SharedV4ProviderMetadata }): void {
    if (providerMetadata) this.#text('reasoning', id).metadata = providerMetadata;
  }

  #end(key: string): void {
    const part = this.#open.get(key);
    this.#open.delete(key);
    if (part && endOpenPart(part, Date.now())) this.#chat.savePart(part);
  }

  /** Approvals and idempotency keys hang on the call id, so the model does not get to choose it. */
  #tool(name: string): EngineToolPart {
    const state = { status: 'pending', input: {} } as const;
    return this.#add({ ...newPartOf(this.#info), type: 'tool', callID: createId('call'), tool: name, state });
  }

  #add<Part extends EnginePart>(part: Part): Part {
    // The old attempt goes just before the new part is stored, so the chat does not show both.
    this.#discardEarlier();
    this.#parts.push(part);
    this.#chat.savePart(part);
    return part;
  }
}

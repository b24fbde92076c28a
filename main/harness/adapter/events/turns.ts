import { PROGRESS_STATES } from '../../../contracts/harness/limits.ts';
import type { HarnessMessage, HarnessMessagePart } from '../../../contracts/harness/messages.ts';
import { isFinalHarnessResponse } from '../../../contracts/harness/responses.ts';
import { BoundedMap } from '../../../contracts/values/recent-map.ts';
import type { PromptAttribution } from './attribution.ts';

const MAX_CHATS = 1000;

export type TurnStatus = 'cancelled' | 'completed' | 'failed';

interface Answer {
  readonly messageId: string;
  readonly promptId: string;
  readonly createdAt: string;
  readonly cancelled: boolean;
  readonly complete: boolean;
  /** Answers to two prompts were created at the same instant. */
  readonly ambiguous: boolean;
}

/** A denial or a dismissed question, saved as a stop in case the engine ends the run over it. */
interface Refusal {
  readonly promptId: string;
  /** The answer that asked. */
  readonly messageId: string | undefined;
  readonly undoStop: () => Promise<unknown>;
}

interface Turn {
  promptId?: string | undefined;
  answer?: Answer;
  /** How its end was announced. */
  ended?: TurnStatus | undefined;
  /** Its run is over, though a busy report may have come since: the next prompt need not queue. */
  concluded?: boolean;
  /** The engine's run is over while the chat still waits for the member: no report will end this turn. */
  parked?: boolean;
  /** The latest prompt that waits behind the current one. */
  queued?: string | undefined;
  /** The prompts that the member stopped, until the engine reports the end of their run. */
  stopped: readonly (string | undefined)[];
  refusal?: Refusal | undefined;
  /** The prompt that was running when a steering prompt was sent. */
  steered?: string | undefined;
  /** The run is a compaction that the member asked for, and answers no prompt. */
  compacting?: boolean;
  /** The message of each tool part that is still at work. */
  readonly pendingTools: Map<string, string>;
}

/** Which prompt each chat's run serves. The engine only says busy, idle or failed. */
export class Turns {
  readonly #turns = new BoundedMap<string, Turn>(MAX_CHATS);
  readonly #attribution: PromptAttribution;

  constructor(attribution: PromptAttribution) {
    this.#attribution = attribution;
  }

  promptId(sessionId: string): string | undefined {
    return this.#turns.get(sessionId)?.promptId;
  }

  answer(sessionId: string): Answer | undefined {
    return this.#turns.get(sessionId)?.answer;
  }

  ended(sessionId: string): TurnStatus | undefined {
    return this.#turns.get(sessionId)?.ended;
  }

  /** A turn is known and its end has not been announced. */
  isOpen(sessionId: string): boolean {
    return this.promptId(sessionId) !== undefined && !this.ended(sessionId);
  }

  chats(): string[] {
    return [...this.#turns.keys()];
  }

  isParked(sessionId: string): boolean {
    return this.#turns.get(sessionId)?.parked === true;
  }

  hasEnded(sessionId: string, promptId: string): boolean {
    return this.ended(sessionId) !== undefined && this.promptId(sessionId) === promptId;
  }

  isStopping(sessionId: string): boolean {
    const { stopped = [], promptId } = this.#turns.get(sessionId) ?? {};
    return promptId === undefined ? stopped.length > 0 : stopped.includes(promptId);
  }

  /** The latest answer to the current prompt shows as cancelled. */
  isAnswerCancelled(sessionId: string): boolean {
    const answer = this.answer(sessionId);
    return answer?.cancelled === true && !answer.ambiguous && answer.promptId === this.promptId(sessionId);
  }

  isSteered(sessionId: string): boolean {
    return this.#turns.get(sessionId)?.steered !== undefined;
  }

  /** The current prompt has its final answer, and no tool of it is at work. */
  isSuccessful(sessionId: string): boolean {
    const turn = this.#turns.get(sessionId);
    if (!turn?.answer?.complete || turn.answer.promptId !== turn.promptId) return false;
    return [...turn.pendingTools.values()].every(
      (messageId) => (this.#attribution.promptOf(sessionId, messageId) ?? turn.promptId) !== turn.promptId,
    );
  }

  isCompacting(sessionId: string): boolean {
    return this.#turns.get(sessionId)?.compacting === true;
  }

  markCompacting(sessionId: string, compacting: boolean): void {
    this.#turn(sessionId).compacting = compacting;
  }

  /** A stop ends the whole run, so it also reaches the prompt that was about to join it. */
  markStopped(sessionId: string, promptId: string | undefined): void {
    const turn = this.#turn(sessionId);
    turn.stopped = promptId === undefined ? [] : [promptId, turn.queued];
  }

  /** Of several refusals the first is kept: only its undo restores what stood before them all. */
  markRefused(sessionId: string, promptId: string, undoStop: Refusal['undoStop']): void {
    const turn = this.#turn(sessionId);
    const isRepeat = turn.refusal?.promptId === promptId;
    if (!isRepeat) turn.refusal = { promptId, messageId: turn.answer?.messageId, undoStop };
  }

  forgetRefusal(sessionId: string): void {
    this.#turn(sessionId).refusal = undefined;
  }

  /** Returns, once, the refusal that this answer shows the model to have gone on from. */
  takePassedRefusal({ sessionId, id, parentMessageId }: HarnessMessage): Refusal | undefined {
    const refusal = this.#turns.get(sessionId)?.refusal;
    if (refusal?.promptId !== parentMessageId || refusal.messageId === id) return undefined;
    this.forgetRefusal(sessionId);
    return refusal;
  }

  markSteered(sessionId: string, steered: boolean): void {
    const turn = this.#turn(sessionId);
    turn.steered = steered ? turn.promptId : undefined;
  }

  markBusy(sessionId: string): void {
    Object.assign(this.#turn(sessionId), { ended: undefined, parked: false });
  }

  markParked(sessionId: string): void {
    Object.assign(this.#turn(sessionId), { parked: true, concluded: true });
  }

  markEnded(sessionId: string, status: TurnStatus): void {
    Object.assign(this.#turn(sessionId), {
      ended: status,
      concluded: true,
      compacting: false,
      parked: false,
    });
  }

  /** A prompt sent while another runs becomes current with its first answer. */
  accept(sessionId: string, promptId: string): void {
    const turn = this.#turn(sessionId);
    if (turn.promptId === promptId) return;
    if (turn.promptId !== undefined && !turn.concluded) {
      turn.queued = promptId;
      return;
    }
    turn.pendingTools.clear();
    makeCurrent(turn, promptId);
  }

  rememberAnswer(message: HarnessMessage, promptId: string): void {
    const turn = this.#turn(message.sessionId);
    if (message.summary) return;
    const last = turn.answer;
    const isSame = last?.messageId === message.id;
    if (last && message.createdAt < last.createdAt) return;
    if (isSame && (last.promptId !== promptId || turn.promptId !== promptId)) return;
    const ambiguous = message.createdAt === last?.createdAt && (last.ambiguous || last.promptId !== promptId);
    const staysComplete = isSame && last.complete && message.state === 'streaming';
    if (turn.steered !== promptId) turn.steered = undefined;
    // With no prompt known, a stop names the answer that the member saw.
    if (turn.stopped.includes(message.id)) turn.stopped = [promptId];
    if (!isSame) turn.concluded = false;
    makeCurrent(turn, promptId);
    turn.answer = {
      messageId: message.id,
      promptId,
      createdAt: message.createdAt,
      cancelled: message.state === 'cancelled',
      ambiguous,
      complete: !ambiguous && (staysComplete || isFinalHarnessResponse(message)),
    };
  }

  rememberPart(sessionId: string, messageId: string, part: HarnessMessagePart): void {
    if (part.kind === 'tool' && PROGRESS_STATES.has(part.state)) {
      this.#turn(sessionId).pendingTools.set(part.id, messageId);
    } else this.forgetPart(sessionId, part.id);
  }

  forgetPart(sessionId: string, partId: string): void {
    this.#turns.get(sessionId)?.pendingTools.delete(partId);
  }

  forget(sessionId: string): void {
    this.#turns.delete(sessionId);
  }

  #turn(sessionId: string): Turn {
    const turn = this.#turns.get(sessionId) ?? { stopped: [], pendingTools: new Map() };
    this.#turns.set(sessionId, turn);
    return turn;
  }
}

function makeCurrent(turn: Turn, promptId: string): void {
  if (turn.promptId === promptId) return;
  turn.promptId = promptId;
  turn.ended = undefined;
  turn.concluded = false;
  turn.compacting = false;
  turn.parked = false;
  turn.queued = undefined;
  if (!turn.stopped.includes(promptId)) turn.stopped = [];
}

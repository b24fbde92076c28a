/*
 * Holds the questions of running turns in memory, between the agent that waits and the card that
 * answers. A request is cut down to what a card can show, registered, announced and returned as a
 * promise; settling takes it out, announces the outcome and resolves that promise. An abort goes
 * through the same settling, so a question ends once, by whichever comes first.
 */
import { HarnessToolCallIdSchema } from '../../contracts/harness/identifiers.ts';
import { MAX_QUESTION_OPTIONS, MAX_QUESTIONS } from '../../contracts/harness/questions.ts';
import type { TransportEvent, TransportQuestion } from '../../harness/engine-transport.ts';
import type { Clock } from '../../support/clock.ts';
import type { PlanAnswers, PlanQuestion, PlanQuestionRequest } from '../runners/runner.ts';
import { newId } from './messages.ts';

const UNNAMED = 'Question';
const SKIP = { label: 'Skip this question', description: '' };

interface Pending {
  readonly question: TransportQuestion;
  readonly resolve: (answers: PlanAnswers | null) => void;
}

/** A question that no card can show would keep its turn waiting for ever. */
function showable({ header, question, options, multiple, custom }: PlanQuestion): PlanQuestion {
  const title = header.trim() || UNNAMED;
  // Blank labels go before the cut, so they use up no places. With no label left, the card gets
  // the one skip option and takes free text, whatever `custom` said.
  const labelled = options.filter(({ label }) => label.trim()).slice(0, MAX_QUESTION_OPTIONS);
  return {
    header: title,
    question: question.trim() || title,
    options: labelled.length > 0 ? labelled : [SKIP],
    multiple,
    custom: custom || labelled.length === 0,
  };
}

/** The questions that running turns have put to the member. They are never stored. */
export class PendingQuestions {
  readonly #pending = new Map<string, Pending>();
  readonly #emit: (event: TransportEvent) => void;
  readonly #now: Clock;

  constructor(emit: (event: TransportEvent) => void, now: Clock) {
    this.#emit = emit;
    this.#now = now;
  }

  /** Null when the question is rejected, as it is when the signal aborts. */
  async ask(
    reply: { readonly id: string; readonly sessionId: string },
    { callId, questions }: PlanQuestionRequest,
    signal: AbortSignal,
  ): Promise<PlanAnswers | null> {
    // A signal that has already aborted fires no further event, so the listener below would never
    // reject the question.
    if (signal.aborted || questions.length === 0) return null;
    const question = {
      id: newId('que'),
      sessionId: reply.sessionId,
      messageId: reply.id,
      callId: HarnessToolCallIdSchema.safeParse(callId).data ?? null,
      createdAtMs: this.#now(),
      questions: questions.slice(0, MAX_QUESTIONS).map(showable),
    };
    const { promise, resolve } = Promise.withResolvers<PlanAnswers | null>();
    const reject = () => this.settle(reply.sessionId, question.id, null);
    // Registered before the event goes out, so that a listener which settles at once finds it.
    this.#pending.set(question.id, { question, resolve });
    signal.addEventListener('abort', reject);
    this.#emit({ type: 'question.requested', question });
    return promise.finally(() => signal.removeEventListener('abort', reject));
  }

  list(sessionId: string): TransportQuestion[] {
    return Array.from(this.#pending.values(), ({ question }) => question).filter(
      (question) => question.sessionId === sessionId,
    );
  }

  /** False when the chat has no such question any more. */
  settle(sessionId: string, questionId: string, answers: PlanAnswers | null): boolean {
    const pending = this.#pending.get(questionId);
    // An unknown id gives undefined here, which differs from any chat id, so one test covers a
    // settled question and one of another chat.
    if (pending?.question.sessionId !== sessionId) return false;
    this.#pending.delete(questionId);
    // An empty list of answers still counts as answered; only null rejects.
    const resolution = answers ? 'answered' : 'rejected';
    this.#emit({ type: 'question.resolved', sessionId, questionId, resolution, answers: answers ?? [] });
    pending.resolve(answers);
    return true;
  }
}

/*
 * Lists a chat's questions from the engine and carries answers or rejections back to it. Input is
 * parsed first, and the session's binding is required before the engine is called. Answers and
 * rejections end in one settling step, which marks the question settled in the shared store,
 * publishes the outcome and refreshes the chat's state. Running answers are tracked here, while
 * open and settled questions live in the store.
 */
import { OpenCodeHarnessError } from '../../../contracts/harness/failures.ts';
import { ReadHarnessSessionInteractionRequestSchema } from '../../../contracts/harness/prompts.ts';
import {
  RejectHarnessQuestionRequestSchema,
  RespondToHarnessQuestionRequestSchema,
  type HarnessQuestionRequest,
  type RespondToHarnessQuestionRequest,
} from '../../../contracts/harness/questions.ts';
import type { AdapterContext } from '../context.ts';
import { harnessEvent } from '../events/harness-event.ts';
import { assertBoundary } from '../guards.ts';
import { recordInteractionStop, refreshInteractionState, toQuestion } from '../interactions.ts';
import { answerByPrompt } from './answer-prompt.ts';

type Answers = RespondToHarnessQuestionRequest['answers'];

/** An answer is delivered exactly once: to the engine while it waits, otherwise as a new prompt. */
export class QuestionOperations {
  readonly #context: AdapterContext;
  /**
   * Answers still under way, by session and question. An entry goes when its promise settles, so a
   * failed answer can be tried again.
   */
  readonly #inFlight = new Map<string, { readonly answers: string; readonly done: Promise<void> }>();

  constructor(context: AdapterContext) {
    this.#context = context;
  }

  async list(input: unknown): Promise<HarnessQuestionRequest[]> {
    const { bindings, transport, questions } = this.#context;
    const { sessionId } = ReadHarnessSessionInteractionRequestSchema.parse(input);
    await bindings.require(sessionId);
    const cards = (await transport.listQuestions({ sessionId })).map((asked) => toQuestion(sessionId, asked));
    return questions.reconcile(sessionId, cards);
  }

  respond(input: unknown): Promise<void> {
    const request = RespondToHarnessQuestionRequestSchema.parse(input);
    const key = `${request.sessionId}\0${request.questionId}`;
    const answers = JSON.stringify(request.answers);
    const running = this.#inFlight.get(key);
    // A repeat with the same answers shares the running promise; different answers cannot both be
    // delivered, so the second caller gets a conflict.
    if (running && running.answers !== answers) throw new OpenCodeHarnessError('conflict');
    if (running) return running.done;
    // The removal runs in a later microtask, so it cannot come before the entry is set below.
    const done = this.#answer(request).finally(() => this.#inFlight.delete(key));
    this.#inFlight.set(key, { answers, done });
    return done;
  }

  async reject(input: unknown): Promise<void> {
    const context = this.#context;
    const { sessionId, questionId } = RejectHarnessQuestionRequestSchema.parse(input);
    await context.bindings.require(sessionId);
    const undoStop = await recordInteractionStop(context, sessionId);
    try {
      await context.transport.rejectQuestion({ sessionId, questionId });
      await this.#settle(sessionId, questionId, 'rejected', []);
    } catch (error) {
      await undoStop();
      throw error;
    }
  }

  async #answer({ sessionId, questionId, answers }: RespondToHarnessQuestionRequest): Promise<void> {
    const { bindings, transport, questions } = this.#context;
    const binding = await bindings.require(sessionId);
    if (questions.settled(sessionId, questionId)) return;
    const card = questions.get(sessionId, questionId);
    if (card) assertBoundary(fits(card, answers));
    const delivered = await transport.replyToQuestion({ sessionId, questionId, answers });
    if (!delivered) {
      // The question may have been settled while the reply was under way; a new prompt would then
      // answer it a second time.
      if (questions.settled(sessionId, questionId)) return;
      if (!card?.messageId) throw new OpenCodeHarnessError('not_found');
      await answerByPrompt(this.#context, binding, { ...card, messageId: card.messageId }, answers);
    }
    await this.#settle(sessionId, questionId, 'answered', answers);
  }

  /** An engine that has lost the question sends no event, so the chat's state is refreshed here. */
  async #settle(
    sessionId: string,
    questionId: string,
    resolution: 'answered' | 'rejected',
    answers: Answers,
  ) {
    const { questions, events } = this.#context;
    if (!questions.settled(sessionId, questionId)) {
      questions.resolve(sessionId, questionId);
      events.publish(harnessEvent({ kind: 'question.resolved', sessionId, questionId, resolution, answers }));
    }
    // The engine has been dealt with by now, so a failed refresh must not make the whole operation
    // fail.
    await refreshInteractionState(this.#context, sessionId).catch(() => undefined);
  }
}

/**
 * Answers match questions by position. For a single-choice question with the options Yes and No
 * and no custom answer, ['Yes'] fits, while [], ['Yes', 'No'] and ['Maybe'] do not; a
 * multiple-choice question also accepts [].
 */
function fits({ questions }: HarnessQuestionRequest, answers: Answers): boolean {
  return (
    answers.length === questions.length &&
    questions.every(({ multiple, allowCustomAnswer, options }, index) => {
      const given = answers[index] ?? [];
      const areOptions = given.every((answer) => options.some(({ label }) => label === answer));
      return (multiple || given.length === 1) && (allowCustomAnswer || areOptions);
    })
  );
}

import { z } from 'zod';
import { QUESTION_TEXT_MAX_LENGTH, QuestionAnswerTextSchema } from '../chat/question-text.ts';
import { rendererBoundarySchema } from './boundary.ts';
import {
  HarnessMessageIdSchema,
  HarnessQuestionIdSchema,
  HarnessSessionIdSchema,
  HarnessToolCallIdSchema,
  schemaVersion,
  timestamp,
} from './identifiers.ts';
import { questionText } from './messages.ts';

export const MAX_QUESTIONS = 20;
export const MAX_QUESTION_OPTIONS = 20;
/** The most approvals, and the most questions, that one chat can wait for. */
export const MAX_PENDING_INTERACTIONS = 100;

export const HarnessQuestionOptionSchema = z.strictObject({
  label: QuestionAnswerTextSchema,
  description: z.string().trim().max(QUESTION_TEXT_MAX_LENGTH),
});

export const HarnessQuestionSchema = z.strictObject({
  header: questionText,
  question: questionText,
  options: z.array(HarnessQuestionOptionSchema).min(1).max(MAX_QUESTION_OPTIONS),
  multiple: z.boolean(),
  allowCustomAnswer: z.boolean(),
});

const ask = { schemaVersion, questionId: HarnessQuestionIdSchema, sessionId: HarnessSessionIdSchema };

/** Questions of the agent that wait for the member. */
export const questionRecord = z.strictObject({
  ...ask,
  messageId: HarnessMessageIdSchema.nullable(),
  toolCallId: HarnessToolCallIdSchema.nullable(),
  questions: z.array(HarnessQuestionSchema).min(1).max(MAX_QUESTIONS),
  createdAt: timestamp,
});

export const HarnessQuestionRequestSchema = rendererBoundarySchema(questionRecord);
export type HarnessQuestionRequest = z.infer<typeof HarnessQuestionRequestSchema>;

/** Without the boundary rule: the browser protocol has the same requests. */
export const questionRequests = {
  respond: z.strictObject({
    ...ask,
    /** One list for each question, in their order. */
    answers: z.array(z.array(QuestionAnswerTextSchema).min(1).max(20)).min(1).max(20),
  }),
  reject: z.strictObject(ask),
};

export const RespondToHarnessQuestionRequestSchema = rendererBoundarySchema(questionRequests.respond);
export type RespondToHarnessQuestionRequest = z.infer<typeof RespondToHarnessQuestionRequestSchema>;

export const RejectHarnessQuestionRequestSchema = rendererBoundarySchema(questionRequests.reject);

/** A chat's questions as they are stored. */
export const PendingQuestionStateSchema = z.strictObject({
  questions: z.array(HarnessQuestionRequestSchema).max(MAX_PENDING_INTERACTIONS),
  /** Answered or rejected ones, oldest first: the engine may tell of them once more. */
  settled: z.array(z.string().min(1).max(160)).max(2000),
});
export type PendingQuestionState = z.infer<typeof PendingQuestionStateSchema>;

import { z } from 'zod';
import { QuestionAnswerTextSchema } from '../chat/question-text.ts';
import { HarnessApprovalDecisionSchema, approvalRecord } from './approvals.ts';
import { isHarnessWebSourceUrlPath, rendererBoundarySchema } from './boundary.ts';
import {
  count,
  HarnessApprovalIdSchema,
  HarnessMessageIdSchema,
  HarnessMessagePartIdSchema,
  HarnessQuestionIdSchema,
  HarnessSessionIdSchema,
  HarnessToolCallIdSchema,
  schemaVersion,
} from './identifiers.ts';
import { MAX_DELTA_LENGTH } from './limits.ts';
import { HarnessMessagePartSchema, messageRecord, HarnessToolStateSchema, toolFields } from './messages.ts';
import { questionRecord, MAX_PENDING_INTERACTIONS } from './questions.ts';
import { sessionRecord } from './sessions.ts';
import { todoRecord } from './todos.ts';
import { usageRecord } from './usage.ts';

const session = { sessionId: HarnessSessionIdSchema };
const message = { ...session, messageId: HarnessMessageIdSchema };
const part = { ...message, partId: HarnessMessagePartIdSchema };
/** The prompt that an event belongs to; absent when that is not certain. */
const prompt = { promptMessageId: HarnessMessageIdSchema.exactOptional() };

export function event<Kind extends string, Fields extends z.core.$ZodLooseShape>(kind: Kind, fields: Fields) {
  return z.strictObject({ schemaVersion, kind: z.literal(kind), ...fields });
}

/** The events that say the same whichever records a stream carries. */
export const plainEventSchemas = [
  /** The listener may have missed something and reads the chat again. */
  event('session.invalidated', session),
  event('session.deleted', session),
  event('message.removed', message),
  event('message.part.removed', part),
  /** Streamed text; the deltas of one part and channel, joined in the order of `sequence`, are its text. */
  event('message.delta', {
    ...part,
    sequence: count,
    channel: z.enum(['text', 'thinking']),
    delta: z.string().max(MAX_DELTA_LENGTH),
  }),
  event('question.resolved', {
    ...session,
    questionId: HarnessQuestionIdSchema,
    resolution: z.enum(['answered', 'rejected']),
    /** One list for each question; none when it was rejected. */
    answers: z.array(z.array(QuestionAnswerTextSchema).max(20)).max(20),
  }),
  event('todo.updated', { todo: todoRecord }),
  event('compaction.updated', {
    ...session,
    state: z.enum(['completed', 'failed', 'running']),
    automatic: z.boolean(),
    error: z.string().trim().max(2000).nullable(),
  }),
  event('execution.finished', {
    ...prompt,
    ...session,
    status: z.enum(['cancelled', 'completed', 'failed']),
    /** Present exactly when the run failed. */
    error: z
      .strictObject({
        code: z.string().min(1).max(96),
        message: z.string().min(1).max(1024),
        correlationId: z.string().min(1).max(128),
      })
      .nullable(),
  }),
  /** All that the chat waits for at this moment; whatever else a listener holds is settled. */
  event('interactions.reconciled', {
    ...session,
    approvals: z.array(approvalRecord).max(MAX_PENDING_INTERACTIONS),
    questions: z.array(questionRecord).max(MAX_PENDING_INTERACTIONS),
  }),
  event('approval.requested', { approval: approvalRecord }),
  event('question.requested', { question: questionRecord }),
  event('context.updated', { usage: usageRecord }),
] as const;

export const toolActivityFields = {
  ...part,
  toolCallId: HarnessToolCallIdSchema,
  ...toolFields,
  displayName: z.string().min(1).max(160),
  state: HarnessToolStateSchema,
  /** What the call says last: its error, else its output, else its input. */
  summary: z.string().max(512).nullable(),
};

export const HarnessEventSchema = rendererBoundarySchema(
  z.discriminatedUnion('kind', [
    ...plainEventSchemas,
    event('session.upserted', { session: sessionRecord }),
    event('message.upserted', {
      message: messageRecord,
      /** "replay": read again from the history, not seen live. */
      observation: z.enum(['live', 'replay']).exactOptional(),
    }),
    event('message.part.upserted', { ...message, part: HarnessMessagePartSchema }),
    event('tool.activity', { ...prompt, ...toolActivityFields }),
    event('approval.resolved', {
      ...prompt,
      ...session,
      approvalId: HarnessApprovalIdSchema,
      decision: HarnessApprovalDecisionSchema,
    }),
  ]),
  { allowProhibitedFieldPath: isHarnessWebSourceUrlPath },
);
export type HarnessEvent = z.infer<typeof HarnessEventSchema>;
export type HarnessDeltaEvent = Extract<HarnessEvent, { kind: 'message.delta' }>;

export function isDelta(candidate: HarnessEvent): candidate is HarnessDeltaEvent {
  return candidate.kind === 'message.delta';
}

/** Deltas with the same key continue one text. */
export function deltaKey({ sessionId, messageId, partId, channel }: HarnessDeltaEvent): string {
  return [sessionId, messageId, partId, channel].join('\0');
}

/*
 * Defines what the window and the learning guide exchange: requests to ask, stop or close, and a
 * snapshot of the whole conversation in return. Both carry the same organization and conversation
 * ids. The two parse functions go through one helper that turns a schema failure into a
 * LearningGuideContractError, whereas LearningGuideError stands for a well-formed request that
 * could not be answered.
 */
import { z } from 'zod';
import { OrganizationIdSchema, UuidSchema } from '../values/identifiers.ts';
import { trimmedText } from '../values/trimmed-text.ts';

export const MAX_LEARNING_GUIDE_QUESTION_LENGTH = 4000;
export const MAX_LEARNING_GUIDE_MESSAGES = 200;
export const MAX_LEARNING_GUIDE_TEXT_LENGTH = 64_000;

export class LearningGuideContractError extends Error {
  override readonly name = 'LearningGuideContractError';

  constructor() {
    super('The learning guide request is invalid.');
  }
}

/**
 * Spread into the three request kinds and the snapshot, so a field added here becomes required in
 * all four.
 */
const conversation = { organizationId: OrganizationIdSchema, conversationId: UuidSchema };
const messageId = z.string().min(1).max(256);

/** The guide could not answer; "busy" while it still answers the question before. */
export class LearningGuideError extends Error {
  override readonly name = 'LearningGuideError';
  readonly code: 'not_found' | 'busy' | 'unavailable';

  /**
   * The code also forms the message: 'busy' gives "Learning guide busy." A cause can be handed
   * over through options.
   */
  constructor(code: LearningGuideError['code'], options?: ErrorOptions) {
    super(`Learning guide ${code}.`, options);
    this.code = code;
  }
}

/**
 * The kind picks the one shape that is checked. The shapes are strict, so a 'stop' that also
 * carries a text is refused.
 */
export const LearningGuideRequestSchema = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('ask'),
    ...conversation,
    text: trimmedText(MAX_LEARNING_GUIDE_QUESTION_LENGTH),
    /** The title of the article that is being read. */
    topicTitle: trimmedText(120).nullable(),
  }),
  z.strictObject({ kind: z.literal('stop'), ...conversation }),
  z.strictObject({ kind: z.literal('close'), ...conversation }),
]);
export type LearningGuideRequest = z.infer<typeof LearningGuideRequestSchema>;

/** A whole conversation as the window shows it. */
export const LearningGuideSnapshotSchema = z.strictObject({
  ...conversation,
  running: z.boolean(),
  messages: z
    .array(
      z.strictObject({
        id: messageId,
        role: z.enum(['user', 'assistant']),
        text: z.string().max(MAX_LEARNING_GUIDE_TEXT_LENGTH),
        state: z.enum(['streaming', 'complete', 'failed']),
      }),
    )
    .max(MAX_LEARNING_GUIDE_MESSAGES),
  failure: z
    .strictObject({
      id: messageId,
      reason: z.enum(['unreachable', 'failed']),
      question: z.string().max(MAX_LEARNING_GUIDE_QUESTION_LENGTH).nullable(),
    })
    .nullable(),
});
export type LearningGuideSnapshot = z.infer<typeof LearningGuideSnapshotSchema>;

export function parseLearningGuideRequest(value: unknown): LearningGuideRequest {
  return parsed(LearningGuideRequestSchema, value);
}

export function parseLearningGuideSnapshot(value: unknown): LearningGuideSnapshot {
  return parsed(LearningGuideSnapshotSchema, value);
}

/**
 * The schema's own error is dropped, so callers get a fixed message without the field that failed
 * or its content.
 */
function parsed<Schema extends z.ZodType>(schema: Schema, value: unknown): z.infer<Schema> {
  const result = schema.safeParse(value);
  if (!result.success) throw new LearningGuideContractError();
  return result.data;
}

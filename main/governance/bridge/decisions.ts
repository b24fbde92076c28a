/*
 * Checks what a decision.ask request and its answer may carry, and derives the TypeScript types
 * from the same schemas. Strict objects refuse unknown keys, and a discriminator picks the branch:
 * kind for a file, ok for a result.
 */
import { z } from 'zod';
import { ChatIdSchema } from '../../contracts/values/text-forms.ts';
import { PathSchema, text } from '../records/fields.ts';

export const ADVISOR_MESSAGE_MAX_LENGTH = 400_000;
export const DECISION_MAX_FILES = 20;

export const AdvisorTypeSchema = z.enum(['general', 'workflow']);
export type AdvisorType = z.infer<typeof AdvisorTypeSchema>;

const longText = z.string().max(1_000_000);
const anyRecord = z.record(z.string(), z.unknown());

/**
 * A text file travels with its content, a PDF only as a path that the receiver has to read.
 */
const DecisionFileSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('text'), name: text(4096), text: longText }),
  z.strictObject({ kind: z.literal('pdf'), name: text(4096), path: PathSchema }),
]);
export type DecisionFile = z.infer<typeof DecisionFileSchema>;

export const DecisionAskRequestSchema = z.strictObject({
  action: z.literal('decision.ask'),
  sessionId: ChatIdSchema,
  context: z.union([longText, anyRecord, z.array(z.unknown())]).exactOptional(),
  questions: anyRecord,
  files: z.array(DecisionFileSchema).max(DECISION_MAX_FILES).exactOptional(),
});
export type DecisionAskRequest = z.infer<typeof DecisionAskRequestSchema>;

/**
 * A success must state costUsd, with null where no cost is known; leaving the key out is refused.
 * A failure carries just a code and a message.
 */
export const DecisionAskResultSchema = z.discriminatedUnion('ok', [
  z.strictObject({
    ok: z.literal(true),
    answers: anyRecord,
    model: z.string().max(256),
    costUsd: z.number().min(0).nullable(),
    files: z
      .array(
        z.strictObject({ name: z.string().max(4096), characters: z.int().min(0), truncated: z.boolean() }),
      )
      .max(DECISION_MAX_FILES)
      .exactOptional(),
  }),
  z.strictObject({ ok: z.literal(false), code: text(80), message: text(4000) }),
]);
export type DecisionAskResult = z.infer<typeof DecisionAskResultSchema>;

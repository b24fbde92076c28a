import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';

/** The longest request that the organization's decider takes. */
export const DECISION_GATEWAY_MAX_BODY_BYTES = 256_000;

const MAX_QUESTIONS = 32;

function counted<Shape extends z.ZodType<object>>(schema: Shape, least: number, most: number) {
  const isWithin = (value: object) => {
    const count = Object.keys(value).length;
    return count >= least && count <= most;
  };
  return schema.refine(isWithin, `Expected ${least} to ${most} entries.`);
}

const instructions = z.string().min(1);
const descriptions = z.record(z.string(), z.unknown());

/** Questions by name. Each is answered with probabilities over its options, over yes and no, or over its levels. */
export const decisionQuestionsSchema = counted(
  z.record(
    z.string().min(1),
    z.discriminatedUnion('type', [
      z.strictObject({ type: z.literal('choice'), instructions, criteria: counted(descriptions, 2, 255) }),
      z.strictObject({
        type: z.literal('noul'),
        instructions,
        criteria: z
          .strictObject({ true: z.unknown().optional(), false: z.unknown().optional() })
          .exactOptional(),
      }),
      z.strictObject({
        type: z.literal('score'),
        instructions,
        /** From the lowest level to the highest. */
        criteria: z.array(z.unknown()).min(2).max(10),
      }),
    ]),
  ),
  1,
  MAX_QUESTIONS,
);

export const decisionRequestSchema = z.strictObject({
  organizationId: UuidSchema,
  /** What is to be decided about. */
  state: z.union([z.string(), z.record(z.string(), z.unknown()), z.array(z.unknown())]),
  questions: decisionQuestionsSchema,
});
export type DecisionRequest = z.infer<typeof decisionRequestSchema>;

export const decisionReplySchema = z.looseObject({
  answers: z.record(z.string(), z.unknown()),
  model: z.string(),
  usage: z.looseObject({ costUsd: z.number().nonnegative().nullable() }),
});
export type DecisionReply = z.infer<typeof decisionReplySchema>;

export const decisionStatusSchema = z.looseObject({ ready: z.boolean() });

export const NO_DECISION_MATERIAL = 'Give the material to decide about as context, files or both.';

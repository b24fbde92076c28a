/*
 * Validates the usage record of one turn: strict fields with fixed ranges first, then two checks
 * across fields. A turn may not end before it starts, though both moments may be equal, and
 * reasoning tokens count as a part of the output tokens, so they cannot exceed them.
 */
import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';

/**
 * Caps each token counter by itself, not their sum.
 */
const MAX_TOKENS = 100_000_000;

/**
 * Only tests that the text can be parsed; the text itself is kept unchanged.
 */
const moment = z.string().refine((text) => !Number.isNaN(Date.parse(text)));
const tokens = z.int().min(0).max(MAX_TOKENS);
/**
 * Null is accepted, but an empty string or a missing field is not.
 */
const reference = z
  .string()
  .regex(/^[\w.:-]{1,128}$/)
  .nullable();

/** One turn that ran on a subscription of the member's own. The order of the fields is the order they are stored in. */
export const PlanUsageEventSchema = z
  .strictObject({
    runtimeEventId: UuidSchema,
    provider: z.enum(['claude', 'chatgpt']),
    billing: z.enum(['subscription', 'api_key', 'other']),
    toolVersion: z.string().regex(/^\d+\.\d+\.\d+$/),
    model: z.string().regex(/^[\w.:/[\]-]{1,120}$/),
    status: z.enum(['completed', 'failed', 'cancelled']),
    failureCode: z
      .string()
      .regex(/^[a-z0-9_]{1,64}$/)
      .nullable(),
    startedAt: moment,
    completedAt: moment,
    durationMs: z.int().min(0).max(86_400_000),
    turns: z.int().min(0).max(10_000),
    inputTokens: tokens,
    cachedInputReadTokens: tokens,
    cachedInputWriteTokens: tokens,
    outputTokens: tokens,
    reasoningTokens: tokens,
    estimatedCostUsd: z.number().min(0).max(100_000).nullable(),
    vendorRequestId: reference,
    appSessionId: reference,
  })
  .refine(({ startedAt, completedAt }) => Date.parse(completedAt) >= Date.parse(startedAt))
  .refine(({ reasoningTokens, outputTokens }) => reasoningTokens <= outputTokens);
export type PlanUsageEvent = z.infer<typeof PlanUsageEventSchema>;

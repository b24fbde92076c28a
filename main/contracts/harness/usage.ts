import { z } from 'zod';
import { UsageQuotaSnapshotSchema } from '../usage/quota.ts';
import { trimmedText } from '../values/trimmed-text.ts';
import { rendererBoundarySchema } from './boundary.ts';
import { count, HarnessSessionIdSchema, schemaVersion, timestampOrNull } from './identifiers.ts';

/** Occupancy in percent of the limit, halves upward; it may exceed 100. */
export function contextUsagePercent(occupancy: number | null, limit: number | null): number | null {
  return occupancy === null || limit === null ? null : Math.round((occupancy / limit) * 100);
}

/** How full a chat's context window is, and what the chat has cost. */
export const usageRecord = z
  .strictObject({
    schemaVersion,
    sessionId: HarnessSessionIdSchema,
    modelProviderId: trimmedText(120).nullable(),
    modelId: trimmedText(256).nullable(),
    /** All tokens of the latest answer that used any: the context in use. */
    contextOccupancyTokens: count.nullable(),
    contextLimitTokens: z.int().min(1).nullable(),
    contextUsagePercent: count.nullable(),
    uncachedInputTokens: count,
    cacheReadTokens: count,
    /** With the tokens of the model's reasoning. */
    outputTokens: count,
    cacheWriteTokens: count,
    quotaSnapshot: UsageQuotaSnapshotSchema.exactOptional(),
    /** Null when the price of some answer is not known, or nothing was used. */
    sessionCostUsd: z.number().min(0).nullable(),
    messageCount: count,
    lastActivityAt: timestampOrNull,
  })
  .refine((usage) => (usage.modelProviderId === null) === (usage.modelId === null), {
    path: ['modelId'],
    message: 'Context model identity must be complete or absent.',
  })
  .refine(
    (usage) =>
      usage.contextUsagePercent ===
      contextUsagePercent(usage.contextOccupancyTokens, usage.contextLimitTokens),
    {
      path: ['contextUsagePercent'],
      message: 'Context percentage does not match occupancy and limit.',
    },
  );

export const HarnessContextUsageSchema = rendererBoundarySchema(usageRecord);
export type HarnessContextUsage = z.infer<typeof HarnessContextUsageSchema>;

/** What the accounting keeps of a whole chat, and of each of its messages. */
export const AccountingEntrySchema = z.strictObject({
  usage: HarnessContextUsageSchema,
  /** Messages with token use whose cost is not known. */
  unknownCosts: count,
  activeMessages: count,
  knownCostUsd: z.number().min(0),
  /** The newest message with token use. */
  latestId: z.string().nullable(),
  latestCreatedAtMs: z.number().nullable(),
});
export type AccountingEntry = z.infer<typeof AccountingEntrySchema>;

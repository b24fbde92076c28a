/*
 * Parses the settings that hold for one member in one organization: model choices, permitted ids
 * and optional weekly quotas. The outer object, the permissions and each quota keep keys they do
 * not know, while `modelDefaults` drops them.
 */
import { z } from 'zod';
import { WeeklyQuotaRuleSchema } from '../../contracts/usage/quota.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';

const ids = z.array(UuidSchema).max(100_000);
/**
 * Null means that no model is chosen. Where `.default(null)` follows, a missing key is read as
 * null too.
 */
const modelId = UuidSchema.nullable();

/** What the organization's policy groups give one member. Fields of a newer backend are carried through. */
export const EffectiveUserConfigurationSchema = z.looseObject({
  organizationId: UuidSchema,
  userId: UuidSchema,
  revision: z.int().positive(),
  sourcePolicyEpoch: z.int().min(0),
  sourcePolicyGroupIds: ids,
  selectedModelId: modelId.default(null),
  modelDefaults: z.object({
    defaultModelId: modelId,
    reasoningModelId: modelId.default(null),
    smallModelId: modelId,
    writingModelId: modelId.default(null),
  }),
  permissions: z.looseObject({ modelIds: ids, mcpServerIds: ids, mcpToolIds: ids, libraryBranchIds: ids }),
  weeklyQuotas: z.array(z.looseObject(WeeklyQuotaRuleSchema.shape)).exactOptional(),
});
export type EffectiveUserConfiguration = z.infer<typeof EffectiveUserConfigurationSchema>;

/*
 * Defines the shapes of weekly allowances: the rules that set them, the snapshot of one member's
 * use, and the progress of whole groups. Amounts stay decimal text with at most twelve decimals,
 * the width to which blocking.ts pads a fraction before it compares. The objects are strict, so an
 * unknown key is refused, and the types of meter and snapshot are inferred from their schemas.
 */
import { z } from 'zod';
import { areDistinct } from '../values/distinct.ts';
import { UuidSchema } from '../values/identifiers.ts';
import { OffsetDateTimeSchema } from '../values/times.ts';

/** US dollars as decimal text, so that no amount is ever rounded. */
const money = z.string().regex(/^\d{1,8}(?:\.\d{1,12})?$/);
const count = z.int().min(0);
const groupName = z.string().min(1).max(120);
const optionalId = UuidSchema.nullable();
const optionalName = z.string().max(256).nullable();

/** Whom an allowance covers together, in all or for one model of one provider. */
const QuotaScopeSchema = z.enum(['group', 'member', 'group_model', 'member_model']);

export const WeeklyQuotaRuleSchema = z
  .strictObject({ scope: QuotaScopeSchema, modelId: optionalId, providerId: optionalId, allowanceUsd: money })
  .refine(({ scope, modelId, providerId }) => {
    // A model scope needs both ids and the other scopes need neither; one id alone fails in either
    // case.
    const isForModel = scope.endsWith('_model');
    return isForModel === (modelId !== null) && isForModel === (providerId !== null);
  }, 'Model limits require both model and provider.')
  .refine(({ allowanceUsd }) => {
    // An allowance of 0.10 would be no use: blockingQuotas refuses a message once 0.10 or less is
    // left, here before anything is spent. '0.000' counts as zero and passes.
    const allowance = Number(allowanceUsd);
    return allowance === 0 || allowance > 0.1;
  }, 'Use zero to block access, or an allowance above $0.10.');

export const WeeklyQuotaRulesSchema = z
  .array(WeeklyQuotaRuleSchema)
  .max(64)
  .refine((rules) => {
    // The allowance is not part of the key, so two rules for the same target clash even if their
    // amounts differ. A rule for a whole group gives 'group:all:all'.
    const keys = rules.map(({ scope, modelId, providerId }) =>
      [scope, modelId ?? 'all', providerId ?? 'all'].join(':'),
    );
    return areDistinct(keys);
  }, 'Duplicate quota.');

/** A rule with the policy group that it comes from. */
export const GroupWeeklyQuotaRuleSchema = WeeklyQuotaRuleSchema.safeExtend({
  groupId: UuidSchema,
  groupName,
});

/** One allowance as it applies to the member. */
export const UsageQuotaMeterSchema = z.strictObject({
  id: z.string().min(1).max(200),
  groupId: UuidSchema,
  groupName,
  scope: QuotaScopeSchema,
  modelId: optionalId,
  providerId: optionalId,
  modelName: optionalName,
  providerName: optionalName,
  allowanceUsd: money,
  usedUsd: money,
  revision: count,
  unpricedCalls: count,
});
/**
 * mergeQuotaSnapshot matches meters by id and keeps the higher revision; blockingQuotas applies a
 * null modelId to every model.
 */
export type UsageQuotaMeter = z.infer<typeof UsageQuotaMeterSchema>;

/**
 * Plain fields and not a schema, so that they can be spread into strict objects. Compare the two
 * times as instants, since their offsets may differ.
 */
const quotaWindow = {
  schemaVersion: z.literal(1),
  organizationId: UuidSchema,
  windowStart: OffsetDateTimeSchema,
  resetsAt: OffsetDateTimeSchema,
};

/** The member's quota state at one moment. */
export const UsageQuotaSnapshotSchema = z.strictObject({
  ...quotaWindow,
  userId: UuidSchema,
  policyRevision: z.int().positive(),
  meters: z.array(UsageQuotaMeterSchema).max(256),
});
export type UsageQuotaSnapshot = z.infer<typeof UsageQuotaSnapshotSchema>;

/**
 * Both variants of the progress rule spread this shape and add their own scope and usage. Members
 * each have their own use, so their variant counts them and names the highest instead of giving
 * one sum.
 */
export const QuotaProgressRuleBaseSchema = z.strictObject({
  quotaKey: z.string().min(1).max(200),
  modelId: optionalId,
  providerId: optionalId,
  modelName: optionalName,
  providerName: optionalName,
  allowanceUsd: money,
  unpricedCalls: count,
});

/** How far the members of a group have used one allowance. */
export const UsageQuotaProgressRuleSchema = z.discriminatedUnion('scope', [
  z.strictObject({
    ...QuotaProgressRuleBaseSchema.shape,
    scope: z.enum(['group', 'group_model']),
    usedUsd: money,
  }),
  z.strictObject({
    ...QuotaProgressRuleBaseSchema.shape,
    scope: z.enum(['member', 'member_model']),
    atOrAbove80: count,
    atLimit: count,
    highest: z
      .strictObject({ userId: UuidSchema, name: z.string().max(240).nullable(), usedUsd: money })
      .nullable(),
  }),
]);

export const UsageQuotaProgressSchema = z.strictObject({
  ...quotaWindow,
  groups: z.array(
    z.strictObject({
      groupId: UuidSchema,
      groupName,
      memberCount: count,
      rules: z.array(UsageQuotaProgressRuleSchema).max(64),
    }),
  ),
});

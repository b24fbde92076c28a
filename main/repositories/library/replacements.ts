import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { ContentHashSchema } from '../../contracts/values/text-forms.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import {
  LIBRARY_COMPONENT_TYPES,
  STANDARD_REPLACEMENT_AFFECTED_GROUP_ID_LIMIT as MAX_LISTED,
} from '../../contracts/work-items/library.ts';
import { checkedReply } from '../shared/replies.ts';
import { positiveRevision, uuidOrNull, wholeCount } from '../shared/row-schemas.ts';

const componentType = z.enum(LIBRARY_COMPONENT_TYPES);

/** Long lists come cut to their first hundred, with the whole count beside them. */
function isListed(total: number, listed: number, truncated: boolean): boolean {
  return listed === Math.min(total, MAX_LISTED) && truncated === total > MAX_LISTED;
}

const eligibleReplacementSourcesSchema = z
  .strictObject({
    componentType,
    lineageRootId: UuidSchema,
    sourceCount: wholeCount,
    sources: z
      .array(
        z.strictObject({
          branchKind: z.enum(['personal', 'standard']),
          componentType,
          contentHash: ContentHashSchema,
          id: UuidSchema,
          lineageRootId: UuidSchema,
          revision: positiveRevision,
          ownerUserId: uuidOrNull.exactOptional(),
          updatedAt: OffsetDateTimeSchema.exactOptional(),
        }),
      )
      .max(MAX_LISTED),
    sourcesTruncated: z.boolean(),
    targetRevision: positiveRevision,
    targetStandardId: UuidSchema,
  })
  .refine(
    (set) =>
      !hasDuplicates(set.sources.map(({ id }) => id)) &&
      isListed(set.sourceCount, set.sources.length, set.sourcesTruncated) &&
      set.sources.every(
        (source) =>
          source.componentType === set.componentType &&
          source.lineageRootId === set.lineageRootId &&
          source.id !== set.targetStandardId,
      ),
  );
export type EligibleReplacementSources = z.infer<typeof eligibleReplacementSourcesSchema>;

/** The draft of the organization's policy, in which the new standard takes the old one's place. */
const replacementDraftSchema = z.strictObject({
  contentHash: ContentHashSchema,
  policyId: UuidSchema,
  revision: positiveRevision,
});

const affectedReplacementFields = {
  affectedPolicyGroupCount: wholeCount,
  affectedPolicyGroupIds: z.array(UuidSchema).max(MAX_LISTED),
  affectedPolicyGroupIdsTruncated: z.boolean(),
  substitutionCount: wholeCount,
  zeroSubstitution: z.boolean(),
};

function isConsistent(result: z.infer<z.ZodObject<typeof affectedReplacementFields>>): boolean {
  const { affectedPolicyGroupCount: total, affectedPolicyGroupIds: ids, substitutionCount } = result;
  return (
    !hasDuplicates(ids) &&
    isListed(total, ids.length, result.affectedPolicyGroupIdsTruncated) &&
    substitutionCount === total &&
    result.zeroSubstitution === (total === 0)
  );
}

const source = {
  organizationId: UuidSchema,
  sourceBranchId: UuidSchema,
  sourceContentHash: ContentHashSchema,
  sourceRevision: positiveRevision,
  targetRevision: positiveRevision,
  targetStandardId: UuidSchema,
};

const replacementPreviewSchema = z
  .strictObject({
    ...affectedReplacementFields,
    ...source,
    affectedPolicyGroups: z
      .array(
        z.strictObject({
          id: UuidSchema,
          kind: z.enum(['custom', 'everyone']),
          name: z.string().min(1).max(120),
          revision: positiveRevision,
        }),
      )
      .max(MAX_LISTED),
    componentType,
    draft: replacementDraftSchema,
    lineageRootId: UuidSchema,
  })
  .refine(isConsistent)
  .refine(
    ({ affectedPolicyGroups: groups, affectedPolicyGroupIds: ids }) =>
      groups.length === ids.length && groups.every(({ id }, index) => id === ids[index]),
  );
export type StandardReplacementPreview = z.infer<typeof replacementPreviewSchema>;

const replacementReceiptSchema = z
  .strictObject({
    ...affectedReplacementFields,
    ...source,
    auditEventId: UuidSchema,
    deduplicatedAssignmentCount: wholeCount,
    draftAfter: replacementDraftSchema,
    draftBefore: replacementDraftSchema,
    newStandard: z.strictObject({
      componentType,
      contentHash: ContentHashSchema,
      id: UuidSchema,
      lineageRootId: UuidSchema,
      organizationId: UuidSchema,
      parentBranchId: UuidSchema,
      parentContentHashAtFork: ContentHashSchema,
      parentRevisionAtFork: positiveRevision,
      revision: positiveRevision,
    }),
  })
  .refine(isConsistent)
  .refine(
    ({ newStandard, ...receipt }) =>
      newStandard.organizationId === receipt.organizationId &&
      newStandard.parentBranchId === receipt.sourceBranchId &&
      newStandard.parentRevisionAtFork === receipt.sourceRevision &&
      newStandard.parentContentHashAtFork === receipt.sourceContentHash &&
      newStandard.contentHash === receipt.sourceContentHash &&
      newStandard.revision === 1,
  )
  .refine(
    ({ draftBefore: before, draftAfter: after, zeroSubstitution }) =>
      after.policyId === before.policyId &&
      (zeroSubstitution
        ? after.revision === before.revision && after.contentHash === before.contentHash
        : after.revision === before.revision + 1),
  );
export type StandardReplacementReceipt = z.infer<typeof replacementReceiptSchema>;

export interface ReplacementTarget {
  readonly organizationId: string;
  readonly targetStandardId: string;
  readonly expectedTargetRevision: number;
}

export interface ReplacementChoice extends ReplacementTarget {
  readonly sourceBranchId: string;
  readonly expectedSourceRevision: number;
  readonly expectedSourceContentHash: string;
}

export interface StandardReplacement extends ReplacementChoice {
  readonly draftPolicyId: string;
  readonly expectedDraftRevision: number;
  readonly expectedDraftContentHash: string;
  readonly idempotencyKey: string;
}

const target = (input: ReplacementTarget) => ({
  expected_target_revision: input.expectedTargetRevision,
  target_organization_id: input.organizationId,
  target_standard_id: input.targetStandardId,
});

const choice = (input: ReplacementChoice) => ({
  expected_source_content_hash: input.expectedSourceContentHash,
  expected_source_revision: input.expectedSourceRevision,
  source_branch_id: input.sourceBranchId,
  ...target(input),
});

export async function listEligibleStandardReplacementSources(
  transport: CloudTransport,
  input: ReplacementTarget,
  signal?: AbortSignal,
): Promise<EligibleReplacementSources> {
  const procedure = 'list_eligible_library_standard_replacement_sources';
  const reply = await transport.rpc(procedure, target(input), signal);
  return checkedReply(eligibleReplacementSourcesSchema, reply, 'Replacement source set is malformed.');
}

export async function previewStandardReplacement(
  transport: CloudTransport,
  input: ReplacementChoice,
  signal?: AbortSignal,
): Promise<StandardReplacementPreview> {
  const reply = await transport.rpc('preview_library_standard_replacement', choice(input), signal);
  return checkedReply(replacementPreviewSchema, reply, 'Standard replacement preview is malformed.');
}

export async function replaceStandard(
  transport: CloudTransport,
  input: StandardReplacement,
  signal?: AbortSignal,
): Promise<StandardReplacementReceipt> {
  const command = {
    command_idempotency_key: input.idempotencyKey,
    expected_draft_content_hash: input.expectedDraftContentHash,
    expected_draft_revision: input.expectedDraftRevision,
    target_draft_policy_id: input.draftPolicyId,
    ...choice(input),
  };
  const reply = await transport.rpc('replace_library_standard', command, signal);
  return checkedReply(replacementReceiptSchema, reply, 'Standard replacement receipt is malformed.');
}

/*
 * Turns rows for policy groups, their members, managed policies and effective configurations into
 * typed records, and reads the replies of a policy check and a policy diff. Rows go through
 * rowMapper tables, where wholeRow gathers several columns into the nested defaults and
 * permissions of a group. Replies must first be JSON objects and then pass a schema through
 * checkedReply, before their hashes are read with the hash readers.
 */
import { z } from 'zod';
import { WeeklyQuotaRulesSchema } from '../../contracts/usage/quota.ts';
import { named } from '../../contracts/values/field-kit.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { rowMapper, wholeRow } from '../shared/row-mapper.ts';
import { checkedReply } from '../shared/replies.ts';
import {
  asHash,
  asJsonObject,
  asJsonValue,
  asNumber,
  asNumberOrNull,
  asOptionalHash,
  asOptionalTimestamp,
  asRevision,
  asText,
  asTextList,
  asTextOrNull,
  asTimestamp,
} from '../shared/row-values.ts';

const modelDefaults = rowMapper({
  defaultModelId: asTextOrNull,
  reasoningModelId: asTextOrNull,
  smallModelId: asTextOrNull,
  writingModelId: asTextOrNull,
});

/**
 * Four null ids become one null, meaning that the group sets no defaults. If only smallModelId is
 * set, the whole object is returned with null in the other three.
 */
function groupDefaults(row: PlainRecord): ReturnType<typeof modelDefaults> | null {
  const defaults = modelDefaults(row);
  return Object.values(defaults).every((id) => id === null) ? null : defaults;
}

/**
 * The columns carry a permitted_ prefix that the fields lack, so they are read by hand, and their
 * names are passed along to the text list reader.
 */
const groupPermissions = (row: PlainRecord) => ({
  libraryBranchIds: asTextList(row['permitted_library_branch_ids'], 'permitted_library_branch_ids'),
  mcpServerIds: asTextList(row['permitted_mcp_server_ids'], 'permitted_mcp_server_ids'),
  mcpToolIds: asTextList(row['permitted_mcp_tool_ids'], 'permitted_mcp_tool_ids'),
  modelIds: asTextList(row['permitted_model_ids'], 'permitted_model_ids'),
  // Their forms are the backend's own.
  personalSkills: asJsonValue(row['personal_skills'], 'Policy group personal skills'),
  uiCapabilities: asJsonValue(row['ui_capabilities'], 'Policy group capabilities'),
});

const mapGroupColumns = rowMapper({
  createdAt: asTimestamp,
  id: asText,
  kind: asText,
  modelDefaults: wholeRow(groupDefaults),
  name: asText,
  organizationId: asText,
  permissions: wholeRow(groupPermissions),
  revision: asRevision,
  updatedAt: asTimestamp,
});

/**
 * An interface, because the key is optional and the result of the column table alone would not
 * have it.
 */
export interface PolicyGroup extends ReturnType<typeof mapGroupColumns> {
  /** Present when the group has any. */
  readonly weeklyQuotas?: z.infer<typeof WeeklyQuotaRulesSchema>;
}

export function mapPolicyGroupRow(row: PlainRecord): PolicyGroup {
  // A null or absent column counts as no rules. A malformed one makes parse throw the schema's own
  // error.
  const weeklyQuotas = WeeklyQuotaRulesSchema.parse(row['weekly_quotas'] ?? []);
  // For an empty list the condition is false, and spreading false adds nothing, so the key is
  // absent and not undefined.
  return { ...(weeklyQuotas.length > 0 && { weeklyQuotas }), ...mapGroupColumns(row) };
}

export type PolicyGroupMember = ReturnType<typeof mapPolicyGroupMember>;
export const mapPolicyGroupMember = rowMapper({
  createdAt: asTimestamp,
  organizationId: asText,
  policyGroupId: asText,
  userId: asText,
});

export type ManagedPolicy = ReturnType<typeof mapManagedPolicy>;
export const mapManagedPolicy = rowMapper({
  activatedAt: asOptionalTimestamp,
  archivedAt: asOptionalTimestamp,
  contentHash: asTextOrNull,
  createdAt: asTimestamp,
  id: asText,
  organizationId: asText,
  payload: named('Managed policy payload', asJsonValue),
  revision: asRevision,
  schemaVersion: asNumber,
  status: asText,
  version: asNumberOrNull,
});

export type ManagedConfiguration = ReturnType<typeof mapManagedConfiguration>;
export const mapManagedConfiguration = rowMapper({
  effectiveConfig: named('Managed effective configuration', asJsonObject),
  id: asText,
  organizationId: asText,
  revision: asRevision,
  schemaVersion: asNumber,
  sourcePolicyEpoch: asNumber,
  sourcePolicyGroupIds: asTextList,
  updatedAt: asTimestamp,
  userId: asText,
});

/**
 * Diagnostics stay unknown here because mapDiagnostic checks them one by one. Unlike a strict
 * object, this schema lets further keys in the reply pass and drops them.
 */
const PolicyCheckSchema = z.object({
  checkedDraftHash: z.string(),
  valid: z.boolean(),
  diagnostics: z.array(z.unknown()),
});
const DiagnosticSchema = z.object({
  code: z.string(),
  message: z.string(),
  path: z.array(z.unknown()),
  severity: z.unknown().optional(),
});

export function mapManagedPolicyCheck(reply: unknown) {
  const check = checkedReply(
    PolicyCheckSchema,
    asJsonObject(reply, 'Managed policy check'),
    'Managed policy check result is malformed.',
  );
  return {
    diagnostics: check.diagnostics.map(mapDiagnostic),
    draftHash: asHash(check.checkedDraftHash),
    valid: check.valid,
  };
}

/**
 * One malformed diagnostic refuses the whole check, since nothing catches the error on the way.
 * Path parts other than numbers and texts are dropped: models, null, 2 becomes models, 2. Only the
 * exact word warning gives a warning; a missing or unknown severity counts as an error, so it is
 * not played down.
 */
function mapDiagnostic(value: unknown) {
  const label = 'Managed policy diagnostic';
  const diagnostic = checkedReply(DiagnosticSchema, asJsonObject(value, label), `${label} is malformed.`);
  return {
    code: diagnostic.code,
    message: diagnostic.message,
    path: diagnostic.path.filter((part) => typeof part === 'number' || typeof part === 'string'),
    severity: diagnostic.severity === 'warning' ? 'warning' : 'error',
  } as const;
}

const PolicyDiffSchema = z.object({ draftHash: z.string(), activeHash: z.string().nullable() });

export function mapManagedPolicyDiff(reply: unknown) {
  // Kept whole and returned as changes, because the schema's output holds just the two hashes and
  // would lose the rest of the diff.
  const changes = asJsonObject(reply, 'Managed policy diff');
  const diff = checkedReply(PolicyDiffSchema, changes, 'Managed policy diff result is malformed.');
  return { activeHash: asOptionalHash(diff.activeHash), changes, draftHash: asHash(diff.draftHash) };
}

/*
 * Reads policy groups and their members from tables, and changes them through named remote
 * procedures. Reads are narrowed to one organization and mapped row by row. Changes to an existing
 * group share the same three command fields, and apart from deletion the commands go through send,
 * which maps the reply back into a group. A caller therefore takes the revision for its next
 * change from the group it last received.
 */
import type { CloudTransport } from '../../cloud/transport.ts';
import { WeeklyQuotaRulesSchema } from '../../contracts/usage/quota.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import {
  mapPolicyGroupMember,
  mapPolicyGroupRow,
  type PolicyGroup,
  type PolicyGroupMember,
} from '../mappers/policy.ts';
import { POLICY_GROUP_COLUMNS, POLICY_MEMBER_COLUMNS } from '../shared/columns.ts';
import { readPage, type Page, type PageRequest } from '../shared/paging.ts';
import { asRow } from '../shared/replies.ts';
import { equals, readOne } from '../shared/reads.ts';

/**
 * Hands readPage a description of the query along with the page wanted; paging itself is left to
 * that helper.
 */
export function listGroups(
  transport: CloudTransport,
  organizationId: string,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<PolicyGroup>> {
  return readPage(
    transport,
    {
      table: 'policy_groups',
      columns: POLICY_GROUP_COLUMNS,
      filters: [equals('organization_id', organizationId)],
      orderColumn: 'updated_at',
      map: mapPolicyGroupRow,
    },
    page,
    signal,
  );
}

export async function loadGroup(
  transport: CloudTransport,
  organizationId: string,
  groupId: string,
  signal?: AbortSignal,
): Promise<PolicyGroup | null> {
  // Both filters must match, so the id of a group in another organization finds no row.
  return readOne(
    transport,
    {
      table: 'policy_groups',
      columns: POLICY_GROUP_COLUMNS,
      filters: [equals('organization_id', organizationId), equals('id', groupId)],
      map: mapPolicyGroupRow,
    },
    signal,
  );
}

export function listGroupMembers(
  transport: CloudTransport,
  organizationId: string,
  groupId: string,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<PolicyGroupMember>> {
  // Membership rows are told apart by user_id, so idColumn is named here; the group listing leaves
  // it to readPage.
  return readPage(
    transport,
    {
      table: 'policy_group_members',
      columns: POLICY_MEMBER_COLUMNS,
      filters: [equals('organization_id', organizationId), equals('policy_group_id', groupId)],
      orderColumn: 'created_at',
      idColumn: 'user_id',
      map: mapPolicyGroupMember,
    },
    page,
    signal,
  );
}

/**
 * What a change to an existing group carries. Neither the revision nor the key is checked on this
 * side: both travel with the command for the procedure to judge.
 */
export interface GroupCommand {
  readonly groupId: string;
  readonly expectedRevision: number;
  readonly idempotencyKey: string;
}

/**
 * Translates the shared fields into the argument names that the procedures are called with.
 * Renaming one here changes four commands and the deletion at once.
 */
const groupCommand = (input: GroupCommand) => ({
  command_idempotency_key: input.idempotencyKey,
  expected_revision: input.expectedRevision,
  target_group_id: input.groupId,
});

/**
 * The reply has to be a group row. One that the mapper can't read makes the promise reject even
 * though the procedure has already been called, so a rejection does not prove that nothing
 * changed.
 */
async function send(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  signal?: AbortSignal,
): Promise<PolicyGroup> {
  return mapPolicyGroupRow(asRow(await transport.rpc(procedure, input, signal)));
}

export interface NewGroup {
  readonly organizationId: string;
  readonly name: string;
  readonly idempotencyKey: string;
}

/**
 * There is no group id or revision to send yet, so groupCommand is not used and the organization
 * is named instead.
 */
export function createGroup(transport: CloudTransport, input: NewGroup, signal?: AbortSignal) {
  const group = {
    command_idempotency_key: input.idempotencyKey,
    group_name: input.name,
    target_organization_id: input.organizationId,
  };
  return send(transport, 'create_policy_group', group, signal);
}

export interface GroupQuotas extends GroupCommand {
  readonly quotas: unknown;
}

/**
 * The rules arrive as unknown and are parsed before the call, so bad rules never reach the
 * transport. Being async, the function reports them as a rejected promise and not as a synchronous
 * throw.
 */
export async function replaceGroupQuotas(
  transport: CloudTransport,
  input: GroupQuotas,
  signal?: AbortSignal,
): Promise<PolicyGroup> {
  const quotas = { ...groupCommand(input), quota_rules: WeeklyQuotaRulesSchema.parse(input.quotas) };
  return send(transport, 'replace_policy_group_quotas', quotas, signal);
}

export interface GroupName extends GroupCommand {
  readonly name: string;
}

export function updateGroupName(transport: CloudTransport, input: GroupName, signal?: AbortSignal) {
  return send(transport, 'update_policy_group', { ...groupCommand(input), group_name: input.name }, signal);
}

/**
 * The list is sent as it is given: an empty one goes out as an empty array, not as a missing
 * argument.
 */
export interface GroupMembers extends GroupCommand {
  readonly userIds: readonly string[];
}

export function replaceGroupMembers(transport: CloudTransport, input: GroupMembers, signal?: AbortSignal) {
  const members = { ...groupCommand(input), member_user_ids: input.userIds };
  return send(transport, 'replace_policy_group_members', members, signal);
}

/**
 * No field is optional, so a caller changing one list must supply the others too, normally from
 * the group it last loaded.
 */
export interface GroupResources extends GroupCommand {
  readonly personalSkills: unknown;
  readonly libraryBranchIds: readonly string[];
  readonly mcpServerIds: readonly string[];
  readonly mcpToolIds: readonly string[];
  readonly modelIds: readonly string[];
  readonly uiCapabilities: unknown;
  /**
   * A null is sent along as null, which keeps "no default" distinct from a forgotten field.
   */
  readonly defaults: {
    readonly defaultModelId: string | null;
    readonly reasoningModelId: string | null;
    readonly smallModelId: string | null;
    readonly writingModelId: string | null;
  };
}

export function replaceGroupResources(
  transport: CloudTransport,
  input: GroupResources,
  signal?: AbortSignal,
) {
  const { defaults } = input;
  const resources = {
    ...groupCommand(input),
    allow_personal_skills: input.personalSkills,
    library_branch_ids: input.libraryBranchIds,
    managed_default_model_id: defaults.defaultModelId,
    managed_reasoning_model_id: defaults.reasoningModelId,
    managed_small_model_id: defaults.smallModelId,
    managed_writing_model_id: defaults.writingModelId,
    managed_ui_capabilities: input.uiCapabilities,
    mcp_server_ids: input.mcpServerIds,
    mcp_tool_ids: input.mcpToolIds,
    model_ids: input.modelIds,
  };
  return send(transport, 'replace_policy_group_resources', resources, signal);
}

/**
 * The reply is returned unmapped, since send would insist on a group row.
 */
export function deleteGroup(
  transport: CloudTransport,
  input: GroupCommand,
  signal?: AbortSignal,
): Promise<unknown> {
  return transport.rpc('delete_policy_group', groupCommand(input), signal);
}

/*
 * Works out what each member may use by laying the stored changes of a policy record over a set of
 * defaults. A record stores just the fields that somebody changed, and effectiveConfiguration
 * fills in the rest on each read, so a change to the defaults reaches every field that a record
 * leaves out. Publishing merges changes into all records of an organization under a higher epoch.
 * Revoking leaves the grants alone and raises a counter on the organization or on one membership.
 */
import { z } from 'zod';
import {
  OSTREL_PRODUCT_TOOL_PRESENTATIONS,
  PRODUCT_MCP_SERVER_ID,
  PRODUCT_MCP_SERVER_KEY,
} from '../../../main/contracts/agents/product-tools.ts';
import { GroupWeeklyQuotaRuleSchema } from '../../../main/contracts/usage/quota.ts';
import { connectorId, toolId } from '../../connectors/connector.ts';
import { HOSTED_CONNECTORS } from '../../connectors/hosted/index.ts';
import { GATEWAY_MODELS } from '../../gateway/models.ts';
import type { RowOf } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';
import { PLAN_MODELS } from './models.ts';

const ids = z.array(z.uuid());
const modelId = z.uuid().nullable();

/** What a member's policy record holds. A field that nobody has changed has its default. */
const grants = {
  modelIds: ids,
  mcpServerIds: ids,
  mcpToolIds: ids,
  libraryBranchIds: ids,
  defaultModelId: modelId,
  reasoningModelId: modelId,
  smallModelId: modelId,
  writingModelId: modelId,
  weeklyQuotas: z.array(GroupWeeklyQuotaRuleSchema),
};

/**
 * Every field is required here, so a configuration is complete once it passes.
 */
const GrantsSchema = z.object(grants);
/**
 * Unknown fields are refused, and a missing field stays missing instead of turning into a default.
 * That lets a record show which fields were changed.
 */
export const GrantChangesSchema = z.strictObject(grants).partial();
type GrantChanges = z.infer<typeof GrantChangesSchema>;

/**
 * The default model of each role is also the first of modelIds, so the defaults permit the models
 * they name. Remote connectors add their server id but no tool ids.
 */
const DEFAULT_GRANTS = {
  // The same model answers on every route, and the others are there for tests.
  modelIds: [GATEWAY_MODELS[0], ...PLAN_MODELS].map(({ id }) => id),
  mcpServerIds: [PRODUCT_MCP_SERVER_ID, ...HOSTED_CONNECTORS.map(connectorId)],
  mcpToolIds: [
    ...OSTREL_PRODUCT_TOOL_PRESENTATIONS.map(({ mcpToolId }) => mcpToolId),
    ...HOSTED_CONNECTORS.filter(({ remote }) => !remote).flatMap((connector) =>
      connector.tools.map((tool) => toolId(connector, tool)),
    ),
  ],
  libraryBranchIds: [],
  defaultModelId: GATEWAY_MODELS[0].id,
  reasoningModelId: GATEWAY_MODELS[0].id,
  smallModelId: GATEWAY_MODELS[0].id,
  writingModelId: GATEWAY_MODELS[0].id,
  weeklyQuotas: [],
};

/**
 * Its id is among the default servers, so members have it until their record holds a server list
 * without it.
 */
export const PRODUCT_TOOL_SERVER = {
  id: PRODUCT_MCP_SERVER_ID,
  organizationId: null,
  serverKey: PRODUCT_MCP_SERVER_KEY,
  displayName: 'Ostrel',
  description: 'Tasks, workflow runs, automations, meetings, projects and people.',
  sourceKind: 'ostrel_product',
  gatewayRouteId: null,
  faviconBaseUrl: null,
  iconAsset: null,
  authenticationStrategies: ['none'],
  activeRevision: 1,
  activeToolManifest: {
    tools: OSTREL_PRODUCT_TOOL_PRESENTATIONS.map(({ mcpToolId, name, displayName, risk }) => ({
      id: mcpToolId,
      name,
      description: displayName,
      risk,
      contractVersion: 1,
    })),
  },
  requestTimeoutMs: null,
};

/**
 * Gives undefined when the member has no record in this organization.
 */
export function policyRecord(store: RowStore, organizationId: string, userId: string) {
  return store.list('managed_configurations', { organization_id: organizationId, user_id: userId })[0];
}

/** Which skills are permitted follows from what the member sees, so whoever needs them passes them in. */
export function effectiveConfiguration(
  record: RowOf<'managed_configurations'>,
  libraryBranchIds: readonly string[] = [],
) {
  // The stored changes come second and so win, one whole field at a time. A record with modelIds
  // [] permits no model at all, while one without modelIds gets the full default list.
  const granted = GrantsSchema.parse({
    ...DEFAULT_GRANTS,
    ...GrantChangesSchema.parse(record.effective_config),
  });
  // What remains after the named fields is the four model choices. The listed branches are taken
  // out by name, or they would end up in modelDefaults; the caller's list takes their place in the
  // permissions.
  const {
    modelIds,
    mcpServerIds,
    mcpToolIds,
    libraryBranchIds: _listed,
    weeklyQuotas,
    ...modelDefaults
  } = granted;
  return {
    schemaVersion: 1,
    organizationId: record.organization_id,
    userId: record.user_id,
    revision: record.revision,
    sourcePolicyEpoch: record.source_policy_epoch,
    sourcePolicyGroupIds: record.source_policy_group_ids,
    updatedAt: record.updated_at,
    selectedModelId: null,
    modelDefaults,
    permissions: { modelIds, mcpServerIds, mcpToolIds, libraryBranchIds },
    weeklyQuotas,
  };
}

/** As when an administrator publishes a policy: a new epoch, and a new revision of each member's record. */
export function publishPolicy(store: RowStore, organizationId: string, changes: GrantChanges): void {
  // An organization without an epoch counts as 0, so its first policy gets epoch 1.
  const epoch = (store.find('organizations', organizationId)?.managed_policy_epoch ?? 0) + 1;
  store.save('organizations', { id: organizationId, managed_policy_epoch: epoch });
  for (const { id, effective_config: before } of store.list('managed_configurations', {
    organization_id: organizationId,
  })) {
    // A field in the changes replaces the stored one entirely, and fields that the changes don't
    // name keep what this member had.
    const after = { ...GrantChangesSchema.parse(before), ...changes };
    store.save('managed_configurations', { id, effective_config: after, source_policy_epoch: epoch });
  }
}

/** Ends every gateway capability of one member, or of all. */
export function revokeCapabilities(store: RowStore, organizationId: string, userId?: string): void {
  // One counter on the organization stands for all members, so their own rows need no write.
  if (userId === undefined) {
    const epoch = store.find('organizations', organizationId)?.capability_revocation_epoch ?? 0;
    store.save('organizations', { id: organizationId, capability_revocation_epoch: epoch + 1 });
    return;
  }
  const epoch =
    store.find('organization_members', `${organizationId}:${userId}`)?.capability_revocation_epoch ?? 0;
  // A membership is looked up by its joined key but saved by the two ids which make up that key.
  const member = { organization_id: organizationId, user_id: userId };
  store.save('organization_members', { ...member, capability_revocation_epoch: epoch + 1 });
}

import { type Context, assertMember, procedure, uuid } from '../procedures/procedure.ts';
import type { RowOf } from '../store/collections.ts';
import { effectiveConfiguration, policyRecord, PRODUCT_TOOL_SERVER } from './grants.ts';
import { runtimeModels } from './models.ts';

/** The member's own policy record; nobody reads that of somebody else. */
function configurationOf(
  { store, caller }: Context,
  organizationId: string,
  userId: string,
): RowOf<'managed_configurations'> | undefined {
  return userId === caller.id ? policyRecord(store, organizationId, userId) : undefined;
}

const member = { p_organization_id: uuid, p_user_id: uuid };

export const POLICY_PROCEDURES = {
  check_effective_configuration_revision_with_search: procedure(
    member,
    (context, { p_organization_id: organizationId, p_user_id: userId }) => {
      assertMember(context, organizationId);
      const { store } = context;
      const configuration = configurationOf(context, organizationId, userId);
      if (!configuration) return null;
      const organization = store.find('organizations', organizationId);
      const membership = store.find('organization_members', `${organizationId}:${userId}`);
      return {
        searchAvailable: true,
        organizationId,
        userId,
        revision: configuration.revision,
        sourcePolicyEpoch: configuration.source_policy_epoch,
        organizationCapabilityRevocationEpoch: organization?.capability_revocation_epoch ?? 0,
        userCapabilityRevocationEpoch: membership?.capability_revocation_epoch ?? 0,
      };
    },
  ),

  load_effective_configuration_v4: procedure(
    member,
    (context, { p_organization_id: organizationId, p_user_id: userId }) => {
      assertMember(context, organizationId);
      const record = configurationOf(context, organizationId, userId);
      return record ? { ...record, effective_config: effectiveConfiguration(record) } : null;
    },
  ),

  load_governed_runtime_catalog_with_access_v9: procedure(
    { target_organization_id: uuid },
    (context, { target_organization_id: organizationId }) => {
      assertMember(context, organizationId);
      const configuration = configurationOf(context, organizationId, context.caller.id);
      if (!configuration) return null;
      const { modelIds, mcpServerIds } = effectiveConfiguration(configuration).permissions;
      const servers = [PRODUCT_TOOL_SERVER].filter(({ id }) => mcpServerIds.includes(id));
      return {
        schemaVersion: 8,
        organizationId,
        userId: context.caller.id,
        managedConfigurationRevision: configuration.revision,
        sourcePolicyEpoch: configuration.source_policy_epoch,
        models: runtimeModels(context.modelName).filter(({ id }) => modelIds.includes(id)),
        planModels: [],
        mcpServers: servers,
        localMcpServers: [],
        oauthClients: [],
        connectionStates: servers.map(({ id }) => ({
          serverId: id,
          status: 'connected',
          ownerMode: 'none',
          authenticationStrategy: 'none',
          accountLabel: null,
          personalConnectionId: null,
          personalConnectionRevision: null,
          problem: null,
        })),
      };
    },
  ),
};

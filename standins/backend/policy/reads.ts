import { type Context, assertMember, procedure, uuid } from '../procedures/procedure.ts';
import type { RowOf } from '../store/collections.ts';

const DAY = 86_400_000;
const WEEK = 7 * DAY;
/** 1970 began on a Thursday; weeks here begin on Monday. */
const FIRST_MONDAY = 4 * DAY;

/** The member's own policy record; nobody reads that of somebody else. */
function configurationOf(
  { store, caller }: Context,
  organizationId: string,
  userId: string,
): RowOf<'managed_configurations'> | undefined {
  if (userId !== caller.id) return undefined;
  return store.list('managed_configurations', { organization_id: organizationId, user_id: userId })[0];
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
        searchAvailable: false,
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
      return configurationOf(context, organizationId, userId) ?? null;
    },
  ),

  // Nobody has set up a model or a connector for the seeded organizations yet.
  load_governed_runtime_catalog_with_access_v9: procedure(
    { target_organization_id: uuid },
    (context, { target_organization_id: organizationId }) => {
      assertMember(context, organizationId);
      const configuration = configurationOf(context, organizationId, context.caller.id);
      if (!configuration) return null;
      return {
        schemaVersion: 8,
        organizationId,
        userId: context.caller.id,
        managedConfigurationRevision: configuration.revision,
        sourcePolicyEpoch: configuration.source_policy_epoch,
        models: [],
        planModels: [],
        mcpServers: [],
        localMcpServers: [],
        oauthClients: [],
        connectionStates: [],
      };
    },
  ),

  read_usage_quota_snapshot: procedure(
    { target_organization_id: uuid, target_user_id: uuid },
    (context, { target_organization_id: organizationId, target_user_id: userId }) => {
      assertMember(context, organizationId);
      const start = Math.floor((context.clock.now() - FIRST_MONDAY) / WEEK) * WEEK + FIRST_MONDAY;
      return {
        schemaVersion: 1,
        organizationId,
        userId,
        windowStart: new Date(start).toISOString(),
        resetsAt: new Date(start + WEEK).toISOString(),
        policyRevision: configurationOf(context, organizationId, userId)?.revision ?? 1,
        // An allowance counts from when its policy is published, which this server does not do.
        meters: [],
      };
    },
  ),
};

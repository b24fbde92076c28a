/*
 * Answers a member's questions about their own policy: whether it has changed, what it grants in
 * full, and which models and connectors it opens. Each read first asserts membership, then fetches
 * the record through configurationOf, and replies null when there is none. The stored record holds
 * changes only, so the two larger reads pass it through effectiveConfiguration before using it.
 * The catalogue then filters models and the product's own server by the permitted ids.
 */
import { hostedCatalogue } from '../../connectors/catalogue.ts';
import { localCatalogue } from '../local-connectors/catalogue.ts';
import { type Context, assertMember, procedure, uuid } from '../procedures/procedure.ts';
import { permittedSkills, withCurrentSkills } from '../skills/grants.ts';
import type { RowOf } from '../store/collections.ts';
import { effectiveConfiguration, policyRecord, PRODUCT_TOOL_SERVER } from './grants.ts';
import { PLAN_MODELS, runtimeModels } from './models.ts';

/** The member's own policy record; nobody reads that of somebody else. */
function configurationOf(
  context: Context,
  organizationId: string,
  userId: string,
): RowOf<'managed_configurations'> | undefined {
  // Asking for another member's record gives the same undefined as having none, so the reply
  // doesn't tell the two apart.
  const record =
    userId === context.caller.id ? policyRecord(context.store, organizationId, userId) : undefined;
  // Each read gets its record from here, so the revision in the small check and the one in the
  // full configuration are worked out in the same way.
  return record && withCurrentSkills(context, record);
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
      // A client can compare these numbers with those it holds before it loads the whole
      // configuration. The two revocation counters come from different rows, the organization's
      // and the membership's, and a missing one counts as 0.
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
      if (!record) return null;
      // The skills are worked out on each read and handed in, because effectiveConfiguration drops
      // the branch list stored in the record.
      const skillIds = permittedSkills(context, record).map(({ id }) => id);
      // effective_config comes after the spread so that the complete configuration replaces the
      // stored changes of the same name.
      return { ...record, effective_config: effectiveConfiguration(record, skillIds) };
    },
  ),

  load_governed_runtime_catalog_with_access_v9: procedure(
    { target_organization_id: uuid },
    (context, { target_organization_id: organizationId }) => {
      assertMember(context, organizationId);
      // This call takes no user id, so the catalogue is always the caller's own.
      const configuration = configurationOf(context, organizationId, context.caller.id);
      if (!configuration) return null;
      // Skills aren't passed, so the branch list here is empty; only the model and server ids are
      // used.
      const { modelIds, mcpServerIds } = effectiveConfiguration(configuration).permissions;
      // Holds one server or none. The same list feeds mcpServers and connectionStates below, so
      // the product's server never appears in one without the other.
      const servers = [PRODUCT_TOOL_SERVER].filter(({ id }) => mcpServerIds.includes(id));
      const hosted = hostedCatalogue(context.store, { organizationId, userId: context.caller.id });
      return {
        schemaVersion: 8,
        organizationId,
        userId: context.caller.id,
        managedConfigurationRevision: configuration.revision,
        sourcePolicyEpoch: configuration.source_policy_epoch,
        models: runtimeModels(context.modelName).filter(({ id }) => modelIds.includes(id)),
        planModels: PLAN_MODELS.filter(({ id }) => modelIds.includes(id)).map((model) => ({
          ...model,
          organizationId,
        })),
        mcpServers: [...servers, ...hosted.mcpServers],
        localMcpServers: localCatalogue(context.store, organizationId, context.caller.id),
        oauthClients: hosted.oauthClients,
        connectionStates: [
          ...hosted.connectionStates,
          ...servers.map(({ id }) => ({
            serverId: id,
            status: 'connected',
            ownerMode: 'none',
            authenticationStrategy: 'none',
            accountLabel: null,
            personalConnectionId: null,
            personalConnectionRevision: null,
            problem: null,
          })),
        ],
      };
    },
  ),
};

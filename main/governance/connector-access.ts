import { CapabilityFailure } from '../contracts/agents/failures.ts';
import type { ResolvedHarnessCatalog } from './catalogue.ts';
import type { GovernedDesktopMcp, GovernedRemoteMcp } from './records.ts';

export type GovernedConnector = GovernedRemoteMcp | GovernedDesktopMcp;

/**
 * Returns the connector's entry when the catalogue lets the member use it, and the tool if one is named.
 * The failure's code tells the agent who can change that: the organization, or the member.
 */
export function assertConnectorAccess(
  catalog: ResolvedHarnessCatalog,
  connectorId: string,
  toolName?: string,
): GovernedConnector {
  const { policyPermissions: policy, effectiveConfiguration } = catalog;
  if (policy && !includes(policy.mcpServerIds, connectorId))
    throw new CapabilityFailure('connector_policy_denied');
  const connector = catalog.mcpServers.find(({ id }) => id === connectorId);
  if (!connector?.enabled || connector.type === 'local' || !catalog.connectorServerIds.has(connectorId)) {
    throw new CapabilityFailure('connector_not_configured');
  }
  if (toolName === undefined) return connector;

  const remote = connector.type === 'remote' ? connector : undefined;
  const tool = connector.tools.find(({ name }) => name === toolName);
  if (!tool && remote?.toolExposure !== 'all') throw new CapabilityFailure('resource_not_found');
  if (tool && !effectiveConfiguration.permissions.mcpToolIds.includes(tool.id)) {
    if (!policy) throw new CapabilityFailure('connector_tool_denied');
    const allowed = includes(policy.mcpToolIds, tool.id);
    throw new CapabilityFailure(allowed ? 'connector_manifest_unavailable' : 'connector_tool_policy_denied');
  }
  if (remote?.toolPermissions?.some(({ name, action }) => name === toolName && action === 'deny')) {
    throw new CapabilityFailure('connector_tool_disabled');
  }
  return connector;
}

function includes(ids: readonly string[], id: string): boolean {
  return ids.includes(id);
}

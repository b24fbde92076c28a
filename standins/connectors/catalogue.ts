/*
 * Describes the hosted connectors to one member in the shape of the runtime catalogue. The
 * member's policy decides which connectors appear; each of these then yields a server entry and a
 * connection state, and also an OAuth client if it signs in through the browser. Nothing is stored
 * here: ids are derived from the connector, and states are read through Connections.
 */
import { nameBasedUuid } from '../../main/support/digest.ts';
import { effectiveConfiguration, policyRecord } from '../backend/policy/grants.ts';
import type { RowStore } from '../backend/store/rows.ts';
import type { Member } from '../gateway/capabilities.ts';
import { Connections, STRATEGIES } from './connections.ts';
import { connectorId, toolId, type HostedConnector } from './connector.ts';
import { HOSTED_CONNECTORS } from './hosted/index.ts';

/**
 * A name-based UUID is the same each time for the same connector, so the client id needs no
 * storage.
 */
export const oauthClientId = (connector: HostedConnector) =>
  nameBasedUuid(connectorId(connector), 'oauth client');

/** The connectors and tools that the member's policy grants. */
export function permissionsOf(store: RowStore, { organizationId, userId }: Member) {
  const record = policyRecord(store, organizationId, userId);
  // Without a policy record the member gets empty lists, and so no connectors at all.
  return record ? effectiveConfiguration(record).permissions : { mcpServerIds: [], mcpToolIds: [] };
}

/** The hosted connectors' share of a member's runtime catalogue. */
export function hostedCatalogue(store: RowStore, member: Member) {
  // Only the server ids are consulted here. The tools of a permitted connector are all listed,
  // whatever mcpToolIds holds.
  const permitted: readonly string[] = permissionsOf(store, member).mcpServerIds;
  const connectors = HOSTED_CONNECTORS.filter((connector) => permitted.includes(connectorId(connector)));
  const connections = new Connections(store);
  // Each permitted connector has a state, even one the member never connected, which shows as
  // "available".
  return {
    mcpServers: connectors.map(serverOf),
    oauthClients: connectors
      .filter(({ signIn }) => signIn === 'browser')
      .map((connector) => ({
        id: oauthClientId(connector),
        serverId: connectorId(connector),
        clientName: 'Ostrel',
      })),
    connectionStates: connectors.map((connector) => connections.state(member, connector)),
  };
}

function serverOf(connector: HostedConnector) {
  // Copies the named fields only, so that whatever else a tool carries stays out of the catalogue.
  const tools = connector.tools.map((tool) => {
    const { name, description, risk, inputSchema } = tool;
    return { id: toolId(connector, tool), name, description, risk, inputSchema };
  });
  // A remote connector announces that all its tools are exposed and lists none; for the others the
  // manifest is the list built above.
  return {
    id: connectorId(connector),
    organizationId: null,
    serverKey: connector.key,
    displayName: connector.name,
    description: connector.description,
    sourceKind: connector.remote ? 'remote' : 'api_adapter',
    gatewayRouteId: connector.key,
    faviconBaseUrl: null,
    iconAsset: null,
    authenticationStrategies: [STRATEGIES[connector.signIn]],
    activeRevision: 1,
    activeToolManifest: connector.remote ? { exposure: 'all', tools: [] } : { tools },
    requestTimeoutMs: null,
  };
}

/*
 * Turns the permitted connectors into the entries that their settings show. Each server of the
 * runtime catalogue goes down one of two paths: a local one is opened to learn its tools, while a
 * cloud one is read from its stored manifest and its connection state. Both paths share
 * `described` for the common fields and then add what differs. The entries are built one after
 * another, each inside the diagnostics wrapper.
 */
import type { GovernedRuntimeCatalogue } from '../../../repositories/managed-policy.ts';
import { connectorIcon, localConnectionState, openLocalConnector } from '../connectors.ts';
import type { CatalogueDiagnostics } from '../diagnostics.ts';
import { assertOwner, fail } from '../errors.ts';
import { parseToolManifest } from '../manifests.ts';
import type {
  CatalogueOptions,
  ConnectionState,
  ManifestTool,
  RuntimeLocalMcpServer,
  RuntimeMcpServer,
  ToolManifest,
} from '../types.ts';

/** A connector as its settings show it. */
export interface IntegrationCatalogEntry {
  readonly id: string;
  readonly serverKey: string;
  readonly name: string;
  readonly description: string;
  /** "api_connector" here means: runs on this computer. */
  readonly source: 'api_adapter' | 'api_connector' | 'remote';
  readonly authenticationStrategies: readonly NonNullable<ConnectionState['authenticationStrategy']>[];
  readonly oauthClients: readonly { readonly id: string; readonly name: string }[];
  readonly connection: ConnectionState;
  /**
   * Null for a connector that runs on this computer, as it has no gateway route.
   */
  readonly gatewayRouteId: string | null;
  readonly faviconUrl: string | null;
  readonly toolExposure: ToolManifest['exposure'];
  readonly tools: readonly ManifestTool[];
  /**
   * The ids of `tools`, in the same order.
   */
  readonly toolIds: readonly string[];
  /**
   * Absent when it does not apply; it is never false.
   */
  readonly writesNeedApproval?: true;
  /**
   * Set for local connectors only, like `localKind`.
   */
  readonly sharedLogin?: boolean;
  readonly localKind?: 'mcp' | 'api';
}

export async function integrationCatalog(
  runtime: GovernedRuntimeCatalogue,
  permittedIds: readonly string[],
  options: CatalogueOptions,
  diagnostics: CatalogueDiagnostics,
  signal: AbortSignal | undefined,
): Promise<readonly IntegrationCatalogEntry[]> {
  const entries: IntegrationCatalogEntry[] = [];
  // Local connectors come first, and each group keeps its catalogue order. A permitted id that
  // matches no server is passed over without an error.
  for (const server of [...runtime.localMcpServers, ...runtime.mcpServers]) {
    if (!permittedIds.includes(server.id) || server.sourceKind === 'ostrel_product') continue;
    // The presence of `gatewayRouteId` tells a cloud server from a local one and narrows the type
    // for the call.
    const entry = await diagnostics.orRejected('connector', server.id, signal, () =>
      'gatewayRouteId' in server
        ? cloudEntry(server, runtime, options)
        : localEntry(server, runtime, options),
    );
    // A connector for which the wrapper yields no entry is left out, and the loop goes on with the
    // next.
    if (entry) entries.push(entry);
  }
  return entries;
}

function described(server: RuntimeMcpServer | RuntimeLocalMcpServer, { exposure, tools }: ToolManifest) {
  const { id, serverKey, displayName: name, description, authenticationStrategies } = server;
  const toolIds = tools.map((tool) => tool.id);
  return {
    id,
    serverKey,
    name,
    description,
    authenticationStrategies,
    toolExposure: exposure,
    tools,
    toolIds,
  };
}

async function localEntry(
  server: RuntimeLocalMcpServer,
  { organizationId }: GovernedRuntimeCatalogue,
  options: CatalogueOptions,
): Promise<IntegrationCatalogEntry> {
  const { tools, toolset } = await openLocalConnector(server, organizationId, options);
  // The risk comes from the toolset, not from the manifest tool, whose own value is overwritten
  // below. A tool that the toolset does not hold counts as 'write'.
  const risks = new Map(toolset.tools.map(({ id, risk }) => [id, risk]));
  return {
    ...described(server, {
      exposure: 'listed',
      tools: tools.map((tool) => ({ ...tool, risk: risks.get(tool.id) ?? 'write' })),
    }),
    source: 'api_connector',
    oauthClients: [],
    connection: localConnectionState(server, toolset),
    gatewayRouteId: null,
    faviconUrl: null,
    writesNeedApproval: true,
    sharedLogin: server.sharedLogin !== null,
    localKind: server.sourceKind === 'remote' ? 'mcp' : 'api',
  };
}

function cloudEntry(
  server: RuntimeMcpServer,
  runtime: GovernedRuntimeCatalogue,
  options: CatalogueOptions,
): IntegrationCatalogEntry {
  // Ownership is checked before anything of the server is read into the entry.
  assertOwner(runtime.organizationId, server);
  // OAuth clients and connection states both point to their server by `serverId`, so one predicate
  // serves both. A server may have no clients, but a missing connection state fails the entry.
  const isOwn = ({ serverId }: { readonly serverId: string }) => serverId === server.id;
  return {
    ...described(server, parseToolManifest(server.activeToolManifest)),
    source: server.sourceKind === 'remote' ? 'remote' : 'api_adapter',
    oauthClients: runtime.oauthClients.filter(isOwn).map(({ id, clientName }) => ({ id, name: clientName })),
    connection: runtime.connectionStates.find(isOwn) ?? fail('catalog_resource_invalid'),
    gatewayRouteId: server.gatewayRouteId,
    faviconUrl: connectorIcon(server, options),
    ...(server.sourceKind === 'api_connector' && { writesNeedApproval: true }),
  };
}

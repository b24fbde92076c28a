/*
 * Turns the connector ids a member is permitted into server entries for the engine, with their
 * names, branding, connection states and OAuth clients. Each id is resolved on its own, so a
 * rejected connector drops out while the others go on. Connectors on this computer, those of kind
 * ostrel_product and the remaining servers take separate paths to an entry. The loop fills two
 * maps, entries and localConnectors, and the result is filtered or derived from them. Names come
 * last, because they depend on which connectors were kept.
 */
import { catalogueIconUrl } from '../../contracts/links/catalogue-icon.ts';
import { googleFaviconUrl } from '../../contracts/links/favicon.ts';
import type { GovernedRuntimeCatalogue } from '../../repositories/managed-policy.ts';
import type { GovernedMcp, GovernedRemoteMcp } from '../records/servers.ts';
import { connectorNames } from './connector-names.ts';
import type { CatalogueDiagnostics } from './diagnostics.ts';
import { assertOwner, catalogStage, fail } from './errors.ts';
import { parseToolManifest } from './manifests.ts';
import type {
  CatalogueOptions,
  ConnectionState,
  LocalToolset,
  ResolvedHarnessCatalog,
  RuntimeLocalMcpServer,
  RuntimeMcpServer,
} from './types.ts';

/**
 * Applied with ??, so it serves only a server that has no timeout of its own; a stored 0 would be
 * kept.
 */
const DEFAULT_MCP_REQUEST_TIMEOUT_MS = 30_000;

type ResolvedConnectors = Omit<
  ResolvedHarnessCatalog,
  'awaitedSkills' | 'effectiveConfiguration' | 'models' | 'planModels' | 'skills' | 'policyPermissions'
>;

/** Null where there is no usable address: a missing icon must not cost anybody the connector. */
export function connectorIcon(server: RuntimeMcpServer, options: CatalogueOptions): string | null {
  // An icon from the catalogue wins; the favicon of the server's site is only the fallback.
  const listed = catalogueIconUrl(server.iconAsset, options.catalogueWebOrigin);
  if (listed !== null) return listed;
  // URL.parse returns null for a malformed address instead of throwing, so bad data ends in a null
  // icon.
  const site = URL.parse(server.faviconBaseUrl ?? '');
  if (site?.protocol !== 'https:' || site.username || site.password) return null;
  // Only the host name is passed on, without a leading mcp label: mcp.example.com becomes
  // example.com, while api.mcp.example.com stays as it is.
  return googleFaviconUrl(site.hostname.replace(/^mcp\./, ''), options.faviconService);
}

/** The manifest and the toolset of a connector that runs on this computer. */
export async function openLocalConnector(
  server: RuntimeLocalMcpServer,
  organizationId: string,
  { localConnectors }: CatalogueOptions,
) {
  // Ownership is checked before the manifest is read or the toolset is opened.
  assertOwner(organizationId, server);
  // No callback is given, so a single malformed tool fails the whole connector.
  const { tools } = parseToolManifest(server.activeToolManifest);
  // Any failure here becomes catalog_resource_invalid, a code that orRejected charges to this
  // connector alone.
  const toolset = await catalogStage('catalog_resource_invalid', undefined, () =>
    localConnectors.toolset(server, tools),
  );
  return { tools, toolset };
}

/**
 * A toolset that needs no authentication counts as connected at once; any other is merely
 * available. The first listed strategy is reported, or null when there is none.
 */
export function localConnectionState(server: RuntimeLocalMcpServer, toolset: LocalToolset): ConnectionState {
  return {
    serverId: server.id,
    status: toolset.authentication.kind === 'none' ? 'connected' : 'available',
    ownerMode: 'user_connection',
    authenticationStrategy: server.authenticationStrategies[0] ?? null,
    accountLabel: null,
    personalConnectionId: null,
    personalConnectionRevision: null,
    problem: null,
  };
}

export async function resolveConnectors(
  runtime: GovernedRuntimeCatalogue,
  permittedIds: readonly string[],
  options: CatalogueOptions,
  diagnostics: CatalogueDiagnostics,
  signal: AbortSignal,
): Promise<ResolvedConnectors> {
  // Filled by resolveEntry as a side effect, and read only after the loop over all ids has ended.
  const localConnectors = new Map<string, { server: RuntimeLocalMcpServer; toolset: LocalToolset }>();

  // Local servers are searched first, so an id present in both lists resolves to the local one.
  const resolveEntry = async (id: string): Promise<GovernedMcp> => {
    const local = runtime.localMcpServers.find((server) => server.id === id);
    if (local) {
      const { toolset } = await openLocalConnector(local, runtime.organizationId, options);
      localConnectors.set(id, { server: local, toolset });
      return desktopEntry(local, toolset);
    }
    const server = runtime.mcpServers.find((known) => known.id === id) ?? fail('catalog_resource_invalid');
    assertOwner(runtime.organizationId, server);
    if (server.sourceKind !== 'ostrel_product') return remoteEntry(server);
    // Malformed tools are skipped and recorded here, whereas desktop and remote connectors are
    // rejected for them.
    const { exposure, tools } = parseToolManifest(server.activeToolManifest, (index) =>
      diagnostics.toolEntryRejected(server, index),
    );
    // A manifest with exposure all names no tools, so there would be nothing to resolve against.
    if (exposure !== 'listed') fail('catalog_resource_invalid');
    // Unlike an invalid manifest, local_mcp_unavailable is not a code that orRejected absorbs, so
    // this failure ends the whole resolution.
    return catalogStage('local_mcp_unavailable', signal, () =>
      options.localMcp.resolve(server, tools, signal),
    );
  };

  const entries = new Map<string, GovernedMcp>();
  // The set drops repeated ids, and awaiting them one by one keeps the entries in the order of the
  // permissions.
  for (const id of new Set(permittedIds)) {
    const entry = await diagnostics.orRejected('connector', id, signal, () => resolveEntry(id));
    if (entry) entries.set(id, entry);
  }

  const runtimeMcpServers = runtime.mcpServers.filter(({ id }) => entries.has(id));
  const locals = [...localConnectors.values()];
  // Only connectors that were kept compete for a name. Two called Notes both get notes-- and eight
  // characters of a digest; if one was rejected, the other is plain notes.
  const named = connectorNames([
    ...runtimeMcpServers.filter(({ sourceKind }) => sourceKind !== 'ostrel_product'),
    ...locals.map(({ server }) => server),
  ]);
  const runtimeNames = new Map(named.map(({ id, serverName }) => [id, serverName]));
  const isUsable = ({ serverId }: { readonly serverId: string }) => entries.has(serverId);
  return {
    mcpServers: [...entries.values()].map((entry) => {
      // Entries of kind ostrel_product were not named above, so they pass through without a
      // runtimeName.
      const runtimeName = runtimeNames.get(entry.id);
      return runtimeName === undefined ? entry : { ...entry, runtimeName };
    }),
    connectorServerIds: new Set(runtimeNames.keys()),
    connectorBranding: new Map(
      runtimeMcpServers.map((server) => [
        server.id,
        { label: server.displayName, faviconUrl: connectorIcon(server, options) },
      ]),
    ),
    ...(localConnectors.size > 0 && { localConnectors }),
    connectionStates: [
      ...runtime.connectionStates.filter(isUsable),
      ...locals.map(({ server, toolset }) => localConnectionState(server, toolset)),
    ],
    oauthClients: runtime.oauthClients.filter(isUsable),
    runtimeMcpServers,
  };
}

/**
 * The name here is the stored server key; the readable name for the engine is added later as
 * runtimeName.
 */
function identity({ id, organizationId, serverKey }: RuntimeMcpServer | RuntimeLocalMcpServer) {
  return { id, organizationId, name: serverKey, enabled: true };
}

/**
 * The toolset's deadline becomes the request timeout, and tools are copied field by field, so
 * nothing else a toolset tool carries reaches the entry.
 */
function desktopEntry(server: RuntimeLocalMcpServer, { deadlineMs, tools }: LocalToolset): GovernedMcp {
  return {
    type: 'desktop',
    ...identity(server),
    writesNeedApproval: true,
    requestTimeoutMs: deadlineMs,
    tools: tools.map(({ id, name, description, inputSchema, risk }) => ({
      id,
      name,
      description,
      inputSchema,
      risk,
    })),
  };
}

/**
 * Fails on any malformed tool and on a missing gateway route, which costs the member this
 * connector only. The source kind decides the flags: an api_connector needs approval for writes,
 * an api_adapter is marked as hosted, and both are manifestOnly.
 */
function remoteEntry(server: RuntimeMcpServer): GovernedRemoteMcp {
  const { exposure, tools } = parseToolManifest(server.activeToolManifest);
  const { sourceKind } = server;
  return {
    type: 'remote',
    ...identity(server),
    tools: [...tools],
    manifestOnly: sourceKind !== 'remote',
    ...(sourceKind === 'api_connector' && { writesNeedApproval: true }),
    ...(sourceKind === 'api_adapter' && { hostedAdapter: true }),
    gatewayRouteId: server.gatewayRouteId ?? fail('catalog_resource_invalid'),
    toolExposure: exposure,
    requestTimeoutMs: server.requestTimeoutMs ?? DEFAULT_MCP_REQUEST_TIMEOUT_MS,
  };
}

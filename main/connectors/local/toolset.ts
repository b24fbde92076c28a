/*
 * Turns a connector from the catalogue into the toolset that the local engine runs, or throws a
 * coded error when the definition or the manifest does not fit. localConnectorToolset branches on
 * the source kind: remote servers become MCP toolsets with a checked endpoint, and the rest are
 * parsed and compiled as API definitions. In both cases the manifest decides which tools exist,
 * their ids and their order. Callers later fetch the finished result through localConnectorBinding
 * and tell the two forms apart by kind.
 */
import {
  API_KEY_HEADER_NAME,
  type ApiAuthenticationProfile,
  type ApiConnectorDefinition,
} from '../../contracts/connectors/definition-shape.ts';
import { parseApiConnectorDefinition } from '../../contracts/connectors/definition.ts';
import { parseHttpUrl } from '../../contracts/links/destinations.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type {
  ManifestTool,
  ResolvedHarnessCatalog,
  RuntimeLocalMcpServer,
} from '../../governance/catalogue.ts';
import { compileApiTool, type CompiledApiTool } from '../api/compile.ts';
import { LOCAL_MCP_PROTOCOL_VERSION, type LocalMcpEndpoint } from './mcp/call.ts';

/**
 * Applies to an API definition that names no deadline of its own, and to MCP toolsets throughout.
 */
const LOCAL_CONNECTOR_DEFAULT_DEADLINE_MS = 30_000;
/** Headers of proxies, of the product and of its backend. */
const FORBIDDEN_API_KEY_HEADER = /^x-(?:forwarded-(?:for|host|port|proto)$|real-ip$|ostrel-|supabase-)/;

export interface LocalConnectorTool {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly inputSchema: Record<string, unknown>;
  readonly risk: 'read' | 'write';
  /** Set for a tool that saves its result as a file. */
  readonly output?: CompiledApiTool['output'];
}

interface Toolset<Tool> {
  readonly authentication: ApiAuthenticationProfile;
  readonly deadlineMs: number;
  readonly tools: readonly Tool[];
}

interface ApiToolset extends Toolset<LocalConnectorTool & { readonly compiled: CompiledApiTool }> {
  readonly kind: 'api';
  readonly definition: ApiConnectorDefinition;
}

interface McpToolset extends Toolset<LocalConnectorTool> {
  readonly kind: 'mcp';
  readonly endpoint: LocalMcpEndpoint;
}

/** A connector of the catalogue in the form that this computer runs. */
export type LocalConnectorToolset = ApiToolset | McpToolset;

export interface LocalConnectorBinding {
  readonly server: RuntimeLocalMcpServer;
  readonly toolset: LocalConnectorToolset;
}

/**
 * The code doubles as the message, so a log shows it without special handling.
 */
class LocalConnectorDefinitionError extends Error {
  override readonly name = 'LocalConnectorDefinitionError';
  readonly code:
    | 'definition_invalid'
    | 'manifest_empty'
    | 'manifest_tool_invalid'
    | 'manifest_tool_unknown'
    | 'unsupported_protocol';

  constructor(code: LocalConnectorDefinitionError['code']) {
    super(code);
    this.code = code;
  }
}

/**
 * Returns never, which lets it stand on the right of ?? and as a default value while the compiler
 * still narrows the type.
 */
function refuse(code: LocalConnectorDefinitionError['code']): never {
  throw new LocalConnectorDefinitionError(code);
}

type ConnectorSource = Pick<
  RuntimeLocalMcpServer,
  'activeSourceDefinition' | 'authenticationStrategies' | 'sourceKind'
>;

/** Offers only the tools of the reviewed manifest, whatever else the definition holds. */
export function localConnectorToolset(
  server: ConnectorSource,
  manifest: readonly ManifestTool[],
): LocalConnectorToolset {
  // Any source kind other than remote falls through to the API parser, which refuses what it
  // cannot read.
  if (server.sourceKind === 'remote') return remoteToolset(server, manifest);
  const definition = parseApiConnectorDefinition(server.activeSourceDefinition).data;
  return apiToolset(definition ?? refuse('definition_invalid'), manifest);
}

/** Null when the member may not use the connector, or it does not run on this computer. */
export function localConnectorBinding(
  { localConnectors }: Pick<ResolvedHarnessCatalog, 'localConnectors'>,
  serverId: string,
): LocalConnectorBinding | null {
  // The catalogue keeps what `localConnectorToolset` returned, under a narrower type.
  return (localConnectors?.get(serverId) as LocalConnectorBinding | undefined) ?? null;
}

/** True for a tool whose result may hold files, which only a chat has a place for. Checks run without one. */
export function needsChat({ toolset }: LocalConnectorBinding, toolName: string): boolean {
  // An MCP tool declares no output in advance, so each one counts as possibly returning files. An
  // API tool counts only if its definition has an output.
  return toolset.kind === 'mcp' || toolset.tools.some((tool) => tool.name === toolName && tool.output);
}

export function apiToolset(
  definition: ApiConnectorDefinition,
  manifest: readonly Pick<ManifestTool, 'id' | 'name'>[],
): ApiToolset {
  // Walks the manifest, not the definition: a tool that only the definition holds is left out,
  // while a name that only the manifest holds is refused. An empty manifest gives a toolset
  // without tools.
  const tools = manifest.map(({ id, name }) => {
    const declared = definition.tools.find((tool) => tool.name === name) ?? refuse('manifest_tool_unknown');
    const compiled = compileApiTool(declared);
    const { description, inputSchema, output, readOnly } = compiled;
    const risk = readOnly ? ('read' as const) : ('write' as const);
    // The output key is absent, not undefined, for a tool that saves no file.
    return { id, name, description, inputSchema, risk, compiled, ...(output && { output }) };
  });
  const { authentication, deadlineMs = LOCAL_CONNECTOR_DEFAULT_DEADLINE_MS } = definition;
  return { kind: 'api', authentication, definition, deadlineMs, tools };
}

function remoteToolset(server: ConnectorSource, manifest: readonly ManifestTool[]): McpToolset {
  const endpoint = parseLocalMcpEndpoint(server.activeSourceDefinition);
  // Remote tools are known from the manifest alone, so an empty one would leave nothing to call.
  if (manifest.length === 0) refuse('manifest_empty');
  const tools = manifest.map(({ id, name, description, inputSchema, risk }): LocalConnectorTool => {
    // The optional access also catches a missing schema, which is refused like one whose top level
    // is not an object.
    if (inputSchema?.['type'] !== 'object') refuse('manifest_tool_invalid');
    // Anything but an explicit read, a missing risk included, counts as write, so an unknown tool
    // gets the stricter label.
    return { id, name, description, inputSchema, risk: risk === 'read' ? 'read' : 'write' };
  });
  const authentication = remoteAuthentication(server, endpoint);
  return { kind: 'mcp', authentication, endpoint, deadlineMs: LOCAL_CONNECTOR_DEFAULT_DEADLINE_MS, tools };
}

function parseLocalMcpEndpoint(definition: PlainRecord): LocalMcpEndpoint {
  const address = definition['url'];
  // A value that is not a string, or is longer than 2048 characters, becomes null before parsing
  // and is refused on the next line.
  const url = typeof address === 'string' && address.length <= 2048 ? parseHttpUrl(address) : null;
  // A user name or password inside the address would bypass the login profile, and a fragment is
  // not sent over HTTP, so neither is accepted.
  if (!url || url.username || url.password || url.hash) refuse('definition_invalid');
  // A definition without a version is taken to mean the supported one; a stated version has to
  // equal it.
  const version = definition['protocolVersion'] ?? LOCAL_MCP_PROTOCOL_VERSION;
  if (version !== LOCAL_MCP_PROTOCOL_VERSION) refuse('unsupported_protocol');
  const transport = definition['transport'] ?? 'streamable_http';
  if (transport !== 'streamable_http' && transport !== 'legacy_sse') refuse('definition_invalid');
  return { url, transport };
}

function remoteAuthentication(server: ConnectorSource, { url }: LocalMcpEndpoint): ApiAuthenticationProfile {
  // Only the first strategy counts, and an empty list is refused through the default value.
  const [strategy = refuse('definition_invalid')] = server.authenticationStrategies;
  // Basic login merely encodes the password, so over plain HTTP it could be read on the way.
  if (strategy === 'basic' && url.protocol === 'http:') refuse('definition_invalid');
  if (strategy === 'static_bearer') return { kind: 'bearer' };
  if (strategy !== 'static_api_key') return { kind: strategy };
  const { apiKeyHeader, credentialHeader } = server.activeSourceDefinition;
  // The second field is consulted only when the first is null or missing, not when it holds an
  // unusable value.
  const named = apiKeyHeader ?? credentialHeader;
  // Lower case comes first because the forbidden pattern is written that way: X-Real-IP becomes
  // x-real-ip and is refused, and so is any name starting with x-ostrel-.
  const headerName = typeof named === 'string' ? named.toLowerCase() : '';
  if (!API_KEY_HEADER_NAME.test(headerName) || FORBIDDEN_API_KEY_HEADER.test(headerName)) {
    refuse('definition_invalid');
  }
  return { kind: 'api_key', headerName };
}

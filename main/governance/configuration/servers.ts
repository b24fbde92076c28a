import { ostrelMcpServerName } from '../../contracts/agents/engine-names.ts';
import {
  OSTREL_PRODUCT_RUNTIME_SERVER_NAME,
  PRODUCT_MCP_SERVER_ID,
} from '../../contracts/agents/product-tools.ts';
import type { GatewayConfiguration } from '../records/gateway.ts';
import type { GovernedMcp } from '../records/servers.ts';
import { refuse } from './errors.ts';

export function isProductServer({ id }: Pick<GovernedMcp, 'id'>): boolean {
  return id === PRODUCT_MCP_SERVER_ID;
}

/** The server's name in the engine, which begins the names of its tools. */
export function serverConfigName(server: Pick<GovernedMcp, 'id' | 'runtimeName'>): string {
  if (isProductServer(server)) return OSTREL_PRODUCT_RUNTIME_SERVER_NAME;
  return server.runtimeName ?? ostrelMcpServerName(server.id);
}

/** True when the catalogue describes every tool fully, so that nobody has to ask the server for them. */
export function usesStoredConnectorTools(server: GovernedMcp): boolean {
  if (server.type !== 'remote') return server.type === 'desktop';
  const { manifestOnly, tools } = server;
  return (
    manifestOnly === true || (tools.length > 0 && tools.every(({ inputSchema }) => inputSchema !== undefined))
  );
}

/** The entry of a server to which the engine connects itself. */
export function compileMcp(server: Exclude<GovernedMcp, { type: 'desktop' }>, gateway: GatewayConfiguration) {
  const timeout = server.requestTimeoutMs;
  const overHttp = (url: string, token: string, enabled: boolean) => ({
    type: 'remote',
    url,
    headers: { Authorization: `Bearer ${token}` },
    oauth: false,
    enabled,
    timeout,
  });
  if (server.type === 'remote') {
    const base = new URL(gateway.mcpBaseUrl).href.replace(/\/$/, '');
    const url = `${base}/mcp/${encodeURIComponent(server.gatewayRouteId)}`;
    // The plugin connects a connector when a chat loads it.
    const enabled = gateway.capabilityManagement === undefined || isProductServer(server);
    return overHttp(url, gateway.mcpCapability ?? refuse('invalid_configuration'), enabled);
  }
  const { url, bearerToken, command, cwd, environment } = server;
  if (url && bearerToken) return overHttp(url, bearerToken, true);
  return {
    type: 'local',
    command,
    ...(cwd && { cwd }),
    ...(environment && { environment }),
    enabled: true,
    timeout,
  };
}

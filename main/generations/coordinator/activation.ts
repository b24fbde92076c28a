/*
 * Turns a resolved catalogue, the saved connector preferences and the gateway's configuration into
 * the two arguments with which the assembly starts or rotates the engine: what it may use, and
 * which folders and local addresses its processes may reach. Neither function changes the
 * catalogue. Building the context throws on a local address that does not pass the check, so it
 * must come before the engine is touched.
 */
import { connectorPreferenceAction, type ConnectorPreferences } from '../../connectors/preferences.ts';
import { DATA_BROKER_ORIGIN_VARIABLE } from '../../contracts/agents/data-broker.ts';
import { parseLoopbackUrl } from '../../contracts/values/loopback-url.ts';
import type { AgentDataSession } from '../../data-broker/runtime.ts';
import type { ActivationContext, GovernedActivation } from '../../engine/runtime.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import type { GatewayConfiguration, GovernedMcp } from '../../governance/records.ts';
import { DesktopGovernedHarnessCoordinatorError, type GenerationFailureCode } from '../errors.ts';
import { promptUserName } from './member.ts';
import type { GenerationServices } from './options.ts';

/** The member's preferences for each connector, as the engine was configured with them. */
export type PreferenceSnapshot = ReadonlyMap<string, ConnectorPreferences>;

/**
 * Copies five named fields of each skill, so anything else the catalogue keeps there stays out of
 * the engine's configuration. userName is left out altogether when there is none, not set to
 * undefined.
 */
export function engineConfiguration(
  services: GenerationServices,
  { effectiveConfiguration, models, mcpServers, skills }: ResolvedHarnessCatalog,
  preferences: PreferenceSnapshot,
  gateway: GatewayConfiguration,
): GovernedActivation {
  const userName = promptUserName(services);
  return {
    effectiveConfiguration,
    ...(userName !== undefined && { userName }),
    models,
    mcpServers: mcpServers.map((server) => withToolPermissions(server, preferences.get(server.id))),
    skills: skills.map(({ id, organizationId, name, directory, enabled }) => ({
      id,
      organizationId,
      name,
      directory,
      enabled,
    })),
    gateway,
  };
}

/**
 * A local server, or a connector without saved preferences, passes through as it is. Otherwise the
 * result is a copy whose toolPermissions hold one action for each saved tool and replace those of
 * the record.
 */
function withToolPermissions(server: GovernedMcp, saved: ConnectorPreferences | undefined): GovernedMcp {
  if (server.type === 'local' || !saved) return server;
  const toolPermissions = saved.tools.map(({ name }) => ({
    name,
    action: connectorPreferenceAction(saved, name),
  }));
  return { ...server, toolPermissions };
}

/** The folders and local addresses that the engine's processes may reach. */
export function activationContext(
  { agentDataTool, trustedPluginPath }: GenerationServices,
  { mcpServers }: ResolvedHarnessCatalog,
  approvedWorkspaceRoots: readonly string[],
  { environment }: AgentDataSession,
): ActivationContext {
  const serverOrigins = mcpServers.flatMap((server) => {
    if (server.type !== 'local') return [];
    // A url with the path /mcp counts with its origin alone. One that cannot be parsed still goes
    // to the loopback check, whereas a server with neither a url nor the variable adds no address.
    const origin = server.url
      ? (URL.parse(server.url)?.origin ?? '')
      : server.environment?.['OSTREL_PRODUCT_MCP_ORIGIN'];
    return origin === undefined ? [] : [loopbackOrigin(origin, 'mcp_origin_invalid')];
  });
  return {
    approvedWorkspaceRoots,
    approvedLoopbackUrls: [
      ...serverOrigins,
      loopbackOrigin(environment[DATA_BROKER_ORIGIN_VARIABLE], 'agent_data_origin_invalid'),
    ],
    appPrivateReadExecuteRoots: agentDataTool.privateReadExecuteRoots,
    privateEnvironment: environment,
    privatePathPrefix: agentDataTool.searchPathDirectory,
    trustedPluginPath,
  };
}

/**
 * Demands a port and no path, so that an approval covers one local server and not the whole host.
 */
function loopbackOrigin(text: string, code: GenerationFailureCode): string {
  const url = parseLoopbackUrl(text);
  if (!url?.port || url.pathname !== '/') throw new DesktopGovernedHarnessCoordinatorError(code);
  return url.href;
}

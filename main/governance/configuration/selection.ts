import { openCodeMcpToolName } from '../../contracts/agents/engine-names.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import type { CompileGovernedOpenCodeConfigurationRequest as CompileRequest } from '../records/compile-request.ts';
import type { GovernedModelRoute } from '../records/models.ts';
import type { GovernedMcp, GovernedMcpTool } from '../records/servers.ts';
import type { GovernedSkill } from '../records/skills.ts';
import { refuse } from './errors.ts';
import { serverConfigName, usesStoredConnectorTools } from './servers.ts';

export interface SelectedTool {
  readonly tool: GovernedMcpTool;
  /** The engine's name for it. */
  readonly name: string;
  readonly permitted: boolean;
}

export interface SelectedServer {
  readonly server: GovernedMcp;
  /** The engine's name for it. */
  readonly name: string;
  /** Its tools reach the engine through the plugin, not through an MCP entry. */
  readonly stored: boolean;
  readonly tools: readonly SelectedTool[];
}

/** The resources of a request that the policy permits. */
export interface Selection {
  readonly models: readonly GovernedModelRoute[];
  readonly servers: readonly SelectedServer[];
  readonly skills: readonly GovernedSkill[];
  /** Engine names that several tools would share; all of those tools are left out. */
  readonly omittedToolNames: readonly string[];
}

interface Resource {
  readonly id: string;
  readonly enabled: boolean;
  readonly organizationId: string | null;
}

export function selectResources(request: CompileRequest): Selection {
  const { organizationId, permissions } = request.effectiveConfiguration;
  const isManaged = request.gateway.capabilityManagement !== undefined;
  const keep = <Kept extends Resource>(resources: readonly Kept[], permittedIds: readonly string[]) => {
    const permitted = new Set(permittedIds);
    const kept = resources.filter(({ id, enabled }) => enabled && permitted.has(id));
    const isForeign = (resource: Kept) => (resource.organizationId ?? organizationId) !== organizationId;
    return kept.some(isForeign) ? refuse('unresolved_policy_reference') : kept;
  };

  const models = keep(request.models, permissions.modelIds);
  assertAllResolved(permissions.modelIds, models);

  const keptServers = keep(request.mcpServers, permissions.mcpServerIds);
  if (keptServers.some((server) => exposesAll(server) && server.tools.length > 0))
    refuse('invalid_configuration');
  assertAllResolved(permissions.mcpServerIds, keptServers);
  assertUnique(keptServers.map(serverConfigName));
  const listedTools = keptServers.flatMap(({ tools }) => tools);
  assertUnique(listedTools.map(({ id }) => id));
  assertAllResolved(permissions.mcpToolIds, listedTools);

  const skills = keep(request.skills, permissions.libraryBranchIds);
  // The engine tells its own skills apart by name; the plugin does it by id.
  if (!isManaged) assertUnique(skills.map(({ name }) => name));

  const permittedTools = new Set(permissions.mcpToolIds);
  const named = keptServers.map((server) => {
    const name = serverConfigName(server);
    const stored = isManaged && usesStoredConnectorTools(server);
    const tools = server.tools.map((tool) => ({
      tool,
      name: openCodeMcpToolName(name, tool.name, stored),
      permitted: permittedTools.has(tool.id),
    }));
    return { server, name, stored, tools };
  });
  // An outside server chooses its tool names, so a clash must not stop the engine for everybody.
  const byName = Map.groupBy(
    named.flatMap(({ tools }) => tools),
    ({ name }) => name,
  );
  const isAmbiguous = (name: string) => byName.get(name)?.length !== 1;
  return {
    models,
    servers: named.map((entry) => ({
      ...entry,
      tools: entry.tools.filter(({ name }) => !isAmbiguous(name)),
    })),
    skills,
    omittedToolNames: [...byName.keys()].filter(isAmbiguous),
  };
}

export function exposesAll(server: GovernedMcp): boolean {
  return server.type === 'remote' && server.toolExposure === 'all';
}

function assertAllResolved(
  permittedIds: readonly string[],
  resources: readonly { readonly id: string }[],
): void {
  const resolved = new Set(resources.map(({ id }) => id));
  if (!permittedIds.every((id) => resolved.has(id))) refuse('unresolved_policy_reference');
}

function assertUnique(values: readonly string[]): void {
  if (hasDuplicates(values)) refuse('invalid_configuration');
}

/*
 * Answers what a member lets agents do with each tool of a connector, and stores changes to that.
 * Loading and saving share one private read, which resolves the catalogue entry, gathers its
 * tools, refuses colliding names and opens the device's stored preferences and grants. A save
 * checks the command against that fresh state, withdraws grants, writes, and answers with the same
 * kind of view that a load builds. The tool listing is exported on its own and needs no instance
 * of the class.
 */
import {
  readConnectorPreferences,
  writeConnectorPreferences,
  type ConnectorPreferences,
} from '../../connectors/preferences.ts';
import { openCodeMcpToolName } from '../../contracts/agents/engine-names.ts';
import type {
  ConnectorTool,
  ConnectorToolsView,
  SaveConnectorToolsCommand,
} from '../../contracts/product-api/integrations/connector-tools.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import type { IntegrationCatalogEntry } from '../../governance/catalogue.ts';
import { connectorGrants } from '../../governance/stores.ts';
import type { CloudProductContext } from '../context/context.ts';
import {
  currentEntry,
  deviceAccess,
  notPermitted,
  type IntegrationPorts,
  type LateIntegrations,
} from './ports.ts';

/**
 * Limits the stored choices of one connector, which include those for tools that are gone. Exactly
 * 2000 still pass.
 */
const MAX_TOOL_DEFAULTS = 2000;

type Tool = Omit<ConnectorTool, 'action'>;

/** What the member lets agents do with each tool of a connector. */
export class ConnectorToolDefaults {
  readonly #context: CloudProductContext;
  readonly #integrations: LateIntegrations;

  constructor(context: CloudProductContext, integrations: LateIntegrations) {
    this.#context = context;
    this.#integrations = integrations;
  }

  loadConnectorTools(integrationId: string): Promise<ProductResult<ConnectorToolsView>> {
    return this.#context.run(async () => {
      const { tools, access, grants } = await this.#read(integrationId);
      return viewOf(integrationId, tools, readConnectorPreferences(access, integrationId), grants.covered());
    });
  }

  /** What the member says here also ends an "Always allow" that they gave on a card before. */
  saveConnectorTools(command: SaveConnectorToolsCommand): Promise<ProductResult<ConnectorToolsView>> {
    return this.#context.run(async () => {
      const { integrationId, changes } = command;
      const { tools, access, grants } = await this.#read(integrationId);
      // No wait from here on, so two saves never interleave.
      const saved = withChanges(readConnectorPreferences(access, integrationId), tools, command);
      // A refused command has thrown by now, so it leaves grants and preferences as they were.
      // Each changed name loses its grant whatever the new action is, and the view below asks for
      // the grants afterwards, so it shows the withdrawal.
      grants.withdraw(changes.map(({ name }) => name));
      writeConnectorPreferences(access, integrationId, saved, this.#context.now());
      return viewOf(integrationId, tools, saved, grants.covered());
    });
  }

  async #read(integrationId: string) {
    const { scope } = await this.#context.active();
    const ports = await this.#integrations.load();
    const entry = await currentEntry(ports, scope, integrationId);
    if (!entry) throw notPermitted();
    const tools = await toolsOf(ports, scope, entry);
    // Names are compared after the mapping to engine names, so two tools whose own names differ
    // still clash when the mapping makes them equal. Choices and grants are keyed by name and
    // could not tell such tools apart.
    if (hasDuplicates(tools.map(({ name }) => openCodeMcpToolName('connector', name)))) {
      throw new ProductBoundaryError('unavailable', 'The connector has ambiguous tool names.');
    }
    const access = deviceAccess(this.#context, scope);
    return { tools, access, grants: connectorGrants(access, { id: entry.id, displayName: entry.name }) };
  }
}

/** The tools that the member's policy grants. */
export async function toolsOf(
  { catalog, gateway }: IntegrationPorts,
  scope: LocalDataScope,
  entry: IntegrationCatalogEntry,
  signal?: AbortSignal,
): Promise<readonly Tool[]> {
  const { gatewayRouteId: route, writesNeedApproval } = entry;
  // A listed connector carries its tools in the entry, so neither a route nor a connection is
  // needed to show them. A risk other than 'read' makes a tool one that acts, and it then defaults
  // to 'ask' if the entry wants approval for writes, otherwise to 'allow'.
  if (entry.toolExposure === 'listed') {
    const allowed = await catalog.loadAllowedMcpToolIds(scope, signal);
    return entry.tools
      .filter(({ id }) => allowed.has(id))
      .map(({ name, description, risk }) => ({
        name,
        description,
        acts: risk !== 'read',
        defaultAction: writesNeedApproval && risk !== 'read' ? 'ask' : 'allow',
      }));
  }
  if (route === null || entry.connection.status !== 'connected') {
    throw new ProductBoundaryError('unavailable', 'Connect this connector before loading its tools.');
  }
  // The fixed values come after the spread, so they win over fields of the same name in a
  // discovered tool.
  return (await gateway.discover(scope, { route, signal })).map((tool) => ({
    ...tool,
    acts: false,
    defaultAction: 'allow',
  }));
}

/** Choices for tools that are gone stay, in case they come back. */
function withChanges(
  stored: ConnectorPreferences,
  tools: readonly Tool[],
  { expectedRevision, changes }: SaveConnectorToolsCommand,
): ConnectorPreferences {
  // With revision 4 stored, a save that expects 4 writes 5. A second save that still expects 4 is
  // then refused instead of overwriting the first.
  if (stored.revision !== expectedRevision) {
    throw new ProductBoundaryError('conflict', 'Tool defaults changed. Reload them before saving.');
  }
  const defaults = new Map(tools.map(({ name, defaultAction }) => [name, defaultAction]));
  if (changes.some(({ name }) => !defaults.has(name))) {
    throw new ProductBoundaryError('forbidden', 'A tool is no longer available.');
  }
  // A tool that defaults to 'ask' can be blocked or left at its default, but not raised to
  // 'allow'. One such change refuses the whole command.
  if (changes.some(({ name, action }) => action === 'allow' && defaults.get(name) === 'ask')) {
    throw new ProductBoundaryError('forbidden', 'This tool always asks before it runs.');
  }
  const choices = new Map(stored.tools.map((choice) => [choice.name, choice]));
  // The default is stored as the absence of a choice. Stored a=block and b=allow, changed by
  // a=default and c=block, become b=allow and c=block. If a name occurs twice in the changes, the
  // last one counts.
  for (const change of changes) {
    if (change.action === 'default') choices.delete(change.name);
    else choices.set(change.name, change);
  }
  if (choices.size > MAX_TOOL_DEFAULTS)
    throw new ProductBoundaryError('unavailable', 'Too many tool defaults.');
  return { revision: stored.revision + 1, tools: [...choices.values()] };
}

function viewOf(
  integrationId: string,
  tools: readonly Tool[],
  stored: ConnectorPreferences,
  isAlwaysAllowed: (toolName: string) => boolean,
): ConnectorToolsView {
  const choices = new Map(stored.tools.map(({ name, action }) => [name, action]));
  return {
    integrationId,
    revision: stored.revision,
    tools: tools.map((tool) => {
      const choice = choices.get(tool.name) ?? 'default';
      // A block beats an earlier grant, while any other choice gives way to it and shows as
      // 'allow'. The next line turns 'allow' back into 'default' for a tool that defaults to
      // 'ask', so the view never claims that such a tool runs unasked.
      const action = choice !== 'block' && isAlwaysAllowed(tool.name) ? 'allow' : choice;
      return { ...tool, action: action === 'allow' && tool.defaultAction === 'ask' ? 'default' : action };
    }),
  };
}

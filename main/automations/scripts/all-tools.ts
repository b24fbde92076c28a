// A connector that exposes all its tools offers scripts whatever it lists at the moment.
import { openCodeMcpToolName, ostrelMcpServerName } from '../../contracts/agents/engine-names.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import type { ScriptRunRequest } from '../../governance/bridge.ts';
import type { GovernedMcp, GovernedRemoteMcp } from '../../governance/records.ts';
import type { Clock } from '../../support/clock.ts';

const CONNECTOR_TOOL_NAMES_REUSE_MS = 300_000;
const MAX_KEPT_LISTS = 64;

type Tools = ScriptRunRequest['tools'];
type ListNames = (
  scope: LocalDataScope,
  connector: GovernedRemoteMcp,
  signal: AbortSignal,
) => Promise<readonly string[]>;

/** A listing costs a gateway session, so it serves the scripts of the next minutes too. */
export class ConnectorToolNames {
  readonly #lists = new RecentMap<{ readonly names: readonly string[]; readonly at: number }>(MAX_KEPT_LISTS);
  readonly #options: { readonly now: Clock; readonly list: ListNames };

  constructor(options: { readonly now: Clock; readonly list: ListNames }) {
    this.#options = options;
  }

  async list(...[scope, connector, signal]: Parameters<ListNames>): Promise<readonly string[]> {
    const { now, list } = this.#options;
    // Another member on this computer may have other tools on the same connector, so the key holds
    // account and organization too.
    const key = `${scope.accountId}:${scope.organizationId}:${connector.id}`;
    const kept = this.#lists.get(key);
    // Strictly below: a list kept at 0 serves until 299,999 and is asked for again at 300,000.
    if (kept && now() - kept.at < CONNECTOR_TOOL_NAMES_REUSE_MS) return kept.names;
    // A listing that fails throws here, so nothing is kept and the next script asks again.
    const names = await list(scope, connector, signal);
    this.#lists.touch(key, { names, at: now() });
    return names;
  }
}

/** A connector that cannot be listed adds nothing. */
export async function withAllToolsConnectors(
  tools: Tools,
  loaded: readonly GovernedMcp[],
  discover: (connector: GovernedRemoteMcp) => Promise<readonly string[]>,
  signal: AbortSignal,
): Promise<Tools> {
  // Connectors are listed side by side, and Promise.all below keeps their order, so the result
  // does not depend on which answers first.
  const listings = loaded.map(async (connector): Promise<Tools> => {
    if (connector.type !== 'remote' || connector.toolExposure !== 'all') return [];
    const {
      id: connectorId,
      runtimeName = ostrelMcpServerName(connectorId),
      toolPermissions = [],
    } = connector;
    // This also swallows a cancellation, which is why the signal is checked once all are done.
    const names = await discover(connector).catch(() => []);
    return names
      .filter(
        (toolName) => !toolPermissions.some(({ name, action }) => name === toolName && action === 'deny'),
      )
      .map((toolName) => ({
        name: openCodeMcpToolName(runtimeName, toolName, true),
        connectorId,
        toolName,
        approval: 'ask',
      }));
  });
  const discovered = (await Promise.all(listings)).flat();
  signal.throwIfAborted();
  // Compared by the engine's full name: if wiki_known is already among the tools, the listed one
  // is dropped and the given entry stays as it is.
  const known = new Set(tools.map(({ name }) => name));
  return [...tools, ...discovered.filter(({ name }) => !known.has(name))];
}

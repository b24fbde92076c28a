/*
 * Turns a resolved catalogue into the two forms an agent meets it in: an index to search and load
 * from, and a short text of names for the system message. Both take their connectors from one
 * merge of runtime and local servers, and neither lists a superseded skill. No state is kept here,
 * so an index shows the catalogue as it was when the index was built.
 */
import { ostrelMcpServerName } from '../../contracts/agents/engine-names.ts';
import { compareCodeUnits, cutWhole } from '../../contracts/values/text.ts';
import type { ConnectionState, ResolvedHarnessCatalog, ResolvedSkill } from '../../governance/catalogue.ts';

const MAX_DESCRIPTION_LENGTH = 1000;
/**
 * Stored prompt contexts are validated against this limit too, so a lower value makes longer texts
 * that were kept before fail their schema.
 */
export const MAX_AVAILABLE_LENGTH = 1000;

export interface SearchEntry {
  /** The id under which a chat stores it as loaded. */
  readonly id: string;
  /** What the agent is shown. */
  readonly value: { readonly type: string; readonly id: string } & Readonly<Record<string, unknown>>;
  /** In lower case. */
  readonly text: string;
}

export interface CatalogueIndex {
  /**
   * Keyed by the bare id, without the `connector:` prefix that the agent sees in a search result.
   */
  readonly connectors: ReadonlyMap<string, { readonly name: string; readonly serverName: string }>;
  /** Superseded versions too: they are not listed, but can still be loaded by id. */
  readonly skills: ReadonlyMap<string, ResolvedSkill>;
  readonly search: readonly SearchEntry[];
}

export function indexCatalog(catalog: ResolvedHarnessCatalog): CatalogueIndex {
  const servers = connectorServers(catalog);
  const runtimeNames = new Map(catalog.mcpServers.map(({ id, runtimeName }) => [id, runtimeName]));
  // Splits tool names into words for the search text: `list_open-issues` becomes `list open
  // issues`.
  const toolNames = new Map(
    catalog.mcpServers.map(({ id, tools }) => [id, tools.map(({ name }) => name.replaceAll(/[._-]/g, ' '))]),
  );
  const states = new Map<string, ConnectionState>(
    catalog.connectionStates.map((state) => [state.serverId, state]),
  );
  const connectorEntries = servers.map(({ id, displayName: name, serverKey, ...server }) => {
    // `||` and not `??`, so that a description of nothing but spaces also gets the fallback
    // sentence.
    const description =
      cutWhole(server.description?.trim() ?? '', MAX_DESCRIPTION_LENGTH) ||
      `${name} connector. Load it to view the permitted tools.`;
    const connection = discoveryConnection(states.get(id));
    return searchEntry(
      id,
      { type: 'connector', id: `connector:${id}`, name, description, connection, mention: `@${serverKey}` },
      [name, description, ...(toolNames.get(id) ?? [])],
    );
  });
  const skillEntries = catalog.skills
    .filter(({ superseded }) => !superseded)
    .toSorted((left, right) => compareCodeUnits(left.id, right.id))
    .map(({ id, name, label, description }) => {
      // Only the shown description is cut. The search text below takes the whole one, so words
      // past the limit still count there, unlike with connectors.
      const shown = { name, displayName: label, description: cutWhole(description, MAX_DESCRIPTION_LENGTH) };
      return searchEntry(id, { type: 'skill', id: `skill:${id}`, ...shown, mention: `/${name}` }, [
        name,
        label,
        description,
      ]);
    });
  return {
    connectors: new Map(
      servers.map(({ id, displayName }) => [
        id,
        { name: displayName, serverName: runtimeNames.get(id) ?? ostrelMcpServerName(id) },
      ]),
    ),
    skills: new Map(catalog.skills.map((skill) => [skill.id, skill])),
    search: [...connectorEntries, ...skillEntries],
  };
}

/** The connected connectors and the skills by name, as many as fit into every system message. */
export function availableNames(catalog: ResolvedHarnessCatalog, localLogins: ReadonlySet<string>): string {
  // A copy, so that adding the catalogue's connected servers leaves the caller's set as it was.
  const connected = new Set(localLogins);
  for (const { serverId, status } of catalog.connectionStates) {
    if (status === 'connected') connected.add(serverId);
  }
  const connectors = connectorServers(catalog).filter(({ id }) => connected.has(id));
  const skills = catalog.skills.filter(({ superseded }) => !superseded);
  return namesThatFit([
    ['Connected connectors', connectors.map(({ displayName }) => displayName)],
    ['Skills in the Library', skills.map(({ label }) => label)],
  ]);
}

/**
 * Runtime servers that are not listed in `connectorServerIds` are left out, so they are neither
 * searchable nor named as connectors.
 */
function connectorServers(catalog: ResolvedHarnessCatalog) {
  return [
    ...catalog.runtimeMcpServers.filter(({ id }) => catalog.connectorServerIds.has(id)),
    ...[...(catalog.localConnectors?.values() ?? [])].map(({ server }) => server),
  ];
}

/**
 * The lists share one allowance in their order: a connector line of 300 characters leaves 1000 -
 * 301 = 699 for skills, the extra one being the line break. Sorting first makes the text
 * independent of the catalogue's order.
 */
function namesThatFit(lists: readonly (readonly [title: string, names: readonly string[]])[]): string {
  let room = MAX_AVAILABLE_LENGTH;
  const lines = lists.map(([title, names]) => {
    let line = '';
    for (const name of names.toSorted(compareCodeUnits)) {
      const longer = line === '' ? `${title}: ${name}` : `${line}, ${name}`;
      // Stops at the first name that does not fit, even if a shorter one follows. A list whose
      // first name is too long stays empty, and its title is dropped with it.
      if (longer.length > room) break;
      line = longer;
    }
    room -= line.length + 1;
    return line;
  });
  return lines.filter(Boolean).join('\n');
}

export function searchEntry(id: string, value: SearchEntry['value'], words: readonly string[]): SearchEntry {
  return { id, value, text: [value.id, ...words].join(' ').toLowerCase() };
}

/** As much of a connection as the agent needs: never the account that it belongs to. */
function discoveryConnection(state: ConnectionState | undefined) {
  // Lets through only the values listed here. An unlisted status becomes `unknown`, while an
  // unlisted owner mode or problem is left out altogether.
  const known = (value: unknown, ...values: string[]) => values.find((listed) => listed === value);
  const ownerMode = known(state?.ownerMode, 'none', 'user_connection', 'shared_connection');
  const problem = known(state?.problem, 'ambiguous', 'connection_error');
  return {
    status: known(state?.status, 'connected', 'available', 'authorizing', 'error') ?? 'unknown',
    ...(ownerMode && { ownerMode }),
    ...(problem && { problem }),
  };
}

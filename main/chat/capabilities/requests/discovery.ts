/*
 * Finds capabilities for a chat and adds toolsets and connectors to its selections. A search
 * scores the built-in entries and the catalogue's search index against the query's words, then
 * returns one page marked with what is loaded or connected. The two load functions save through
 * the selections, and the saved ids surface when the chat's context is next read. Resolving
 * connectors only checks ids and may ask for a new sign-in; it adds nothing to the selections.
 */
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import { toolsetCapabilityId, type ProductCapabilityId } from '../../../contracts/agents/toolsets.ts';
import { fieldsOf } from '../../../contracts/values/records.ts';
import type { CapabilityRequestOf } from '../../../governance/bridge.ts';
import { sha256 } from '../../../support/digest.ts';
import { savedLogins, type ChatCall } from '../call.ts';
import { searchEntry, type SearchEntry } from '../catalogue-index.ts';
import { TOOLSETS } from '../toolsets.ts';

const PAGE_SIZE = 50;
/** Loading changes nothing in the engine: the plugin reads the selections before each model request. */
const AVAILABLE_FROM = 'next_model_request';

export async function searchCapabilities(call: ChatCall, { query, offset }: CapabilityRequestOf<'search'>) {
  const logins = await savedLogins(call);
  const { selections, scope, catalog, sessionId } = call;
  const { connectors, skills, productCapabilities } = selections.read(scope, catalog, sessionId);
  const loaded = new Set<string>([...connectors, ...skills, ...productCapabilities]);
  const wanted = query.trim().toLowerCase();
  // Repeated words count once: "Excel excel chart" gives the two terms `excel` and `chart`. An
  // empty query gives no terms, and the entries then keep their listed order.
  const terms = [...new Set(wanted.split(/\s+/).filter(Boolean))];
  const entries = [...builtinEntries(call), ...selections.index(catalog).search];
  // A query that is exactly an id narrows the search to that id. If it names a toolset that is
  // already loaded, the filter below removes it and the result is empty.
  const exact = entries.filter(({ value }) => value.id.toLowerCase() === wanted);
  const found = (exact.length > 0 ? exact : entries)
    .filter((entry) => !(isToolset(entry) && loaded.has(entry.id)))
    .map((entry) => ({ entry, score: terms.filter((term) => entry.text.includes(term)).length }))
    .filter(({ score }) => terms.length === 0 || score > 0)
    .toSorted((left, right) => right.score - left.score);
  // With 120 matches, offset 50 returns matches 50 to 99 and a nextOffset of 100; offset 100
  // returns the last 20 and null.
  const end = offset + PAGE_SIZE;
  return {
    capabilities: found.slice(offset, end).map(({ entry }) =>
      isToolset(entry)
        ? entry.value
        : {
            ...entry.value,
            ...(logins.has(entry.id) && {
              connection: { ...fieldsOf(entry.value['connection']), status: 'connected' },
            }),
            loaded: loaded.has(entry.id),
          },
    ),
    nextOffset: found.length > end ? end : null,
  };
}

function isToolset({ value }: SearchEntry): boolean {
  return value.type === 'product_capability';
}

/** Toolsets and built-in skills. The templates come last, because their many everyday words match most queries. */
function builtinEntries({ toolsets, builtinSkills }: ChatCall): SearchEntry[] {
  // Object.keys keeps the order of TOOLSETS and toSorted is stable, so that order settles equal
  // scores.
  const offered = (Object.keys(TOOLSETS) as ProductCapabilityId[]).filter((id) => toolsets.has(id));
  return [
    ...offered.filter((id) => id !== 'ostrel.templates').map(toolsetEntry),
    ...builtinSkills.map((skill) =>
      searchEntry(skill.id, { type: 'skill', ...skill }, [skill.name, skill.description]),
    ),
    ...offered.filter((id) => id === 'ostrel.templates').map(toolsetEntry),
  ];
}

function toolsetEntry(toolset: ProductCapabilityId): SearchEntry {
  const { displayName, description, version, searchWords } = TOOLSETS[toolset];
  const id = toolsetCapabilityId(toolset);
  const activate = `load_capabilities({ids:["${id}"]})`;
  return searchEntry(
    toolset,
    { type: 'product_capability', id, displayName, description, version, activate },
    searchWords,
  );
}

export function loadToolsets(call: ChatCall, ids: readonly ProductCapabilityId[]) {
  const toolsets = [...new Set(ids)];
  // Checked as a whole before anything is saved, so one toolset that is not offered leaves the
  // selections untouched.
  if (!toolsets.every((id) => call.toolsets.has(id))) throw new CapabilityFailure('connector_unavailable');
  call.selections.add(call.scope, call.catalog, call.sessionId, { toolsets });
  const loaded = toolsets.map((id) => {
    const { version, tools } = TOOLSETS[id];
    // A toolset may be offered without a guide, and the answer then has no `skill` field.
    const guide = call.toolsets.get(id);
    return {
      id,
      version,
      tools,
      ...(guide && { skill: { name: guide.name, contentHash: sha256(guide.body) } }),
    };
  });
  return { loaded, availableFrom: AVAILABLE_FROM };
}

export async function resolveConnectors(
  call: ChatCall,
  { ids, writtenAt }: CapabilityRequestOf<'resolve_connectors'>,
) {
  const { selections, catalog, scope } = call;
  const connectors = ids.map((id) => {
    const connector = selections.index(catalog).connectors.get(id);
    if (!connector) throw new CapabilityFailure('resource_not_found');
    return { id, serverName: connector.serverName };
  });
  // Reached only when each id was found, so one unknown id means that no sign-in is asked for.
  if (writtenAt !== undefined && (await isWithMember(call))) {
    for (const id of ids) call.ports.askSignInAgain(scope, id, writtenAt);
  }
  return { connectors };
}

/** The prompts of a subagent and of a task come from no member. */
async function isWithMember({ bindings, sessionId }: ChatCall): Promise<boolean> {
  // A chat without a binding counts as not being with a member.
  const chat = await bindings.get(sessionId);
  return chat !== null && chat.parentSessionId === null && chat.taskId === null;
}

export function loadConnectors({ selections, scope, catalog, sessionId }: ChatCall, ids: readonly string[]) {
  // Throws on an id the catalogue lacks, so the names below are looked up only for ids that exist.
  // Repeated ids are saved once but listed as often as they were asked for.
  selections.add(scope, catalog, sessionId, { connectors: ids });
  const { connectors } = selections.index(catalog);
  return {
    loaded: ids.map((id) => ({ name: connectors.get(id)?.name, id: `connector:${id}` })),
    availableFrom: AVAILABLE_FROM,
  };
}

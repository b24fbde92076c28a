/*
 * Loads the catalogue for a chat, first invalidating what is held when the local data behind it
 * has changed. A second step compares what the member may use now with what the running engine was
 * given, marks the difference in a copy and requests a reload. Two strings carry state between
 * calls: the data revision last loaded and the connectors last asked for.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { CatalogueFreshness, ChatCatalog } from '../../governance/catalogue.ts';
import type { LocalDataSnapshot } from '../../local-data/runtime.ts';
import { runningCatalog } from '../authority/running-catalogue.ts';
import type { GovernedGeneration } from './generation.ts';
import type { GenerationServices } from './options.ts';

const CATALOGUE_COLLECTIONS = ['library_branches', 'library_shares', 'skills', 'managed_configurations'];

/** The catalogue that the member chooses from, kept in step with the local data and the running engine. */
export class DisplayCatalogue {
  readonly #services: GenerationServices;
  readonly #requestReload: (scope: LocalDataScope) => void;
  #loadedRevision: string | undefined;
  #requestedConnectors = '';

  constructor(services: GenerationServices, requestReload: (scope: LocalDataScope) => void) {
    this.#services = services;
    this.#requestReload = requestReload;
  }

  async load(
    scope: LocalDataScope,
    signal?: AbortSignal,
    freshness?: CatalogueFreshness,
  ): Promise<ChatCatalog> {
    const { catalog, localData } = this.#services;
    // Taken before loading, so a change that arrives meanwhile makes the next call invalidate the
    // catalogue.
    const revision = JSON.stringify([
      scope.accountId,
      scope.organizationId,
      catalogueRevision(localData.snapshot),
    ]);
    if (revision !== this.#loadedRevision) catalog.invalidate(scope);
    const loaded = await catalog.loadCatalog(scope, signal, freshness);
    // Set only after success; a failed load leads to another invalidation next time.
    this.#loadedRevision = revision;
    return loaded;
  }

  /** Marks the connectors that the running engine has not loaded, and asks for an engine that has. */
  async markPendingConnectors(
    catalog: ChatCatalog,
    active: GovernedGeneration | undefined,
    signal: AbortSignal,
  ): Promise<ChatCatalog> {
    // The marks are optional: if the comparison fails, even by timeout, the catalogue is returned
    // without them.
    const pending = active ? await this.#pendingConnectors(active, signal).catch((): string[] => []) : [];
    // Once for each set: a connector that the engine cannot load must not replace it again and again.
    const isNew = pending.join() !== this.#requestedConnectors;
    // With a and b pending this holds "a,b": the same pair asks no more, while a alone asks again.
    // An empty result clears it, so a set that comes back asks anew.
    this.#requestedConnectors = pending.join();
    if (!active || pending.length === 0) return catalog;
    if (isNew) this.#requestReload(active.scope);
    const connectors = catalog.connectors.map((connector) =>
      pending.includes(connector.id) ? { ...connector, pendingReload: true as const } : connector,
    );
    return { ...catalog, connectors };
  }

  async #pendingConnectors({ scope, authority }: GovernedGeneration, signal: AbortSignal): Promise<string[]> {
    const fresh = await this.#services.catalog.loadResolvedCatalog(scope, signal);
    const running = runningCatalog(authority.pinned, fresh).connectorServerIds;
    // Sorted so that the same set always joins to the same string.
    return [...fresh.connectorServerIds].filter((id) => !running.has(id)).toSorted();
  }
}

/**
 * Sorting keeps the order of keys from changing the result. A new revision of skills changes it;
 * one of an unlisted collection without the scope_ prefix does not.
 */
function catalogueRevision({ collectionRevisions, cacheGenerationId }: LocalDataSnapshot): unknown {
  if (!collectionRevisions) return cacheGenerationId;
  return Object.entries(collectionRevisions)
    .filter(([name]) => CATALOGUE_COLLECTIONS.includes(name) || name.startsWith('scope_'))
    .toSorted(([left], [right]) => compareCodeUnits(left, right));
}

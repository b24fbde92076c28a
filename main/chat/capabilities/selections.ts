/*
 * Keeps the loaded connectors, skills and toolsets of each chat in a stored record, together with
 * a stamp of the catalogue they were checked against. A read compares that stamp with the current
 * one and, when they differ, filters the connectors and skills and saves the result. Adding and
 * copying both start from such a read, so they build on ids the catalogue still grants. Storage is
 * reached through activeAccess, which is asked anew for each operation.
 */
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import {
  AUTOMATIONS_CAPABILITY_VERSION,
  TEMPLATE_CAPABILITY_VERSION,
  type ProductCapabilityId,
} from '../../contracts/agents/toolsets.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { ResolvedHarnessCatalog as Catalog } from '../../governance/catalogue.ts';
import { assertConnectorAccess } from '../../governance/connector-access.ts';
import { ChatCapabilityStateSchema, type ChatCapabilityState } from '../../governance/records.ts';
import { OrganizationRecords, type DeviceData } from '../../local-data/device-records.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import { indexCatalog, type CatalogueIndex } from './catalogue-index.ts';
import { activeAccess, chatKey } from './chats.ts';

type Selection = Required<ChatCapabilityState>;

const SCHEMA_VERSION = 3;

const records = new OrganizationRecords<Selection>('harness-capabilities', {
  schemaVersion: SCHEMA_VERSION,
  // The type makes each field required while the schema leaves some optional, so the parse result
  // is laid over the selection and not stored alone.
  encode: (selection) => ({ ...selection, ...ChatCapabilityStateSchema.parse(selection) }),
  decode(value, version) {
    // All versions so far share one layout.
    if (version < 1 || version > SCHEMA_VERSION) throw new TypeError('Unsupported chat capabilities state.');
    // The empty list is a default for states stored without toolsets; a stored list overrides it.
    return { productCapabilities: [], ...ChatCapabilityStateSchema.parse(value) };
  },
});

/** Changes whenever the policy or a toolset does. */
export function catalogueStamp({ effectiveConfiguration }: Catalog): string {
  const { revision, sourcePolicyEpoch } = effectiveConfiguration;
  // Revision 7 and epoch 3 give a stamp that starts with `7:3:`, followed by the versions of the
  // templates and automations toolsets.
  return `${revision}:${sourcePolicyEpoch}:templates-${TEMPLATE_CAPABILITY_VERSION}:automations-${AUTOMATIONS_CAPABILITY_VERSION}`;
}

export function assertOwnCatalogue(scope: LocalDataScope, { effectiveConfiguration }: Catalog): void {
  const { userId: accountId, organizationId } = effectiveConfiguration;
  if (!scopesEqual({ accountId, organizationId }, scope)) throw new CapabilityFailure('permission_denied');
}

/**
 * A field left out adds nothing. `toolsets` ends up in the selection's productCapabilities.
 */
interface Additions {
  readonly connectors?: readonly string[];
  readonly skills?: readonly string[];
  readonly toolsets?: readonly ProductCapabilityId[];
}

/** The connectors, skills and toolsets that each chat has loaded. Nothing here waits, so updates never interleave. */
export class ChatSelections {
  readonly #localData: DeviceData;
  readonly #now: Clock;
  /**
   * Keyed by the catalogue object itself, so a new catalogue gets a new index and an unused one
   * can be garbage-collected.
   */
  readonly #indexes = new WeakMap<Catalog, CatalogueIndex>();

  constructor(localData: DeviceData, now: Clock) {
    this.#localData = localData;
    this.#now = now;
  }

  index(catalog: Catalog): CatalogueIndex {
    const index = this.#indexes.get(catalog) ?? indexCatalog(catalog);
    this.#indexes.set(catalog, index);
    return index;
  }

  /** A chat loses what the organization has withdrawn since its last request. */
  read(scope: LocalDataScope, catalog: Catalog, sessionId: string): Selection {
    assertOwnCatalogue(scope, catalog);
    const stamp = catalogueStamp(catalog);
    const stored = this.#stored(scope, sessionId);
    if (!stored) return { stamp, connectors: [], skills: [], productCapabilities: [] };
    // Stored connectors a and b, read with a catalogue that has only a, become just a. Because the
    // result is saved, b stays gone even if it is granted again later.
    return stored.stamp === stamp ? stored : this.#write(scope, sessionId, this.#granted(stored, catalog));
  }

  hasToolset(scope: LocalDataScope, sessionId: string, toolset: ProductCapabilityId): boolean {
    // Looks at the stored selection without a catalogue, so no stamp is compared and nothing is
    // refreshed.
    return this.#stored(scope, sessionId)?.productCapabilities.includes(toolset) ?? false;
  }

  add(scope: LocalDataScope, catalog: Catalog, sessionId: string, additions: Additions): void {
    const { connectors = [], skills = [], toolsets = [] } = additions;
    const index = this.index(catalog);
    const missing = connectors.find((id) => !index.connectors.has(id));
    if (missing !== undefined) {
      // Runs first so that its own failure wins; the general one below is for ids it lets through.
      assertConnectorAccess(catalog, missing);
      throw new CapabilityFailure('connector_not_configured');
    }
    if (skills.some((id) => !index.skills.has(id))) throw new CapabilityFailure('permission_denied');
    const before = this.read(scope, catalog, sessionId);
    const after = {
      stamp: before.stamp,
      connectors: [...new Set([...before.connectors, ...connectors])],
      skills: [...new Set([...before.skills, ...skills])],
      productCapabilities: [...new Set([...before.productCapabilities, ...toolsets])],
    };
    // The lists are unions and only grow, so an equal size means that nothing new was asked for
    // and the write can be skipped.
    if (size(after) > size(before)) this.#write(scope, sessionId, after);
  }

  copy(scope: LocalDataScope, catalog: Catalog, fromSessionId: string, toSessionId: string): void {
    // Replaces what the target chat had loaded and does not merge the two.
    this.#write(scope, toSessionId, this.#granted(this.read(scope, catalog, fromSessionId), catalog));
  }

  delete(scope: LocalDataScope, sessionId: string): void {
    records.delete(activeAccess(this.#localData, scope), chatKey(sessionId));
  }

  #granted({ connectors, skills, productCapabilities }: Selection, catalog: Catalog): Selection {
    const index = this.index(catalog);
    // Toolsets pass unfiltered; only connectors and skills are looked up in the index.
    return {
      stamp: catalogueStamp(catalog),
      connectors: connectors.filter((id) => index.connectors.has(id)),
      skills: skills.filter((id) => index.skills.has(id)),
      productCapabilities,
    };
  }

  #stored(scope: LocalDataScope, sessionId: string): Selection | null {
    return records.get(activeAccess(this.#localData, scope), chatKey(sessionId));
  }

  #write(scope: LocalDataScope, sessionId: string, selection: Selection): Selection {
    records.set(activeAccess(this.#localData, scope), chatKey(sessionId), selection, timestamp(this.#now));
    return selection;
  }
}

function size({ connectors, skills, productCapabilities }: Selection): number {
  return connectors.length + skills.length + productCapabilities.length;
}

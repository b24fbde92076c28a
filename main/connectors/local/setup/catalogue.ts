/*
 * Writes connectors that were set up on this computer into the organization's catalogue. A
 * proposal creates the entry, makes it local, sets its login strategy and saves a draft, and it
 * can be repeated after a failure. An update first checks that the active connector can be updated
 * here, then saves, checks and activates a new definition. Each change quotes the revision it
 * builds on, so every step has to work with the server returned by the step before. Tool ids
 * already known to the catalogue are handed on when a manifest is built.
 */
import { randomUUID } from 'node:crypto';
import type { ApiConnectorDefinition } from '../../../contracts/connectors/definition-shape.ts';
import { parseApiConnectorDefinition } from '../../../contracts/connectors/definition.ts';
import type { PlainRecord } from '../../../contracts/values/records.ts';
import type { CatalogRepository, McpServer, NewServer } from '../../../repositories/catalogue.ts';
import {
  API_CONNECTOR_STRATEGIES,
  apiConnectorManifest,
  apiConnectorServerKey,
  apiConnectorToolIds,
} from '../../api/compile.ts';
import { odataQuerySource } from '../../api/odata/query-tools.ts';
import { cloudFailure, fail } from './failures.ts';

// What the setup writes into the organization's catalogue.

const catalogFailure = cloudFailure('proposal_failed', {
  stale_revision: 'update_conflict',
  conflict: 'update_conflict',
});

interface ProposedConnector {
  readonly organizationId: string;
  readonly displayName: string;
  readonly riskMetadata: PlainRecord;
  readonly definition: ApiConnectorDefinition;
}

/**
 * The revision ties the change to the state it was based on. Each command gets a new idempotency
 * key, so it counts as a change of its own.
 */
function command({ id, revision }: Pick<McpServer, 'id' | 'revision'>) {
  return { serverId: id, expectedRevision: revision, idempotencyKey: randomUUID() };
}

/** The steps that make a new connector's draft. Sent again after a failure, it goes on from what the catalogue holds. */
export class Proposal {
  readonly #catalog: CatalogRepository;
  /** Sent again unchanged, so that a lost answer cannot make a second connector. */
  #creation: NewServer | undefined;

  constructor(catalog: CatalogRepository) {
    this.#catalog = catalog;
  }

  async send(connector: ProposedConnector, signal: AbortSignal): Promise<string> {
    const catalog = this.#catalog;
    const { definition: sourceDefinition, displayName, riskMetadata } = connector;
    const strategy = API_CONNECTOR_STRATEGIES[sourceDefinition.authentication.kind];
    // Has to be read before `#create`, which fills `#creation`.
    const isRetry = this.#creation !== undefined;
    let server = await this.#create(connector, strategy, signal);
    if (isRetry) {
      // The repeated creation may answer with the entry as it was first made. Earlier attempts may
      // have moved or changed it since, so the current revision is fetched before any command uses
      // it.
      server =
        (await catalog.getApiConnector(connector.organizationId, server.id, signal)) ??
        fail('proposal_failed');
    }
    // Comes before the strategy is set, because "windows" is accepted only for a local connector.
    // A retry that finds the move done skips it.
    if (server.executionLocation !== 'local') {
      const moved = await catalog.setMcpServerExecutionLocation(
        { ...command(server), location: 'local' },
        signal,
      );
      server = { ...server, ...moved };
    }
    // The administrator may have changed the name or the description before trying again.
    if (isRetry || !server.supportedAuthenticationStrategies.includes(strategy)) {
      // A first attempt gets here when the entry lacks the strategy, as with "windows", which was
      // created as "none". A retry always does, because `#creation` still holds the name and risk
      // data of the first attempt.
      const settings = { displayName, riskMetadata, authenticationStrategies: [strategy] };
      server = await catalog.updateMcpServer({ ...command(server), ...settings }, signal);
    }
    // If an earlier attempt saved a draft, its tools are already known and their ids are passed
    // on; `randomUUID` supplies the others.
    const knownIds = apiConnectorToolIds(server.draftToolManifest);
    const toolManifest = apiConnectorManifest(sourceDefinition.tools, knownIds, randomUUID);
    await catalog.saveConnectorDraft({ ...command(server), sourceDefinition, toolManifest }, signal);
    return server.id;
  }

  #create(
    { organizationId, displayName, riskMetadata }: ProposedConnector,
    strategy: string,
    signal: AbortSignal,
  ) {
    // Counts only on the first call. Later ones keep the stored creation with its original key,
    // and this value goes unused.
    const idempotencyKey = randomUUID();
    this.#creation ??= {
      organizationId,
      serverKey: apiConnectorServerKey(displayName, idempotencyKey),
      displayName,
      sourceKind: 'api_connector',
      // The catalogue takes "windows" only for a connector that already runs locally.
      authenticationStrategies: [strategy === 'windows' ? 'none' : strategy],
      riskMetadata,
      idempotencyKey,
    };
    return this.#catalog.createMcpServer(this.#creation, signal);
  }
}

/** A connector in use whose tools were generated from an OData service. */
export async function updatableConnector(
  catalog: CatalogRepository,
  organizationId: string,
  serverId: string,
  signal: AbortSignal,
) {
  const server = await catalog.getApiConnector(organizationId, serverId, signal).catch(catalogFailure);
  // A missing server yields undefined here, which is not null either, so it is refused together
  // with an archived one.
  if (server?.archivedAt !== null || server.executionLocation !== 'local') fail('update_unsupported');
  const definition =
    parseApiConnectorDefinition(server.activeSourceDefinition).data ?? fail('update_unsupported');
  const source = odataQuerySource(definition) ?? fail('update_unsupported');
  const { kind } = definition.authentication;
  // The kind is returned so that the caller can ask for a matching login. An OAuth connector is
  // refused instead.
  return { server, definition, source, login: kind === 'oauth' ? fail('update_unsupported') : kind };
}

/** Saves, checks and activates a new definition. Returns the names of the tools that are new. */
export async function activateDefinition(
  catalog: CatalogRepository,
  server: McpServer,
  sourceDefinition: ApiConnectorDefinition,
  signal: AbortSignal,
): Promise<string[]> {
  // Taken from the active manifest, not from a draft, so "new" below means new compared with what
  // is in use.
  const knownIds = apiConnectorToolIds(server.activeToolManifest);
  const toolManifest = apiConnectorManifest(sourceDefinition.tools, knownIds, randomUUID);
  try {
    const saved = await catalog.saveConnectorDraft(
      { ...command(server), sourceDefinition, toolManifest },
      signal,
    );
    const check = await catalog.checkConnectorDraft(server.id, signal);
    // Thrown inside the `try`, yet it keeps its code, because `catalogFailure` passes setup errors
    // through unchanged.
    if (!check.valid) fail('definition_refused');
    // Uses the revision of the saved draft; that of `server` dates from before the save.
    await catalog.activateConnectorDraft({ ...command(saved), check }, signal);
  } catch (error) {
    catalogFailure(error);
  }
  // With "a" and "b" known and "a" and "c" in the new manifest, this returns "c".
  return toolManifest.tools.map(({ name }) => name).filter((name) => !knownIds.has(name));
}

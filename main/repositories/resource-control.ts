/*
 * Gathers the operations on model providers, model catalogues, integration connections and remote
 * MCP servers behind one object that holds a single transport. Most members are operation
 * descriptions from the sibling modules, bound once to that transport and the same service
 * settings, so a call needs just a command and sometimes an abort signal. Those kept in private
 * fields are wrapped by methods that build the command from plain arguments or cut down the reply.
 * Credential reads, the OAuth client list and the shared inbox skip that binding and hand the
 * transport straight to module functions.
 */
import type { z } from 'zod';
import * as connections from './resource-control/connections.ts';
import * as catalogs from './resource-control/model-catalogues.ts';
import * as providers from './resource-control/model-providers.ts';
import * as servers from './resource-control/remote-mcp.ts';
import { sharedInbox, type SharedInboxCommand } from './resource-control/shared-inbox.ts';
import { edgeOperationsOver, type EdgeService } from './shared/edge-operations.ts';
import type { PageRequest } from './shared/paging.ts';
import type { RepositoryTransport } from './shared/transport.ts';

/**
 * Shared by each operation bound through #command, so they all name the same call and carry the
 * same two failure messages.
 */
const CREDENTIAL_SERVICE: EdgeService = {
  call: 'resourceControl',
  invalidCommand: 'The credential request is invalid.',
  invalidReply: 'The credential service returned invalid metadata.',
};

/** Sets up what holds secrets or reaches outside services. Secrets go out with commands and never come back. */
export class ResourceControlRepository {
  readonly #transport: RepositoryTransport;
  /**
   * The transport is passed as a function because field initialisers run before the constructor
   * body. Reading this.#transport directly here would capture undefined. This field must also stay
   * above the ones below, since their initialisers call it.
   */
  readonly #command = edgeOperationsOver(() => this.#transport, CREDENTIAL_SERVICE);

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  readonly connectOstrelProvider = this.#command(providers.connectOstrelProvider);
  readonly resolveModelsDevProviderPreset = this.#command(catalogs.resolveModelsDevProviderPreset);
  readonly completeRuntimeModelProviderSetup = this.#command(providers.completeRuntimeModelProviderSetup);
  readonly putModelProviderCredential = this.#command(providers.putModelProviderCredential);
  readonly putCustomModelProviderCredential = this.#command(providers.putCustomModelProviderCredential);
  readonly completeModelProviderSetup = this.#command(providers.completeModelProviderSetup);
  readonly completeCustomModelProviderSetup = this.#command(providers.completeCustomModelProviderSetup);
  readonly deleteModelProviderCredential = this.#command(providers.deleteModelProviderCredential);
  readonly putIntegrationConnectionCredential = this.#command(connections.putIntegrationConnectionCredential);
  readonly deleteIntegrationConnectionCredential = this.#command(
    connections.deleteIntegrationConnectionCredential,
  );
  readonly putMcpOAuthClientCredential = this.#command(connections.putMcpOAuthClientCredential);
  readonly deleteMcpOAuthClientCredential = this.#command(connections.deleteMcpOAuthClientCredential);
  readonly loadConnectionTools = this.#command(connections.loadConnectionTools);
  readonly discoverRemoteMcp = this.#command(servers.discoverRemoteMcp);
  readonly preflightRemoteMcp = this.#command(servers.preflightRemoteMcp);
  /**
   * These five stay private because the methods below reshape their command or their reply.
   */
  readonly #loadCatalog = this.#command(catalogs.loadModelsDevCatalog);
  readonly #loadPresets = this.#command(catalogs.loadModelsDevProviderPresets);
  readonly #createConnection = this.#command(connections.createIntegrationConnectionWithSecret);
  readonly #checkDestinations = this.#command(connections.checkCloudDestinations);
  readonly #completeSetup = this.#command(servers.completeRemoteMcpSetup);

  loadModelsDevCatalog(organizationId: string, providerKey: string, signal?: AbortSignal) {
    // methodId is left out rather than set to undefined, because the command schema marks it
    // exactOptional and an undefined value would not pass.
    return this.#loadCatalog({ organizationId, providerKey }, signal);
  }

  /**
   * Runs the same catalogue operation as loadModelsDevCatalog, narrowed by a method. The type of
   * methodId is taken from the preset resolver's command, so both accept the same ids.
   */
  loadModelsDevPresetModels(
    organizationId: string,
    providerKey: string,
    methodId: Parameters<typeof this.resolveModelsDevProviderPreset>[0]['methodId'],
    signal?: AbortSignal,
  ) {
    return this.#loadCatalog({ organizationId, providerKey, methodId }, signal);
  }

  loadModelsDevProviderPresets(organizationId: string, signal?: AbortSignal) {
    return this.#loadPresets({ organizationId }, signal);
  }

  loadModelProviderCredential(organizationId: string, providerId: string, signal?: AbortSignal) {
    return providers.loadModelProviderCredential(this.#transport, organizationId, providerId, signal);
  }

  listModelProviderCredentials(organizationId: string, page: PageRequest, signal?: AbortSignal) {
    return providers.listModelProviderCredentials(this.#transport, organizationId, page, signal);
  }

  createIntegrationConnectionWithSecret(input: connections.NewSecretConnection, signal?: AbortSignal) {
    // The caller's nested owner becomes the flat ownerMode and ownerUserId pair that the command
    // schema expects.
    return this.#createConnection(connections.secretConnectionCommand(input), signal);
  }

  async checkCloudDestinations(
    input: { readonly organizationId: string; readonly origins: string[] },
    signal?: AbortSignal,
  ) {
    // Keeps the destinations and drops schemaVersion, which matters only while the reply is being
    // checked. The results stand in the order of input.origins.
    const { destinations } = await this.#checkDestinations(input, signal);
    return { destinations };
  }

  async completeRemoteMcpSetup(
    input: z.input<typeof servers.completeRemoteMcpSetup.command>,
    signal?: AbortSignal,
  ): Promise<void> {
    // The reply is dropped, but awaiting it still lets a failure reach the caller.
    await this.#completeSetup(input, signal);
  }

  listMcpOAuthClients(organizationId: string, page: servers.OAuthClientPage, signal?: AbortSignal) {
    return servers.listMcpOAuthClients(this.#transport, organizationId, page, signal);
  }

  sharedInbox(command: SharedInboxCommand, signal?: AbortSignal) {
    // Inside the method this bare name means the imported function, not the method itself, so
    // there is no recursion.
    return sharedInbox(this.#transport, command, signal);
  }
}

import { authorizationTarget, personalConnection } from '../../connectors/personal-connection.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type {
  IntegrationConnectCommand,
  IntegrationView,
} from '../../contracts/product-api/integrations/integrations.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { STALE_AFTER_WRITE } from '../../contracts/product/messages.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import type { IntegrationCatalogEntry as Entry } from '../../governance/catalogue.ts';
import type { CloudProductContext } from '../context/context.ts';
import {
  currentEntry,
  notPermitted,
  pendingRemovals,
  withLocalLogin,
  type IntegrationPorts,
  type LateIntegrations,
} from './ports.ts';
import {
  canReconnectPersonalOAuth,
  mapIntegration,
  OAUTH,
  ownLocalCredentials,
  runsOnDevice,
} from './views.ts';

type CloudCommand = Exclude<IntegrationConnectCommand, { readonly kind: 'local_credentials' }>;

const methodRefused = () =>
  new ProductBoundaryError('forbidden', 'This authentication method is not available for the connector.');

/** The connectors that the member may use, and the member's connections to them. */
export class CloudIntegrationService {
  readonly #context: CloudProductContext;
  readonly #integrations: LateIntegrations;

  constructor(context: CloudProductContext, integrations: LateIntegrations) {
    this.#context = context;
    this.#integrations = integrations;
  }

  listIntegrations(refresh = false): Promise<ProductResult<readonly IntegrationView[]>> {
    return this.#run(async (ports, scope) => {
      const entries = await ports.catalog.loadIntegrationCatalog(
        scope,
        undefined,
        refresh ? 'refresh' : 'cached',
      );
      const pending = await pendingRemovals(ports, scope, entries);
      return Promise.all(entries.map((entry) => viewOf(ports, scope, entry, pending.has(entry))));
    });
  }

  /** A sign-in in the browser is only begun here; the catalogue tells when it is done. */
  connectIntegration(command: IntegrationConnectCommand): Promise<ProductResult<IntegrationView>> {
    return this.#run(async (ports, scope) => {
      const entry = await currentEntry(ports, scope, command.integrationId);
      if (!entry) throw notPermitted();
      if (runsOnDevice(entry) !== (command.kind === 'local_credentials')) throw methodRefused();
      if (command.kind !== 'local_credentials') {
        await assertConnectable(ports, scope, entry, command);
        await this.#connect(ports, scope, entry, command);
        return viewAfterChange(ports, scope, entry);
      }
      if (!ownLocalCredentials(entry)) {
        throw new ProductBoundaryError('unavailable', 'This connector has no credentials to save.');
      }
      await ports.localConnectors.requestCredentials(scope, entry.id);
      return viewOf(ports, scope, entry);
    });
  }

  disconnectIntegration(integrationId: string): Promise<ProductResult<IntegrationView>> {
    return this.#run(async (ports, scope) => {
      const entry = await currentEntry(ports, scope, integrationId);
      if (entry && runsOnDevice(entry)) {
        if (!ownLocalCredentials(entry)) {
          throw new ProductBoundaryError('unavailable', 'This connector has no saved credentials.');
        }
        await ports.localConnectors.forgetCredentials(scope, entry.id);
        return viewOf(ports, scope, entry);
      }
      const personal = entry && personalConnection(entry);
      if (!personal) {
        throw new ProductBoundaryError(
          'unavailable',
          entry?.connection.problem === 'ambiguous'
            ? 'The connector has conflicting personal connections.'
            : 'Only a personal connector connection can be disconnected here.',
        );
      }
      await this.#assertSameMember(scope);
      const { connectionId, expectedRevision } = personal;
      const { status } = await ports.connections.disconnect(
        connectionId,
        expectedRevision,
        this.#context.idempotencyKey(),
      );
      return viewAfterChange(ports, scope, entry, status === 'revoked');
    });
  }

  async #connect(
    ports: IntegrationPorts,
    scope: LocalDataScope,
    entry: Entry,
    command: CloudCommand,
  ): Promise<void> {
    await this.#assertSameMember(scope);
    const { reconnect, ...target } = authorizationTarget(scope, entry);
    const { externalAccountLabel, scopes } = command;
    const connection = { ...target, externalAccountLabel, idempotencyKey: this.#context.idempotencyKey() };
    if (command.kind !== OAUTH) {
      const login = { authenticationStrategy: command.kind, scopes, secret: secretOf(command) };
      await ports.secrets.createIntegrationConnectionWithSecret({ ...connection, ...login });
      return;
    }
    const { oauthClientId } = command;
    if (!entry.oauthClients.some(({ id }) => id === oauthClientId)) {
      throw new ProductBoundaryError('forbidden', 'This OAuth client is not available.');
    }
    const { authorizationUrl } = await ports.oauth.startAuthorization({
      ...connection,
      ...(reconnect && { reconnect }),
      oauthClientId,
      desktopTarget: ports.authorization.desktopTarget,
      requestedScopes: [...scopes],
    });
    await ports.authorization.openAuthorizationUrl(authorizationUrl).catch(() => {
      throw new ProductBoundaryError('unavailable', 'The sign-in page could not be opened.', true);
    });
  }

  #assertSameMember({ accountId: userId, organizationId }: LocalDataScope) {
    return this.#context.assertSameMember({ userId, organizationId });
  }

  #run<Value>(operation: (ports: IntegrationPorts, scope: LocalDataScope) => Promise<Value>) {
    return this.#context.run(async () => {
      const { scope } = await this.#context.active();
      return operation(await this.#integrations.load(), scope);
    });
  }
}

async function assertConnectable(
  ports: IntegrationPorts,
  scope: LocalDataScope,
  entry: Entry,
  { kind }: CloudCommand,
): Promise<void> {
  if (kind === OAUTH && canReconnectPersonalOAuth(entry)) return;
  if (entry.connection.status === 'connected') {
    throw new ProductBoundaryError('conflict', 'This connector is already connected.');
  }
  if ((await pendingRemovals(ports, scope, [entry])).size > 0) {
    throw new ProductBoundaryError('conflict', 'This connector has a pending removal.');
  }
  if (!entry.authenticationStrategies.includes(kind)) throw methodRefused();
}

function secretOf(command: Exclude<CloudCommand, { readonly kind: typeof OAUTH }>) {
  switch (command.kind) {
    case 'basic':
      return { kind: 'basic', username: command.username, password: command.password } as const;
    case 'static_api_key':
      return { kind: 'api_key', value: command.apiKey } as const;
    case 'static_bearer':
      return { kind: 'bearer', token: command.bearerToken } as const;
  }
}

async function viewOf(ports: IntegrationPorts, scope: LocalDataScope, entry: Entry, pending = false) {
  const allowedToolIds = await ports.catalog.loadAllowedMcpToolIds(scope);
  return mapIntegration(await withLocalLogin(ports, scope, entry), allowedToolIds, pending);
}

async function viewAfterChange(
  ports: IntegrationPorts,
  scope: LocalDataScope,
  { id }: Entry,
  pending = false,
) {
  const entry = await currentEntry(ports, scope, id);
  if (entry) return viewOf(ports, scope, entry, pending);
  throw new ProductBoundaryError('stale', STALE_AFTER_WRITE, true);
}

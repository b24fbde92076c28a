import type { SystemBrowserOAuthAuthorization } from '../../connectors/authorization-page.ts';
import type { localConnectorIntegration } from '../../connectors/calls.ts';
import type { ConnectorGateway } from '../../connectors/gateway.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { IntegrationCatalogEntry, ManagedDesktopHarnessCatalog } from '../../governance/catalogue.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import type { ConnectionsRepository } from '../../repositories/connections.ts';
import type { McpOAuthRepository } from '../../repositories/mcp-oauth.ts';
import type { ResourceControlRepository } from '../../repositories/resource-control.ts';
import type { CloudProductContext } from '../context/context.ts';
import { needsLocalCredentials } from './views.ts';

export interface IntegrationPorts {
  readonly catalog: Pick<ManagedDesktopHarnessCatalog, 'loadIntegrationCatalog' | 'loadAllowedMcpToolIds'>;
  readonly gateway: Pick<ConnectorGateway, 'call' | 'discover'>;
  readonly connections: Pick<ConnectionsRepository, 'getPendingDisconnects' | 'disconnect'>;
  readonly oauth: Pick<McpOAuthRepository, 'startAuthorization'>;
  readonly secrets: Pick<ResourceControlRepository, 'createIntegrationConnectionWithSecret'>;
  readonly authorization: SystemBrowserOAuthAuthorization;
  readonly localConnectors: ReturnType<typeof localConnectorIntegration>;
}

/** Connectors load with the agents, after the first screen. */
export interface LateIntegrations {
  load(): Promise<IntegrationPorts>;
  /** Waits for them without hurrying them. */
  loaded(signal?: AbortSignal): Promise<IntegrationPorts>;
}

export const notPermitted = () => new ProductBoundaryError('forbidden', 'This connector is not permitted.');
export const organizationChanged = () =>
  new ProductBoundaryError('forbidden', 'The active organization changed.');

/** The connector as the policy of this moment has it. */
export async function currentEntry({ catalog }: IntegrationPorts, scope: LocalDataScope, id: string) {
  return (await catalog.loadIntegrationCatalog(scope, undefined, 'refresh')).find((entry) => entry.id === id);
}

/** Only this computer knows whether a connector that runs on it has its login. */
export async function withLocalLogin(
  { localConnectors }: Pick<IntegrationPorts, 'localConnectors'>,
  scope: LocalDataScope,
  entry: IntegrationCatalogEntry,
): Promise<IntegrationCatalogEntry> {
  if (!needsLocalCredentials(entry)) return entry;
  const connected = await localConnectors.connected(scope, entry.id).catch(() => false);
  return { ...entry, connection: { ...entry.connection, status: connected ? 'connected' : 'available' } };
}

/** Those whose personal connection the organization has yet to remove. */
export async function pendingRemovals(
  { connections }: IntegrationPorts,
  { organizationId }: LocalDataScope,
  entries: readonly IntegrationCatalogEntry[],
): Promise<ReadonlySet<IntegrationCatalogEntry>> {
  const ids = entries.flatMap(({ connection }) => connection.personalConnectionId ?? []);
  const pending = await connections.getPendingDisconnects(organizationId, ids);
  return new Set(
    entries.filter(({ connection }) => pending.some(({ id }) => id === connection.personalConnectionId)),
  );
}

export function deviceAccess(context: CloudProductContext, scope: LocalDataScope): DeviceAccess {
  const access = context.readableLocalAccess();
  if (!scopesEqual(access.scope, scope)) throw organizationChanged();
  return access;
}

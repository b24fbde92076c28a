import * as connections from './connections/connections.ts';
import { operationsOver, type RepositoryTransport } from './shared/transport.ts';

export type * from './connections/connections.ts';

/** The accounts through which an organization and its members use connectors. */
export class ConnectionsRepository {
  readonly #transport: RepositoryTransport;
  readonly #on = operationsOver(() => this.#transport);

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  readonly getAdminConnection = this.#on(connections.getAdminConnection);
  readonly getPendingDisconnects = this.#on(connections.getPendingDisconnects);
  readonly listConnections = this.#on(connections.listConnections);
  readonly createConnection = this.#on(connections.createConnection);
  readonly disconnect = this.#on(connections.disconnect);
  readonly revoke = this.#on(connections.revoke);
  readonly getSetupDiscardState = this.#on(connections.getSetupDiscardState);
  readonly discardSetup = this.#on(connections.discardSetup);
}

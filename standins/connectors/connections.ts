/*
 * Tracks how members sign in to hosted connectors. The connection row holds the lasting status,
 * while an open authorization and the service's grant sit in tables of their own, each with an
 * expiry. A browser sign-in runs from beginAuthorization through authorization, which finds the
 * request by its secret, to connect or decline. Afterwards verify compares the status with the
 * grant and marks a connection whose grant is gone. Changes to the row pass through #change, which
 * also revokes the member's capabilities.
 */
import { randomUUID } from 'node:crypto';
import { createSecret } from '../../main/support/bearer.ts';
import { sha256 } from '../../main/support/digest.ts';
import { revokeCapabilities } from '../backend/policy/grants.ts';
import type { RowOf } from '../backend/store/collections.ts';
import type { RowStore } from '../backend/store/rows.ts';
import type { Member } from '../gateway/capabilities.ts';
import { connectorId, type HostedConnector } from './connector.ts';

/**
 * Ten minutes to answer the consent page.
 */
const AUTHORIZATION_LIFETIME_MS = 10 * 60_000;
/**
 * Thirty days, counted anew from each connect.
 */
const GRANT_LIFETIME_MS = 30 * 24 * 3_600_000;

/**
 * The keys are the values of a connector's signIn.
 */
export const STRATEGIES = { browser: 'oauth_authorization_code_pkce', key: 'static_api_key' } as const;

export type Connection = RowOf<'integration_connections'>;

/** The members' own connections to hosted connectors: at most one for each member and connector. */
export class Connections {
  readonly #store: RowStore;

  constructor(store: RowStore) {
    this.#store = store;
  }

  find({ organizationId, userId }: Member, connector: HostedConnector): Connection | undefined {
    // Taking the first row is enough because #findOrAdd adds one only when this finds none.
    return this.#store.list('integration_connections', {
      organization_id: organizationId,
      owner_user_id: userId,
      mcp_server_id: connectorId(connector),
    })[0];
  }

  /** As the runtime catalogue tells it. */
  state(member: Member, connector: HostedConnector) {
    const row = this.find(member, connector);
    // A disconnected row reads as "available", the same as no row.
    const settled = row?.status === 'ready' ? 'connected' : row?.status === 'error' ? 'error' : 'available';
    // An open authorization hides the settled status but not the problem: a broken connection
    // being renewed shows as "authorizing", still with "connection_error".
    return {
      serverId: connectorId(connector),
      status: row && this.#isUnexpired('connector_authorizations', row) ? 'authorizing' : settled,
      ownerMode: row ? 'user_connection' : null,
      authenticationStrategy: row?.authentication_strategy ?? null,
      accountLabel: row?.external_account_label ?? null,
      personalConnectionId: row?.id ?? null,
      personalConnectionRevision: row?.revision ?? null,
      problem: settled === 'error' ? 'connection_error' : null,
    };
  }

  /** Replaces an earlier authorization that is still open. The secret opens the consent page. */
  beginAuthorization(member: Member, connector: HostedConnector, account: string) {
    // The changes are empty, yet the call matters: it revokes the member's capabilities, since the
    // connection's state is about to differ.
    const connection = this.#change(this.#findOrAdd(member, connector), {});
    // Only the digest is stored, so the secret cannot be read back and exists just in this return
    // value.
    const request = createSecret();
    const expiresAt = this.#store.now + AUTHORIZATION_LIFETIME_MS;
    this.#store.database.run(
      'REPLACE INTO connector_authorizations VALUES (:id, :digest, :account, :expiresAt)',
      {
        id: connection.id,
        digest: sha256(request),
        account,
        expiresAt,
      },
    );
    return { connection, request, expiresAt };
  }

  /** None once it was answered or has expired. */
  authorization(request: string): { readonly connection: Connection; readonly account: string } | undefined {
    // Expired rows are not deleted here; the comparison with the current time keeps them from
    // matching.
    const open = this.#store.database.get<{ connection_id: string; account: string }>(
      'SELECT * FROM connector_authorizations WHERE request_digest = :digest AND expires_at > :now',
      { digest: sha256(request), now: this.#store.now },
    );
    const connection = open && this.#store.find('integration_connections', open.connection_id);
    return connection && { connection, account: open.account };
  }

  decline(connection: Connection): void {
    // The status and any grant stay as they were, so declining to renew leaves a working
    // connection working.
    this.#forget('connector_authorizations', connection);
    this.#change(connection, {});
  }

  /** As when the member has agreed on the consent page, or typed in a key. */
  connect(member: Member, connector: HostedConnector, account: string | null): Connection {
    const connection = this.#findOrAdd(member, connector);
    // Uses up the request, so the same secret finds nothing afterwards and the state no longer
    // shows "authorizing".
    this.#forget('connector_authorizations', connection);
    this.#store.database.run('REPLACE INTO connector_grants VALUES (:id, :expiresAt)', {
      id: connection.id,
      expiresAt: this.#store.now + GRANT_LIFETIME_MS,
    });
    // Also clears an earlier "error", as the new grant makes the connection valid again.
    return this.#change(connection, { status: 'ready', external_account_label: account });
  }

  disconnect(connection: Connection): Connection {
    // An open authorization goes too; otherwise the state would still show "authorizing". The row
    // remains, so connecting again keeps its id.
    this.#forget('connector_authorizations', connection);
    this.#forget('connector_grants', connection);
    return this.#change(connection, { status: 'disconnected', external_account_label: null });
  }

  /** The service ends the grant and tells nobody; the next call finds out. */
  expire(connection: Connection): void {
    // The status is left at "ready" on purpose of the simulation: the row changes only when verify
    // next looks.
    this.#forget('connector_grants', connection);
  }

  /** Whether the service still accepts the connection. One that it does not is marked. */
  verify(connection: Connection): boolean {
    if (this.#isUnexpired('connector_grants', connection)) return true;
    // Only a "ready" connection turns into an error. One that is disconnected stays so, and one
    // already marked is not saved again, which would revoke capabilities once more.
    if (connection.status === 'ready') this.#change(connection, { status: 'error' });
    return false;
  }

  /**
   * A new row starts as "disconnected", so opening the consent page and leaving it does not count
   * as a connection.
   */
  #findOrAdd(member: Member, connector: HostedConnector): Connection {
    return (
      this.find(member, connector) ??
      this.#store.save('integration_connections', {
        id: randomUUID(),
        organization_id: member.organizationId,
        owner_user_id: member.userId,
        mcp_server_id: connectorId(connector),
        authentication_strategy: STRATEGIES[connector.signIn],
        status: 'disconnected',
      })
    );
  }

  /** A capability vouches for the connections as they were when it was issued. */
  #change(connection: Connection, changes: Partial<Connection>): Connection {
    // The owner column can be null, while the parameter takes undefined, hence the conversion.
    revokeCapabilities(this.#store, connection.organization_id, connection.owner_user_id ?? undefined);
    return this.#store.save('integration_connections', { id: connection.id, ...changes });
  }

  #isUnexpired(table: 'connector_authorizations' | 'connector_grants', { id }: Connection): boolean {
    // A table name cannot be bound as a parameter; the type limits it to these two names. A grant
    // expiring at this very moment no longer counts.
    const sql = `SELECT 1 FROM ${table} WHERE connection_id = :id AND expires_at > :now`;
    return this.#store.database.get(sql, { id, now: this.#store.now }) !== undefined;
  }

  #forget(table: 'connector_authorizations' | 'connector_grants', { id }: Connection): void {
    this.#store.database.run(`DELETE FROM ${table} WHERE connection_id = :id`, { id });
  }
}

/*
 * Builds the connector list of a member's runtime catalogue: permittedServers decides which rows
 * the member gets, and each row is renamed to camelCase and joined with a summary of its shared
 * login.
 */
import type { RowStore } from '../store/rows.ts';
import { permittedServers } from './servers.ts';
import { sharedLoginOf } from './shared-logins.ts';

/** The `localMcpServers` of a member's runtime catalogue. */
export function localCatalogue(store: RowStore, organizationId: string, userId: string) {
  return permittedServers(store, organizationId, userId).map((server) => {
    // Null when no login is stored, and the && below passes that null on. Otherwise just the
    // version and strategy go out, not who set the login or when.
    const login = sharedLoginOf(store, server.id);
    return {
      id: server.id,
      organizationId,
      serverKey: server.server_key,
      displayName: server.display_name,
      description: server.risk_metadata['description'] ?? '',
      sourceKind: server.source_kind,
      authenticationStrategies: server.supported_authentication_strategies,
      activeRevision: server.active_revision,
      activeSourceDefinition: server.active_source_definition,
      activeToolManifest: server.active_tool_manifest,
      sharedLogin: login && { version: login.version, authenticationStrategy: login.authenticationStrategy },
    };
  });
}

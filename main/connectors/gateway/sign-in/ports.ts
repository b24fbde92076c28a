/*
 * Adapts the application's services to what a sign-in needs: a scope check, the catalogue entry,
 * an OAuth authorization and a live probe through the gateway. It keeps no state of its own
 * between calls; the scope and signal arrive with the call. Refusals are thrown, as a
 * CapabilityFailure where a code is known here.
 */
import { randomUUID } from 'node:crypto';
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import { scopesEqual } from '../../../contracts/cloud/local-data.ts';
import type { ManagedDesktopHarnessCatalog } from '../../../governance/catalogue.ts';
import { assertConnectorAccess } from '../../../governance/connector-access.ts';
import type { DeviceData } from '../../../local-data/device-records.ts';
import type { McpOAuthRepository } from '../../../repositories/mcp-oauth.ts';
import type { SystemBrowserOAuthAuthorization } from '../../authorization-page.ts';
import { authorizationTarget } from '../../personal-connection.ts';
import type { ConnectorGateway } from '../client.ts';
import type { ConnectorAuthenticationOptions } from './authentication.ts';

interface SignInServices {
  readonly localData: DeviceData;
  readonly catalog: ManagedDesktopHarnessCatalog;
  readonly oauth: Pick<McpOAuthRepository, 'startAuthorization'>;
  readonly authorization: SystemBrowserOAuthAuthorization;
  readonly gateway: ConnectorGateway;
}

/** The sign-in's view of the catalogue, the backend and the gateway. */
export function signInPorts(services: SignInServices): ConnectorAuthenticationOptions {
  const { localData, catalog, oauth, authorization, gateway } = services;
  return {
    assertScope(scope) {
      // Compares with the scope that is active at this moment, so a later check can fail where an
      // earlier one passed.
      if (scopesEqual(scope, localData.access?.scope ?? null)) return;
      throw new Error('Connector authentication scope changed.');
    },

    async authority(scope, signal) {
      const current = await catalog.checkEffectiveConfigurationRevision(scope, signal);
      // A change in any of the four gives a different text, and a remembered entry is then read
      // again.
      return JSON.stringify([
        current.revision,
        current.sourcePolicyEpoch,
        current.organizationCapabilityRevocationEpoch,
        current.userCapabilityRevocationEpoch,
      ]);
    },

    async read(scope, connectorId, signal) {
      const entry = (await catalog.loadIntegrationCatalog(scope, signal)).find(
        ({ id }) => id === connectorId,
      );
      if (entry) return entry;
      // The current policy may know a more exact reason.
      catalog.invalidate(scope);
      assertConnectorAccess(await catalog.loadResolvedCatalog(scope, signal), connectorId);
      // Reached when the access check raised no objection although the connector is not listed.
      throw new CapabilityFailure('connector_not_configured');
    },

    async start(scope, entry, signal) {
      const [client] = entry.oauthClients;
      if (!client) throw new CapabilityFailure('credential_configuration_failed');
      // The first client is used. Each call has a fresh idempotency key, so a new start counts as
      // a request of its own.
      const { authorizationUrl, expiresAt } = await oauth.startAuthorization({
        ...authorizationTarget(scope, entry),
        idempotencyKey: randomUUID(),
        oauthClientId: client.id,
        desktopTarget: authorization.desktopTarget,
        externalAccountLabel: null,
        requestedScopes: [],
      });
      signal.throwIfAborted();
      // Opening is left to the caller, who can open the same page again until it expires.
      return { expiresAt, openBrowser: () => authorization.openAuthorizationUrl(authorizationUrl) };
    },

    async probe(scope, { gatewayRouteId: route }, signal) {
      // Without a route nothing can be verified, so this throws rather than let the connection
      // pass as working.
      if (route === null) throw new Error('Connector authentication verification is unavailable.');
      await gateway.probe(scope, { route, signal });
    },
  };
}

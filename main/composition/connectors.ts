/*
 * Wires up connectors for the signed-in member. One bundle of shared services feeds sign-in,
 * calls, member access and the settings integrations, so they work on the same gateway and local
 * data. `ConnectorCalls` gets that bundle together with both kinds of sign-in and the local
 * engine, and most chat ports are thin arrows in front of it. Signing out cancels the account's
 * local sign-ins, and `stop` closes the connector authentication.
 */
import type { DesktopChatCapabilities, ChatCapabilityPorts } from '../chat/capabilities.ts';
import { signedInScope } from '../cloud/session.ts';
import { SupabaseConnectorOutgoingFileTransfer } from '../cloud-client/transfers.ts';
import { SystemBrowserOAuthAuthorization } from '../connectors/authorization-page.ts';
import {
  ConnectorCalls,
  LocalConnectorAuthentication,
  localConnectorIntegration,
} from '../connectors/calls.ts';
import { ConnectorAuthentication, ConnectorGateway, signInPorts } from '../connectors/gateway.ts';
import type { LocalConnectorEngine } from '../connectors/local.ts';
import { memberConnectorAccess } from '../connectors/member-access.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import type { ChatTemporaryFiles } from '../harness-state/temporary-files.ts';
import type { IntegrationPorts } from '../product/integrations.ts';
import type { ApplicationContext } from './context.ts';
import type { GatewayAccess } from './generations.ts';
import type { ProjectServices } from './projects.ts';

interface ConnectorNeeds {
  readonly gateway: GatewayAccess;
  readonly catalog: ManagedDesktopHarnessCatalog;
  readonly capabilities: DesktopChatCapabilities;
  readonly projects: ProjectServices;
  readonly localEngine: LocalConnectorEngine;
  /** The harness is built later, on these services. */
  readonly temporaryFiles: () => ChatTemporaryFiles;
}

/** How chats, checks, the settings and the member's own features reach connectors. */
export function createConnectors(context: ApplicationContext, needs: ConnectorNeeds) {
  const { options, record } = context;
  const { cloud, configuration, localData, session } = context.cloud;
  const { catalog, capabilities, localEngine } = needs;
  // Reads the snapshot at each call, so the answer follows the session; with nobody signed in, the
  // comparison is with undefined and gives false.
  const isSignedIn = (accountId: string) => signedInScope(session.snapshot)?.accountId === accountId;
  const gateway = new ConnectorGateway({
    baseUrl: needs.gateway.configuration.mcpBaseUrl,
    issue: (organizationId, signal) => needs.gateway.client.issueMcp(organizationId, signal),
    localData,
    isSignedIn,
    record,
  });
  const outgoingFiles = new SupabaseConnectorOutgoingFileTransfer({
    ...configuration,
    getAccessToken: (signal) => session.waitForAccessToken(signal),
    connectorOutgoingFiles: cloud.connectorOutgoingFiles,
  });
  const authorization = new SystemBrowserOAuthAuthorization({
    ...options,
    openExternal: options.openExternalUrl,
  });
  const services = { localData, catalog, gateway, outgoingFiles, authorization, oauth: cloud.mcpOAuth };
  const authentication = new ConnectorAuthentication({ ...signInPorts(services), onDiagnostic: record });
  const localAuthentication = new LocalConnectorAuthentication(localEngine, isSignedIn);
  // The sign-out listeners run ahead of the credential purge, so a pending local sign-in of that
  // account is called off first.
  context.cloud.onSignOut((accountId) => localAuthentication.cancelAccount(accountId));

  const calls = new ConnectorCalls({
    ...services,
    authentication,
    localEngine,
    localAuthentication,
    platform: options.nativePlatform,
    boundChat: (scope, sessionId) => capabilities.boundChat(scope, sessionId),
    // `temporaryFiles()` has to be resolved inside the arrow: calling it during construction would
    // ask for the harness before it is built.
    chatFolders: (...chat) => needs.temporaryFiles().directory(...chat),
    usageProject: needs.projects.chats.chatUsageProject,
    record,
  });
  const localConnectors = localConnectorIntegration(localEngine, localAuthentication, catalog);
  // The arrows keep each method bound to its object. `satisfies` checks the ports while leaving
  // the exact type, so a caller can tell which ports are present.
  const chatPorts = {
    localLogins: (...input) => localConnectors.ready(...input),
    authentication: (...input) => calls.authenticate(...input),
    askSignInAgain: (...input) => authentication.askAgain(...input),
    // The connector moves to the front and the rest travels as one object; `authorize` is handed
    // on rather than run here.
    execution: (scope, connector, request, signal, authorize) =>
      calls.execute(connector, { scope, request, signal, authorize }),
    materialization: (...input) => calls.materialize(...input),
  } satisfies Partial<ChatCapabilityPorts>;

  return {
    chatPorts,
    authentication,
    localAuthentication,
    /** For checks and scripts. */
    calls,
    gateway,
    memberAccess: memberConnectorAccess(services),
    integrations: {
      ...services,
      connections: cloud.connections,
      secrets: cloud.resourceControl,
      localConnectors,
    } satisfies IntegrationPorts,
    stop: () => authentication.close(),
  };
}

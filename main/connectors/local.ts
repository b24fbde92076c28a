// Connectors that run on this computer: API connectors, and MCP servers on the member's network.
export { credentialKind, type LocalConnectorCredential } from './local/credentials/credential.ts';
export type { LocalConnectorCall, LocalConnectorServer } from './local/engine/call.ts';
export { LocalConnectorEngine } from './local/engine/engine.ts';
export { practiceRoutes, systemRoutes } from './local/network/routes.ts';
export { LocalConnectorSessions } from './local/network/sessions.ts';
export { LocalConnectorReporter } from './local/reporter.ts';
export { credentialScope, type CredentialScope } from './local/scope.ts';
export { LocalConnectorSetup } from './local/setup/setup.ts';
export {
  localConnectorBinding,
  localConnectorToolset,
  needsChat,
  type LocalConnectorBinding,
  type LocalConnectorToolset,
} from './local/toolset.ts';

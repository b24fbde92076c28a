export { ConnectorCalls } from './calls/calls.ts';
export { localConnectorIntegration } from './local/credentials/integration.ts';
export { LocalConnectorAuthentication } from './local/credentials/prompts.ts';

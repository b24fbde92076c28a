/** Connectors that run in the cloud, behind the connector gateway. */
export { ConnectorGateway } from './gateway/client.ts';
export { ConnectorAuthentication } from './gateway/sign-in/authentication.ts';
export { signInPorts } from './gateway/sign-in/ports.ts';

/** Where the gateways are, and the short-lived capabilities that open them. */
export { DesktopGatewayCapabilityClient } from './gateway/capability-client.ts';
export { readDesktopGatewayConfiguration } from './gateway/configuration.ts';

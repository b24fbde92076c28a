/** Where the gateways are, and the short-lived capabilities that open them. */
export { DesktopGatewayCapabilityClient } from './gateway/capability-client.ts';
export type { GatewayCapability, GatewayCapabilityPair } from './gateway/capability-client.ts';
export { readDesktopGatewayConfiguration } from './gateway/configuration.ts';
export type { DesktopGatewayConfiguration } from './gateway/configuration.ts';

/*
 * Builds the gateway addresses from the environment and the backend URL, and throws a single error
 * code for any address that breaks the rules. Each input passes the same URL check; the backend
 * and the model gateway must also be bare origins, while the development override must have a
 * path.
 */
import type { DesktopEnvironment, DesktopMode } from '../../cloud/configuration.ts';
import { isLoopbackHost } from '../../contracts/values/loopback-url.ts';
import { DesktopGatewayCapabilityError } from './errors.ts';

const INFERENCE_GATEWAY_URL_KEY = 'OSTREL_INFERENCE_GATEWAY_URL';
const DEVELOPMENT_CAPABILITY_URL_KEY = 'OSTREL_DEV_GATEWAY_CAPABILITY_URL';
const MAX_GATEWAY_URL_CHARACTERS = 2048;

export interface DesktopGatewayConfiguration {
  readonly capabilityEndpoint: string;
  /** An origin: callers add the model routes themselves. */
  readonly llmBaseUrl: string;
  readonly mcpBaseUrl: string;
}

interface GatewaySource {
  readonly environment: DesktopEnvironment;
  readonly mode: DesktopMode;
  readonly supabaseUrl: string;
}

export function readDesktopGatewayConfiguration({
  environment,
  mode,
  supabaseUrl,
}: GatewaySource): DesktopGatewayConfiguration {
  const backend = gatewayOrigin(supabaseUrl, mode);
  // Outside development the override is not even read. An empty one counts as unset, and the
  // backend's own endpoint is used.
  const override = mode === 'development' ? environment[DEVELOPMENT_CAPABILITY_URL_KEY] : undefined;
  return {
    capabilityEndpoint: override
      ? developmentEndpoint(override)
      : `${backend}/functions/v1/gateway-capability`,
    llmBaseUrl: gatewayOrigin(environment[INFERENCE_GATEWAY_URL_KEY] ?? '', mode),
    mcpBaseUrl: `${backend}/functions/v1/mcp-gateway`,
  };
}

/** Bearers travel to these addresses, so plain HTTP is only for a developer's own computer. */
function gatewayUrl(value: string, mode: DesktopMode): URL {
  const url = value.length <= MAX_GATEWAY_URL_CHARACTERS && value === value.trim() ? URL.parse(value) : null;
  if (!url || url.username || url.password || url.search || url.hash) throw invalid();
  const local = mode === 'development' && url.protocol === 'http:' && isLoopbackHost(url);
  if (url.protocol !== 'https:' && !local) throw invalid();
  return url;
}

function gatewayOrigin(value: string, mode: DesktopMode): string {
  const url = gatewayUrl(value, mode);
  if (url.pathname !== '/') throw invalid();
  return url.origin;
}

function developmentEndpoint(value: string): string {
  const url = gatewayUrl(value, 'development');
  if (url.protocol !== 'http:' || url.pathname === '/') throw invalid();
  return url.href.replace(/\/$/, '');
}

function invalid(): DesktopGatewayCapabilityError {
  return new DesktopGatewayCapabilityError('gateway_configuration_invalid');
}

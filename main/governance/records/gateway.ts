/*
 * Checks where one engine generation sends its requests and which capability strings go with them.
 * A URL stays a string: it is tested in turn for length, for being parseable, for its protocol and
 * for extra parts, and the LLM root must also be a bare origin. `llmGatewayBaseUrl` then builds
 * the model base URL from that root.
 */
import { z } from 'zod';
import { MediaBridgeSchema } from '../../contracts/media/requests.ts';
import { hasOnlyOriginAndPath, isLoopbackHost } from '../../contracts/values/loopback-url.ts';
import { CapabilityBridgeSchema, SearchBridgeSchema, TemplateBridgeSchema } from '../bridge/endpoints.ts';

export const GatewayCapabilitySchema = z.string().regex(/^[\w.~-]{32,4096}$/);

const HttpsGatewayUrlSchema = z
  .string()
  .max(2048, { abort: true })
  .refine((text) => URL.canParse(text), { message: 'Expected an absolute URL.', abort: true })
  .refine((text) => {
    // `new URL` cannot throw here, since the check before it aborts on text that does not parse.
    const url = new URL(text);
    return url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackHost(url));
  }, 'A gateway URL must use HTTPS, except for an exact loopback development URL.')
  .refine(
    (text) => hasOnlyOriginAndPath(new URL(text)),
    'A gateway URL cannot contain credentials, query, or fragment.',
  );

/**
 * A bare origin has the pathname `/`, so it passes with or without the trailing slash.
 */
export const LlmGatewayRootUrlSchema = HttpsGatewayUrlSchema.refine(
  (text) => new URL(text).pathname === '/',
  'The LLM gateway URL must be an origin without a mounted path.',
);

/**
 * Spread into both the gateway configuration and the plugin options, so a bridge added here is
 * accepted by both.
 */
export const toolBridges = {
  media: MediaBridgeSchema.exactOptional(),
  templateCommands: TemplateBridgeSchema.exactOptional(),
  websearch: SearchBridgeSchema.exactOptional(),
};

/** Where one engine generation reaches models, connectors and the main process. */
export const GatewayConfigurationSchema = z.strictObject({
  ...toolBridges,
  capabilityManagement: CapabilityBridgeSchema.exactOptional(),
  llmBaseUrl: LlmGatewayRootUrlSchema,
  mcpBaseUrl: HttpsGatewayUrlSchema,
  llmCapability: GatewayCapabilitySchema,
  /** Without one, no remote server can be compiled. */
  mcpCapability: GatewayCapabilitySchema.nullable(),
});
export type GatewayConfiguration = z.infer<typeof GatewayConfigurationSchema>;

/** What the four model routes begin with. */
export function llmGatewayBaseUrl(gatewayRoot: string): string {
  // The path begins with a slash and so replaces whatever path the root has, which is why the root
  // must not have one.
  return new URL('/llm/v1', gatewayRoot).href;
}

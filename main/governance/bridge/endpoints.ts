/*
 * Describes the loopback endpoints for capabilities, template commands and searches, each with its
 * own path; only the first may carry a failure contract version.
 */
import { z } from 'zod';
import { loopbackEndpoint } from '../../contracts/values/loopback-url.ts';

export const CapabilityBridgeSchema = loopbackEndpoint('/capabilities').extend({
  failureContractVersion: z.literal(2).exactOptional(),
});
export type CapabilityBridge = z.infer<typeof CapabilityBridgeSchema>;

export const TemplateBridgeSchema = loopbackEndpoint('/template-commands');

export const SearchBridgeSchema = loopbackEndpoint('/websearch');

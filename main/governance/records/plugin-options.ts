import { z } from 'zod';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { CapabilityBridgeSchema } from '../bridge/endpoints.ts';
import { ToolPolicySchema } from '../policy/schema.ts';
import { onOrAbsent, OpenCodeIdentifierSchema, text, uniqueArrayBy } from './fields.ts';
import { GatewayCapabilitySchema, LlmGatewayRootUrlSchema, toolBridges } from './gateway.ts';
import { PluginRouteSchema } from './models.ts';
import { GovernedMcpToolSchema, MAX_MCP_TOOLS } from './servers.ts';
import { BuiltinSkillDirectoriesSchema } from './skills.ts';

const PluginConnectorSchema = z.strictObject({
  id: UuidSchema,
  hosted: onOrAbsent,
  /** Present where the tools come from stored definitions, and the engine does not connect itself. */
  tools: z.array(GovernedMcpToolSchema).max(MAX_MCP_TOOLS).exactOptional(),
  serverName: z.string().regex(/^[\w-]{1,100}$/),
});
export type PluginConnector = z.infer<typeof PluginConnectorSchema>;

const CapabilityManagementSchema = CapabilityBridgeSchema.extend({
  /** How the engine's names of all connector tools begin. */
  externalPrefixes: z.array(z.string().regex(/^[\w-]+_$/)).max(1000),
  connectors: z.array(PluginConnectorSchema).max(1000).exactOptional(),
});
export type CapabilityManagement = z.infer<typeof CapabilityManagementSchema>;

/** What the engine hands the trusted plugin. */
export const GatewayPluginOptionsSchema = z.strictObject({
  builtinSkillDirectories: BuiltinSkillDirectoriesSchema.exactOptional(),
  computerUse: onOrAbsent,
  /** Makes this instance serve the model metadata of one provider, and nothing else. */
  metadataProviderId: OpenCodeIdentifierSchema.exactOptional(),
  toolPolicy: ToolPolicySchema.exactOptional(),
  subagentScope: text(100).exactOptional(),
  ...toolBridges,
  capabilityManagement: CapabilityManagementSchema.exactOptional(),
  gatewayBaseUrl: LlmGatewayRootUrlSchema,
  capability: GatewayCapabilitySchema,
  routes: uniqueArrayBy(PluginRouteSchema, (route) => `${route.providerId}/${route.modelId}`).max(10_000),
});
export type GatewayPluginOptions = z.infer<typeof GatewayPluginOptionsSchema>;

/*
 * Defines what a compilation of the governed engine configuration takes in: one member's effective
 * configuration, the gateway, version and isolation facts, and the lists of models, servers and
 * skills. The pieces come from the neighbouring schemas and are joined in one strict object, so an
 * unknown key at this level is refused. The types are inferred from the schemas, so a field
 * changes in one place.
 */
import { z } from 'zod';
import { ToolPolicySchema } from '../policy/schema.ts';
import { EffectiveUserConfigurationSchema } from './effective-configuration.ts';
import { absolutePath, byId, onOrAbsent, text, uniqueArrayBy } from './fields.ts';
import { GatewayConfigurationSchema } from './gateway.ts';
import { GovernedModelRouteSchema } from './models.ts';
import { GovernedMcpSchema } from './servers.ts';
import { BuiltinSkillDirectoriesSchema, GovernedSkillSchema } from './skills.ts';

const TrustedPluginPathSchema = absolutePath('The trusted plugin path must be absolute.');

/**
 * A flag that is false still parses. The schema only demands that each fact is stated.
 */
const RuntimeIsolationProofSchema = z.strictObject({
  hostSecurityModel: z.enum(['macos-sandbox', 'macos-user-mode', 'windows-user-mode']),
  privateConfigDirectory: z.boolean(),
  privateHomeDirectory: z.boolean(),
  privateXdgDirectories: z.boolean(),
  projectConfigDisabled: z.boolean(),
  pureMode: z.boolean(),
  workspaceConfigReadsBlocked: z.boolean(),
});

const OpenCodeCompatibilityInputSchema = z.strictObject({
  cliVersion: text(64),
  sdkVersion: text(64),
  pluginVersion: text(64),
  isolation: RuntimeIsolationProofSchema,
  externalPluginRequested: z.boolean(),
});
export type OpenCodeCompatibilityInput = z.infer<typeof OpenCodeCompatibilityInputSchema>;

/**
 * Ids are unique within each list, but not across the three lists. Fields marked `exactOptional`
 * may be left out, while an explicit `undefined` is refused; `userName` may also be null or empty.
 */
export const CompileGovernedOpenCodeConfigurationRequestSchema = z.strictObject({
  builtinSkillDirectories: BuiltinSkillDirectoriesSchema.exactOptional(),
  /** The computer-use driver is installed with this runtime. */
  computerUse: onOrAbsent,
  effectiveConfiguration: EffectiveUserConfigurationSchema,
  userName: z.string().max(256).nullable().exactOptional(),
  gateway: GatewayConfigurationSchema,
  compatibility: OpenCodeCompatibilityInputSchema,
  models: uniqueArrayBy(GovernedModelRouteSchema, byId).max(10_000).readonly(),
  mcpServers: uniqueArrayBy(GovernedMcpSchema, byId).max(1000).readonly(),
  skills: uniqueArrayBy(GovernedSkillSchema, byId).max(100_000).readonly(),
  toolPolicy: ToolPolicySchema.exactOptional(),
  trustedPluginPath: TrustedPluginPathSchema,
  /** The small plugin that only serves model metadata; without it the full one is loaded for each provider. */
  trustedMetadataPluginPath: TrustedPluginPathSchema.exactOptional(),
});
export type CompileGovernedOpenCodeConfigurationRequest = z.infer<
  typeof CompileGovernedOpenCodeConfigurationRequestSchema
>;

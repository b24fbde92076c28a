/*
 * Reads the engine's configuration file from a folder and checks it against one schema, which also
 * brings it into the form that the rest of the engine uses. Short forms are widened, records
 * become maps or rule lists, and absent sections receive defaults, so readers of the result need
 * few checks of their own. An empty JSON object is a valid configuration.
 */
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { OPENCODE_CONFIG_FILE_NAME, TOOL_OUTPUT_LIMITS } from '../main/contracts/agents/engine-names.ts';
import {
  McpServerConfigSchema,
  PermissionActionSchema,
  type ModelReference,
  type PermissionRule,
} from '../main/contracts/engine/parts.ts';

const text = z.string();

/** Read by names from outside, where "constructor" must find nothing. */
const named = <Value extends z.ZodType>(value: Value) =>
  z
    .record(text, value)
    .transform((record) => new Map(Object.entries(record)))
    .prefault({});

/**
 * Flattens the nested form into a list in the order of the keys. The single word 'deny' becomes
 * one rule with '*' for both permission and pattern, while { edit: 'deny', bash: { 'git *':
 * 'allow' } } gives two rules, the second with pattern 'git *'. An absent value gives an empty
 * list.
 */
const rules = z
  .union([
    PermissionActionSchema.transform((action) => ({ '*': action })),
    z.record(text, z.union([PermissionActionSchema, z.record(text, PermissionActionSchema)])),
  ])
  .transform((map): PermissionRule[] =>
    Object.entries(map).flatMap(([permission, value]) =>
      typeof value === 'string'
        ? [{ permission, pattern: '*', action: value }]
        : Object.entries(value).map(([pattern, action]) => ({ permission, pattern, action })),
    ),
  )
  .prefault({});

/**
 * Splits at the first slash only, because a model id may contain more of them: 'a/b/c' gives
 * provider 'a' and model 'b/c'. The pattern makes sure that neither side is empty.
 */
const modelReference = text.regex(/^[^/]+\/.+$/).transform((name): ModelReference => {
  const slash = name.indexOf('/');
  return { providerID: name.slice(0, slash), modelID: name.slice(slash + 1) };
});

/**
 * Every setting may be absent, but a limit that is given needs both context and output, and
 * modalities need both directions.
 */
const ModelSettingsSchema = z.object({
  id: text.optional(),
  name: text.optional(),
  provider: z.object({ npm: text.optional(), api: text.optional() }).optional(),
  tool_call: z.boolean().optional(),
  modalities: z.object({ input: z.array(text), output: z.array(text) }).optional(),
  limit: z.object({ context: z.number(), input: z.number().optional(), output: z.number() }).optional(),
  status: text.optional(),
});
export type ModelSettings = z.infer<typeof ModelSettingsSchema>;

const ProviderSettingsSchema = z.object({
  id: text.optional(),
  name: text.optional(),
  npm: text.optional(),
  api: text.optional(),
  options: z
    .object({ apiKey: text.optional(), baseURL: text.optional(), headers: z.record(text, text).optional() })
    .prefault({}),
  models: named(ModelSettingsSchema),
});
export type ProviderSettings = z.infer<typeof ProviderSettingsSchema>;

/**
 * The sections use prefault, which sends the empty object through the schema, so the defaults
 * inside apply too. An absent tool_output therefore still yields both limits, and an absent image
 * limit is Infinity, which no size exceeds. A plugin given as plain text becomes a pair with empty
 * options.
 */
const ConfigurationSchema = z.object({
  model: modelReference.optional(),
  agent: named(
    z.object({
      description: text.optional(),
      mode: z.enum(['primary', 'subagent']).optional(),
      hidden: z.boolean().optional(),
      model: modelReference.optional(),
      prompt: text.optional(),
      permission: rules,
    }),
  ),
  provider: named(ProviderSettingsSchema),
  enabled_providers: z.array(text).optional(),
  mcp: named(McpServerConfigSchema),
  permission: rules,
  plugin: z
    .array(z.union([text.transform((entry) => [entry, {}] as const), z.tuple([text, z.unknown()])]))
    .default([]),
  tool_output: z
    .object({
      max_bytes: z.int().positive().default(TOOL_OUTPUT_LIMITS.maxBytes),
      max_lines: z.int().positive().default(TOOL_OUTPUT_LIMITS.maxLines),
    })
    .prefault({}),
  attachment: z
    .object({ image: z.object({ max_base64_bytes: z.number().default(Infinity) }).prefault({}) })
    .prefault({}),
  experimental: z
    .object({
      policies: z
        .array(z.object({ action: text, resource: text, effect: z.enum(['allow', 'deny']) }))
        .default([]),
    })
    .prefault({}),
});
export type Configuration = z.infer<typeof ConfigurationSchema>;

/**
 * Rejects if the file cannot be read, is not JSON or breaks the schema. There is no fallback to
 * defaults for a missing file.
 */
export async function readConfiguration(folder: string): Promise<Configuration> {
  const json = await readFile(path.join(folder, OPENCODE_CONFIG_FILE_NAME), 'utf8');
  return ConfigurationSchema.parse(JSON.parse(json));
}

/*
 * Turns the "key=value" overrides of the command line into the settings of a server. The texts are
 * split into a record, checked against a strict schema that decodes each value, and then reduced
 * to a few answers: whether the agent is read-only, how to reach the product's tools, which
 * environment its commands get, and which access a path has.
 */
import { readFileSync } from 'node:fs';
import process from 'node:process';
import { z } from 'zod';
import { isWithin } from '../../../main/support/contained-path.ts';

/**
 * Matches a whole JSON string with its escapes, so an "=" or a comma inside a quoted path does not
 * split an entry.
 */
const QUOTED = String.raw`"(?:[^"\\]|\\.)*"`;
/**
 * Values arrive as JSON text: "file" with its quotes is decoded to file, while the bare word makes
 * JSON.parse throw.
 */
const json = <Schema extends z.ZodType>(schema: Schema) =>
  z.preprocess((text) => (typeof text === 'string' ? JSON.parse(text) : text), schema);

/** An inline table from paths to their access. */
const accessTable = z
  .string()
  .regex(new RegExp(String.raw`^\{${QUOTED}=${QUOTED}(?:,${QUOTED}=${QUOTED})*\}$`))
  .transform((table) =>
    [...table.matchAll(new RegExp(`(${QUOTED})=(${QUOTED})`, 'g'))].map((entry) =>
      entry.slice(1).map((quoted) => JSON.parse(quoted) as unknown),
    ),
  )
  .pipe(z.array(z.tuple([z.string(), z.enum(['none', 'read', 'write'])])));

const OverridesSchema = z.strictObject({
  cli_auth_credentials_store: json(z.literal('file')),
  model_catalog_json: json(z.string()).optional(),
  default_permissions: json(z.literal('ostrel')),
  'permissions.ostrel.extends': json(z.enum([':workspace', ':read-only'])),
  'permissions.ostrel.network.enabled': json(z.boolean()).optional(),
  'permissions.ostrel.filesystem': accessTable.default([]),
  'mcp_servers.ostrel.url': json(z.url()).optional(),
  'mcp_servers.ostrel.bearer_token_env_var': json(z.string()).optional(),
  'mcp_servers.ostrel.default_tools_approval_mode': json(z.literal('approve')).optional(),
  'mcp_servers.ostrel.omit_tools_from': json(z.tuple([z.literal('deferred')])).optional(),
  web_search: json(z.literal('disabled')).optional(),
});

/**
 * Holds for every model in the catalogue. The list as PRINTED_MODELS gives it would fail, since
 * its mode is "code_mode".
 */
const CatalogueSchema = z.object({ models: z.array(z.object({ tool_mode: z.literal('direct') })).min(1) });

export interface Settings {
  readonly isReadOnly: boolean;
  readonly tools: { readonly url: string; readonly token: string } | undefined;
  /** For the agent's commands, which must not learn the token. */
  readonly commandEnvironment: NodeJS.ProcessEnv;
  /** By the rule of the nearest folder that has one. */
  accessTo(file: string): 'none' | 'read' | 'write' | undefined;
}

/** Throws for a configuration that the agent does not know. */
export function readSettings(overrides: readonly string[]): Settings {
  // Splits at the first "=" only, so the "=" signs within an access table stay in the value. When
  // a key is repeated, the last value wins.
  const given = OverridesSchema.parse(Object.fromEntries(overrides.map((text) => text.split(/=(.*)/s, 2))));
  if (given.model_catalog_json)
    CatalogueSchema.parse(JSON.parse(readFileSync(given.model_catalog_json, 'utf8')));
  const url = given['mcp_servers.ostrel.url'];
  // Takes the named variable out of the environment: its value becomes the token, and the rest,
  // without it, goes to the commands.
  const { [given['mcp_servers.ostrel.bearer_token_env_var'] ?? '']: token = '', ...commandEnvironment } =
    process.env;
  // Longest path first, so that the first match is the nearest folder. With "/w" as write and
  // "/w/keys" as none, "/w/keys/a" gets none in whichever order the rules came.
  const rules = given['permissions.ostrel.filesystem'].toSorted(
    ([left], [right]) => right.length - left.length,
  );
  return {
    isReadOnly: given['permissions.ostrel.extends'] === ':read-only',
    tools: url === undefined ? undefined : { url, token },
    commandEnvironment,
    accessTo: (file) => rules.find(([root]) => isWithin(root, file))?.[1],
  };
}

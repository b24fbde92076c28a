/*
 * Turns tool definitions into input schemas that validate calls and describe them to agents, and
 * into a manifest that lists the tools with their ids. Ids can be read back out of a manifest as a
 * map from name to id, the same form in which building a manifest takes the known ones.
 */
import { z } from 'zod';
import type { ApiParameter, ApiToolDefinition } from '../../contracts/connectors/definition-shape.ts';
import { JsonValueSchema } from '../../contracts/values/json.ts';
import { fieldsOf, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';

const DEFAULT_STRING_LENGTH = 4096;

export interface CompiledApiTool extends ApiToolDefinition {
  readonly input: z.ZodType<PlainRecord>;
  /** What agents are shown of `input`. */
  readonly inputSchema: Record<string, unknown>;
}

function valueSchema(parameter: ApiParameter): z.ZodType {
  switch (parameter.type) {
    case 'string':
      // A list of allowed values takes precedence over a maximum length; without either, the
      // default length applies.
      return parameter.enum
        ? z.enum(parameter.enum)
        : z.string().max(parameter.maxLength ?? DEFAULT_STRING_LENGTH);
    case 'boolean':
      return z.boolean();
    case 'json':
      return JsonValueSchema;
    default: {
      const { minimum, maximum, type } = parameter;
      const number = type === 'integer' ? z.int() : z.number();
      // Compared with undefined, so that a bound of zero still counts. Both bounds are inclusive.
      const above = minimum === undefined ? number : number.min(minimum);
      return maximum === undefined ? above : above.max(maximum);
    }
  }
}

function parameterSchema(parameter: ApiParameter): z.ZodType {
  const value = valueSchema(parameter);
  const described = parameter.description ? value.describe(parameter.description) : value;
  // Any parameter not marked as required may be left out.
  return parameter.required ? described : described.optional();
}

export function compileApiTool(tool: ApiToolDefinition): CompiledApiTool {
  const members = Object.entries(tool.parameters).map(
    ([name, value]) => [name, parameterSchema(value)] as const,
  );
  // Strict, so an argument that the tool does not declare is rejected instead of dropped.
  const input = z.strictObject(Object.fromEntries(members));
  return { ...tool, input, inputSchema: { ...z.toJSONSchema(input, { target: 'draft-7' }) } };
}

/** A tool keeps its id, and with it the members' permissions, for as long as it keeps its name. */
export function apiConnectorManifest(
  tools: readonly ApiToolDefinition[],
  knownIds: ReadonlyMap<string, string>,
  newId: () => string,
) {
  return {
    tools: tools.map((tool) => ({
      id: knownIds.get(tool.name) ?? newId(),
      name: tool.name,
      description: tool.description,
      risk: tool.readOnly ? ('read' as const) : ('write' as const),
      inputSchema: compileApiTool(tool).inputSchema,
    })),
  };
}

export function apiConnectorToolIds(manifest: unknown): Map<string, string> {
  const ids = new Map<string, string>();
  // Accepts a manifest of any form: entries without a text id and name are skipped, and the last
  // of two equal names wins.
  for (const { id, name } of itemsOf(fieldsOf(manifest)['tools']).map(fieldsOf)) {
    if (typeof id === 'string' && typeof name === 'string') ids.set(name, id);
  }
  return ids;
}

/** The catalogue's name for each kind of login. */
export const API_CONNECTOR_STRATEGIES = {
  none: 'none',
  oauth: 'none',
  bearer: 'static_bearer',
  api_key: 'static_api_key',
  basic: 'basic',
  windows: 'windows',
} as const;

export function apiConnectorServerKey(displayName: string, idempotencyKey: string): string {
  // Decomposing splits accents from their letters, and each run of other characters becomes one
  // hyphen: "Müller & Co." gives "mu-ller-co".
  const slug = displayName
    .normalize('NFKD')
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replaceAll(/^-|-$/g, '')
    .slice(0, 56);
  // A name without a single Latin letter or digit falls back to the fixed word. With up to 56
  // characters of slug, a hyphen and up to 12 of the idempotency key, the result has at most 69.
  // The same two inputs give the same key again.
  return `${slug || 'api-connector'}-${idempotencyKey.replaceAll('-', '').slice(0, 12)}`;
}

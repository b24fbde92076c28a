import { z } from 'zod';
import { UUID_PATTERN } from '../values/identifiers.ts';
import { parseJson } from '../values/json.ts';
import { isPlainRecord, type PlainRecord } from '../values/records.ts';
import { mapInnerSchemas } from './inner-schemas.ts';

type JsonSchema = z.core.JSONSchema.JSONSchema;
type SchemaIssue = z.core.$ZodIssue;

interface FlexibleToolInput {
  /** What a model is offered: the schema, with null allowed for each optional field. */
  readonly inputSchema: JsonSchema;
  /** Drops those nulls again. Applying it twice changes nothing. */
  readonly normalize: (value: unknown) => unknown;
}

/** Told apart from a null that means something, so that a model need not read of it. */
const TOLERATED_NULL: JsonSchema = { type: 'null', title: 'not given' };

/** Many models fill in every field and write null for "not given". The strict schema stays the only judge. */
export function flexibleToolInput(schema: z.ZodType): FlexibleToolInput {
  const { $schema: _dialect, ...strict } = z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' });
  return { inputSchema: withNullableOptionals(strict), normalize: (value) => withoutNulls(value, [strict]) };
}

function isSchema(node: unknown): node is JsonSchema {
  return isPlainRecord(node);
}

function alternatives(node: JsonSchema): JsonSchema[] {
  return (node.anyOf ?? node.oneOf)?.flatMap(alternatives) ?? [node];
}

function admitsNull(node: JsonSchema): boolean {
  return alternatives(node).some(({ type, enum: values, $ref }) =>
    values ? values.includes(null) : type === undefined ? $ref === undefined : [type].flat().includes('null'),
  );
}

function withNullableOptionals(node: JsonSchema): JsonSchema {
  const { properties, required = [], items, additionalProperties, anyOf, oneOf } = node;
  const property = (name: string, child: JsonSchema): JsonSchema => {
    if (required.includes(name) || admitsNull(child)) return withNullableOptionals(child);
    const { description, ...value } = withNullableOptionals(child);
    return { ...(description !== undefined && { description }), anyOf: [value, TOLERATED_NULL] };
  };
  return {
    ...node,
    ...(properties && {
      properties: Object.fromEntries(
        Object.entries(properties).map(([name, child]) => [
          name,
          isSchema(child) ? property(name, child) : child,
        ]),
      ),
    }),
    ...(isSchema(items) && { items: withNullableOptionals(items) }),
    ...(isSchema(additionalProperties) && {
      additionalProperties: withNullableOptionals(additionalProperties),
    }),
    ...(anyOf && { anyOf: anyOf.map(withNullableOptionals) }),
    ...(oneOf && { oneOf: oneOf.map(withNullableOptionals) }),
  };
}

/** The same schema in fewer words: without what `inputSchema` only tolerates, and patterns that the format names. */
export function briefSchema(schema: PlainRecord): PlainRecord {
  const { anyOf, ...rest } = schema;
  if (Array.isArray(anyOf) && anyOf.some(isToleratedNull)) {
    const [value, ...more] = anyOf.filter((option) => !isToleratedNull(option)) as PlainRecord[];
    return briefSchema(more.length > 0 ? { ...rest, anyOf: [value, ...more] } : { ...rest, ...value });
  }
  const entries = Object.entries(schema).flatMap(([key, value]): [string, unknown][] => {
    if (key !== 'pattern') return [[key, value]];
    if (schema['format'] !== undefined) return [];
    return [value === UUID_PATTERN.source ? ['format', 'uuid'] : [key, value]];
  });
  return mapInnerSchemas(Object.fromEntries(entries), briefSchema);
}

const isToleratedNull = (node: unknown): boolean =>
  isPlainRecord(node) && node['type'] === TOLERATED_NULL.type && node['title'] === TOLERATED_NULL.title;

function withoutNulls(value: unknown, nodes: readonly JsonSchema[]): unknown {
  if (nodes.length === 0) return value;
  const options = nodes.flatMap(alternatives);
  if (Array.isArray(value)) {
    const items = options.map((option) => option.items).filter(isSchema);
    return value.map((item) => withoutNulls(item, items));
  }
  if (!isPlainRecord(value)) return value;
  const entries = Object.entries(value).flatMap(([key, entry]) => {
    const declaring = options.filter(({ properties = {} }) => Object.hasOwn(properties, key));
    const children = (
      declaring.length > 0
        ? declaring.map((option) => option.properties?.[key])
        : options.map((option) => option.additionalProperties)
    ).filter(isSchema);
    const optional = declaring.some(({ required = [] }) => !required.includes(key));
    if (entry === null && optional && !children.some(admitsNull)) return [];
    return [[key, withoutNulls(entry, children)] as const];
  });
  return Object.fromEntries(entries);
}

export interface ToolArgumentIssue {
  readonly issue: SchemaIssue;
  readonly message: string;
  /** The text that was sent where an object or a list belongs, when it holds one as JSON. */
  readonly quotedJson?: string;
}

/** Schema issues in words that an agent can act on. A failed union is told by its closest option. */
export function toolArgumentIssues(issues: readonly SchemaIssue[], input: unknown): ToolArgumentIssue[] {
  return issues.flatMap(closestIssues).map((issue) => {
    const value = issue.path.reduce<unknown>(
      (parent, key) =>
        typeof parent === 'object' && parent ? (parent as PlainRecord)[String(key)] : undefined,
      input,
    );
    if (issue.code !== 'invalid_type') return { issue, message: issue.message };
    if (value === undefined) return { issue, message: 'This field is required.' };
    const message = `${issue.message.replace(/^Invalid input: e/, 'E')}.`;
    return isQuotedJson(value) ? { issue, message, quotedJson: value } : { issue, message };
  });
}

function closestIssues(issue: SchemaIssue): SchemaIssue[] {
  if (issue.code !== 'invalid_union') return [issue];
  const isWrongType = (found: readonly SchemaIssue[]) =>
    found.some(({ code, path }) => code === 'invalid_type' && path.length === 0);
  const [closest] = issue.errors.toSorted(
    (left, right) => Number(isWrongType(left)) - Number(isWrongType(right)) || left.length - right.length,
  );
  return (
    closest?.flatMap((inner) => closestIssues({ ...inner, path: [...issue.path, ...inner.path] })) ?? [issue]
  );
}

function isQuotedJson(value: unknown): value is string {
  return typeof value === 'string' && /^\s*[[{]/.test(value) && parseJson(value) !== undefined;
}

export function quotedJsonGuidance(quotedJson: string): string {
  const kind = quotedJson.trimStart().startsWith('[') ? 'array' : 'object';
  return `Send the JSON ${kind} itself, not a string that contains it.`;
}

const OPTIONAL_INPUT_GUIDANCE = 'Omit unused inputs.';

/** Product tool descriptions pass through here twice: in the server and in the engine plugin. */
export function withOptionalInputGuidance(description: string): string {
  return description.includes(OPTIONAL_INPUT_GUIDANCE)
    ? description
    : `${description}\n${OPTIONAL_INPUT_GUIDANCE}`;
}

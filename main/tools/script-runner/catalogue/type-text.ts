// A JSON Schema as a type expression, for the signatures that search shows.
import { isDeepStrictEqual } from 'node:util';
import { jsdoc } from './doc-comment.ts';
import { additionalSchema, definitionName, definitionsOf, type JsonSchema } from './schema.ts';

/**
 * Deeper levels read as unknown, which bounds both the length of a signature and the recursion
 * through nested schemas.
 */
const MAX_RENDER_DEPTH = 8;
const UNKNOWN = 'unknown';
const ANNOTATIONS = new Set(['title', 'description', 'default', 'examples', 'readOnly', 'writeOnly']);
const NON_FINITE = new Set<unknown>(['NaN', 'Infinity', '-Infinity']);

interface Context {
  readonly pretty: boolean;
  readonly depth: number;
  readonly definitions: ReadonlyMap<string, JsonSchema>;
  /** The definitions that are being rendered on this path. */
  readonly open: readonly string[];
}

export const isIdentifier = (name: string): boolean => /^[A-Za-z_$][\w$]*$/.test(name);

/**
 * JSON.stringify returns undefined for a value such as undefined, which would otherwise end up in
 * the text.
 */
const renderLiteral = (value: unknown) => JSON.stringify(value) ?? UNKNOWN;
const deeper = (schema: JsonSchema, context: Context) =>
  render(schema, { ...context, depth: context.depth + 1 });

function intersection(members: readonly string[]): string {
  // An unknown member adds no information to an intersection and is dropped. 'A | B' with 'C'
  // gives '(A | B) & C', since & binds tighter than |; a single member needs no parentheses.
  const known = members.filter((member) => member !== UNKNOWN);
  if (known.length < 2) return known[0] ?? UNKNOWN;
  return known.map((member) => (member.includes(' | ') ? `(${member})` : member)).join(' & ');
}

/** Undefined for a reference that leads nowhere, or back to itself. */
function follow(reference: string, context: Context): [JsonSchema, Context] | undefined {
  const name = definitionName(reference);
  if (name === undefined || context.open.includes(name)) return undefined;
  const definition = context.definitions.get(name);
  // The list is copied, not changed, so two sibling fields may use the same definition while a
  // definition inside itself is stopped.
  return definition && [definition, { ...context, open: [...context.open, name] }];
}

/**
 * Needed for allOf: a member with a dead reference renders as unknown, and intersection would drop
 * it and show a type that looks complete.
 */
function hasUnresolvedRef(
  schema: JsonSchema,
  context: Context,
  visited: readonly JsonSchema[] = [],
): boolean {
  // A schema object already on this path is not entered again, which ends cycles between objects.
  if (visited.includes(schema)) return false;
  const path = [...visited, schema];
  if (schema.$ref !== undefined) {
    const target = follow(schema.$ref, context);
    if (!target || hasUnresolvedRef(...target, path)) return true;
  }
  const { anyOf = [], oneOf = [], allOf = [], properties = {}, items } = schema;
  const children = [
    ...anyOf,
    ...oneOf,
    ...allOf,
    ...Object.values(properties),
    items,
    additionalSchema(schema),
  ];
  return children.some((child) => child && hasUnresolvedRef(child, context, path));
}

function renderUnion(schema: JsonSchema, alternatives: readonly JsonSchema[], context: Context): string {
  const isNumber = ({ type }: JsonSchema) => type === 'number';
  const isSentinel = ({ type, enum: values = [] }: JsonSchema) =>
    type === 'string' && values.length > 0 && values.every((value) => NON_FINITE.has(value));
  // A number beside the strings 'NaN', 'Infinity' or '-Infinity' is shown simply as number. At
  // least one real number must be present.
  if (alternatives.some(isNumber) && alternatives.every((one) => isNumber(one) || isSentinel(one)))
    return 'number';
  const [first, second, third] = alternatives;
  // A bare object beside a bare array, with nothing further, together mean any non-primitive
  // value, shown as {}.
  if (first?.type === 'object' && !first.properties && second?.type === 'array' && !second.items && !third)
    return '{}';
  const texts = alternatives.map((alternative) => deeper(alternative, context));
  // A union with unknown is itself unknown, so the other alternatives would mislead.
  if (texts.includes(UNKNOWN)) return UNKNOWN;
  // Keywords beside the alternatives apply as well. For anyOf of string and null with just a
  // description, the rest renders as unknown and drops out, leaving 'string | null'.
  return intersection([
    texts.join(' | '),
    deeper({ ...schema, anyOf: undefined, oneOf: undefined }, context),
  ]);
}

function renderObject(schema: JsonSchema, context: Context): string {
  const fields = Object.entries(schema.properties ?? {}).map(([name, property]) => {
    const key = isIdentifier(name) ? name : JSON.stringify(name);
    return {
      property,
      text: `${key}${schema.required?.includes(name) ? '' : '?'}: ${deeper(property, context)}`,
    };
  });
  const additional = additionalSchema(schema);
  if (additional) fields.push({ property: {}, text: `[key: string]: ${deeper(additional, context)}` });
  if (fields.length === 0) return '{}';
  // The compact form stays on one line and leaves out the field comments.
  if (!context.pretty) return `{ ${fields.map(({ text }) => text).join('; ')} }`;
  const outer = '  '.repeat(context.depth);
  const indent = `${outer}  `;
  return `{\n${fields.map(({ property, text }) => `${jsdoc(property, indent)}${indent}${text},\n`).join('')}${outer}}`;
}

function render(schema: JsonSchema, outer: Context): string {
  if (outer.depth > MAX_RENDER_DEPTH) return UNKNOWN;
  // Definitions of this schema shadow outer ones of the same name for everything beneath it.
  const context = { ...outer, definitions: definitionsOf(schema, outer.definitions) };
  const { $ref, allOf, type } = schema;
  if ($ref !== undefined) {
    const target = follow($ref, context);
    // Keywords next to $ref are intersected with its target. Clearing $ref for that second part
    // keeps it from following the same reference again.
    return target
      ? intersection([render(...target), deeper({ ...schema, $ref: undefined }, context)])
      : UNKNOWN;
  }
  // Tests for the key and not the value, so that const: null or const: false still renders as a
  // literal.
  if (Object.hasOwn(schema, 'const')) return renderLiteral(schema['const']);
  if (schema.enum) return schema.enum.map(renderLiteral).join(' | ');
  const alternatives = schema.anyOf ?? schema.oneOf;
  if (alternatives) return renderUnion(schema, alternatives, context);
  if (allOf) {
    if (allOf.some((member) => hasUnresolvedRef(member, context))) return UNKNOWN;
    return intersection([{ ...schema, allOf: undefined }, ...allOf].map((member) => deeper(member, context)));
  }
  // Each type keeps the other keywords, so ['array', 'null'] with string items gives
  // 'Array<string> | null'.
  if (typeof type === 'object')
    return type.map((one) => deeper({ ...schema, type: one }, context)).join(' | ');
  if (type === 'string' || type === 'number' || type === 'boolean' || type === 'null') return type;
  if (type === 'integer') return 'number';
  if (type === 'array') return `Array<${deeper(schema.items ?? {}, context)}>`;
  if (type === 'object' || schema.properties) return renderObject(schema, context);
  // In TypeScript {} admits everything but null and undefined, which fits this schema. Any keyword
  // beyond annotations would narrow it further, so the result is then unknown.
  const isAnythingButNull =
    isDeepStrictEqual(schema['not'], { type: 'null' }) &&
    Object.keys(schema).every((keyword) => keyword === 'not' || ANNOTATIONS.has(keyword));
  return isAnythingButNull ? '{}' : UNKNOWN;
}

/** The pretty form has a line for each field, with its comment. */
export function typeText(schema: JsonSchema, pretty: boolean): string {
  try {
    return render(schema, { pretty, depth: 0, definitions: new Map(), open: [] });
  } catch {
    // A malformed reference or a literal that JSON cannot write costs the type text, not the whole
    // search.
    return UNKNOWN;
  }
}

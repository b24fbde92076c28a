/*
 * Holds schemas in two forms, a plain description and a Validator that pairs one with a decode
 * function, and reads names and definitions out of them. jsonSchemaOf reduces both forms to the
 * plain one that the other helpers take. A local reference is resolved in two steps:
 * definitionName extracts the name, and the map from definitionsOf gives the schema.
 */
import { isPlainRecord } from '../../../contracts/values/records.ts';

/** The keywords that signatures are made from. */
export interface JsonSchema {
  readonly $ref?: string | undefined;
  readonly $defs?: Definitions;
  readonly definitions?: Definitions;
  readonly enum?: readonly unknown[];
  readonly anyOf?: readonly JsonSchema[] | undefined;
  readonly oneOf?: readonly JsonSchema[] | undefined;
  readonly allOf?: readonly JsonSchema[] | undefined;
  readonly type?: string | readonly string[];
  readonly items?: JsonSchema;
  readonly properties?: Definitions;
  readonly required?: readonly string[];
  readonly additionalProperties?: JsonSchema | boolean;
  readonly [keyword: string]: unknown;
}

export type Definitions = Readonly<Record<string, JsonSchema>>;

/** A schema that checks values. A plain JSON Schema only describes them. */
export class Validator {
  readonly schema: JsonSchema;
  /** Returns the value to use, or throws an error that describes the problem. */
  readonly decode: (value: unknown) => unknown;

  constructor(schema: JsonSchema, decode: (value: unknown) => unknown) {
    this.schema = schema;
    this.decode = decode;
  }
}

export type Schema = JsonSchema | Validator;

export const jsonSchemaOf = (schema: Schema): JsonSchema =>
  schema instanceof Validator ? schema.schema : schema;

/**
 * Later entries win: $defs over definitions in one schema, and both over the outer map.
 */
export const definitionsOf = (schema: JsonSchema, outer: ReadonlyMap<string, JsonSchema> = new Map()) =>
  new Map([...outer, ...Object.entries({ ...schema.definitions, ...schema.$defs })]);

export function definitionName(reference: string): string | undefined {
  // A malformed percent escape makes decodeURIComponent throw, so callers need to catch.
  const [root, table, name, ...deeper] = decodeURIComponent(reference).split('/');
  if (root !== '#' || (table !== '$defs' && table !== 'definitions') || deeper.length > 0) return undefined;
  // '#/$defs/a~1b' gives 'a/b'. The order matters: '~01' must end as '~1', and replacing ~0 first
  // would turn it into '/'.
  return name?.replaceAll('~1', '/').replaceAll('~0', '~');
}

export const additionalSchema = ({ additionalProperties }: JsonSchema): JsonSchema | undefined =>
  isPlainRecord(additionalProperties) ? additionalProperties : undefined;

/** The names and descriptions of an input's properties. */
export function propertyTexts(schema: JsonSchema): string[] {
  try {
    // Follows a single reference; a definition that is itself a reference yields just its own
    // properties.
    const top =
      schema.$ref === undefined ? schema : definitionsOf(schema).get(definitionName(schema.$ref) ?? '');
    return Object.entries(top?.properties ?? {}).flatMap(([name, { description }]) =>
      typeof description === 'string' ? [name, description] : [name],
    );
  } catch {
    return [];
  }
}

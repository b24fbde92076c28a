/*
 * Zod schemas for the parts of a definition are built up from small checks for names, texts and
 * counts, then joined into one tool schema and, around it, definitionShape. They judge each part
 * by itself, so a bodyArgument that names no declared parameter still passes here. The exported
 * types are inferred from the schemas and change with them. The two functions at the end work on a
 * parsed operation and tell which query names it uses.
 */
import { z } from 'zod';
import { trimmedText } from '../values/trimmed-text.ts';

// The structure of an API connector's definition: a web service whose tools are single HTTP requests.

export const MAXIMUM_TOOLS = 128;
export const MAXIMUM_ENUM_VALUES = 512;
export const MAXIMUM_EXPORT_PAGES = 200;
/**
 * 25 MiB, which is 26,214,400 bytes.
 */
export const MAXIMUM_FILE_BYTES = 25 * 1024 * 1024;

/**
 * One first character and up to 127 more, so 128 at most.
 */
export const ODATA_NAME = /^[A-Za-z_]\w{0,127}$/;
/**
 * Allows "$", which argument names do not, so that a name such as "$top" can be sent.
 */
export const QUERY_NAME = /^[\w$.~-]{1,64}$/;
/**
 * Lower case only: "x-api-key" fits and "X-Api-Key" does not.
 */
export const API_KEY_HEADER_NAME = /^(?:api-key|x-[a-z0-9]+(?:-[a-z0-9]+)*)$/;
/**
 * The global flag suits matchAll and replaceAll. With test or exec the expression keeps its
 * lastIndex between calls, and a second call could start in the middle of a path.
 */
export const PATH_PLACEHOLDER = /\{([A-Za-z][A-Za-z0-9]*)\}/g;

export const ODATA_KEY_TYPES = [
  'Edm.Byte',
  'Edm.Guid',
  'Edm.Int16',
  'Edm.Int32',
  'Edm.Int64',
  'Edm.SByte',
  'Edm.String',
] as const;

/**
 * Wider than PATH_PLACEHOLDER, which has no underscore: an argument "a_b" can go into the query,
 * but "{a_b}" in a path is not matched as a placeholder.
 */
const argumentName = z.string().regex(/^[A-Za-z]\w{0,63}$/);
const queryName = z.string().regex(QUERY_NAME);
const headerName = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9-]{0,63}$/);
const odataName = z.string().regex(ODATA_NAME);
/**
 * Used for fixed headers and fixed query values. Control characters are out, above all CR and LF,
 * with which a value could begin a header line of its own.
 */
const fixedValue = z
  .string()
  .max(512)
  .refine((text) => /^[\x20-\x7e\x80-\xff]*$/.test(text), 'invalid characters');
/**
 * The empty pointer means the whole document. After "~" only 0 or 1 may follow, so "/a~1b" passes
 * and "/a~2" fails.
 */
const jsonPointer = z
  .string()
  .max(256)
  .refine(
    (text) => text === '' || (text.startsWith('/') && !/~(?![01])/.test(text)),
    'must be a JSON Pointer',
  );
/**
 * A whole number from 1 up to and including the given maximum; zero is never a valid count here.
 */
const count = (most: number) => z.int().min(1).max(most);
const fieldNames = (most: number) => z.array(z.string().min(1).max(128)).min(1).max(most);

const apiAuthenticationProfileSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.enum(['none', 'bearer', 'oauth', 'basic', 'windows']) }),
  z.strictObject({
    kind: z.literal('api_key'),
    headerName: z.string().max(64, { abort: true }).regex(API_KEY_HEADER_NAME),
  }),
]);

const everyParameter = {
  description: trimmedText(512).exactOptional(),
  required: z.boolean().exactOptional(),
};
/**
 * A minimum above the maximum passes here, as each bound is checked alone.
 */
const apiParameterSchema = z.discriminatedUnion('type', [
  z.strictObject({
    type: z.literal('string'),
    ...everyParameter,
    enum: z.array(z.string().min(1).max(256)).min(1).max(MAXIMUM_ENUM_VALUES).exactOptional(),
    maxLength: count(4096).exactOptional(),
  }),
  z.strictObject({
    type: z.literal('integer'),
    ...everyParameter,
    minimum: z.int().exactOptional(),
    maximum: z.int().exactOptional(),
  }),
  z.strictObject({
    type: z.literal('number'),
    ...everyParameter,
    minimum: z.number().exactOptional(),
    maximum: z.number().exactOptional(),
  }),
  z.strictObject({ type: z.enum(['boolean', 'json']), ...everyParameter }),
]);

/**
 * A query entry is a bare string when the argument is sent under its own name. It is an object
 * when the names differ, as with the argument "filter" sent as "$filter".
 */
const apiOperationSchema = z.strictObject({
  kind: z.literal('http_json'),
  origin: z.string().max(2048),
  method: z.enum(['GET', 'POST', 'PATCH', 'PUT', 'DELETE']),
  path: z.string().min(1).max(2048),
  query: z
    .array(z.union([argumentName, z.strictObject({ argument: argumentName, name: queryName })]))
    .max(32)
    .exactOptional(),
  fixedQuery: z.record(queryName, fixedValue).exactOptional(),
  bodyArgument: argumentName.exactOptional(),
});

const entityKeySchema = z.strictObject({ field: odataName, type: z.enum(ODATA_KEY_TYPES) });

/**
 * "keys" may be an empty object as far as the structure goes.
 */
const keyOrderSchema = z.strictObject({
  entitySetArgument: argumentName,
  filterArgument: argumentName,
  literals: z.enum(['verbose', 'value']),
  pageSize: count(1000),
  keys: z.record(odataName, entityKeySchema),
});

/**
 * The bound on maxPages is the widest that any tool may have; a tool without file output can be
 * held to fewer pages by later checks.
 */
const paginationSchema = z.strictObject({
  kind: z.literal('next_link'),
  nextLinkPointer: jsonPointer,
  maxPages: count(MAXIMUM_EXPORT_PAGES),
  limitArgument: argumentName.exactOptional(),
  pageTokenArgument: argumentName.exactOptional(),
  keyOrder: keyOrderSchema.exactOptional(),
});

const apiResponseShapeSchema = z.strictObject({
  select: jsonPointer.exactOptional(),
  fields: fieldNames(64).exactOptional(),
  omit: fieldNames(32).exactOptional(),
  maxItems: count(1000).exactOptional(),
  pagination: paginationSchema.exactOptional(),
  odataMetadata: z.strictObject({ entitySetArgument: argumentName }).exactOptional(),
});

const outputSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('csv_file'), maxRows: count(10_000) }),
  z.strictObject({
    kind: z.literal('base64_file'),
    fieldArgument: argumentName,
    fileNameArgument: argumentName,
    maxBytes: count(MAXIMUM_FILE_BYTES),
  }),
]);

export const apiToolDefinitionSchema = z.strictObject({
  name: z.string().regex(/^[a-z][a-z0-9_]{0,63}$/),
  description: trimmedText(2048),
  parameters: z.record(argumentName, apiParameterSchema),
  operation: apiOperationSchema,
  readOnly: z.boolean(),
  risk: z.enum(['low', 'medium', 'high']),
  response: apiResponseShapeSchema.exactOptional(),
  output: outputSchema.exactOptional(),
});

/**
 * Strict at every level, so a misspelt key is an error and not silently dropped. At least one
 * origin and one tool are needed, and a deadline lies between 1 and 55 seconds.
 */
export const definitionShape = z.strictObject({
  formatVersion: z.literal(1),
  origins: z.array(z.string().max(2048)).min(1).max(8),
  authentication: apiAuthenticationProfileSchema,
  headers: z.record(headerName, fixedValue).exactOptional(),
  deadlineMs: z.int().min(1000).max(55_000).exactOptional(),
  tools: z.array(apiToolDefinitionSchema).min(1).max(MAXIMUM_TOOLS),
});

export type ApiConnectorDefinition = z.infer<typeof definitionShape>;
export type ApiAuthenticationProfile = z.infer<typeof apiAuthenticationProfileSchema>;
export type ApiToolDefinition = z.infer<typeof apiToolDefinitionSchema>;
export type ApiParameter = z.infer<typeof apiParameterSchema>;
export type ApiOperation = z.infer<typeof apiOperationSchema>;
export type ApiResponseShape = z.infer<typeof apiResponseShapeSchema>;
export type ApiPagination = z.infer<typeof paginationSchema>;
export type ApiKeyOrder = z.infer<typeof keyOrderSchema>;
export type ApiToolOutput = z.infer<typeof outputSchema>;
export type EntityKey = z.infer<typeof entityKeySchema>;

/** "verbose" is the JSON of OData 1 to 3, "value" that of OData 4. */
export type ODataFormat = ApiKeyOrder['literals'];

/** Each argument that goes into the query, with the name under which it is sent. */
export function queryEntries({ query = [] }: ApiOperation): { argument: string; name: string }[] {
  // Brings both forms of an entry to one: "a" becomes { argument: "a", name: "a" }, and an object
  // is returned as it is. Without a query the list is empty.
  return query.map((entry) => (typeof entry === 'string' ? { argument: entry, name: entry } : entry));
}

/** Every query name that the operation sets itself. */
export function declaredQueryNames(operation: ApiOperation): Set<string> {
  // Joins the names sent for arguments with those of fixedQuery. A name in both appears once, so
  // the set cannot show that it was declared twice.
  return new Set([
    ...queryEntries(operation).map(({ name }) => name),
    ...Object.keys(operation.fixedQuery ?? {}),
  ]);
}

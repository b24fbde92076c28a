import { isPlainRecord, type PlainRecord } from '../values/records.ts';

/** The keywords of a JSON Schema that hold another schema or a list of them. */
const DIRECT: ReadonlySet<string> = new Set([
  'items',
  'prefixItems',
  'additionalItems',
  'contains',
  'additionalProperties',
  'propertyNames',
  'anyOf',
  'oneOf',
  'allOf',
]);
/** Those that hold several by name. */
const NAMED: ReadonlySet<string> = new Set(['properties', 'patternProperties', '$defs', 'definitions']);

/** The same schema, with `map` applied to each schema directly within it. */
export function mapInnerSchemas(schema: PlainRecord, map: (inner: PlainRecord) => PlainRecord): PlainRecord {
  const inner = (value: unknown) => (isPlainRecord(value) ? map(value) : value);
  return mapValues(schema, (value, key) => {
    if (DIRECT.has(key)) return Array.isArray(value) ? value.map(inner) : inner(value);
    return NAMED.has(key) && isPlainRecord(value) ? mapValues(value, inner) : value;
  });
}

function mapValues(record: PlainRecord, map: (value: unknown, key: string) => unknown): PlainRecord {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value, key)]));
}

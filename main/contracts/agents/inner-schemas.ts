import { isPlainRecord, type PlainRecord } from '../values/records.ts';

/** How a JSON Schema's keywords hold other schemas: a single one, a list, or several by name. */
const HOLDS: ReadonlyMap<string, 'one' | 'list' | 'named'> = new Map([
  ['items', 'one'],
  ['additionalProperties', 'one'],
  ['anyOf', 'list'],
  ['oneOf', 'list'],
  ['allOf', 'list'],
  ['prefixItems', 'list'],
  ['properties', 'named'],
  ['$defs', 'named'],
  ['definitions', 'named'],
]);

/** The same schema, with `map` applied to each schema directly within it. */
export function mapInnerSchemas(schema: PlainRecord, map: (inner: PlainRecord) => PlainRecord): PlainRecord {
  const inner = (value: unknown) => (isPlainRecord(value) ? map(value) : value);
  return mapValues(schema, (value, key) => {
    const holds = HOLDS.get(key);
    if (holds === 'one') return inner(value);
    if (holds === 'list' && Array.isArray(value)) return value.map(inner);
    return holds === 'named' && isPlainRecord(value) ? mapValues(value, inner) : value;
  });
}

function mapValues(record: PlainRecord, map: (value: unknown, key: string) => unknown): PlainRecord {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value, key)]));
}

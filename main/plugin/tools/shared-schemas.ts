import { mapInnerSchemas } from '../../contracts/agents/inner-schemas.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';

/** A shorter schema would save too little to be worth a reference. */
const MIN_SHARED_LENGTH = 100;

/** The same JSON Schema, with each part that it repeats written once under "$defs". */
export function withSharedDefinitions(schema: PlainRecord): PlainRecord {
  const uses = new Map<string, number>();
  const count = (node: PlainRecord): PlainRecord => {
    const text = JSON.stringify(node);
    uses.set(text, (uses.get(text) ?? 0) + 1);
    // The parts of a repeat are written only once.
    return uses.get(text) === 1 ? mapInnerSchemas(node, count) : node;
  };
  count(schema);

  const names = new Map<string, string>();
  const $defs: Record<string, PlainRecord> = {};
  const share = (node: PlainRecord): PlainRecord => {
    const text = JSON.stringify(node);
    if (uses.get(text) === 1 || text.length < MIN_SHARED_LENGTH) return mapInnerSchemas(node, share);
    let name = names.get(text);
    if (name === undefined) {
      name = `s${names.size + 1}`;
      names.set(text, name);
      $defs[name] = mapInnerSchemas(node, share);
    }
    return { $ref: `#/$defs/${name}` };
  };
  const shared = share(schema);
  return names.size > 0 ? { ...shared, $defs } : schema;
}

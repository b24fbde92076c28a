/*
 * Follows an issue's path through a Zod schema and the input side by side, to find a printable
 * field name and the keys allowed at that place. At each step, children finds the schemas that
 * could apply below, and objectOptions uses the actual value to narrow discriminated unions.
 */
import { z } from 'zod';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { MAX_ISSUE_FIELD_LENGTH } from '../envelope.ts';

type Node = z.core.$ZodType;

const UUID_FORM = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** Names the argument that an issue is about, and the keys it may have. Unknown keys are never echoed. */
export function describeArgumentPath(
  schema: Node,
  path: readonly PropertyKey[],
  input: unknown,
): { readonly field: string; readonly allowed: readonly string[] } {
  const kept: string[] = [];
  // A plain union can leave several schemas possible at once, so the walk carries a list.
  let candidates = [schema];
  let value = input;
  for (const key of path) {
    const name = String(key);
    const parent = value;
    candidates = candidates.flatMap((node) => children(node, key, parent));
    if (typeof key === 'number' || UUID_FORM.test(name) || candidates.length > 0) kept.push(name);
    // An unknown key ends the walk, so the field names its closest known parent and the allowed
    // list is empty.
    if (candidates.length === 0) break;
    // The value moves down with the schema, because a discriminator must be read at its own level.
    value = typeof value === 'object' && value !== null ? Reflect.get(value, key) : undefined;
  }
  const allowed = candidates
    .flatMap((node) => objectOptions(node, value))
    .flatMap(({ shape }) => Object.keys(shape));
  return {
    field: kept.join('.').slice(0, MAX_ISSUE_FIELD_LENGTH) || 'arguments',
    allowed: [...new Set(allowed)],
  };
}

function unwrap(node: Node): Node {
  // The input side of a pipe describes what the agent has to write.
  if (node instanceof z.ZodPipe) return unwrap(node.in);
  const { def } = node as z.ZodType;
  return 'innerType' in def ? unwrap(def.innerType as Node) : node;
}

function children(wrapped: Node, key: PropertyKey, value: unknown): Node[] {
  const node = unwrap(wrapped);
  if (node instanceof z.ZodArray) return typeof key === 'number' ? [node.element] : [];
  if (node instanceof z.ZodRecord) return [node.valueType];
  return objectOptions(node, value).flatMap(({ shape }) =>
    Object.hasOwn(shape, key) ? [shape[String(key)] as Node] : [],
  );
}

function objectOptions(wrapped: Node, value: unknown): z.ZodObject[] {
  const node = unwrap(wrapped);
  if (node instanceof z.ZodObject) return [node];
  if (!(node instanceof z.ZodUnion)) return [];
  const options = node.options.flatMap((option) => objectOptions(option, value));
  if (!(node instanceof z.ZodDiscriminatedUnion) || !isPlainRecord(value)) return options;
  const { discriminator } = node.def;
  const matching = options.filter(
    ({ shape }) => z.safeParse(shape[discriminator], value[discriminator]).success,
  );
  // A missing or wrong discriminator matches no option; then the keys of all options are offered.
  return matching.length > 0 ? matching : options;
}

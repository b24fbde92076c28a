/*
 * Describes the changes a caller can make to an existing board as a union told apart by kind, such
 * as state.add or flow_edge.remove. Small factories pair an element's name with its schema and
 * derive the operations from it, so a new value form reaches the operations built on it. Edits
 * carry what the caller read beside what it wants. The same list of edits serves a backend form
 * and an agent form, which differ in how an addition states its missing earlier value.
 */
import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { authoringElements, AuthoringStateSchema } from './board-authoring.ts';
import { samePair } from './changes.ts';
import { ReferenceSchema } from './targets.ts';

const { entity, field, fieldShape, stateShape, node, edge } = authoringElements;

/**
 * The shapes passed in have optional fields throughout, so an empty object would parse without the
 * refinement. It counts keys and does not compare values: a name pair with equal before and after
 * still counts as one change. Since exactOptional refuses an explicit undefined, a present key
 * means a real pair.
 */
function patch<Shape extends z.ZodRawShape>(shape: Shape) {
  return z
    .strictObject(shape)
    .refine((changes) => Object.keys(changes).length > 0, 'Supply at least one field change.');
}

/**
 * Both sides take a list of references, so elements added earlier in the call can be named by
 * their local ref. This checks length and form, not whether before and after hold the same
 * members.
 */
function order(longest: number, element: string) {
  const references = z.array(ReferenceSchema).max(longest);
  return {
    before: references.describe(
      `Every ${element} ID in its order at this point of the call, including ${element}s added by earlier operations in this call.`,
    ),
    after: references,
  };
}

/**
 * The type parameter keeps the literal name, so 'state' later yields the exact kind 'state.remove'
 * instead of a plain string, which the inferred operation types need to stay distinguishable.
 */
const element = <Kind extends string, Value extends z.ZodType>(kind: Kind, value: Value) =>
  ({ kind, value }) as const;
const state = element('state', AuthoringStateSchema);
const entityField = element('field', field);
const flowNode = element('flow_node', node);
const flowEdge = element('flow_edge', edge);

/**
 * A removal carries the full value that the caller read. Its id must be a UUID, so a local ref is
 * refused here.
 */
const removal = <Kind extends string, Value extends z.ZodType>({
  kind,
  value,
}: {
  kind: Kind;
  value: Value;
}) => z.strictObject({ kind: z.literal(`${kind}.remove` as const), id: UuidSchema, before: value });
/**
 * Replaces the element whole: after must be a complete valid value, not just the changed keys.
 * Nodes and edges are edited this way, while states, fields and the entity use patches.
 */
const replacement = <Kind extends string, Value extends z.ZodType>({
  kind,
  value,
}: {
  kind: Kind;
  value: Value;
}) =>
  z.strictObject({ kind: z.literal(`${kind}.update` as const), id: UuidSchema, before: value, after: value });

/**
 * Independent of how additions treat before, hence built once and shared. In the patches, unwrap
 * takes the optional wrapper off icon, color and identity, so that the pair as a whole may be left
 * out.
 */
const EDITS = [
  removal(state),
  removal(entityField),
  removal(flowNode),
  removal(flowEdge),
  replacement(flowNode),
  replacement(flowEdge),
  z.strictObject({
    kind: z.literal('state.update'),
    id: UuidSchema,
    patch: patch({
      name: samePair(stateShape.name).exactOptional(),
      final: samePair(stateShape.final).exactOptional(),
      icon: samePair(stateShape.icon.unwrap()).exactOptional(),
      color: samePair(stateShape.color.unwrap()).exactOptional(),
    }),
  }),
  z.strictObject({
    kind: z.literal('field.update'),
    id: UuidSchema,
    patch: patch({
      name: samePair(fieldShape.name).exactOptional(),
      type: samePair(fieldShape.type).exactOptional(),
      required: samePair(fieldShape.required).exactOptional(),
      visible: samePair(fieldShape.visible).exactOptional(),
      identity: samePair(fieldShape.identity.unwrap()).exactOptional(),
    }),
  }),
  z.strictObject({
    kind: z.literal('entity.update'),
    patch: patch({
      name: samePair(entity.shape.name).exactOptional(),
      icon: samePair(entity.shape.icon).exactOptional(),
    }),
  }),
  z.strictObject({ kind: z.literal('state.order'), ...order(30, 'state') }),
  z.strictObject({ kind: z.literal('field.order'), ...order(50, 'field') }),
] as const;

/** An addition has no earlier value: the backend wants to read that, an agent may leave it out. */
function operations<Before extends z.ZodType>(before: Before) {
  // Defined inside the function because its before schema differs between the two forms. Unlike a
  // removal, an addition has no separate id beside its value.
  const addition = <Kind extends string, Value extends z.ZodType>({
    kind,
    value,
  }: {
    kind: Kind;
    value: Value;
  }) => z.strictObject({ kind: z.literal(`${kind}.add` as const), before, value });
  return z.discriminatedUnion('kind', [
    addition(state),
    addition(entityField),
    addition(flowNode),
    addition(flowEdge),
    ...EDITS,
  ]);
}

/**
 * Here before must be present and null.
 */
export const TemplateBoardOperationSchema = operations(z.null());
/**
 * Here before may be left out, but if it is given it must still be null.
 */
export const TemplateBoardAgentOperationSchema = operations(z.null().exactOptional());
export type TemplateBoardOperation = z.infer<typeof TemplateBoardOperationSchema>;

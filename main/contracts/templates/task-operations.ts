/*
 * Builds the Zod schemas for changes to a workflow template's tasks and dependencies, as unions
 * told apart by `kind`. One builder lays out the same six kinds for the server form and the agent
 * form, which differ only in the four schemas passed to it. The versioned union repeats the kinds
 * without earlier values. Each object is strict, so a key that a kind does not know is refused
 * rather than dropped.
 */
import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { JsonValueSchema } from '../values/json.ts';
import { changePair } from './changes.ts';
import { NodeEndSchema, ReferenceSchema } from './targets.ts';
import { TemplateTaskAgentChangesSchema, TemplateTaskChangesSchema } from './task-changes.ts';
import {
  TemplateTaskFieldsSchema,
  TemplateTaskPatchSchema,
  TemplateTaskServerFieldsSchema,
} from './task-fields.ts';

const LAYOUT_FIELDS = ['position', 'canvas_position'];

const onlyTrue = z.literal(true);
/**
 * `required` may be true or left out; false and an explicit undefined both fail.
 */
const dependencyEnds = { from: NodeEndSchema, to: NodeEndSchema, required: onlyTrue.exactOptional() };
const savedFields = z.record(z.string(), JsonValueSchema);

/** The fields of a task as they were last read, to confirm that the right one goes. */
const removalSnapshot = savedFields.superRefine((fields, context) => {
  for (const field of LAYOUT_FIELDS) {
    // Presence counts, not value: `position: null` is refused too, and giving both fields yields
    // two issues, each at its own key.
    if (!Object.hasOwn(fields, field)) continue;
    context.addIssue({
      code: 'custom',
      message: 'Workflow layout is automatic; omit coordinates from node.remove before.',
      path: [field],
    });
  }
});

/**
 * The type parameters carry the exact schemas through to `z.infer`, so each form keeps precise
 * types for its own `before`, `definition` and `patch`.
 */
function operations<
  Before extends z.ZodType,
  Definition extends z.ZodType,
  Patch extends z.ZodType,
  Snapshot extends z.ZodType,
>(forms: {
  readonly before: Before;
  readonly definition: Definition;
  readonly patch: Patch;
  readonly snapshot: Snapshot;
}) {
  const { before, definition, patch, snapshot } = forms;
  // An update of a dependency has to end at true: {before: false, after: true} passes, {before:
  // true, after: false} fails.
  return z.discriminatedUnion('kind', [
    z.strictObject({ kind: z.literal('node.add'), before, ref: ReferenceSchema, definition }),
    z.strictObject({ kind: z.literal('node.update'), node_id: UuidSchema, patch }),
    z.strictObject({ kind: z.literal('node.remove'), node_id: UuidSchema, before: snapshot }),
    z.strictObject({ kind: z.literal('dependency.add'), before, ...dependencyEnds }),
    z.strictObject({
      kind: z.literal('dependency.update'),
      connection_id: ReferenceSchema,
      required: changePair(z.boolean(), onlyTrue),
    }),
    z.strictObject({
      kind: z.literal('dependency.remove'),
      connection_id: ReferenceSchema,
      before: savedFields,
    }),
  ]);
}

export const TemplateTaskOperationSchema = operations({
  before: z.null(),
  definition: TemplateTaskServerFieldsSchema,
  patch: TemplateTaskChangesSchema,
  snapshot: removalSnapshot,
});
/**
 * Agents may leave out `before` on additions, where null is the only value it can have, and must
 * give at least one field on removal. The server form demands the null but takes an empty removal
 * snapshot.
 */
export const TemplateTaskAgentOperationSchema = operations({
  before: z.null().exactOptional(),
  definition: TemplateTaskFieldsSchema,
  patch: TemplateTaskAgentChangesSchema,
  snapshot: removalSnapshot
    .refine((fields) => Object.keys(fields).length > 0, "Include at least the task's title.")
    .describe(
      "The task's fields as the last read returned them, to confirm that the right task is removed. The title alone is enough; every field you include must still match.",
    ),
});
export type TemplateTaskOperation = z.infer<typeof TemplateTaskOperationSchema>;

/** Whole values without what was read before; only a version guards them. */
export const TemplateTaskVersionedOperationSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('node.add'), ref: ReferenceSchema, definition: TemplateTaskFieldsSchema }),
  z.strictObject({ kind: z.literal('node.update'), node_id: UuidSchema, patch: TemplateTaskPatchSchema }),
  z.strictObject({ kind: z.literal('node.remove'), node_id: UuidSchema }),
  z.strictObject({ kind: z.literal('dependency.add'), ...dependencyEnds }),
  z.strictObject({
    kind: z.literal('dependency.update'),
    connection_id: ReferenceSchema,
    required: onlyTrue,
  }),
  z.strictObject({ kind: z.literal('dependency.remove'), connection_id: ReferenceSchema }),
]);

export const TemplateEdgeSchema = z.strictObject(dependencyEnds);

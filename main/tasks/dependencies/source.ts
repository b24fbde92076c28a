/*
 * Turns the backend's untyped answer about a received item into the checked, camel-cased form that
 * dependency checks work with. The outer record is validated first and must match the requested
 * organization, kind and id. Its tasks and skill labels are then parsed separately, each with its
 * own error message. An answer for the wrong item gives a forbidden error, while bad content
 * inside the right one gives a TypeError.
 */
import { z } from 'zod';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { taskExecutionPreferences } from '../../contracts/work-items/execution-preferences.ts';
import type { DependencyTarget } from '../../contracts/work-items/received-dependencies.ts';

const label = z.string().min(1).max(512);

/**
 * Tasks and labels stay unknown here, so a malformed one is reported by its own parser instead of
 * making the whole answer look unavailable.
 */
const SourceSchema = z.object({
  organization_id: z.string(),
  kind: z.string(),
  id: z.string(),
  hash: z.string().regex(SHA256_HEX_PATTERN),
  revision: z.int().positive(),
  pending: z.boolean(),
  tasks: z.array(z.unknown()).max(200),
  skill_labels: z.unknown().optional(),
});
const TaskSchema = z.object({
  id: UuidSchema,
  title: label,
  configuration: z.record(z.string(), z.unknown()).nullish(),
});
/**
 * Lists may be missing or null, which later counts as no requirements. An invalid lineage id is
 * caught and treated as absent, whereas an invalid branch id or revision fails the task.
 */
const RequirementsSchema = z.object({
  connector_server_ids: z.array(UuidSchema).max(64).nullish(),
  skill_references: z
    .array(
      z.object({
        library_branch_id: UuidSchema,
        lineage_root_id: UuidSchema.optional().catch(undefined),
        revision: z.int().positive(),
      }),
    )
    .max(32)
    .nullish(),
});
const LabelsSchema = z.record(z.string(), label).nullish();

export type ReceivedDependencySource = ReturnType<typeof parseReceivedDependencySource>;
export type ReceivedTask = ReturnType<typeof parseTask>;

/** What the backend lets a recipient know of a definition. */
export function parseReceivedDependencySource(
  value: unknown,
  organizationId: string,
  target: DependencyTarget,
) {
  // A failed parse leaves the source undefined, which the next comparison treats like a mismatch.
  // Both therefore end in the same forbidden error.
  const source = SourceSchema.safeParse(value).data;
  if (source?.organization_id !== organizationId || source.kind !== target.kind || source.id !== target.id) {
    throw new ProductBoundaryError('forbidden', 'The received definition is unavailable.');
  }
  const { hash, revision, pending } = source;
  const tasks = source.tasks.map(parseTask);
  // Two tasks with one id refuse the whole answer, so code that receives the result can rely on
  // unique task ids.
  if (hasDuplicates(tasks.map(({ id }) => id))) throw new TypeError('Duplicate received task');
  const labels = read(LabelsSchema, source.skill_labels, 'Invalid skill label');
  return { hash, revision, pending, tasks, skillLabels: new Map(Object.entries(labels ?? {})) };
}

function parseTask(value: unknown) {
  const { id, title, configuration } = read(TaskSchema, value, 'Invalid received task');
  // A task without a configuration is read as an empty object and ends up with no connectors and
  // no skills.
  const needs = read(RequirementsSchema, configuration ?? {}, 'Invalid received requirements');
  // A pin without a usable lineage root falls back to its own branch id, so lineageRootId is
  // always filled in.
  const skills = (needs.skill_references ?? []).map((pin) => ({
    libraryBranchId: pin.library_branch_id,
    lineageRootId: pin.lineage_root_id ?? pin.library_branch_id,
    revision: pin.revision,
  }));
  const { workspace } = taskExecutionPreferences(configuration);
  return { id, title, workspace, connectorIds: needs.connector_server_ids ?? [], skills };
}

/**
 * Replaces the schema's detailed error with a fixed message, so the rejected value does not end up
 * in the error text.
 */
function read<Value>(schema: z.ZodType<Value>, value: unknown, refusal: string): Value {
  const parsed = schema.safeParse(value);
  if (!parsed.success) throw new TypeError(refusal);
  return parsed.data;
}

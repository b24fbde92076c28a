/*
 * Describes the rows of tasks, workflows and workflow memberships as zod schemas, under the column
 * names of the database. Small shared pieces for revisions, counts, keys and nullable columns come
 * first, and the row schemas are built from them. Parsing checks identifiers, enumerated values
 * and bounds, while moments in time stay plain text. Since z.object drops keys it does not know, a
 * new column has to be listed here before a parsed row will carry it.
 */
import { z } from 'zod';
import { InputConnectionIdSchema, UuidSchema } from '../../contracts/values/identifiers.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { TASK_RUN_STATUSES } from '../../contracts/work-items/task-constants.ts';
import { DateOnlySchema } from '../../contracts/values/times.ts';
import {
  ACCESS_ROLES,
  DATABASE_EXECUTION_TYPES,
  DATABASE_TASK_STATUSES,
  TASK_ASSIGNMENT_STATUSES,
  TASK_PRIORITIES,
  type DatabaseTaskStatus,
  type TaskStatus,
} from '../../contracts/work-items/records.ts';
import type { JsonObject } from './row-values.ts';

export const taskDatabaseStatusSchema = z.enum(DATABASE_TASK_STATUSES);

/**
 * The cast only satisfies the parameter type of includes. At run time the comparison is strict, so
 * null, a number or a text in other letter case gives false.
 */
export function isTaskStatus(value: unknown): value is DatabaseTaskStatus {
  return DATABASE_TASK_STATUSES.includes(value as DatabaseTaskStatus);
}

/**
 * A stored 'sharing' reads as 'not_started' and other statuses pass through, so the stored status
 * cannot be recovered from the result.
 */
export function shownStatus(status: DatabaseTaskStatus): TaskStatus {
  return status === 'sharing' ? 'not_started' : status;
}

/**
 * Revisions count from 1, so 0 is refused, as are fractions.
 */
export const positiveRevision = z.int().positive();
export const wholeCount = z.int().nonnegative();
/** Lower-case words joined by single marks: how the backend names providers, servers and reasons. */
export const backendKey = z
  .string()
  .min(1)
  .max(96)
  .regex(/^[a-z0-9]+(?:[._-][a-z0-9]+)*$/);
/**
 * Accepts null but not a missing column; a schema that must tolerate older rows adds a default of
 * its own.
 */
export const uuidOrNull = UuidSchema.nullable();
const textOrNull = z.string().nullable();
/** Replies come out of the JSON parser, so what is an object holds only JSON. */
export const jsonObject = z.custom<JsonObject>(isPlainRecord, 'Expected a JSON object.');

/**
 * Spread into both the task row and the workflow row, so a change here alters both.
 */
const sourceLineage = {
  source_library_branch_id: uuidOrNull,
  source_lineage_root_id: uuidOrNull,
  source_revision: positiveRevision.nullable(),
  source_content_hash: textOrNull,
};

/**
 * The larger bound holds for any task row, the smaller one for savedTaskRowSchema.
 */
const MAX_CONNECTIONS = 256;
const MAX_SAVED_CONNECTIONS = 200;

/**
 * A task without inputs has an empty array here; null is refused.
 */
const inputConnections = z
  .array(
    z.object({
      id: InputConnectionIdSchema,
      from_task_id: UuidSchema,
      outcome_key: z.enum(['completed', 'error']),
      required: z.boolean(),
    }),
  )
  .max(MAX_CONNECTIONS);

/** A task as a procedure answers it. Its times are only text here: the mapper reads them. */
export const taskRowSchema = z.object({
  id: UuidSchema,
  organization_id: UuidSchema,
  owner_id: UuidSchema,
  workflow_id: uuidOrNull,
  reviewer_id: uuidOrNull,
  title: z.string().min(1).max(512),
  description: textOrNull,
  instructions: textOrNull,
  execution_type: z.enum(DATABASE_EXECUTION_TYPES),
  priority: z.enum(TASK_PRIORITIES),
  status: taskDatabaseStatusSchema,
  revision: positiveRevision,
  input_connections: inputConnections,
  outcome_key: z.literal('completed').nullable(),
  created_at: z.string(),
  updated_at: z.string(),
  due_on: DateOnlySchema.nullable(),
  scheduled_for: textOrNull,
  archived_at: textOrNull,
  agent_configuration: jsonObject.nullable(),
  canvas_position: z.object({ x: z.number(), y: z.number() }).nullable(),
  result_text: textOrNull,
  result_data: jsonObject.nullable(),
  output_hash: textOrNull,
  review_comment: textOrNull,
  review_score: z.int().min(1).max(5).nullable(),
  reviewed_at: textOrNull,
  reviewed_by: uuidOrNull,
  reviewed_output_hash: textOrNull,
  ...sourceLineage,
  sharing_sender_id: uuidOrNull,
  sharing_recipient_id: uuidOrNull,
  assignment_status: z.enum(TASK_ASSIGNMENT_STATUSES),
  run_id: uuidOrNull,
  run_status: z.enum(TASK_RUN_STATUSES).nullable(),
  execution_error: textOrNull,
  intended_launch_at: textOrNull,
  // Older rows have none of these. Before ratings could be left out, every task asked for one.
  feedback_required: z.boolean().default(true),
  retry_at: textOrNull.default(null),
  retry_reason: textOrNull.default(null),
  workflow_node_id: textOrNull.default(null),
  guide_storage_reference: jsonObject.nullable().default(null),
  superseded_by_task_id: uuidOrNull.default(null),
  rerun_from_state_id: textOrNull.default(null),
  skipped_at: textOrNull.default(null),
  skip_reason: textOrNull.default(null),
  project_id: UuidSchema.nullish(),
});

/**
 * Replaces a single column and keeps the rest of the task row. The tighter bound decides: 201
 * connections pass taskRowSchema and fail here.
 */
export const savedTaskRowSchema = taskRowSchema.extend({
  input_connections: inputConnections.max(MAX_SAVED_CONNECTIONS),
});

/**
 * The project may be null or missing altogether, whereas the other nullable columns must be
 * present.
 */
export const workflowRowSchema = z.object({
  id: UuidSchema,
  organization_id: UuidSchema,
  title: z.string(),
  description: textOrNull,
  revision: positiveRevision,
  graph_revision: positiveRevision,
  created_at: z.string(),
  updated_at: z.string(),
  archived_at: textOrNull,
  completed_at: textOrNull,
  archived_by: uuidOrNull,
  completed_by: uuidOrNull,
  ...sourceLineage,
  project_id: UuidSchema.nullish(),
});

export const workflowMembershipRowSchema = z.object({
  organization_id: UuidSchema,
  workflow_id: UuidSchema,
  user_id: UuidSchema,
  role: z.enum(ACCESS_ROLES),
});

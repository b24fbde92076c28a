/*
 * Turns a stored task record into the snake_case view that agents get. presentTask copies the
 * record's fields and calls presentTaskStatus and taskRole for the two values that need a
 * decision: the reduced status and the reader's relation to the task. Its return type is the input
 * type of the strict schema, so a field added to one side has to be added to the other.
 */
import { z } from 'zod';
import { ExecutionTypeSchema, TaskPrioritySchema } from '../../../contracts/templates/task-fields.ts';
import { UuidSchema } from '../../../contracts/values/identifiers.ts';
import { DateOnlySchema, OffsetDateTimeSchema } from '../../../contracts/values/times.ts';
import { TASK_ASSIGNMENT_STATUSES, type TaskStatus } from '../../../contracts/work-items/records.ts';
import { TASK_RUN_STATUSES } from '../../../contracts/work-items/task-constants.ts';
import type { TaskRecord } from '../../../repositories/records.ts';

export const MAX_INPUT_CONNECTIONS = 200;
/**
 * Machine codes only: run_failed passes, while "Run failed: x" does not, because of its capital,
 * spaces and colon. The schema and presentTask share this pattern, so a code that presentTask lets
 * through also fits the schema.
 */
const ERROR_CODE = /^[a-z0-9_]{1,96}$/;

export const ProductMcpTaskStatusSchema = z.enum([
  'waiting',
  'needs_attention',
  'error',
  'blocked',
  'cancelled',
  'completed',
  'in_progress',
  'not_started',
]);

/**
 * Names are paths within the view, hence the dotted form for the nested comment. truncated_fields
 * allows four entries, one for each name here, so a fifth name needs a higher limit there.
 */
export const TaskTextFieldSchema = z.enum(['description', 'instructions', 'result_text', 'review.comment']);
export const TaskRoleSchema = z.enum(['owner', 'reviewer']).nullable();

/** A task as agents see it. It holds no user id. */
export const ProductMcpTaskViewSchema = z.strictObject({
  task_id: UuidSchema,
  workflow_run_id: UuidSchema.nullable(),
  yours: TaskRoleSchema,
  // The window allows longer titles than agents may write.
  title: z.string().min(1).max(512),
  description: z.string(),
  instructions: z.string(),
  priority: TaskPrioritySchema,
  execution_type: ExecutionTypeSchema,
  status: ProductMcpTaskStatusSchema,
  archived_at: OffsetDateTimeSchema.nullable(),
  assignment_status: z.enum(TASK_ASSIGNMENT_STATUSES),
  execution_error: z.string().regex(ERROR_CODE).nullable(),
  intended_launch_at: OffsetDateTimeSchema.nullable(),
  guide: z.enum(['configured', 'none', 'unknown']),
  attempt_status: z.enum(TASK_RUN_STATUSES).nullable(),
  outcome_key: z.literal('completed').nullable(),
  input_connections: z
    .array(
      z.strictObject({
        from_task_id: UuidSchema,
        outcome_key: z.enum(['completed', 'error']),
        required: z.boolean(),
      }),
    )
    .max(MAX_INPUT_CONNECTIONS),
  scheduled_for: OffsetDateTimeSchema.nullable(),
  due_on: DateOnlySchema.nullable(),
  result_text: z.string().nullable(),
  review: z
    .strictObject({
      score: z.int().min(1).max(5),
      comment: z.string().nullable(),
      reviewed_at: OffsetDateTimeSchema,
    })
    .nullable(),
  revision: z.int().positive(),
  updated_at: OffsetDateTimeSchema,
  truncated_fields: z.array(TaskTextFieldSchema).max(4),
});

export function presentTaskStatus(status: TaskStatus): z.infer<typeof ProductMcpTaskStatusSchema> {
  // Other statuses pass through unchanged, so a new TaskStatus that the enum above lacks fails to
  // compile here.
  return status === 'needs_review' || status === 'needs_input' ? 'needs_attention' : status;
}

export function taskRole(
  { ownerId, reviewerId }: TaskRecord,
  userId: string,
): z.infer<typeof TaskRoleSchema> {
  // Ownership is tested first, so a user who both owns and reviews a task gets "owner".
  return ownerId === userId ? 'owner' : reviewerId === userId ? 'reviewer' : null;
}

export function presentTask(task: TaskRecord, userId: string): z.input<typeof ProductMcpTaskViewSchema> {
  // A review is shown when all four review values are set; a score of 4 without reviewedOutputHash
  // gives null. The hash and reviewedBy are only tested and do not appear in the view.
  const { reviewScore, reviewedBy, reviewedAt, reviewedOutputHash, executionError } = task;
  return {
    task_id: task.id,
    workflow_run_id: task.workflowId,
    yours: taskRole(task, userId),
    title: task.title,
    description: task.description,
    instructions: task.instructions,
    priority: task.priority,
    execution_type: task.executionType,
    status: presentTaskStatus(task.status),
    archived_at: task.archivedAt ?? null,
    assignment_status: task.assignmentStatus,
    // Free text there could quote anything that a run saw.
    execution_error: executionError && ERROR_CODE.test(executionError) ? executionError : null,
    intended_launch_at: task.intendedLaunchAt ?? null,
    guide: task.guideConfigured ? 'configured' : 'none',
    attempt_status: task.runStatus ?? null,
    outcome_key: task.outcomeKey,
    input_connections: task.inputConnections.map(({ fromTaskId, outcomeKey, required }) => ({
      from_task_id: fromTaskId,
      outcome_key: outcomeKey,
      required,
    })),
    scheduled_for: task.scheduledFor,
    due_on: task.dueOn,
    result_text: task.resultText,
    review:
      reviewScore && reviewedBy && reviewedAt && reviewedOutputHash
        ? { score: reviewScore, comment: task.reviewComment, reviewed_at: reviewedAt }
        : null,
    revision: task.revision,
    updated_at: task.updatedAt,
    truncated_fields: [],
  };
}

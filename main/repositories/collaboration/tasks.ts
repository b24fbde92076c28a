/*
 * Creates, reads and changes tasks through remote procedures, and supplies the command builder and
 * sender that the neighbouring repositories share. A change usually runs the same way: the builder
 * names the task, its expected revision and an idempotency key, the method adds its own arguments,
 * and the sender maps the returned row to a task record. Editing a task's fields is the exception,
 * because it first needs the current task to fill in what the patch leaves out. Nothing is cached,
 * so callers must take the revision for their next command from the record they get back.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { MAX_TASK_RETRY_LIMIT } from '../../contracts/work-items/task-constants.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import type {
  ExecutionType,
  InputConnection,
  TaskPriority,
  DatabaseTaskStatus,
} from '../../contracts/work-items/records.ts';
import {
  mapTask,
  toDatabaseExecutionType,
  toDatabaseTaskConnections,
  type TaskPosition,
  type TaskRecord,
} from '../mappers/task.ts';
import { TASK_COLUMNS } from '../shared/columns.ts';
import { equals, readOne } from '../shared/reads.ts';
import { asRow, checkedReply, invalidArgument } from '../shared/replies.ts';
import { asOptionalJsonObject, type JsonObject } from '../shared/row-values.ts';

/** What every command on a task names. Sending the same key again answers the stored outcome. */
export interface TaskCommand {
  readonly taskId: string;
  readonly expectedRevision: number;
  readonly idempotencyKey: string;
}

/**
 * Copies exactly these three fields, so callers can pass a larger input and add the remaining
 * arguments under their database names themselves.
 */
export const taskCommand = ({ taskId, expectedRevision, idempotencyKey }: TaskCommand) => ({
  command_key: idempotencyKey,
  expected_revision: expectedRevision,
  target_task_id: taskId,
});

export async function sendTaskCommand(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  signal?: AbortSignal,
): Promise<TaskRecord> {
  // The procedure must answer with the task row itself. Procedures that wrap the row in a result
  // envelope need their own mapping.
  return mapTask(asRow(await transport.rpc(procedure, input, signal)));
}

export function loadTask(
  transport: CloudTransport,
  organizationId: string,
  taskId: string,
  signal?: AbortSignal,
): Promise<TaskRecord | null> {
  // Both filters must match, so the id of a task in another organization finds nothing.
  const filters = [equals('organization_id', organizationId), equals('id', taskId)];
  return readOne(transport, { table: 'tasks', columns: TASK_COLUMNS, filters, map: mapTask }, signal);
}

export interface NewTask {
  readonly organizationId: string;
  readonly workflowId: string | null;
  readonly idempotencyKey: string;
  readonly title: string;
  readonly description: string | null;
  readonly instructions: string | null;
  readonly executionType: ExecutionType;
  readonly ownerId: string;
  readonly reviewerId: string | null;
  readonly priority: TaskPriority;
  readonly scheduledFor: string | null;
  readonly dueOn: string | null;
  readonly position?: TaskPosition;
  readonly inputConnections?: readonly InputConnection[];
}

export function createTask(transport: CloudTransport, task: NewTask, signal?: AbortSignal) {
  // A task that does not exist yet has no id or revision, so taskCommand does not apply. Without a
  // position the task lands at 0, 0, and without connections an empty list is sent.
  const input = {
    command_key: task.idempotencyKey,
    target_organization_id: task.organizationId,
    target_workflow_id: task.workflowId,
    task_canvas_position: task.position ?? { x: 0, y: 0 },
    task_description: task.description,
    task_execution_type: toDatabaseExecutionType(task.executionType),
    task_input_connections: toDatabaseTaskConnections(task.inputConnections ?? []),
    task_instructions: task.instructions,
    task_owner_id: task.ownerId,
    task_priority: task.priority,
    task_reviewer_id: task.reviewerId,
    task_scheduled_for: task.scheduledFor,
    task_due_on: task.dueOn,
    task_title: task.title,
  };
  return sendTaskCommand(transport, 'create_task_command', input, signal);
}

/** What is left out, and a null where the task must have a value, keeps what the task has. */
export interface TaskPatch {
  readonly agentConfiguration?: JsonObject | null;
  readonly description?: string | null;
  readonly dueOn?: string | null;
  readonly executionType?: ExecutionType;
  readonly instructions?: string | null;
  readonly outputHash?: string | null;
  readonly priority?: TaskPriority | null;
  readonly resultData?: JsonObject | null;
  readonly resultText?: string | null;
  readonly reviewerId?: string | null;
  readonly scheduledFor?: string | null;
  readonly title?: string | null;
}

export interface TaskUpdate extends TaskCommand {
  readonly patch: TaskPatch;
}

/** Changes the given fields. The backend takes a whole definition, so the current values go along. */
export async function updateTask(
  transport: CloudTransport,
  organizationId: string,
  update: TaskUpdate,
  signal?: AbortSignal,
  preflightTask?: TaskRecord,
): Promise<TaskRecord> {
  const { taskId, expectedRevision, patch } = update;
  // The fields left out of the patch are filled from the preflight task. If it belonged to another
  // task or organization, its values would be written into this one.
  if (preflightTask && (preflightTask.organizationId !== organizationId || preflightTask.id !== taskId)) {
    throw invalidArgument('Task preflight scope does not match.');
  }
  // A preflight task saves the read. Without one the task is loaded, and null from that load ends
  // in not_found.
  const current = preflightTask ?? (await loadTask(transport, organizationId, taskId, signal));
  if (!current) throw taskNotFound();
  // Unchanged fields are copied from current, so it must be at the revision the caller edited. If
  // the caller expects 4 and the task is at 5, nothing is sent.
  if (current.revision !== expectedRevision) {
    throw new CloudSupabaseError('stale_revision', 'Task revision is stale.');
  }
  // Undefined keeps the current value while null is passed on and clears it: with a current due
  // date, an empty patch resends that date, and a patch with dueOn null sends null.
  const kept = <Field extends keyof TaskPatch & keyof TaskRecord>(field: Field) =>
    patch[field] === undefined ? current[field] : patch[field];
  // Two rules meet here. Fields read through kept can be cleared with null; those using ?? fall
  // back to the current value on null as well. Empty text is not null, so an empty description
  // does replace the old one. A new patch field needs a deliberate choice between the two.
  const definition = {
    task_agent_configuration: asOptionalJsonObject(kept('agentConfiguration'), 'Task agent configuration'),
    task_description: patch.description ?? current.description,
    task_due_on: kept('dueOn'),
    task_execution_type: toDatabaseExecutionType(patch.executionType ?? current.executionType),
    task_instructions: patch.instructions ?? current.instructions,
    task_output_hash: kept('outputHash'),
    task_priority: patch.priority ?? current.priority,
    task_result_data: asOptionalJsonObject(kept('resultData'), 'Task result data'),
    task_result_text: kept('resultText'),
    task_reviewer_id: kept('reviewerId'),
    task_scheduled_for: kept('scheduledFor'),
    task_title: patch.title ?? current.title,
  };
  // The expected revision goes along even though it was compared above, because the task can
  // change between that read and this command.
  const input = { ...taskCommand(update), ...definition };
  return sendTaskCommand(transport, 'update_task_command', input, signal);
}

/**
 * Builds the error without throwing it, so callers write the throw themselves and the compiler
 * sees that the path ends there.
 */
export function taskNotFound(): CloudSupabaseError {
  return new CloudSupabaseError('not_found', 'Task was not found.');
}

/**
 * Carries two revisions, one for the graph and one for the task, so a caller needs an up-to-date
 * view of both. Position and connections are both required: even a plain move has to supply the
 * connections.
 */
export interface TaskGraphUpdate {
  readonly taskId: string;
  readonly expectedGraphRevision: number;
  readonly expectedTaskRevision: number;
  readonly idempotencyKey: string;
  readonly position: TaskPosition;
  readonly inputConnections: readonly InputConnection[];
}

export function updateTaskGraph(transport: CloudTransport, update: TaskGraphUpdate, signal?: AbortSignal) {
  const input = {
    command_key: update.idempotencyKey,
    expected_graph_revision: update.expectedGraphRevision,
    expected_task_revision: update.expectedTaskRevision,
    target_task_id: update.taskId,
    task_canvas_position: update.position,
    task_input_connections: toDatabaseTaskConnections(update.inputConnections),
  };
  return sendTaskCommand(transport, 'update_task_graph_command', input, signal);
}

export interface TaskReassignment extends TaskCommand {
  readonly ownerId: string;
}

export function reassignTask(transport: CloudTransport, input: TaskReassignment, signal?: AbortSignal) {
  const command = { ...taskCommand(input), new_owner_id: input.ownerId };
  return sendTaskCommand(transport, 'reassign_task_command', command, signal);
}

export interface TaskArchiving extends TaskCommand {
  readonly archived: boolean;
}

/**
 * The same procedure archives and restores; the flag gives the wanted state instead of toggling
 * the present one.
 */
export function setTaskArchived(transport: CloudTransport, input: TaskArchiving, signal?: AbortSignal) {
  const command = { ...taskCommand(input), archived: input.archived };
  return sendTaskCommand(transport, 'set_task_archived', command, signal);
}

export interface TaskStatusChange extends TaskCommand {
  readonly status: DatabaseTaskStatus;
}

export function setTaskStatus(transport: CloudTransport, input: TaskStatusChange, signal?: AbortSignal) {
  // The status is already in the database's own terms and is sent without conversion, unlike the
  // execution type in createTask.
  const command = { ...taskCommand(input), target_status: input.status };
  return sendTaskCommand(transport, 'set_task_execution_status_command', command, signal);
}

/**
 * Unknown keys are dropped instead of refused, so additional columns in the reply do no harm. One
 * bad member fails the whole list, while an empty list is valid.
 */
const ShareMembersSchema = z.array(
  z.object({
    user_id: UuidSchema,
    can_own_task: z.boolean().nullable(),
    can_review_task: z.boolean().nullable(),
  }),
);
/** Null grants neither right. */
export type EligibleShareMember = z.infer<typeof ShareMembersSchema>[number];

export async function eligibleTaskShareMembers(
  transport: CloudTransport,
  taskId: string,
  signal?: AbortSignal,
): Promise<readonly EligibleShareMember[]> {
  const reply = await transport.rpc('eligible_task_share_members', { target_task_id: taskId }, signal);
  return checkedReply(ShareMembersSchema, reply, 'Task share members are malformed.');
}

export interface TaskShareResolution extends TaskCommand {
  /** "cancel" is the sender's withdrawal. */
  readonly decision: 'accept' | 'decline' | 'cancel';
  /** Present only when a task is accepted whose agent works in a saved folder. */
  readonly workspaceChoice?: WorkspaceSelection | null;
}

export function resolveTaskShare(
  transport: CloudTransport,
  input: TaskShareResolution,
  signal?: AbortSignal,
) {
  const { decision, workspaceChoice } = input;
  const command = { ...taskCommand(input), decision };
  // Undefined and null differ here. Leaving the choice out calls the plain procedure; null calls
  // the workspace one with workspace_choice null. Replacing this test with a check for a falsy
  // value would send null down the wrong path.
  if (workspaceChoice === undefined) return sendTaskCommand(transport, 'resolve_task_share', command, signal);
  const withWorkspace = { ...command, workspace_choice: workspaceChoice };
  return sendTaskCommand(transport, 'resolve_task_share_workspace', withWorkspace, signal);
}

/**
 * Accepts whole numbers from 0 up to and including the limit, or null. Anything else throws the
 * schema's own error.
 */
const RetryRemainingSchema = z.int().min(0).max(MAX_TASK_RETRY_LIMIT).nullable();

export async function loadTaskRetryRemaining(
  transport: CloudTransport,
  organizationId: string,
  taskId: string,
): Promise<number | null> {
  const input = { target_organization_id: organizationId, target_task_id: taskId };
  return RetryRemainingSchema.parse(await transport.rpc('get_task_retry_remaining', input));
}

export interface RetryReduction extends TaskCommand {
  readonly organizationId: string;
  readonly remaining: number;
}

export async function reduceTaskRetries(
  transport: CloudTransport,
  input: RetryReduction,
): Promise<TaskRecord> {
  const { organizationId, remaining } = input;
  const command = { ...taskCommand(input), target_organization_id: organizationId, remaining };
  const task = await sendTaskCommand(transport, 'reduce_task_retries', command);
  // Compares the returned task with the one asked for. This happens after the command was
  // answered, so the error does not mean that the retries are unchanged.
  if (task.organizationId === organizationId && task.id === input.taskId) return task;
  throw new CloudSupabaseError('permission_denied', 'Task scope is invalid.');
}

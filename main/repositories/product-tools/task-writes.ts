/*
 * Sends the writes that agents make to tasks through remote procedures and answers each with the
 * checked task, its revision and its audit event. All of them pass through one sender, which
 * repeats a call whose outcome is unknown and relies on the idempotency key, sent as
 * `command_key`, to keep the repeat from doing the work twice. The reply is then parsed, and its
 * task is compared with the organization and, for an existing task, the id that the caller named.
 * Where a procedure is not given the organization, a scope read has to succeed before the write
 * goes out.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { DatabaseTaskStatus } from '../../contracts/work-items/records.ts';
import { loadTask } from '../collaboration/tasks.ts';
import { mapTask, type TaskRecord } from '../mappers/task.ts';
import { checkedProjectId } from '../shared/argument-checks.ts';
import { checkedReply } from '../shared/replies.ts';
import { positiveRevision, taskRowSchema } from '../shared/row-schemas.ts';
import { asJsonObject, invalidRow } from '../shared/row-values.ts';

/**
 * The object is strict, so an unexpected key fails the whole reply. `value` and `reviewSubmission`
 * stay unknown at this stage because `mapMutationResult` checks them afterwards, each with its own
 * message.
 */
const CommandResultSchema = z.strictObject({
  auditEventId: UuidSchema,
  replayed: z.boolean(),
  revision: positiveRevision,
  value: z.unknown(),
  reviewSubmission: z.unknown().optional(),
});

/**
 * Unlike the envelope this object is not strict: further keys are dropped from the parsed reviewer
 * instead of failing it. The email is checked for its length only, not for its form.
 */
const ReviewerSchema = z.object({ name: z.string().min(1).max(512), email: z.string().min(1).max(320) });

export interface ProductCommandResult {
  readonly value: TaskRecord;
  readonly revision: number;
  readonly auditEventId: string;
  /** True when this is the saved answer to an earlier call of the same key. */
  readonly replayed: boolean;
  /** Who got a finished run to review. */
  readonly reviewSubmission?: z.infer<typeof ReviewerSchema>;
}

/**
 * Checks the reply from the outside in: first the envelope, then the task row inside it, then the
 * optional reviewer. A failure at any layer throws, so a caller never gets a half-checked result.
 */
export function mapMutationResult(reply: unknown): ProductCommandResult {
  const { auditEventId, replayed, revision, value, reviewSubmission } = checkedReply(
    CommandResultSchema,
    asJsonObject(reply, 'Product MCP command result'),
    'Product MCP command result is malformed.',
  );
  const row = asJsonObject(value, 'Product MCP command task');
  // Answers that were saved long ago lack what tasks learned since.
  const whole = replayed ? { archived_at: null, ...row } : row;
  // The default for `archived_at` stands before the spread, so a saved row that has its own value
  // keeps it. A fresh row gets no default and must satisfy the schema as it came.
  const task = mapTask(checkedReply(taskRowSchema, whole, 'Product MCP command task is malformed.'));
  // The revision stands both in the envelope and in the task row. An envelope that says 8 around a
  // task at 7 is refused, since a caller could not tell which of the two to expect in its next
  // write.
  if (task.revision !== revision) invalidRow('Product MCP command revision is inconsistent.');
  const result = { value: task, revision, auditEventId, replayed };
  // Without a reviewer the key is left out altogether, rather than being present with the value
  // undefined.
  if (reviewSubmission === undefined) return result;
  const reviewer = asJsonObject(reviewSubmission, 'Task reviewer');
  const unavailable = 'Task reviewer is unavailable';
  return { ...result, reviewSubmission: checkedReply(ReviewerSchema, reviewer, unavailable) };
}

/**
 * These are compared with the whole error message, not searched for within it. They are tested
 * before the error code, so a match is reported as unconfirmed at once and leads to no second
 * call.
 */
const UNCONFIRMED = ['task_command_receipt_expired', 'task_command_result_unavailable'];

/**
 * Sends a write, once more when its outcome is unknown: the backend carries out one key once. What stays
 * unknown is reported as such, so that no agent takes it for a refusal and does the work again.
 */
async function taskMutationRpc(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  signal?: AbortSignal,
): Promise<ProductCommandResult> {
  // The copy is taken before the first await. If the caller changes its object while the first
  // call is under way, the repeat still sends the same content under the same key.
  const sent = structuredClone(input);
  // Keeps the original failure as the cause, while callers see the one code `unavailable` for
  // every unknown outcome.
  const unconfirmed = (cause: unknown) =>
    new CloudSupabaseError('unavailable', 'The task write is unconfirmed.', { cause });
  let reply: unknown;
  try {
    reply = await transport.rpc(procedure, sent, signal);
  } catch (error) {
    // Errors of another class say nothing about the outcome that this code can read, so they pass
    // through unchanged and are not repeated.
    if (!(error instanceof CloudSupabaseError)) throw error;
    if (UNCONFIRMED.includes(error.message)) throw unconfirmed(error);
    // Only `unavailable` leaves the outcome open. Any other code is handed on as it is, without a
    // repeat.
    if (error.code !== 'unavailable') throw error;
    // An aborted caller wants no second call, but the first may already have been carried out, so
    // this too counts as unconfirmed.
    if (signal?.aborted) throw unconfirmed(error);
    // There is one repeat and no more. Whatever goes wrong with it becomes unconfirmed, even a
    // plain refusal, because that refusal does not tell whether the first call took effect.
    reply = await transport.rpc(procedure, sent, signal).catch((again: unknown) => {
      throw unconfirmed(again);
    });
    // What the backend replays here is this call's own write: its caller gets the answer for the first time.
    return { ...mapMutationResult(reply), replayed: false };
  }
  // The mapping stands outside the try block, so a malformed reply is thrown as such and never
  // causes another send.
  return mapMutationResult(reply);
}

/** A write to one task of the organization, answered with that task. */
async function mutateOwnTask(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  organizationId: string,
  taskId: string,
  signal?: AbortSignal,
): Promise<ProductCommandResult> {
  // The comparison comes after the write. A mismatch withholds the answer from the caller, but
  // does not undo what the procedure did.
  const result = await taskMutationRpc(transport, procedure, input, signal);
  if (result.value.organizationId === organizationId && result.value.id === taskId) return result;
  return invalidRow('Product MCP command crossed its tenant boundary.');
}

/** For procedures that take no organization: a task of another one is never written to. */
async function assertTaskScope(
  transport: CloudTransport,
  organizationId: string,
  taskId: string,
  signal?: AbortSignal,
): Promise<void> {
  // A task that cannot be loaded within this organization gives the same `not_found`, whether it
  // is absent or belongs elsewhere.
  if (await loadTask(transport, organizationId, taskId, signal)) return;
  throw new CloudSupabaseError('not_found', 'Task was not found in the active organization.');
}

export interface AgentTaskCreation {
  readonly definition: PlainRecord;
  readonly idempotencyKey: string;
  /**
   * Undefined selects the procedure that takes no project.
   */
  readonly projectId?: string | undefined;
}

export async function createTask(
  transport: CloudTransport,
  organizationId: string,
  { definition, idempotencyKey, projectId }: AgentTaskCreation,
  signal?: AbortSignal,
): Promise<ProductCommandResult> {
  const task = {
    target_organization_id: organizationId,
    definition: asJsonObject(definition, 'Task definition'),
    resolved_workspace: null,
    command_key: idempotencyKey,
  };
  // `checkedProjectId` runs while the arguments are being built, so a bad project id fails before
  // anything is sent.
  const result = await (projectId === undefined
    ? taskMutationRpc(transport, 'create_agent_task', task, signal)
    : taskMutationRpc(
        transport,
        'create_agent_task_in_project',
        { ...task, target_project_id: checkedProjectId(projectId) },
        signal,
      ));
  const { value } = result;
  // A new task has no known id to compare, so its organization, its lack of a workflow and its
  // project are checked instead. With project A requested, an answer naming project B fails, while
  // one without a project passes, because `??` puts A in its place. With no project requested,
  // whatever project the answer names is accepted.
  const isStandalone =
    value.organizationId === organizationId &&
    value.workflowId === null &&
    (projectId === undefined || (value.projectId ?? projectId) === projectId);
  return isStandalone ? result : invalidRow('Task creation crossed its standalone scope.');
}

export interface AgentTaskUpdate {
  readonly taskId: string;
  /** What the agent saw in the fields that it changes. */
  readonly base: PlainRecord;
  readonly patch: PlainRecord;
  readonly idempotencyKey: string;
}

export async function updateTask(
  transport: CloudTransport,
  organizationId: string,
  { taskId, base, patch, idempotencyKey }: AgentTaskUpdate,
  signal?: AbortSignal,
): Promise<ProductCommandResult> {
  // No expected revision goes along here. The observed values in `base_values` travel beside the
  // patch instead.
  const update = {
    target_organization_id: organizationId,
    target_task_id: taskId,
    base_values: asJsonObject(base, 'Observed task fields'),
    patch: asJsonObject(patch, 'Task patch'),
    resolved_workspace: null,
    command_key: idempotencyKey,
  };
  const result = await taskMutationRpc(transport, 'update_agent_task_v2', update, signal);
  const { value } = result;
  // This does not go through `mutateOwnTask`, because it also demands that the task belongs to no
  // workflow.
  if (value.organizationId === organizationId && value.id === taskId && value.workflowId === null) {
    return result;
  }
  return invalidRow('Task update crossed its standalone scope.');
}

export interface TaskWakeUp {
  readonly taskId: string;
  readonly launchId: string;
  readonly delaySeconds: number;
  readonly reason: string;
  readonly idempotencyKey: string;
}

/**
 * The organization is part of the input, so no scope read comes first. The delay and the reason
 * are passed on without a range check.
 */
export function retryTaskIn(
  transport: CloudTransport,
  organizationId: string,
  input: TaskWakeUp,
  signal?: AbortSignal,
): Promise<ProductCommandResult> {
  const { taskId } = input;
  const wakeUp = {
    target_organization_id: organizationId,
    target_task_id: taskId,
    launch_id: input.launchId,
    delay_seconds: input.delaySeconds,
    reason: input.reason,
    command_key: input.idempotencyKey,
  };
  return mutateOwnTask(transport, 'retry_task_in', wakeUp, organizationId, taskId, signal);
}

export interface TaskRunCompletion {
  readonly taskId: string;
  readonly launchId: string;
  /** The next step that a deciding task chose. Any other task ignores whatever stands here. */
  readonly outputId?: unknown;
  readonly handoff?: { readonly summary: string | null; readonly files: readonly string[] } | undefined;
  readonly idempotencyKey: string;
}

export function completeTaskRun(
  transport: CloudTransport,
  organizationId: string,
  { taskId, launchId, outputId, handoff, idempotencyKey }: TaskRunCompletion,
  signal?: AbortSignal,
): Promise<ProductCommandResult> {
  // An undefined `outputId` leaves the key out, whereas null is sent as null.
  const completion = {
    target_organization_id: organizationId,
    target_task_id: taskId,
    launch_id: launchId,
    command_key: idempotencyKey,
    ...(outputId !== undefined && { output_id: outputId }),
  };
  // Spreading false, null or undefined adds nothing, so only the parts with content remain. `{
  // summary: null, files: ['a.md'] }` becomes `{ files: ['a.md'] }`, and `{ summary: null, files:
  // [] }` becomes an empty object.
  const handed = {
    ...(handoff && handoff.summary !== null && { summary: handoff.summary }),
    ...(handoff && handoff.files.length > 0 && { files: handoff.files }),
  };
  // An empty hand-off counts as none and takes the v2 procedure, whose input has no `handoff` key.
  // One remaining part is enough for v3.
  const [procedure, input] =
    Object.keys(handed).length === 0
      ? ['complete_workflow_task_run_v2', completion]
      : ['complete_workflow_task_run_v3', { ...completion, handoff: handed }];
  return mutateOwnTask(transport, procedure, input, organizationId, taskId, signal);
}

export interface AgentStatusChange {
  readonly taskId: string;
  readonly status: DatabaseTaskStatus;
  readonly launchId?: string | undefined;
  readonly expectedRevision: number;
  readonly idempotencyKey: string;
}

export async function setTaskStatus(
  transport: CloudTransport,
  organizationId: string,
  { taskId, status, launchId, expectedRevision, idempotencyKey }: AgentStatusChange,
  signal?: AbortSignal,
): Promise<ProductCommandResult> {
  // The input built below does not name the organization, so this read must come first and
  // succeed.
  await assertTaskScope(transport, organizationId, taskId, signal);
  const command = {
    command_key: idempotencyKey,
    expected_revision: expectedRevision,
    target_task_id: taskId,
  };
  // A run is completed only when the status is `completed` and a launch is given; that procedure
  // then needs no target status. In every other case the status is set by hand and a given
  // `launchId` is not sent.
  const [procedure, input] =
    status === 'completed' && launchId !== undefined
      ? ['complete_task_run_command_result', { launch_id: launchId, ...command }]
      : ['set_manual_task_status_command_result', { ...command, target_status: status }];
  return mutateOwnTask(transport, procedure, input, organizationId, taskId, signal);
}

export interface TaskSkip {
  readonly taskId: string;
  readonly expectedRevision: number;
  readonly reason: string;
  readonly outputId?: string | undefined;
  /** The agent's own run, which then ends well. */
  readonly launchId?: string | undefined;
  readonly idempotencyKey: string;
}

export async function skipTask(
  transport: CloudTransport,
  organizationId: string,
  { taskId, expectedRevision, reason, outputId, launchId, idempotencyKey }: TaskSkip,
  signal?: AbortSignal,
): Promise<ProductCommandResult> {
  // The organization is missing from the skip as well, so the same read guards it.
  await assertTaskScope(transport, organizationId, taskId, signal);
  // The optional ids are left out when undefined, so the procedure sees no empty keys.
  const skip = {
    target_task_id: taskId,
    expected_revision: expectedRevision,
    command_key: idempotencyKey,
    reason,
    ...(outputId !== undefined && { output_id: outputId }),
    ...(launchId !== undefined && { launch_id: launchId }),
  };
  const procedure = 'skip_workflow_task_command_result';
  return mutateOwnTask(transport, procedure, skip, organizationId, taskId, signal);
}

export interface AgentComment {
  readonly taskId: string;
  readonly body: string;
  readonly attachmentReservationIds: readonly string[];
  readonly idempotencyKey: string;
}

export async function addTaskComment(
  transport: CloudTransport,
  organizationId: string,
  { taskId, body, attachmentReservationIds, idempotencyKey }: AgentComment,
  signal?: AbortSignal,
): Promise<ProductCommandResult> {
  // The comment names its task but no organization, hence the read before it. It carries no
  // expected revision, unlike a status change or a skip.
  await assertTaskScope(transport, organizationId, taskId, signal);
  const comment = {
    attachment_reservation_ids: attachmentReservationIds,
    command_key: idempotencyKey,
    comment_body: body,
    target_task_id: taskId,
  };
  const procedure = 'add_task_agent_comment_result';
  // The answer is the commented task, not the comment, so the usual comparison of organization and
  // id applies.
  return mutateOwnTask(transport, procedure, comment, organizationId, taskId, signal);
}

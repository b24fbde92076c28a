/*
 * Saves a task's definition and turns the reply into typed records. saveTaskDefinition picks the
 * procedure, sends the patch and gives the reply to parseTaskDefinitionSaveResult, which tests its
 * size, then its form, then its scope. A reply of the right form is still refused when its parts
 * do not belong to one task or to the command that was sent. A malformed one is reported by known
 * field names and issue codes, without its values.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import { isUuid, UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { TaskStatus } from '../../contracts/work-items/records.ts';
import { mapTask, type TaskRecord } from '../mappers/task.ts';
import {
  mapWorkflow,
  mapWorkflowMembership,
  type WorkflowMembership,
  type WorkflowRecord,
} from '../mappers/workflow.ts';
import { invalidArgument } from '../shared/replies.ts';
import {
  savedTaskRowSchema,
  shownStatus,
  taskDatabaseStatusSchema,
  workflowMembershipRowSchema,
  workflowRowSchema,
} from '../shared/row-schemas.ts';
import { asJsonObject, invalidRow } from '../shared/row-values.ts';

/**
 * Compared with the length of the JSON text, so it counts UTF-16 code units and not bytes:
 * 3,145,728 at most.
 */
const MAX_REPLY_LENGTH = 3 * 1024 * 1024;
const MAX_REPORTED_ISSUES = 8;

export interface TaskDefinitionSave {
  readonly organizationId: string;
  /** Null, like the revision, to create a task. */
  readonly taskId: string | null;
  readonly expectedRevision: number | null;
  readonly idempotencyKey: string;
  /** Where a new task goes. */
  readonly projectId?: string | undefined;
  readonly patch: PlainRecord;
}

/**
 * Strict at the top level: an unknown key or a version other than 2 fails the whole reply. The
 * limit of five people matches the five person fields that isConsistent looks at.
 */
const SaveEnvelopeSchema = z.strictObject({
  version: z.literal(2),
  committedTask: savedTaskRowSchema,
  task: savedTaskRowSchema,
  workflow: workflowRowSchema.nullable(),
  membership: workflowMembershipRowSchema.nullable(),
  dependencies: z
    .array(
      z.strictObject({
        id: UuidSchema,
        title: z.string().max(512),
        status: taskDatabaseStatusSchema,
        outcomeKey: z.literal('completed').nullable(),
      }),
    )
    .max(200),
  dependenciesSatisfied: z.boolean(),
  canDirectReopen: z.boolean(),
  canCascadeReopen: z.boolean(),
  people: z.array(z.strictObject({ id: UuidSchema, name: z.string().max(512) })).max(5),
  auditEventId: UuidSchema,
  replayed: z.boolean(),
});
type SaveEnvelope = z.infer<typeof SaveEnvelopeSchema>;

/**
 * The omitted fields return below in mapped form; the others, such as replayed and auditEventId,
 * pass through as parsed.
 */
export interface TaskDefinitionSaveResult extends Omit<
  SaveEnvelope,
  'task' | 'committedTask' | 'workflow' | 'membership' | 'dependencies'
> {
  /** The task as it is now, which is newer than the committed one only after a replay. */
  readonly task: TaskRecord;
  readonly committedTask: TaskRecord;
  readonly workflow: WorkflowRecord | null;
  readonly membership: WorkflowMembership | null;
  /** The tasks that feed this one. */
  readonly dependencies: readonly {
    readonly id: string;
    readonly title: string;
    readonly status: TaskStatus;
    readonly outcomeKey: 'completed' | null;
  }[];
}

export async function saveTaskDefinition(
  transport: CloudTransport,
  input: TaskDefinitionSave,
  signal?: AbortSignal,
): Promise<TaskDefinitionSaveResult> {
  const { organizationId, taskId } = input;
  const command = {
    target_organization_id: organizationId,
    target_task_id: taskId,
    expected_revision: input.expectedRevision,
    patch: asJsonObject(input.patch, 'Task definition patch'),
    command_key: input.idempotencyKey,
  };
  // A project given for an existing task is ignored, and the plain procedure is called. Only a
  // null taskId with a project leads to the in-project one.
  const projectId = taskId === null ? input.projectId : undefined;
  if (projectId === undefined) {
    const reply = await transport.rpc('save_task_definition_v2', command, signal);
    return parseTaskDefinitionSaveResult(reply, organizationId, taskId);
  }
  if (!isUuid(projectId)) throw invalidArgument('Task project is invalid.');
  const inProject = { ...command, target_project_id: projectId };
  const reply = await transport.rpc('save_task_definition_v2_in_project', inProject, signal);
  const result = parseTaskDefinitionSaveResult(reply, organizationId, taskId);
  // A task that reports no project counts as a match; one that reports a different project is
  // refused.
  if ((result.task.projectId ?? projectId) !== projectId) {
    invalidRow('Task creation crossed its project scope.');
  }
  return result;
}

export function parseTaskDefinitionSaveResult(
  reply: unknown,
  organizationId: string,
  taskId: string | null,
): TaskDefinitionSaveResult {
  // JSON.stringify gives undefined for undefined, which has no length, so a missing reply is
  // measured as null and then fails the schema. Size comes first to spare the schema an oversized
  // reply.
  if (JSON.stringify(reply ?? null).length > MAX_REPLY_LENGTH) {
    invalidRow('Task save result exceeds its size limit.');
  }
  const { success, data, error } = SaveEnvelopeSchema.safeParse(reply);
  if (!success) {
    // The cause holds the shortened issues in place of the Zod error, whose messages and paths
    // could repeat keys from the reply.
    throw new CloudSupabaseError('unavailable', 'Task save result is malformed.', {
      providerCode: 'task_save_result_invalid',
      cause: new Error(`Task save validation: ${JSON.stringify(describeIssues(error))}`),
    });
  }
  // Null stays null for the workflow and the membership, and each dependency's database status
  // becomes the one that is shown.
  const result = {
    ...data,
    task: mapTask(data.task),
    committedTask: mapTask(data.committedTask),
    workflow: data.workflow && mapWorkflow(data.workflow),
    membership: data.membership && mapWorkflowMembership(data.membership),
    dependencies: data.dependencies.map((task) => ({ ...task, status: shownStatus(task.status) })),
  };
  // For a new task, taskId is null and the identity cannot be compared, so the organization and
  // the consistency check carry the proof. A reply without a membership passes that part.
  const inScope =
    result.task.organizationId === organizationId &&
    (taskId === null || result.task.id === taskId) &&
    (data.membership?.organization_id ?? organizationId) === organizationId &&
    isConsistent(result);
  return inScope ? result : invalidRow('Task save result crossed its command scope.');
}

/** True when everything around the task belongs to it. */
function isConsistent(result: TaskDefinitionSaveResult): boolean {
  // A replay may return a task that has moved on: committed at revision 4 and now at 6 passes when
  // replayed is true and fails when it is false. A revision below the committed one fails either
  // way.
  const { task, committedTask, workflow, membership, replayed } = result;
  const named = [
    task.ownerId,
    task.reviewerId,
    task.reviewedBy,
    task.sharingSenderId,
    task.sharingRecipientId,
  ];
  // A dependency is accepted only if one of the task's input connections starts from it. The
  // reverse is not required, so a connection may lack an entry.
  const sources = new Set(task.inputConnections.map(({ fromTaskId }) => fromTaskId));
  return (
    committedTask.organizationId === task.organizationId &&
    committedTask.id === task.id &&
    (replayed ? task.revision >= committedTask.revision : task.revision === committedTask.revision) &&
    (!workflow || (workflow.id === task.workflowId && workflow.organizationId === task.organizationId)) &&
    (!membership || membership.workflowId === task.workflowId) &&
    result.people.every(({ id }) => named.includes(id)) &&
    result.dependencies.every(({ id }) => sources.has(id))
  );
}

/**
 * Field names that this code itself defines and may therefore print. A new nested field shows as
 * '?' in errors until its name is added here.
 */
const KNOWN_NAMES: ReadonlySet<PropertyKey> = new Set([
  ...Object.keys(savedTaskRowSchema.shape),
  ...Object.keys(SaveEnvelopeSchema.shape),
  'from_task_id',
  'required',
  'x',
  'y',
  'name',
  'role',
  'user_id',
  'outcomeKey',
]);

/** Names where a reply broke its form. Neither its values nor keys of its own may reach a log. */
function describeIssues({ issues }: z.ZodError) {
  // Reports at most eight issues. The path ['dependencies', 3, 'outcomeKey'] becomes
  // 'dependencies.[].outcomeKey', and a part that is not known becomes '?'. Messages are left out
  // because they can quote the reply.
  return issues.slice(0, MAX_REPORTED_ISSUES).map(({ path, code }) => ({
    path: path
      .map((part) => (typeof part === 'number' ? '[]' : KNOWN_NAMES.has(part) ? String(part) : '?'))
      .join('.'),
    code,
  }));
}

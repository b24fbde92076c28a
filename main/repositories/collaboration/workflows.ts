/*
 * Lists, loads and changes workflows over the cloud transport: table reads give full records,
 * server functions give summaries, task lists and command results. Replies are checked against a
 * schema or as rows before they are mapped, and one bad entry fails the whole call, except for an
 * unreadable unified workspace. Commands on an existing workflow share three arguments: its id,
 * the revision the caller expects and an idempotency key. How a command's reply is read depends on
 * its shape, which is a result envelope, a bare row, a list of memberships or a lifecycle result.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { TASK_RUN_STATUSES } from '../../contracts/work-items/task-constants.ts';
import { DateOnlySchema, OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import {
  workflowUnifiedWorkspace,
  type WorkspaceSelection,
} from '../../contracts/work-items/execution-preferences.ts';
import {
  ACCESS_ROLES,
  DATABASE_EXECUTION_TYPES,
  TASK_PRIORITIES,
  type AccessRole,
} from '../../contracts/work-items/records.ts';
import { mapExecutionType } from '../mappers/task.ts';
import {
  mapWorkflow,
  mapWorkflowMembership,
  type WorkflowMembership,
  type WorkflowRecord,
} from '../mappers/workflow.ts';
import { WORKFLOW_COLUMNS } from '../shared/columns.ts';
import {
  assertPageLimit,
  decodeCursor,
  encodeCursor,
  readPage,
  type Page,
  type PageRequest,
} from '../shared/paging.ts';
import { asRow, asRows, checkedReply } from '../shared/replies.ts';
import {
  positiveRevision,
  shownStatus,
  taskDatabaseStatusSchema,
  uuidOrNull,
  wholeCount,
} from '../shared/row-schemas.ts';
import { invalidRow } from '../shared/row-values.ts';
import { mapWorkflowCommandResult } from './workflow-results.ts';
import { equals, readOne } from '../shared/reads.ts';

/**
 * A reply with more tasks than this fails the schema as a whole; it is not cut to length.
 */
const MAX_LISTED_TASKS = 500;

/** "viewer" lists what "active" does. */
export type WorkflowLifecycle = 'active' | 'viewer' | 'completed' | 'archived';

export function listWorkflows(
  transport: CloudTransport,
  organizationId: string,
  lifecycle: WorkflowLifecycle,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<WorkflowRecord>> {
  // Builds a filter on whether a date column is empty. For "completed" the two filters become
  // `archived_at is null` and `completed_at not.is null`; for "active" and "viewer" both columns
  // must be null. "archived" asks only for a set `archived_at`, so a workflow that was completed
  // before it was archived is listed there and not under "completed".
  const isNull = (column: string, empty: boolean) =>
    ({ column, operator: empty ? 'is' : 'not.is', value: null }) as const;
  return readPage(
    transport,
    {
      table: 'workflows',
      columns: WORKFLOW_COLUMNS,
      filters: [
        equals('organization_id', organizationId),
        isNull('archived_at', lifecycle !== 'archived'),
        ...(lifecycle === 'archived' ? [] : [isNull('completed_at', lifecycle !== 'completed')]),
      ],
      orderColumn: 'updated_at',
      map: mapWorkflow,
    },
    page,
    signal,
  );
}

export async function loadWorkflow(
  transport: CloudTransport,
  organizationId: string,
  workflowId: string,
  signal?: AbortSignal,
): Promise<WorkflowRecord | null> {
  // The organization is part of the filter, so an id that belongs to another organization matches
  // no row here.
  return readOne(
    transport,
    {
      table: 'workflows',
      columns: WORKFLOW_COLUMNS,
      filters: [equals('organization_id', organizationId), equals('id', workflowId)],
      map: mapWorkflow,
    },
    signal,
  );
}

const dateTimeOrNull = OffsetDateTimeSchema.nullable();

/**
 * Not strict, unlike the command schemas: keys that are not named here are dropped instead of
 * refused. A reply without `member_count` or `member_ids` still passes and gets 0 and an empty
 * list. At most two member ids are accepted, so `member_count` can be larger than the length of
 * `member_ids` and must not be derived from it. The final check refuses a count such as 5 final
 * tasks out of 4.
 */
const summarySchema = z
  .object({
    workflow: z.object({
      id: UuidSchema,
      organization_id: UuidSchema,
      title: z.string().max(512),
      description: z.string().max(32_768).nullable(),
      revision: positiveRevision,
      graph_revision: positiveRevision,
      archived_at: dateTimeOrNull,
      completed_at: dateTimeOrNull,
      archived_by: uuidOrNull,
      completed_by: uuidOrNull,
      created_at: OffsetDateTimeSchema,
      updated_at: OffsetDateTimeSchema,
      project_id: UuidSchema.nullish(),
    }),
    total_task_count: wholeCount,
    final_task_count: wholeCount,
    member_role: z.enum(ACCESS_ROLES).nullable(),
    member_count: wholeCount.default(0),
    member_ids: z.array(UuidSchema).max(2).default([]),
    unified_workspace: z.unknown().optional(),
  })
  .refine((summary) => summary.final_task_count <= summary.total_task_count);

const SummariesSchema = z.array(summarySchema);

export type WorkflowSummary = ReturnType<typeof mapSummary>;

/**
 * A null or missing `project_id` spreads to nothing, so `projectId` is then absent from the
 * record, not null. A null description becomes an empty string. The summary schema has no lineage
 * field, so `sourceLineage` is null here whatever the workflow holds.
 */
function mapSummary(summary: z.infer<typeof summarySchema>) {
  const { workflow } = summary;
  return {
    totalTaskCount: summary.total_task_count,
    finalTaskCount: summary.final_task_count,
    memberRole: summary.member_role,
    memberCount: summary.member_count,
    memberIds: summary.member_ids,
    unifiedWorkspace: readWorkspace(summary.unified_workspace),
    workflow: {
      ...(workflow.project_id && { projectId: workflow.project_id }),
      id: workflow.id,
      organizationId: workflow.organization_id,
      title: workflow.title,
      description: workflow.description ?? '',
      revision: workflow.revision,
      graphRevision: workflow.graph_revision,
      archivedAt: workflow.archived_at,
      archivedBy: workflow.archived_by,
      completedAt: workflow.completed_at,
      completedBy: workflow.completed_by,
      sourceLineage: null,
      createdAt: workflow.created_at,
      updatedAt: workflow.updated_at,
    },
  };
}

/** A folder that cannot be read must not take the whole list with it. */
function readWorkspace(workspace: unknown): WorkspaceSelection | null {
  try {
    return workflowUnifiedWorkspace({ unified_workspace: workspace });
  } catch {
    return null;
  }
}

export async function listWorkflowSummaries(
  transport: CloudTransport,
  organizationId: string,
  lifecycle: WorkflowLifecycle,
  page: PageRequest,
  signal?: AbortSignal,
  projectId?: string,
): Promise<Page<WorkflowSummary>> {
  // The limit and the cursor are read before the request is built, so a throw from either means
  // that nothing was sent.
  const limit = assertPageLimit(page.limit);
  const after = decodeCursor(page.after);
  const query = {
    p_organization_id: organizationId,
    p_lifecycle: lifecycle,
    p_limit: limit,
    p_after_updated_at: after?.value ?? null,
    p_after_id: after?.id ?? null,
  };
  // `p_project_id` goes only to the v2 function, and only when the caller names a project. An
  // undefined project therefore means no project filter, and the first function is called without
  // that argument.
  const reply = await (projectId === undefined
    ? transport.rpc('list_workflow_summaries', query, signal)
    : transport.rpc('list_workflow_summaries_v2', { ...query, p_project_id: projectId }, signal));
  const malformed = 'Workflow summary data is malformed.';
  const summaries = checkedReply(SummariesSchema, reply, malformed);
  // A single row of another organization, or one row more than was asked for, refuses the whole
  // page. Dropping such rows instead would upset the count on which the next cursor depends.
  const isOwn = summaries.every(({ workflow }) => workflow.organization_id === organizationId);
  if (!isOwn || summaries.length > limit) invalidRow(malformed);
  // Only a full page can have a successor. With a limit of 20, twenty rows give a cursor from the
  // twentieth and nineteen give null. When exactly twenty exist, the caller gets a cursor and then
  // an empty last page, whose own cursor is null. The cursor carries the id beside `updated_at`,
  // because two workflows may share the same time.
  const last = summaries.length === limit ? summaries.at(-1)?.workflow : undefined;
  return {
    items: summaries.map(mapSummary),
    nextCursor: last ? encodeCursor({ id: last.id, value: last.updated_at }) : null,
  };
}

/**
 * The reply repeats the organization and workflow it is about, which lets the caller below compare
 * them with what it asked for. `run_status` and `execution_error` may be null or missing
 * altogether, and the mapping keeps those two cases apart.
 */
const ListedTasksSchema = z.object({
  organization_id: UuidSchema,
  workflow_id: UuidSchema,
  tasks: z
    .array(
      z.object({
        id: UuidSchema,
        revision: positiveRevision,
        title: z.string().max(512),
        description: z.string().max(32_768).nullable(),
        instructions: z.string().max(131_072).nullable(),
        status: taskDatabaseStatusSchema,
        run_status: z.enum(TASK_RUN_STATUSES).nullish(),
        execution_error: z.string().max(96).nullish(),
        execution_type: z.enum(DATABASE_EXECUTION_TYPES),
        priority: z.enum(TASK_PRIORITIES),
        owner_id: UuidSchema,
        due_on: DateOnlySchema.nullable(),
      }),
    )
    .max(MAX_LISTED_TASKS),
});

export type WorkflowListTask = ReturnType<typeof mapListedTask>;

/**
 * A missing `run_status` leaves `runStatus` out of the result, while a null one is passed on as
 * null; `executionError` works the same way. Description and instructions lose that difference, as
 * null becomes an empty string.
 */
function mapListedTask(task: z.infer<typeof ListedTasksSchema>['tasks'][number]) {
  return {
    id: task.id,
    revision: task.revision,
    title: task.title,
    description: task.description ?? '',
    instructions: task.instructions ?? '',
    status: shownStatus(task.status),
    ...(task.run_status !== undefined && { runStatus: task.run_status }),
    ...(task.execution_error !== undefined && { executionError: task.execution_error }),
    executionType: mapExecutionType(task.execution_type, 'execution_type'),
    priority: task.priority,
    ownerId: task.owner_id,
    dueOn: task.due_on,
  };
}

/** Null when the member may not read the workflow. */
export async function loadWorkflowListTasks(
  transport: CloudTransport,
  organizationId: string,
  workflowId: string,
  signal?: AbortSignal,
): Promise<readonly WorkflowListTask[] | null> {
  const input = { p_organization_id: organizationId, p_workflow_id: workflowId };
  // An undefined reply is folded into null, so both end in the "may not read" answer below and
  // never reach the schema, which would refuse them as malformed.
  const reply = (await transport.rpc('load_workflow_list_tasks', input, signal)) ?? null;
  if (reply === null) return null;
  const malformed = 'Workflow task list data is malformed.';
  const list = checkedReply(ListedTasksSchema, reply, malformed);
  // Both ids must match, so tasks of another workflow in the same organization are refused too.
  if (list.organization_id !== organizationId || list.workflow_id !== workflowId) invalidRow(malformed);
  return list.tasks.map(mapListedTask);
}

/** What every command on a workflow names. Sending the same key again answers the stored outcome. */
export interface WorkflowCommand {
  readonly workflowId: string;
  readonly expectedRevision: number;
  readonly idempotencyKey: string;
}

/**
 * Renames the shared command fields to the argument names of the server functions. It picks the
 * three fields by name, so whatever else a command holds, such as a patch or a role, must be added
 * by the function that sends it.
 */
const workflowCommand = ({ workflowId, expectedRevision, idempotencyKey }: WorkflowCommand) => ({
  command_key: idempotencyKey,
  expected_revision: expectedRevision,
  target_workflow_id: workflowId,
});

export interface NewWorkflow {
  readonly organizationId: string;
  readonly title: string;
  readonly description: string | null;
  readonly settings?: PlainRecord;
  readonly idempotencyKey: string;
}

export async function createWorkflow(
  transport: CloudTransport,
  workflow: NewWorkflow,
  signal?: AbortSignal,
): Promise<WorkflowRecord> {
  // A new workflow has no id or revision yet, so the shared command arguments do not fit and only
  // the idempotency key is common to both. Left-out settings are sent as an empty object, while a
  // null description goes out as null.
  const input = {
    command_key: workflow.idempotencyKey,
    target_organization_id: workflow.organizationId,
    workflow_description: workflow.description,
    workflow_settings: workflow.settings ?? {},
    workflow_title: workflow.title,
  };
  return mapWorkflow(asRow(await transport.rpc('create_workflow_command', input, signal)));
}

export interface WorkflowUpdate extends WorkflowCommand {
  readonly organizationId: string;
  readonly patch: PlainRecord;
}

export async function updateWorkflow(
  transport: CloudTransport,
  update: WorkflowUpdate,
  signal?: AbortSignal,
): Promise<WorkflowRecord> {
  const input = { ...workflowCommand(update), workflow_patch: update.patch };
  const reply = await transport.rpc('update_workflow_command_result', input, signal);
  const { workflow } = mapWorkflowCommandResult(reply, 'revision');
  // The arguments of this command name no organization, so the comparison is made on the workflow
  // that comes back, after the server has answered.
  if (workflow.organizationId === update.organizationId) return workflow;
  throw new CloudSupabaseError('permission_denied', 'Workflow organization is invalid.');
}

export interface WorkflowMemberChange extends WorkflowCommand {
  readonly userId: string;
  /** Null takes the member out. */
  readonly role: AccessRole | null;
}

export async function replaceWorkflowMember(
  transport: CloudTransport,
  change: WorkflowMemberChange,
  signal?: AbortSignal,
): Promise<WorkflowRecord> {
  // A null role is sent as it stands, because it is the value that asks for removal.
  const input = { ...workflowCommand(change), member_role: change.role, member_user_id: change.userId };
  const reply = await transport.rpc('replace_workflow_member_command_result', input, signal);
  // A change of members is checked against the workflow's own revision, not the graph's.
  return mapWorkflowCommandResult(reply, 'revision').workflow;
}

export interface WorkflowMembersChange extends WorkflowCommand {
  readonly members: readonly { readonly userId: string; readonly role: AccessRole }[];
}

export async function replaceWorkflowMembers(
  transport: CloudTransport,
  change: WorkflowMembersChange,
  signal?: AbortSignal,
): Promise<readonly WorkflowMembership[]> {
  // Each member is rebuilt from two fields, so extra properties on the caller's objects are not
  // sent.
  const members = change.members.map(({ role, userId }) => ({ role, user_id: userId }));
  const input = { ...workflowCommand(change), members };
  const reply = await transport.rpc('replace_workflow_members_command', input, signal);
  // This reply is a list of memberships without an envelope. It brings no new workflow revision,
  // so a caller that needs one for its next command has to get it elsewhere.
  return asRows(reply).map(mapWorkflowMembership);
}

/**
 * The keys are already in camelCase, so the checked reply is returned without a mapping step. It
 * holds the state after the change but no title or other content of the workflow.
 */
const LifecycleResultSchema = z.strictObject({
  id: UuidSchema,
  revision: positiveRevision,
  completedAt: dateTimeOrNull,
  archivedAt: dateTimeOrNull,
});
export type WorkflowLifecycleResult = z.infer<typeof LifecycleResultSchema>;

export interface WorkflowLifecycleChange extends WorkflowCommand {
  readonly organizationId: string;
  readonly action: 'complete' | 'archive' | 'restore';
}

export async function changeWorkflowLifecycle(
  transport: CloudTransport,
  change: WorkflowLifecycleChange,
  signal?: AbortSignal,
): Promise<WorkflowLifecycleResult> {
  const { organizationId, action } = change;
  const input = { ...workflowCommand(change), target_organization_id: organizationId, action };
  const reply = await transport.rpc('change_workflow_lifecycle_v2', input, signal);
  const malformed = 'Workflow lifecycle response is malformed.';
  const result = checkedReply(LifecycleResultSchema, reply, malformed);
  // The id must be that of the workflow the command named; a well-formed result for another one
  // counts as malformed.
  return result.id === change.workflowId ? result : invalidRow(malformed);
}

export interface WorkflowArchiving extends WorkflowCommand {
  /**
   * Sent to the server as given, so the same command serves both values.
   */
  readonly archived: boolean;
}

export async function setWorkflowArchived(
  transport: CloudTransport,
  change: WorkflowArchiving,
  signal?: AbortSignal,
): Promise<WorkflowRecord> {
  const input = { ...workflowCommand(change), archived: change.archived };
  return mapWorkflow(asRow(await transport.rpc('set_workflow_archived_command', input, signal)));
}

/**
 * Takes the bare command: there is no flag for the opposite direction as there is for archiving,
 * and `restore` is an action of the lifecycle command.
 */
export async function setWorkflowCompleted(
  transport: CloudTransport,
  change: WorkflowCommand,
  signal?: AbortSignal,
): Promise<WorkflowRecord> {
  const input = workflowCommand(change);
  return mapWorkflow(asRow(await transport.rpc('set_workflow_completed_command', input, signal)));
}

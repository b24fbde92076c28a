import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import { mapTask, type TaskPosition, type TaskRecord } from '../mappers/task.ts';
import { mapWorkflow, type WorkflowRecord } from '../mappers/workflow.ts';
import { checkedProjectId } from '../shared/argument-checks.ts';
import { asRow } from '../shared/replies.ts';
import { invalidRow, type JsonObject } from '../shared/row-values.ts';

interface TemplatePin {
  readonly organizationId: string;
  readonly templateId: string;
  readonly expectedTemplateRevision: number;
  readonly expectedTemplateContentHash: string;
  readonly idempotencyKey: string;
}

interface Materialization extends TemplatePin {
  readonly projectId?: string | undefined;
  /** What the template's variables stand for. */
  readonly variableValues?: Readonly<Record<string, string>> | undefined;
  readonly title: string;
}

const pin = (input: TemplatePin) => ({
  command_key: input.idempotencyKey,
  expected_template_content_hash: input.expectedTemplateContentHash,
  expected_template_revision: input.expectedTemplateRevision,
  target_template_id: input.templateId,
});

const pinnedMaterialization = (input: Materialization) => ({
  ...pin(input),
  ...(input.variableValues && { variable_values: input.variableValues }),
  target_organization_id: input.organizationId,
});

export interface WorkflowMaterialization extends Materialization {
  readonly description: string;
  readonly settings: JsonObject;
  /** Who gets the task of each node. */
  readonly nodeAssignments: readonly {
    readonly node_id: string;
    readonly owner_id: string;
    readonly reviewer_id: string | null;
  }[];
}

/** Starts a workflow from its template. */
export async function materializeWorkflowTemplate(
  transport: CloudTransport,
  input: WorkflowMaterialization,
  signal?: AbortSignal,
): Promise<WorkflowRecord> {
  const workflow = {
    ...pinnedMaterialization(input),
    node_assignments: input.nodeAssignments,
    workflow_description: input.description,
    workflow_settings: input.settings,
    workflow_title: input.title,
  };
  const { organizationId, projectId } = input;
  if (projectId === undefined) {
    return mapWorkflow(asRow(await transport.rpc('materialize_workflow_template', workflow, signal)));
  }
  const inProject = { ...workflow, target_project_id: checkedProjectId(projectId) };
  const reply = await transport.rpc('materialize_workflow_template_in_project', inProject, signal);
  return assertProjectScope(mapWorkflow(asRow(reply)), organizationId, projectId);
}

export interface TaskMaterialization extends Materialization {
  /** Null for a task outside any workflow. A workflow brings its own project. */
  readonly workflowId: string | null;
  readonly ownerId: string;
  readonly reviewerId: string | null;
  readonly scheduledFor: string | null;
  readonly dueOn: string | null;
  readonly canvasPosition: TaskPosition;
}

export async function materializeTaskTemplate(
  transport: CloudTransport,
  input: TaskMaterialization,
  signal?: AbortSignal,
): Promise<TaskRecord> {
  const { organizationId, projectId, workflowId } = input;
  const task = {
    ...pinnedMaterialization(input),
    target_workflow_id: workflowId,
    task_canvas_position: input.canvasPosition,
    task_due_on: input.dueOn,
    task_owner_id: input.ownerId,
    task_reviewer_id: input.reviewerId,
    task_scheduled_for: input.scheduledFor,
    task_title: input.title,
  };
  if (projectId === undefined || workflowId !== null) {
    return mapTask(asRow(await transport.rpc('materialize_task_template', task, signal)));
  }
  const inProject = { ...task, target_project_id: checkedProjectId(projectId) };
  const reply = await transport.rpc('materialize_task_template_in_project', inProject, signal);
  return assertProjectScope(mapTask(asRow(reply)), organizationId, projectId);
}

export function assertProjectScope<
  Item extends { readonly organizationId: string; readonly projectId?: string },
>(item: Item, organizationId: string, projectId: string): Item {
  if (item.organizationId === organizationId && (item.projectId ?? projectId) === projectId) return item;
  return invalidRow('Materialization crossed its project scope.');
}

export interface TemplateApplication extends TemplatePin {
  readonly taskId: string;
  readonly expectedTaskRevision: number;
}

/** Gives an existing task what its template says. */
export async function applyTaskTemplate(
  transport: CloudTransport,
  input: TemplateApplication,
  signal?: AbortSignal,
): Promise<TaskRecord> {
  const application = {
    ...pin(input),
    expected_task_revision: input.expectedTaskRevision,
    target_task_id: input.taskId,
  };
  const task = mapTask(asRow(await transport.rpc('apply_task_template_command', application, signal)));
  if (task.organizationId === input.organizationId) return task;
  throw new CloudSupabaseError('permission_denied', 'Task organization is invalid.');
}

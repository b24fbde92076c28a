/*
 * Reads, creates, updates and saves task and workflow templates, and picks the branch a workflow
 * template should start from. Reads share one table description per kind of template and differ in
 * the column they look up. Writes combine their ids and expected revisions with the shared content
 * fields, then pass through sendForTask or sendForWorkflow, which call the procedure and map the
 * returned row. Creating a workflow template in a project bypasses that helper, because the reply
 * must also be compared with the requested project.
 */
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { ExecutionType, TaskPriority } from '../../contracts/work-items/records.ts';
import {
  mapLibraryBranch,
  mapTaskTemplate,
  mapWorkflowTemplate,
  type LibraryBranch,
  type TaskTemplate,
  type WorkflowTemplate,
} from '../mappers/library.ts';
import { toDatabaseExecutionType } from '../mappers/task.ts';
import { checkedProjectId } from '../shared/argument-checks.ts';
import { BRANCH_COLUMNS, TASK_TEMPLATE_COLUMNS, WORKFLOW_TEMPLATE_COLUMNS } from '../shared/columns.ts';
import { asRow } from '../shared/replies.ts';
import { invalidRow, type JsonObject } from '../shared/row-values.ts';
import { loadBranch } from './branches.ts';
import { readDetail, readDetails } from './detail-reads.ts';
import { equals, organizationAndGlobal } from '../shared/reads.ts';

/**
 * Looks rows up by branch id unless a reader overrides idColumn.
 */
const taskTemplates = {
  table: 'task_templates',
  columns: TASK_TEMPLATE_COLUMNS,
  idColumn: 'library_branch_id',
  map: mapTaskTemplate,
};
const workflowTemplates = {
  table: 'workflow_templates',
  columns: WORKFLOW_TEMPLATE_COLUMNS,
  idColumn: 'library_branch_id',
  map: mapWorkflowTemplate,
};

export function loadTaskTemplate(
  transport: CloudTransport,
  organizationId: string,
  templateId: string,
  signal?: AbortSignal,
): Promise<TaskTemplate | null> {
  // The spread makes a copy with idColumn set to 'id', so the shared description keeps serving the
  // readers by branch. Template ids and branch ids are looked up in different columns and cannot
  // stand in for each other.
  return readDetail(transport, { ...taskTemplates, idColumn: 'id' }, organizationId, templateId, signal);
}

export function loadTaskTemplateByBranch(
  transport: CloudTransport,
  organizationId: string,
  branchId: string,
  signal?: AbortSignal,
): Promise<TaskTemplate | null> {
  return readDetail(transport, taskTemplates, organizationId, branchId, signal);
}

export function loadTaskTemplatesByBranches(
  transport: CloudTransport,
  organizationId: string,
  branchIds: readonly string[],
  signal?: AbortSignal,
): Promise<readonly TaskTemplate[]> {
  return readDetails(transport, taskTemplates, organizationId, branchIds, signal);
}

export function loadWorkflowTemplate(
  transport: CloudTransport,
  organizationId: string,
  templateId: string,
  signal?: AbortSignal,
): Promise<WorkflowTemplate | null> {
  // Overrides the lookup column on a copy, as loadTaskTemplate does.
  return readDetail(transport, { ...workflowTemplates, idColumn: 'id' }, organizationId, templateId, signal);
}

export function loadWorkflowTemplateByBranch(
  transport: CloudTransport,
  organizationId: string,
  branchId: string,
  signal?: AbortSignal,
): Promise<WorkflowTemplate | null> {
  return readDetail(transport, workflowTemplates, organizationId, branchId, signal);
}

export function loadWorkflowTemplatesByBranches(
  transport: CloudTransport,
  organizationId: string,
  branchIds: readonly string[],
  signal?: AbortSignal,
): Promise<readonly WorkflowTemplate[]> {
  return readDetails(transport, workflowTemplates, organizationId, branchIds, signal);
}

/** The branch to start from within a template's family: the organization's standard, else the newest. */
export async function resolveDefaultWorkflowTemplateBranch(
  transport: CloudTransport,
  organizationId: string,
  sourceBranchId: string,
  signal?: AbortSignal,
): Promise<LibraryBranch | null> {
  const source = await loadBranch(transport, organizationId, sourceBranchId, signal);
  // A missing branch fails the first comparison too. Missing, deleted, of another type or scoped
  // to a workflow, all end in the same error, so the caller does not learn which it was.
  if (
    source?.componentType !== 'workflow_template' ||
    source.deletedAt !== null ||
    source.branchKind === 'workflow_scoped'
  ) {
    throw new CloudSupabaseError('permission_denied', 'Workflow template access is unavailable.');
  }
  // The second pass runs only if the first finds nothing. With no standard, an older built_in
  // branch and a newer personal one, it returns the personal one; with any standard in scope, the
  // first pass returns that, however old it is. Branches of kind workflow_scoped are in neither
  // list and so are not offered.
  for (const kinds of [['standard'], ['built_in', 'personal', 'standard']]) {
    // All filters hold together: same lineage, workflow templates only, not deleted. Newest comes
    // first, and the id settles equal creation times, so the single row taken does not vary
    // between calls on unchanged data.
    const [row] = await transport.select({
      table: 'library_branches',
      columns: BRANCH_COLUMNS,
      filters: [
        equals('lineage_root_id', source.lineageRootId),
        equals('component_type', 'workflow_template'),
        { column: 'branch_kind', operator: 'in', value: kinds },
        { column: 'deleted_at', operator: 'is', value: null },
      ],
      organizationScope: organizationAndGlobal(organizationId),
      order: [
        { column: 'created_at', ascending: false },
        { column: 'id', ascending: true },
      ],
      limit: 1,
      signal,
    });
    // An empty result leaves row undefined, and the loop goes on to the wider list.
    if (row) return mapLibraryBranch(row);
  }
  // Reached when neither pass finds a row, for example because the source was deleted after it was
  // loaded above.
  return null;
}

export interface TaskTemplateContent {
  readonly title: string;
  readonly description: string;
  readonly instructions: string;
  readonly executionType: ExecutionType;
  readonly priority: TaskPriority;
  readonly agentConfiguration: JsonObject | null;
  readonly guideStorageReference: JsonObject | null;
}

export interface NewTaskTemplate extends TaskTemplateContent {
  readonly organizationId: string;
  readonly idempotencyKey: string;
}

/**
 * Unlike a new template, an update carries no idempotency key; it names the revision it expects to
 * change.
 */
export interface TaskTemplateUpdate extends TaskTemplateContent {
  readonly templateId: string;
  readonly expectedRevision: number;
}

/**
 * Both creating and updating send all seven fields, so an update must also supply the values that
 * stay the same. The execution type is the only one translated to its database form; null for the
 * agent configuration or guide reference is passed on as null.
 */
const taskContent = (content: TaskTemplateContent) => ({
  template_agent_configuration: content.agentConfiguration,
  template_description: content.description,
  template_execution_type: toDatabaseExecutionType(content.executionType),
  template_guide_storage_reference: content.guideStorageReference,
  template_instructions: content.instructions,
  template_priority: content.priority,
  template_title: content.title,
});

/**
 * Any procedure named here must answer with a row that mapTaskTemplate can read.
 */
async function sendForTask(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  signal?: AbortSignal,
): Promise<TaskTemplate> {
  return mapTaskTemplate(asRow(await transport.rpc(procedure, input, signal)));
}

/**
 * The organization is named only on creation. An update identifies its target by the template id
 * alone.
 */
export function createTaskTemplate(transport: CloudTransport, input: NewTaskTemplate, signal?: AbortSignal) {
  const template = {
    command_key: input.idempotencyKey,
    target_organization_id: input.organizationId,
    ...taskContent(input),
  };
  return sendForTask(transport, 'create_task_template', template, signal);
}

export function updateTaskTemplate(
  transport: CloudTransport,
  input: TaskTemplateUpdate,
  signal?: AbortSignal,
) {
  const template = {
    expected_revision: input.expectedRevision,
    target_template_id: input.templateId,
    ...taskContent(input),
  };
  return sendForTask(transport, 'update_task_template', template, signal);
}

export interface TaskSaving {
  readonly taskId: string;
  /**
   * The revision of the task being saved, not of a template; the template does not exist yet from
   * the caller's side.
   */
  readonly expectedTaskRevision: number;
  readonly title: string;
  readonly idempotencyKey: string;
}

/**
 * Only the title is supplied. The command refers to the task by id and sends no instructions,
 * priority or other content.
 */
export function saveTaskAsTemplate(transport: CloudTransport, input: TaskSaving, signal?: AbortSignal) {
  const template = {
    command_key: input.idempotencyKey,
    expected_task_revision: input.expectedTaskRevision,
    target_task_id: input.taskId,
    template_title: input.title,
  };
  return sendForTask(transport, 'save_task_as_template', template, signal);
}

export interface WorkflowTemplateContent {
  readonly title: string;
  readonly description: string;
  readonly definition: JsonObject;
}

export interface NewWorkflowTemplate extends WorkflowTemplateContent {
  readonly organizationId: string;
  readonly projectId?: string | undefined;
  readonly idempotencyKey: string;
}

export interface WorkflowTemplateUpdate extends WorkflowTemplateContent {
  readonly templateId: string;
  readonly expectedRevision: number;
}

/**
 * Names both the revision and the content hash of the template it starts from, and has an
 * idempotency key. WorkflowTemplateUpdate has the revision only, so the two are not
 * interchangeable.
 */
export interface WorkflowTemplateDraft extends WorkflowTemplateContent {
  readonly templateId: string;
  readonly expectedTemplateRevision: number;
  readonly expectedTemplateContentHash: string;
  readonly idempotencyKey: string;
}

/**
 * Picks three fields by name, so ids and keys in the same input object do not slip into the
 * command under their own names.
 */
const workflowContent = ({ definition, description, title }: WorkflowTemplateContent) => ({
  template_definition: definition,
  template_description: description,
  template_title: title,
});

/**
 * The workflow counterpart of sendForTask: the reply must be a row that mapWorkflowTemplate can
 * read.
 */
async function sendForWorkflow(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  signal?: AbortSignal,
): Promise<WorkflowTemplate> {
  return mapWorkflowTemplate(asRow(await transport.rpc(procedure, input, signal)));
}

export async function createWorkflowTemplate(
  transport: CloudTransport,
  input: NewWorkflowTemplate,
  signal?: AbortSignal,
): Promise<WorkflowTemplate> {
  const { organizationId, projectId } = input;
  const template = {
    command_key: input.idempotencyKey,
    target_organization_id: organizationId,
    ...workflowContent(input),
  };
  // As in forkBranch, only undefined means that there is no project; any other value is checked
  // and sent to the project procedure.
  if (projectId === undefined) {
    return sendForWorkflow(transport, 'create_workflow_template', template, signal);
  }
  const inProject = { ...template, target_project_id: checkedProjectId(projectId) };
  // The raw row is kept beside the mapped template because the check below reads project_id
  // straight from it.
  const row = asRow(await transport.rpc('create_workflow_template_in_project', inProject, signal));
  const created = mapWorkflowTemplate(row);
  // Both the organization and the project of the reply must be those requested. A row whose
  // project_id is null or names another project is refused. The procedure has already answered by
  // then, so this reports the mismatch and does not undo the creation.
  if (created.organizationId === organizationId && row['project_id'] === projectId) return created;
  return invalidRow('Template creation crossed its project scope.');
}

export function updateWorkflowTemplate(
  transport: CloudTransport,
  input: WorkflowTemplateUpdate,
  signal?: AbortSignal,
) {
  const template = {
    expected_revision: input.expectedRevision,
    target_template_id: input.templateId,
    ...workflowContent(input),
  };
  return sendForWorkflow(transport, 'update_workflow_template', template, signal);
}

/**
 * Sends the complete title, description and definition, even if only one of them changed.
 */
export function saveWorkflowTemplateDraft(
  transport: CloudTransport,
  input: WorkflowTemplateDraft,
  signal?: AbortSignal,
) {
  const template = {
    command_key: input.idempotencyKey,
    expected_template_content_hash: input.expectedTemplateContentHash,
    expected_template_revision: input.expectedTemplateRevision,
    target_template_id: input.templateId,
    ...workflowContent(input),
  };
  return sendForWorkflow(transport, 'save_workflow_template_draft', template, signal);
}

export interface WorkflowSaving {
  readonly workflowId: string;
  readonly expectedWorkflowRevision: number;
  /**
   * Separate from the workflow revision above. Both are sent, and they must come from the same
   * state of the workflow that the user chose to save.
   */
  readonly expectedGraphRevision: number;
  readonly title: string;
  readonly idempotencyKey: string;
}

export function saveWorkflowAsTemplate(
  transport: CloudTransport,
  input: WorkflowSaving,
  signal?: AbortSignal,
) {
  const template = {
    command_key: input.idempotencyKey,
    expected_graph_revision: input.expectedGraphRevision,
    expected_workflow_revision: input.expectedWorkflowRevision,
    target_workflow_id: input.workflowId,
    template_title: input.title,
  };
  return sendForWorkflow(transport, 'save_workflow_as_template', template, signal);
}

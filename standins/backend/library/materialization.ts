/*
 * Turns library templates into tasks and workflows, and lays a template over a task that exists.
 * Each path goes through `findOrdered`, which checks membership and sight and that the template is
 * still the version the caller looked at. Tasks are then saved directly. A workflow goes to
 * `launch` when its template has a board, and otherwise gets its roles, its row, its steps and its
 * card here, in that order. What is made records the branch, revision and digest it came from. The
 * procedures at the end wrap these functions as commands with a key.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { templateDueDate } from '../../../main/contracts/automations/dates.ts';
import { admitPeople, boardMembers, setWorkflowRole } from '../boards/access.ts';
import { boardOf } from '../boards/branches.ts';
import { fillIn, launch, newIds, type NewId } from '../boards/launch.ts';
import { rewriteCard } from '../boards/progress.ts';
import { refuse } from '../http/errors.ts';
import { type Context, assertMember, command, uuid } from '../procedures/procedure.ts';
import {
  assertColleague,
  descriptionText,
  dueDate,
  moment,
  revision,
  titleText,
} from '../procedures/task-definition.ts';
import { assertMay, assertRevision, findTask, projectForOwner } from '../procedures/task-access.ts';
import { changeTask } from '../procedures/task-changes.ts';
import { writableProject } from '../projects/rights.ts';
import { readyToStart } from '../runs/starts.ts';
import type { TaskRow, WorkflowRow } from '../store/collections.ts';
import {
  type Branch,
  type TaskTemplate,
  type WorkflowTemplate,
  findBranch,
  findTemplate,
} from './branches.ts';
import type { WorkflowDefinition } from './steps.ts';

/**
 * Shared by the orders below. The two expected values say which version the caller saw.
 * `variable_values` may be left out, but a key that is present with undefined is refused.
 */
const order = {
  command_key: uuid,
  expected_template_content_hash: z.string(),
  expected_template_revision: z.int().min(1),
  target_organization_id: uuid,
  target_template_id: uuid,
  variable_values: z.record(z.string(), z.string()).exactOptional(),
};
type Order = z.output<z.ZodObject<typeof order>>;

/**
 * `target_workflow_id` has to be sent and has to be null, so an order that names a workflow is
 * refused, as is one without the field.
 */
const taskOrder = {
  ...order,
  target_workflow_id: z.null(),
  task_canvas_position: z.strictObject({ x: z.number(), y: z.number() }),
  task_due_on: dueDate,
  task_owner_id: uuid,
  task_reviewer_id: uuid.nullable(),
  task_scheduled_for: moment,
  task_title: titleText,
};

/**
 * A person is named for each step by `node_id`, for at most 200 steps.
 */
const workflowOrder = {
  ...order,
  node_assignments: z
    .array(z.strictObject({ node_id: z.string(), owner_id: uuid, reviewer_id: uuid.nullable() }))
    .max(200),
  workflow_description: descriptionText,
  workflow_settings: z.record(z.string(), z.json()),
  workflow_title: titleText,
};

function findOrdered<Type extends 'task_template' | 'workflow_template'>(
  context: Context,
  type: Type,
  input: Order,
) {
  // Membership is checked before the template is looked up, so an outsider learns nothing about
  // templates.
  assertMember(context, input.target_organization_id);
  const template = findTemplate(context, type, input.target_template_id);
  // A member of two organizations may see templates of both. One that belongs to the other counts
  // as not found.
  if (template.organization_id !== input.target_organization_id) throw refuse.notFound('template_not_found');
  // Revision and digest must both match. With revision 4 expected and 5 stored the order is stale,
  // even if the text is the same again.
  const isSeen =
    template.revision === input.expected_template_revision &&
    template.content_hash === input.expected_template_content_hash;
  if (!isSeen) throw refuse.stale('The template changed. Look at it again.');
  return { template, branch: findBranch(context, template.library_branch_id) };
}

const lineageOf = (branch: Branch, template: TaskTemplate | WorkflowTemplate) => ({
  source_library_branch_id: branch.id,
  source_lineage_root_id: branch.lineage_root_id,
  source_revision: template.revision,
  source_content_hash: template.content_hash,
});

/** What a task does, as its template has it. Without any values its variables stay as they are written. */
const contentOf = (branch: Branch, template: TaskTemplate, values?: Readonly<Record<string, string>>) => ({
  ...lineageOf(branch, template),
  description: values ? fillIn(template.description, values) : template.description,
  instructions: values ? fillIn(template.instructions, values) : template.instructions,
  execution_type: template.execution_type,
  priority: template.priority,
  agent_configuration: template.agent_configuration,
  feedback_required: template.agent_configuration?.['feedback_required'] === true,
  guide_storage_reference: template.guide_storage_reference,
});

/**
 * Without `projectId` the choice of project is left to `writableProject`; without `id` a random
 * one is made.
 */
export function makeTask(
  context: Context,
  input: z.output<z.ZodObject<typeof taskOrder>>,
  projectId?: string,
  id: string = randomUUID(),
): TaskRow {
  const { store, caller } = context;
  const organizationId = input.target_organization_id;
  const { template, branch } = findOrdered(context, 'task_template', input);
  // The reviewer may be null and is then skipped; the owner never is.
  for (const person of [input.task_owner_id, input.task_reviewer_id]) {
    if (person !== null) assertColleague(context, organizationId, person);
  }
  // The default is an empty record, not undefined, so `contentOf` still runs `fillIn`. Only a call
  // that passes no record at all leaves the variables as written.
  const { variable_values: values = {} } = input;
  return store.save('tasks', {
    ...contentOf(branch, template, values),
    id,
    organization_id: organizationId,
    project_id: writableProject(context, organizationId, projectId),
    title: fillIn(input.task_title, values) ?? input.task_title,
    owner_id: input.task_owner_id,
    reviewer_id: input.task_reviewer_id,
    created_by: caller.id,
    due_on: input.task_due_on,
    scheduled_for: input.task_scheduled_for,
    canvas_position: input.task_canvas_position,
  });
}

/**
 * `newId` supplies the ids of the workflow and its steps, so a caller who passes its own generator
 * decides them all.
 */
export function makeWorkflow(
  context: Context,
  input: z.output<z.ZodObject<typeof workflowOrder>>,
  projectId?: string,
  newId = newIds(context.store.now),
): WorkflowRow {
  const { store } = context;
  const organizationId = input.target_organization_id;
  const { template, branch } = findOrdered(context, 'workflow_template', input);
  const { variable_values: variables = {}, node_assignments: assignments, workflow_title: title } = input;
  const project = writableProject(context, organizationId, projectId);
  // Templates with a board are created by `launch` alone; nothing below this branch runs for them.
  // `workflow_description` and `workflow_settings` are not handed over on this path.
  if (boardOf(template)) {
    const { workflowId } = launch(
      context,
      organizationId,
      {
        action: 'create',
        templateId: template.id,
        expectedRevision: template.revision,
        expectedContentHash: template.content_hash,
        projectId: project,
        title,
        data: {},
        assignments,
        variables,
      } as never,
      newId,
    );
    // `launch` gives only an id, so the row is read for the answer.
    return store.find('workflows', workflowId) ?? gone();
  }
  // The id is fixed before anything is saved, because the roles, the row and the tasks all refer
  // to it.
  const workflowId = newId();
  // The people of the template and its project get their roles first, then those named in the
  // assignments are admitted.
  const members = boardMembers(context, branch.id, project);
  for (const [userId, role] of Object.entries(members)) {
    setWorkflowRole(context, organizationId, workflowId, userId, role);
  }
  admitPeople(context, organizationId, workflowId, assignments);
  store.save('workflows', {
    ...lineageOf(branch, template),
    id: workflowId,
    organization_id: organizationId,
    project_id: project,
    title,
    description: input.workflow_description,
    settings: input.workflow_settings,
  });
  addSteps(context, { organizationId, projectId: project, workflowId, newId }, template, input);
  // Runs after the steps are saved. The row is then read anew, so that what this call stores is
  // part of the answer.
  rewriteCard(store, workflowId);
  return store.find('workflows', workflowId) ?? gone();
}

/**
 * Saves one task for each step of the definition. A step without a person or with somebody who is
 * no colleague throws in the middle of the loop, after earlier tasks were saved, so undoing them
 * is up to whoever runs the command.
 */
function addSteps(
  context: Context,
  place: {
    readonly organizationId: string;
    readonly projectId: string;
    readonly workflowId: string;
    readonly newId: NewId;
  },
  template: WorkflowTemplate,
  {
    node_assignments: assignments,
    variable_values: values = {},
  }: z.output<z.ZodObject<typeof workflowOrder>>,
): void {
  const { store, caller } = context;
  const { tasks } = template.definition as WorkflowDefinition;
  // If a node is named twice, the later assignment wins. One for a node that the definition lacks
  // is never looked up here.
  const people = new Map(assignments.map((assignment) => [assignment.node_id, assignment]));
  // All ids are made before the first task is saved, so a connection can point to a step that
  // comes later in the list.
  const ids = new Map(tasks.map(({ node_id: node }) => [node, place.newId(node)]));
  for (const task of tasks) {
    const assignment = people.get(task.node_id);
    if (!assignment) throw refuse.argument('A step has nobody to do it.');
    const { owner_id, reviewer_id } = assignment;
    for (const person of [owner_id, reviewer_id]) {
      if (person !== null) assertColleague(context, place.organizationId, person);
    }
    // Connections in a template name nodes, those of a task name tasks. If node `a` became task
    // `T1`, `{ from_node_id: 'a', required: true }` turns into `{ required: true, from_task_id:
    // 'T1' }`.
    const inputs = task.input_connections.map(({ from_node_id: from, ...connection }) => ({
      ...connection,
      from_task_id: ids.get(from) ?? '',
    }));
    // One required input is enough to start the task as `blocked`. With no inputs, or only
    // optional ones, `readyToStart` supplies the starting fields. The project is worked out for
    // each owner, so it can differ from the workflow's, and the due date counts from the store's
    // time in UTC.
    store.save('tasks', {
      id: ids.get(task.node_id) ?? randomUUID(),
      organization_id: place.organizationId,
      project_id: projectForOwner(store, place.projectId, owner_id),
      workflow_id: place.workflowId,
      title: fillIn(task.title, values) ?? task.title,
      description: fillIn(task.description ?? null, values),
      instructions: fillIn(task.instructions ?? null, values),
      execution_type: task.execution_type,
      priority: task.priority,
      due_on: templateDueDate(task.agent_configuration ?? {}, store.now, 'UTC'),
      agent_configuration: task.agent_configuration ?? null,
      guide_storage_reference: task.guide_storage_reference ?? null,
      canvas_position: task.canvas_position,
      input_connections: inputs,
      ...(inputs.some(({ required }) => required)
        ? { status: 'blocked' }
        : readyToStart(store, {
            execution_type: task.execution_type,
            instructions: task.instructions ?? null,
            agent_configuration: task.agent_configuration ?? null,
          })),
      owner_id,
      reviewer_id,
      created_by: caller.id,
    });
  }
}

/**
 * The return type `never` lets this stand after `??` without widening the result to undefined.
 */
function gone(): never {
  throw refuse.notFound('workflow_not_found');
}

const inProject = { target_project_id: uuid };

/**
 * Only these fields are taken over. The organization comes from the task, and variables are not
 * accepted.
 */
const { command_key, expected_template_content_hash, expected_template_revision, target_template_id } = order;
const application = {
  command_key,
  expected_task_revision: revision,
  expected_template_content_hash,
  expected_template_revision,
  target_task_id: uuid,
  target_template_id,
};

/** A task that nobody has begun takes over everything but its title. */
function applyTemplate(context: Context, input: z.output<z.ZodObject<typeof application>>): TaskRow {
  // The checks run from sight through rights and revision to status, so somebody without the right
  // to edit learns neither the revision nor whether work has begun.
  const task = findTask(context, input.target_task_id);
  assertMay(context, task, 'edit');
  assertRevision(task, input.expected_task_revision);
  if (task.status !== 'not_started') throw refuse.state('task_already_started');
  // Taking the organization from the task keeps out templates of any other organization.
  const { template, branch } = findOrdered(context, 'task_template', {
    ...input,
    target_organization_id: task.organization_id,
  });
  // No values are passed, so variables in the description and instructions stay as written. The
  // title stays because `contentOf` does not return one.
  return changeTask(context, task, contentOf(branch, template));
}

/**
 * The arrow functions hand on context, input and at most a project, so the makers fall back to
 * their own ids. The variants for a project take `target_project_id` out of the input first, which
 * leaves the same order as the plain ones.
 */
export const MATERIALIZATION_PROCEDURES = {
  apply_task_template_command: command('command_key', application, applyTemplate),
  materialize_task_template: command('command_key', taskOrder, (context, input) => makeTask(context, input)),
  materialize_task_template_in_project: command(
    'command_key',
    { ...taskOrder, ...inProject },
    (context, { target_project_id: projectId, ...input }) => makeTask(context, input, projectId),
  ),
  materialize_workflow_template: command('command_key', workflowOrder, (context, input) =>
    makeWorkflow(context, input),
  ),
  materialize_workflow_template_in_project: command(
    'command_key',
    { ...workflowOrder, ...inProject },
    (context, { target_project_id: projectId, ...input }) => makeWorkflow(context, input, projectId),
  ),
};

/*
 * Creates and edits task templates and workflow templates, and joins in the materialization
 * procedures. The input's `template_` fields are renamed to stored columns by `taskColumns` and
 * `workflowColumns`. An edit goes from the template to its branch, checks the right to edit and
 * the version the caller saw, and only then writes. A workflow takes more steps: its graph is
 * checked, its steps are settled into task templates of their own, and the definition is stored
 * with the resulting pins.
 */
import { z } from 'zod';
import { DATABASE_EXECUTION_TYPES } from '../../../main/contracts/work-items/records.ts';
import { refuse } from '../http/errors.ts';
import { type Context, assertMember, command, procedure, uuid } from '../procedures/procedure.ts';
import { descriptionText, instructionsText, priority } from '../procedures/task-definition.ts';
import { writableProject } from '../projects/rights.ts';
import {
  type WorkflowTemplate,
  addItem,
  assertMayEdit,
  contentOf,
  findBranch,
  findTemplate,
  editTemplate,
} from './branches.ts';
import { MATERIALIZATION_PROCEDURES } from './materialization.ts';
import {
  addWorkflowTemplate,
  assertGraph,
  removeOtherSteps,
  settleSteps,
  workflowDefinition,
} from './steps.ts';

const revision = z.int().min(1);
/**
 * Trimming comes before the length checks, so a title of spaces alone is refused and outer spaces
 * do not count towards the 240.
 */
const title = z.string().trim().min(1).max(240);
/**
 * Null is a valid value, but the key itself has to be sent.
 */
const jsonObject = z.record(z.string(), z.json()).nullable();

const taskContent = {
  template_agent_configuration: jsonObject,
  template_description: descriptionText,
  template_execution_type: z.enum(DATABASE_EXECUTION_TYPES),
  template_guide_storage_reference: jsonObject,
  template_instructions: instructionsText,
  template_priority: priority,
  template_title: title,
};

/**
 * Names each column one by one, which keeps the other input fields, such as `command_key` and the
 * target ids, out of the stored content.
 */
const taskColumns = (input: z.output<z.ZodObject<typeof taskContent>>) => ({
  title: input.template_title,
  description: input.template_description,
  instructions: input.template_instructions,
  execution_type: input.template_execution_type,
  priority: input.template_priority,
  agent_configuration: input.template_agent_configuration,
  guide_storage_reference: input.template_guide_storage_reference,
});

const workflowContent = {
  template_definition: workflowDefinition,
  template_description: descriptionText,
  template_title: title,
};
type WorkflowContent = z.output<z.ZodObject<typeof workflowContent>>;

const workflowColumns = (input: WorkflowContent) => ({
  title: input.template_title,
  description: input.template_description,
  definition: input.template_definition,
});

/**
 * Shared by both ways of creating a workflow. It answers with the content read back from the
 * store, so the caller gets the definition with its pins and not the one they sent.
 */
function addWorkflow(
  context: Context,
  input: WorkflowContent & { readonly target_organization_id: string },
  projectId?: string,
): WorkflowTemplate {
  const { store, caller } = context;
  const organizationId = input.target_organization_id;
  assertMember(context, organizationId);
  // Has to pass before anything is written: with a repeated node id, `settleSteps` would make two
  // task templates for one node.
  assertGraph(input.template_definition);
  const origin = { organizationId, ownerId: caller.id, projectId };
  return contentOf(store, addWorkflowTemplate(store, workflowColumns(input), origin).id, 'workflow_template');
}

const newWorkflow = { command_key: uuid, target_organization_id: uuid, ...workflowContent };

export const TEMPLATE_PROCEDURES = {
  ...MATERIALIZATION_PROCEDURES,

  create_task_template: command(
    'command_key',
    { command_key: uuid, target_organization_id: uuid, ...taskContent },
    (context, input) => {
      const { store, caller } = context;
      const organizationId = input.target_organization_id;
      assertMember(context, organizationId);
      const origin = { organizationId, ownerId: caller.id };
      return contentOf(
        store,
        addItem(store, 'task_template', taskColumns(input), origin).id,
        'task_template',
      );
    },
  ),

  update_task_template: procedure(
    { expected_revision: revision, target_template_id: uuid, ...taskContent },
    (context, input) => {
      const template = findTemplate(context, 'task_template', input.target_template_id);
      // The template row holds the content, while the branch tells who may edit it and whether it
      // sits inside a workflow.
      const branch = findBranch(context, template.library_branch_id);
      assertMayEdit(context, branch);
      if (template.revision !== input.expected_revision) throw refuse.stale();
      // The workflow's definition holds this step's content and a pin to its version. An edit made
      // here would leave both behind, whereas saving the workflow updates them together.
      if (branch.container_branch_id !== null) throw refuse.state('Edit this step in its workflow template.');
      return editTemplate(context, 'task_template', template, taskColumns(input));
    },
  ),

  create_workflow_template: command('command_key', newWorkflow, (context, input) =>
    addWorkflow(context, input),
  ),

  create_workflow_template_in_project: command(
    'command_key',
    { ...newWorkflow, target_project_id: uuid },
    (context, { target_project_id: projectId, ...input }) => {
      // The project is checked first, so a refusal leaves no workflow behind. Its id is split from
      // the input and reaches `addWorkflow` as a separate argument.
      writableProject(context, input.target_organization_id, projectId);
      return addWorkflow(context, input, projectId);
    },
  ),

  save_workflow_template_draft: command(
    'command_key',
    {
      command_key: uuid,
      expected_template_content_hash: z.string(),
      expected_template_revision: revision,
      target_template_id: uuid,
      ...workflowContent,
    },
    (context, input) => {
      const { store } = context;
      const template = findTemplate(context, 'workflow_template', input.target_template_id);
      const branch = findBranch(context, template.library_branch_id);
      assertMayEdit(context, branch);
      // A draft based on an older version is refused as a whole, so it cannot overwrite what was
      // saved in between.
      const isSeen =
        template.revision === input.expected_template_revision &&
        template.content_hash === input.expected_template_content_hash;
      if (!isSeen) throw refuse.stale();
      const content = workflowColumns(input);
      assertGraph(content.definition);
      // New steps go to the template's owner, not to the caller, so a workflow keeps one owner
      // when another member with the right to edit saves it.
      const definition = settleSteps(store, branch, template.owner_id, content.definition);
      // Archives the steps the draft no longer has. With a and b stored and b and c sent, c has
      // just been added and a is archived here.
      removeOtherSteps(context, branch.id, definition);
      // `definition` comes after the spread so that the pinned one replaces the one sent.
      return editTemplate(context, 'workflow_template', template, { ...content, definition });
    },
  ),
};

/*
 * Carries out the template tools: search, get, create, update, validate, fork and archive.
 * OPERATIONS picks the function by tool name and hands it the place of the call and the parsed
 * input. An existing template is found through branchOf, which keeps to the organization of the
 * call, and passes assertEditable before a change; archiving looks its branch up by itself.
 * Workflow changes are made on a WorkflowDraft and saved by editWorkflow, while failures leave as
 * thrown refusals or rejections.
 */
import type { z } from 'zod';
import type {
  TEMPLATE_MERGE_TOOL_SCHEMAS,
  TemplateToolName,
} from '../../../main/contracts/templates/tools.ts';
import { refuse } from '../http/errors.ts';
import {
  addItem,
  assertMayEdit,
  contentOf,
  findBranch,
  findTemplate,
  editTemplate,
  setArchived,
  type Branch,
} from '../library/branches.ts';
import {
  addWorkflowTemplate,
  copyItem,
  removeOtherSteps,
  settleSteps,
  type WorkflowDefinition,
} from '../library/steps.ts';
import type { Context } from '../procedures/procedure.ts';
import { writableProject } from '../projects/rights.ts';
import { merged, reject } from './rejection.ts';
import { newTask, patchedTask } from './tasks.ts';
import { nodeView, searchTemplates, templateView } from './views.ts';
import { WorkflowDraft } from './workflow-draft.ts';

/**
 * The caller's context with the organization the call works in; projectId is undefined when the
 * call names no project.
 */
export interface Place extends Context {
  readonly organizationId: string;
  readonly projectId: string | undefined;
}

export type Input<Tool extends TemplateToolName> = z.output<(typeof TEMPLATE_MERGE_TOOL_SCHEMAS)[Tool]>;
type Target = { readonly task_template_id: string } | { readonly workflow_template_id: string };

/**
 * Ids are put in lower case before the lookup. A target that names a node of a workflow resolves
 * to the workflow itself.
 */
const typeAndId = (target: Target) =>
  'task_template_id' in target
    ? (['task_template', target.task_template_id.toLowerCase()] as const)
    : (['workflow_template', target.workflow_template_id.toLowerCase()] as const);

/**
 * A template of another organization is reported as not found, not as forbidden.
 */
function branchOf(place: Place, target: Target): Branch {
  const [type, id] = typeAndId(target);
  const branch = findBranch(place, findTemplate(place, type, id).library_branch_id);
  if (branch.organization_id !== place.organizationId) throw refuse.notFound('template_not_found');
  return branch;
}

/**
 * The right to edit is tested first, so a user without it gets that failure and not the advice
 * about the workflow. A null container means that the template stands on its own.
 */
function assertEditable(place: Place, branch: Branch): void {
  assertMayEdit(place, branch);
  if (branch.container_branch_id === null) return;
  reject(
    'invalid_argument',
    '/target',
    'This task belongs to a workflow template.',
    'Edit it as a node of that workflow.',
  );
}

/**
 * writableProject is called for its check, and its result is not used. Without a project there is
 * nothing to check.
 */
function origin(place: Place) {
  const { organizationId, projectId, caller } = place;
  if (projectId !== undefined) writableProject(place, organizationId, projectId);
  return { organizationId, ownerId: caller.id, projectId };
}

function editableWorkflow(place: Place, target: Target) {
  const branch = branchOf(place, target);
  assertEditable(place, branch);
  return { branch, template: contentOf(place.store, branch.id, 'workflow_template') };
}

/**
 * The edit and draft.content() must come before the steps are settled, since a rejection may be
 * thrown only before the first write.
 */
function editWorkflow(place: Place, target: Target, edit: (draft: WorkflowDraft) => unknown) {
  const { branch, template } = editableWorkflow(place, target);
  const draft = new WorkflowDraft(place, template);
  edit(draft);
  const content = draft.content();
  // The settled definition, not the draft's, goes to both calls below, so the steps that are kept
  // and the definition that is saved agree.
  const definition = settleSteps(place.store, branch, template.owner_id, content.definition);
  removeOtherSteps(place, branch.id, definition);
  editTemplate(place, 'workflow_template', template, { ...content, definition });
  return { ...templateView(place, branch), refs: Object.fromEntries(draft.refs) };
}

/** Each returns the `data` of its result. */
export const OPERATIONS: {
  readonly [Tool in TemplateToolName]: (place: Place, input: Input<Tool>) => object;
} = {
  ostrel_templates_search: (place, input) =>
    searchTemplates(place, place.organizationId, place.projectId, input),

  ostrel_templates_get(place, { target }) {
    const branch = branchOf(place, target);
    if (target.kind !== 'workflow_template_node') return templateView(place, branch);
    // For a node, the revision and hash are those of the workflow, because its tasks are part of
    // the workflow's definition.
    const { definition, revision, content_hash } = contentOf(place.store, branch.id, 'workflow_template');
    const task =
      (definition as WorkflowDefinition).tasks.find(
        ({ node_id: id }) => id === target.node_id.toLowerCase(),
      ) ??
      reject(
        'missing_node',
        '/target/node_id',
        'This workflow does not contain the task.',
        'Get the workflow again.',
      );
    return { kind: target.kind, target, revision, content_hash, node: nodeView(task) };
  },

  ostrel_templates_task_create(place, { target, definition, dependencies = [] }) {
    if (target.kind === 'library') {
      // An empty list of dependencies is accepted for a library task.
      if (dependencies.length > 0)
        reject('invalid_argument', '/dependencies', 'Only a task of a workflow has dependencies.');
      const content = newTask(place, definition, '/definition');
      return templateView(place, addItem(place.store, 'task_template', content, origin(place)));
    }
    return editWorkflow(place, target, (draft) => {
      // The node must be added first, because each dependency below points to it by the ref
      // 'task'. The empty path fits the definition's place at the top of the input, while the
      // first dependency reports its faults under /dependencies/0.
      draft.apply({ kind: 'node.add', before: null, ref: 'task', definition }, '');
      for (const [index, { from_node_id: from }] of dependencies.entries()) {
        draft.apply({ kind: 'dependency.add', before: null, from, to: 'task' }, `/dependencies/${index}`);
      }
    });
  },

  ostrel_templates_task_update(place, { target, patch }) {
    // A task inside a workflow is changed through the draft of the whole workflow; assertEditable
    // would reject it as a template of its own.
    if (target.kind === 'workflow_template_node') {
      return editWorkflow(place, target, (draft) =>
        draft.apply({ kind: 'node.update', node_id: target.node_id, patch }, ''),
      );
    }
    const branch = branchOf(place, target);
    assertEditable(place, branch);
    const template = contentOf(place.store, branch.id, 'task_template');
    editTemplate(place, 'task_template', template, patchedTask(place, template, patch, '/patch'));
    return templateView(place, branch);
  },

  ostrel_templates_workflow_create(place, input) {
    // There is no saved template yet, so the draft starts from undefined.
    const draft = new WorkflowDraft(place, undefined).create(input);
    const branch = addWorkflowTemplate(place.store, draft.content(), origin(place));
    return { ...templateView(place, branch), refs: Object.fromEntries(draft.refs) };
  },

  ostrel_templates_workflow_update: (place, input) =>
    editWorkflow(place, input, (draft) => draft.update(input)),

  // Runs the same draft as a real create or update but stops before saving. The rights are checked
  // as well, content() is called for what it may throw, and the prefix makes reported paths point
  // into the proposal. Getting to the return is what makes the proposal valid.
  ostrel_templates_workflow_validate(place, { proposal }) {
    const prefix = '/proposal/arguments';
    if (proposal.action === 'create') {
      origin(place);
      new WorkflowDraft(place, undefined, prefix).create(proposal.arguments).content();
    } else {
      const { template } = editableWorkflow(place, proposal.arguments);
      new WorkflowDraft(place, template, prefix).update(proposal.arguments).content();
    }
    return { valid: true };
  },

  ostrel_templates_fork(place, { target, before }) {
    const source = branchOf(place, target);
    const { revision, content_hash } = source;
    // Compares the source with what the agent read. The current value is an object and cannot
    // equal null, so only a matching before passes. No right to edit is asked for, as the source
    // stays unchanged.
    merged({ revision, content_hash }, { before, after: null }, '/before');
    return templateView(place, copyItem(place.store, source, origin(place)));
  },

  ostrel_templates_archive(place, { target, archived }) {
    const { store } = place;
    const [type, id] = typeAndId(target);
    // An archived template is hidden from every read, and yet its editors may restore it.
    const branch = store.find('library_branches', store.find(`${type}s`, id)?.library_branch_id ?? '');
    if (branch?.organization_id !== place.organizationId) throw refuse.notFound('template_not_found');
    // The right to edit is judged as if the branch were not archived, so that an archived one can
    // be restored.
    assertEditable(place, { ...branch, deleted_at: null });
    const isArchived = branch.deleted_at !== null;
    // Repeating a change succeeds: with before false, after true and a template already archived,
    // wanted is true and nothing is written below.
    const wanted = merged(isArchived, archived, '/archived');
    const changed = wanted === isArchived ? branch : setArchived(place, branch, wanted);
    // Only a restored workflow goes on. Its empty edit settles and saves the steps again, which
    // has to follow setArchived because editWorkflow finds its branch by an ordinary read.
    if (!isArchived || wanted || type === 'task_template') return templateView(place, changed);
    // Its steps were archived with it.
    return editWorkflow(place, target, () => undefined);
  },
};

// Templates as agents read them.
import { workflowBoardDefinition, workflowTemplateLinks } from '../../../main/contracts/boards/definition.ts';
import { includesFolded } from '../../../main/contracts/values/text.ts';
import {
  contentOf,
  mayEdit,
  type Branch,
  type TaskTemplate,
  type WorkflowTemplate,
} from '../library/branches.ts';
import type { Step, WorkflowDefinition } from '../library/steps.ts';
import type { Context } from '../procedures/procedure.ts';
import { read } from '../store/rows.ts';
import { seen } from '../tables/sight.ts';
import { taskValues } from './tasks.ts';

/**
 * The fields that search results and full views share. The id in `target` is named after the kind,
 * so a task template gets `kind: 'task_template'` with `task_template_id`, the form in which the
 * get command takes its target. Project and archiving come from the branch, texts and version from
 * the template.
 */
function heading(context: Context, branch: Branch, template: TaskTemplate | WorkflowTemplate) {
  const kind = branch.component_type;
  return {
    kind,
    template_id: template.id,
    branch_id: branch.id,
    target: { kind, [`${kind}_id`]: template.id },
    title: template.title,
    description: template.description ?? '',
    project_id: branch.project_id,
    revision: template.revision,
    content_hash: template.content_hash,
    archived: branch.deleted_at !== null,
    can_edit: mayEdit(context, branch),
  };
}

/**
 * WorkflowDraft reads this view too: it compares these fields with the `before` values of a
 * removal, by name, and takes `retry_limit` from here. A renamed field would drop out of that
 * comparison.
 */
export function nodeView(step: Step) {
  return {
    node_id: step.node_id,
    ...taskValues(step),
    dependencies: step.input_connections.map(({ id, from_node_id, required }) => ({
      connection_id: id,
      from_node_id,
      required,
    })),
  };
}

/**
 * A branch that is not a task template is read as a workflow, so a skill must not be passed in.
 */
export function templateView(context: Context, branch: Branch) {
  if (branch.component_type === 'task_template') {
    const template = contentOf(context.store, branch.id, 'task_template');
    return { ...versioned(context, branch, template), ...taskValues(template) };
  }
  const template = contentOf(context.store, branch.id, 'workflow_template');
  const { settings, tasks } = template.definition as WorkflowDefinition;
  // Settings keep links in camel case, and agents get them in snake case. `show_in_build` is true
  // just for a stored `true`; a missing setting reads as false.
  return {
    ...versioned(context, branch, template),
    nodes: tasks.map(nodeView),
    workflow_board: workflowBoardDefinition(settings),
    links: workflowTemplateLinks(settings).map(({ taskBranchId, role, stateIds }) => ({
      task_template_branch_id: taskBranchId,
      role,
      stage_ids: stateIds,
    })),
    show_in_build: settings['show_in_build'] === true,
  };
}

/**
 * Search results call `heading` directly and so come without `source_version`.
 */
function versioned(context: Context, branch: Branch, template: TaskTemplate | WorkflowTemplate) {
  const { revision, content_hash } = template;
  return { ...heading(context, branch, template), source_version: { revision, content_hash } };
}

interface Search {
  readonly query: string;
  readonly type?: string;
  readonly after_id?: string;
  readonly limit: number;
}

/** In a project, those of other projects are left out. */
export function searchTemplates(
  context: Context,
  organizationId: string,
  projectId: string | undefined,
  search: Search,
) {
  const { store, sight } = context;
  // A null type compares the column with itself, so it does not narrow the search. Branches
  // without a project stay in a project's results. Skills pass the statement but are dropped
  // below, and the text filter runs on the finished headings.
  const found = store.database
    .all<{ payload: string }>(
      `SELECT payload FROM records WHERE collection = 'library_branches' AND organization_id = :organizationId
       AND payload ->> '$.component_type' = coalesce(:type, payload ->> '$.component_type')
       AND payload ->> '$.deleted_at' IS NULL AND payload ->> '$.container_branch_id' IS NULL
       AND (:projectId IS NULL OR project_id IS NULL OR project_id = :projectId)
       AND (${seen('library_branches', 'records')})`,
      { ...sight, organizationId, type: search.type ?? null, projectId: projectId ?? null },
    )
    .map(({ payload }) => read<'library_branches'>(payload))
    .flatMap((branch) =>
      branch.component_type === 'skill'
        ? []
        : heading(context, branch, contentOf(store, branch.id, branch.component_type)),
    )
    .filter(({ title, description }) => includesFolded(`${title}\n${description}`, search.query.trim()))
    .filter(({ template_id: id }) => id > (search.after_id?.toLowerCase() ?? ''))
    .toSorted((left, right) => (left.template_id < right.template_id ? -1 : 1));
  // `found` holds the matches after `after_id`, sorted by id. With five matches and a limit of 2,
  // the second id is returned and the next call goes on after it; with two matches, nothing
  // follows and the id is null.
  const items = found.slice(0, search.limit);
  return { items, next_after_id: found.length > items.length ? (items.at(-1)?.template_id ?? null) : null };
}

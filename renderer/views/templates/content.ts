/*
 * Names the template types for the views and holds the rules by which two versions count as
 * complete, as the same, or as one continued on top of another. Comparison reduces each version to
 * what matters, writes it as JSON with sorted keys and compares the strings. The rebase functions
 * keep the draft's text and take the version fields from what the cloud has committed. They change
 * none of the versions passed in.
 */
import type {
  TaskTemplateEditorView,
  WorkflowTemplateEditorView,
} from '../../../main/contracts/product-api/templates/editors.ts';
import { rebaseWorkflowTemplateNodePins } from '../../../main/contracts/product-api/templates/pins.ts';

export { MAX_TEMPLATE_TITLE_LENGTH as MAX_TITLE_LENGTH } from '../../../main/contracts/product-api/templates/editors.ts';

export type WorkflowTemplate = WorkflowTemplateEditorView;
export type TaskTemplate = TaskTemplateEditorView;
export type Step = WorkflowTemplate['nodes'][number];
export type Connection = WorkflowTemplate['connections'][number];
/** What a task template and a step of a workflow template have in common. */
export type TaskContent = Pick<
  TaskTemplate,
  'title' | 'description' | 'instructions' | 'execution' | 'priority' | 'agentConfiguration'
>;

/** Everything that may name variables. */
export const textsOf = ({ title, description, instructions }: TaskContent): readonly string[] => [
  title,
  description,
  instructions,
];

/**
 * A title of nothing but spaces counts as missing.
 */
const isTitled = ({ title }: { readonly title: string }) => title.trim() !== '';

export const isCompleteTask = (template: TaskTemplate): boolean => isTitled(template);
export const isCompleteWorkflow = (template: WorkflowTemplate): boolean =>
  isTitled(template) && template.nodes.every(isTitled);

/** The same as the cloud understands it: it trims titles and pins each step to a version of its own. */
export function isSameWorkflow(left: WorkflowTemplate, right: WorkflowTemplate): boolean {
  if (left === right) return true;
  // Spares writing out two long templates when their number of steps already differs.
  if (left.nodes.length !== right.nodes.length) return false;
  return text(workflowContent(left)) === text(workflowContent(right));
}

export function isSameTask(left: TaskTemplate, right: TaskTemplate): boolean {
  return left === right || text(taskContent(left)) === text(taskContent(right));
}

/**
 * Ids of the template, revision and hash are left out, and each taskBranch becomes null, so that
 * only content is compared: "Returns " equals "Returns".
 */
function workflowContent({ title, description, settings, nodes, connections }: WorkflowTemplate) {
  return {
    title: title.trim(),
    description: description.trim(),
    settings,
    nodes: nodes.map((node) => ({ ...node, title: node.title.trim(), taskBranch: null })),
    connections,
  };
}

/**
 * Version fields get fixed values, so that they cannot make a difference; everything else counts,
 * including templateId and branchId.
 */
function taskContent(template: TaskTemplate) {
  return { ...template, title: template.title.trim(), revision: 0, contentHash: '', editable: true };
}

/** The cloud may answer the keys of a record in another order. */
function text(value: unknown): string {
  // Sorts keys at every depth: {b: 1, a: 2} and {a: 2, b: 1} both give {"a":2,"b":1}. Arrays keep
  // their order, so steps in another order are a change.
  return JSON.stringify(value, (_key, entry: unknown) =>
    typeof entry === 'object' && entry !== null && !Array.isArray(entry)
      ? Object.fromEntries(Object.entries(entry).toSorted(([left], [right]) => (left < right ? -1 : 1)))
      : entry,
  );
}

export function rebaseWorkflow(
  draft: WorkflowTemplate,
  submitted: WorkflowTemplate,
  committed: WorkflowTemplate,
): WorkflowTemplate {
  const { revision, contentHash, editable } = committed;
  const nodes = rebaseWorkflowTemplateNodePins(draft.nodes, submitted.nodes, committed.nodes);
  return { ...draft, revision, contentHash, editable, nodes };
}

/**
 * Takes the submitted version without using it, to have the same parameters as the workflow's
 * rebase.
 */
export function rebaseTask(draft: TaskTemplate, _submitted: TaskTemplate, committed: TaskTemplate) {
  const { revision, contentHash, editable } = committed;
  return { ...draft, revision, contentHash, editable };
}

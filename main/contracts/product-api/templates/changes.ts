import type {
  WorkflowTemplateChanges,
  WorkflowTemplateEditorView,
  WorkflowTemplateNodeDraft,
} from './editors.ts';

const LONG_CHARACTERS = 1_000_000;

type Step = WorkflowTemplateChanges['nodes'][number];

const isChanged = (step: Step): step is WorkflowTemplateNodeDraft => 'title' in step;

/** Whether sending, comparing or storing the template takes so long that others would notice. */
export function isLongTemplate({ nodes }: { readonly nodes: readonly Step[] }): boolean {
  let length = 0;
  for (const step of nodes) if (isChanged(step)) length += step.description.length + step.instructions.length;
  return length > LONG_CHARACTERS;
}

/** Leaves out the steps that are as in `base`. */
export function changesSince(
  base: WorkflowTemplateEditorView,
  draft: WorkflowTemplateEditorView,
): WorkflowTemplateChanges {
  const before = new Map(base.nodes.map((step) => [step.id, step]));
  const nodes = draft.nodes.map((step) => {
    const old = before.get(step.id);
    return old && isSameStep(old, step) ? { id: step.id } : step;
  });
  return { ...draft, nodes };
}

/** The whole draft again. Null when `base` lacks a step that was left out. */
export function withChanges(
  base: Pick<WorkflowTemplateEditorView, 'nodes'>,
  changes: WorkflowTemplateChanges,
): WorkflowTemplateEditorView | null {
  const before = new Map(base.nodes.map((step) => [step.id, step]));
  const nodes = changes.nodes.flatMap((step) => (isChanged(step) ? step : (before.get(step.id) ?? [])));
  return nodes.length === changes.nodes.length ? { ...changes, nodes } : null;
}

function isSameStep(left: WorkflowTemplateNodeDraft, right: WorkflowTemplateNodeDraft): boolean {
  if (left === right) return true;
  return (Object.keys(left) as (keyof WorkflowTemplateNodeDraft)[]).every((key) => {
    const [one, other] = [left[key], right[key]];
    return one === other || (typeof one === 'object' && JSON.stringify(one) === JSON.stringify(other));
  });
}

import { canonicalJson } from '../../support/canonical-json.ts';
import type {
  TaskTemplateEditorView,
  WorkflowTemplateEditorView,
} from '../../contracts/product-api/templates/editors.ts';
import { MAX_TEMPLATE_BYTES } from '../../contracts/templates/size.ts';
import { WORKFLOW_DRAFTS } from '../../local-data/device-state.ts';
import { sha256 } from '../../support/digest.ts';

/** What a member wrote, as one text: two versions with the same text differ in nothing that is worth saving. */
function workflowTemplateContent(template: WorkflowTemplateEditorView): string {
  const { title, description, settings, nodes, connections } = template;
  const content = {
    title: title.trim(),
    description: description.trim(),
    settings,
    nodes: nodes.map((node) => ({ ...node, title: node.title.trim() })),
    connections,
  };
  return canonicalJson(content, { ...WORKFLOW_DRAFTS.limits, maximumBytes: MAX_TEMPLATE_BYTES }).json;
}

export function contentDigest(template: WorkflowTemplateEditorView): string {
  return sha256(workflowTemplateContent(template));
}

export function hasSameContent(left: WorkflowTemplateEditorView, right: WorkflowTemplateEditorView): boolean {
  if (left === right) return true;
  // Most edits change a text, and then the long one of the whole template need not be written.
  const isSameText =
    left.description.trim() === right.description.trim() &&
    left.nodes.length === right.nodes.length &&
    left.nodes.every(({ title, instructions }, index) => {
      const other = right.nodes[index];
      return title.trim() === other?.title.trim() && instructions === other.instructions;
    });
  return isSameText && workflowTemplateContent(left) === workflowTemplateContent(right);
}

export function hasSameTaskContent(left: TaskTemplateEditorView, right: TaskTemplateEditorView): boolean {
  const [one, other] = [left, right].map(
    ({ title, description, instructions, execution, priority, agentConfiguration, guideStorageReference }) =>
      canonicalJson({
        title: title.trim(),
        description,
        instructions,
        execution,
        priority,
        agentConfiguration,
        guideStorageReference,
      }).json,
  );
  return one === other;
}

/** The draft as saving it leaves it: each step is pinned to the version that it was given. */
export function asSaved(
  draft: WorkflowTemplateEditorView,
  saved: WorkflowTemplateEditorView,
): WorkflowTemplateEditorView {
  const pins = new Map(saved.nodes.map(({ id, taskBranch }) => [id, taskBranch]));
  const nodes = draft.nodes.map((node) => {
    const given = pins.get(node.id) ?? null;
    const isOfFamily = (node.taskBranch?.lineageRootId ?? given?.lineageRootId) === given?.lineageRootId;
    return given && isOfFamily ? { ...node, taskBranch: given } : node;
  });
  return { ...draft, nodes };
}

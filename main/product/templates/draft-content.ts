/*
 * Decides when two versions of a template count as the same, and carries the result of a save over
 * to a draft. Comparisons and the digest work on a reduced copy, written as canonical JSON, so
 * that the order of object keys makes no difference.
 */
import { canonicalJson, isSameJson } from '../../support/canonical-json.ts';
import type {
  TaskTemplateEditorView,
  WorkflowTemplateEditorView,
} from '../../contracts/product-api/templates/editors.ts';
import { MAX_TEMPLATE_BYTES } from '../../contracts/templates/size.ts';
import { WORKFLOW_DRAFTS } from '../../local-data/device-state.ts';
import { sha256 } from '../../support/digest.ts';

/** What a member wrote: versions with the same content differ in nothing that is worth saving. */
function workflowTemplateContent({
  title,
  description,
  settings,
  nodes,
  connections,
}: WorkflowTemplateEditorView) {
  // Ids, revision, content hash and the editable flag stay out, so a newly saved version equals
  // the draft it came from. Titles and the description lose their outer spaces: 'Blend ' and
  // 'Blend' are the same content.
  return {
    title: title.trim(),
    description: description.trim(),
    settings,
    nodes: nodes.map((node) => ({ ...node, title: node.title.trim() })),
    connections,
  };
}

export function contentDigest(template: WorkflowTemplateEditorView): string {
  // Puts the size limit for templates in place of the drafts' own and keeps their other limits.
  const limits = { ...WORKFLOW_DRAFTS.limits, maximumBytes: MAX_TEMPLATE_BYTES };
  return sha256(canonicalJson(workflowTemplateContent(template), limits).json);
}

export function hasSameContent(left: WorkflowTemplateEditorView, right: WorkflowTemplateEditorView): boolean {
  return left === right || isSameJson(workflowTemplateContent(left), workflowTemplateContent(right));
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
    // A step without a pin takes the one it was given. A step pinned to lineage A accepts a new
    // pin of lineage A but keeps its own if the saved step has lineage B, as when another task was
    // chosen meanwhile. A step that the saved version lacks stays as it is.
    const isOfFamily = (node.taskBranch?.lineageRootId ?? given?.lineageRootId) === given?.lineageRootId;
    return given && isOfFamily ? { ...node, taskBranch: given } : node;
  });
  return { ...draft, nodes };
}

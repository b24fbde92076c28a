import type { TemplateBranchPin, WorkflowTemplateNodeDraft } from './editors.ts';

export type PinnedNode = Pick<WorkflowTemplateNodeDraft, 'id' | 'taskBranch'>;

/**
 * Saving gives steps new pins. A step that was edited on meanwhile takes over the new pin, unless the member has
 * chosen another one since.
 */
export function rebaseWorkflowTemplateNodePins(
  local: readonly WorkflowTemplateNodeDraft[],
  submitted: readonly PinnedNode[],
  committed: readonly PinnedNode[],
): readonly WorkflowTemplateNodeDraft[] {
  const pins = (nodes: readonly PinnedNode[]) => new Map(nodes.map(({ id, taskBranch }) => [id, taskBranch]));
  const before = pins(submitted);
  const after = pins(committed);
  return local.map((node) => {
    const sent = before.get(node.id);
    const saved = after.get(node.id);
    if (sent === undefined || saved === undefined || !samePin(node.taskBranch, sent)) return node;
    return { ...node, taskBranch: saved };
  });
}

function samePin(left: TemplateBranchPin | null, right: TemplateBranchPin | null): boolean {
  if (left === null || right === null) return left === right;
  return (
    left.libraryBranchId === right.libraryBranchId &&
    left.lineageRootId === right.lineageRootId &&
    left.revision === right.revision &&
    left.contentHash === right.contentHash
  );
}

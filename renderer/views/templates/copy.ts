/*
 * Writes a member's draft into another branch. Both functions load that branch first and give the
 * draft its identity and version fields, because a draft with those of the old branch would not
 * belong there. Either one returns false when a step fails.
 */
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import { settle } from '../../data/outcome.ts';
import type { TaskTemplate, WorkflowTemplate } from './content.ts';

// Puts the member's own version into a copy that was made of somebody else's. Done twice, it is the same.

/** It becomes an unsaved edit, which the copy's own editor saves. */
export async function copyWorkflowTemplate(
  methods: ProductMethods,
  branchId: string,
  expectedScope: string,
  mine: WorkflowTemplate,
): Promise<boolean> {
  const loaded = await settle(methods['library.workflowTemplate.load']({ branchId }));
  const kept = await settle(
    methods['library.workflowTemplate.localLoad']({ branchId, expectedScope, selection: 'unsaved' }),
  );
  if (!loaded.ok || !kept.ok) return false;
  const base = loaded.value;
  // Pins belong to the branch, so each step takes the pin of the step with the same id there, or
  // null if it has none.
  const pins = new Map(base.nodes.map(({ id, taskBranch }) => [id, taskBranch]));
  const { templateId, revision, contentHash, editable } = base;
  const nodes = mine.nodes.map((node) => ({ ...node, taskBranch: pins.get(node.id) ?? null }));
  const draft = { ...mine, nodes, templateId, branchId, revision, contentHash, editable };
  // The count of the edit already kept for this branch has to be repeated; with none it starts at
  // 0.
  const state = { base, draft, recoveryRevision: kept.value?.recoveryRevision ?? 0 };
  return (await settle(methods['library.workflowTemplate.localSave']({ state, expectedScope }))).ok;
}

export async function copyTaskTemplate(
  methods: ProductMethods,
  branchId: string,
  mine: TaskTemplate,
): Promise<boolean> {
  const loaded = await settle(methods['library.taskTemplate.load']({ branchId }));
  if (!loaded.ok) return false;
  const { templateId, revision, contentHash, editable } = loaded.value;
  const draft = { ...mine, templateId, branchId, revision, contentHash, editable };
  const outcome = await settle(methods['library.taskTemplate.save']({ draft }));
  // The fault "saved" counts as written, as it does in the editor's store, which then loads and
  // does not send again.
  return outcome.ok || outcome.fault === 'saved';
}

/*
 * Seeds one workflow template as two rows: a library branch that is its own lineage root, and a
 * template that points to that branch. Both rows get the same content hash, so they agree on which
 * definition they stand for.
 */
import { randomUUID } from 'node:crypto';
import { sha256 } from '../../../main/support/digest.ts';
import type { RowStore } from '../store/rows.ts';

interface SeededTemplate {
  readonly branchId: string;
  readonly organizationId: string;
  readonly ownerId: string;
  readonly title: string;
  readonly description: string;
  readonly definition: Readonly<Record<string, unknown>>;
}

/** Puts it into the Library. Returns its content hash. */
export function addWorkflowTemplate(
  store: RowStore,
  { branchId, organizationId, ownerId, title, description, definition }: SeededTemplate,
): string {
  // The hash depends on key order: `{a: 1, b: 2}` and `{b: 2, a: 1}` give different hashes.
  const hash = sha256(JSON.stringify(definition));
  store.save('library_branches', {
    id: branchId,
    organization_id: organizationId,
    owner_organization_id: organizationId,
    component_type: 'workflow_template',
    lineage_root_id: branchId,
    content_hash: hash,
  });
  store.save('workflow_templates', {
    id: randomUUID(),
    organization_id: organizationId,
    library_branch_id: branchId,
    owner_id: ownerId,
    title,
    description,
    definition,
    content_hash: hash,
  });
  return hash;
}

/*
 * Looks up board items for a caller and settles which role the caller has on them. The lookups
 * build on each other: visibility first, then the board, then the role, and for changes also
 * whether the item is still open. Because visibility comes first, an item that the caller may not
 * see is answered just like one that does not exist.
 */
import { refuse } from '../http/errors.ts';
import type { Context } from '../procedures/procedure.ts';
import type { Role, WorkflowRow } from '../store/collections.ts';
import { seen } from '../tables/sight.ts';
import type { BoardRow } from './progress.ts';

export interface Item {
  readonly workflow: WorkflowRow;
  readonly board: BoardRow;
  readonly role: Role;
}

export const leads = (role: Role): boolean => role === 'manager' || role === 'editor';

/** A workflow that the member sees; all others do not exist for them. */
export function findWorkflow(
  { store, sight }: Context,
  organizationId: string,
  id: string,
): WorkflowRow | undefined {
  // The query only answers whether the row exists, lies in this organization and is visible; the
  // row itself is then read from the store.
  const visible = store.database.get(
    `SELECT 1 FROM records WHERE collection = 'workflows' AND id = :id AND organization_id = :organizationId
     AND ${seen('workflows', 'records')}`,
    { ...sight, id: id.toLowerCase(), organizationId },
  );
  return visible === undefined ? undefined : store.find('workflows', id);
}

/** Whoever sees a workflow through its project alone only looks on, unless they lead the organization. */
export function roleIn({ store, caller }: Context, workflow: WorkflowRow): Role {
  // A role on the workflow itself wins, even a lower one: an organization's admin who is a viewer
  // here stays a viewer.
  const member = store.find('workflow_members', `${workflow.id}:${caller.id}`);
  if (member) return member.role;
  const colleague = store.find('organization_members', `${workflow.organization_id}:${caller.id}`);
  // Without a workflow role, any organization role but `member` counts as manager. Plain members,
  // and callers with no organization record, are viewers.
  return colleague && colleague.role !== 'member' ? 'manager' : 'viewer';
}

export function findItem(context: Context, organizationId: string, workflowId: string): Item {
  const workflow = findWorkflow(context, organizationId, workflowId);
  const board = workflow && context.store.find('workflow_board_instances', workflow.id);
  // A visible workflow without a board is no item and is refused in the same way.
  if (!board) throw refuse.notFound('workflow_not_found');
  return { workflow, board, role: roleIn(context, workflow) };
}

/** An item on which the member may work now. */
export function findOpenItem(context: Context, organizationId: string, workflowId: string): Item {
  const item = findItem(context, organizationId, workflowId);
  if (!leads(item.role)) throw refuse.notAllowed('workflow_not_editable');
  if (item.workflow.archived_at !== null) throw refuse.state('This item is archived.');
  if (item.workflow.completed_at !== null) throw refuse.state('This item is finished.');
  return item;
}

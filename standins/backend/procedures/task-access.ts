/*
 * Decides which tasks a member can reach and what they may do with them. A caller gets the row
 * from `findTask`, then `assertMay` asks `may`, which weighs role, ownership, review duty and the
 * state of task and workflow. `assertRevision` separately refuses work based on an outdated row.
 */
import { refuse } from '../http/errors.ts';
import { privateProjectOf } from '../projects/rights.ts';
import type { Role, TaskRow, TaskStatus } from '../store/collections.ts';
import { isVisible } from '../tables/sight.ts';
import type { Context } from './procedure.ts';

type TaskAction =
  | 'comment'
  | 'edit'
  | 'edit_due_date'
  | 'start'
  | 'complete'
  | 'cancel'
  | 'reassign'
  | 'archive'
  | 'review'
  | 'reopen';

const OPEN_TO_REASSIGN = new Set<TaskStatus>(['not_started', 'blocked']);
const CLOSED_BY_COMPLETION = new Set<TaskAction>(['edit', 'edit_due_date', 'reassign']);

/** A task that the member sees; all others do not exist for them. */
export function findTask({ store, sight }: Pick<Context, 'store' | 'sight'>, id: string): TaskRow {
  // A task that is hidden and one that does not exist end in the same refusal, so the answer does
  // not tell them apart.
  const task = isVisible(store.database, sight, 'tasks', id) ? store.find('tasks', id) : undefined;
  if (!task) throw refuse.notFound('task_not_found');
  return task;
}

/** Nobody sees into another's Private project, so a task from there lies in that of its owner, also a workflow's step. */
export function projectForOwner(store: Context['store'], projectId: string | null, ownerId: string | null) {
  const project = projectId === null ? undefined : store.find('projects', projectId);
  // Only a Private project with a known owner is replaced. The result is null when no Private
  // project is found for that owner.
  if (project?.kind !== 'private' || ownerId === null) return projectId;
  return privateProjectOf(store, project.organization_id, ownerId) ?? null;
}

export function assertRevision(task: TaskRow, expected: number): void {
  if (task.revision !== expected) throw refuse.stale();
}

/** The member's role in the task's workflow or project. Administrators lead every workflow. */
function roleFor({ store, caller }: Context, task: TaskRow): Role | undefined {
  if (task.workflow_id === null) {
    return store.find('project_members', `${task.project_id}:${caller.id}`)?.role;
  }
  const member = store.find('organization_members', `${task.organization_id}:${caller.id}`);
  // Any organization role other than 'member' counts as manager here, but only for workflow tasks;
  // project tasks returned above by project membership alone.
  if (member && member.role !== 'member') return 'manager';
  return store.find('workflow_members', `${task.workflow_id}:${caller.id}`)?.role;
}

const workflowOf = ({ store }: Context, { workflow_id: id }: TaskRow) =>
  id === null ? undefined : store.find('workflows', id);

function isClosedWorkflow(context: Context, task: TaskRow): boolean {
  const workflow = workflowOf(context, task);
  return workflow !== undefined && (workflow.archived_at !== null || workflow.completed_at !== null);
}

/** Whether the member has any say over the task, whatever its state. */
export function mayWorkOn(context: Context, task: TaskRow): boolean {
  const role = roleFor(context, task);
  return task.owner_id === context.caller.id || role === 'manager' || role === 'editor';
}

export function may(context: Context, task: TaskRow, action: TaskAction): boolean {
  // Commenting asks for no role and stays possible after completion; only an archived task or
  // workflow ends it.
  if (action === 'comment') return !(task.archived_at ?? workflowOf(context, task)?.archived_at);
  const role = roleFor(context, task);
  const owns = task.owner_id === context.caller.id;
  // The named reviewer needs no role or ownership, but the state checks below still apply.
  const reviews = action === 'review' && task.reviewer_id === context.caller.id;
  if (!reviews && !mayWorkOn(context, task)) return false;
  if (isClosedWorkflow(context, task)) return false;
  // Stands before the next check, so archiving is also allowed on a task already archived, though
  // not in a closed workflow.
  if (action === 'archive') return true;
  if (task.archived_at !== null) return false;
  // While an assignment is pending, only 'edit' and 'edit_due_date' get past this prefix test.
  if (task.assignment_status === 'pending' && !action.startsWith('edit')) return false;
  if (task.status === 'completed' && CLOSED_BY_COMPLETION.has(action)) return false;
  switch (action) {
    case 'edit':
      return task.workflow_id === null;
    case 'edit_due_date':
      return owns;
    case 'start':
      // In a workflow, a manager or editor may also start a human step that somebody else owns.
      return owns || (task.workflow_id !== null && task.execution_type === 'human');
    case 'complete':
      return task.execution_type !== 'agent_review';
    case 'review':
      return task.execution_type === 'agent_review';
    case 'reassign':
      // An owner who is only a collaborator cannot hand the task on.
      return OPEN_TO_REASSIGN.has(task.status) && role !== 'collaborator';
    case 'cancel':
    case 'reopen':
      return true;
  }
}

export function assertMay(context: Context, task: TaskRow, action: TaskAction): void {
  if (!may(context, task, action)) throw refuse.notAllowed(`task_${action}_not_allowed`);
}

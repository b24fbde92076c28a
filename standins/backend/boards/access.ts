/*
 * Keeps who may do what on a template's board and in the workflows that are its items. The board
 * row holds one map from user to role, while each workflow has member rows of its own, so a change
 * on the board is carried over to its workflows one by one. Requests are checked against the board
 * first, and setWorkflowRole does the writing for the workflows. It is also used when people join
 * a single workflow through its steps.
 */
import type { WorkflowBoardRequest } from '../../../main/contracts/boards/requests.ts';
import { refuse } from '../http/errors.ts';
import type { Context } from '../procedures/procedure.ts';
import type { Role, RowOf } from '../store/collections.ts';
import { branchWorkflowIds } from './branches.ts';

/**
 * Picks the request whose action has this name, so that a handler sees just the fields of its own
 * action.
 */
type Request<Action extends WorkflowBoardRequest['action']> = Extract<
  WorkflowBoardRequest,
  { action: Action }
>;

/** Who works on a template's board; before its first item that is the project, and whoever starts the item leads. */
export function boardMembers(
  { store, caller }: Context,
  branchId: string,
  projectId: string | null,
): Readonly<Record<string, Role>> {
  const board = store.find('workflow_boards', branchId);
  // Once the board exists, its own map decides and the project's members no longer matter.
  if (board) return board.members;
  const project = projectId === null ? [] : store.list('project_members', { project_id: projectId });
  // For a repeated key the last entry wins, so a caller who is an editor in the project still
  // comes out as manager.
  return Object.fromEntries([
    ...project.map(({ user_id: id, role }) => [id, role] as const),
    [caller.id, 'manager'] as const,
  ]);
}

function accessOf({ store, caller }: Context, board: RowOf<'workflow_boards'> | undefined) {
  const role = board?.members[caller.id];
  // A caller without a role gets the same null as for a missing board, and so learns nothing of
  // its members.
  if (!board || !role) return null;
  return {
    branchId: board.branch_id,
    revision: board.revision,
    role,
    members: Object.entries(board.members).map(([id, memberRole]) => ({
      id,
      name: store.find('profiles', id)?.display_name ?? '',
      role: memberRole,
    })),
  };
}

export function access(context: Context, organizationId: string, { branchId }: Request<'access'>) {
  const board = context.store.find('workflow_boards', branchId);
  // A board of another organization is treated as if there were none.
  return { access: accessOf(context, board?.organization_id === organizationId ? board : undefined) };
}

/** Gives a member another role on the board and on all its items, those under way included. */
export function updateMember(context: Context, organizationId: string, request: Request<'member.update'>) {
  const { store, caller } = context;
  const { branchId, userId, role } = request;
  const board = store.find('workflow_boards', branchId);
  if (board?.organization_id !== organizationId) throw refuse.notFound('workflow_board_not_found');
  if (board.members[caller.id] !== 'manager') throw refuse.notAllowed('workflow_members_not_editable');
  // Both the board's revision and the role that the caller saw must still hold. A person who is
  // not on the board counts as null, which is how somebody new is added.
  if (board.revision !== request.expectedRevision || (board.members[userId] ?? null) !== request.beforeRole) {
    throw refuse.stale('Somebody else changed the members. Look at them again.');
  }
  if (store.find('organization_members', `${organizationId}:${userId}`)?.status !== 'active') {
    throw refuse.argument('This person is no member of the organization.');
  }
  // The person is taken out first and put back only with a new role, so null removes them.
  const { [userId]: _before, ...others } = board.members;
  const members = role === null ? others : { ...others, [userId]: role };
  // This is checked on the map as it would become. If A is the only manager and B an editor,
  // making A an editor is refused, since nobody could change the members after that.
  if (!Object.values(members).includes('manager')) throw refuse.state('A board needs a manager.');
  const changed = store.save('workflow_boards', { branch_id: branchId, members });
  // The workflows do not read the board's map, so without this loop the person would keep their
  // old role in the items.
  for (const workflowId of branchWorkflowIds(store, branchId)) {
    setWorkflowRole(context, organizationId, workflowId, userId, role);
  }
  return { access: accessOf(context, changed), revision: changed.revision };
}

export function setWorkflowRole(
  { store }: Context,
  organizationId: string,
  workflowId: string,
  userId: string,
  role: Role | null,
): void {
  const member = { organization_id: organizationId, workflow_id: workflowId, user_id: userId };
  // Member rows are keyed by workflow and user, so a person has one role per workflow.
  if (role === null) store.remove('workflow_members', `${workflowId}:${userId}`);
  else store.save('workflow_members', { ...member, role });
}

/** Outside its workflow nobody finds a step or may act on it, so its owner and reviewer join as collaborators. */
export function admitPeople(
  context: Context,
  organizationId: string,
  workflowId: string,
  steps: readonly Pick<RowOf<'tasks'>, 'owner_id' | 'reviewer_id'>[],
): void {
  for (const userId of steps.flatMap((step) => [step.owner_id, step.reviewer_id])) {
    // Existing members are skipped, or a manager who owns a step would drop to collaborator.
    // Somebody who owns several steps is found here from the second one on.
    if (userId === null || context.store.find('workflow_members', `${workflowId}:${userId}`)) continue;
    setWorkflowRole(context, organizationId, workflowId, userId, 'collaborator');
  }
}

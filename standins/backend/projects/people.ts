/*
 * Reads and writes who belongs to a project and in which role. Memberships are rows keyed by
 * project and user, so setRole finds the one it changes without a search. membersOf gives them in
 * a fixed order, nameOf adds the names, and projectReply puts both together with the project's own
 * fields. projectReply reads the store anew, so it has to run after the changes that it should
 * show.
 */
import { refuse } from '../http/errors.ts';
import type { Context } from '../procedures/procedure.ts';
import type { Role, RowOf } from '../store/collections.ts';
import type { Project } from './rights.ts';

type Membership = RowOf<'project_members'>;

/** Viewers only look on. */
export const WORKING_ROLES: ReadonlySet<Role> = new Set(['manager', 'editor', 'collaborator']);

/**
 * The user id breaks ties: two members added at the same moment come out in the same order on each
 * call.
 */
export const membersOf = ({ store }: Pick<Context, 'store'>, projectId: string): Membership[] =>
  store
    .list('project_members', { project_id: projectId })
    .toSorted(
      (left, right) =>
        left.created_at.localeCompare(right.created_at) || left.user_id.localeCompare(right.user_id),
    );

/**
 * Without a profile the name is an empty string, so replies carry text and sorting by name needs
 * no null check.
 */
export const nameOf = ({ store }: Pick<Context, 'store'>, userId: string): string =>
  store.find('profiles', userId)?.display_name ?? '';

/** Adds somebody of the organization to a project, or gives them another role in it. */
export function setRole(
  { store, caller }: Pick<Context, 'store' | 'caller'>,
  project: Pick<Project, 'id' | 'organization_id'>,
  userId: string,
  role: Role,
): void {
  // Both checks come before the save, so a refused call changes nothing. added_by is passed only
  // for a new member; a change of role does not name the caller there.
  const { id, organization_id: organizationId } = project;
  const colleague = store.find('organization_members', `${organizationId}:${userId}`);
  if (colleague?.status !== 'active') throw refuse.notAllowed('active_member_required');
  const known = store.find('project_members', `${id}:${userId}`);
  store.save('project_members', {
    organization_id: organizationId,
    project_id: id,
    user_id: userId,
    role,
    ...(!known && { added_by: caller.id }),
  });
}

/** The answer to a command. The desktop knows the icon and the memory switch that it set, so they stay out of it. */
export function projectReply(context: Pick<Context, 'store' | 'caller'>, projectId: string) {
  // The caller is looked for among the present members, so somebody who has just left gets null,
  // as for a project that is gone.
  const project = context.store.find('projects', projectId);
  const members = membersOf(context, projectId);
  if (!project || !members.some(({ user_id: id }) => id === context.caller.id)) return null;
  return {
    id: project.id,
    organizationId: project.organization_id,
    createdBy: project.created_by,
    kind: project.kind,
    name: project.name,
    brief: project.brief,
    workspace: project.workspace,
    revision: project.revision,
    createdAt: project.created_at,
    updatedAt: project.updated_at,
    members: members.map(({ user_id: userId, role }) => ({ userId, role, name: nameOf(context, userId) })),
  };
}

import { Refusal, refuse } from '../http/errors.ts';
import type { Context } from '../procedures/procedure.ts';
import type { Role, RowOf } from '../store/collections.ts';
import { isVisible } from '../tables/sight.ts';

export type Project = RowOf<'projects'>;

/** Everybody has one in each of their organizations. */
export const privateProjectOf = (
  store: Context['store'],
  organizationId: string,
  userId: string,
): string | undefined =>
  store.list('projects', { organization_id: organizationId, kind: 'private', created_by: userId })[0]?.id;

/** Where the member puts new work. Without a project named it is their own. */
export function writableProject(
  { store, caller }: Pick<Context, 'store' | 'caller'>,
  organizationId: string,
  projectId?: string,
): string {
  const id = projectId ?? privateProjectOf(store, organizationId, caller.id);
  const member = store.find('project_members', `${id}:${caller.id}`);
  if (!id || member?.organization_id !== organizationId || member.role === 'viewer') {
    throw refuse.notAllowed('project_not_writable');
  }
  return id;
}

/** For each action the weakest role that may take it; the order of the roles is theirs in strength. */
const RIGHTS = `
WITH ranks (role, strength) AS (VALUES ('viewer', 1), ('collaborator', 2), ('editor', 3), ('manager', 4)),
needed (action, strength) AS (VALUES
  ('members', 4), ('settings', 4), ('archive', 4), ('move', 4), ('map', 4), ('templates', 4), ('automations', 4),
  ('automation_runner', 4), ('assign_others', 3), ('others_items', 3), ('edit_tasks', 3), ('add_work', 2),
  ('chat_changes', 2))
SELECT ranks.role, ranks.strength >= needed.strength AS allowed
FROM records member JOIN ranks ON ranks.role = member.payload ->> '$.role' JOIN needed ON needed.action = :action
WHERE member.collection = 'project_members' AND member.id = :projectId || ':' || :userId`;

const CONTACTS = `
SELECT member.user_id AS userId, profile.payload ->> '$.display_name' AS name
FROM records member JOIN records profile ON profile.collection = 'profiles' AND profile.id = member.user_id
WHERE member.collection = 'project_members' AND member.project_id = :projectId
  AND member.payload ->> '$.role' = 'manager' AND member.user_id <> :userId
ORDER BY fold(name), userId LIMIT 3`;

/** A project that the member is in; all others do not exist for them. */
export function findProject({ store, sight }: Context, id: string): Project {
  const project = isVisible(store.database, sight, 'projects', id) ? store.find('projects', id) : undefined;
  if (!project) throw refuse.notAllowed('project_not_found');
  return project;
}

/** What the member's role refuses them, together with whom to ask, or null when the role is not in the way. */
export function roleRefusal({ store, caller }: Context, project: Project, action: string) {
  const place = { projectId: project.id, userId: caller.id };
  const right = store.database.get<{ role: Role; allowed: number }>(RIGHTS, { ...place, action });
  if (!right) throw refuse.argument('unknown_project_action');
  if (right.allowed) return null;
  const managers = store.database.all<{ userId: string; name: string }>(CONTACTS, place);
  return {
    code: 'project_role_refused',
    reason: 'project_manager_required',
    action,
    projectId: project.id,
    projectName: project.name,
    role: right.role,
    contactKind: 'manager',
    contacts: managers.slice(0, 2),
    moreContacts: managers.length > 2,
  };
}

export function assertMay(context: Context, project: Project, action: string): void {
  const refusal = roleRefusal(context, project, action);
  if (!refusal) return;
  const details = JSON.stringify(refusal);
  throw new Refusal(403, { code: 'PT403', message: refusal.reason, details, hint: null });
}

interface Target {
  readonly target_project_id: string;
  readonly expected_revision: number;
}

/** A project on which the member may do this, at the revision that they last saw. */
export function findTarget(context: Context, target: Target, action?: string): Project {
  const project = findProject(context, target.target_project_id);
  if (action !== undefined) assertMay(context, project, action);
  if (project.revision !== target.expected_revision) throw refuse.stale();
  return project;
}

export function findSharedTarget(context: Context, target: Target, action?: string): Project {
  if (findProject(context, target.target_project_id).kind === 'private') {
    throw refuse.state('private_project_fixed');
  }
  return findTarget(context, target, action);
}

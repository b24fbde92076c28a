/*
 * Turns a stored project and its memberships into what one member may see. `projectView` checks
 * the organization first, then looks up the caller's own membership, and only then builds the view
 * with each member joined to a person by user id. Counts are left out of its result, so the caller
 * adds them before `byProjectOrder` can sort complete views.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import type { AccessRole } from '../../contracts/work-items/records.ts';
import type { PersonView } from '../../contracts/product-api/people/people.ts';
import type { ProjectView } from '../../contracts/product-api/projects/views.ts';
import type { ProjectCounts } from '../../local-data/cache.ts';
import type { ActiveMember } from '../context/context.ts';
import { displayPerson, unavailablePerson } from '../people/display-person.ts';

/** A project wherever it was read. The answer to a command leaves out the icon and the memory switch. */
export interface ProjectRecord {
  readonly id: string;
  readonly organizationId: string;
  readonly kind: 'private' | 'shared';
  readonly name: string;
  readonly icon?: string | null;
  readonly memoryEnabled?: boolean | null;
  readonly brief: string;
  readonly workspace: WorkspaceSelection | null;
  readonly createdBy: string;
  readonly revision: number;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface ProjectMembership {
  readonly userId: string;
  readonly role: AccessRole;
}

/**
 * One shared object, so treat it as read-only and replace it instead of raising a number in it.
 */
export const EMPTY_COUNTS: ProjectCounts = { workflows: 0, openTasks: 0, needsMe: 0 };

/** A project as the member sees it, or null when they are not in it. */
export function projectView(
  project: ProjectRecord,
  members: readonly ProjectMembership[],
  people: ReadonlyMap<string, PersonView>,
  { organizationId, userId }: Pick<ActiveMember, 'organizationId' | 'userId'>,
): Omit<ProjectView, 'counts'> | null {
  // Must come before the membership lookup: a project of another organization throws `forbidden`,
  // while a project of this one without the member gives null.
  assertOwnProject(project, organizationId);
  const own = members.find((member) => member.userId === userId);
  if (!own) return null;
  const { workspace } = project;
  // A missing or null icon becomes `folder`, and a missing or null memory switch becomes true, but
  // a stored false stays false. Members who are not in `people` keep their place and role under an
  // unavailable person, so the list is as long as `members`.
  return {
    id: project.id,
    kind: project.kind,
    name: project.name,
    icon: project.icon ?? 'folder',
    memoryEnabled: project.memoryEnabled ?? true,
    brief: project.brief,
    workspace: workspace && { label: workspace.label, sharedId: workspace.shared_id ?? null },
    members: members.map((member) => ({
      ...(people.get(member.userId) ?? unavailablePerson(member.userId)),
      role: member.role,
    })),
    createdBy: project.createdBy,
    revision: project.revision,
    createdAt: project.createdAt,
    updatedAt: project.updatedAt,
    role: own.role,
  };
}

export function assertOwnProject(project: { readonly organizationId: string }, organizationId: string): void {
  // Ids that differ only in letter case count as the same organization.
  if (project.organizationId.toLowerCase() === organizationId.toLowerCase()) return;
  throw new ProductBoundaryError('forbidden', 'Project access is unavailable.');
}

/** Somebody whose name came along with the answer. */
export function namedPerson(id: string, name: string): PersonView {
  // The trimmed name replaces the one from `displayPerson`, and a name of nothing but spaces
  // becomes `Member`.
  return { ...displayPerson(id, name), name: name.trim() || 'Member' };
}

/** The Private project first, then the last changed. */
export function byProjectOrder(left: ProjectView, right: ProjectView): number {
  // With a private left and a shared right the first line gives 0 - 1 = -1, so the left one leads.
  // Equal times, or a time that does not parse (NaN is falsy), fall through to the id, which keeps
  // the order stable.
  return (
    Number(right.kind === 'private') - Number(left.kind === 'private') ||
    Date.parse(right.updatedAt) - Date.parse(left.updatedAt) ||
    left.id.localeCompare(right.id)
  );
}

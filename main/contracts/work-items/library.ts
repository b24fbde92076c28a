/*
 * Decides who may edit or delete a branch of the Library and whether a usage event is well formed.
 * Edit rights come from the nearest owner: the walk starts at the branch and climbs through its
 * containers until one has an owner or a check refuses. Deletion builds on the edit decision,
 * excludes two kinds and adds one case for organization standards.
 */
import { isActiveMember } from './permissions.ts';
import { hasOrganizationAdminAuthority, type Actor } from './records.ts';
import { ruleFailure, ruleSuccess, type RuleResult } from './result.ts';

export const LIBRARY_COMPONENT_TYPES = ['skill', 'task_template', 'workflow_template'] as const;
export type LibraryComponentType = (typeof LIBRARY_COMPONENT_TYPES)[number];

export const BRANCH_KINDS = ['built_in', 'personal', 'standard', 'workflow_scoped'] as const;

/** The report of replacing an organization standard lists at most this many affected policy groups. */
export const STANDARD_REPLACEMENT_AFFECTED_GROUP_ID_LIMIT = 100;

export interface LibraryBranchRecord {
  readonly id: string;
  readonly organizationId: string | null;
  /** "built_in", "personal", "standard" or "workflow_scoped"; a kind unknown here follows the general steps. */
  readonly branchKind: string;
  readonly ownerUserId: string | null;
  readonly ownerOrganizationId: string | null;
  /** The branch that this one lives in, such as a workflow template for its task templates. */
  readonly containerBranchId: string | null;
  readonly deletedAt: string | null;
}

interface LibraryUsageFact {
  readonly componentType: 'skill' | 'task_template' | 'workflow_template';
  readonly eventType: 'activated' | 'instantiated' | 'started' | 'completed';
  readonly taskId: string | null;
  readonly workflowId: string | null;
}

/** `branchesById` must hold the chain of containers for a contained branch to be judged. */
export function canEditLibraryBranch(
  branch: LibraryBranchRecord,
  actor: Actor,
  branchesById: ReadonlyMap<string, LibraryBranchRecord>,
): boolean {
  const visited = new Set<string>();
  let current: LibraryBranchRecord | undefined = branch;
  while (current !== undefined && !visited.has(current.id)) {
    const { organizationId, containerBranchId } = current;
    // These checks run again for each container reached, so a deleted container or one without an
    // organization also blocks what lives inside it.
    if (current.deletedAt !== null || organizationId === null || current.branchKind === 'standard')
      return false;
    if (!isActiveMember(actor, organizationId)) return false;
    // A personal owner settles the matter: an administrator who is not that owner is refused, and
    // the containers are not consulted.
    if (current.ownerUserId !== null) return current.ownerUserId === actor.actorUserId;
    if (current.ownerOrganizationId !== null) {
      return hasOrganizationAdminAuthority(actor.organizationMembership, organizationId);
    }
    // A branch without an owner takes its rights from its container. If it lives in a template
    // that belongs to the actor, the second round returns true.
    if (containerBranchId === null) return false;
    visited.add(current.id);
    current = branchesById.get(containerBranchId);
  }
  // Reached when a container is absent from the map or the containers form a loop, which the
  // visited ids stop.
  return false;
}

export function canDeleteLibraryBranch(
  branch: LibraryBranchRecord,
  actor: Actor,
  branchesById: ReadonlyMap<string, LibraryBranchRecord>,
): boolean {
  // This comes first because the owner of a built-in branch may edit it and would otherwise be
  // allowed to delete it too.
  if (branch.branchKind === 'built_in' || branch.branchKind === 'workflow_scoped') return false;
  if (canEditLibraryBranch(branch, actor, branchesById)) return true;
  const { organizationId } = branch;
  // canEditLibraryBranch refuses a standard even to administrators, so deleting one needs this
  // separate path. The owning organization must be the one the standard is filed under.
  return (
    branch.branchKind === 'standard' &&
    branch.deletedAt === null &&
    organizationId !== null &&
    branch.ownerOrganizationId === organizationId &&
    isActiveMember(actor, organizationId) &&
    hasOrganizationAdminAuthority(actor.organizationMembership, organizationId)
  );
}

export function validateLibraryUsageEvent<Fact extends LibraryUsageFact>(event: Fact): RuleResult<Fact> {
  if (event.componentType === 'skill') {
    return event.eventType === 'activated'
      ? ruleSuccess(event)
      : ruleFailure('invalid_skill_usage_event', 'Skills emit only activated usage facts.', ['eventType']);
  }
  // Past the skill check the component is a template, and each kind needs its own id: a workflow
  // id does not make up for a missing task id.
  if (event.eventType === 'activated') {
    return ruleFailure(
      'invalid_template_usage_event',
      'Task and workflow templates emit only instantiated, started, or completed facts.',
      ['eventType'],
    );
  }
  if (event.componentType === 'task_template' && event.taskId === null) {
    return ruleFailure(
      'task_template_correlation_required',
      'Task-template usage facts require a live task correlation.',
      ['taskId'],
    );
  }
  if (event.componentType === 'workflow_template' && event.workflowId === null) {
    return ruleFailure(
      'workflow_template_correlation_required',
      'Workflow-template usage facts require a live workflow correlation.',
      ['workflowId'],
    );
  }
  return ruleSuccess(event);
}

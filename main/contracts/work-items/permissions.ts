/*
 * Decides whether an actor may perform an action on a workflow or a task, using only the records
 * passed in. Both checks answer false unless the actor is an active member of the organization. A
 * task action must first pass gates on archive, status and assignment, and then the rules for a
 * standalone task or for one inside a workflow. The workflow rules draw on an access level, which
 * organization administrators get without a workflow role.
 */
import {
  hasOrganizationAdminAuthority,
  isActiveOrganizationMember,
  type AccessRole,
  type Actor,
  type TaskRecord,
  type TaskStatus,
  type WorkflowRecord,
} from './records.ts';

type WorkflowAccessLevel = 'none' | 'organization_administrator' | AccessRole;

export type WorkflowAction =
  | 'read'
  | 'archive'
  | 'restore'
  | 'complete'
  | 'manage_members'
  | 'update_structure'
  | 'update_metadata'
  | 'create_task'
  | 'delete_task';

export type TaskAction =
  | 'read'
  | 'comment'
  | 'edit'
  | 'edit_due_date'
  | 'reassign'
  | 'cancel'
  | 'complete'
  | 'start'
  | 'reset'
  | 'submit_review'
  | 'replace_review'
  | 'direct_reopen'
  | 'cascade_reopen'
  | 'cancel_share';

export type PermissionTask = Pick<
  TaskRecord,
  | 'organizationId'
  | 'workflowId'
  | 'status'
  | 'assignmentStatus'
  | 'sharingRecipientId'
  | 'executionType'
  | 'ownerId'
  | 'reviewerId'
  | 'archivedAt'
>;

/** The workflow board changes these; nobody may do so through the workflow itself. */
const BOARD_ONLY_ACTIONS: ReadonlySet<string> = new Set([
  'create_task',
  'delete_task',
  'update_metadata',
  'update_structure',
]);
const FIXED_ONCE_COMPLETED: ReadonlySet<string> = new Set([
  'edit',
  'edit_due_date',
  'reassign',
  'cancel_share',
]);
const OPEN_WHILE_PENDING: ReadonlySet<string> = new Set([
  'read',
  'comment',
  'edit',
  'edit_due_date',
  'cancel_share',
]);
/**
 * Left out are not_started, blocked and completed: a reset from any of these is refused for owners
 * and managers alike.
 */
const RESETTABLE: ReadonlySet<TaskStatus> = new Set([
  'in_progress',
  'needs_input',
  'needs_review',
  'error',
  'cancelled',
  'waiting',
]);

/** A membership that belongs to somebody else grants nothing. */
export function isActiveMember(actor: Actor, organizationId: string): boolean {
  const membership = actor.organizationMembership;
  return membership?.userId === actor.actorUserId && isActiveOrganizationMember(membership, organizationId);
}

/**
 * Organization authority is tested before the workflow role, so an administrator who is also a
 * viewer of the workflow still gets the managing level. A membership for another workflow or
 * another user yields 'none'.
 */
export function workflowAccessLevel(
  workflow: Pick<WorkflowRecord, 'id' | 'organizationId'>,
  actor: Actor,
): WorkflowAccessLevel {
  if (!isActiveMember(actor, workflow.organizationId)) return 'none';
  if (hasOrganizationAdminAuthority(actor.organizationMembership, workflow.organizationId)) {
    return 'organization_administrator';
  }
  const membership = actor.workflowMembership;
  return membership?.workflowId === workflow.id && membership.userId === actor.actorUserId
    ? membership.role
    : 'none';
}

export function canPerformWorkflowAction(
  workflow: WorkflowRecord,
  actor: Actor,
  action: WorkflowAction,
): boolean {
  if (BOARD_ONLY_ACTIONS.has(action)) return false;
  const level = workflowAccessLevel(workflow, actor);
  if (level === 'none') return false;
  if (action === 'read') return true;
  if (!isManaging(level)) return false;
  // These two look at the archive alone, so a completed workflow can still be archived and
  // restored. The remaining actions need it open.
  if (action === 'restore') return workflow.archivedAt !== null;
  if (action === 'archive') return workflow.archivedAt === null;
  return isOpen(workflow);
}

export function canPerformTaskAction(
  task: PermissionTask,
  workflow: WorkflowRecord | null,
  actor: Actor,
  action: TaskAction,
): boolean {
  if (!passesTaskGates(task, actor, action)) return false;
  return task.workflowId === null
    ? canActOnStandaloneTask(task, workflow, actor, action)
    : canActOnWorkflowTask(task, workflow, actor, action);
}

/**
 * Refuses what no role can make up for; true only means that the standalone or workflow rules
 * decide next. The returns for start, reset and reassign must stay after the archive, membership
 * and pending checks, which they would otherwise skip.
 */
function passesTaskGates(task: PermissionTask, actor: Actor, action: TaskAction): boolean {
  if (task.workflowId !== null && action === 'edit') return false;
  if (task.archivedAt && action !== 'read') return false;
  if (task.status === 'completed' && FIXED_ONCE_COMPLETED.has(action)) return false;
  if (!isActiveMember(actor, task.organizationId)) return false;
  if (task.assignmentStatus === 'pending') {
    if (!OPEN_WHILE_PENDING.has(action)) return false;
    const isRecipient = task.sharingRecipientId === actor.actorUserId;
    // While the share is pending, its recipient may at most read and comment; editing the task or
    // calling the share off is left to others.
    if (isRecipient && action !== 'read' && action !== 'comment') return false;
  } else if (action === 'cancel_share') return false;
  // An agent or agent_review task is started by its owner alone; for a user task the later rules
  // choose who.
  if (action === 'start') return task.executionType === 'user' || task.ownerId === actor.actorUserId;
  if (action === 'reset') return RESETTABLE.has(task.status);
  if (action === 'reassign') {
    // Being a collaborator in either place bars reassignment, even for the task's owner.
    const isCollaborator =
      actor.projectRole === 'collaborator' ||
      (task.workflowId !== null && actor.workflowMembership?.role === 'collaborator');
    return isWaitingToStart(task) && !isCollaborator;
  }
  return true;
}

function canActOnStandaloneTask(
  task: PermissionTask,
  workflow: WorkflowRecord | null,
  actor: Actor,
  action: TaskAction,
): boolean {
  // A workflow for a task that has none: the caller mixed up its records.
  if (workflow !== null) return false;
  const isOwner = task.ownerId === actor.actorUserId;
  const role = actor.projectRole ?? null;
  if (action === 'read' || action === 'comment') {
    return isOwner || task.reviewerId === actor.actorUserId || role !== null;
  }
  // Past this line the actor is the owner, a project manager or a project editor, and the cases
  // below only narrow that. A manager who does not own the task can complete a user task, for
  // example, but neither start it nor move its due date.
  if (!isOwner && role !== 'manager' && role !== 'editor') return false;
  switch (action) {
    case 'start':
    case 'edit_due_date':
      return isOwner;
    case 'submit_review':
    case 'replace_review':
      return task.executionType === 'agent_review';
    case 'complete':
      return task.executionType !== 'agent_review';
    case 'cascade_reopen':
      return false;
    default:
      return true;
  }
}

function canActOnWorkflowTask(
  task: PermissionTask,
  workflow: WorkflowRecord | null,
  actor: Actor,
  action: TaskAction,
): boolean {
  const isOwner = task.ownerId === actor.actorUserId;
  const isReviewer = task.reviewerId === actor.actorUserId;
  const isReading = action === 'read' || action === 'comment';
  // Without the workflow record no access level can be worked out, so only the owner and the
  // reviewer get in, and only to read or comment.
  if (workflow === null) return isReading && (isOwner || isReviewer);
  if (workflow.id !== task.workflowId || workflow.organizationId !== task.organizationId) return false;
  const level = workflowAccessLevel(workflow, actor);
  if (isReading) {
    // Ownership or review is enough to read without a workflow role. Comments stop once the
    // workflow is archived, but not when it is merely completed.
    const mayRead = level !== 'none' || isOwner || isReviewer;
    return mayRead && (action === 'read' || workflow.archivedAt === null);
  }
  if (level === 'none' || !isOpen(workflow)) return false;
  switch (action) {
    case 'edit_due_date':
      return isOwner;
    case 'cascade_reopen':
      return isManaging(level);
    case 'submit_review':
    case 'replace_review':
      return task.executionType === 'agent_review' && (isManaging(level) || isReviewer);
    case 'complete':
      return task.executionType !== 'agent_review' && (isManaging(level) || isOwner);
    default:
      return isManaging(level) || isOwner;
  }
}

function isManaging(level: WorkflowAccessLevel): boolean {
  return level === 'manager' || level === 'editor' || level === 'organization_administrator';
}

function isOpen(workflow: WorkflowRecord): boolean {
  return workflow.archivedAt === null && workflow.completedAt === null;
}

function isWaitingToStart(task: Pick<TaskRecord, 'status'>): boolean {
  return task.status === 'not_started' || task.status === 'blocked';
}

import type { PlainRecord } from '../values/records.ts';

export const TASK_ASSIGNMENT_STATUSES = ['assigned', 'pending', 'declined', 'cancelled'] as const;
type TaskAssignmentStatus = (typeof TASK_ASSIGNMENT_STATUSES)[number];

export const TASK_STATUSES = [
  'not_started',
  'blocked',
  'in_progress',
  'waiting',
  'needs_input',
  'needs_review',
  'error',
  'cancelled',
  'completed',
] as const;
export type TaskStatus = (typeof TASK_STATUSES)[number];

/** As the database counts them. "sharing", on its way to another member, is shown as not started. */
export const DATABASE_TASK_STATUSES = [...TASK_STATUSES, 'sharing'] as const;
export type DatabaseTaskStatus = (typeof DATABASE_TASK_STATUSES)[number];

/** Most urgent first. */
export const TASK_PRIORITIES = ['critical', 'high', 'medium', 'low', 'very_low'] as const;
export type TaskPriority = (typeof TASK_PRIORITIES)[number];

/** "agent_review": an agent carries the task out and a person reviews the result. */
export const EXECUTION_TYPES = ['user', 'agent', 'agent_review'] as const;
export type ExecutionType = (typeof EXECUTION_TYPES)[number];

/** The database says "human" for "user". */
export const DATABASE_EXECUTION_TYPES = ['human', 'agent', 'agent_review'] as const;
export type DatabaseExecutionType = (typeof DATABASE_EXECUTION_TYPES)[number];

/** The roles in a workflow and in a project. */
export const ACCESS_ROLES = ['manager', 'editor', 'collaborator', 'viewer'] as const;
export type AccessRole = (typeof ACCESS_ROLES)[number];

export const COMPLETED_OUTCOME_KEY = 'completed';
export type OutcomeKey = 'completed' | 'error';

export interface InputConnection {
  readonly id: string;
  readonly fromTaskId: string;
  /** The outcome of the upstream task that the connection waits for. */
  readonly outcomeKey: string;
  /** An optional connection never holds a task back. */
  readonly required: boolean;
}

/** The review fields of a task, all null until its output is reviewed. */
export interface TaskReviewFields {
  readonly reviewScore: number | null;
  readonly reviewComment: string | null;
  readonly reviewedBy: string | null;
  readonly reviewedAt: string | null;
  readonly reviewedOutputHash: string | null;
}

/** What the rules read of a task. Each rule asks only for the fields that it needs. */
export interface TaskRecord extends TaskReviewFields {
  readonly id: string;
  readonly organizationId: string;
  /** Null for a standalone task. */
  readonly workflowId: string | null;
  readonly status: TaskStatus;
  readonly assignmentStatus: TaskAssignmentStatus;
  readonly sharingRecipientId: string | null;
  readonly executionType: ExecutionType;
  readonly ownerId: string;
  readonly reviewerId: string | null;
  readonly archivedAt?: string | null | undefined;
  readonly outcomeKey?: string | null | undefined;
  /** "retry_exhausted" marks an agent task that failed for good. */
  readonly executionError: string | null;
  readonly inputConnections: readonly InputConnection[];
  /** Set on an earlier run of a workflow stage once a newer run replaced it. */
  readonly supersededByTaskId?: string | null | undefined;
  readonly resultText: string | null;
  readonly resultData: PlainRecord | null;
  readonly instructions: string;
  readonly title: string;
}

export interface WorkflowRecord {
  readonly id: string;
  readonly organizationId: string;
  readonly archivedAt: string | null;
  readonly completedAt: string | null;
}

export interface OrganizationMembership {
  readonly organizationId: string;
  readonly userId: string;
  /** Only "active" gives access. */
  readonly status: string;
  readonly role: string;
}

export interface WorkflowMembership {
  readonly workflowId: string;
  readonly userId: string;
  readonly role: AccessRole;
}

/** The member whom a permission rule judges. */
export interface Actor {
  readonly actorUserId: string;
  readonly organizationMembership: OrganizationMembership | null;
  readonly workflowMembership?: WorkflowMembership | null | undefined;
  /** The member's role in the task's project. */
  readonly projectRole?: AccessRole | null | undefined;
}

export function isActiveOrganizationMember(
  membership: OrganizationMembership | null | undefined,
  organizationId?: string,
): membership is OrganizationMembership {
  return (
    membership?.status === 'active' &&
    (organizationId === undefined || membership.organizationId === organizationId)
  );
}

export function hasOrganizationAdminAuthority(
  membership: OrganizationMembership | null | undefined,
  organizationId?: string,
): boolean {
  return (
    isActiveOrganizationMember(membership, organizationId) &&
    (membership.role === 'administrator' || membership.role === 'owner')
  );
}

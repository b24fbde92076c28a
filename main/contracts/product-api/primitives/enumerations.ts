export const TASK_STATUSES = [
  'error',
  'blocked',
  'cancelled',
  'completed',
  'in_progress',
  'waiting',
  'needs_attention',
  'not_started',
] as const;
export type TaskStatus = (typeof TASK_STATUSES)[number];

export const TASK_EXECUTIONS = ['agent', 'agent_review', 'user'] as const;
export type TaskExecution = (typeof TASK_EXECUTIONS)[number];

export const TASK_PRIORITIES = ['critical', 'high', 'low', 'medium', 'very_low'] as const;
export type TaskPriority = (typeof TASK_PRIORITIES)[number];

/** Where a task stands in a member's own list. */
export const TASK_PLACEMENTS = ['automatic', 'deprioritized', 'priority'] as const;
export type TaskPlacement = (typeof TASK_PLACEMENTS)[number];

export const TASK_ACTIONS = [
  'apply_template',
  'archive',
  'restore',
  'reset',
  'accept_share',
  'decline_share',
  'cancel_share',
  'change_execution',
  'cancel',
  'comment',
  'complete',
  'create',
  'edit',
  'edit_due_date',
  'reassign',
  'review',
  'reopen_cascade',
  'reopen_direct',
  'start',
  'upload_attachment',
] as const;
export type TaskAction = (typeof TASK_ACTIONS)[number];

export const WORKFLOW_ACTIONS = [
  'archive',
  'complete',
  'create',
  'delete_tasks',
  'edit_metadata',
  'edit_structure',
  'manage_members',
  'restore',
] as const;
export type WorkflowAction = (typeof WORKFLOW_ACTIONS)[number];

export const LIBRARY_COMPONENT_TYPES = ['skill', 'task_template', 'workflow_template'] as const;
export type LibraryComponentType = (typeof LIBRARY_COMPONENT_TYPES)[number];

export const LIBRARY_ACTIONS = [
  'delete',
  'edit',
  'fork',
  'import',
  'materialize',
  'share',
  'standardize',
] as const;
export type LibraryAction = (typeof LIBRARY_ACTIONS)[number];

export { LIBRARY_COMPONENT_TYPES, type LibraryComponentType } from '../../work-items/library.ts';
export {
  EXECUTION_TYPES as TASK_EXECUTIONS,
  TASK_PRIORITIES,
  type ExecutionType as TaskExecution,
  type TaskPriority,
} from '../../work-items/records.ts';

/** As the window shows them: one status stands for all that waits for a person. */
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
/**
 * Derived from the array, so a status added there joins the type as well. Without `as const` this
 * would be plain `string`.
 */
export type TaskStatus = (typeof TASK_STATUSES)[number];

/** Where a task stands in a member's own list. */
export const TASK_PLACEMENTS = ['automatic', 'deprioritized', 'priority'] as const;
export type TaskPlacement = (typeof TASK_PLACEMENTS)[number];

/**
 * Names are matched whole: a set that holds `edit` does not thereby hold `edit_due_date`.
 */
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

/**
 * The length of this list also counts when it is given to `parseActionSet`, which refuses more
 * entries than there are allowed names: with these eight, a list of nine fails before its entries
 * are read.
 */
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

export const LIBRARY_ACTIONS = [
  'delete',
  'edit',
  'fork',
  'import',
  'materialize',
  'share',
  'standardize',
] as const;

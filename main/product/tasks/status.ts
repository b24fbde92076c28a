import { cutWhole } from '../../contracts/values/text.ts';
import type { TaskStatus } from '../../contracts/product-api/primitives/index.ts';
import type { TaskRecord } from '../../repositories/records.ts';

type StatusEvidence = Pick<TaskRecord, 'status' | 'runStatus' | 'executionError'>;

const MAX_SKIP_REASON_LENGTH = 500;

/** The statuses, as the database counts them, of tasks on which work is still to be done. */
export const ACTIVE_TASK_STATUSES = [
  'not_started',
  'in_progress',
  'needs_input',
  'needs_review',
  'error',
  'waiting',
  'sharing',
] as const;

/** Members see one status for everything that waits for a person. */
export function publicTaskStatus(status: TaskRecord['status']): TaskStatus {
  return status === 'needs_input' || status === 'needs_review' ? 'needs_attention' : status;
}

/** What a task that needs attention waits for. */
export function attentionKindOf({ status }: Pick<TaskRecord, 'status'>): 'review' | 'input' | null {
  return status === 'needs_review' ? 'review' : status === 'needs_input' ? 'input' : null;
}

/** Why a task counts as done although nobody did it. */
export function taskSkipView({
  status,
  skippedAt,
  skipReason,
}: Pick<TaskRecord, 'status' | 'skippedAt' | 'skipReason'>): {
  readonly skippedAt?: string;
  readonly skipReason?: string;
} {
  if (status !== 'completed' || skippedAt === null) return {};
  return { skippedAt, ...(skipReason && { skipReason: cutWhole(skipReason, MAX_SKIP_REASON_LENGTH) }) };
}

function taskRetriesUsedUp(task: StatusEvidence): boolean {
  return task.status === 'error' && task.executionError === 'retry_exhausted';
}

/** The agent failed for good, and nobody can send the work back a stage: the task is over, like a cancelled one. */
export function taskFinishedByRetries(task: StatusEvidence): boolean {
  return taskRetriesUsedUp(task) && task.runStatus !== null && task.runStatus !== 'succeeded';
}

export function isTaskInCancelledView(task: StatusEvidence): boolean {
  return task.status === 'cancelled' || taskFinishedByRetries(task);
}

/** The agent of a task in progress has not begun yet. */
export function taskLaunchPending({ status, runStatus }: StatusEvidence): boolean {
  return status === 'in_progress' && runStatus === 'starting';
}

import { openDependents } from '../boards/progress.ts';
import { refuse } from '../http/errors.ts';
import { endRun } from '../runs/runs.ts';
import type { TaskRow, TaskStatus } from '../store/collections.ts';
import { read } from '../store/rows.ts';
import type { Context } from './procedure.ts';
import { may } from './task-access.ts';
import { changeTask } from './task-changes.ts';

const OVER = new Set<TaskStatus>(['completed', 'cancelled', 'error']);
const UNBEGUN = new Set<TaskStatus>(['blocked', 'not_started']);

/** A step and all that builds on it. What was cancelled stays so, but what comes after it does not. */
const BUILT_ON = `
WITH RECURSIVE affected (id) AS (
  SELECT :taskId
  UNION
  SELECT step.id FROM affected, records step, json_each(step.payload, '$.input_connections') input
  WHERE step.collection = 'tasks' AND step.workflow_id = :workflowId
    AND input.value ->> '$.from_task_id' = affected.id
)
SELECT payload FROM records WHERE collection = 'tasks' AND id IN (SELECT id FROM affected)
  AND (id = :taskId OR payload ->> '$.status' <> 'cancelled')
ORDER BY id <> :taskId, payload ->> '$.canvas_position.x', id`;

/** The steps that open again with a finished one, itself first. */
export function stepsToReopen({ store }: Context, task: TaskRow): TaskRow[] {
  if (task.workflow_id === null || task.status !== 'completed') return [task];
  return store.database
    .all<{ payload: string }>(BUILT_ON, { taskId: task.id, workflowId: task.workflow_id })
    .map(({ payload }) => read<'tasks'>(payload));
}

/** How the member may reopen a task: alone while nobody has built on it, or with the steps that follow. */
export function waysToReopen(context: Context, task: TaskRow): { direct: boolean; cascade: boolean } {
  const isOpen = OVER.has(task.status) && task.workflow_node_id === null && may(context, task, 'reopen');
  const [, ...later] = isOpen ? stepsToReopen(context, task) : [];
  return {
    direct: isOpen && later.every(({ status }) => UNBEGUN.has(status)),
    cascade: isOpen && task.workflow_id !== null && task.status === 'completed',
  };
}

/** Opens a task again, and puts off what waits for it until it is done once more. */
export function reopen(context: Context, task: TaskRow): TaskRow {
  const { store } = context;
  const { workflow_id: workflowId } = task;
  for (const step of stepsToReopen(context, task)) {
    startAfresh(context, step, workflowId === null ? 'not_started' : 'blocked');
  }
  if (workflowId !== null) openDependents(store, workflowId);
  return store.find('tasks', task.id) ?? task;
}

/** Leaves nothing of how the task went before but its result. */
export function startAfresh(context: Context, task: TaskRow, status: 'not_started' | 'blocked'): TaskRow {
  endRun(context.store, task.id);
  return changeTask(context, task, {
    status,
    outcome_key: null,
    intended_launch_at: null,
    run_id: null,
    run_status: null,
    execution_error: null,
    retry_at: null,
    retry_reason: null,
    review_comment: null,
    review_score: null,
    reviewed_at: null,
    reviewed_by: null,
    reviewed_output_hash: null,
    skipped_at: null,
    skip_reason: null,
  });
}

/** Refuses when other steps would open than the member has seen. */
export function assertAcknowledged(steps: readonly TaskRow[], acknowledged: readonly string[]): void {
  const seen = new Set(acknowledged);
  if (seen.size !== steps.length || !steps.every(({ id }) => seen.has(id))) {
    throw refuse.stale('affected_tasks_changed');
  }
}

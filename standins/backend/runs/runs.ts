import { refuse } from '../http/errors.ts';
import type { Context } from '../procedures/procedure.ts';
import { findTask } from '../procedures/task-access.ts';
import type { TaskRow } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';

interface Run {
  readonly launch_id: string;
  readonly device_id: string;
  /** What the chat waits for. */
  readonly attention: 'question' | 'permission' | 'stopped' | null;
}

interface RunInput {
  readonly target_task_id: string;
  readonly launch_id: string;
  readonly owner_device_id: string;
}

export const runOf = (store: RowStore, taskId: string): Run | undefined =>
  store.database.get<Run>('SELECT launch_id, device_id, attention FROM task_runs WHERE task_id = :taskId', {
    taskId,
  });

export function beginRun(store: RowStore, input: RunInput): void {
  store.database.run(
    `INSERT INTO task_runs (task_id, launch_id, device_id) VALUES (:task, :launch, :device)
     ON CONFLICT DO UPDATE SET launch_id = :launch, device_id = :device, attention = NULL`,
    { task: input.target_task_id, launch: input.launch_id, device: input.owner_device_id },
  );
}

export function endRun(store: RowStore, taskId: string): void {
  store.database.run('DELETE FROM task_runs WHERE task_id = :taskId', { taskId });
  store.database.run('DELETE FROM task_wake_ups WHERE task_id = :taskId', { taskId });
}

export function setAttention(store: RowStore, taskId: string, attention: Run['attention']): void {
  store.database.run('UPDATE task_runs SET attention = :attention WHERE task_id = :taskId', {
    attention,
    taskId,
  });
}

/** The task, when this launch on this device still is its run. */
export function findRun(context: Context, input: RunInput): TaskRow | undefined {
  const task = findTask(context, input.target_task_id);
  const run = runOf(context.store, task.id);
  const isCurrent = run?.launch_id === input.launch_id && run.device_id === input.owner_device_id;
  return isCurrent && task.owner_id === context.caller.id ? task : undefined;
}

export function requireRun(context: Context, input: RunInput): TaskRow {
  const task = findRun(context, input);
  if (!task) throw refuse.state('task_run_not_current');
  return task;
}

/** How often the agent may still pause and look again; null for a task without wake-ups. */
export function wakeUpsLeft({ database }: RowStore, task: TaskRow): number | null {
  const limit = task.agent_configuration?.['retry_limit'];
  if (typeof limit !== 'number') return null;
  const sql = 'SELECT spent FROM task_wake_ups WHERE task_id = :taskId';
  return Math.max(0, limit - (database.get<{ spent: number }>(sql, { taskId: task.id })?.spent ?? 0));
}

export function spendWakeUps({ database }: RowStore, taskId: string, count = 1): void {
  database.run(
    `INSERT INTO task_wake_ups VALUES (:taskId, :count) ON CONFLICT DO UPDATE SET spent = spent + :count`,
    { taskId, count },
  );
}

/*
 * Keeps track of which launch, on which device, is working on a task, and decides whether a caller
 * still speaks for it. beginRun records the launch for good and makes it the task's one current
 * run; endRun removes the run but leaves the launch on record. That is why findRun and requireRun
 * answer for the present, while wasHeld answers for the past. Wake-ups are counted per task beside
 * the run.
 */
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

/** Whether an agent is working on the task, or waits for an answer to go on. */
export function isAtWork(store: RowStore, { id, status, run_status: runStatus }: TaskRow): boolean {
  // A task in progress is settled by its run status alone. The stored attention is read just for
  // one that waits for input, where 'stopped', null or a missing run all mean that no agent is at
  // work.
  if (status === 'in_progress') return runStatus === 'running';
  const isAsking = status === 'needs_input' && runStatus === 'waiting_for_input';
  return isAsking && ['question', 'permission'].includes(runOf(store, id)?.attention ?? '');
}

/** Whether the launch was ever this member's on this device, whatever has become of its task. */
export function wasHeld({ store, caller }: Context, input: RunInput): boolean {
  const launch = store.database.get(
    `SELECT 1 FROM task_launches
     WHERE launch_id = :launch AND task_id = :task AND device_id = :device AND account_id = :account`,
    {
      task: input.target_task_id,
      launch: input.launch_id,
      device: input.owner_device_id,
      account: caller.id,
    },
  );
  return launch !== undefined;
}

/**
 * The launch is recorded first: its id is the primary key, so a used one inserts nothing and the
 * throw comes before the current run is touched. The values stand in the column order of
 * task_launches.
 */
export function beginRun({ store, caller }: Context, input: RunInput): void {
  const run = { task: input.target_task_id, launch: input.launch_id, device: input.owner_device_id };
  const sql = 'INSERT OR IGNORE INTO task_launches VALUES (:launch, :task, :account, :device, 0)';
  if (store.database.run(sql, { ...run, account: caller.id }) === 0) throw refuse.state('task_launch_used');
  // One row per task, so a new launch takes the old one's place and clears what its chat was
  // waiting for. Spent wake-ups stay as they are.
  store.database.run(
    `INSERT INTO task_runs (task_id, launch_id, device_id) VALUES (:task, :launch, :device)
     ON CONFLICT DO UPDATE SET launch_id = :launch, device_id = :device, attention = NULL`,
    run,
  );
}

/**
 * Dropping the wake-ups gives the task's next run its full number again.
 */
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
  // Without a run the first comparison is already false, so device_id is not read from undefined.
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
  // With a limit of 5, 2 spent leave 3 and 7 spent leave 0. No row counts as none spent.
  return Math.max(0, limit - (database.get<{ spent: number }>(sql, { taskId: task.id })?.spent ?? 0));
}

/**
 * The first call stores the count and later ones add to it: 1 and then 3 make 4. The limit is not
 * checked here.
 */
export function spendWakeUps({ database }: RowStore, taskId: string, count = 1): void {
  database.run(
    `INSERT INTO task_wake_ups VALUES (:taskId, :count) ON CONFLICT DO UPDATE SET spent = spent + :count`,
    { taskId, count },
  );
}

import { templateLaunchAt } from '../../../main/contracts/automations/dates.ts';
import { timestamp } from '../clock.ts';
import type { TaskRow } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';

/** A release that never comes delays a workflow by at most this. */
const MAX_HOLD_MS = 600_000;

type Step = Pick<TaskRow, 'execution_type' | 'instructions'> &
  Partial<Pick<TaskRow, 'agent_configuration' | 'created_at'>>;

/** What a task becomes when nothing keeps it back any more. An agent's is due at once, or when its template says. */
export function readyToStart(store: RowStore, step: Step) {
  const isDue = step.execution_type !== 'human' && Boolean(step.instructions?.trim());
  return { status: 'not_started', intended_launch_at: isDue ? dueTime(store, step) : null } as const;
}

/** A template's delay counts from when the task was made. */
function dueTime(store: RowStore, { agent_configuration: configuration, created_at: createdAt }: Step) {
  const now = timestamp(store.now);
  const launchAt = templateLaunchAt(Date.parse(createdAt ?? now), configuration ?? {});
  return launchAt !== null && launchAt > now ? launchAt : now;
}

export function holdClosingReply({ database }: RowStore, launchId: string): void {
  database.run('UPDATE task_launches SET holds_reply = 1 WHERE launch_id = :launchId', { launchId });
}

const dueSteps = (store: RowStore, workflowId: string) =>
  store
    .list('tasks', { workflow_id: workflowId, status: 'not_started' })
    .filter(({ intended_launch_at: dueAt }) => dueAt !== null);

/** Carries on after a finished task. The agent steps that this opens wait for its run's closing reply, if it asked for that. */
export function withClosingReplyHold(store: RowStore, task: TaskRow, carryOn: () => void): void {
  const { run_id: launchId, workflow_id: workflowId } = task;
  const sql = 'SELECT 1 FROM task_launches WHERE launch_id = :launchId AND holds_reply = 1';
  if (workflowId === null || !store.database.get(sql, { launchId })) return carryOn();
  const before = new Set(dueSteps(store, workflowId).map(({ id }) => id));
  carryOn();
  const until = timestamp(store.now + MAX_HOLD_MS);
  for (const { id, intended_launch_at: dueAt } of dueSteps(store, workflowId)) {
    if (before.has(id) || (dueAt ?? '') > until) continue;
    store.save('tasks', { id, intended_launch_at: until });
    store.database.run('INSERT OR REPLACE INTO held_steps VALUES (:id, :launchId)', { id, launchId });
  }
}

export function releaseClosingReply(store: RowStore, launchId: string): void {
  const { database } = store;
  const sql = 'DELETE FROM held_steps WHERE launch_id = :launchId RETURNING task_id';
  database.run('UPDATE task_launches SET holds_reply = 0 WHERE launch_id = :launchId', { launchId });
  for (const { task_id: id } of database.all<{ task_id: string }>(sql, { launchId })) {
    const step = store.find('tasks', id);
    if (step?.status === 'not_started' && step.intended_launch_at !== null) {
      store.save('tasks', { id, ...readyToStart(store, step) });
    }
  }
}

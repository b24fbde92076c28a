import { taskStatusGroup } from '../../rules/tasks.ts';
import type { ValueOf } from '../../data/readings.ts';
import type { StatusGroup } from '../../parts/status.tsx';

export type Task = ValueOf<'tasks.load'>;
type TaskAction = Task['allowedActions'][number];

export function may(task: Task, action: TaskAction): boolean {
  return task.allowedActions.includes(action);
}

/** A task whose agent is only being started has not begun. */
export function statusGroup({ status, runStatus, execution }: Task): StatusGroup {
  if (status === 'in_progress' && runStatus === 'starting') return 'not_started';
  const agentWorks = execution !== 'user' && (runStatus === 'running' || runStatus === 'reconciling');
  return taskStatusGroup(status, agentWorks);
}

/** Who would not take the task. It stays with its owner, who may not have noticed. */
export function declinedBy({ assignmentStatus, status, sharing }: Task) {
  const isWaiting = status === 'not_started' || status === 'blocked';
  return (assignmentStatus === 'declined' && isWaiting && sharing?.recipient) || null;
}

/** A person has to do it now, or decide it. */
export function isOwnWork({ execution, status }: Task): boolean {
  return execution === 'user' && (status === 'not_started' || status === 'in_progress');
}

export function isOverdue(task: Task, today: string): boolean {
  return task.dueOn !== null && task.dueOn < today && statusGroup(task) !== 'done';
}

/** The time at which its agent is to begin, whether it has passed or not. */
export function startsByItselfAt({ status, intendedLaunchAt, scheduledFor }: Task): Date | null {
  const time = status === 'not_started' ? (intendedLaunchAt ?? scheduledFor) : null;
  return time ? new Date(time) : null;
}

import type { TaskRecord } from './records.ts';

type Run = Pick<TaskRecord, 'id' | 'supersededByTaskId'>;

/** False for an earlier run of a workflow stage that ran again. */
export function isCurrentTask(task: Pick<TaskRecord, 'supersededByTaskId'>): boolean {
  return task.supersededByTaskId === null || task.supersededByTaskId === undefined;
}

/** Returns, for any task id, the id of its current run among the given tasks. */
export function currentTaskResolver(tasks: readonly Run[]): (taskId: string) => string {
  const replacements = new Map(tasks.map((task) => [task.id, task.supersededByTaskId]));
  return (taskId) => {
    const visited = new Set([taskId]);
    let current = taskId;
    for (;;) {
      const next = replacements.get(current);
      if (next === null || next === undefined || visited.has(next) || !replacements.has(next)) return current;
      visited.add(next);
      current = next;
    }
  };
}

/** From the run that this task replaced directly back to the first one. */
export function earlierRunsOf<Task extends Run>(tasks: readonly Task[], taskId: string): Task[] {
  const replacedBy = new Map<string, Task>();
  for (const task of tasks) {
    if (task.supersededByTaskId) replacedBy.set(task.supersededByTaskId, task);
  }
  const visited = new Set([taskId]);
  const runs: Task[] = [];
  for (let run = replacedBy.get(taskId); run !== undefined && !visited.has(run.id);) {
    visited.add(run.id);
    runs.push(run);
    run = replacedBy.get(run.id);
  }
  return runs;
}

export function firstRunOf<Task extends Run>(tasks: readonly Task[], task: Task): Task {
  return earlierRunsOf(tasks, task.id).at(-1) ?? task;
}

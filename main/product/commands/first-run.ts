import { firstRunOf } from '../../contracts/work-items/runs.ts';
import { mirroredWorkflowStore } from '../../local-data/mirrored-workflows.ts';
import { taskFromCache } from '../../local-data/records.ts';
import type { LocalDataAccess } from '../context/local-data.ts';

/** The earliest run of a workflow's task that was done again; the id itself when the local copy knows no other. */
export function firstRunId(access: LocalDataAccess | null, taskId: string): string {
  if (!access) return taskId;
  const store = mirroredWorkflowStore(access);
  try {
    const record = store.record('tasks', taskId);
    const task = record && taskFromCache(record);
    if (!task?.workflowId) return taskId;
    return firstRunOf((store.workflowRecords('tasks', task.workflowId) ?? []).map(taskFromCache), task).id;
  } catch {
    // At worst the task counts twice.
    return taskId;
  }
}

import { useOpenedProject } from '../../app/current-project.ts';
import { useReading } from '../../data/context.tsx';

/** Makes a workflow's project the current one. Only its tasks say which that is. */
export function WorkflowProject({ taskId }: { readonly taskId: string }) {
  useOpenedProject(useReading('tasks.load', { taskId }).value?.projectId);
  return null;
}

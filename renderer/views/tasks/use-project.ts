import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useProjects } from '../../app/current-project.ts';
import type { Task } from './task.ts';

/** Undefined also for a project that the member cannot see. */
export function useTaskProject(task: Pick<Task, 'projectId'> | undefined): ProjectView | undefined {
  return useProjects().value?.find(({ id }) => id === task?.projectId);
}

/** Where a task belongs, such as "Autumn launch" and "Label copy" in it. */
export function placeNames(...names: readonly (string | null | undefined)[]): readonly string[] {
  return [...new Set(names.filter((name): name is string => Boolean(name)))];
}

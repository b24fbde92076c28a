import { useReading } from '../../data/context.tsx';
import { UNFILTERED } from '../tasks/sections.ts';
import type { Task } from '../tasks/task.ts';
import type { Automation } from './commands.ts';

const ALERTS = { ...UNFILTERED, status: 'alerts', alertKind: 'needs_me', limit: 100, cursor: null } as const;

/** Finds a failed task that waits for the member and is of an automation's template. It does not tell what began it. */
export function useFailedTasks(): (automation: Automation) => Task | undefined {
  const { value } = useReading('tasks.list', { query: ALERTS });
  const failed = value?.items.filter(({ status }) => status === 'error') ?? [];
  return ({ projectId, templateSnapshot }) =>
    failed.find(
      (task) =>
        task.templateFamilyId !== undefined &&
        task.templateFamilyId === templateSnapshot?.branch['lineage_root_id'] &&
        task.projectId === projectId,
    );
}

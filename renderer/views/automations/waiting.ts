import type { TaskRecurrence } from '../../../main/contracts/automations/recurrence.ts';
import { useReading } from '../../data/context.tsx';

/** What the member's own computer runs, in any project, and what of it needs them. */
export function useOwnAutomations() {
  const { value: own = [] } = useReading('tasks.recurrences', { taskId: null });
  const { value: failures = [] } = useReading('automations.failures', {});
  return { own, failures, waiting: own.filter(awaitsDecision) };
}

/** The number that the navigation shows at a project's automations. */
export function useWaitingAutomations(currentId: string | undefined): number {
  const { failures, waiting } = useOwnAutomations();
  return [...failures, ...waiting].filter(
    ({ projectId }) => projectId === undefined || projectId === currentId,
  ).length;
}

function awaitsDecision({ approval }: TaskRecurrence): boolean {
  return approval !== undefined && (approval.state === 'waiting' || approval.automatic);
}

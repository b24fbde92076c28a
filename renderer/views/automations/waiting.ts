import { useEffect } from 'react';
import type { TaskRecurrence } from '../../../main/contracts/automations/recurrence.ts';
import { useReading, useRuntime } from '../../data/context.tsx';

/** What the member's own computer runs, in any project, and what of it needs them. */
export function useOwnAutomations() {
  const { value: own = [] } = useReading('tasks.recurrences', { taskId: null });
  const { value: failures = [] } = useReading('automations.failures', {});
  return { own, failures, waiting: own.filter(awaitsDecision) };
}

/** For a screen that lists them. */
export function useCurrentOwnAutomations() {
  const { readings } = useRuntime();
  // Nothing announces a colleague's change, so what the navigation read earlier may be a minute old.
  useEffect(() => void readings.reloadAll('tasks.recurrences'), [readings]);
  return useOwnAutomations();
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

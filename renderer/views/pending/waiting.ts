import { useState, useSyncExternalStore } from 'react';
import { useRuntime } from '../../data/context.tsx';
import { usePendingChats } from '../chats/state/context.tsx';
import { useOffers } from '../library/shares.ts';
import { TaskSections, type SectionQuery, type SectionState } from '../tasks/sections.ts';
import type { Task } from '../tasks/task.ts';

const EVERYTHING: Pick<SectionQuery['query'], 'search' | 'filters'> = {
  search: '',
  filters: { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } },
};
const PAGE = 100;

/** Everything that waits for the member. */
export const WAITING: readonly SectionQuery[] = [
  { id: 'alerts', query: { ...EVERYTHING, status: 'alerts', alertKind: 'needs_me', limit: PAGE } },
  { id: 'received', query: { ...EVERYTHING, status: 'shared_received', limit: PAGE } },
];

export const WAITING_GROUPS = ['questions', 'reviews', 'failures', 'shares'] as const;
type WaitingGroup = (typeof WAITING_GROUPS)[number];

/** The lists come newest first; who waits longest is served first. */
export function waitingTasks(states: readonly SectionState[], group: WaitingGroup): readonly Task[] {
  const tasks = states.find(({ id }) => id === (group === 'shares' ? 'received' : 'alerts'))?.tasks ?? [];
  return tasks.filter((task) => groupOf(task) === group).toReversed();
}

function groupOf(task: Task): WaitingGroup | null {
  if (task.assignmentStatus === 'pending') return 'shares';
  if (task.status === 'error') return 'failures';
  if (task.status !== 'needs_attention') return null;
  return task.attentionKind === 'review' ? 'reviews' : 'questions';
}

/** The number that the navigation shows; it follows every change. */
export function useWaitingCount(): number {
  const { readings } = useRuntime();
  const [sections] = useState(() => new TaskSections(readings, WAITING));
  const inChats = usePendingChats().reduce((count, [, waits]) => count + waits.length, 0);
  const inTasks = useSyncExternalStore(sections.subscribe, () =>
    WAITING_GROUPS.reduce((count, group) => count + waitingTasks(sections.get(), group).length, 0),
  );
  return inChats + inTasks + useOffers().length;
}

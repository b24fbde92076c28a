import { useState, useSyncExternalStore } from 'react';
import { useAccount } from '../../app/account.tsx';
import { useRuntime } from '../../data/context.tsx';
import { withoutItem } from '../../rules/tasks.ts';
import { useOwnAutomations } from '../automations/waiting.ts';
import { usePendingChats } from '../chats/state/context.tsx';
import { useOffers } from '../library/shares.ts';
import { TaskSections, UNFILTERED, type SectionQuery, type SectionState } from '../tasks/sections.ts';
import { declinedBy, may, type Task } from '../tasks/task.ts';

const PAGE = 100;

/** Everything that waits for the member. */
export const WAITING: readonly SectionQuery[] = [
  { id: 'alerts', query: { ...UNFILTERED, status: 'alerts', alertKind: 'needs_me', limit: PAGE } },
  {
    id: 'turns',
    query: {
      ...UNFILTERED,
      filters: { ...UNFILTERED.filters, taskStatus: 'not_started' },
      status: 'open',
      mine: true,
      limit: PAGE,
    },
  },
  { id: 'received', query: { ...UNFILTERED, status: 'shared_received', limit: PAGE } },
];

export const WAITING_GROUPS = ['questions', 'reviews', 'failures', 'turns', 'declined', 'shares'] as const;
type WaitingGroup = (typeof WAITING_GROUPS)[number];

interface WaitingTasks {
  readonly tasks: readonly Task[];
  /** How many equal steps of one board share the row of a task. */
  readonly equal: ReadonlyMap<string, number>;
}

const SECTION_OF: Readonly<Partial<Record<WaitingGroup, string>>> = {
  turns: 'turns',
  declined: 'turns',
  shares: 'received',
};
const ALL_DIFFERENT: ReadonlyMap<string, number> = new Map();
const NONE: ReadonlySet<string> = new Set();

export function waitingTasks(
  states: readonly SectionState[],
  group: WaitingGroup,
  userId: string,
  /** The shared rows whose steps are listed one by one, by their `sharedRow`. */
  spread = NONE,
): WaitingTasks {
  const section = states.find(({ id }) => id === (SECTION_OF[group] ?? 'alerts'));
  const tasks = (section?.tasks ?? []).filter((task) => groupOf(task, userId) === group);
  // These come in the order in which they are due.
  if (SECTION_OF[group] === 'turns') return sharedRows(tasks, spread);
  // The other lists come newest first; who waits longest is served first.
  return { tasks: tasks.toReversed(), equal: ALL_DIFFERENT };
}

function groupOf(task: Task, userId: string): WaitingGroup | null {
  if (task.assignmentStatus === 'pending') return 'shares';
  if (task.status === 'error') return 'failures';
  if (declinedBy(task)) return task.owner.id === userId ? 'declined' : null;
  if (task.status === 'not_started') return isTurnOf(task, userId) ? 'turns' : null;
  if (task.status !== 'needs_attention') return null;
  return task.attentionKind === 'review' ? 'reviews' : 'questions';
}

/** A workflow has got to a step that its owner does themselves. */
function isTurnOf(task: Task, userId: string): boolean {
  return (
    task.workflowId !== null && task.execution === 'user' && task.owner.id === userId && may(task, 'start')
  );
}

/** What equal steps of one board have in common. */
export function sharedRow(task: Task): string {
  const { id, workflowBoard, projectId, templateFamilyId, title, workflowTitle } = task;
  if (!workflowBoard) return id;
  // The row names who declined.
  const decliner = declinedBy(task)?.id;
  return [projectId, templateFamilyId, withoutItem(title, workflowTitle ?? ''), decliner].join('\n');
}

function sharedRows(tasks: readonly Task[], spread: ReadonlySet<string>): WaitingTasks {
  const rows = Map.groupBy(tasks, (task) => (spread.has(sharedRow(task)) ? task.id : sharedRow(task)));
  const firsts = [...rows.values()].flatMap((row) => (row[0] ? [[row[0], row.length] as const] : []));
  return {
    tasks: firsts.map(([task]) => task),
    equal: new Map(firsts.map(([{ id }, count]) => [id, count])),
  };
}

/** The number that the navigation shows; it follows every change. */
export function useWaitingCount(): number {
  const { readings } = useRuntime();
  const [sections] = useState(() => new TaskSections(readings, WAITING));
  const { userId } = useAccount();
  const inChats = usePendingChats().reduce((count, [, waits]) => count + waits.length, 0);
  const inTasks = useSyncExternalStore(sections.subscribe, () =>
    WAITING_GROUPS.reduce(
      (count, group) => count + waitingTasks(sections.get(), group, userId).tasks.length,
      0,
    ),
  );
  const { waiting, failures } = useOwnAutomations();
  return inChats + inTasks + useOffers().length + waiting.length + failures.length;
}

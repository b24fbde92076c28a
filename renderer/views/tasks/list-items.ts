import type { ReactNode } from 'react';
import type { Task } from './task.ts';

/** What belongs to a group without being a task. The keys stop at its element with `data-row`. */
export interface OtherItem {
  readonly key: string;
  readonly show: (tabIndex: 0 | -1) => ReactNode;
}

export interface TaskGroup {
  readonly id: string;
  /** A group without a name is the only one. */
  readonly label?: string;
  readonly tasks: readonly Task[];
  /** Stand above the tasks. */
  readonly others?: readonly OtherItem[];
  /** How many equal tasks the row of a task stands for, if more than one. */
  readonly equal?: ReadonlyMap<string, number>;
  /** Whom the row of a task is about, if not its owner. */
  readonly person?: ((task: Task) => Task['owner'] | null) | undefined;
  /** Gives each task that shares this one's row a row of its own. */
  readonly onSpread?: (task: Task) => void;
  /** There are further tasks, which are read when the end of the group shows. */
  readonly more?: 'waiting' | 'failed' | null;
  readonly onMore?: () => void;
  /** Only a group that can be folded says whether it is. */
  readonly folded?: boolean;
  readonly onFold?: () => void;
}

/** One line of the list. */
export type ListItem = { readonly key: string; readonly group: TaskGroup } & (
  | { readonly kind: 'head' | 'more' }
  | { readonly kind: 'task'; readonly task: Task }
  | { readonly kind: 'other'; readonly other: OtherItem }
);

export function itemsOf(group: TaskGroup): readonly ListItem[] {
  const { id, label, tasks, others = [], more, folded } = group;
  const head: readonly ListItem[] = label === undefined ? [] : [{ key: `head:${id}`, kind: 'head', group }];
  if (folded) return head;
  return [
    ...head,
    ...others.map((other): ListItem => ({ key: `${id}:${other.key}`, kind: 'other', group, other })),
    ...tasks.map((task): ListItem => ({ key: `${id}:${task.id}`, kind: 'task', group, task })),
    ...(more ? [{ key: `more:${id}`, kind: 'more', group } as const] : []),
  ];
}

/** Whether the arrow keys stop there. */
export function isStop({ kind, group }: ListItem): boolean {
  return kind === 'task' || kind === 'other' || (kind === 'head' && group.onFold !== undefined);
}

export function standsForSeveral({ group, task }: Extract<ListItem, { readonly kind: 'task' }>): boolean {
  return (group.equal?.get(task.id) ?? 1) > 1;
}

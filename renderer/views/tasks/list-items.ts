import type { Task } from './task.ts';

export interface TaskGroup {
  readonly id: string;
  /** A group without a name is the only one. */
  readonly label?: string;
  readonly tasks: readonly Task[];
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
);

export function itemsOf(group: TaskGroup): readonly ListItem[] {
  const { id, label, tasks, more, folded } = group;
  const head: readonly ListItem[] = label === undefined ? [] : [{ key: `head:${id}`, kind: 'head', group }];
  if (folded) return head;
  return [
    ...head,
    ...tasks.map((task): ListItem => ({ key: `${id}:${task.id}`, kind: 'task', group, task })),
    ...(more ? [{ key: `more:${id}`, kind: 'more', group } as const] : []),
  ];
}

/** Whether the arrow keys stop there. */
export function isStop({ kind, group }: ListItem): boolean {
  return kind === 'task' || (kind === 'head' && group.onFold !== undefined);
}

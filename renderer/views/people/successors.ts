import type { ProjectHandover } from '../../../main/contracts/product-api/projects/commands.ts';
import type { ProjectHandoverPreview } from '../../../main/contracts/product-api/projects/members.ts';
import type { ProjectRole } from '../../../main/contracts/product-api/projects/values.ts';
import { withoutItem } from '../../rules/tasks.ts';

/** One row of what changes hands: a task, an automation, or all equal steps of workflows. */
export interface HandoverItem {
  readonly kind: 'task' | 'automation';
  readonly ids: readonly [string, ...string[]];
  readonly title: string;
}

/** Whoever has this role owns no tasks and runs no automations. */
export function handsOver(role: ProjectRole | null): boolean {
  return role === null || role === 'viewer';
}

/** The items in one list, the tasks first. */
export function handoverItems({ tasks, automations }: ProjectHandoverPreview): readonly HandoverItem[] {
  const stepName = ({ title, workflowTitle }: (typeof tasks)[number]) =>
    withoutItem(title, workflowTitle ?? '');
  const groups = Map.groupBy(tasks, (task) => (task.workflowId === null ? task.id : ` ${stepName(task)}`));
  return [
    ...[...groups.values()].flatMap(([first, ...others]): readonly HandoverItem[] => {
      if (!first) return [];
      const ids = [first.id, ...others.map(({ id }) => id)] as const;
      return [{ kind: 'task', ids, title: others.length === 0 ? first.title : stepName(first) }];
    }),
    ...automations.map(({ id, title }): HandoverItem => ({ kind: 'automation', ids: [id], title })),
  ];
}

/** How much of it is still to be done, and how much only keeps the name of whoever did it. */
export function handoverCounts({ tasks, automations }: ProjectHandoverPreview) {
  const finished = tasks.filter(
    ({ status, archived }) => archived || status === 'completed' || status === 'cancelled',
  ).length;
  return { open: tasks.length + automations.length - finished, finished };
}

/** Only what goes to somebody else than the rest is named one by one, under the first id of its row. */
export function handoverOf(
  items: readonly HandoverItem[],
  everything: string | null,
  single: Readonly<Record<string, string>>,
): ProjectHandover {
  if (items.length === 0 || everything === null) return null;
  return {
    defaultRecipientId: everything,
    assignments: items.flatMap(({ kind, ids }) => {
      const recipientId = single[ids[0]] ?? everything;
      return recipientId === everything ? [] : ids.map((id) => ({ kind, id, recipientId }));
    }),
  };
}

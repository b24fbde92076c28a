import type { ProjectHandover } from '../../../main/contracts/product-api/projects/commands.ts';
import type { ProjectHandoverPreview } from '../../../main/contracts/product-api/projects/members.ts';
import type { ProjectRole } from '../../../main/contracts/product-api/projects/values.ts';

interface Item {
  readonly kind: 'task' | 'automation';
  readonly id: string;
  readonly title: string;
}

/** Whoever has this role owns no tasks and runs no automations. */
export function handsOver(role: ProjectRole | null): boolean {
  return role === null || role === 'viewer';
}

/** The items in one list, the tasks first. */
export function handoverItems({ tasks, automations }: ProjectHandoverPreview): readonly Item[] {
  return [
    ...tasks.map(({ id, title }) => ({ kind: 'task' as const, id, title })),
    ...automations.map(({ id, title }) => ({ kind: 'automation' as const, id, title })),
  ];
}

/** Only what goes to somebody else than the rest is named one by one. */
export function handoverOf(
  items: readonly Item[],
  everything: string | null,
  single: Readonly<Record<string, string>>,
): ProjectHandover {
  if (items.length === 0 || everything === null) return null;
  return {
    defaultRecipientId: everything,
    assignments: items.flatMap(({ kind, id }) => {
      const recipientId = single[id] ?? everything;
      return recipientId === everything ? [] : [{ kind, id, recipientId }];
    }),
  };
}

import type { StatusGroup } from '../../parts/status.tsx';
import { taskStatusGroup, withoutItem } from '../../rules/tasks.ts';
import type { Card } from './requests.ts';

interface Foot {
  readonly group: StatusGroup;
  /** The task that the item is at; null when none has begun or all are done. */
  readonly task: string | null;
  readonly person: Card['owners'][number] | null;
  /** The item waits for the member who looks at it. */
  readonly waitsForMe: boolean;
}

const AT_WORK: readonly (string | null | undefined)[] = ['running', 'reconciling'];

/** What the lower edge of a card says: where the item stands and who has it. */
export function cardFoot({ title, completed, footerTask: task, owners }: Card, userId: string): Foot {
  const person = task?.owner ?? (completed ? owners[0] : null) ?? null;
  if (completed) return { group: 'done', task: null, person, waitsForMe: false };
  if (!task || task.status === 'completed') {
    return { group: 'not_started', task: null, person, waitsForMe: false };
  }
  const group = taskStatusGroup(task.status, task.execution !== 'human' && AT_WORK.includes(task.runStatus));
  return {
    group,
    task: withoutItem(task.title, title),
    person,
    waitsForMe: group === 'needs_someone' && person?.id === userId,
  };
}

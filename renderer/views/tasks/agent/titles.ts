import { MAX_SELF_TITLING_LENGTH } from '../../../../main/contracts/product-api/tasks/title-suggestion.ts';
import { excerpt } from '../../../../main/contracts/chat/item-chat.ts';
import { useRuntime } from '../../../data/context.tsx';
import { settle } from '../../../data/outcome.ts';
import { may, type Task } from '../task.ts';

/** The title of a task that was given none, until a model has suggested a better one. */
export function provisionalTitle(description: string): string {
  return excerpt(description.replaceAll(/\s+/g, ' '), MAX_SELF_TITLING_LENGTH);
}

export function canSuggestTitle(task: Task, userId: string): boolean {
  return may(task, 'edit') && task.owner.id === userId && task.description.length > MAX_SELF_TITLING_LENGTH;
}

/** Renames a task by its description. Resolves to null when no model had a title, or the member was quicker. */
export function useSuggestedTitle(): (task: Task) => Promise<Task | null> {
  const { desktop, readings } = useRuntime();
  return async ({ id: taskId, title: before }) => {
    const suggestion = await settle(desktop.product['tasks.suggestTitle']({ taskId }));
    if (!suggestion.ok || suggestion.value === null) return null;
    const now = await settle(desktop.product['tasks.load']({ taskId }));
    if (!now.ok || now.value.title !== before) return null;
    const command = {
      kind: 'edit',
      taskId,
      expectedRevision: now.value.revision,
      title: suggestion.value,
    } as const;
    const saved = await settle(desktop.product['tasks.execute']({ command }, crypto.randomUUID()));
    if (!saved.ok) return null;
    const renamed = saved.value as Task;
    readings.put('tasks.load', { taskId }, renamed);
    return renamed;
  };
}

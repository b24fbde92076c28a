import { sha256 } from '../../../main/support/digest.ts';
import { continueWorkflow, finishAtEnd, rewriteCard } from '../boards/progress.ts';
import { withClosingReplyHold } from '../runs/starts.ts';
import type { TaskRow } from '../store/collections.ts';
import type { NewRow } from '../store/rows.ts';
import type { Context } from './procedure.ts';

/** Those who see a task although they belong to neither its project nor its workflow. */
const PEOPLE = ['owner_id', 'reviewer_id', 'sharing_sender_id', 'sharing_recipient_id'] as const;

/**
 * Changes a task together with all that follows from it, and answers it as it is then. `selection` is the way out that a
 * decision took.
 */
export function changeTask(
  context: Context,
  task: TaskRow,
  changes: NewRow<'tasks'>,
  selection?: string,
): TaskRow {
  const { store } = context;
  const changed = store.save('tasks', { ...changes, id: task.id });
  // Comments show with their task, so whoever comes or goes needs them in the feed again.
  if (PEOPLE.some((column) => changed[column] !== task[column])) {
    for (const { id } of store.list('task_comments', { task_id: task.id }))
      store.save('task_comments', { id });
  }
  if (changed.status === 'completed' && task.status !== 'completed') {
    withClosingReplyHold(store, changed, () => continueWorkflow(context, changed, selection));
  }
  if (changed.workflow_id !== null) {
    finishAtEnd(context, changed.workflow_id);
    rewriteCard(store, changed.workflow_id);
  }
  return store.find('tasks', task.id) ?? changed;
}

/** A result with the digest that a review names. */
export const resultOf = (text: string | null) => ({
  result_text: text,
  output_hash: text === null ? null : sha256(text),
});

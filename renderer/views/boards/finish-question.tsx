/*
 * Asks for confirmation before a task is finished and warns more strongly if that finishes the
 * whole item. The hook reads the board context of the task and returns a function, so that a
 * caller can test several ways out with one reading.
 */
import { finishesItem } from '../../../main/contracts/boards/board-rules.ts';
import { useReading } from '../../data/context.tsx';
import type { ValueOf } from '../../data/readings.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Confirmation } from '../../parts/dialog.tsx';

type Task = ValueOf<'tasks.load'>;

/** Tells whether a task finishes its item for good, by the way out that is taken there. */
export function useFinishesItem({ id, workflowId }: Pick<Task, 'id' | 'workflowId'>) {
  // A task without a workflow sends null for both ids.
  const { value } = useReading('workflowBoards.request', {
    action: 'context',
    workflowId: null,
    taskId: workflowId === null ? null : id,
  });
  const item = value?.context;
  // taskIds leads from node to task, so the node is found by searching the entries backwards; the
  // empty array leaves nodeId undefined when none matches.
  const [nodeId] = Object.entries(item?.taskIds ?? {}).find(([, taskId]) => taskId === id) ?? [];
  return (outputId?: string): boolean =>
    !!item && nodeId !== undefined && finishesItem(item, nodeId, outputId);
}

interface FinishQuestionProps {
  readonly task: Task;
  readonly outputId?: string | undefined;
  readonly onConfirm: () => Promise<string | null> | void;
  readonly onClose: () => void;
}

/** Asks before a board's step is finished, since it cannot be reopened. */
export function FinishQuestion({ task, outputId, onConfirm, onClose }: FinishQuestionProps) {
  const { t } = useTexts();
  // False until the context has been read, so text and look can change while the dialog is open.
  const isLast = useFinishesItem(task)(outputId);
  return (
    <Confirmation
      title={t('tasks.finishStepTitle', { title: task.title })}
      text={t(isLast ? 'tasks.finishItemText' : 'tasks.finishStepText', {
        workflow: task.workflowTitle ?? '',
      })}
      critical={isLast}
      action={t('tasks.finish')}
      onConfirm={onConfirm}
      onClose={onClose}
    />
  );
}

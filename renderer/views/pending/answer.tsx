/*
 * Gives a task's row its answer buttons. A share that may be accepted gets one button to accept
 * and one to decline; any other task is left to `AnswerButton`, which receives `onOpen`.
 */
import { useTexts } from '../../i18n/context.tsx';
import { AnswerButton } from '../tasks/agent/answer-button.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { useTaskSteps } from '../tasks/commands.ts';
import { may, type Task } from '../tasks/task.ts';

interface AnswerProps {
  readonly task: Task;
  readonly onOpen: (task: Task) => void;
}

/** Answers in the row where the title says enough to decide, else opens the agent's chat or the task. */
export function Answer({ task, onOpen }: AnswerProps) {
  const { t } = useTexts();
  // Both buttons share these steps, and `working` names the kind that runs, so only the pressed
  // one shows it.
  const steps = useTaskSteps();
  const run = (kind: 'accept_share' | 'decline_share') =>
    void steps.runAndTell({ kind, taskId: task.id, expectedRevision: task.revision }, task.title);
  if (may(task, 'accept_share')) {
    return (
      <>
        <CloudButton small working={steps.working === 'accept_share'} onClick={() => run('accept_share')}>
          {t('tasks.accept')}
        </CloudButton>
        <CloudButton
          small
          look="quiet"
          working={steps.working === 'decline_share'}
          onClick={() => run('decline_share')}
        >
          {t('tasks.decline')}
        </CloudButton>
      </>
    );
  }
  return <AnswerButton task={task} onOpen={onOpen} />;
}

import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { useOpenChat } from '../chats/state/context.tsx';
import { useRunChat } from '../tasks/agent/use-task-chats.ts';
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
  const steps = useTaskSteps();
  const chat = useRunChat(task);
  const openChat = useOpenChat();
  const run = (kind: 'accept_share' | 'decline_share') =>
    void steps.runAndTell({ kind, taskId: task.id, expectedRevision: task.revision });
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
  const isQuestion = task.status !== 'error' && task.attentionKind !== 'review';
  // Only where the agent's chat lies can anybody answer it.
  return isQuestion && chat ? (
    <Button small onClick={() => openChat(chat.id)}>
      {t('tasks.answer')}
    </Button>
  ) : (
    <Button small onClick={() => onOpen(task)}>
      {t(task.attentionKind === 'review' ? 'tasks.review' : 'tasks.look')}
    </Button>
  );
}

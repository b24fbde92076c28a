import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { useOpenChat } from '../../chats/state/context.tsx';
import type { Task } from '../task.ts';
import { useRunChat } from './use-task-chats.ts';

interface AnswerButtonProps {
  readonly task: Task;
  readonly onOpen: (task: Task) => void;
}

/** Leads to what waits for the member: a question can be answered only where the agent's chat lies. */
export function AnswerButton({ task, onOpen }: AnswerButtonProps) {
  const { t } = useTexts();
  const chat = useRunChat(task);
  const openChat = useOpenChat();
  if (chat && task.attentionKind === 'input') {
    return (
      <Button small onClick={() => openChat(chat.id)}>
        {t('tasks.answer')}
      </Button>
    );
  }
  return (
    <Button small onClick={() => onOpen(task)}>
      {t(task.attentionKind === 'review' ? 'tasks.review' : 'tasks.look')}
    </Button>
  );
}

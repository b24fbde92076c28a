import { useState } from 'react';
import { useAccount } from '../../app/account.tsx';
import { useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import type { Task } from '../tasks/task.ts';

/** Before a task with a folder goes to somebody who does not have that folder, its owner is asked. */
export function useSendCheck(task: Task, sendTo: (recipientId: string) => void) {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const { userId } = useAccount();
  const [question, setQuestion] = useState<{ readonly recipientId: string; readonly name: string } | null>(
    null,
  );

  const send = async (recipientId: string, confirmed = false) => {
    if (task.owner.id === userId && recipientId !== userId && task.agentConfiguration?.['workspace']) {
      const command = {
        kind: 'check_send',
        taskId: task.id,
        expectedRevision: task.revision,
        recipientId,
        confirmed,
      } as const;
      const outcome = await settle(desktop.product['sharedWorkspaces.execute'](command));
      // A check that fails holds nothing up: the recipient is asked for the folder before the task runs.
      const name = outcome.ok && outcome.value.status === 'confirm_send' ? outcome.value.label : null;
      if (name !== null) return setQuestion({ recipientId, name });
    }
    sendTo(recipientId);
  };
  const dialog = question && (
    <Confirmation
      title={t('folders.send.title', { name: question.name })}
      text={t('folders.send.text')}
      action={t('folders.send.action')}
      onConfirm={() => send(question.recipientId, true).then(() => null)}
      onClose={() => setQuestion(null)}
    />
  );
  return { send, dialog };
}

/*
 * Draws the agent's entries in a task's menu and the dialog that confirms a reset. Which entries
 * appear depends on the task and the account, and being offline turns them off. A rename is saved
 * at once and offers an undo, whereas a reset takes two steps: the menu item only calls onReset,
 * and the command is sent from ResetConfirmation.
 */
import { RotateCcw, Sparkles, Wrench } from 'lucide-react';
import { useAccount } from '../../../app/account.tsx';
import { useIsOffline } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Confirmation } from '../../../parts/dialog.tsx';
import { MenuItem } from '../../../parts/menu.tsx';
import { useToast } from '../../../parts/toasts.tsx';
import type { TaskSteps } from '../commands.ts';
import { may, type Task } from '../task.ts';
import { useRepair } from './context.tsx';
import { canSuggestTitle, useSuggestedTitle } from './titles.ts';

interface Props {
  readonly task: Task;
  readonly steps: TaskSteps;
}

export function AgentMenuItems({ task, steps, onReset }: Props & { readonly onReset: () => void }) {
  const { t } = useTexts();
  const { userId } = useAccount();
  const offline = useIsOffline();
  const toast = useToast();
  const repair = useRepair();
  const suggestTitle = useSuggestedTitle();
  const rename = async () => {
    // Null covers a missing suggestion, a failed load or save, and a title that changed while the
    // suggestion was being made, so one message serves them all.
    const renamed = await suggestTitle(task);
    if (!renamed) return toast({ tone: 'info', text: t('taskAgent.noTitle') });
    // The undo must name the revision that the rename produced, since the one in task is older.
    // The title comes from task as it was when the menu item was chosen, which is the title before
    // the rename.
    const run = () =>
      void steps.runAndTell({
        kind: 'edit',
        taskId: task.id,
        expectedRevision: renamed.revision,
        title: task.title,
      });
    toast({
      tone: 'success',
      text: t('taskAgent.renamed', { title: renamed.title }),
      action: { label: t('chats.undo'), run },
    });
  };
  return (
    <>
      {canSuggestTitle(task, userId) && (
        <MenuItem icon={Sparkles} off={offline} onSelect={() => void rename()}>
          {t('taskAgent.suggestTitle')}
        </MenuItem>
      )}
      {task.execution !== 'user' && task.owner.id === userId && !task.archivedAt && (
        <MenuItem
          icon={Wrench}
          off={offline}
          onSelect={() => repair.open({ target: { kind: 'task', id: task.id } })}
        >
          {t('taskAgent.repair.title')}
        </MenuItem>
      )}
      {task.execution !== 'user' && may(task, 'reset') && (
        <MenuItem icon={RotateCcw} off={offline} onSelect={onReset}>
          {t('taskAgent.reset')}
        </MenuItem>
      )}
    </>
  );
}

export function ResetConfirmation({ task, steps, onClose }: Props & { readonly onClose: () => void }) {
  const { t } = useTexts();
  return (
    <Confirmation
      title={t('taskAgent.resetTitle')}
      text={t('taskAgent.resetText')}
      action={t('taskAgent.reset')}
      onConfirm={() => steps.run({ kind: 'reset_agent', taskId: task.id, expectedRevision: task.revision })}
      onClose={onClose}
    />
  );
}

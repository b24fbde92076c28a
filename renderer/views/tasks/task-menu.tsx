/*
 * Offers the less frequent actions on a task in a menu, and holds the dialogs that some of them
 * need. What is offered follows from the task's allowed actions and its placement. Some items send
 * their command at once, others first set a piece of state that brings up a dialog beside the
 * menu. Reopening with effects on other tasks takes two calls: a preview fills the question, and
 * the confirmed command names the tasks that it listed.
 */
import {
  Archive,
  ArrowDownToLine,
  ArrowUpToLine,
  CircleX,
  RotateCcw,
  SquareCheck,
  Undo2,
} from 'lucide-react';
import { useState } from 'react';
import type { CascadeReopenPreview } from '../../../main/contracts/product-api/tasks/commands.ts';
import { useIsOffline, useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { MenuItem, MenuLine } from '../../parts/menu.tsx';
import { MoreMenu } from '../../parts/more-menu.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { AgentMenuItems, ResetConfirmation } from './agent/menu-items.tsx';
import { useTaskSteps } from './commands.ts';
import { faultText } from './faults.ts';
import { may, type Task } from './task.ts';
import { LoadTemplate } from './templates.tsx';

/** What is done to a task now and then. What ends it comes last. */
export function TaskMenu({ task }: { readonly task: Task }) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const toast = useToast();
  const offline = useIsOffline();
  const steps = useTaskSteps();
  // Each of these brings up a dialog that is rendered next to the menu and not inside it, so that
  // it does not depend on the menu staying open.
  const [cancelling, setCancelling] = useState(false);
  const [resetting, setResetting] = useState(false);
  const [loadingTemplate, setLoadingTemplate] = useState(false);
  // Keeps the preview itself instead of a flag, because the question shows its tasks and the
  // command has to acknowledge the same ones.
  const [reopening, setReopening] = useState<CascadeReopenPreview | null>(null);
  // Taken from the task as rendered, so a command sent from a dialog carries the latest revision
  // this component was given.
  const target = { taskId: task.id, expectedRevision: task.revision };
  // A board reopens no tasks, but takes back that a person's own step was cancelled.
  const isCancelledStep =
    task.workflowBoard && task.execution === 'user' && task.status === 'cancelled' && may(task, 'reset');

  // Goes straight to the desktop and not through the task's steps, and carries no revision.
  // Nothing else here would notice the new place, so the readings are refreshed after it succeeds.
  const place = async (placement: Task['placement']) => {
    const outcome = await settle(desktop.product['tasks.setPlacement']({ taskId: task.id, placement }));
    // The fault 'saved' is passed over without a message; any other is told in a toast.
    if (outcome.ok) readings.refresh();
    else if (outcome.fault !== 'saved') toast({ tone: 'critical', text: faultText(t, outcome.fault) });
  };
  // Changes nothing yet. Success opens the question with the affected tasks; after a failure there
  // is no question, just the message.
  const previewReopening = async () => {
    const outcome = await settle(desktop.product['tasks.previewCascadeReopen']({ taskId: task.id }));
    if (outcome.ok) setReopening(outcome.value);
    else if (outcome.fault !== 'saved') toast({ tone: 'critical', text: faultText(t, outcome.fault) });
  };

  // The placement in force is left out: a task at 'priority' is offered the end and its own place.
  // Reopening shows as one item with three meanings. Direct reopening goes first and acknowledges
  // no other tasks; a cancelled step on a board sends 'reset_agent' instead; what remains is the
  // cascade, which asks for its preview. Archiving runs at once, while cancelling has to be
  // confirmed. The confirmations hand the result of steps.run back to the dialog.
  return (
    <>
      <MoreMenu>
        {task.placement !== 'priority' && (
          <MenuItem icon={ArrowUpToLine} onSelect={() => void place('priority')}>
            {t('tasks.toTop')}
          </MenuItem>
        )}
        {task.placement !== 'deprioritized' && (
          <MenuItem icon={ArrowDownToLine} onSelect={() => void place('deprioritized')}>
            {t('tasks.toEnd')}
          </MenuItem>
        )}
        {task.placement !== 'automatic' && (
          <MenuItem icon={Undo2} onSelect={() => void place('automatic')}>
            {t('tasks.toOwnPlace')}
          </MenuItem>
        )}
        {may(task, 'apply_template') && (
          <MenuItem icon={SquareCheck} off={offline} onSelect={() => setLoadingTemplate(true)}>
            {t('tasks.loadTemplate')}
          </MenuItem>
        )}
        <AgentMenuItems task={task} steps={steps} onReset={() => setResetting(true)} />
        {may(task, 'reopen_direct') ? (
          <MenuItem
            icon={RotateCcw}
            off={offline}
            onSelect={() =>
              void steps.runAndTell({
                kind: 'reopen',
                ...target,
                mode: 'direct',
                acknowledgedAffectedTaskIds: [],
              })
            }
          >
            {t('tasks.reopen')}
          </MenuItem>
        ) : (
          (may(task, 'reopen_cascade') || isCancelledStep) && (
            <MenuItem
              icon={RotateCcw}
              off={offline}
              onSelect={() =>
                void (isCancelledStep
                  ? steps.runAndTell({ kind: 'reset_agent', ...target })
                  : previewReopening())
              }
            >
              {t('tasks.reopen')}
            </MenuItem>
          )
        )}
        {(may(task, 'archive') || may(task, 'cancel')) && <MenuLine />}
        {may(task, 'archive') && (
          <MenuItem
            icon={Archive}
            off={offline}
            onSelect={() => void steps.runAndTell({ kind: 'archive', ...target })}
          >
            {t('tasks.archive')}
          </MenuItem>
        )}
        {may(task, 'cancel') && (
          <MenuItem icon={CircleX} critical off={offline} onSelect={() => setCancelling(true)}>
            {t('tasks.cancel')}
          </MenuItem>
        )}
      </MoreMenu>
      {loadingTemplate && (
        <LoadTemplate task={task} steps={steps} onClose={() => setLoadingTemplate(false)} />
      )}
      {resetting && <ResetConfirmation task={task} steps={steps} onClose={() => setResetting(false)} />}
      {cancelling && (
        <Confirmation
          critical
          title={t('tasks.cancelTitle')}
          text={t('tasks.cancelText')}
          action={t('tasks.cancel')}
          decline={t('tasks.keep')}
          onConfirm={() => steps.run({ kind: 'cancel', ...target })}
          onClose={() => setCancelling(false)}
        />
      )}
      {reopening && (
        <Confirmation
          title={t('tasks.reopenTitle')}
          text={t('tasks.reopenText', {
            count: reopening.affectedTasks.length,
            titles: shortList(reopening.affectedTasks.map(({ title }) => title)),
          })}
          action={t('tasks.reopen')}
          onConfirm={() =>
            steps.run({
              kind: 'reopen',
              ...target,
              mode: 'cascade',
              acknowledgedAffectedTaskIds: reopening.affectedTasks.map(({ taskId }) => taskId),
            })
          }
          onClose={() => setReopening(null)}
        />
      )}
    </>
  );
}

/**
 * Limits the titles in the question; the count beside them still covers all affected tasks.
 */
const MAX_TITLES = 5;

/**
 * Seven titles give the first five and ' …', exactly five give no mark, and none give an empty
 * text.
 */
function shortList(titles: readonly string[]): string {
  return titles.slice(0, MAX_TITLES).join(', ') + (titles.length > MAX_TITLES ? ' …' : '');
}

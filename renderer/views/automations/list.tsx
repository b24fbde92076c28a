/*
 * Shows notices of what waits for the member, then a table of the project's automations, and
 * carries out what is chosen in a row. The project's list is the main source; the member's own
 * automations, which lie on this computer, stand in when it is late or out of reach. They are also
 * matched to the rows by id, since they hold the approval and the reason for a failed check. An
 * action in a row passes through one function, which starts a review, opens a dialog or saves at
 * once.
 */
import { useEffect, useState } from 'react';
import type { TaskRecurrence } from '../../../main/contracts/automations/recurrence.ts';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useAccount } from '../../app/account.tsx';
import { useCurrentProject } from '../../app/current-project.ts';
import { useIsCloudUnreachable, useReading } from '../../data/context.tsx';
import { useLasting } from '../../data/delayed.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Confirmation, Dialog, DialogActions } from '../../parts/dialog.tsx';
import { catchFocus, focusView } from '../../parts/focus.ts';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import css from './automations.module.css';
import { automationFaultText, settingsOf, useAutomationCommands, type Automation } from './commands.ts';
import { AutomationFacts } from './facts.tsx';
import { useFailedTasks } from './failed-tasks.ts';
import { AutomationForm } from './form.tsx';
import { ApprovalNotice, FailureNotice } from './notices.tsx';
import { useReview } from './review.tsx';
import { AutomationRow, type RowAction } from './row.tsx';
import { RunnerChoice } from './runner.tsx';
import { useCurrentOwnAutomations } from './waiting.ts';

const PATIENCE_MS = 10_000;
const COLUMNS = ['name', 'runsFor', 'schedule', 'nextRun', 'status'] as const;

interface AutomationListProps {
  readonly project: ProjectView;
  readonly mine?: boolean;
}

/** What waits for the member, from any project; then what starts by itself in this one. */
export function AutomationList({ project, mine = false }: AutomationListProps) {
  const { t } = useTexts();
  const { userId, userName } = useAccount();
  const toast = useToast();
  const knowsOnlyOwn = useIsCloudUnreachable();
  const { save } = useAutomationCommands();
  const { value: listed, fault, reload } = useReading('projects.automations', { projectId: project.id });
  const { projects } = useCurrentProject();
  const { own, failures, waiting } = useCurrentOwnAutomations();
  // Holds the id and not the automation, so that a dialog is given the current values after a
  // reload and disappears if the automation does.
  const [open, setOpen] = useState<{ readonly action: RowAction; readonly id: string } | null>(null);
  const { review, dialog } = useReview();
  const failedTaskOf = useFailedTasks();
  // A network that swallows requests would keep the member waiting for what lies on this computer.
  const isLate = useLasting(!listed && !fault, PATIENCE_MS);
  const onDevice = ownOnly(own, project.id, userName);
  const value = listed ?? ((knowsOnlyOwn || isLate) && onDevice.length > 0 ? onDevice : undefined);
  // Where each member runs a copy, having one makes an automation the member's; elsewhere
  // ownership decides. An owner without a copy of such an automation therefore does not see it
  // under this filter. Rows stay undefined while nothing is known, which is drawn differently from
  // an empty list.
  const rows = value
    ?.filter(
      ({ ownerId, runMode, ownCopy }) => !mine || (runMode === 'each_member' ? ownCopy : ownerId === userId),
    )
    .toSorted((left, right) => left.title.localeCompare(right.title));
  // Searched in the unfiltered list, so switching the filter does not close an open dialog.
  const opened = value?.find(({ id }) => id === open?.id);
  // A notice names its project only if that is another one. The name is also left out when the
  // project is not among those known.
  const placeOf = ({ projectId }: { readonly projectId?: string }) =>
    projectId === project.id ? undefined : projects.find(({ id }) => id === projectId)?.name;
  const ownOf = (automation: Automation) => own.find(({ id }) => id === ownId(automation));

  // An answered notice takes its buttons with it.
  useEffect(catchFocus, [failures.length, waiting.length]);
  const act = async (automation: Automation, action: RowAction) => {
    // Only the member's own version carries an approval, so without one there is nothing to
    // review.
    const run = ownOf(automation);
    // Only who cannot simply switch it off, or has not agreed yet, has something to decide.
    const mayDecide =
      run?.approval && (!automation.editable || automation.ownCopy || run.approval.state !== 'approved');
    // An approved automation that is editable and has no separate copy leaves nothing to decide,
    // so looking at it goes on to the next line and opens the plain facts.
    if (action === 'look' && mayDecide) return review(run);
    if (action !== 'switch') return setOpen({ action, id: automation.id });
    // Switching is the one action without a dialog. It sends all settings as shown in the row,
    // with active reversed. The command reloads the list itself, so success needs no further step
    // here, and a refusal goes to a toast.
    const refusal = await save({ ...settingsOf(automation), active: !automation.active });
    if (refusal !== null) toast({ tone: 'critical', text: refusal });
  };
  // Notices do not depend on the list and show while it loads or has failed. A fault takes the
  // place of the table only when there are no rows to show.
  return (
    <div className={css.list}>
      {failures.length + waiting.length > 0 && (
        <div className={css.notices}>
          {failures.map((run) => (
            <FailureNotice key={run.instanceId} run={run} place={placeOf(run)} />
          ))}
          {waiting.map((automation) => (
            <ApprovalNotice
              key={automation.id}
              automation={automation}
              place={placeOf(automation)}
              onReview={() => void review(automation)}
            />
          ))}
        </div>
      )}
      {!rows ? (
        fault ? (
          <Failure
            title={t('projects.automationsFailed')}
            text={automationFaultText(t, fault)}
            onRetry={reload}
          />
        ) : (
          <SkeletonRows count={4} />
        )
      ) : rows.length === 0 ? (
        <Empty
          title={t(mine || knowsOnlyOwn ? 'automations.noneMine' : 'projects.noAutomations')}
          text={t('automations.example')}
        />
      ) : (
        <table className={css.table}>
          <thead>
            <tr>
              {COLUMNS.map((column) => (
                <th key={column} scope="col">
                  {t(`automations.${column}`)}
                </th>
              ))}
              <th scope="col">
                <span className="visually-hidden">{t('common.more')}</span>
              </th>
            </tr>
          </thead>
          <tbody>
            {rows.map((automation) => (
              <AutomationRow
                key={automation.id}
                project={project}
                automation={automation}
                own={ownOf(automation)}
                hasFailed={failures.some((run) => run.automationId === ownId(automation))}
                failedTask={failedTaskOf(automation)}
                onAction={(action) => void act(automation, action)}
              />
            ))}
          </tbody>
        </table>
      )}
      {rows && !listed && !fault && <SkeletonRows count={1} />}
      {dialog}
      {open && opened && (
        <RowDialog
          action={open.action}
          project={project}
          automation={opened}
          own={ownOf(opened)}
          onClose={() => setOpen(null)}
        />
      )}
    </div>
  );
}

/**
 * Brings the member's own automations into the shape of the project's list. The added values are
 * spread last and so replace any that were there. With ownCopy null, ownId gives the automation's
 * own id, which leads back to the entry it was made from.
 */
function ownOnly(own: readonly TaskRecurrence[], projectId: string, ownerName: string): Automation[] {
  const asListed = { projectId, ownerName, editable: false, runMode: 'one_person', ownCopy: null } as const;
  return own
    .filter((automation) => automation.projectId === projectId)
    .map((automation) => ({ ...automation, ...asListed }));
}

/** What the member's own computer runs of it has an id of its own where each member runs a copy. */
const ownId = ({ id, ownCopy }: Automation) => ownCopy?.id ?? id;

interface RowDialogProps {
  readonly action: RowAction;
  readonly project: ProjectView;
  readonly automation: Automation;
  /** Only this one tells why its check failed. */
  readonly own: TaskRecurrence | undefined;
  readonly onClose: () => void;
}

/**
 * Editing, the runner and deleting have their own branches, and any other action shows the facts.
 * Switching does not get here, because it is saved without opening a dialog.
 */
function RowDialog({ action, project, automation, own, onClose }: RowDialogProps) {
  const { t } = useTexts();
  const { save } = useAutomationCommands();
  if (action === 'edit')
    return <AutomationForm projectId={project.id} automation={automation} onClose={onClose} />;
  if (action === 'runner')
    return <RunnerChoice project={project} automation={automation} onClose={onClose} />;
  if (action === 'delete') {
    return (
      <Confirmation
        critical
        title={t('automations.delete.title', { title: automation.title })}
        text={t('automations.delete.text')}
        action={t('common.delete')}
        onConfirm={async () => {
          // Deleting is the save command with another action, which must follow the spread because
          // settingsOf sets 'save'.
          const refusal = await save({ ...settingsOf(automation), action: 'delete' });
          // The row and the button that led here go with the automation, so the focus moves to the
          // view. After a refusal the row remains, and the confirmation receives the reason.
          if (refusal === null) focusView();
          return refusal;
        }}
        onClose={onClose}
      />
    );
  }
  return (
    <Dialog title={automation.title} width={560} onClose={onClose}>
      <AutomationFacts automation={own ?? automation} />
      <DialogActions>
        <Button autoFocus onClick={onClose}>
          {t('common.close')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

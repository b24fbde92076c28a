/*
 * Offers the task templates in two ways: as a menu that hands the chosen branch id to its caller,
 * and as a dialog that applies a template to an existing task. Both take them from the same
 * reading, and both tell an empty answer from a failed or pending one. The dialog sends its
 * command through the steps it is given, then closes or shows the refusal.
 */
import { SquareCheck } from 'lucide-react';
import { useState } from 'react';
import { useReading } from '../../data/context.tsx';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, LinkButton } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogText, Refusal, useRefusal } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { Menu, MenuItem, Select } from '../../parts/menu.tsx';
import { SkeletonRows } from '../../parts/states.tsx';
import { CloudButton } from './cloud-button.tsx';
import type { TaskSteps } from './commands.ts';
import type { Task } from './task.ts';

export function TemplateMenu({ onChoose }: { readonly onChoose: (branchId: string) => void }) {
  const { t } = useTexts();
  return (
    <Menu
      portal
      label={t('tasks.fromTemplate')}
      button={
        <Button look="quiet">
          <SquareCheck size={14} strokeWidth={1.75} aria-hidden="true" />
          {t('tasks.fromTemplate')}
        </Button>
      }
    >
      <TemplateItems onChoose={onChoose} />
    </Menu>
  );
}

/** A component of its own, so that the templates are read only when the menu opens. */
function TemplateItems({ onChoose }: { readonly onChoose: (branchId: string) => void }) {
  const { t } = useTexts();
  const { value, fault } = useReading('tasks.templates', {});
  // An empty list and a missing one both fall through to the single line below.
  if (value?.length) {
    return value.map(({ branchId, title }) => (
      <MenuItem key={branchId} onSelect={() => onChoose(branchId)}>
        {title}
      </MenuItem>
    ));
  }
  // The order of the tests matters: an empty array is truthy and means no templates, while without
  // a value a fault tells failure from loading.
  return (
    <MenuItem off onSelect={() => undefined}>
      {t(value ? 'tasks.noTemplates' : fault ? 'tasks.templatesFailed' : 'common.loading')}
    </MenuItem>
  );
}

interface LoadTemplateProps {
  readonly task: Task;
  readonly steps: TaskSteps;
  readonly onClose: () => void;
}

/** Overwrites a task that has not started with a template. */
export function LoadTemplate({ task, steps, onClose }: LoadTemplateProps) {
  const { t } = useTexts();
  const { value: templates, fault, reload } = useReading('tasks.templates', {});
  // Null until somebody picks, so the first template counts as chosen.
  const [chosenId, setChosenId] = useState<string | null>(null);
  const [refusal, setRefusal] = useRefusal();
  const isShown = useIsShown();
  // Looked up anew on each render. If B was picked and a reload brings only A and C, the choice
  // falls back to A; with no templates it is undefined and the load button is off.
  const chosen = templates?.find(({ branchId }) => branchId === chosenId) ?? templates?.[0];
  const load = async () => {
    if (!chosen) return;
    // Revision and hash come from the same reading as the title on screen, so the command names
    // the content that was shown.
    const { branchId, revision, contentHash } = chosen;
    const target = { taskId: task.id, expectedRevision: task.revision };
    const reason = await steps.run({ kind: 'apply_template', ...target, branchId, revision, contentHash });
    // A null reason means success and also clears an earlier refusal.
    setRefusal(reason);
    // After a refusal the templates are read again, so that another try does not repeat an
    // outdated revision. The dialog may have gone during the wait, hence the check before closing.
    if (reason !== null) reload();
    else if (isShown()) onClose();
  };
  return (
    <Dialog title={t('tasks.loadTemplate')} width={480} short onClose={onClose}>
      <DialogText>{t(templates?.length === 0 ? 'tasks.noTemplates' : 'tasks.loadTemplateText')}</DialogText>
      {templates && chosen && (
        <>
          <Select
            label={t('tasks.template')}
            value={chosen.branchId}
            options={templates.map(({ branchId, title }) => ({ value: branchId, label: title }))}
            onChange={setChosenId}
          />
          {chosen.description && <DialogText>{chosen.description}</DialogText>}
        </>
      )}
      {!templates && !fault && <SkeletonRows count={1} />}
      {!templates && fault && (
        <FaultLine>
          {t('tasks.templatesFailed')} <LinkButton onClick={reload}>{t('common.retry')}</LinkButton>
        </FaultLine>
      )}
      <Refusal text={refusal} />
      <DialogActions>
        <Button autoFocus look="quiet" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <CloudButton
          look="filled"
          off={!chosen}
          working={steps.working === 'apply_template'}
          onClick={() => void load()}
        >
          {t('tasks.loadTemplate')}
        </CloudButton>
      </DialogActions>
    </Dialog>
  );
}

import { useState } from 'react';
import { TASK_EXECUTIONS } from '../../../main/contracts/product-api/primitives/enumerations.ts';
import { useRuntime } from '../../data/context.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { useNow } from '../../data/now.ts';
import { settle, type Fault } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { DayPicker } from '../../parts/day-picker.tsx';
import { Dialog, DialogActions } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { TextArea, TextField } from '../../parts/field.tsx';
import { Select } from '../../parts/menu.tsx';
import { dayText } from '../../rules/days.ts';
import { CloudButton } from './cloud-button.tsx';
import { faultText } from './commands.ts';
import css from './new-task.module.css';
import { PrioritySelect } from './properties.tsx';
import type { Task } from './task.ts';

interface Draft {
  /** The identity of this task until it exists: sent twice, it is made once. */
  readonly id: string;
  readonly title: string;
  readonly description: string;
  readonly instructions: string;
  readonly execution: Task['execution'];
  readonly priority: Task['priority'];
  readonly dueOn: string | null;
}

const emptyDraft = (): Draft => ({
  id: crypto.randomUUID(),
  title: '',
  description: '',
  instructions: '',
  execution: 'user',
  priority: 'medium',
  dueOn: null,
});

interface NewTaskProps {
  readonly onCreated: (task: Task) => void;
  readonly onClose: () => void;
}

/** What was typed is there again when the dialog was closed without making the task. */
export function NewTask({ onCreated, onClose }: NewTaskProps) {
  const texts = useTexts();
  const { t } = texts;
  const { desktop } = useRuntime();
  const now = useNow();
  const [draft, setDraft] = useKeptState('new-task', emptyDraft);
  const [working, setWorking] = useState(false);
  const [fault, setFault] = useState<Fault | null>(null);
  const change = (changed: Partial<Draft>) => setDraft({ ...draft, ...changed });
  const create = async () => {
    const { id, title, ...content } = draft;
    if (working || title.trim() === '') return;
    setWorking(true);
    const command = { kind: 'create', title: title.trim(), ...content, scheduledFor: null } as const;
    const outcome = await settle(desktop.product['tasks.execute']({ command }, id));
    setWorking(false);
    if (!outcome.ok && outcome.fault !== 'saved') {
      setFault(outcome.fault);
      return;
    }
    setDraft(emptyDraft());
    if (outcome.ok) onCreated(outcome.value as Task);
    onClose();
  };
  return (
    <Dialog title={t('tasks.newTask')} width={560} onClose={onClose}>
      <form
        className={css.form}
        onSubmit={(event) => {
          event.preventDefault();
          void create();
        }}
      >
        <TextField
          autoFocus
          required
          label={t('tasks.titleField')}
          maxLength={512}
          value={draft.title}
          onChange={(event) => change({ title: event.currentTarget.value })}
        />
        <TextArea
          label={t('tasks.description')}
          rows={3}
          maxLength={32_768}
          value={draft.description}
          onChange={(event) => change({ description: event.currentTarget.value })}
        />
        <div className={css.choices}>
          <Select
            label={t('tasks.doneBy')}
            value={draft.execution}
            options={TASK_EXECUTIONS.map((value) => ({ value, label: t(`tasks.executions.${value}`) }))}
            onChange={(execution) => change({ execution })}
          />
          <PrioritySelect value={draft.priority} onChange={(priority) => change({ priority })} />
          <DayPicker
            label={t('tasks.due')}
            value={draft.dueOn}
            none={t('tasks.removeDate')}
            button={<Button>{draft.dueOn ? dayText(draft.dueOn, now, texts) : t('tasks.noDate')}</Button>}
            onChoose={(dueOn) => change({ dueOn })}
          />
        </div>
        {draft.execution !== 'user' && (
          <TextArea
            label={t('tasks.instructions')}
            rows={3}
            maxLength={131_072}
            value={draft.instructions}
            onChange={(event) => change({ instructions: event.currentTarget.value })}
          />
        )}
        {fault && <FaultLine>{faultText(t, fault)}</FaultLine>}
        <DialogActions>
          <Button look="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <CloudButton type="submit" look="filled" off={draft.title.trim() === ''} working={working}>
            {t('tasks.create')}
          </CloudButton>
        </DialogActions>
      </form>
    </Dialog>
  );
}

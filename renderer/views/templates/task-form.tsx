import { memo, useId, useState, type ReactNode } from 'react';
import { EXECUTION_TYPES } from '../../../main/contracts/work-items/records.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Switcher } from '../../parts/choices.tsx';
import { TextField } from '../../parts/field.tsx';
import { Select } from '../../parts/menu.tsx';
import { PrioritySelect } from '../tasks/properties.tsx';
import { delayOf, withDelay } from './agent-setup.ts';
import type { TaskContent } from './content.ts';
import { InstructionsField } from './instructions-field.tsx';
import { MayUse } from './may-use.tsx';
import css from './templates.module.css';
import { VariableArea } from './variables.tsx';

interface TaskFormProps {
  readonly value: TaskContent;
  readonly editable: boolean;
  /** Whatever may name the variables of the template. */
  readonly texts: () => readonly string[];
  readonly onChange: (change: Partial<TaskContent>) => void;
  /** Stands beside the priority. */
  readonly owner?: ReactNode;
  /** Stands between the instructions and the owner. */
  readonly children?: ReactNode;
}

/**
 * What a task template and a step of a workflow template say about the work. Its parts are drawn only when their own value
 * changes, since each letter of a text comes through here.
 */
export function TaskForm({ value, editable, texts, onChange, owner, children }: TaskFormProps) {
  const { t } = useTexts();
  const { execution, priority, instructions, description, agentConfiguration: setup } = value;
  const descriptionId = useId();
  const withAgent = execution !== 'user';
  return (
    <>
      <DoneBy execution={execution} editable={editable} onChange={onChange} />
      <InstructionsField
        label={t('tasks.instructions')}
        longest={131_072}
        value={instructions}
        editable={editable}
        texts={texts}
        onChange={onChange}
      />
      {withAgent && <MayUse setup={setup} editable={editable} onChange={onChange} />}
      {children}
      <div className={css.pair}>
        {owner}
        <Priority priority={priority} editable={editable} onChange={onChange} />
      </div>
      {withAgent && <StartsLater setup={setup} editable={editable} onChange={onChange} />}
      <div className={css.field}>
        <label htmlFor={descriptionId}>{t('tasks.description')}</label>
        <VariableArea
          id={descriptionId}
          className={css.description}
          maxLength={32_768}
          readOnly={!editable}
          value={description}
          onChange={(event) => onChange({ description: event.currentTarget.value })}
        />
      </div>
    </>
  );
}

type PartProps = Pick<TaskFormProps, 'editable' | 'onChange'>;

const DoneBy = memo(function DoneBy({
  execution,
  editable,
  onChange,
}: PartProps & Pick<TaskContent, 'execution'>) {
  const { t } = useTexts();
  return (
    <div className={css.field}>
      <span>{t('tasks.doneBy')}</span>
      {editable ? (
        <Switcher
          label={t('tasks.doneBy')}
          value={execution}
          options={EXECUTION_TYPES.map((option) => ({
            value: option,
            label: t(`templates.executions.${option}`),
          }))}
          onChange={(chosen) => onChange({ execution: chosen })}
        />
      ) : (
        t(`templates.executions.${execution}`)
      )}
    </div>
  );
});

const Priority = memo(function Priority({
  priority,
  editable,
  onChange,
}: PartProps & Pick<TaskContent, 'priority'>) {
  const { t } = useTexts();
  return (
    <div className={css.field}>
      <span>{t('tasks.priority')}</span>
      {editable ? (
        <PrioritySelect value={priority} onChange={(chosen) => onChange({ priority: chosen })} />
      ) : (
        t(`tasks.priorities.${priority}`)
      )}
    </div>
  );
});

type SetupProps = PartProps & { readonly setup: TaskContent['agentConfiguration'] };

const USUAL_DELAY = { days: 1, time: '09:00' };

/** When the agent begins, counted from the day on which the task is made. */
const StartsLater = memo(function StartsLater({ setup, editable, onChange }: SetupProps) {
  const { t } = useTexts();
  const delay = delayOf(setup);
  const change = (next: typeof delay) => onChange({ agentConfiguration: withDelay(setup, next) });
  /** An emptied field stays empty until its new number is typed. */
  const [typedDays, setTypedDays] = useState<string | null>(null);
  return (
    <div className={css.field}>
      <span>{t('tasks.starts')}</span>
      <div className={css.delay}>
        <Select
          label={t('tasks.starts')}
          off={!editable}
          value={delay ? 'later' : 'atOnce'}
          options={(['atOnce', 'later'] as const).map((option) => ({
            value: option,
            label: t(`templates.starts.${option}`),
          }))}
          onChange={(option) => change(option === 'later' ? USUAL_DELAY : null)}
        />
        {delay && (
          <>
            <TextField
              type="number"
              min={0}
              max={3650}
              label={t('templates.days')}
              readOnly={!editable}
              value={typedDays ?? delay.days}
              onBlur={() => setTypedDays(null)}
              onChange={({ currentTarget: { value, valueAsNumber: days } }) => {
                setTypedDays(value);
                if (Number.isInteger(days) && days >= 0 && days <= 3650) change({ ...delay, days });
              }}
            />
            <TextField
              type="time"
              label={t('tasks.time')}
              readOnly={!editable}
              value={delay.time}
              onChange={({ currentTarget: { value: time } }) => {
                if (time) change({ ...delay, time });
              }}
            />
          </>
        )}
      </div>
    </div>
  );
});

/*
 * Draws the editable fields of a task. It is controlled from outside: each field shows a part of
 * `value` and reports its change as a partial content through `onChange`; the one thing remembered
 * here is the text being typed into a number of days. The deadline and the delay both live inside
 * `agentConfiguration`, so their parts build a new setup with `withDeadline` or `withDelay` and
 * send it as a whole.
 */
import { memo, useId, useState, type ReactNode } from 'react';
import { EXECUTION_TYPES } from '../../../main/contracts/work-items/records.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Switcher } from '../../parts/choices.tsx';
import { TextField } from '../../parts/field.tsx';
import { TimeField } from '../../parts/time-field.tsx';
import { Select } from '../../parts/menu.tsx';
import { PrioritySelect } from '../tasks/properties.tsx';
import { deadlineOf, delayOf, withDeadline, withDelay } from './agent-setup.ts';
import type { TaskContent } from './content.ts';
import { InstructionsField } from './instructions-field.tsx';
import { MayUse } from './may-use.tsx';
import css from './templates.module.css';
import { VariableArea } from './variables.tsx';

interface TaskFormProps {
  readonly value: TaskContent;
  /** Whatever may name the variables of the template. */
  readonly texts: () => readonly string[];
  /**
   * Gets only the fields that changed, and the caller merges them into the content. It has to stay
   * the same function between draws: the memoised parts compare it by identity, and a new one each
   * time would draw them all again.
   */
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
export function TaskForm({ value, texts, onChange, owner, children }: TaskFormProps) {
  const { t } = useTexts();
  const { execution, priority, instructions, description, agentConfiguration: setup } = value;
  const descriptionId = useId();
  // Hides the fields of the agent without emptying them. Changing who does the work sends
  // `execution` alone, so the setup is still there when an agent is chosen again.
  const withAgent = execution !== 'user';
  return (
    <>
      <DoneBy execution={execution} onChange={onChange} />
      <InstructionsField
        label={t('tasks.instructions')}
        longest={131_072}
        value={instructions}
        texts={texts}
        onChange={onChange}
      />
      {withAgent && <MayUse editable setup={setup} onChange={onChange} />}
      {children}
      <div className={css.pair}>
        {owner}
        <Priority priority={priority} onChange={onChange} />
      </div>
      <DueAfter setup={setup} onChange={onChange} />
      {withAgent && <StartsLater setup={setup} onChange={onChange} />}
      <div className={css.field}>
        <label htmlFor={descriptionId}>{t('tasks.description')}</label>
        <VariableArea
          id={descriptionId}
          className={css.description}
          maxLength={32_768}
          value={description}
          onChange={(event) => onChange({ description: event.currentTarget.value })}
        />
      </div>
    </>
  );
}

type PartProps = Pick<TaskFormProps, 'onChange'>;

const DoneBy = memo(function DoneBy({ execution, onChange }: PartProps & Pick<TaskContent, 'execution'>) {
  const { t } = useTexts();
  return (
    <div className={css.field}>
      <span>{t('tasks.doneBy')}</span>
      <Switcher
        label={t('tasks.doneBy')}
        value={execution}
        options={EXECUTION_TYPES.map((option) => ({
          value: option,
          label: t(`templates.executions.${option}`),
        }))}
        onChange={(chosen) => onChange({ execution: chosen })}
      />
    </div>
  );
});

const Priority = memo(function Priority({ priority, onChange }: PartProps & Pick<TaskContent, 'priority'>) {
  const { t } = useTexts();
  return (
    <div className={css.field}>
      <span>{t('tasks.priority')}</span>
      <PrioritySelect value={priority} onChange={(chosen) => onChange({ priority: chosen })} />
    </div>
  );
});

type SetupProps = PartProps & { readonly setup: TaskContent['agentConfiguration'] };

/**
 * Filled in when `later` is chosen, so that the days and the time both have a value to start from.
 */
const USUAL_DELAY = { days: 1, time: '09:00' };

/** When the agent begins, counted from the day on which the task is made. */
const StartsLater = memo(function StartsLater({ setup, onChange }: SetupProps) {
  const { t } = useTexts();
  const delay = delayOf(setup);
  // `null` means that the agent starts at once; it also takes the two fields below away, since
  // they are drawn only with a delay.
  const change = (next: typeof delay) => onChange({ agentConfiguration: withDelay(setup, next) });
  return (
    <div className={css.field}>
      <span>{t('tasks.starts')}</span>
      <div className={css.delay}>
        <Select
          label={t('tasks.starts')}
          value={delay ? 'later' : 'atOnce'}
          options={(['atOnce', 'later'] as const).map((option) => ({
            value: option,
            label: t(`templates.starts.${option}`),
          }))}
          onChange={(option) => change(option === 'later' ? USUAL_DELAY : null)}
        />
        {delay && (
          <>
            <DaysField
              label={t('templates.days')}
              value={delay.days}
              onChange={(days) => change({ ...delay, days })}
            />
            <TimeField
              label={t('tasks.time')}
              value={delay.time}
              onChange={(time) => {
                // An empty time is not passed on, so the delay keeps the last full one.
                if (time) change({ ...delay, time });
              }}
            />
          </>
        )}
      </div>
    </div>
  );
});

/**
 * Each name is both the stored value and the end of a translation key, so a new kind needs its
 * text as well.
 */
const DAY_KINDS = ['business', 'calendar'] as const;

/** When the task is due, counted from the start of its workflow or from the day on which it is made. */
const DueAfter = memo(function DueAfter({ setup, onChange }: SetupProps) {
  const { t } = useTexts();
  const deadline = deadlineOf(setup);
  // Days and kind are stored together, so the one that was not touched comes from the current
  // deadline: choosing `calendar` at 2 business days gives 2 calendar days.
  const change = (changed: Partial<typeof deadline>) =>
    onChange({ agentConfiguration: withDeadline(setup, { ...deadline, ...changed }) });
  return (
    <div className={css.delay}>
      <DaysField label={t('tasks.due')} value={deadline.days} onChange={(days) => change({ days })} />
      <Select
        label={t('templates.dueAfter')}
        value={deadline.day_kind}
        options={DAY_KINDS.map((value) => ({ value, label: t(`templates.dayKinds.${value}`) }))}
        onChange={(kind) => change({ day_kind: kind })}
      />
      <span>{t('templates.afterStart')}</span>
    </div>
  );
});

/**
 * Used twice below, because the `max` of a number field does not keep anybody from typing a larger
 * number.
 */
const MOST_DAYS = 3650;

interface DaysFieldProps {
  readonly label: string;
  readonly value: number;
  readonly onChange: (days: number) => void;
}

/**
 * Shows the typed text while there is one and the stored number otherwise. If 12 is cleared, the
 * field is empty but the stored number is still 12, and leaving the field without typing brings
 * the 12 back.
 */
function DaysField({ label, value, onChange }: DaysFieldProps) {
  /** An emptied field stays empty until its new number is typed. */
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <TextField
      type="number"
      min={0}
      max={MOST_DAYS}
      label={label}
      value={typed ?? value}
      onBlur={() => setTyped(null)}
      onChange={({ currentTarget: { value: text, valueAsNumber: days } }) => {
        // Kept before the check, so that text which is not a valid number yet stays visible.
        setTyped(text);
        // An empty field gives `NaN`, which is not an integer; fractions, negative numbers and
        // numbers above the limit are held back as well. Typing 4000 passes on 4, 40 and 400 but
        // not the last step, and leaving the field then shows 400 again.
        if (Number.isInteger(days) && days >= 0 && days <= MOST_DAYS) onChange(days);
      }}
    />
  );
}

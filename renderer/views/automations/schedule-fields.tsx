/*
 * Edits the schedule of an automation as a draft of loose fields. One function fills the draft
 * from an existing schedule or from defaults, the component shows the inputs for the chosen kind,
 * and another function turns the draft back into a schedule. The parent owns the draft: each
 * change hands it a complete new one, and nothing is stored here.
 */
import {
  parseTaskRecurrenceSchedule,
  type TaskRecurrenceSchedule,
} from '../../../main/contracts/automations/recurrence.ts';
import { useTexts } from '../../i18n/context.tsx';
import { TextField } from '../../parts/field.tsx';
import { Select } from '../../parts/menu.tsx';
import { TimeField } from '../../parts/time-field.tsx';
import forms from '../projects/forms.module.css';
import css from './dialogs.module.css';
import { weekdayName } from './schedule.ts';

const KINDS = ['weekly', 'monthly', 'cron', 'after_meeting'] as const;

/** Holds the fields of every kind, so that looking at another kind loses nothing. */
interface ScheduleDraft {
  readonly kind: TaskRecurrenceSchedule['kind'];
  readonly weekdays: readonly number[];
  readonly dates: readonly number[];
  /**
   * Kept as the text that was typed, so that the field can be empty for a moment; it becomes a
   * number only when the schedule is built.
   */
  readonly every: string;
  readonly time: string;
  readonly expression: string;
}

/**
 * Without a schedule the draft is weekly, every week on Monday at 09:00. A monthly schedule on
 * days 1 and 15 at 08:00 fills dates and time, while weekdays and the expression keep their
 * defaults.
 */
export function draftOf(schedule: TaskRecurrenceSchedule | undefined): ScheduleDraft {
  // Weekly and monthly schedules both call their list `days`, once for weekdays and once for
  // dates, so they are told apart before either is read.
  const weekly = schedule?.kind === 'weekly' ? schedule : undefined;
  const monthly = schedule?.kind === 'monthly' ? schedule : undefined;
  return {
    kind: schedule?.kind ?? 'weekly',
    weekdays: weekly?.days ?? [1],
    dates: monthly?.days ?? [1],
    every: String(weekly?.every ?? 1),
    time: (weekly ?? monthly)?.time ?? '09:00',
    expression: schedule?.kind === 'cron' ? schedule.expression : '0 * * * *',
  };
}

/** Null while the fields make no schedule. */
export function scheduleOf({ kind, weekdays, dates, every, time, expression }: ScheduleDraft) {
  // Each kind gets just its own fields, so leftovers from another kind never reach the parser. An
  // empty `every` becomes 0 and goes to the parser like any other number.
  const fields = {
    weekly: { every: Number(every), days: weekdays, time },
    monthly: { days: dates, time },
    cron: { expression },
    after_meeting: {},
  };
  try {
    return parseTaskRecurrenceSchedule({ kind, ...fields[kind] });
  } catch {
    // Half-typed input is normal while someone edits, so the parser's exception becomes a value
    // that the caller can test for.
    return null;
  }
}

interface ScheduleFieldsProps {
  readonly draft: ScheduleDraft;
  readonly onChange: (draft: ScheduleDraft) => void;
}

export function ScheduleFields({ draft, onChange }: ScheduleFieldsProps) {
  const { t, region } = useTexts();
  const { kind } = draft;
  // Spreads the old draft first, which is what keeps the fields of the kinds that are not on the
  // screen.
  const change = (fields: Partial<ScheduleDraft>) => onChange({ ...draft, ...fields });
  const typed = (field: 'every' | 'expression') => ({
    value: draft[field],
    onChange: (event: { currentTarget: HTMLInputElement }) => change({ [field]: event.currentTarget.value }),
  });
  return (
    <>
      <div className={forms.group}>
        <span className={forms.label}>{t('automations.schedule')}</span>
        <Select
          label={t('automations.schedule')}
          value={kind}
          options={KINDS.map((value) => ({ value, label: t(`automations.kinds.${value}`) }))}
          onChange={(chosen) => change({ kind: chosen })}
        />
      </div>
      {kind === 'weekly' && (
        <Days
          count={7}
          name={(day) => weekdayName(day, region, 'short')}
          chosen={draft.weekdays}
          onChange={(weekdays) => change({ weekdays })}
        />
      )}
      {kind === 'monthly' && (
        <Days count={31} name={String} chosen={draft.dates} onChange={(dates) => change({ dates })} />
      )}
      {(kind === 'weekly' || kind === 'monthly') && (
        <div className={css.pair}>
          <TimeField
            label={t('automations.form.time')}
            value={draft.time}
            onChange={(time) => change({ time })}
          />
          {kind === 'weekly' && (
            <TextField
              type="number"
              min={1}
              max={52}
              label={t('automations.form.every')}
              {...typed('every')}
            />
          )}
        </div>
      )}
      {kind === 'cron' && (
        <TextField
          label={t('automations.form.cron')}
          note={t('automations.form.cronNote')}
          spellCheck={false}
          {...typed('expression')}
        />
      )}
    </>
  );
}

interface DaysProps {
  /**
   * Days are numbered from 1 up to and including this: 7 gives Monday to Sunday, 31 the dates of a
   * month.
   */
  readonly count: number;
  readonly name: (day: number) => string;
  readonly chosen: readonly number[];
  readonly onChange: (days: readonly number[]) => void;
}

/**
 * A click on a chosen day removes it, and a new one goes to the end: from [1], clicking 5 and then
 * 3 gives [1, 5, 3]. The list is thus in the order of the clicks, and it can become empty.
 */
function Days({ count, name, chosen, onChange }: DaysProps) {
  const { t } = useTexts();
  return (
    <div role="group" aria-label={t('automations.form.days')} className={css.days}>
      {Array.from({ length: count }, (_, index) => index + 1).map((day) => (
        <button
          key={day}
          type="button"
          aria-pressed={chosen.includes(day)}
          onClick={() =>
            onChange(chosen.includes(day) ? chosen.filter((other) => other !== day) : [...chosen, day])
          }
        >
          {name(day)}
        </button>
      ))}
    </div>
  );
}

/*
 * Shows a day as a labelled button that opens a month to choose from, with the fault below it. The
 * form knows no day as an empty string and the picker knows it as null, so the value is translated
 * on the way in and back again in `onChoose`.
 */
import { CalendarDays } from 'lucide-react';
import { useId } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { startOfDay } from '../rules/days.ts';
import css from './day-field.module.css';
import { DayPicker } from './day-picker.tsx';

interface DayFieldProps {
  readonly label: string;
  /** Such as "2026-10-14"; empty for none. */
  readonly value: string;
  /**
   * An empty string counts as no fault, like null.
   */
  readonly fault?: string | null;
  /** What stands on the button that takes the day away; without it the day can only be changed. */
  readonly none?: string;
  readonly onChange: (day: string) => void;
}

/** A day in a form. */
export function DayField({ label, value, fault, none, onChange }: DayFieldProps) {
  const { date } = useTexts();
  // The ids of the label, the day and the fault are built from it: the button is named by the
  // label and the day together.
  const id = useId();
  return (
    <div className={css.field}>
      <span id={`${id}-label`} className={css.label}>
        {label}
      </span>
      <DayPicker
        label={label}
        value={value === '' ? null : value}
        {...(none !== undefined && { none })}
        button={
          <button
            type="button"
            aria-labelledby={`${id}-label ${id}-day`}
            aria-describedby={fault ? `${id}-fault` : undefined}
            data-invalid={fault ? true : undefined}
            className={css.button}
          >
            <span id={`${id}-day`}>{value !== '' && date(startOfDay(value), 'dayWithYear')}</span>
            <CalendarDays size={14} strokeWidth={1.75} aria-hidden="true" />
          </button>
        }
        onChoose={(day) => onChange(day ?? '')}
      />
      {fault && (
        <p id={`${id}-fault`} className={css.fault}>
          {fault}
        </p>
      )}
    </div>
  );
}

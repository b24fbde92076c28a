/*
 * Lets a member change one value of an item, either in a form or in a side panel. Switches and day
 * pickers report a choice at once. Other kinds share a text area, whose typed text is kept apart
 * from the stored value and read again at each render. A form hears of every change, a panel hears
 * of it when the member leaves the field or presses Enter.
 */
import { CalendarDays } from 'lucide-react';
import { useState, type KeyboardEvent } from 'react';
import type { WorkflowEntityValue } from '../../../main/contracts/boards/definition.ts';
import { isEmptyFieldValue } from '../../../main/contracts/boards/field-values.ts';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Switch } from '../../parts/choices.tsx';
import { classes } from '../../parts/classes.ts';
import { DayPicker } from '../../parts/day-picker.tsx';
import { dayText } from '../../rules/days.ts';
import css from './fields.module.css';
import { readTyped, typedText, type Field } from './values.ts';

interface ValueFieldProps {
  readonly field: Field;
  readonly value: WorkflowEntityValue | undefined;
  readonly id: string;
  /** In a panel the field shows only when somebody comes near. */
  readonly inPanel?: boolean;
  /** Says that the value is missing although it is needed. */
  readonly missing?: boolean;
  /** With the value that the member saw when they began to change it. */
  readonly onChange: (value: WorkflowEntityValue, seen: WorkflowEntityValue) => void;
}

/** One value of an item, as its kind is best given. What cannot be read stays in the field with a sentence below. */
export function ValueField({
  field,
  value,
  id,
  inPanel = false,
  missing = false,
  onChange,
}: ValueFieldProps) {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  // Null means that nobody is typing and the stored value is shown. A string, even a blank one,
  // takes precedence over it.
  const [typed, setTyped] = useState<string | null>(null);
  const current = value ?? null;
  // The panel reports this value along with the new one. It is set at the first keystroke, so a
  // value that arrives from elsewhere during typing does not replace what the member saw.
  const [seen, setSeen] = useState(current);
  const { name, type, required } = field;
  // The hooks stand above this return because React needs them in the same order at every render.
  if (type === 'boolean') {
    return <Switch label={name} on={value === true} onChange={(on) => onChange(on, current)} />;
  }
  if (type === 'date') {
    const day = isEmptyFieldValue(value) ? null : String(value);
    return (
      <DayPicker
        label={name}
        value={day}
        none={t('boards.removeDate')}
        button={
          <Button
            id={id}
            aria-invalid={missing || undefined}
            aria-label={t('common.pair', {
              label: name,
              value: day ? dayText(day, now, texts) : t('boards.noDate'),
            })}
            look={inPanel ? 'quiet' : 'outlined'}
            className={inPanel ? css.day : undefined}
          >
            {!inPanel && <CalendarDays size={14} strokeWidth={1.75} aria-hidden="true" />}
            {day ? dayText(day, now, texts) : t('boards.noDate')}
          </Button>
        }
        onChoose={(chosen) => onChange(chosen, current)}
      />
    );
  }

  // Showing the value read so far would disturb typing: "2." reads as 2 and would come back as
  // "2", without its point.
  const shown = typed ?? typedText(value, texts);
  const reading = typed === null ? null : readTyped(typed, field, texts);
  // In a panel a required field complains as soon as it is blanked; in a form the parent decides
  // through `missing`.
  const needed = missing || (inPanel && required && typed !== null && typed.trim() === '');
  const unread = reading && !reading.ok ? t(`boards.typed.${reading.fault}`) : null;
  const fault = unread ?? (needed ? t('boards.needed') : null);
  // Does nothing when the field is untouched, unreadable or blank though required. In the last two
  // cases the typed text stays in place with its fault.
  const leave = () => {
    if (!reading?.ok || needed) return;
    setTyped(null);
    // Text that was changed and then restored, such as "5" to "56" and back to "5", is not
    // reported.
    if (typed !== typedText(value, texts)) onChange(reading.value, seen);
  };
  // Kinds with one line take a plain Enter as done. Lists and texts need Enter for new lines, so
  // there it takes Ctrl or the Meta key as well.
  const oneLine = type !== 'list' && type !== 'text';
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // While an input method is composing, Enter and Escape belong to it and must not save or
    // leave.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape' && inPanel) {
      // The next Escape closes the panel.
      event.stopPropagation();
      event.preventDefault();
      setTyped(null);
      event.currentTarget.blur();
      event.currentTarget.closest<HTMLElement>('[data-region]')?.focus();
    } else if (event.key === 'Enter' && (oneLine || event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      if (inPanel) leave();
      else event.currentTarget.form?.requestSubmit();
    }
  };
  return (
    <>
      <textarea
        id={id}
        rows={1}
        aria-invalid={fault !== null || undefined}
        aria-describedby={fault === null ? undefined : `${id}-fault`}
        aria-required={required || undefined}
        placeholder={inPanel ? t('boards.noValue') : type === 'list' ? t('boards.onePerLine') : undefined}
        inputMode={type === 'number' ? 'decimal' : type === 'email' || type === 'url' ? type : undefined}
        maxLength={32_768}
        value={shown}
        className={classes(css.input, inPanel && css.inPanel)}
        onChange={(event) => {
          const { value: text } = event.currentTarget;
          // Pasted text can hold line breaks even where Enter adds none; "a", a break and "b"
          // become "ab".
          const next = oneLine ? text.replaceAll('\n', '') : text;
          if (typed === null) setSeen(current);
          setTyped(next);
          // A form asks for the values when it is sent.
          const read = readTyped(next, field, texts);
          // A text that cannot be read reaches the form as null, so "25 bags" in a number field
          // counts as no value.
          if (!inPanel) onChange(read.ok ? read.value : null, current);
        }}
        onBlur={inPanel ? leave : undefined}
        onKeyDown={onKeyDown}
      />
      {fault !== null && (
        <p id={`${id}-fault`} className={css.fault}>
          {fault}
        </p>
      )}
    </>
  );
}

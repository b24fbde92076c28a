/*
 * Lets a time be typed freely or picked from a list of half hours, and reports it to the owner in
 * the form of `value`. While someone types, the raw text is kept locally and each change is parsed
 * by `readClock`; text that cannot be read is reported as an empty string. Leaving the field or
 * picking an item drops the local text, so the field shows `value` again in the member's format.
 */
import { Combobox, ComboboxItem, ComboboxPopover, ComboboxProvider } from '@ariakit/react/combobox';
import { useState } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { HALF_HOURS, readClock } from '../rules/clock.ts';
import { TextField } from './field.tsx';
import menu from './menu.module.css';
import { IN_PORTAL } from './menu.tsx';
import css from './time-field.module.css';

interface TimeFieldProps {
  readonly label: string;
  /** Such as "14:30"; empty while no time can be read. */
  readonly value: string;
  readonly readOnly?: boolean;
  readonly onChange: (time: string) => void;
  readonly onBlur?: () => void;
}

/** A time of the day, typed or chosen from the half hours, as the member's language writes it. */
export function TimeField({ label, value, readOnly = false, onChange, onBlur }: TimeFieldProps) {
  const { t, date } = useTexts();
  // Null means that nothing is being typed and the field shows the formatted `value`; an empty
  // string is a field emptied by hand.
  const [typed, setTyped] = useState<string | null>(null);
  // The date is arbitrary, as only the time of day is formatted.
  const textOf = (time: string) => (time === '' ? '' : date(new Date(`2000-01-01T${time}`), 'time'));
  // An empty field does not count as unreadable, so it raises no fault.
  const isUnread = typed !== null && typed.trim() !== '' && readClock(typed) === null;
  // The fault waits until the field is left, and typing again clears it; otherwise it would show
  // up halfway through a time.
  const [left, setLeft] = useState(false);
  // Compares as text, which relies on two-digit hours and ascending order: "14:45" finds "14:30".
  // An empty value finds nothing, and the list is not scrolled.
  const nearest = HALF_HOURS.findLast((time) => time <= value);
  return (
    <ComboboxProvider
      value={typed ?? textOf(value)}
      setValue={(text) => {
        setTyped(text);
        setLeft(false);
        onChange(readClock(text) ?? '');
      }}
    >
      <Combobox
        readOnly={readOnly}
        showOnClick={!readOnly}
        showOnChange={false}
        showOnKeyPress={!readOnly}
        maxLength={20}
        autoComplete="off"
        onBlur={() => {
          // What could be read is written out in full.
          if (!isUnread) setTyped(null);
          setLeft(true);
          onBlur?.();
        }}
        render={<TextField label={label} fault={left && isUnread ? t('common.timeUnread') : null} />}
      />
      <ComboboxPopover {...IN_PORTAL} gutter={4} sameWidth unmountOnHide className={menu.menu}>
        <div className={css.times}>
          {HALF_HOURS.map((time) => (
            <ComboboxItem
              key={time}
              ref={time === nearest ? showAtTop : null}
              value={textOf(time)}
              setValueOnClick={false}
              aria-selected={time === value}
              className={menu.item}
              onClick={() => {
                // Clears the text typed so far, which would otherwise keep hiding the picked time.
                setTyped(null);
                onChange(time);
              }}
            >
              {textOf(time)}
            </ComboboxItem>
          ))}
        </div>
      </ComboboxPopover>
    </ComboboxProvider>
  );
}

/**
 * Used as a ref, so React calls it when the item is mounted and with null when it goes. Being the
 * same function on each render, it does not scroll the list again until another item is nearest.
 */
function showAtTop(item: HTMLElement | null): void {
  const list = item?.parentElement;
  if (item && list) list.scrollTop = item.offsetTop;
}

import { X } from 'lucide-react';
import { useId, useRef, type KeyboardEvent, type ReactNode } from 'react';
import type { ShownAddress } from '../../../main/contracts/mail/mail-records.ts';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { useMemberAt } from '../../data/people.ts';
import { PersonMark } from '../../parts/marks.tsx';
import { participantInitials } from '../../rules/people.ts';
import css from './address-field.module.css';
import { commitAddresses, nameOf, type Addresses } from './addresses.ts';

export function AddressMark({ person, size }: { readonly person: ShownAddress; readonly size: number }) {
  // A member has the colour that they have elsewhere.
  const id = useMemberAt(person.address)?.id ?? person.address;
  const mark = { id, name: nameOf(person), initials: participantInitials(person) };
  return (
    <span aria-hidden="true" className={css.mark}>
      <PersonMark person={mark} size={size} />
    </span>
  );
}

interface AddressFieldProps {
  readonly label: string;
  readonly value: Addresses;
  readonly onChange: (value: Addresses) => void;
  /** With its label above and an edge, as in a form. */
  readonly boxed?: boolean;
  readonly autoFocus?: boolean;
  readonly trailing?: ReactNode;
}

export function AddressField({ label, value, onChange, boxed, autoFocus, trailing }: AddressFieldProps) {
  const { t } = useTexts();
  const id = useId();
  const input = useRef<HTMLInputElement>(null);
  const commit = () => value.text !== '' && onChange(commitAddresses(value));
  const remove = (person: ShownAddress | undefined) => {
    onChange({ ...value, people: value.people.filter((other) => other !== person) });
    input.current?.focus();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Backspace' && value.text === '' && !event.repeat) remove(value.people.at(-1));
    const isComplete = [',', ';'].includes(event.key) && commitAddresses(value).text === '';
    if (event.key !== 'Enter' && !isComplete) return;
    event.preventDefault();
    commit();
  };
  return (
    <div className={classes(css.field, boxed && css.boxed)}>
      <label htmlFor={id}>{label}</label>
      <div className={css.people}>
        {value.people.map((person) => (
          <span key={person.address} className={css.chip} title={person.address}>
            <AddressMark person={person} size={18} />
            <bdi>{nameOf(person)}</bdi>
            <button
              type="button"
              aria-label={t('mail.remove', { name: person.address })}
              onClick={() => remove(person)}
            >
              <X size={12} strokeWidth={2} aria-hidden="true" />
            </button>
          </span>
        ))}
        <input
          id={id}
          ref={input}
          value={value.text}
          autoFocus={autoFocus}
          // A dialog would otherwise focus the first control in it.
          data-autofocus={autoFocus}
          autoComplete="off"
          spellCheck={false}
          onChange={(event) => onChange({ ...value, text: event.currentTarget.value })}
          onKeyDown={onKeyDown}
          onBlur={commit}
        />
      </div>
      {trailing}
    </div>
  );
}

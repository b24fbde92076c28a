/*
 * Turns typed text into a row of removable people, for the address lines of a form. The parent
 * owns both the people and the unfinished text: each keystroke, pick, removal or commit hands a
 * whole new value to onChange and is seen only when it comes back as a prop. Typed text feeds a
 * delayed search of the members, whose answer becomes the suggestions under the input. Enter, a
 * separator or leaving the field has commitAddresses turn the text into people.
 */
import { UserRound, X } from 'lucide-react';
import { useId, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import type { ShownAddress } from '../../../main/contracts/mail/mail-records.ts';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { useDelayed } from '../../data/delayed.ts';
import { useMemberAt, usePeopleSearch } from '../../data/people.ts';
import { PersonMark } from '../../parts/marks.tsx';
import { matching } from '../../parts/matching.tsx';
import { useSuggestions } from '../../parts/suggestions.tsx';
import { participantInitials } from '../../rules/people.ts';
import css from './address-field.module.css';
import { addressesOf, commitAddresses, nameOf, type Addresses } from './addresses.ts';

/**
 * The mark is hidden from assistive technology, so a caller has to show the name as text beside
 * it, as the chips below do.
 */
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
  /** The text whose suggestions the member has sent away. */
  const [declined, decline] = useState<string | null>(null);
  const members = useMembers(value.text);
  const suggestions = useSuggestions({
    label: t('people.title'),
    className: css.members,
    suggestions: (declined === value.text ? [] : members).map((member) => ({
      key: member.address,
      icon: UserRound,
      text: `${member.name} <${member.address}>`,
      // addressesOf empties the text, so the picked member takes the place of what was typed. A
      // member who is already in the field is not added twice.
      pick: () => onChange(addressesOf([...value.people, member])),
    })),
  });
  // Text that holds no address comes back as text, so leaving the field loses nothing.
  const commit = () => value.text !== '' && onChange(commitAddresses(value));
  // Compares by identity, so the person must be an object out of value.people; undefined, from an
  // empty field, removes no one. The focus returns to the input because the pressed button goes
  // away with its chip.
  const remove = (person: ShownAddress | undefined) => {
    onChange({ ...value, people: value.people.filter((other) => other !== person) });
    input.current?.focus();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a character, Enter confirms that character and must not
    // commit the address.
    if (event.nativeEvent.isComposing) return;
    // The suggestions come first, so that a key they use, such as one that picks a member, does
    // not also commit the text.
    if (suggestions.onKeyDown(event)) return event.preventDefault();
    if (event.key === 'Escape' && suggestions.inputProps) {
      // The dialog around the field stays open.
      event.preventDefault();
      event.stopPropagation();
      // Holds for this exact text only: one more letter makes the two differ, and suggestions are
      // offered again.
      return decline(value.text);
    }
    // A held Backspace stops once the text is gone; without the check for repeats it would run on
    // through the people.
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
          {...suggestions.inputProps}
          onChange={(event) => onChange({ ...value, text: event.currentTarget.value })}
          onKeyDown={onKeyDown}
          onBlur={commit}
        />
      </div>
      {suggestions.inputProps && suggestions.list}
      {trailing}
    </div>
  );
}

const MAX_SEARCH_LENGTH = 120;
const MAX_SUGGESTED = 6;

/** The members whose name or address holds what is typed. Tab takes the first. */
function useMembers(typed: string) {
  const { region } = useTexts();
  // Only the search lags behind and is cut in length; the checks below use the text as it stands
  // now.
  const search = useDelayed(typed.trim().slice(0, MAX_SEARCH_LENGTH), 200);
  const { people = [] } = usePeopleSearch({
    purpose: 'member_assignment',
    contextId: null,
    search,
    cursor: null,
  });
  // Whoever has typed a whole address means that one.
  if (typed.trim() === '' || commitAddresses({ people: [], text: typed }).text === '') return [];
  // Members without an email cannot be written to and are dropped.
  const members = people.flatMap(({ name, email }) => (email ? [{ name, address: email }] : []));
  // Colleagues share what follows the "@": a word from there alone would offer any of them.
  const searched = ({ name, address }: (typeof members)[number]) =>
    `${name} ${typed.includes('@') ? address : address.slice(0, address.indexOf('@'))}`;
  // The answer may still be that to an earlier text.
  return matching(members, searched, typed, region).slice(0, MAX_SUGGESTED);
}

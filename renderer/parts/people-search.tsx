/*
 * Offers people to add, from a search that starts once typing pauses. The typed text is trimmed
 * and delayed, `usePeopleSearch` reads people for it, and those in `known` are dropped before the
 * rows are drawn. Choosing somebody only calls `onChoose`; the row goes away when the owner of
 * `known` passes a set that holds the new id. The typed text stays as it is after a choice.
 */
import { useRef, useState } from 'react';
import type { PersonView } from '../../main/contracts/product-api/people/people.ts';
import { useDelayed } from '../data/delayed.ts';
import { useNamesakes, usePeopleSearch } from '../data/people.ts';
import { useTexts } from '../i18n/context.tsx';
import { LinkButton } from './button.tsx';
import { SearchField } from './field.tsx';
import { PersonMark, type PersonMarkProps } from './marks.tsx';
import { SkeletonRows } from './states.tsx';
import css from './people-search.module.css';

/**
 * One shared array, so that `useNamesakes` is not handed a new one on each render while there are
 * no people yet.
 */
const NOBODY: readonly PersonView[] = [];

interface PeopleSearchProps {
  readonly label: string;
  /** Whoever is there already is not offered. */
  readonly known: ReadonlySet<string>;
  readonly autoFocus?: boolean;
  readonly onChoose: (person: PersonMarkProps['person']) => void;
}

/** Finds members of the organization by name. */
export function PeopleSearch({ label, known, autoFocus, onChoose }: PeopleSearchProps) {
  const { t } = useTexts();
  const [typed, setTyped] = useState('');
  // Trimmed before the delay, so a space at either end does not make another search.
  const search = useDelayed(typed.trim(), 200);
  const { people, failed, loading, hasMore, retry } = usePeopleSearch(
    { purpose: 'member_assignment', contextId: null, search, cursor: null },
    known,
  );
  // `known` can grow after the people were read, so they are filtered again on each render. Before
  // the first answer this is empty.
  const found = (people ?? []).filter(({ id }) => !known.has(id));
  // Takes the people before the filter, so those who are known already are still among the names
  // compared.
  const addresses = useNamesakes(people ?? NOBODY);
  const field = useRef<HTMLInputElement>(null);
  const choose = (person: PersonMarkProps['person']) => {
    // The person's button goes away once they are known.
    field.current?.focus();
    onChoose(person);
  };
  const tryAgain = () => {
    // The button goes away while the search runs.
    field.current?.focus();
    retry();
  };
  // The note waits until loading ends, so an empty list is not called a miss too early. A failure
  // goes before "more", and "more" before "nobody", even when rows are shown above it.
  return (
    <div className={css.search}>
      <SearchField
        ref={field}
        autoFocus={autoFocus}
        label={label}
        maxLength={120}
        value={typed}
        onChange={setTyped}
      />
      <ul className={css.found}>
        {found.map((person) => (
          <li key={person.id}>
            <button type="button" className={css.person} onClick={() => choose(person)}>
              <PersonMark person={person} size={24} />
              <span>
                {person.name}
                {addresses.has(person.id) && <small>{addresses.get(person.id)}</small>}
              </span>
            </button>
          </li>
        ))}
      </ul>
      {loading && <SkeletonRows count={1} />}
      {!loading && (failed || hasMore || found.length === 0) && (
        <p className={css.nobody}>
          {t(failed ? 'people.searchFailed' : hasMore ? 'people.more' : 'people.nobodyFound')}
          {failed && (
            <>
              {' '}
              <LinkButton onClick={tryAgain}>{t('common.retry')}</LinkButton>
            </>
          )}
        </p>
      )}
    </div>
  );
}

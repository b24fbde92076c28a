/*
 * Lets somebody choose one person from a searchable popup, and turns the choice into an id or
 * null. The button shows a person who is at hand, or else has `MemberName` look the name up. The
 * popup lists either the people in `among`, filtered on the spot, or the answers of a delayed
 * search in the organization. Both ways end in `People`, which draws the options.
 */
import { useMemo, useState } from 'react';
import type { PeopleContext, PersonView } from '../../main/contracts/product-api/people/people.ts';
import { useReading } from '../data/context.tsx';
import { useDelayed } from '../data/delayed.ts';
import { useNamesakes, usePeopleSearch } from '../data/people.ts';
import { useTexts } from '../i18n/context.tsx';
import { Matching, matching } from './matching.tsx';
import menu from './menu.module.css';
import { MenuLoading, SearchSelect, SearchSelectItem } from './menu.tsx';
import { PersonMark } from './marks.tsx';
import css from './person-picker.module.css';

/**
 * A select's value is a string, so this one stands for null. `PersonPicker` puts it in for a
 * missing id and turns it back into null before `onChoose`.
 */
const NOBODY = 'nobody';

interface PersonPickerProps {
  readonly label: string;
  readonly personId: string | null;
  /** Somebody whose name need not be asked for. */
  readonly known?: PersonView;
  /**
   * Goes with both the search and the lookup of a name.
   */
  readonly context?: PeopleContext;
  /** What it says without a person; with it the choice can be taken back. */
  readonly none?: string;
  readonly off?: boolean;
  readonly onChoose: (personId: string | null) => void;
  /** As those of a `Select`; without one it is as wide as the form. */
  readonly look?: 'outlined' | 'quiet' | 'property';
  /** The only ones to choose from, in place of a search in the organization. */
  readonly among?: { readonly people: readonly PersonView[]; readonly onOpen?: () => void };
}

const ANYBODY: PeopleContext = { purpose: 'member_assignment', contextId: null };

/** One member out of however many the organization has. */
export function PersonPicker(props: PersonPickerProps) {
  const { label, personId, known, context = ANYBODY, none, off, onChoose, look, among } = props;
  const { t } = useTexts();
  // An id that is neither in `among` nor that of `known` leaves this empty, and the button then
  // looks the name up.
  const chosen = among?.people.find(({ id }) => id === personId) ?? (known?.id === personId && known);
  return (
    <SearchSelect
      label={label}
      value={personId ?? NOBODY}
      off={off === true}
      className={look ? menu[look] : css.button}
      button={
        personId === null ? (
          <span>{none ?? t('common.nobody')}</span>
        ) : chosen ? (
          <Person person={chosen} />
        ) : (
          <MemberName personId={personId} context={context} />
        )
      }
      onOpen={among?.onOpen}
      onChange={(id) => {
        // Choosing the same person again is no change and is not reported.
        if (id !== (personId ?? NOBODY)) onChoose(id === NOBODY ? null : id);
      }}
    >
      {(typed) => (
        <>
          {none !== undefined && typed === '' && (
            <SearchSelectItem value={NOBODY}>
              <span>{none}</span>
            </SearchSelectItem>
          )}
          {among ? (
            <Among typed={typed} people={among.people} personId={personId} />
          ) : (
            <Found typed={typed} context={context} />
          )}
        </>
      )}
    </SearchSelect>
  );
}

interface MemberNameProps {
  readonly personId: string;
  readonly context?: PeopleContext;
}

export function MemberName({ personId, context = ANYBODY }: MemberNameProps) {
  const { t } = useTexts();
  // Made once per mounted component. Made while rendering, it would turn each render into a
  // different request.
  const [requestId] = useState(() => crypto.randomUUID());
  const { value } = useReading('people.resolve', {
    requestId,
    query: { ...context, userIds: [personId] },
  });
  const person = value?.items.find(({ id }) => id === personId);
  // An answer without this person means nobody; without an answer, whether it is pending or
  // refused, the name stays open.
  if (!person) return <span>{value ? t('common.nobody') : '…'}</span>;
  return <Person person={person} />;
}

interface PersonProps {
  readonly person: PersonView;
  readonly address?: string | undefined;
}

function Person({ person, address }: PersonProps) {
  return (
    <span className={css.person}>
      <PersonMark person={person} size={18} />
      <span>
        {person.name}
        {address && <small>{address}</small>}
      </span>
    </span>
  );
}

interface AmongProps extends Pick<PersonPickerProps, 'personId'> {
  readonly typed: string;
  readonly people: readonly PersonView[];
}

/** By name, after the one who is chosen. */
function Among({ typed, people, personId }: AmongProps) {
  const { region } = useTexts();
  // The chosen one gets 1 and the others 0, so with Jonas chosen, Anna, Jonas, Jonna become Jonas,
  // Anna, Jonna. `Matching` cuts a long list after this, so the chosen one still shows. Once
  // letters are typed, `matching` orders by name alone.
  const ordered = useMemo(
    () =>
      people.toSorted(
        (left, right) =>
          Number(right.id === personId) - Number(left.id === personId) ||
          left.name.localeCompare(right.name, region),
      ),
    [people, personId, region],
  );
  return (
    <Matching typed={typed} items={ordered} nameOf={({ name }) => name} more="people.moreFound">
      {(shown) => <People people={shown} />}
    </Matching>
  );
}

function Found({ typed, context }: { readonly typed: string; readonly context: PeopleContext }) {
  const { t, region } = useTexts();
  // Lags behind the field by the delay; until it catches up, `people` belongs to an earlier text.
  const search = useDelayed(typed.trim(), 150);
  const { people, failed, hasMore } = usePeopleSearch({ ...context, search, cursor: null });
  if (failed) return <p className={menu.none}>{t('people.searchFailed')}</p>;
  if (!people) return <MenuLoading />;
  // Enter takes the first one, so nobody from before these letters may stand there.
  const isAnswered = search === typed.trim();
  // With "jonn" typed while the search is still empty, Anna, Jonas and Jonna are narrowed to Jonna
  // here. The note about more people waits as well, since it would speak of the earlier search.
  return (
    <>
      <People people={isAnswered ? people : matching(people, ({ name }) => name, typed, region)} />
      {isAnswered && hasMore && <p className={menu.none}>{t('people.more')}</p>}
    </>
  );
}

function People({ people }: { readonly people: readonly PersonView[] }) {
  const { t } = useTexts();
  // Stands before the early return because hooks must run on every render, also for an empty list.
  const addresses = useNamesakes(people);
  if (people.length === 0) return <p className={menu.none}>{t('common.nobody')}</p>;
  return people.map((person) => (
    <SearchSelectItem key={person.id} value={person.id}>
      <Person person={person} address={addresses.get(person.id)} />
    </SearchSelectItem>
  ));
}

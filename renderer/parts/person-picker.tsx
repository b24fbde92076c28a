import { Combobox, ComboboxItem, ComboboxList, ComboboxProvider } from '@ariakit/react/combobox';
import { Select, SelectItem, SelectPopover, SelectProvider } from '@ariakit/react/select';
import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import type { PeopleContext, PersonView } from '../../main/contracts/product-api/people/people.ts';
import { useReading } from '../data/context.tsx';
import { useDelayed } from '../data/delayed.ts';
import { usePeopleSearch } from '../data/people.ts';
import { useTexts } from '../i18n/context.tsx';
import { classes } from './classes.ts';
import { Matching } from './matching.tsx';
import menu from './menu.module.css';
import { IN_PORTAL } from './menu.tsx';
import { PersonMark } from './marks.tsx';
import css from './person-picker.module.css';

const NOBODY = 'nobody';

interface PersonPickerProps {
  readonly label: string;
  readonly personId: string | null;
  readonly context?: PeopleContext;
  /** What it says without a person; with it the choice can be taken back. */
  readonly none?: string;
  readonly off?: boolean;
  readonly onChoose: (personId: string | null) => void;
  /** "property" shows its field only on hover and focus. */
  readonly look?: 'property';
  /** The only ones to choose from, in place of a search in the organization. */
  readonly among?: { readonly people: readonly PersonView[]; readonly onOpen: () => void };
}

const ANYBODY: PeopleContext = { purpose: 'member_assignment', contextId: null };

/** One member out of however many the organization has. */
export function PersonPicker(props: PersonPickerProps) {
  const { label, personId, context = ANYBODY, none, off, onChoose, look, among } = props;
  const { t } = useTexts();
  const chosen = among?.people.find(({ id }) => id === personId);
  const [typed, setTyped] = useState('');
  return (
    <ComboboxProvider resetValueOnHide value={typed} setValue={setTyped}>
      <SelectProvider
        value={personId ?? NOBODY}
        setOpen={(open) => {
          if (open) among?.onOpen();
        }}
        setValue={(id) => {
          if (id !== (personId ?? NOBODY)) onChoose(id === NOBODY ? null : id);
        }}
      >
        <Select
          aria-label={label}
          disabled={off === true}
          className={classes(menu.select, look ? menu[look] : css.button)}
        >
          {personId === null ? (
            <span>{none ?? t('common.nobody')}</span>
          ) : chosen ? (
            <Person person={chosen} />
          ) : (
            <MemberName personId={personId} context={context} />
          )}
          <ChevronDown size={14} strokeWidth={1.75} aria-hidden="true" />
        </Select>
        <SelectPopover
          {...IN_PORTAL}
          gutter={4}
          sameWidth
          className={classes(menu.menu, css.people)}
          unmountOnHide
        >
          <Combobox
            autoSelect
            aria-label={t('common.search')}
            placeholder={t('common.search')}
            maxLength={120}
            className={menu.search}
          />
          <ComboboxList>
            {none !== undefined && typed === '' && (
              <SelectItem value={NOBODY} className={menu.item} render={<ComboboxItem />}>
                <span>{none}</span>
              </SelectItem>
            )}
            {among ? (
              <Matching
                typed={typed}
                items={among.people}
                nameOf={({ name }) => name}
                more="people.moreFound"
              >
                {(people) => <People people={people} />}
              </Matching>
            ) : (
              <Found typed={typed} context={context} />
            )}
          </ComboboxList>
        </SelectPopover>
      </SelectProvider>
    </ComboboxProvider>
  );
}

interface MemberNameProps {
  readonly personId: string;
  readonly context?: PeopleContext;
}

export function MemberName({ personId, context = ANYBODY }: MemberNameProps) {
  const { t } = useTexts();
  const [requestId] = useState(() => crypto.randomUUID());
  const { value, loading } = useReading('people.resolve', {
    requestId,
    query: { ...context, userIds: [personId] },
  });
  const person = value?.items.find(({ id }) => id === personId);
  if (!person) return <span>{loading ? '…' : t('common.nobody')}</span>;
  return <Person person={person} />;
}

function Person({ person }: { readonly person: PersonView }) {
  return (
    <span className={css.person}>
      <PersonMark person={person} size={18} />
      <span>{person.name}</span>
    </span>
  );
}

function Found({ typed, context }: { readonly typed: string; readonly context: PeopleContext }) {
  const { t } = useTexts();
  const search = useDelayed(typed.trim(), 150);
  const { people, failed } = usePeopleSearch({ ...context, search, cursor: null });
  if (failed) return <p className={menu.none}>{t('people.searchFailed')}</p>;
  return people && <People people={people} />;
}

function People({ people }: { readonly people: readonly PersonView[] }) {
  const { t } = useTexts();
  if (people.length === 0) return <p className={menu.none}>{t('common.nobody')}</p>;
  return people.map((person) => (
    <SelectItem key={person.id} value={person.id} className={menu.item} render={<ComboboxItem />}>
      <Person person={person} />
    </SelectItem>
  ));
}

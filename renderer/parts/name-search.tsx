import { useMemo, useState } from 'react';
import type { PersonView } from '../../main/contracts/product-api/people/people.ts';
import { useNamesakes } from '../data/people.ts';
import { useTexts } from '../i18n/context.tsx';
import { SearchField } from './field.tsx';
import { matching } from './matching.tsx';
import { MAX_UNSEARCHED } from './menu.tsx';

/** Each row has controls of its own: thousands of them would halt the page for seconds, and a screen reader for longer. */
const MAX_ROWS = 200;

/** A field that finds the rows of a list by their names. A short list has none. */
export function useNameSearch(rowCount: number, label: string) {
  const [typed, setTyped] = useState('');
  const isLong = rowCount > MAX_UNSEARCHED;
  return {
    typed: isLong ? typed : '',
    field: isLong && <SearchField label={label} maxLength={120} value={typed} onChange={setTyped} />,
  };
}

/** As many as a page can show, and how many more there are. */
export function cutRows<Row>(rows: readonly Row[]) {
  const shown = rows.slice(0, MAX_ROWS);
  return { shown, hiddenCount: rows.length - shown.length };
}

/** The people whose names hold what is typed. */
export function useFoundPeople<Person extends PersonView>(
  people: readonly Person[] | undefined,
  typed: string,
) {
  const { region } = useTexts();
  const found = useMemo(() => {
    const ordered = (people ?? []).toSorted((left, right) => left.name.localeCompare(right.name, region));
    return matching(ordered, ({ name }) => name, typed, region);
  }, [people, typed, region]);
  const rows = cutRows(found);
  return { ...rows, addresses: useNamesakes(rows.shown) };
}

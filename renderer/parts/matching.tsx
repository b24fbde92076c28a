import type { ReactNode } from 'react';
import { useTexts } from '../i18n/context.tsx';
import menu from './menu.module.css';

/** More would only be scrolled past; a few letters find anything. */
const SHOWN_MATCHES = 50;

/** Without typed letters the list as it is, else those who have them in their name, ordered by it. */
export function matching<Item>(
  items: readonly Item[],
  nameOf: (item: Item) => string,
  typed: string,
  region: string,
): readonly Item[] {
  const search = typed.trim().toLocaleLowerCase(region);
  if (search === '') return items;
  return items
    .filter((item) => nameOf(item).toLocaleLowerCase(region).includes(search))
    .toSorted((left, right) => nameOf(left).localeCompare(nameOf(right), region, { numeric: true }));
}

interface MatchingProps<Item> {
  readonly typed: string;
  readonly items: readonly Item[];
  readonly nameOf: (item: Item) => string;
  /** Says how many do not show. */
  readonly more: 'people.moreFound' | 'workflows.moreTemplates';
  readonly children: (shown: readonly Item[]) => ReactNode;
}

/** The first matches out of a list that is all there. */
export function Matching<Item>({ typed, items, nameOf, more, children }: MatchingProps<Item>) {
  const { t, region } = useTexts();
  const found = matching(items, nameOf, typed, region);
  return (
    <>
      {children(found.slice(0, SHOWN_MATCHES))}
      {found.length > SHOWN_MATCHES && (
        <p className={menu.none}>{t(more, { count: found.length - SHOWN_MATCHES })}</p>
      )}
    </>
  );
}

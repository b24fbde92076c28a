import type { ReactNode } from 'react';
import { useTexts } from '../i18n/context.tsx';
import menu from './menu.module.css';

/** More would only be scrolled past; a few letters find anything. */
const SHOWN_MATCHES = 50;

interface MatchingProps<Item> {
  readonly typed: string;
  readonly items: readonly Item[];
  readonly nameOf: (item: Item) => string;
  /** Says how many do not show. */
  readonly more: 'people.moreFound' | 'workflows.moreTemplates';
  readonly children: (shown: readonly Item[]) => ReactNode;
}

/** What has the typed letters in its name, out of a list that is all there. */
export function Matching<Item>({ typed, items, nameOf, more, children }: MatchingProps<Item>) {
  const { t, region } = useTexts();
  const search = typed.trim().toLocaleLowerCase(region);
  const found = items.filter((item) => nameOf(item).toLocaleLowerCase(region).includes(search));
  return (
    <>
      {children(found.slice(0, SHOWN_MATCHES))}
      {found.length > SHOWN_MATCHES && (
        <p className={menu.none}>{t(more, { count: found.length - SHOWN_MATCHES })}</p>
      )}
    </>
  );
}

import type { LibraryComponentType } from '../../../main/contracts/product-api/primitives/enumerations.ts';
import { foldCase } from '../../../main/contracts/values/text.ts';
import type { PageSource } from '../../data/pages.ts';
import type { ValueOf } from '../../data/readings.ts';
import type { Texts } from '../../i18n/texts.ts';

export type LibraryItem = ValueOf<'library.load'>;
export type Share = ValueOf<'library.sharesPage'>['items'][number];

/** The kinds in the order of the shelf. */
export const KINDS = [
  'workflow_template',
  'task_template',
  'skill',
] as const satisfies readonly LibraryComponentType[];

export const LIBRARY: PageSource<
  'library.list',
  { readonly componentType: LibraryComponentType | null },
  LibraryItem
> = {
  name: 'library.list',
  request: ({ componentType }, cursor) => ({
    page: { cursor, limit: 50 },
    ...(componentType !== null && { componentType }),
  }),
  read: (page) => page,
  idOf: ({ id }) => id,
};

/** One line of the shelf. */
export type ShelfLine =
  | { readonly key: string; readonly kind: 'head'; readonly type: LibraryComponentType }
  | { readonly key: string; readonly kind: 'item'; readonly item: LibraryItem };

/** What matches, kind by kind and by name. The steps of a workflow template are at home in that template. */
export function shelfLines(
  items: readonly LibraryItem[],
  search: string,
  locale: string,
): readonly ShelfLine[] {
  const words = foldCase(search).split(/\s+/).filter(Boolean);
  const matches = ({ title, description, ownerName }: LibraryItem) => {
    const text = foldCase(`${title} ${description} ${ownerName}`);
    return words.every((word) => text.includes(word));
  };
  const { compare } = new Intl.Collator(locale, { numeric: true });
  const shown = items
    .filter((item) => item.branchKind !== 'workflow_scoped' && matches(item))
    .toSorted((left, right) => compare(left.title, right.title));
  const groups = Map.groupBy(shown, ({ componentType }) => componentType);
  return KINDS.flatMap((type): readonly ShelfLine[] => {
    const group = groups.get(type);
    if (!group) return [];
    return [
      { key: `head:${type}`, kind: 'head', type },
      ...group.map((item) => ({ key: item.id, kind: 'item' as const, item })),
    ];
  });
}

/** Whose it is and how much it is used. */
export function originText(
  { branchKind, ownerName, usages }: Pick<LibraryItem, 'branchKind' | 'ownerName' | 'usages'>,
  ownName: string,
  { t }: Pick<Texts, 't'>,
): string {
  const origin =
    branchKind === 'built_in' || branchKind === 'standard'
      ? t(`library.origins.${branchKind}`)
      : branchKind === 'shared'
        ? t('library.origins.shared', { name: ownerName })
        : ownerName === ownName
          ? t('library.origins.own')
          : ownerName;
  return usages ? t('library.originAndUse', { origin, use: t('library.used', { count: usages }) }) : origin;
}

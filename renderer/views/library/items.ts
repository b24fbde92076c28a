import type { LibraryComponentType } from '../../../main/contracts/product-api/primitives/enumerations.ts';
import { foldCase } from '../../../main/contracts/values/text.ts';
import type { PageSource } from '../../data/pages.ts';
import type { ValueOf } from '../../data/readings.ts';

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

interface Shelving {
  readonly search?: string;
  readonly locale: string;
  readonly originOf: (item: LibraryItem) => string;
}

/** What matches, kind by kind and by name. The steps of a workflow template are at home in that template. */
export function shelfLines(
  items: readonly LibraryItem[],
  { search = '', locale, originOf }: Shelving,
): readonly ShelfLine[] {
  const words = foldCase(search).split(/\s+/).filter(Boolean);
  const matches = (item: LibraryItem) => {
    const text = foldCase(`${item.title} ${item.description} ${item.ownerName} ${originOf(item)}`);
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

/** The names in a list to choose from. Equal ones also say whose they are, as far as that is known. */
export function distinctNames<Item>(
  items: readonly Item[],
  nameOf: (item: Item) => string,
  originOf: (item: Item) => string | undefined,
): ReadonlyMap<Item, string> {
  const equal = Map.groupBy(items, nameOf);
  return new Map(
    items.map((item) => {
      const name = nameOf(item);
      const origin = equal.get(name)?.length === 1 ? undefined : originOf(item);
      return [item, origin === undefined ? name : `${name} · ${origin}`];
    }),
  );
}

import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { CLOUD_PAGE_LIMIT } from '../../contracts/product/limits.ts';
import type { LibraryComponentType } from '../../contracts/work-items/library.ts';
import type { LibraryBranch, LibraryRepository } from '../../repositories/library.ts';

const MAX_PAGES = 5;

interface CatalogueSource<Detail> {
  readonly componentType: LibraryComponentType;
  /** Begins the sentence that a contradictory answer is refused with. */
  readonly label: string;
  /** Whether the item is offered. It may refuse the whole catalogue instead. */
  readonly offers: (branch: LibraryBranch) => boolean;
  readonly load: (branchIds: readonly string[]) => Promise<readonly Detail[]>;
  /** Whether the content belongs to its item as it is now. */
  readonly matches: (detail: Detail, branch: LibraryBranch) => boolean;
}

/** The organization's items of one type with their content, the last changed first, for a picker to choose from. */
export async function loadLibraryCatalogue<Detail extends { readonly libraryBranchId: string }>(
  cloud: Pick<LibraryRepository, 'listBranches'>,
  organizationId: string,
  source: CatalogueSource<Detail>,
): Promise<readonly { readonly branch: LibraryBranch; readonly detail: Detail }[]> {
  const refuse = (what: string) => new ProductBoundaryError('unavailable', `${source.label} ${what}.`);
  const branches = new Map<string, LibraryBranch | null>();
  const cursors = new Set<string>();
  let after: string | null = null;
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const request = { after, limit: CLOUD_PAGE_LIMIT };
    const { items, nextCursor } = await cloud.listBranches(organizationId, source.componentType, request);
    if (items.length > CLOUD_PAGE_LIMIT) throw refuse('is malformed');
    for (const branch of items) {
      if (branches.has(branch.id)) throw refuse('is inconsistent');
      branches.set(branch.id, source.offers(branch) ? branch : null);
    }
    if (nextCursor === null) break;
    if (cursors.has(nextCursor)) throw refuse('cursor is inconsistent');
    cursors.add(nextCursor);
    after = nextCursor;
  }
  const offered = [...branches.values()].filter((branch) => branch !== null);
  const loaded = offered.length === 0 ? [] : await source.load(offered.map(({ id }) => id));
  const details = new Map(loaded.map((detail) => [detail.libraryBranchId, detail]));
  const isSound =
    details.size === loaded.length &&
    loaded.every((detail) => {
      const branch = branches.get(detail.libraryBranchId);
      return branch && source.matches(detail, branch);
    });
  if (!isSound) throw refuse('details are inconsistent');
  return offered.flatMap((branch) => {
    const detail = details.get(branch.id);
    return detail ? [{ branch, detail }] : [];
  });
}

/*
 * Lists the shares a member has received or sent, and picks out which of a set of items they hold
 * only through a share. Both paths go through one reader, which takes a page from the cloud or,
 * while the context says reads are cached, from the local cache. A received page gets a second
 * pass: its pending workflow shares are looked up in one batch, and a preview that is found
 * replaces the title and adds the family.
 */
import { CLOUD_PAGE_LIMIT } from '../../contracts/product/limits.ts';
import type { LibrarySharesPage, LibraryShareView } from '../../contracts/product-api/library/shares.ts';
import type { CursorPageRequest, Page } from '../../contracts/product-api/primitives/index.ts';
import { libraryShareFromCache } from '../../local-data/records.ts';
import type { LibraryRepository, WorkflowSharePreview } from '../../repositories/library.ts';
import type { LibraryShare } from '../../repositories/records.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import type { CloudLibraryViewMapper } from './views.ts';

export type ShareDirection = 'received' | 'sent';

interface LibraryShareOptions {
  readonly context: CloudProductContext;
  readonly cloud: LibraryRepository;
  readonly views: CloudLibraryViewMapper;
}

/** What members have given each other. */
export class LibraryShares {
  readonly #options: LibraryShareOptions;

  constructor(options: LibraryShareOptions) {
    this.#options = options;
  }

  async page(direction: ShareDirection, page: CursorPageRequest): Promise<LibrarySharesPage> {
    const { context, views } = this.#options;
    const active = await context.active();
    const { items, nextCursor } = await this.#read(active, direction, page);
    const shown = await views.shares(active, items);
    // The previews concern what the recipient already has, so a sent page is finished here without
    // that request.
    if (direction === 'sent') return { items: shown, nextCursor };
    const previews = await this.#previews(items);
    return { items: shown.map((share) => withFamily(share, previews.get(share.id))), nextCursor };
  }

  /** Those of the items that the member has only because somebody shared them. A copy is the member's own. */
  async received(active: ActiveMember, branchIds: readonly string[]): Promise<ReadonlySet<string>> {
    const sought = new Set(branchIds);
    const found = new Set<string>();
    let cursor: string | null = null;
    // Pages are read only until each sought item is found, so an empty list costs no read. With a
    // and b sought, where b was copied, only a is found and the reading goes on to the last page.
    while (found.size < sought.size) {
      const { items, nextCursor }: Page<LibraryShare> = await this.#read(active, 'received', {
        cursor,
        limit: CLOUD_PAGE_LIMIT,
      });
      for (const { status, branchId, copiedBranchId = null } of items) {
        if (status === 'accepted' && copiedBranchId === null && sought.has(branchId)) found.add(branchId);
      }
      // An item that was never shared keeps the two sizes apart, so the end of the pages has to
      // stop the loop too. A cursor that repeats would fetch the same page for ever.
      if (nextCursor === null || nextCursor === cursor) break;
      cursor = nextCursor;
    }
    return found;
  }

  async #read(
    { organizationId, userId }: ActiveMember,
    direction: ShareDirection,
    page: CursorPageRequest,
  ): Promise<Page<LibraryShare>> {
    const { context, cloud } = this.#options;
    if (!context.cachedRead()) {
      const { cursor: after, limit } = page;
      return cloud.listShares(organizationId, userId, direction, { after, limit });
    }
    const { records, nextCursor } = context.pages.cacheLibrarySharesPage(userId, direction, page);
    return { items: records.map(libraryShareFromCache), nextCursor };
  }

  /** What the member already has of the workflows that wait for their answer. */
  async #previews(shares: readonly LibraryShare[]): Promise<ReadonlyMap<string, WorkflowSharePreview>> {
    const { context, cloud } = this.#options;
    // A share that names no component type counts as a workflow template.
    const pending = shares.filter(
      ({ status, sharedComponentType }) =>
        status === 'pending' && (sharedComponentType ?? 'workflow_template') === 'workflow_template',
    );
    if (pending.length === 0) return new Map();
    try {
      const previews = await cloud.previewWorkflowShares(pending.map(({ id }) => id));
      return new Map(previews.map((preview) => [preview.shareId, preview]));
    } catch (error) {
      // While reads are cached the page goes out without previews; otherwise the failure is passed
      // to the caller.
      if (!context.cachedRead()) throw error;
      return new Map();
    }
  }
}

function withFamily(share: LibraryShareView, preview: WorkflowSharePreview | undefined): LibraryShareView {
  if (!preview) return share;
  // The share id only served to match the preview to its share, so it is kept out of the family.
  const { sourceTitle: title, shareId: _shareId, ...family } = preview;
  return { ...share, title, family };
}

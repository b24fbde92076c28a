import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import {
  MAXIMUM_WORKFLOW_RECORDS,
  type CacheRecordPage,
  type CacheRecordView,
  type LibraryBranchQuery,
  type LibraryShareQuery,
  type WorkflowQuery,
  type WorkflowTaskCounts,
} from '../../local-data/cache.ts';
import type { CursorPageRequest } from '../../contracts/product-api/primitives/index.ts';
import { jsonRecord, requiredTimestamp } from '../../local-data/records.ts';
import type { LocalDataAccess } from '../context/local-data.ts';
import { decodeCachedProductCursor, encodeCursorText } from './cursors.ts';

/** The stored cloud records of the member's organization. Every read fails while the copy cannot be read for this member. */
export class CachedPages {
  readonly #access: () => LocalDataAccess;

  constructor(readableAccess: () => LocalDataAccess) {
    this.#access = readableAccess;
  }

  cacheRecord(collection: string, id: string): CacheRecordView | null {
    const { cache, scope } = this.#access();
    return cache.getRecord(scope, collection, id);
  }

  cacheWorkflowRecords(collection: string, workflowId: string): readonly CacheRecordView[] {
    const { cache, scope } = this.#access();
    const maximumRecords = MAXIMUM_WORKFLOW_RECORDS;
    const records = cache.recordsForWorkflow({ scope, collection, workflowId, maximumRecords });
    if (records.length <= maximumRecords) return records;
    throw new ProductBoundaryError('unavailable', 'The workflow aggregate exceeds its read bound.');
  }

  cacheWorkflowTaskCounts(workflowIds: readonly string[]): ReadonlyMap<string, WorkflowTaskCounts> {
    const { cache, scope } = this.#access();
    return cache.workflowTaskCounts({ scope, workflowIds });
  }

  cacheWorkflowPage(query: Omit<WorkflowQuery, 'scope'>): CacheRecordPage {
    const { cache, scope } = this.#access();
    return cache.listWorkflowRecords({ ...query, scope });
  }

  cacheLibraryPage(query: Omit<LibraryBranchQuery, 'scope'>): CacheRecordPage {
    const { cache, scope } = this.#access();
    return cache.listLibraryBranchRecords({ ...query, scope });
  }

  cacheLibrarySharesPage(
    userId: string,
    direction: LibraryShareQuery['direction'],
    { cursor, limit }: CursorPageRequest,
  ): { readonly records: readonly CacheRecordView[]; readonly nextCursor: string | null } {
    const { cache, scope } = this.#access();
    const after = decodeCachedProductCursor(cursor);
    const found = cache.listLibraryShareRecords({ scope, userId, direction, after, limit: limit + 1 });
    const records = found.slice(0, limit);
    const last = found.length > limit ? records.at(-1) : undefined;
    return { records, nextCursor: last ? encodeCursorText(shareCursor(last)) : null };
  }

  cacheLibraryContent(collection: string, branchIds: readonly string[]): readonly CacheRecordView[] {
    const { cache, scope } = this.#access();
    return cache.libraryContentRecords({ scope, collection, branchIds });
  }
}

/** Shares are ordered by when they were made. */
function shareCursor({ id, payload }: CacheRecordView) {
  return { id, value: requiredTimestamp(jsonRecord(payload, 'share'), 'created_at', 'share') };
}

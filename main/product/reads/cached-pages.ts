import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import {
  MAXIMUM_WORKFLOW_RECORDS,
  type CacheRecordPage,
  type CacheRecordView,
  type WorkflowQuery,
  type WorkflowTaskCounts,
} from '../../local-data/cache.ts';
import type { LocalDataAccess } from '../context/local-data.ts';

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

  cacheLibraryContent(collection: string, branchIds: readonly string[]): readonly CacheRecordView[] {
    const { cache, scope } = this.#access();
    return cache.libraryContentRecords({ scope, collection, branchIds });
  }
}

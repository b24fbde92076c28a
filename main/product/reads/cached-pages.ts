/*
 * Reads the member's records from the local copy and adds those that the copy has not admitted
 * yet. Each method asks the access function anew, takes the cache and scope from it, and passes
 * that scope with every query, so callers cannot choose one. Workflow reads are merged with the
 * unadmitted records; Library pages, shares and content come from the cache alone. Share pages
 * make their own cursors, while the other page methods return the page as they receive it.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import {
  MAXIMUM_WORKFLOW_RECORDS,
  type CacheRecordPage,
  type CacheRecordView,
  type LibraryBranchQuery,
  type LibraryShareQuery,
  type WorkflowPeople,
  type WorkflowQuery,
  type WorkflowTaskCounts,
} from '../../local-data/cache.ts';
import type { CursorPageRequest } from '../../contracts/product-api/primitives/index.ts';
import { jsonRecord, requiredTimestamp } from '../../local-data/records.ts';
import type { LocalDataAccess } from '../context/local-data.ts';
import { decodeCursorText, encodeCursorText } from './cursors.ts';
import { unadmittedOfWorkflow, unadmittedRecords, workflowPageWithUnadmitted } from './unadmitted.ts';

const MAX_KNOWN_CONTENT = 500;

/** The stored cloud records of the member's organization. Every read fails while the copy cannot be read for this member. */
export class CachedPages {
  /**
   * A function and not a stored access, so that a read after a change of member or state does not
   * use an old scope.
   */
  readonly #access: () => LocalDataAccess;
  /**
   * Handed to the cache on each `cacheLibraryContent` call and kept as long as this object, with
   * room for 500 records.
   */
  readonly #knownContent = new RecentMap<CacheRecordView>(MAX_KNOWN_CONTENT);

  constructor(readableAccess: () => LocalDataAccess) {
    this.#access = readableAccess;
  }

  /**
   * The cache wins when both sources hold the id; the automation store is searched only when the
   * cache has nothing.
   */
  cacheRecord(collection: string, id: string): CacheRecordView | null {
    const { automationStore, cache, scope } = this.#access();
    return (
      cache.getRecord(scope, collection, id) ??
      automationStore.records(scope, collection).find((record) => record.id === id) ??
      null
    );
  }

  cacheWorkflowRecords(collection: string, workflowId: string): readonly CacheRecordView[] {
    const { cache, scope } = this.#access();
    const maximumRecords = MAXIMUM_WORKFLOW_RECORDS;
    const records = [
      ...cache.recordsForWorkflow({ scope, collection, workflowId, maximumRecords }),
      ...unadmittedOfWorkflow(this.#access(), collection, workflowId),
    ];
    // The bound applies to cached and unadmitted records together. Exactly the maximum passes, and
    // one more throws, because a silently shortened workflow would look complete.
    if (records.length <= maximumRecords) return records;
    throw new ProductBoundaryError('unavailable', 'The workflow aggregate exceeds its read bound.');
  }

  /** How many people are in a workflow, and the few that a list shows. */
  cacheWorkflowPeople(workflowId: string, shown: number): WorkflowPeople {
    const { cache, scope } = this.#access();
    const { count, records } = cache.workflowPeople({ scope, workflowId, shown });
    const added = unadmittedOfWorkflow(this.#access(), 'workflow_members', workflowId);
    // `count` covers everybody, while `records` may exceed `shown`: with 7 people, 3 shown and 1
    // unadmitted, the answer is a count of 8 and up to 4 records.
    return { count: count + added.length, records: [...records, ...added] };
  }

  cacheWorkflowTaskCounts(workflowIds: readonly string[]): ReadonlyMap<string, WorkflowTaskCounts> {
    const { cache, scope } = this.#access();
    // Copied so that the additions below do not change the map that the cache returned.
    const counts = new Map(cache.workflowTaskCounts({ scope, workflowIds }));
    for (const { payload } of unadmittedRecords(this.#access(), 'tasks')) {
      // Looking among the requested ids also handles a payload whose `workflow_id` is missing or
      // not a string: it matches none and is passed over.
      const id = workflowIds.find((asked) => asked === fieldsOf(payload)['workflow_id']);
      if (id === undefined) continue;
      const { totalTaskCount = 0, finalTaskCount = 0 } = counts.get(id) ?? {};
      // An unadmitted task raises the total alone, so 4 tasks with 1 final become 5 with 1 final.
      // A workflow without counts starts at zero.
      counts.set(id, { totalTaskCount: totalTaskCount + 1, finalTaskCount });
    }
    return counts;
  }

  cacheWorkflowPage(query: Omit<WorkflowQuery, 'scope' | 'alsoAssigned'>): CacheRecordPage {
    return workflowPageWithUnadmitted(this.#access(), query);
  }

  cacheLibraryPage(query: Omit<LibraryBranchQuery, 'scope'>): CacheRecordPage {
    const { cache, scope } = this.#access();
    // `scope` comes after the spread, so nothing in the query can override it.
    return cache.listLibraryBranchRecords({ ...query, scope });
  }

  cacheLibrarySharesPage(
    userId: string,
    direction: LibraryShareQuery['direction'],
    { cursor, limit }: CursorPageRequest,
  ): { readonly records: readonly CacheRecordView[]; readonly nextCursor: string | null } {
    const { cache, scope } = this.#access();
    // The value is kept as written and not cut to milliseconds. Otherwise .123456 and .123455
    // would both become .123, and the next page could skip or repeat a share.
    const last = cursor === null ? null : decodeCursorText(cursor);
    const after = last && { id: last.id, updatedAt: last.value };
    // One record more than asked shows whether another page exists without a second query.
    const found = cache.listLibraryShareRecords({ scope, userId, direction, after, limit: limit + 1 });
    const records = found.slice(0, limit);
    // The cursor names the last record shown, not the extra one. With a limit of 1 and two found,
    // the first is returned and named, and the next page begins with the second. When nothing
    // extra is found, the cursor is null.
    const shown = found.length > limit ? records.at(-1) : undefined;
    return { records, nextCursor: shown ? encodeCursorText(shareCursor(shown)) : null };
  }

  /** With its texts, which can be 32 MiB long: what only names a template reads `cacheLibraryContent`. */
  cacheWorkflowTemplate(branchId: string): CacheRecordView | null {
    const { cache, scope } = this.#access();
    const branchIds = [branchId];
    // No `known` map is passed here, so the long texts are not kept in the one that
    // `cacheLibraryContent` uses.
    const records = cache.libraryContentRecords({ scope, collection: 'workflow_templates', branchIds });
    return records[0] ?? null;
  }

  cacheLibraryContent(collection: string, branchIds: readonly string[] | null): readonly CacheRecordView[] {
    const { cache, scope } = this.#access();
    return cache.libraryContentRecords({ scope, collection, branchIds, known: this.#knownContent });
  }
}

/** Shares are ordered by when they were made. */
function shareCursor({ id, payload }: CacheRecordView) {
  // Takes the creation time, not the update time, and throws when the payload has none.
  return { id, value: requiredTimestamp(jsonRecord(payload, 'share'), 'created_at', 'share') };
}

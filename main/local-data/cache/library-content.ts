import { assertOpaqueId, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { payloadField, productRecordColumns, productRecordJoin } from './fragments.ts';
import { productRows } from './reads.ts';
import type { CacheRecordView } from './records.ts';
import type { CacheStore } from './store.ts';

export interface LibraryContentQuery {
  readonly scope: LocalDataScope;
  readonly collection: string;
  readonly branchIds: readonly string[];
}

const MAX_BRANCHES = 100;
const INDEXES = new Map([
  ['skills', 'cache_skills_branch'],
  ['task_templates', 'cache_task_templates_branch'],
  ['workflow_templates', 'cache_workflow_templates_branch'],
]);

/** What the Library holds for these branches. A sound copy has one record for each; the caller checks that. */
export function libraryContentRecords(
  store: CacheStore,
  { scope, collection, branchIds }: LibraryContentQuery,
): readonly CacheRecordView[] {
  const index = INDEXES.get(collection);
  if (index === undefined) throw new TypeError('Library content collection is invalid.');
  if (branchIds.length > MAX_BRANCHES || hasDuplicates(branchIds)) {
    throw new RangeError('Library detail set is invalid.');
  }
  for (const id of branchIds) assertOpaqueId(id, 'branchId');
  if (branchIds.length === 0) return [];
  return productRows(
    store,
    scope,
    collection,
    // Only with the collection in its text can the query run through a partial index.
    `SELECT ${productRecordColumns} FROM ${productRecordJoin(index)}
     WHERE r.generation_id = @generationId AND r.collection = '${collection}'
       AND ${payloadField('r.payload_json', 'library_branch_id')} IN (SELECT value FROM json_each(@branchIds))
     LIMIT @limit`,
    { branchIds: JSON.stringify(branchIds), limit: branchIds.length * 2 + 1 },
  );
}

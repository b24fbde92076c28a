import { assertOpaqueId, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { RecentMap } from '../../contracts/values/recent-map.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { expectSqliteString } from '../sqlite/row-readers.ts';
import { payloadField, productRecordJoin } from './fragments.ts';
import { recordViewAt } from './reads.ts';
import type { CacheRecordView } from './records.ts';
import { activeStorage, type CacheStore } from './store.ts';

export interface LibraryContentQuery {
  readonly scope: LocalDataScope;
  readonly collection: string;
  /** Null for all. */
  readonly branchIds: readonly string[] | null;
  /**
   * For lists, which show no texts of tasks: what the caller has read before, by version. A template can be 32 MiB long,
   * and most lists show its title.
   */
  readonly known?: RecentMap<CacheRecordView>;
}

const MAX_BRANCHES = 100;
/** Whoever reads all gets one more when there are others. */
const MAX_LIBRARY_CONTENT = 10_000;
const INDEXES = new Map([
  ['skills', 'cache_skills_branch'],
  ['task_templates', 'cache_task_templates_branch'],
  ['workflow_templates', 'cache_workflow_templates_branch'],
]);

/** Two versions with the same columns have the same payload; publishing holds to that. */
const VERSION = `json_array(r.collection, r.generation_id, r.record_id, r.revision, r.updated_at, o.idempotency_key, o.state)`;

/** What the Library holds for these branches. A sound copy has one record for each; the caller checks that. */
export function libraryContentRecords(
  store: CacheStore,
  { scope, collection, branchIds, known }: LibraryContentQuery,
): readonly CacheRecordView[] {
  const index = INDEXES.get(collection);
  if (index === undefined) throw new TypeError('Library content collection is invalid.');
  if (branchIds !== null && (branchIds.length > MAX_BRANCHES || hasDuplicates(branchIds))) {
    throw new RangeError('Library detail set is invalid.');
  }
  for (const id of branchIds ?? []) assertOpaqueId(id, 'branchId');
  const active = branchIds?.length === 0 ? null : activeStorage(store, scope);
  if (active === null) return [];
  const generationId = active.storageId;
  const versions = store.connection.all(
    // Only with the collection in its text can the query run through a partial index.
    `SELECT r.record_id, ${VERSION} AS version FROM ${productRecordJoin(index)}
     WHERE r.generation_id = @generationId AND r.collection = '${collection}'
       ${branchIds === null ? '' : `AND ${payloadField('r.payload_json', 'library_branch_id')} IN (SELECT value FROM json_each(@branchIds))`}
     LIMIT @limit`,
    branchIds === null
      ? { generationId, limit: MAX_LIBRARY_CONTENT + 1 }
      : { generationId, branchIds: JSON.stringify(branchIds), limit: branchIds.length * 2 + 1 },
  );
  return versions.flatMap((row) => {
    const version = expectSqliteString(row, 'version');
    const remembered = known?.get(version);
    const read = () => recordViewAt(store, generationId, collection, expectSqliteString(row, 'record_id'));
    const record = remembered ?? (known ? withoutTexts(read()) : read());
    if (record === null) return [];
    known?.touch(version, record);
    return [record];
  });
}

/** Of its tasks a list shows only which connectors their agents use. */
function withoutTexts(record: CacheRecordView | null): CacheRecordView | null {
  if (!isPlainRecord(record?.payload)) return record;
  const { instructions: _, definition, ...payload } = record.payload;
  if (!isPlainRecord(definition)) return { ...record, payload };
  const { settings = null, tasks } = definition;
  const agents = Array.isArray(tasks)
    ? tasks.map((task) => ({
        agent_configuration: (isPlainRecord(task) && task['agent_configuration']) || null,
      }))
    : null;
  return { ...record, payload: { ...payload, definition: { settings, tasks: agents } as JsonValue } };
}

/*
 * Removes cache generations together with their records: one that a refresh left unfinished,
 * retired ones up to a limit, or all within an account or organization. The three entry points
 * pick the ids and leave the bulk of the work to deleteRecords, which deletes in slices and gives
 * way to other work in between. The row in cache_generations goes last, so a deletion that stops
 * halfway leaves a row by which a later call finds the rest.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { assertOpaqueId, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { expectSqliteString } from '../sqlite/row-readers.ts';
import type { CacheStore } from './store.ts';

export interface CleanupRetiredGenerations {
  readonly scope: LocalDataScope;
  /**
   * Ids that must stay although they are retired; they do not count towards maximumDeletes.
   */
  readonly retainGenerationIds: ReadonlySet<string>;
  readonly maximumDeletes: number;
  /** Stops between two slices; the next cleanup goes on where this one stopped. */
  readonly signal?: AbortSignal;
}

/** A generation can hold hundreds of megabytes: deleted at once it would stop everything else for seconds. */
const RECORDS_PER_SLICE = 100;

/** Deletes what a refresh has staged, if it still is unfinished. */
export async function abandonGeneration(
  store: CacheStore,
  scope: LocalDataScope,
  generationId: string,
): Promise<void> {
  assertOpaqueId(generationId, 'generationId');
  const { connection, longTexts } = store;
  const row = connection.get(
    `SELECT 1 FROM cache_generations WHERE generation_id = @generationId AND state = 'building'
       AND account_id = @accountId AND organization_id = @organizationId`,
    { ...scope, generationId },
  );
  // An id that is unknown, of another scope or no longer building ends here without an error.
  if (row === undefined) return;
  longTexts.forget(generationId);
  await deleteRecords(store, generationId);
  // The state is tested again, since deleteRecords let other work run in between. Receipts that
  // this generation had confirmed become unconfirmed in the same transaction, so that none names a
  // generation that is gone.
  connection.transaction(() => {
    connection.run(
      `DELETE FROM cache_generations WHERE generation_id = @generationId AND state = 'building'`,
      {
        generationId,
      },
    );
    connection.run(
      `UPDATE cache_receipt_insertions SET confirmed_generation_id = NULL
       WHERE confirmed_generation_id = @generationId`,
      { generationId },
    );
  });
}

/** Deletes retired generations whose rows nobody publishes any more, and answers how many. */
export async function cleanupRetiredGenerations(
  store: CacheStore,
  { scope, retainGenerationIds, maximumDeletes, signal }: CleanupRetiredGenerations,
): Promise<number> {
  if (!isWholeNumberWithin(maximumDeletes, 0, 50)) {
    throw new RangeError('maximumDeletes must be between zero and 50.');
  }
  for (const id of retainGenerationIds) assertOpaqueId(id, 'retainGenerationId');
  // As many more rows are read as there are ids to retain, since those are filtered out only
  // afterwards. With maximumDeletes 2 and three retained ids the limit is 5; at most three drop
  // out, which leaves two if so many exist. The inner query spares a retired generation whose rows
  // an active or building delta still uses as its storage.
  const candidates = store.connection
    .all(
      `SELECT generation_id FROM cache_generations AS retired
       WHERE account_id = @accountId AND organization_id = @organizationId AND state = 'retired'
         AND NOT EXISTS (
           SELECT 1 FROM cache_generations AS used
           WHERE used.account_id = @accountId AND used.organization_id = @organizationId
             AND used.state IN ('active', 'building') AND used.storage_generation_id = retired.generation_id
         )
       ORDER BY retired_at, generation_id LIMIT @limit`,
      { ...scope, limit: maximumDeletes + retainGenerationIds.size },
    )
    .map((row) => expectSqliteString(row, 'generation_id'))
    .filter((id) => !retainGenerationIds.has(id))
    .slice(0, maximumDeletes);
  let deleted = 0;
  for (const generationId of candidates) {
    await deleteRecords(store, generationId, signal);
    // An aborted deleteRecords may have left records behind. The row then stays retired, so that
    // the next cleanup picks it again, and it is not counted.
    if (signal?.aborted === true) break;
    deleted += store.connection.run(
      `DELETE FROM cache_generations WHERE generation_id = @generationId AND state = 'retired'`,
      { generationId },
    ).changes;
  }
  return deleted;
}

/** Deletes every generation of an account, of one organization of it, or of the whole database. */
export async function purgeGenerations(
  store: CacheStore,
  { accountId, organizationId }: Partial<LocalDataScope>,
): Promise<void> {
  // An id left out is bound as null, which switches its condition off; with neither given, every
  // generation matches.
  const generations = store.connection.all(
    `SELECT generation_id FROM cache_generations
     WHERE (@accountId IS NULL OR account_id = @accountId)
       AND (@organizationId IS NULL OR organization_id = @organizationId)`,
    { accountId: accountId ?? null, organizationId: organizationId ?? null },
  );
  const ids = generations.map((row) => expectSqliteString(row, 'generation_id'));
  // Retired at once, so that no reader meets a half-deleted generation.
  store.connection.run(
    `UPDATE cache_generations
     SET state = 'retired', activated_at = COALESCE(activated_at, created_at), retired_at = COALESCE(retired_at, created_at)
     WHERE generation_id IN (SELECT value FROM json_each(@ids))`,
    { ids: JSON.stringify(ids) },
  );
  // The ids were read before the first pause, so a generation begun during the deletion is not
  // touched.
  for (const generationId of ids) {
    await deleteRecords(store, generationId);
    store.connection.run('DELETE FROM cache_generations WHERE generation_id = @generationId', {
      generationId,
    });
  }
}

async function deleteRecords(store: CacheStore, generationId: string, signal?: AbortSignal): Promise<void> {
  for (let deleted = 0; signal?.aborted !== true;) {
    // In the order in which the rows lie: neighbours share their pages.
    const { changes } = store.connection.run(
      `DELETE FROM cache_records WHERE generation_id = @generationId AND (collection, record_id) IN (
         SELECT collection, record_id FROM cache_records WHERE generation_id = @generationId
         ORDER BY collection, record_id LIMIT ${RECORDS_PER_SLICE}
       )`,
      { generationId },
    );
    deleted += changes;
    // A short slice proves that nothing is left. With 200 records the slices delete 100, 100 and
    // 0, and the third one ends the loop.
    if (changes < RECORDS_PER_SLICE) {
      if (deleted > 0) store.connection.emptyLog();
      return;
    }
    await nextTurn();
  }
}

/*
 * Hashes a record's identity into a removal key and writes that key to the rows already in
 * cache_records. The backfill reads a batch, hashes it in JavaScript and stores it with one
 * UPDATE, then goes on after the last row until a read comes back empty.
 */
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { sha256 } from '../../support/digest.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import { expectSqliteString } from '../sqlite/row-readers.ts';

export const CACHE_REMOVAL_KEY_PATTERN = SHA256_HEX_PATTERN;

const REMOVAL_KEY_BACKFILL_BATCH = 500;

/** The change feed names a removed record by this alone, so that a removal tells nothing to whoever never had the record. */
export function cacheRemovalKey(organizationId: string, collection: string, recordId: string): string {
  // Only the organization id is lowered; collection and record id count with their case.
  return sha256(`${organizationId.toLowerCase()}/${collection}/${recordId}`);
}

/** Gives a key to the rows that are older than the column. */
export function backfillRemovalKeys(connection: SqliteConnection): void {
  let last = { generationId: '', collection: '', recordId: '' };
  for (;;) {
    // The compared columns and the ORDER BY must stay the same, or rows would be skipped. Ids
    // compare as text, so 'r10' comes before 'r2'.
    const rows = connection.all(
      `SELECT generation_id, organization_id, collection, record_id FROM cache_records
       WHERE (generation_id, collection, record_id) > (@generationId, @collection, @recordId)
       ORDER BY generation_id, collection, record_id LIMIT ${REMOVAL_KEY_BACKFILL_BATCH}`,
      last,
    );
    if (rows.length === 0) return;
    const keys = rows.map((row) => {
      const organizationId = expectSqliteString(row, 'organization_id');
      // Rows arrive in order, so this ends on the batch's last row, where the next read goes on.
      last = {
        generationId: expectSqliteString(row, 'generation_id'),
        collection: expectSqliteString(row, 'collection'),
        recordId: expectSqliteString(row, 'record_id'),
      };
      const key = cacheRemovalKey(organizationId, last.collection, last.recordId);
      return [last.generationId, last.collection, last.recordId, key];
    });
    // The positions $[0] to $[3] follow the order of the array built above. Parameters take no
    // lists, hence the JSON.
    connection.run(
      `UPDATE cache_records SET removal_key = json_extract(batch.value, '$[3]') FROM json_each(@batch) AS batch
       WHERE generation_id = json_extract(batch.value, '$[0]')
         AND collection = json_extract(batch.value, '$[1]')
         AND record_id = json_extract(batch.value, '$[2]')`,
      { batch: JSON.stringify(keys) },
    );
  }
}

import { CacheInvariantError } from '../scope/errors.ts';
import { expectSqliteString } from '../sqlite/row-readers.ts';
import { conflictRemovedOverlays, receiptOrphanPredicate } from './fragments.ts';
import type { BuildingGeneration, CacheStore } from './store.ts';

// In every statement the few rows that the refresh staged lead, and the published rows are looked up by their key.

const WITHDRAWN = `EXISTS (
  SELECT 1 FROM cache_withdrawals AS withdrawn
  WHERE withdrawn.generation_id = @generationId AND withdrawn.collection = staged.collection
    AND withdrawn.record_id = staged.record_id
)`;

/**
 * Read anew by each statement that contains it, so the withdrawals must stay until the last of
 * those has run.
 */
const WITHDRAWN_RECORDS = `SELECT collection, record_id FROM cache_withdrawals WHERE generation_id = @generationId`;

/** With the versions first: else SQLite would read texts, which can be long, of records that did change. */
const CONTENT_CHANGED = `
  SELECT published.payload_json AS published, staged.payload_json AS staged
  FROM cache_records AS staged CROSS JOIN cache_records AS published
    ON published.generation_id = @storageId AND published.collection = staged.collection
    AND published.record_id = staged.record_id
  WHERE staged.generation_id = @generationId AND NOT ${WITHDRAWN}
    AND CASE WHEN published.revision = staged.revision AND published.updated_at = staged.updated_at
      THEN published.payload_json <> staged.payload_json END`;

/**
 * Marks the receipts whose record the refresh has now brought as well. It must run before losing
 * rows are dropped: a staged copy that is older than the published one still confirms the receipt.
 */
const CONFIRM_RECEIPTS = `
  UPDATE cache_receipt_insertions AS inserted SET confirmed_generation_id = @generationId
  WHERE generation_id = @storageId AND EXISTS (
    SELECT 1 FROM cache_records AS staged WHERE staged.generation_id = @generationId
      AND staged.collection = inserted.collection AND staged.record_id = inserted.record_id
  )`;

/** A receipt may have published something newer since these rows were staged. */
const DROP_LOSING_RECORDS = `
  DELETE FROM cache_records AS staged
  WHERE generation_id = @generationId AND NOT ${WITHDRAWN} AND (
    EXISTS (
      SELECT 1 FROM cache_records AS published WHERE published.generation_id = @storageId
        AND published.collection = staged.collection AND published.record_id = staged.record_id
        AND (published.revision, published.updated_at) >= (staged.revision, staged.updated_at)
    ) OR EXISTS (
      SELECT 1 FROM cache_tombstones AS deleted WHERE deleted.generation_id = @storageId
        AND deleted.collection = staged.collection AND deleted.record_id = staged.record_id
        AND deleted.revision >= staged.revision
    )
  )`;

/**
 * Compares strictly, so a deletion wins a tie: against a published record of revision 5, a
 * tombstone of 5 stays and one of 4 is dropped. DROP_LOSING_RECORDS holds to the same rule from
 * the other side.
 */
const DROP_LOSING_TOMBSTONES = `
  DELETE FROM cache_tombstones AS staged
  WHERE generation_id = @generationId AND EXISTS (
    SELECT 1 FROM cache_records AS published WHERE published.generation_id = @storageId
      AND published.collection = staged.collection AND published.record_id = staged.record_id
      AND published.revision > staged.revision
  )`;

/** What a resync didn't name is gone, except what a receipt inserted after the resync's head was read. */
const WITHDRAW_SWEPT = `
  INSERT OR IGNORE INTO cache_withdrawals (generation_id, organization_id, collection, record_id)
  SELECT @generationId, published.organization_id, published.collection, published.record_id
  FROM cache_feed_sweeps AS sweep CROSS JOIN cache_records AS published
    ON published.generation_id = @storageId AND published.collection = sweep.collection
  WHERE sweep.generation_id = @generationId
    AND NOT EXISTS (
      SELECT 1 FROM cache_feed_marks AS mark WHERE mark.generation_id = @generationId
        AND mark.collection = published.collection AND mark.record_id = published.record_id
    )
    AND NOT EXISTS (
      SELECT 1 FROM cache_records AS staged WHERE staged.generation_id = @generationId
        AND staged.collection = published.collection AND staged.record_id = published.record_id
    )
    AND NOT EXISTS (
      SELECT 1 FROM cache_receipt_insertions AS inserted WHERE inserted.generation_id = @storageId
        AND inserted.collection = published.collection AND inserted.record_id = published.record_id
        AND inserted.receipt_sequence > @receiptFence
    )`;

/**
 * A resync starts these collections afresh, so their old tombstones go. DROP_LOSING_RECORDS must
 * have read them by then, and the sweeps must still be there.
 */
const DROP_SWEPT_TOMBSTONES = `
  DELETE FROM cache_tombstones WHERE generation_id = @storageId
    AND collection IN (SELECT collection FROM cache_feed_sweeps WHERE generation_id = @generationId)`;

const PUBLISH_LONG_TEXT = `
  UPDATE cache_records SET generation_id = @storageId, payload_json = @text
  WHERE generation_id = @generationId AND payload_json = @standIn`;

const PUBLISH_RECORDS = `UPDATE cache_records SET generation_id = @storageId WHERE generation_id = @generationId`;

/**
 * Copies instead of moving, because a tombstone may already be published for the record. The
 * higher revision stays: a staged 6 leaves a published 7 as it is, a staged 8 replaces it.
 */
const PUBLISH_TOMBSTONES = `
  INSERT INTO cache_tombstones (generation_id, organization_id, collection, record_id, revision, deleted_at)
  SELECT @storageId, organization_id, collection, record_id, revision, deleted_at
  FROM cache_tombstones WHERE generation_id = @generationId
  ON CONFLICT (generation_id, collection, record_id) DO UPDATE SET
    revision = excluded.revision, deleted_at = excluded.deleted_at
  WHERE excluded.revision > cache_tombstones.revision`;

/**
 * Forgets receipts that this refresh confirmed, and those whose record is no longer published. The
 * second half needs the final state of the published rows, so it runs last.
 */
const SETTLE_RECEIPTS = `
  DELETE FROM cache_receipt_insertions AS inserted
  WHERE generation_id = @storageId AND (
    confirmed_generation_id = @generationId OR NOT EXISTS (
      SELECT 1 FROM cache_records AS published WHERE published.generation_id = @storageId
        AND published.collection = inserted.collection AND published.record_id = inserted.record_id
    )
  )`;

/**
 * Publishes what a delta staged into the rows it shares with the active generation. It costs as much as was
 * staged, not as much as is stored. The order matters: each step reads what a later one removes.
 */
export function mergeDelta(
  { connection, longTexts }: CacheStore,
  { generationId, storageId, isDelta }: BuildingGeneration,
  receiptFence: number | null,
): void {
  // Anything but a delta has no published rows to merge into.
  if (!isDelta) throw new CacheInvariantError('generation_mode');
  const both = { generationId, storageId };
  const differing = connection.all(CONTENT_CHANGED, both);
  if (differing.some((row) => longTexts.textOf(expectSqliteString(row, 'staged')) !== row['published'])) {
    throw new CacheInvariantError('equal_revision_changed');
  }
  connection.run(CONFIRM_RECEIPTS, both);
  // Withdrawn records are spared here. Their published row is removed below, so the staged one may
  // take its place even with the same or a lower version.
  connection.run(DROP_LOSING_RECORDS, both);
  connection.run(DROP_LOSING_TOMBSTONES, both);

  // Without a fence, the largest safe integer stands in for it. No receipt has a sequence above
  // that, so none keeps its record from the sweep.
  connection.run(WITHDRAW_SWEPT, { ...both, receiptFence: receiptFence ?? Number.MAX_SAFE_INTEGER });
  connection.run(DROP_SWEPT_TOMBSTONES, both);
  connection.run('DELETE FROM cache_feed_sweeps WHERE generation_id = @generationId', { generationId });
  connection.run('DELETE FROM cache_feed_marks WHERE generation_id = @generationId', { generationId });

  // Swept records have joined the withdrawals by now, so both kinds go through the same three
  // steps before the list is emptied.
  connection.run(conflictRemovedOverlays(WITHDRAWN_RECORDS), both);
  connection.run(deletePublished('cache_records', WITHDRAWN_RECORDS), both);
  connection.run(deletePublished('cache_tombstones', WITHDRAWN_RECORDS), both);
  connection.run('DELETE FROM cache_withdrawals WHERE generation_id = @generationId', { generationId });

  // Without a fence there is nothing to judge receipts by, and this step leaves their records
  // alone.
  if (receiptFence !== null) {
    const orphans = `SELECT i.collection, i.record_id FROM cache_receipt_insertions AS i
      WHERE ${receiptOrphanPredicate(true)}`;
    connection.run(conflictRemovedOverlays(orphans), { ...both, receiptFence });
    connection.run(deletePublished('cache_records', orphans), { ...both, receiptFence });
  }

  // A record that is still staged has won against its published tombstone, so that tombstone must
  // not outlive it.
  connection.run(deletePublished('cache_tombstones', stagedIn('cache_records')), both);
  // Has to come before the rows are moved, as it finds them by the staged generation id.
  connection.run(conflictOvertakenOverlays('cache_records'), both);
  // Frees the keys that the staged rows take over when their generation id changes.
  connection.run(deletePublished('cache_records', stagedIn('cache_records')), both);
  for (const { standIn, text } of longTexts.ofGeneration(generationId)) {
    connection.run(PUBLISH_LONG_TEXT, { ...both, standIn, text });
  }
  connection.run(PUBLISH_RECORDS, both);

  // Tombstones older than a published record were dropped above, so a newer record does not fall
  // to them here.
  connection.run(deletePublished('cache_records', stagedIn('cache_tombstones')), both);
  connection.run(PUBLISH_TOMBSTONES, both);
  // Reads the staged tombstones, which were copied and not moved, so they are deleted after it.
  connection.run(conflictOvertakenOverlays('cache_tombstones'), both);
  connection.run('DELETE FROM cache_tombstones WHERE generation_id = @generationId', { generationId });

  connection.run(SETTLE_RECEIPTS, both);
}

type VersionedTable = 'cache_records' | 'cache_tombstones';

function stagedIn(table: VersionedTable): string {
  return `SELECT collection, record_id FROM ${table} WHERE generation_id = @generationId`;
}

function deletePublished(table: VersionedTable, records: string): string {
  return `DELETE FROM ${table} WHERE generation_id = @storageId AND (collection, record_id) IN (${records})`;
}

/**
 * Overlays made on a lower revision become conflicts: one that expected 4 conflicts with a staged
 * 5, but not with a staged 4. The state isn't asked, so an overlay already in conflict gets the
 * newer remote revision.
 */
function conflictOvertakenOverlays(table: VersionedTable): string {
  return `UPDATE cache_optimistic_overlays AS overlay
    SET state = 'conflict', conflict_remote_revision = staged.revision
    FROM ${table} AS staged
    WHERE staged.generation_id = @generationId AND staged.collection = overlay.collection
      AND staged.record_id = overlay.record_id AND overlay.generation_id = @storageId
      AND overlay.expected_revision < staged.revision`;
}

/*
 * Stores how far the copying of each collection has come within one generation of the cache. Rows
 * are read into checkpoints that also carry the target of a page run under way, and they are
 * written back whole. That target is for internal use: publicCheckpoint takes it off for callers
 * outside.
 */
import type { CacheCursor } from '../../contracts/cloud/local-data.ts';
import type { SqliteRow } from '../sqlite/connection.ts';
import {
  expectNullableSqliteString,
  expectSqliteNumber,
  expectSqliteString,
  sqliteBoolean,
} from '../sqlite/row-readers.ts';
import type { CollectionCheckpoint } from './records.ts';
import type { BuildingGeneration, CacheStore } from './store.ts';

/** A checkpoint with the revision that a page run under way is heading for. */
interface StagedCheckpoint extends CollectionCheckpoint {
  /**
   * Null while no page run is under way.
   */
  readonly pendingTarget: number | null;
}

/**
 * writeCheckpoint lists its values in this same order, so a column moved or added here has to be
 * moved or added there.
 */
const COLUMNS = `collection, remote_revision, pending_target_revision, cursor_updated_at, cursor_id,
  bootstrap_complete, applied_pages`;

export function readCheckpoints(
  { connection }: CacheStore,
  generationId: string,
): readonly StagedCheckpoint[] {
  return connection
    .all(
      `SELECT ${COLUMNS} FROM cache_collection_checkpoints WHERE generation_id = @generationId ORDER BY collection`,
      { generationId },
    )
    .map(checkpointOf);
}

/**
 * A collection without a row gives null, not a checkpoint at zero.
 */
export function readCheckpoint(
  { connection }: CacheStore,
  generationId: string,
  collection: string,
): StagedCheckpoint | null {
  const row = connection.get(
    `SELECT ${COLUMNS} FROM cache_collection_checkpoints
     WHERE generation_id = @generationId AND collection = @collection`,
    { generationId, collection },
  );
  return row === undefined ? null : checkpointOf(row);
}

/**
 * The two are stored independently, so a finished bootstrap with a target still pending isn't
 * complete.
 */
export function isComplete(checkpoint: StagedCheckpoint): boolean {
  return checkpoint.pendingTarget === null && checkpoint.bootstrapComplete;
}

/** Without the run under way, which is nobody's business outside. */
export function publicCheckpoint(checkpoint: StagedCheckpoint): CollectionCheckpoint {
  // Picks the fields one by one because the return type alone would not remove pendingTarget from
  // the object.
  const { collection, remoteRevision, cursor, bootstrapComplete, appliedPages } = checkpoint;
  return { collection, remoteRevision, cursor, bootstrapComplete, appliedPages };
}

/** Inserts the checkpoint or replaces it whole. */
export function writeCheckpoint(
  { connection }: CacheStore,
  { generationId, scope }: BuildingGeneration,
  checkpoint: StagedCheckpoint,
): void {
  // Generation and collection together identify the row; organization_id is set on insert only. A
  // null cursor overwrites both cursor columns, so nothing of the old position survives.
  connection.run(
    `INSERT INTO cache_collection_checkpoints (generation_id, organization_id, ${COLUMNS})
     VALUES (@generationId, @organizationId, @collection, @remoteRevision, @pendingTarget, @cursorUpdatedAt,
       @cursorId, @complete, @appliedPages)
     ON CONFLICT (generation_id, collection) DO UPDATE SET
       remote_revision = excluded.remote_revision, pending_target_revision = excluded.pending_target_revision,
       cursor_updated_at = excluded.cursor_updated_at, cursor_id = excluded.cursor_id,
       bootstrap_complete = excluded.bootstrap_complete, applied_pages = excluded.applied_pages`,
    {
      generationId,
      organizationId: scope.organizationId,
      collection: checkpoint.collection,
      remoteRevision: checkpoint.remoteRevision,
      pendingTarget: checkpoint.pendingTarget,
      cursorUpdatedAt: checkpoint.cursor?.updatedAt ?? null,
      cursorId: checkpoint.cursor?.id ?? null,
      complete: sqliteBoolean(checkpoint.bootstrapComplete),
      appliedPages: checkpoint.appliedPages,
    },
  );
}

function checkpointOf(row: SqliteRow): StagedCheckpoint {
  return {
    collection: expectSqliteString(row, 'collection'),
    remoteRevision: expectSqliteNumber(row, 'remote_revision'),
    pendingTarget:
      row['pending_target_revision'] === null ? null : expectSqliteNumber(row, 'pending_target_revision'),
    cursor: cursorOf(row),
    bootstrapComplete: expectSqliteNumber(row, 'bootstrap_complete') === 1,
    appliedPages: expectSqliteNumber(row, 'applied_pages'),
  };
}

/**
 * A position needs both the time and the id. If either column is NULL there is no cursor, which is
 * also how a null cursor from writeCheckpoint reads back.
 */
function cursorOf(row: SqliteRow): CacheCursor | null {
  const updatedAt = expectNullableSqliteString(row, 'cursor_updated_at');
  const id = expectNullableSqliteString(row, 'cursor_id');
  return updatedAt === null || id === null ? null : { updatedAt, id };
}

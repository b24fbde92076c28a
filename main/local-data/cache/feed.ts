/*
 * Stages what the change feed delivers into a building generation: whole collections in numbered
 * pages, or single changes and removals on top of complete collections. Both ways prepare their
 * input first, then open one transaction, demand a building generation and keep the collection's
 * checkpoint in step. In a delta, reading a collection again opens a sweep, and the records that
 * the feed brings are marked in it, so the sweep must be open before a mark can take. Removals
 * arrive as keys instead of ids and are looked up in the stored records.
 */
import type { CacheRecord, FeedEntry } from '../../cloud/cache-protocol.ts';
import { assertOpaqueId, isCacheScopeMarker, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { CACHE_REMOVAL_KEY_PATTERN } from '../schema/removal-key.ts';
import { assertCollection, assertPositiveRevision, assertRemoteRevision } from '../scope/checks.ts';
import { CacheConflictError, CacheInvariantError } from '../scope/errors.ts';
import { expectSqliteString } from '../sqlite/row-readers.ts';
import { isComplete, readCheckpoint, writeCheckpoint } from './checkpoints.ts';
import { requireBuilding } from './generations.ts';
import { prepareRecord, prepareRecords, stageRecord, type PreparedRecord } from './staging.ts';
import { activeStorage, type BuildingGeneration, type CacheStore } from './store.ts';
import { isWithdrawn, unstageRecord, withdrawRecord } from './withdrawals.ts';

/** One page of a collection that the change feed has read whole again. */
export interface FeedBootstrapPage {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  readonly collection: string;
  readonly pageNumber: number;
  /**
   * Has to be the same on each page of one reading; it is kept as the pending target until the
   * last page.
   */
  readonly revision: number;
  readonly records: readonly CacheRecord[];
  readonly done: boolean;
}

export interface FeedPage {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  /** In feed order: the last change of a record wins. */
  readonly changes: readonly FeedEntry[];
}

export function applyFeedBootstrapPage(store: CacheStore, page: FeedBootstrapPage): void {
  const { scope, generationId, collection, pageNumber, revision, done } = page;
  assertOpaqueId(generationId, 'generationId');
  assertFeedCollection(collection);
  assertPositiveRevision(pageNumber, 'pageNumber');
  assertRemoteRevision(revision, 'revision');
  if (page.records.length > store.limits.maximumPageRecords) {
    throw new RangeError('Cache page exceeds the configured record bound.');
  }
  const records = prepareRecords(store, scope, collection, page.records);

  store.connection.transaction(() => {
    const building = requireBuilding(store, scope, generationId);
    const checkpoint = readCheckpoint(store, generationId, collection);
    if (pageNumber === 1) {
      // A delta starts with checkpoints copied from the active generation, so one that exists does
      // not mean that the reading has begun; the sweep row tells that. In a full generation any
      // checkpoint does. beginSweep writes, and runs only when the first test has passed.
      const started = building.isDelta ? checkpoint?.appliedPages === 1 : checkpoint !== null;
      if (started || (building.isDelta && !beginSweep(store, building, collection))) {
        throw new CacheConflictError('Cache feed resync already started for this collection.');
      }
    } else if (
      checkpoint?.pendingTarget !== revision ||
      checkpoint.bootstrapComplete ||
      checkpoint.appliedPages + 1 !== pageNumber
    ) {
      // Reached when the revision differs from the pending one, the reading has ended, or the
      // number is not the next: after page 2 only page 3 fits. Without a checkpoint the comparison
      // with undefined leads here as well.
      throw new CacheConflictError(
        'Cache feed bootstrap page does not continue the staged collection checkpoint.',
      );
    }
    for (const record of records) {
      if (building.isDelta) markFeedRecord(store, building, record);
      stageRecord(store, building, record);
    }
    // Until the last page the revision is 0 and the collection incomplete, so applyFeedPage
    // refuses changes to it and activation cannot publish it. In a delta this replaces the copied
    // checkpoint.
    writeCheckpoint(store, building, {
      collection,
      remoteRevision: done ? revision : 0,
      pendingTarget: done ? null : revision,
      cursor: null,
      bootstrapComplete: done,
      appliedPages: pageNumber,
    });
  });
}

/** How far a load that was cut off had come with one collection. */
export interface LoadedCollection {
  readonly pages: number;
  readonly lastId: string | null;
  readonly isComplete: boolean;
}

export function loadedCollection(
  store: CacheStore,
  generationId: string,
  collection: string,
): LoadedCollection {
  const checkpoint = readCheckpoint(store, generationId, collection);
  // The greatest id among the rows stored under this generation itself; in a delta that leaves out
  // the rows of the shared storage.
  const last = store.connection.get(
    `SELECT record_id FROM cache_records WHERE generation_id = @generationId AND collection = @collection
     ORDER BY record_id DESC LIMIT 1`,
    { generationId, collection },
  );
  return {
    pages: checkpoint?.appliedPages ?? 0,
    lastId: last === undefined ? null : expectSqliteString(last, 'record_id'),
    isComplete: checkpoint !== null && isComplete(checkpoint),
  };
}

export function applyFeedPage(store: CacheStore, page: FeedPage): void {
  const { scope, generationId } = page;
  assertOpaqueId(generationId, 'generationId');
  if (page.changes.length > store.limits.maximumPageRecords) {
    throw new RangeError('Cache feed page exceeds the configured record bound.');
  }
  // All changes are checked before the transaction opens, so a malformed one stops the page before
  // anything is written.
  const changes = page.changes.map((change) => prepareChange(store, scope, change));

  store.connection.transaction(() => {
    const building = requireBuilding(store, scope, generationId);
    for (const { collection, revision, key, record } of changes) {
      // Read again for each change, because an earlier one of the same page may have raised the
      // revision.
      const checkpoint = readCheckpoint(store, generationId, collection);
      if (checkpoint === null || !isComplete(checkpoint)) {
        throw new CacheConflictError('Cache feed changes need a complete collection checkpoint.');
      }
      if (record === null) stageRemoval(store, building, collection, key);
      else stageChange(store, building, record);
      // The revision only rises. From 9, changes at 12 and then 10 leave it at 12, though both are
      // staged.
      if (revision > checkpoint.remoteRevision) {
        writeCheckpoint(store, building, { ...checkpoint, remoteRevision: revision });
      }
    }
  });
}

/** The published record that a removal key stands for, if the cache holds it. */
export function recordIdForRemovalKey(
  store: CacheStore,
  scope: LocalDataScope,
  collection: string,
  key: string,
): string | null {
  assertCollection(collection);
  assertRemovalKey(key, 'key');
  // After a delta the published rows lie under the storage id, not under the id of the active
  // generation. Null means that nothing is published or that no row has the key.
  const active = activeStorage(store, scope);
  return active === null ? null : recordIdByKey(store, active.storageId, collection, key);
}

interface PreparedChange {
  readonly collection: string;
  readonly revision: number;
  readonly key: string;
  readonly record: PreparedRecord | null;
}

function prepareChange(store: CacheStore, scope: LocalDataScope, change: FeedEntry): PreparedChange {
  const { collection, revision, key } = change;
  assertFeedCollection(collection);
  assertPositiveRevision(revision, 'change.revision');
  assertRemovalKey(key, 'change.key');
  if (change.kind === 'removal') return { collection, revision, key, record: null };
  const record = prepareRecord(store, scope, collection, change.record);
  // The key that a prepared record carries must equal the one that the feed names, as removals
  // find records by it alone.
  if (record.removalKey !== key) throw new CacheInvariantError('removal_key_mismatch');
  return { collection, revision, key, record };
}

function stageChange(store: CacheStore, building: BuildingGeneration, record: PreparedRecord): void {
  if (building.isDelta) markFeedRecord(store, building, record);
  // A record can come back after a removal earlier in the same delta. It is then staged with the
  // generation's own id as the last argument instead of the storage id; in a full generation the
  // two ids are equal.
  const returns = building.isDelta && isWithdrawn(store, building, record.collection, record.id);
  stageRecord(store, building, record, returns ? building.generationId : building.storageId);
}

function stageRemoval(
  store: CacheStore,
  building: BuildingGeneration,
  collection: string,
  key: string,
): void {
  const { generationId, storageId } = building;
  // Rows staged by this generation are tried first, since a record that is new in this refresh has
  // no row in the shared storage.
  const recordId =
    recordIdByKey(store, generationId, collection, key) ?? recordIdByKey(store, storageId, collection, key);
  // A removal of a record that the cache does not hold has nothing to undo; applyFeedPage still
  // raises the revision for it.
  if (recordId === null) return;
  if (building.isDelta) withdrawRecord(store, building, collection, recordId);
  else unstageRecord(store, building, collection, recordId);
}

/** False when the collection is being swept already. */
function beginSweep(
  { connection }: CacheStore,
  { scope, generationId }: BuildingGeneration,
  collection: string,
): boolean {
  // An existing row turns the insert into a no-op with zero changes, which is how a second start
  // shows.
  const { changes } = connection.run(
    `INSERT OR IGNORE INTO cache_feed_sweeps (generation_id, organization_id, collection)
     VALUES (@generationId, @organizationId, @collection)`,
    { generationId, organizationId: scope.organizationId, collection },
  );
  return changes === 1;
}

/** A marked record survives the sweep of its collection, also when its row had nothing new. */
function markFeedRecord(
  { connection }: CacheStore,
  { generationId }: BuildingGeneration,
  { collection, id }: PreparedRecord,
): void {
  // The insert selects from the open sweep, so in a collection that is not being swept it adds
  // nothing. A repeated mark is ignored.
  connection.run(
    `INSERT OR IGNORE INTO cache_feed_marks (generation_id, organization_id, collection, record_id)
     SELECT generation_id, organization_id, collection, @recordId FROM cache_feed_sweeps
     WHERE generation_id = @generationId AND collection = @collection`,
    { generationId, collection, recordId: id },
  );
}

function recordIdByKey(
  { connection }: CacheStore,
  generationId: string,
  collection: string,
  key: string,
): string | null {
  const row = connection.get(
    `SELECT record_id FROM cache_records
     WHERE generation_id = @generationId AND collection = @collection AND removal_key = @key`,
    { generationId, collection, key },
  );
  return row === undefined ? null : expectSqliteString(row, 'record_id');
}

function assertFeedCollection(collection: string): void {
  assertCollection(collection);
  if (isCacheScopeMarker(collection)) throw new TypeError('Scope markers carry no feed changes.');
}

function assertRemovalKey(key: string, label: string): void {
  if (!CACHE_REMOVAL_KEY_PATTERN.test(key)) throw new TypeError(`${label} must be a removal key.`);
}

/*
 * Stages snapshot pages into a cache generation that is still being built. Each page is checked by
 * itself first; then, in one transaction, it is held against its collection's checkpoint, its
 * records and tombstones are staged, and the checkpoint is moved on. That checkpoint is the shared
 * state: it makes pages arrive in order, from one base revision and towards one target. Scope
 * markers sit in the same checkpoint table but have no pages, so a delta generation replaces them
 * as a set.
 */
import {
  assertCanonicalTimestamp,
  assertOpaqueId,
  compareCacheCursors,
  isCacheScopeMarker,
  type CacheCursor,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import {
  assertCollection,
  assertCursor,
  assertPositiveRevision,
  assertRemoteRevision,
} from '../scope/checks.ts';
import { CacheConflictError, CacheInvariantError } from '../scope/errors.ts';
import { readCheckpoint, readCheckpoints, writeCheckpoint } from './checkpoints.ts';
import { requireBuilding } from './generations.ts';
import type { CacheRecord } from '../../cloud/cache-protocol.ts';
import type { CacheTombstone } from './records.ts';
import { prepareRecords, stageRecord, storedRecord, versionOf } from './staging.ts';
import type { BuildingGeneration, CacheStore } from './store.ts';

export interface SnapshotPage {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  readonly collection: string;
  /**
   * Counts from one within a collection and must be exactly one more than the checkpoint's
   * appliedPages.
   */
  readonly pageNumber: number;
  /**
   * Stays the same on all pages of one run, because the checkpoint takes the target revision only
   * with the page that is done.
   */
  readonly baseRemoteRevision: number;
  readonly targetRemoteRevision: number;
  readonly records: readonly CacheRecord[];
  readonly tombstones: readonly CacheTombstone[];
  /**
   * Must not be null while done is false; requireAdvance refuses such a page.
   */
  readonly nextCursor: CacheCursor | null;
  readonly done: boolean;
}

export interface ScopeMarkers {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  readonly markers: Readonly<Record<string, number>>;
}

/** Stages one page of one collection's snapshot. */
export function applyPage(store: CacheStore, page: SnapshotPage): void {
  const { scope, generationId, collection, pageNumber, nextCursor } = page;
  assertOpaqueId(generationId, 'generationId');
  assertCollection(collection);
  assertPositiveRevision(pageNumber, 'pageNumber');
  assertRemoteRevision(page.baseRemoteRevision, 'baseRemoteRevision');
  assertRemoteRevision(page.targetRemoteRevision, 'targetRemoteRevision');
  // Equal revisions pass, so a collection that has not changed can still be finished by a page.
  if (page.targetRemoteRevision < page.baseRemoteRevision) {
    throw new CacheInvariantError('collection_revision_regressed');
  }
  if (nextCursor !== null) assertCursor(nextCursor, 'nextCursor');
  // Records and tombstones share one bound: with a bound of 500, a page of 400 records and 101
  // tombstones is refused.
  if (page.records.length + page.tombstones.length > store.limits.maximumPageRecords) {
    throw new RangeError('Cache page exceeds the configured record bound.');
  }
  // Preparing records and checking tombstones needs no checkpoint, so a malformed page fails
  // before the transaction begins.
  const records = prepareRecords(store, scope, collection, page.records);
  checkTombstones(scope, page);

  store.connection.transaction(() => {
    const building = requireBuilding(store, scope, generationId);
    const checkpoint = readCheckpoint(store, generationId, collection);
    // Without a checkpoint the page must be number 1 from base 0. After page 1 of a run from 5 to
    // 9 the checkpoint holds revision 5 and one applied page, so page 2 must again name base 5. A
    // repeated or skipped page fails here before anything is staged.
    if (
      (checkpoint?.remoteRevision ?? 0) !== page.baseRemoteRevision ||
      (checkpoint?.appliedPages ?? 0) + 1 !== pageNumber
    ) {
      throw new CacheConflictError('Cache page does not continue the staged collection checkpoint.');
    }
    // A run's first page finds no pending target, is compared with its own and so passes; the
    // pages after it must name the same target.
    if ((checkpoint?.pendingTarget ?? page.targetRemoteRevision) !== page.targetRemoteRevision) {
      throw new CacheConflictError('Cache pages disagree on the target collection revision.');
    }
    if (!page.done) requireAdvance(checkpoint?.cursor ?? null, nextCursor);
    for (const record of records) stageRecord(store, building, record);
    for (const tombstone of page.tombstones) stageTombstone(store, building, collection, tombstone);
    // In the run from 5 to 9, unfinished pages leave revision 5 with pending target 9; the last
    // one writes 9 and clears the pending target. An interrupted run thus never looks as if it had
    // reached 9.
    writeCheckpoint(store, building, {
      collection,
      remoteRevision: page.done ? page.targetRemoteRevision : page.baseRemoteRevision,
      pendingTarget: page.done ? null : page.targetRemoteRevision,
      cursor: nextCursor,
      bootstrapComplete: page.done,
      appliedPages: pageNumber,
    });
  });
}

/** Takes over the markers of a newer snapshot, whose changes the difference pages bring. */
export function replaceScopeMarkerCheckpoints(store: CacheStore, input: ScopeMarkers): void {
  const { scope, generationId } = input;
  assertOpaqueId(generationId, 'generationId');
  const markers = Object.entries(input.markers);
  for (const [name, revision] of markers) {
    if (!isCacheScopeMarker(name)) throw new TypeError('Scope marker name is invalid.');
    assertRemoteRevision(revision, `markers.${name}`);
  }
  store.connection.transaction(() => {
    const building = requireBuilding(
      store,
      scope,
      generationId,
      'Scope markers change only in a building generation.',
    );
    // A delta generation is required because the new markers stand for changes that its difference
    // pages still have to bring.
    if (!building.isDelta) {
      throw new CacheConflictError('Scope markers are replaced only in delta generations.');
    }
    // Markers that the new set lacks are removed, while checkpoints of ordinary collections stay.
    // With A and B staged and only B given, A goes and B is written anew below.
    for (const { collection } of readCheckpoints(store, generationId)) {
      if (!isCacheScopeMarker(collection) || collection in input.markers) continue;
      store.connection.run(
        `DELETE FROM cache_collection_checkpoints
         WHERE generation_id = @generationId AND collection = @collection`,
        { generationId, collection },
      );
    }
    for (const [collection, remoteRevision] of markers) {
      // A marker is complete as soon as it is written: no target is pending, no cursor is kept and
      // no page counts as applied.
      writeCheckpoint(store, building, {
        collection,
        remoteRevision,
        pendingTarget: null,
        cursor: null,
        bootstrapComplete: true,
        appliedPages: 0,
      });
    }
  });
}

/** An unfinished page must lead on, or a refresh would read it for ever. */
export function requireAdvance(previous: CacheCursor | null, next: CacheCursor | null): void {
  // An equal cursor is refused as well as an earlier one, since it would ask for the same page
  // again. With no previous cursor, any cursor that is not null will do.
  if (next === null || (previous !== null && compareCacheCursors(next, previous) <= 0)) {
    throw new CacheInvariantError('cursor_not_advanced');
  }
}

function checkTombstones(scope: LocalDataScope, { records, tombstones }: SnapshotPage): void {
  // The set starts with the record ids and grows with each tombstone, so a tombstone fails both
  // when the page also carries its record and when it occurs twice.
  const seen = new Set(records.map(({ id }) => id));
  for (const tombstone of tombstones) {
    if (seen.has(tombstone.id)) throw new CacheInvariantError('record_tombstone_collision');
    seen.add(tombstone.id);
    // Only the tombstone's id is lowered, so scope.organizationId has to be in lower case already.
    if (tombstone.organizationId.toLowerCase() !== scope.organizationId) {
      throw new CacheInvariantError('tombstone_scope');
    }
    assertOpaqueId(tombstone.id, 'tombstone.id');
    assertPositiveRevision(tombstone.revision, 'tombstone.revision');
    assertCanonicalTimestamp(tombstone.deletedAt, 'tombstone.deletedAt');
  }
}

function stageTombstone(
  store: CacheStore,
  { scope, generationId, storageId }: BuildingGeneration,
  collection: string,
  { id, revision, deletedAt }: CacheTombstone,
): void {
  const address = { generationId, collection, recordId: id };
  // The deletion must not be older than a record under either id; when both are the same, the Set
  // leaves one lookup. A record at revision 8 refuses a tombstone of 7, while one at 7 gives way
  // to it.
  for (const generation of new Set([generationId, storageId])) {
    const record = storedRecord(store, generation, address);
    if (record !== undefined && versionOf(record).revision > revision) {
      throw new CacheInvariantError('stale_deletion');
    }
  }
  // Only a row under generationId is deleted. One under a different storageId stays, and the
  // tombstone written next is what records its deletion.
  store.connection.run(
    `DELETE FROM cache_records
     WHERE generation_id = @generationId AND collection = @collection AND record_id = @recordId`,
    address,
  );
  // A tombstone already there is replaced by one of the same or a higher revision; a lower one
  // leaves it as it is.
  store.connection.run(
    `INSERT INTO cache_tombstones (generation_id, organization_id, collection, record_id, revision, deleted_at)
     VALUES (@generationId, @organizationId, @collection, @recordId, @revision, @deletedAt)
     ON CONFLICT (generation_id, collection, record_id) DO UPDATE SET
       revision = excluded.revision, deleted_at = excluded.deleted_at
     WHERE excluded.revision >= cache_tombstones.revision`,
    { ...address, organizationId: scope.organizationId, revision, deletedAt },
  );
}

/*
 * Keeps local changes as overlays beside the stored records, at most one for each record. A change
 * is put on the revision it was made from, and then either discarded or replaced by the result
 * that the cloud confirmed. When a new generation takes over, carryOverlays moves the changes
 * along and marks those that were overtaken. The functions look up the active storage by scope,
 * except carryOverlays, which is given both generation ids.
 */
import { canonicalJson } from '../../support/canonical-json.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import {
  assertCanonicalTimestamp,
  assertOpaqueId,
  assertUuid,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { assertCollection, assertPositiveRevision } from '../scope/checks.ts';
import { CacheConflictError } from '../scope/errors.ts';
import { expectSqliteNumber } from '../sqlite/row-readers.ts';
import { compareCachedRecordVersions } from './records.ts';
import { prepareRecord, storedRecord, versionOf, writeRecord } from './staging.ts';
import { activeStorage, advanceDataRevision, type CacheStore } from './store.ts';

interface MutatedRecord {
  readonly scope: LocalDataScope;
  readonly collection: string;
  readonly recordId: string;
  /**
   * Ties the answer to the change: a result is accepted only with the key under which its overlay
   * was put.
   */
  readonly idempotencyKey: string;
  readonly payload: JsonValue;
}

export interface PutOptimisticOverlay extends MutatedRecord {
  /**
   * The stored revision on which the change was made. A higher one that arrives later turns the
   * overlay into a conflict.
   */
  readonly expectedRevision: number;
  readonly createdAt: string;
}

export interface AcceptAuthoritativeRecord extends MutatedRecord {
  /**
   * Must be above the revision that the overlay expected.
   */
  readonly revision: number;
  readonly updatedAt: string;
}

/** Shows a local change on a stored record until the cloud has answered. Repeating the same change does nothing. */
export function putOptimisticOverlay(store: CacheStore, input: PutOptimisticOverlay): void {
  const { scope, collection, recordId, expectedRevision, idempotencyKey, createdAt } = input;
  assertCollection(collection);
  assertOpaqueId(recordId, 'recordId');
  assertPositiveRevision(expectedRevision, 'expectedRevision');
  assertUuid(idempotencyKey, 'idempotencyKey');
  assertCanonicalTimestamp(createdAt, 'createdAt');
  // In canonical form, so that a repeated change can be recognized by comparing texts.
  const payloadJson = canonicalJson(input.payload, store.json).json;
  const { connection } = store;
  // The checks and the insert belong in one transaction: otherwise the record could change its
  // revision between them.
  connection.transaction(() => {
    const active = activeStorage(store, scope);
    if (active === null) throw new CacheConflictError('Optimistic mutation requires an active cache.');
    const address = { storageId: active.storageId, collection, recordId };
    const record = storedRecord(store, active.storageId, address);
    // A record that isn't stored has no revision and fails here too. This comes before the check
    // for a repeat, so repeating a change made on revision 4 is refused once revision 5 is stored.
    if (record?.['revision'] !== expectedRevision) {
      throw new CacheConflictError('Optimistic mutation expected revision is stale.');
    }
    const existing = findOverlay(store, address);
    if (existing !== undefined) {
      // The key alone isn't enough: the same key with another payload is a different change and is
      // refused. A different createdAt doesn't matter, and the first one stays.
      if (existing['idempotency_key'] === idempotencyKey && existing['payload_json'] === payloadJson) return;
      throw new CacheConflictError('Record already has a different optimistic mutation.');
    }
    connection.run(
      `INSERT INTO cache_optimistic_overlays (generation_id, organization_id, collection, record_id,
         expected_revision, idempotency_key, payload_json, state, created_at)
       VALUES (@storageId, @organizationId, @collection, @recordId, @expectedRevision, @idempotencyKey,
         @payloadJson, 'pending', @createdAt)`,
      {
        ...address,
        organizationId: scope.organizationId,
        expectedRevision,
        idempotencyKey,
        payloadJson,
        createdAt,
      },
    );
  });
}

/**
 * Takes back whatever local change the record has, without asking for its idempotency key. Without
 * an active cache or an overlay it does nothing.
 */
export function discardOptimisticOverlay(
  store: CacheStore,
  scope: LocalDataScope,
  collection: string,
  recordId: string,
): void {
  assertCollection(collection);
  assertOpaqueId(recordId, 'recordId');
  const active = activeStorage(store, scope);
  if (active !== null) deleteOverlay(store, { storageId: active.storageId, collection, recordId });
}

/** Replaces a local change by its confirmed result, unless the cache has learned of something newer meanwhile. */
export function acceptAuthoritativeRecord(store: CacheStore, input: AcceptAuthoritativeRecord): void {
  const { scope, collection, recordId, idempotencyKey, revision, updatedAt, payload } = input;
  assertCollection(collection);
  assertUuid(idempotencyKey, 'idempotencyKey');
  const { organizationId } = scope;
  // Prepared before the transaction begins, so a payload that canonicalJson refuses leaves the
  // overlay in place.
  const record = prepareRecord(store, scope, collection, {
    organizationId,
    id: recordId,
    revision,
    updatedAt,
    payload: canonicalJson(payload, store.json).value,
  });
  const { connection } = store;
  connection.transaction(() => {
    const active = activeStorage(store, scope);
    if (active === null) throw new CacheConflictError('Authoritative result requires an active cache.');
    const address = { storageId: active.storageId, collection, recordId };
    const overlay = findOverlay(store, address);
    // With an overlay that expected revision 4, a result of revision 4 is refused and one of 5 is
    // accepted. The overlay's state isn't looked at, so one that became a conflict can still be
    // settled by its own answer.
    if (
      overlay === undefined ||
      overlay['idempotency_key'] !== idempotencyKey ||
      revision <= expectSqliteNumber(overlay, 'expected_revision')
    ) {
      throw new CacheConflictError('Authoritative mutation result does not match the optimistic overlay.');
    }
    // Comes before the two returns below: even when the result is too old to be written, the local
    // change has had its answer and must no longer cover the stored record.
    deleteOverlay(store, address);
    const stored = storedRecord(store, active.storageId, address);
    const tombstone = connection.get(
      `SELECT revision FROM cache_tombstones
       WHERE generation_id = @storageId AND collection = @collection AND record_id = @recordId`,
      address,
    );
    // An equal version counts as known already, so the stored row stays and the data revision
    // doesn't move.
    if (stored !== undefined && compareCachedRecordVersions(record, versionOf(stored)) <= 0) return;
    // A deletion wins a tie, as in the merge of a delta: a tombstone of revision 6 holds against a
    // result of 6, but not against one of 7.
    if (tombstone !== undefined && expectSqliteNumber(tombstone, 'revision') >= revision) return;
    writeRecord(store, active.storageId, organizationId, record);
    // What is left here is an older tombstone. If it stayed, the cache would hold the record and
    // its deletion at once.
    connection.run(
      `DELETE FROM cache_tombstones
       WHERE generation_id = @storageId AND collection = @collection AND record_id = @recordId`,
      address,
    );
    // Reached only when the record was written. It takes the id of the generation, whereas the
    // rows above are found by the storage id.
    advanceDataRevision(store, active.generationId);
  });
}

/** Keeps local changes on the records that a new generation holds too, as conflicts where it has a newer version. */
export function carryOverlays({ connection }: CacheStore, fromId: string, toId: string): void {
  // The records of the new generation must be in place before this runs, since overlays without
  // one there stay behind under the old id.
  connection.run(
    `UPDATE cache_optimistic_overlays AS overlay SET generation_id = @toId
     WHERE generation_id = @fromId AND EXISTS (
       SELECT 1 FROM cache_records AS record WHERE record.generation_id = @toId
         AND record.collection = overlay.collection AND record.record_id = overlay.record_id
     )`,
    { fromId, toId },
  );
  // Looked up from the few overlays: a join would begin with the many records.
  const revision = `(SELECT revision FROM cache_records AS record WHERE record.generation_id = @toId
    AND record.collection = overlay.collection AND record.record_id = overlay.record_id)`;
  // Works on the overlays that were just moved, so it has to come second. One that expected
  // revision 4 becomes a conflict if the new generation holds 6, and keeps its state if it holds
  // 4.
  connection.run(
    `UPDATE cache_optimistic_overlays AS overlay SET state = 'conflict', conflict_remote_revision = ${revision}
     WHERE generation_id = @toId AND expected_revision < ${revision}`,
    { toId },
  );
}

/** Local changes whose answer nobody waits for any more. */
export function clearUnconfirmedOverlays(store: CacheStore, scope: LocalDataScope): number {
  const active = activeStorage(store, scope);
  if (active === null) return 0;
  // Has no condition on the state, so conflicts go along with pending changes. The result is how
  // many were removed.
  return store.connection.run('DELETE FROM cache_optimistic_overlays WHERE generation_id = @storageId', {
    storageId: active.storageId,
  }).changes;
}

/**
 * The names are those of the SQL parameters, so an address can be passed to a statement as it is.
 */
type OverlayAddress = Readonly<Record<'storageId' | 'collection' | 'recordId', string>>;

/**
 * Returns undefined when the record has no local change. The state is not among the columns, so
 * callers treat pending and conflicting overlays alike.
 */
function findOverlay({ connection }: CacheStore, address: OverlayAddress) {
  return connection.get(
    `SELECT expected_revision, idempotency_key, payload_json FROM cache_optimistic_overlays
     WHERE generation_id = @storageId AND collection = @collection AND record_id = @recordId`,
    address,
  );
}

function deleteOverlay({ connection }: CacheStore, address: OverlayAddress): void {
  connection.run(
    `DELETE FROM cache_optimistic_overlays
     WHERE generation_id = @storageId AND collection = @collection AND record_id = @recordId`,
    address,
  );
}

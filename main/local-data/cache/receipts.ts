/*
 * Merges what a committed command returned into the published cache data, and later finds or
 * removes the records that no refresh has confirmed. A receipt is bounded and prepared first, then
 * written in one transaction under one sequence number; a record that the storage lacked is also
 * noted in cache_receipt_insertions. Those notes are the state that the functions share: the
 * highest number in them is the fence, to be taken before a refresh starts reading. The orphan
 * queries compare notes with that fence, so that a record received later isn't mistaken for one
 * that the cloud no longer has.
 */
import {
  assertOpaqueId,
  isCacheScopeMarker,
  scopesEqual,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { assertCollection, assertRemoteRevision } from '../scope/checks.ts';
import { CacheConflictError, CacheInvariantError } from '../scope/errors.ts';
import type { SqliteRow } from '../sqlite/connection.ts';
import { expectSqliteNumber, expectSqliteString, expectSqliteText } from '../sqlite/row-readers.ts';
import { conflictRemovedOverlays, receiptOrphanPredicate } from './fragments.ts';
import { readGeneration, storageId } from './generations.ts';
import { MAXIMUM_RECEIPT_COLLECTIONS, MAXIMUM_RECEIPT_RECORDS } from './limits.ts';
import { recordViewAt } from './reads.ts';
import type { CacheRecord } from '../../cloud/cache-protocol.ts';
import type { CacheGeneration, CacheRecordView, RecordAddress } from './records.ts';
import {
  isNewerThan,
  prepareRecords,
  storedRecord,
  versionOf,
  writeRecord,
  type PreparedRecord,
} from './staging.ts';
import { activeStorage, advanceDataRevision, readStoredJson, type CacheStore } from './store.ts';

/** The cloud's current records of what a committed command touched. */
export interface CacheReceipt {
  readonly scope?: LocalDataScope;
  readonly collections: Readonly<Record<string, readonly CacheRecord[]>>;
}

/**
 * One record that was really written; `previous` is null if the storage didn't have it before.
 */
export interface ReceiptChange {
  readonly collection: string;
  readonly id: string;
  readonly previous: CacheRecord | null;
  readonly record: CacheRecordView;
}

export interface ReceiptResult {
  /** What is published now, changes included. */
  readonly generation: CacheGeneration | null;
  /**
   * Empty if nothing was newer than what is stored, and also if `generation` is null because
   * nothing is published.
   */
  readonly changes: readonly ReceiptChange[];
}

export interface ReceiptOrphans {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  /**
   * Taken with receiptFence() before the refresh began to read; a later value would cover receipts
   * that the refresh couldn't have seen.
   */
  readonly receiptFence: number;
}

export interface PruneReceiptOrphans {
  readonly scope: LocalDataScope;
  readonly expectedActiveGenerationId: string;
  readonly receiptFence: number;
}

/**
 * Both callers append their own WHERE and ORDER BY, which rely on the alias `i`.
 */
const SELECT_ORPHANS = `SELECT i.collection, i.record_id FROM cache_receipt_insertions AS i`;

/** Writes a command's result into the published data, newest version wins; it never deletes. */
export function applyReceipt(store: CacheStore, scope: LocalDataScope, receipt: CacheReceipt): ReceiptResult {
  if (receipt.scope !== undefined && !scopesEqual(receipt.scope, scope)) {
    throw new CacheInvariantError('record_scope');
  }
  // Before the transaction, so that a receipt over its bounds fails without opening one.
  const records = prepareReceipt(store, scope, receipt);
  return store.connection.transaction(() => {
    const active = activeStorage(store, scope);
    const generation = active && readGeneration(store, scope, active.generationId);
    // Without published data there is nothing to merge into, and the receipt is dropped without an
    // error.
    if (active === null || generation === null) return { generation: null, changes: [] };
    // A collection without a checkpoint isn't kept in this generation. Its records are skipped, as
    // storing them would make an unloaded collection look partly filled.
    const mirrored = new Set(generation.checkpoints.map(({ collection }) => collection));
    // One number for the whole receipt: after a highest note of 4 all its records get 5. It is
    // read inside the transaction, together with the writes that use it.
    const sequence = highestSequence(store, active.storageId) + 1;
    const changes = records
      .filter(({ collection }) => mirrored.has(collection))
      .map((record) => writeReceiptRecord(store, scope, active.storageId, sequence, record))
      .filter((change) => change !== null);
    // The data revision stays as it is when no record changed, even if a note got a new sequence
    // number.
    if (changes.length === 0) return { generation, changes };
    advanceDataRevision(store, generation.id);
    // `generation` was read before the revision advanced, so the returned copy is raised by hand,
    // for example from 4 to 5.
    return { generation: { ...generation, dataRevision: generation.dataRevision + 1 }, changes };
  });
}

/** The newest receipt that a refresh must already see in what it reads from now on. */
export function receiptFence(store: CacheStore, scope: LocalDataScope): number {
  const active = activeStorage(store, scope);
  // Sequences start at 1, so a fence of 0 covers no receipt.
  return active === null ? 0 : highestSequence(store, active.storageId);
}

/** What publishing this generation will remove: records that only receipts knew and its snapshot doesn't. */
export function receiptOrphans(
  store: CacheStore,
  { scope, generationId, receiptFence: fence }: ReceiptOrphans,
): readonly RecordAddress[] {
  assertOpaqueId(generationId, 'generationId');
  assertRemoteRevision(fence, 'receiptFence');
  const storage = storageId(store, scope, generationId);
  // A generation stored under its own id gets an empty list; the query is only for one that builds
  // on the rows of another.
  if (storage === generationId) return [];
  return store.connection
    .all(`${SELECT_ORPHANS} WHERE ${receiptOrphanPredicate(true)} ORDER BY i.collection, i.record_id`, {
      generationId,
      storageId: storage,
      receiptFence: fence,
    })
    .map(addressOf);
}

/** Removes the same records after a refresh that found the cloud unchanged, and so published nothing. */
export function pruneReceiptOrphans(
  store: CacheStore,
  { scope, expectedActiveGenerationId, receiptFence: fence }: PruneReceiptOrphans,
): readonly RecordAddress[] {
  assertOpaqueId(expectedActiveGenerationId, 'expectedActiveGenerationId');
  assertRemoteRevision(fence, 'receiptFence');
  const { connection } = store;
  return connection.transaction(() => {
    const active = activeStorage(store, scope);
    // Also throws if nothing is active, since undefined never equals the expected id.
    if (active?.generationId !== expectedActiveGenerationId) {
      throw new CacheConflictError(
        'The active cache generation changed before its receipt records were pruned.',
      );
    }
    const removed = connection
      .all(`${SELECT_ORPHANS} WHERE ${receiptOrphanPredicate(false)} ORDER BY i.collection, i.record_id`, {
        storageId: active.storageId,
        receiptFence: fence,
      })
      .map(addressOf);
    if (removed.length === 0) return removed;
    // The whole list travels as one JSON parameter: [{"collection":"tasks","id":"a"}] becomes the
    // row ('tasks', 'a'), and the statement needs no placeholder for each record.
    const set = `SELECT json_extract(value, '$.collection'), json_extract(value, '$.id') FROM json_each(@removed)`;
    const parameters = { storageId: active.storageId, removed: JSON.stringify(removed) };
    // Local changes on these records are dealt with while the rows are still there.
    connection.run(conflictRemovedOverlays(set), parameters);
    // Note and record go together: a note left behind would still count in highestSequence and
    // could be reported as an orphan again.
    for (const table of ['cache_records', 'cache_receipt_insertions']) {
      connection.run(
        `DELETE FROM ${table} WHERE generation_id = @storageId AND (collection, record_id) IN (${set})`,
        parameters,
      );
    }
    advanceDataRevision(store, active.generationId);
    return removed;
  });
}

function prepareReceipt(
  store: CacheStore,
  scope: LocalDataScope,
  { collections }: CacheReceipt,
): readonly PreparedRecord[] {
  // Sorted, so that the order of writes and of the reported changes doesn't depend on the order of
  // the object's keys.
  const entries = Object.entries(collections).toSorted(([left], [right]) => compareCodeUnits(left, right));
  if (entries.length > MAXIMUM_RECEIPT_COLLECTIONS) {
    throw new RangeError('Cache receipt exceeds the collection bound.');
  }
  // Runs across all collections: the record bound holds for the receipt, not for each collection.
  let count = 0;
  return entries.flatMap(([collection, records]) => {
    assertCollection(collection);
    if (isCacheScopeMarker(collection)) throw new TypeError('Scope markers carry no records.');
    count += records.length;
    if (count > MAXIMUM_RECEIPT_RECORDS) throw new RangeError('Cache receipt exceeds the record bound.');
    return prepareRecords(store, scope, collection, records);
  });
}

/**
 * Returns null if the record isn't written. The steps depend on their order: deletion, note,
 * version check, write, overlay, view.
 */
function writeReceiptRecord(
  store: CacheStore,
  scope: LocalDataScope,
  storage: string,
  sequence: number,
  record: PreparedRecord,
): ReceiptChange | null {
  const { connection } = store;
  const { collection, id, revision } = record;
  const address = { storageId: storage, collection, recordId: id };
  // A deletion at revision 5 blocks revisions up to 5, and 6 passes.
  const deleted = connection.get(
    `SELECT 1 FROM cache_tombstones
     WHERE generation_id = @storageId AND collection = @collection AND record_id = @recordId
       AND revision >= @revision`,
    { ...address, revision },
  );
  if (deleted !== undefined) return null;
  // Before the version check: a refresh that began before this receipt must not take the record for an orphan.
  connection.run(
    `UPDATE cache_receipt_insertions SET receipt_sequence = @sequence
     WHERE generation_id = @storageId AND collection = @collection AND record_id = @recordId`,
    { ...address, sequence },
  );
  // Read before the write, because it also supplies `previous`.
  const stored = storedRecord(store, storage, address);
  if (stored !== undefined && !isNewerThan(record, stored)) return null;
  writeRecord(store, storage, scope.organizationId, record);
  // Only a record that the storage lacked is noted. One that was already there without a note
  // never becomes a receipt orphan.
  if (stored === undefined) {
    connection.run(
      `INSERT INTO cache_receipt_insertions
         (generation_id, organization_id, collection, record_id, receipt_sequence)
       VALUES (@storageId, @organizationId, @collection, @recordId, @sequence)
       ON CONFLICT (generation_id, collection, record_id) DO UPDATE SET receipt_sequence = excluded.receipt_sequence`,
      { ...address, organizationId: scope.organizationId, sequence },
    );
  }
  // A local change based on revision 5 conflicts with a received 9; one that already expects 9
  // stays as it is.
  connection.run(
    `UPDATE cache_optimistic_overlays SET state = 'conflict', conflict_remote_revision = @revision
     WHERE generation_id = @storageId AND collection = @collection AND record_id = @recordId
       AND expected_revision < @revision`,
    { ...address, revision },
  );
  // Read last, so that the view shows the new record together with the overlay state just set.
  const view = recordViewAt(store, storage, collection, id);
  if (view === null) throw new CacheInvariantError('payload_missing');
  return {
    collection,
    id,
    previous: stored === undefined ? null : storedVersion(store, scope, id, stored),
    record: view,
  };
}

function storedVersion(store: CacheStore, scope: LocalDataScope, id: string, row: SqliteRow): CacheRecord {
  return {
    organizationId: scope.organizationId,
    id,
    ...versionOf(row),
    payload: readStoredJson(store, expectSqliteText(row, 'payload_json')),
  };
}

/**
 * MAX gives NULL when there are no notes, which COALESCE turns into 0.
 */
function highestSequence({ connection }: CacheStore, storage: string): number {
  const row = connection.get(
    `SELECT COALESCE(MAX(receipt_sequence), 0) AS sequence FROM cache_receipt_insertions
     WHERE generation_id = @storage`,
    { storage },
  );
  return row === undefined ? 0 : expectSqliteNumber(row, 'sequence');
}

function addressOf(row: SqliteRow): RecordAddress {
  return { collection: expectSqliteString(row, 'collection'), id: expectSqliteString(row, 'record_id') };
}

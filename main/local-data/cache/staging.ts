import type { CacheRecord } from '../../cloud/cache-protocol.ts';
import {
  assertCanonicalTimestamp,
  assertOpaqueId,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { assertJsonSize } from '../../support/canonical-json.ts';
import { cacheRemovalKey } from '../schema/removal-key.ts';
import { assertPositiveRevision } from '../scope/checks.ts';
import { CacheInvariantError } from '../scope/errors.ts';
import type { SqliteRow } from '../sqlite/connection.ts';
import { expectSqliteNumber, expectSqliteString, expectSqliteText, longText } from '../sqlite/row-readers.ts';
import { compareCachedRecordVersions } from './records.ts';
import type { BuildingGeneration, CacheStore } from './store.ts';

const RECORD_COLUMNS =
  'generation_id, organization_id, collection, record_id, revision, updated_at, payload_json, removal_key';
const RECORD_VALUES =
  '@generationId, @organizationId, @collection, @id, @revision, @updatedAt, @payloadJson, @removalKey';

/** A record that passed its checks, with the text that will be stored. */
export interface PreparedRecord {
  readonly collection: string;
  readonly id: string;
  readonly revision: number;
  readonly updatedAt: string;
  readonly payloadJson: string;
  readonly removalKey: string;
}

export function prepareRecord(
  { json }: CacheStore,
  scope: LocalDataScope,
  collection: string,
  record: CacheRecord,
): PreparedRecord {
  if (record.organizationId.toLowerCase() !== scope.organizationId) {
    throw new CacheInvariantError('record_scope');
  }
  assertOpaqueId(record.id, 'record.id');
  assertPositiveRevision(record.revision, 'record.revision');
  assertCanonicalTimestamp(record.updatedAt, 'record.updatedAt');
  const payloadJson = record.payloadJson ?? JSON.stringify(record.payload);
  assertJsonSize(payloadJson, json);
  return {
    collection,
    id: record.id,
    revision: record.revision,
    updatedAt: record.updatedAt,
    payloadJson,
    removalKey: cacheRemovalKey(scope.organizationId, collection, record.id),
  };
}

/** Checks a page's records; an identifier may stand in it once. */
export function prepareRecords(
  store: CacheStore,
  scope: LocalDataScope,
  collection: string,
  records: readonly CacheRecord[],
): readonly PreparedRecord[] {
  const seen = new Set<string>();
  return records.map((record) => {
    if (seen.has(record.id)) throw new CacheInvariantError('duplicate_id');
    seen.add(record.id);
    return prepareRecord(store, scope, collection, record);
  });
}

/**
 * Takes a record into the building generation when it is newer than what is there and what is published.
 * A record that comes back after its removal in the same run has only the generation itself as its baseline.
 */
export function stageRecord(
  store: CacheStore,
  building: BuildingGeneration,
  record: PreparedRecord,
  baselineId: string = building.storageId,
): void {
  const { connection } = store;
  const { generationId, storageId } = building;
  if (!building.isDelta && insertNewRecord(store, building, record)) return;
  const address = { collection: record.collection, recordId: record.id };
  // The snapshot holds the record, whatever becomes of this row of it.
  if (building.isDelta) {
    connection.run(
      `UPDATE cache_receipt_insertions SET confirmed_generation_id = @generationId
       WHERE generation_id = @storageId AND collection = @collection AND record_id = @recordId`,
      { ...address, generationId, storageId },
    );
  }
  const staged = storedVersion(store, generationId, record);
  if (staged !== undefined) {
    if (record.revision < expectSqliteNumber(staged, 'revision')) {
      throw new CacheInvariantError('record_revision_regressed');
    }
    if (!isNewerThan(record, staged)) return;
  }
  if (baselineId !== generationId) {
    const baseline = storedVersion(store, baselineId, record);
    if (baseline !== undefined && !isNewerThan(record, baseline)) return;
  }
  for (const id of new Set([generationId, baselineId])) {
    const tombstone = connection.get(
      `SELECT 1 FROM cache_tombstones
       WHERE generation_id = @id AND collection = @collection AND record_id = @recordId AND revision >= @revision`,
      { ...address, id, revision: record.revision },
    );
    if (tombstone !== undefined) throw new CacheInvariantError('stale_resurrection');
  }
  writeRecord(store, generationId, building.scope.organizationId, {
    ...record,
    payloadJson: building.isDelta
      ? store.longTexts.keep(generationId, record.payloadJson)
      : record.payloadJson,
  });
  connection.run(
    `DELETE FROM cache_tombstones
     WHERE generation_id = @generationId AND collection = @collection AND record_id = @recordId`,
    { ...address, generationId },
  );
}

/** The way of nearly every record of a first load. False when anything is known of the record: then all rules count. */
function insertNewRecord(
  { connection }: CacheStore,
  { generationId, scope }: BuildingGeneration,
  record: PreparedRecord,
): boolean {
  const { changes } = connection.run(
    `INSERT INTO cache_records (${RECORD_COLUMNS}) SELECT ${RECORD_VALUES}
     WHERE NOT EXISTS (
       SELECT 1 FROM cache_tombstones
       WHERE generation_id = @generationId AND collection = @collection AND record_id = @id
     ) ON CONFLICT DO NOTHING`,
    { ...record, generationId, organizationId: scope.organizationId },
  );
  return changes === 1;
}

/** By equality alone: a list of generations would cost ten times as much for every record of a refresh. */
const BY_ADDRESS = `FROM cache_records
  WHERE generation_id = @generationId AND collection = @collection AND record_id = @recordId`;

export function storedRecord(
  { connection }: CacheStore,
  generationId: string,
  { collection, recordId }: { readonly collection: string; readonly recordId: string },
): SqliteRow | undefined {
  return connection.get(
    `SELECT revision, updated_at, ${longText('payload_json', 'payload_json')} ${BY_ADDRESS}`,
    { generationId, collection, recordId },
  );
}

/** Its text only when it has the record's own version, and so has to be compared: a template's takes a while to read. */
function storedVersion(
  { connection, longTexts }: CacheStore,
  generationId: string,
  { collection, id: recordId, revision, updatedAt }: PreparedRecord,
): SqliteRow | undefined {
  const row = connection.get(
    `SELECT revision, updated_at,
       CASE WHEN revision = @revision AND updated_at = @updatedAt THEN payload_json END AS payload_json
     ${BY_ADDRESS}`,
    { generationId, collection, recordId, revision, updatedAt },
  );
  const text = row?.['payload_json'];
  return typeof text === 'string' ? { ...row, payload_json: longTexts.textOf(text) } : row;
}

/** Two texts for one version mean that its content changed in place, which only a full refresh can sort out. */
export function isNewerThan(record: PreparedRecord, row: SqliteRow): boolean {
  const order = compareCachedRecordVersions(record, versionOf(row));
  if (order === 0 && record.payloadJson !== expectSqliteText(row, 'payload_json')) {
    throw new CacheInvariantError('equal_revision_changed');
  }
  return order > 0;
}

export function versionOf(row: SqliteRow): Pick<CacheRecord, 'revision' | 'updatedAt'> {
  return { revision: expectSqliteNumber(row, 'revision'), updatedAt: expectSqliteString(row, 'updated_at') };
}

/** Inserts a record, or replaces it whole. */
export function writeRecord(
  { connection }: CacheStore,
  generationId: string,
  organizationId: string,
  record: PreparedRecord,
): void {
  connection.run(
    `INSERT INTO cache_records (${RECORD_COLUMNS}) VALUES (${RECORD_VALUES})
     ON CONFLICT (generation_id, collection, record_id) DO UPDATE SET
       revision = excluded.revision, updated_at = excluded.updated_at, payload_json = excluded.payload_json,
       removal_key = excluded.removal_key`,
    { ...record, generationId, organizationId },
  );
}

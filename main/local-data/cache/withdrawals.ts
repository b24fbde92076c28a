import type { BuildingGeneration, CacheStore } from './store.ts';

// A withdrawal says that a record leaves the published data with the generation that is being built.

export function isWithdrawn(
  { connection }: CacheStore,
  { generationId }: BuildingGeneration,
  collection: string,
  recordId: string,
): boolean {
  const row = connection.get(
    `SELECT 1 FROM cache_withdrawals
     WHERE generation_id = @generationId AND collection = @collection AND record_id = @recordId`,
    { generationId, collection, recordId },
  );
  return row !== undefined;
}

/** False when the record was withdrawn before. */
export function withdrawRecord(
  store: CacheStore,
  building: BuildingGeneration,
  collection: string,
  recordId: string,
): boolean {
  unstageRecord(store, building, collection, recordId);
  const { changes } = store.connection.run(
    `INSERT OR IGNORE INTO cache_withdrawals (generation_id, organization_id, collection, record_id)
     VALUES (@generationId, @organizationId, @collection, @recordId)`,
    {
      generationId: building.generationId,
      organizationId: building.scope.organizationId,
      collection,
      recordId,
    },
  );
  return changes === 1;
}

/** Forgets what the generation itself holds of a record. */
export function unstageRecord(
  { connection }: CacheStore,
  { generationId }: BuildingGeneration,
  collection: string,
  recordId: string,
): void {
  for (const table of ['cache_records', 'cache_tombstones', 'cache_feed_marks']) {
    connection.run(
      `DELETE FROM ${table}
       WHERE generation_id = @generationId AND collection = @collection AND record_id = @recordId`,
      { generationId, collection, recordId },
    );
  }
}

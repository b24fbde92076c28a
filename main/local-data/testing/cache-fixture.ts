/*
 * Gives tests a migrated cache in a fresh in-memory database, along with a fixed scope, a fixed
 * time and a maker of records. A generation is begun, filled with pages and then activated, in
 * that order; publishing does all three in one call. Beginning and activating both look up the
 * active generation themselves, so tests need not pass it along.
 */
import type { CacheRecord } from '../../cloud/cache-protocol.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { SqliteLocalCacheRepository } from '../cache/repository.ts';
import type { SqliteCacheLimits } from '../cache/limits.ts';
import { applyLocalDataMigrations } from '../schema/cache-migrations.ts';
import { SqliteConnection } from '../sqlite/connection.ts';

export const scope = {
  accountId: '11111111-1111-4111-8111-111111111111',
  organizationId: '22222222-2222-4222-8222-222222222222',
};
export const now = '2026-05-01T10:00:00.000Z';

/** A cache in memory, with short ways to the states that tests begin in. */
export class CacheFixture {
  /**
   * Field initializers run before the constructor body, so the connection is there when the
   * migrations need it. They in turn come before the repository that works on their tables.
   */
  readonly connection = SqliteConnection.open(':memory:');
  readonly cache: SqliteLocalCacheRepository;

  constructor(limits?: SqliteCacheLimits) {
    applyLocalDataMigrations(this.connection);
    this.cache = new SqliteLocalCacheRepository(this.connection, limits);
  }

  begin(generationId: string, mode: 'bootstrap' | 'delta' = 'delta'): void {
    const expectedActiveGenerationId = this.cache.activeGeneration(scope)?.id ?? null;
    this.cache.beginGeneration({ scope, generationId, mode, expectedActiveGenerationId, createdAt: now });
  }

  /**
   * The revisions name what each collection is expected to have reached, such as tasks: 1 after a
   * publish of tasks.
   */
  activate(generationId: string, revisions: Readonly<Record<string, number>>, receiptFence = 0): void {
    this.cache.activateGeneration({
      scope,
      generationId,
      expectedActiveGenerationId: this.cache.activeGeneration(scope)?.id ?? null,
      expectedCollectionRevisions: revisions,
      activatedAt: now,
      receiptFence,
    });
  }

  /** Publishes whole collections at revision 1, as the first refresh does. */
  publish(collections: Readonly<Record<string, readonly CacheRecord[]>>, generationId = 'first'): void {
    this.begin(generationId, 'bootstrap');
    // Each collection arrives as a single page that is also its last, even when it has no records.
    for (const [collection, records] of Object.entries(collections)) {
      this.cache.applyFeedBootstrapPage({
        scope,
        generationId,
        collection,
        pageNumber: 1,
        revision: 1,
        records,
        done: true,
      });
    }
    this.activate(generationId, Object.fromEntries(Object.keys(collections).map((name) => [name, 1])));
  }

  /**
   * Reads one page only, so ids beyond the first 200 are left out.
   */
  ids(collection = 'tasks'): readonly string[] {
    return this.cache.listRecords({ scope, collection, after: null, limit: 200 }).records.map(({ id }) => id);
  }
}

/**
 * Records made with the defaults share one updatedAt and differ by id alone.
 */
export function record(id: string, revision = 1, payload: JsonValue = {}, updatedAt = now): CacheRecord {
  return { organizationId: scope.organizationId, id, revision, updatedAt, payload };
}

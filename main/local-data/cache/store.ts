import type { JsonLimits } from '../../support/canonical-json.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import { expectSqliteString } from '../sqlite/row-readers.ts';
import type { SqliteCacheLimits } from './limits.ts';
import type { LongTexts } from './long-texts.ts';

/** What every operation of the cache works on. Scopes that reach them are already normalised. */
export interface CacheStore {
  readonly connection: SqliteConnection;
  readonly limits: SqliteCacheLimits;
  readonly json: JsonLimits;
  readonly longTexts: LongTexts;
}

/** A scope's published data: the active generation, and the generation whose rows hold what it publishes. */
interface ActiveStorage {
  readonly generationId: string;
  readonly storageId: string;
}

/** The generation that a refresh fills, and the one whose rows it will publish into: itself, unless it is a delta. */
export interface BuildingGeneration {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  readonly storageId: string;
  readonly isDelta: boolean;
}

const IS_ACTIVE = `account_id = @accountId AND organization_id = @organizationId AND state = 'active'`;

/** For statements that read a scope's published data: the `storageId` of `activeStorage`. */
export const ACTIVE_STORAGE_ID = `(
  SELECT COALESCE(storage_generation_id, generation_id) FROM cache_generations WHERE ${IS_ACTIVE})`;

export function activeStorage({ connection }: CacheStore, scope: LocalDataScope): ActiveStorage | null {
  const row = connection.get(
    `SELECT generation_id, COALESCE(storage_generation_id, generation_id) AS storage_id FROM cache_generations
     WHERE ${IS_ACTIVE}`,
    { ...scope },
  );
  if (row === undefined) return null;
  return {
    generationId: expectSqliteString(row, 'generation_id'),
    storageId: expectSqliteString(row, 'storage_id'),
  };
}

/** Depth, members and order were settled when the text was stored; only its size is looked at again. */
export function readStoredJson({ json }: CacheStore, text: string): JsonValue {
  if (Buffer.byteLength(text) > json.maximumBytes) {
    throw new RangeError(`JSON exceeds the maximum UTF-8 size of ${json.maximumBytes} bytes.`);
  }
  return JSON.parse(text) as JsonValue;
}

/** Every local change of the published data counts here, so that a projection made before it can be told apart. */
export function advanceDataRevision({ connection }: CacheStore, generationId: string): void {
  connection.run(
    'UPDATE cache_generations SET data_revision = data_revision + 1 WHERE generation_id = @generationId',
    { generationId },
  );
}

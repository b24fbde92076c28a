/*
 * Takes a cache generation from building to active and reads generations back. beginGeneration
 * inserts the building row and, for a delta, copies the checkpoints of the active one; pages are
 * staged after requireBuilding has admitted them; activateGeneration checks the collections,
 * merges or carries over, and swaps the states. A delta shares the storage of the active
 * generation, while a full one keeps its rows under its own id. At both ends the caller names the
 * generation that it believes active, and a mismatch is a conflict.
 */
import {
  assertCanonicalTimestamp,
  assertOpaqueId,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { assertCollection, assertRemoteRevision, rowScope } from '../scope/checks.ts';
import { CacheConflictError, CacheInvariantError } from '../scope/errors.ts';
import type { SqliteRow } from '../sqlite/connection.ts';
import { expectNullableSqliteString, expectSqliteNumber, expectSqliteString } from '../sqlite/row-readers.ts';
import { isComplete, publicCheckpoint, readCheckpoints } from './checkpoints.ts';
import { mergeDelta } from './merge.ts';
import { carryOverlays } from './overlays.ts';
import type { CacheGeneration, GenerationMode } from './records.ts';
import { activeStorage, type BuildingGeneration, type CacheStore } from './store.ts';

export interface BeginGeneration {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  readonly mode: GenerationMode;
  /**
   * Null claims that nothing is active. It is compared with the real state inside the transaction,
   * so a refresh cannot start from data that was replaced in the meantime.
   */
  readonly expectedActiveGenerationId: string | null;
  readonly createdAt: string;
}

export interface ActivateGeneration {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  readonly expectedActiveGenerationId: string | null;
  /** Scope markers included. */
  readonly expectedCollectionRevisions: Readonly<Record<string, number>>;
  readonly activatedAt: string;
  /**
   * Reaches only mergeDelta; a full generation makes no use of it.
   */
  readonly receiptFence?: number | null;
}

const PAGES_NEED_BUILDING = 'Cache pages can be applied only to a building generation.';

export function activeGeneration(store: CacheStore, scope: LocalDataScope): CacheGeneration | null {
  const active = activeStorage(store, scope);
  return active === null ? null : readGeneration(store, scope, active.generationId);
}

export function beginGeneration(store: CacheStore, input: BeginGeneration): CacheGeneration {
  const { scope, generationId, mode, expectedActiveGenerationId, createdAt } = input;
  assertOpaqueId(generationId, 'generationId');
  assertCanonicalTimestamp(createdAt, 'createdAt');
  if (expectedActiveGenerationId !== null) {
    assertOpaqueId(expectedActiveGenerationId, 'expectedActiveGenerationId');
  }
  const { connection } = store;
  connection.transaction(() => {
    // One refresh at a time for an account and organization. A row left by a crash blocks here
    // too, until abandonGeneration deletes it or the refresh is activated.
    if (buildingGenerationId(store, scope) !== null) {
      throw new CacheConflictError('A cache refresh is already building for this organization.');
    }
    const active = activeStorage(store, scope);
    if ((active?.generationId ?? null) !== expectedActiveGenerationId) {
      throw new CacheConflictError('The active cache generation changed before refresh began.');
    }
    if (mode === 'delta' && active === null) {
      throw new CacheConflictError('Delta refresh requires an active cache generation.');
    }
    // Null for a full generation, whose storage column then stays null. A delta takes the storage
    // id of the active one, not its generation id: with A full, delta B stores A, and delta C on
    // top of B stores A again.
    const shared = mode === 'delta' ? active : null;
    connection.run(
      `INSERT INTO cache_generations
         (generation_id, account_id, organization_id, mode, state, source_generation_id, created_at, storage_generation_id)
       VALUES (@generationId, @accountId, @organizationId, @mode, 'building', @source, @createdAt, @storageId)`,
      {
        ...scope,
        generationId,
        mode,
        source: expectedActiveGenerationId,
        createdAt,
        storageId: shared?.storageId ?? null,
      },
    );
    // Ends the callback alone. A full generation begins without checkpoints, and
    // applyFeedBootstrapPage relies on that to recognize a first page.
    if (shared === null) return;
    // The page count and the pending target are not copied, so the delta counts its own pages
    // anew. Collections that the refresh does not touch keep the copied revision and can still
    // pass requireCollections.
    connection.run(
      `INSERT INTO cache_collection_checkpoints
         (generation_id, organization_id, collection, remote_revision, cursor_updated_at, cursor_id, bootstrap_complete)
       SELECT @generationId, organization_id, collection, remote_revision, cursor_updated_at, cursor_id, bootstrap_complete
       FROM cache_collection_checkpoints WHERE generation_id = @source`,
      { generationId, source: shared.generationId },
    );
  });
  return requireGeneration(store, scope, generationId);
}

/** Publishes a finished generation. Readers see the old data or the new, never a mix. */
export function activateGeneration(store: CacheStore, input: ActivateGeneration): CacheGeneration {
  const { scope, generationId, expectedActiveGenerationId, activatedAt, receiptFence = null } = input;
  assertOpaqueId(generationId, 'generationId');
  assertCanonicalTimestamp(activatedAt, 'activatedAt');
  if (receiptFence !== null) assertRemoteRevision(receiptFence, 'receiptFence');
  if (expectedActiveGenerationId !== null) {
    assertOpaqueId(expectedActiveGenerationId, 'expectedActiveGenerationId');
  }
  // Sorted by name so that, of several bad entries, the same one is reported whatever the order of
  // the keys.
  const expected = Object.entries(input.expectedCollectionRevisions).toSorted(([left], [right]) =>
    compareCodeUnits(left, right),
  );
  for (const [collection, revision] of expected) {
    assertCollection(collection);
    assertRemoteRevision(revision, `expectedCollectionRevisions.${collection}`);
  }
  const { connection } = store;
  connection.transaction(() => {
    const building = requireBuilding(
      store,
      scope,
      generationId,
      'Only a building cache generation can be activated.',
    );
    // The active generation may have changed since beginGeneration, for example through
    // purgeGenerations, which retires it.
    const active = activeStorage(store, scope);
    if ((active?.generationId ?? null) !== expectedActiveGenerationId) {
      throw new CacheConflictError('The active cache generation changed before publication.');
    }
    // Comes before anything is merged or retired, so an incomplete set is refused while the
    // published data is still untouched.
    requireCollections(store, generationId, new Map(expected));
    // Activation leaves the storage id as it is, so what a delta staged has to reach the shared
    // storage here. A full generation has rows of its own and takes over just the overlays of the
    // storage that it replaces; with nothing active there are none to carry.
    if (building.isDelta) mergeDelta(store, building, receiptFence);
    else if (active !== null) carryOverlays(store, active.storageId, generationId);
    // The database allows one active generation, so the old one leaves first.
    connection.run(
      `UPDATE cache_generations SET state = 'retired', retired_at = @activatedAt
       WHERE generation_id = @active AND state = 'active'`,
      { active: active?.generationId ?? null, activatedAt },
    );
    // The state in the condition makes this a compare-and-swap: exactly one row must change.
    const { changes } = connection.run(
      `UPDATE cache_generations SET state = 'active', activated_at = @activatedAt
       WHERE generation_id = @generationId AND state = 'building'`,
      { generationId, activatedAt },
    );
    if (changes !== 1) {
      throw new CacheConflictError('Cache generation activation lost its compare-and-swap.');
    }
  });
  store.longTexts.forget(generationId);
  return requireGeneration(store, scope, generationId);
}

/** The unfinished generation of a refresh, also of one that a crash ended. */
export function buildingGenerationId({ connection }: CacheStore, scope: LocalDataScope): string | null {
  const row = connection.get(
    `SELECT generation_id FROM cache_generations
     WHERE account_id = @accountId AND organization_id = @organizationId AND state = 'building'`,
    { ...scope },
  );
  return row === undefined ? null : expectSqliteString(row, 'generation_id');
}

export function requireBuilding(
  { connection }: CacheStore,
  scope: LocalDataScope,
  generationId: string,
  refusal: string = PAGES_NEED_BUILDING,
): BuildingGeneration {
  // Scope and state are part of the lookup, so an id of another organization is refused in the
  // same way as one that is missing, active or retired.
  const row = connection.get(
    `SELECT storage_generation_id FROM cache_generations
     WHERE generation_id = @generationId AND account_id = @accountId AND organization_id = @organizationId
       AND state = 'building'`,
    { ...scope, generationId },
  );
  if (row === undefined) throw new CacheConflictError(refusal);
  // A null storage column means that the generation keeps its rows under its own id. isDelta
  // follows from this and not from the mode column: for B with A stored the result is storage A
  // and true, for A with null it is A and false.
  const storageId = expectNullableSqliteString(row, 'storage_generation_id') ?? generationId;
  return { scope, generationId, storageId, isDelta: storageId !== generationId };
}

/** The generation whose rows hold what this one publishes. */
export function storageId({ connection }: CacheStore, scope: LocalDataScope, generationId: string): string {
  // Unlike requireBuilding this accepts a generation in any state; an unknown id or another scope
  // is a conflict.
  const row = connection.get(
    `SELECT COALESCE(storage_generation_id, generation_id) AS storage_id FROM cache_generations
     WHERE generation_id = @generationId AND account_id = @accountId AND organization_id = @organizationId`,
    { ...scope, generationId },
  );
  if (row === undefined) throw new CacheConflictError('Cache storage is unavailable.');
  return expectSqliteString(row, 'storage_id');
}

function requireCollections(
  store: CacheStore,
  generationId: string,
  expected: ReadonlyMap<string, number>,
): void {
  const checkpoints = readCheckpoints(store, generationId);
  // Equal counts together with a match for each checkpoint make the two sets equal. With a and b
  // expected but a and c present, the counts agree, and c then fails because its expected revision
  // is undefined.
  if (checkpoints.length !== expected.size) throw new CacheInvariantError('collection_set');
  for (const checkpoint of checkpoints) {
    if (!isComplete(checkpoint) || checkpoint.remoteRevision !== expected.get(checkpoint.collection)) {
      throw new CacheInvariantError('collection_incomplete');
    }
  }
}

function requireGeneration(store: CacheStore, scope: LocalDataScope, generationId: string): CacheGeneration {
  const generation = readGeneration(store, scope, generationId);
  // An invariant error and not a conflict, since the callers have just written the row.
  if (generation === null) throw new CacheInvariantError('generation_missing');
  return generation;
}

export function readGeneration(
  store: CacheStore,
  scope: LocalDataScope,
  generationId: string,
): CacheGeneration | null {
  // A generation of another scope gives null, the same as one that does not exist.
  const row = store.connection.get(
    `SELECT * FROM cache_generations
     WHERE generation_id = @generationId AND account_id = @accountId AND organization_id = @organizationId`,
    { ...scope, generationId },
  );
  if (row === undefined) return null;
  return {
    id: generationId,
    dataRevision: expectSqliteNumber(row, 'data_revision'),
    scope: rowScope(row),
    mode: modeOf(row),
    state: stateOf(row),
    sourceGenerationId: expectNullableSqliteString(row, 'source_generation_id'),
    createdAt: expectSqliteString(row, 'created_at'),
    activatedAt: expectNullableSqliteString(row, 'activated_at'),
    retiredAt: expectNullableSqliteString(row, 'retired_at'),
    checkpoints: readCheckpoints(store, generationId).map(publicCheckpoint),
  };
}

function modeOf(row: SqliteRow): GenerationMode {
  const mode = expectSqliteString(row, 'mode');
  // A stored value outside the two modes stops the read instead of passing on as a GenerationMode.
  if (mode !== 'bootstrap' && mode !== 'delta') throw new CacheInvariantError('generation_mode');
  return mode;
}

function stateOf(row: SqliteRow): CacheGeneration['state'] {
  const state = expectSqliteString(row, 'state');
  if (state !== 'building' && state !== 'active' && state !== 'retired') {
    throw new CacheInvariantError('generation_state');
  }
  return state;
}

/*
 * Builds a product local data object for tests on a real in-memory SQLite database. Opening a
 * scope migrates the database, publishes the given rows as one cache generation and builds the
 * stores on that same connection. Refreshes and receipts do no work of their own: they answer with
 * the phase or the function that the test has set. Methods that stand for outside work add a line
 * to a shared call log, so a test can check what was asked and in which order. Each change of
 * phase goes through one publishing method, which derives the generation id from whether a scope
 * is open.
 */
import type { JsonValue } from '../../contracts/values/json.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { AutomationStore } from '../../local-data/automations.ts';
import { SqliteLocalCacheRepository } from '../../local-data/cache.ts';
import { SqliteDeviceStateRepository, type DeviceStateCodec } from '../../local-data/device-state.ts';
import { NAMESPACE_LIMITS } from '../../local-data/runtime/open-scope.ts';
import { applyLocalDataMigrations } from '../../local-data/schema/cache-migrations.ts';
import { SqliteConnection } from '../../local-data/sqlite.ts';
import type {
  CommitTargets,
  LocalDataAccess,
  LocalDataSnapshot,
  ProductLocalData,
} from '../context/local-data.ts';

export const UPDATED = '2026-05-01T09:00:00.000Z';

/** Stores what no version of the product would, as damage or a later version may leave it. */
export const anyForm: DeviceStateCodec<JsonValue> = {
  schemaVersion: 1,
  encode: (value) => value,
  decode: (value) => value,
};

/** A row as the backend serves it. */
export type Row = {
  readonly id: string;
  readonly revision?: number;
  readonly updated_at?: string;
  readonly [column: string]: JsonValue | undefined;
};
export type Rows = Readonly<Record<string, readonly Row[]>>;

/** Local data whose stores are real and whose refreshes a test decides. */
export class TestLocalData implements ProductLocalData {
  readonly #listeners = new ListenerSet<LocalDataSnapshot>();
  readonly calls: string[] = [];
  readonly receipts: CommitTargets[] = [];
  snapshot: LocalDataSnapshot = { phase: 'closed', cacheGenerationId: null, changedAt: UPDATED };
  access: LocalDataAccess | null = null;
  readonly achievementAccess = null;
  /** What the next refresh ends in. */
  refreshesTo: LocalDataSnapshot['phase'] = 'fresh';
  /** What the next receipt does. */
  receipt: () => Promise<{ applied: number; covered: boolean } | null> = async () => ({
    applied: 1,
    covered: true,
  });

  /** Opens the scope with these cloud rows published in its copy. */
  open(scope: LocalDataScope, rows: Rows = {}): LocalDataAccess {
    const connection = SqliteConnection.open(':memory:');
    applyLocalDataMigrations(connection);
    const cache = new SqliteLocalCacheRepository(connection);
    const { organizationId } = scope;
    const generation = { scope, generationId: 'generation-1' };
    cache.beginGeneration({
      ...generation,
      mode: 'bootstrap',
      expectedActiveGenerationId: null,
      createdAt: UPDATED,
    });
    // Tasks and workflows are published even without rows, so a test that gives none still has
    // both collections, empty. The Set keeps a collection that the rows also name from being
    // applied twice.
    const collections = ['tasks', 'workflows', ...Object.keys(rows)];
    for (const collection of new Set(collections)) {
      // One page carries the whole collection: it starts from revision 0, ends at 1 and is marked
      // done. Activation below expects that same revision 1 for each collection, so the two
      // numbers must change together.
      cache.applyPage({
        ...generation,
        collection,
        pageNumber: 1,
        baseRemoteRevision: 0,
        targetRemoteRevision: 1,
        records: (rows[collection] ?? []).map((payload) => ({
          organizationId,
          id: payload.id,
          revision: payload.revision ?? 1,
          updatedAt: payload.updated_at ?? UPDATED,
          payload: payload as JsonValue,
        })),
        tombstones: [],
        nextCursor: null,
        done: true,
      });
    }
    // Activation comes after the last page. No generation was active before, hence the null here
    // and at the beginning.
    cache.activateGeneration({
      ...generation,
      expectedActiveGenerationId: null,
      expectedCollectionRevisions: Object.fromEntries(collections.map((name) => [name, 1])),
      activatedAt: UPDATED,
    });
    const deviceState = new SqliteDeviceStateRepository(connection, undefined, NAMESPACE_LIMITS);
    this.access = { scope, cache, deviceState, automationStore: new AutomationStore(connection) };
    this.publish('fresh');
    return this.access;
  }

  /**
   * Call this after changing the access, not before: the generation id is null or set by what the
   * access is at that moment.
   */
  publish(phase: LocalDataSnapshot['phase']): LocalDataSnapshot {
    const open = this.access !== null;
    this.snapshot = {
      phase,
      cacheGenerationId: open ? 'generation-1' : null,
      collectionRevisions: {},
      changedAt: UPDATED,
    };
    this.#listeners.notify(this.snapshot);
    return this.snapshot;
  }

  subscribe(listener: (snapshot: LocalDataSnapshot) => void): () => void {
    // A new listener hears the current snapshot at once, before it is added, and later ones
    // through the set.
    listener(this.snapshot);
    return this.#listeners.add(listener);
  }

  async activate(scope: LocalDataScope): Promise<void> {
    this.calls.push(`activate ${scope.organizationId}`);
    this.open(scope);
  }

  /**
   * Leaves the stored rows alone. The chosen phase stays in force for later refreshes until a test
   * sets another.
   */
  async refresh(): Promise<LocalDataSnapshot> {
    this.calls.push('refresh');
    return this.publish(this.refreshesTo);
  }

  async applyReceipt(targets: CommitTargets) {
    this.receipts.push(targets);
    return this.receipt();
  }

  async flushLibraryUsage(): Promise<void> {
    this.calls.push('deliver usage');
  }

  notifyAutomationChanged(): void {
    this.calls.push('automations changed');
  }

  notifyPeopleChanged(): void {
    this.calls.push('people changed');
  }

  notifyLibraryUsageChanged(): void {
    this.calls.push('library usage changed');
  }

  async purgeOrganization({ organizationId }: LocalDataScope): Promise<void> {
    this.calls.push(`purge ${organizationId}`);
    // Cleared before publishing, so that the closed snapshot carries no generation id.
    this.access = null;
    this.publish('closed');
  }

  async purgeAccount(accountId: string): Promise<void> {
    this.calls.push(`purge account ${accountId}`);
    this.access = null;
    this.publish('closed');
  }
}

/*
 * Opens all that a scope needs while it is active: the cache database, the stores on it and on the
 * durable connection, the projections and the usage outboxes. The files are put in place first,
 * then the connection is opened, migrated and checked for its authority marker. A cache that
 * proves unusable is set aside and opened once more. Whoever receives the `ActiveScope` owns its
 * cache connection; until then each step that fails closes it.
 */
import type { JsonLimits } from '../../support/canonical-json.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { timestamp } from '../../support/clock.ts';
import { AutomationStore } from '../automations/store.ts';
import { beginFirstLoad, isFirstLoadUnfinished, USUAL_SETTINGS } from '../cache/first-load.ts';
import { SqliteLocalCacheRepository } from '../cache/repository.ts';
import { SqliteDeviceStateRepository, type DeviceStateCodec } from '../device/state-store.ts';
import { DRAFT_LIMITS } from '../device/workflow-drafts.ts';
import { CURRENT_LOCAL_DATA_SCHEMA_VERSION, applyLocalDataMigrations } from '../schema/cache-migrations.ts';
import {
  checkedLocation,
  organizationDirectories,
  prepareOrganizationCacheLocation,
} from '../scope/folders.ts';
import { setDatabaseAside } from '../scope/set-aside.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import { UsageOutboxes } from '../usage/outboxes.ts';
import type { ActiveScope } from './active-scope.ts';
import { prepareCacheInPlace, preserveDeviceState, promoteOlderCache } from './cache-files.ts';
import { isUnusableDatabase } from './errors.ts';
import { ReceiptJournal } from './receipt-journal.ts';
import { RefreshPositionStore } from './refresh-position.ts';
import type { RuntimeServices } from './services.ts';

const limits = (maximumBytes: number, maximumKeys: number): JsonLimits => ({
  maximumBytes,
  maximumKeys,
  maximumDepth: 24,
});

/** Namespaces whose values are larger than device state usually is. */
export const NAMESPACE_LIMITS: ReadonlyMap<string, JsonLimits> = new Map([
  ...DRAFT_LIMITS,
  ['local-search-checkpoints', limits(790_528, 20_000)],
  ['harness-pending-questions', limits(33_554_432, 5_000)],
  ['harness-session-ui', limits(12_582_912, 5_000)],
  ['harness-prompt-snapshots', limits(12_582_912, 5_000)],
  ['chat-task-creation', limits(1_048_576, 20_000)],
  ['task-agent-launches', limits(12_582_912, 20_000)],
  ['shared-workspaces', limits(33_554_432, 200_000)],
  ['project-cloud-copies', limits(67_108_864, 400_000)],
  ['desktop-member-preferences', limits(8_388_608, 25_000)],
  ['product-display', limits(8_388_608, 40_000)],
]);

/** Set by the build that first filled a cache as the member sees it; without it the content cannot be trusted. */
const AUTHORITY = { namespace: 'cache-authority', key: 'desktop-member-v1' };

/**
 * Accepts nothing but `true` at version 1, so no other value can pass for the marker.
 */
const authorityCodec: DeviceStateCodec<true> = {
  schemaVersion: 1,
  encode: (value) => value,
  decode(value, schemaVersion) {
    if (value !== true || schemaVersion !== 1) throw new TypeError('Invalid cache authority marker');
    return value;
  },
};

export async function openScope(
  services: RuntimeServices,
  durable: SqliteConnection,
  scope: LocalDataScope,
  closing: AbortSignal,
): Promise<ActiveScope> {
  const opened = await openUsableCache(services, durable, scope, closing);
  try {
    await services.projections.prepare(scope);
    const { directoryPath } = organizationDirectories(services.cacheRoot, scope);
    return { ...opened, usage: await UsageOutboxes.open(services, scope, directoryPath) };
  } catch (error) {
    // The caller never sees the scope when this fails, so the connection must be closed here.
    // `durable` was handed in and stays open.
    opened.connection.close();
    throw error;
  }
}

/** The cloud has all that a cache holds: one that cannot be read is set aside, and a new one filled. */
export async function setCacheAside(
  { cacheRoot: root }: RuntimeServices,
  scope: LocalDataScope,
): Promise<void> {
  // The same version that `openCache` uses, so the path names the file that could not be opened.
  const schemaVersion = CURRENT_LOCAL_DATA_SCHEMA_VERSION;
  await setDatabaseAside(checkedLocation({ root, scope, schemaVersion }).databasePath);
}

/**
 * `usage` is left out because the outboxes are opened only once the cache is usable.
 */
type OpenCache = Omit<ActiveScope, 'usage'>;

async function openUsableCache(...input: Parameters<typeof openCache>): Promise<OpenCache> {
  try {
    return await openCache(...input);
  } catch (error) {
    // Other errors say nothing against the file, so it stays where it is.
    if (!isUnusableDatabase(error)) throw error;
    const [services, , scope] = input;
    services.report('refresh', error);
    await setCacheAside(services, scope);
    // This second attempt is outside the `try`, so another failure goes to the caller and cannot
    // start a loop.
    return openCache(...input);
  }
}

async function openCache(
  services: RuntimeServices,
  durable: SqliteConnection,
  scope: LocalDataScope,
  closing: AbortSignal,
): Promise<OpenCache> {
  const { cacheRoot: root } = services;
  // The work on files down to `prepareCacheInPlace` comes before this function opens its
  // connection, which then finds the database in its final place.
  await preserveDeviceState(services, durable, organizationDirectories(root, scope).directoryPath);
  const schemaVersion = CURRENT_LOCAL_DATA_SCHEMA_VERSION;
  const location = await prepareOrganizationCacheLocation({ root, scope, schemaVersion });
  await promoteOlderCache(location);
  await prepareCacheInPlace(services, location);
  const connection = services.openConnection(location.databasePath);
  try {
    // A task takes two or three kilobytes and would need a page of its own beside each of the usual ones. The size
    // counts for new files only.
    connection.exec(`PRAGMA page_size = 16384; ${USUAL_SETTINGS}`);
    // Runs after the page size is set, because SQLite fixes that size once the first tables are
    // written.
    applyLocalDataMigrations(connection);
    const cache = new SqliteLocalCacheRepository(connection);
    // This state lives in the cache file, so the marker and the refresh position vanish together
    // with the content they describe. What has to outlive the cache goes through `deviceState` on
    // `durable`.
    const cacheState = new SqliteDeviceStateRepository(connection);
    const position = new RefreshPositionStore(cacheState, scope);
    const address = { scope: { kind: 'organization', scope }, ...AUTHORITY, codec: authorityCodec } as const;
    // The marker is written last. If the purge is interrupted, the marker is still absent and the
    // next opening purges again.
    if (cacheState.get(address) === null) {
      await cache.purgeScope(scope);
      position.forget();
      cacheState.set({ ...address, value: true, updatedAt: timestamp(services.now) });
    }
    cache.clearUnconfirmedOverlays(scope);
    // A generation can exist while its first load was cut short, so both conditions count as a
    // first load.
    const isFirstLoad = cache.activeGeneration(scope) === null || isFirstLoadUnfinished(connection);
    if (isFirstLoad) await beginFirstLoad(connection, services.readBootId);
    const deviceState = new SqliteDeviceStateRepository(durable, undefined, NAMESPACE_LIMITS);
    // `recheckAt` null means that no recheck is due. `comparedAt` 0 lies so far before the present
    // time that the interval does not hold back the first comparison with the feed.
    return {
      scope,
      connection,
      access: { scope, cache, deviceState, automationStore: new AutomationStore(durable) },
      position,
      journal: new ReceiptJournal(),
      closing,
      recheckAt: null,
      comparedAt: 0,
      olderFilesRemoved: false,
      firstLoadFile: isFirstLoad ? location.databasePath : null,
    };
  } catch (error) {
    // `openUsableCache` may move the file next, so no connection may still hold it.
    connection.close();
    throw error;
  }
}

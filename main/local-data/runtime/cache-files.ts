import { readdir, rename } from 'node:fs/promises';
import path from 'node:path';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { ignoreMissing } from '../../support/missing-file.ts';
import { isFirstLoadTorn, isFirstLoadUnfinished } from '../cache/first-load.ts';
import { hasTaskIndexes } from '../cache/task-indexes.ts';
import { importLegacyDeviceState } from '../device/durable.ts';
import { CURRENT_LOCAL_DATA_SCHEMA_VERSION } from '../schema/cache-migrations.ts';
import type { OrganizationCacheLocation } from '../scope/folders.ts';
import { removeDatabase } from '../scope/set-aside.ts';
import { SqliteConnection } from '../sqlite/connection.ts';
import { convertCacheAside } from './cache-conversion.ts';
import { isUnusableDatabase } from './errors.ts';
import type { RuntimeServices } from './services.ts';

const CACHE_FILE = /^cache-v([1-9]\d*)\.sqlite3$/;

/**
 * Takes the device state out of the cache files of a scope before anything can remove them, the newest file first:
 * its values win. A file that cannot be read holds nothing to save.
 */
export async function preserveDeviceState(
  services: RuntimeServices,
  durable: SqliteConnection,
  folder: string,
): Promise<void> {
  const account = path.basename(path.resolve(folder, '..', '..'));
  for (const name of await cacheFiles(folder)) {
    const identity = `${account}/${path.basename(folder)}/${name}`;
    try {
      const source = openCacheFile(services, path.join(folder, name));
      try {
        importLegacyDeviceState(source, durable, identity);
      } finally {
        source.close();
      }
    } catch (error) {
      if (!isUnusableDatabase(error)) throw error;
      services.report('refresh', error);
    }
  }
}

/** Seeds a missing cache database from the newest older one, as a checked copy; the older file stays. */
export async function promoteOlderCache({
  databasePath,
  directoryPath,
}: OrganizationCacheLocation): Promise<void> {
  if ((await lstatIfPresent(databasePath)) !== null) return;
  const [newest] = await cacheFiles(directoryPath);
  if (newest === undefined) return;
  const pending = `${databasePath}.promoting`;
  await removeDatabase(pending);
  try {
    await SqliteConnection.backupDatabase(path.join(directoryPath, newest), pending);
    if (!(await convertCacheAside(pending))) return await removeDatabase(pending);
    await removeDatabase(databasePath);
    await rename(pending, databasePath);
  } catch (error) {
    await removeDatabase(pending).catch(() => undefined);
    // An older file that cannot be read seeds nothing; the first refresh brings everything.
    if (!isUnusableDatabase(error)) throw error;
  }
}

/**
 * Removes a file that may be torn, and brings that of an older build to this one's form: it may look tasks up in other
 * ways, and over many of them its indexes take seconds.
 */
export async function prepareCacheInPlace(
  services: RuntimeServices,
  { databasePath }: OrganizationCacheLocation,
): Promise<void> {
  if ((await lstatIfPresent(databasePath)) === null) return;
  const connection = openCacheFile(services, databasePath);
  let isTorn: boolean;
  let isOlder: boolean;
  try {
    isTorn = await isFirstLoadTorn(connection, services.readBootId);
    isOlder = !isTorn && !hasTaskIndexes(connection);
  } finally {
    connection.close();
  }
  if (isTorn) await removeDatabase(databasePath);
  if (isOlder) await convertCacheAside(databasePath);
}

function openCacheFile({ openConnection }: RuntimeServices, file: string): SqliteConnection {
  const connection = openConnection(file);
  try {
    // Closing it folds the log in, and would wait until the disk has all that the load has written.
    if (isFirstLoadUnfinished(connection)) connection.exec('PRAGMA synchronous = OFF');
    return connection;
  } catch (error) {
    connection.close();
    throw error;
  }
}

/** The scope's plain cache files that this build knows, newest first. */
async function cacheFiles(folder: string): Promise<readonly string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(ignoreMissing);
  return (entries ?? [])
    .filter((entry) => entry.isFile())
    .map(({ name }) => ({ name, version: Number(CACHE_FILE.exec(name)?.[1]) }))
    .filter(({ version }) => version <= CURRENT_LOCAL_DATA_SCHEMA_VERSION)
    .toSorted((left, right) => right.version - left.version)
    .map(({ name }) => name);
}

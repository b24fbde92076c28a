import { readdir, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { importLegacyDeviceState } from '../device/durable.ts';
import { CURRENT_LOCAL_DATA_SCHEMA_VERSION, applyLocalDataMigrations } from '../schema/cache-migrations.ts';
import { cacheDatabaseName, entryAt } from '../scope/folders.ts';
import type { OrganizationCacheLocation } from '../scope/folders.ts';
import { DATABASE_COMPANIONS } from '../scope/superseded-files.ts';
import { SqliteConnection } from '../sqlite/connection.ts';
import { isUnusableDatabase } from './errors.ts';
import type { RuntimeServices } from './services.ts';

const CACHE_FILE = /^cache-v([1-9]\d*)\.sqlite3$/;
const SET_ASIDE_SUFFIX = '.set-aside';

/**
 * Takes the device state out of the cache files of a scope before anything can remove them, the newest file first:
 * its values win. A file that cannot be read holds nothing to save.
 */
export async function preserveDeviceState(
  { openConnection, report }: RuntimeServices,
  durable: SqliteConnection,
  folder: string,
): Promise<void> {
  const account = path.basename(path.resolve(folder, '..', '..'));
  for (const name of await cacheFiles(folder)) {
    const identity = `${account}/${path.basename(folder)}/${name}`;
    try {
      const source = openConnection(path.join(folder, name));
      try {
        importLegacyDeviceState(source, durable, identity);
      } finally {
        source.close();
      }
    } catch (error) {
      if (!isUnusableDatabase(error)) throw error;
      report('refresh', error);
    }
  }
}

/** Seeds a missing cache database from the newest older one, as a checked copy; the older file stays. */
export async function promoteOlderCache(
  { openConnection }: RuntimeServices,
  { databasePath, directoryPath }: OrganizationCacheLocation,
): Promise<void> {
  if ((await entryAt(databasePath)) !== null) return;
  const [newest] = await cacheFiles(directoryPath);
  if (newest === undefined) return;
  const pending = `${databasePath}.promoting`;
  await removeDatabase(pending);
  try {
    await SqliteConnection.backupDatabase(path.join(directoryPath, newest), pending);
    const copy = openConnection(pending);
    try {
      applyLocalDataMigrations(copy);
      const check = copy.get('PRAGMA quick_check');
      if (check?.['quick_check'] !== 'ok') throw new Error('Promoted cache failed integrity check');
      copy.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    } finally {
      copy.close();
    }
    // The log of a database that is gone would be replayed over the new one.
    await removeDatabase(databasePath);
    await rename(pending, databasePath);
  } catch (error) {
    await removeDatabase(pending).catch(() => undefined);
    // An older file that cannot be read seeds nothing; the first refresh brings everything.
    if (!isUnusableDatabase(error)) throw error;
  }
}

/** Opens the cache database. One that this build can never read is set aside, and the cloud fills a new one. */
export async function openCacheDatabase(
  { openConnection, report }: RuntimeServices,
  databasePath: string,
): Promise<SqliteConnection> {
  const open = () => {
    const connection = openConnection(databasePath);
    try {
      applyLocalDataMigrations(connection);
      return connection;
    } catch (error) {
      connection.close();
      throw error;
    }
  };
  try {
    return open();
  } catch (error) {
    if (!isUnusableDatabase(error)) throw error;
    report('refresh', error);
    await removeDatabase(`${databasePath}${SET_ASIDE_SUFFIX}`);
    for (const suffix of ['', ...DATABASE_COMPANIONS]) {
      await rename(`${databasePath}${suffix}`, `${databasePath}${SET_ASIDE_SUFFIX}${suffix}`).catch(
        ignoreMissing,
      );
    }
    return open();
  }
}

/** Removes what was set aside, once a new copy of everything is there. */
export async function removeSetAsideDatabase(directoryPath: string): Promise<void> {
  const name = `${cacheDatabaseName(CURRENT_LOCAL_DATA_SCHEMA_VERSION)}${SET_ASIDE_SUFFIX}`;
  await removeDatabase(path.join(directoryPath, name));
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

async function removeDatabase(file: string): Promise<void> {
  for (const suffix of ['', ...DATABASE_COMPANIONS]) await rm(`${file}${suffix}`, { force: true });
}

function ignoreMissing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT') throw error;
}

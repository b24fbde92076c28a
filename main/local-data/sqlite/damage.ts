import { isDiskFull } from '../../support/disk-full.ts';
import type { SqliteConnection } from './connection.ts';

const SQLITE_CORRUPT = 11;
const SQLITE_FULL = 13;
const SQLITE_NOTADB = 26;
/** With a full disk there is no room for the shared memory of a database that is just being opened. */
const SQLITE_IOERR_SHMSIZE = 4874;

class DamagedDatabaseError extends Error {
  override readonly name = 'DamagedDatabaseError';
}

/** Reads the whole file, or one table of a large one: damage must show before something is stored on top of it. */
export function requireSoundDatabase(connection: SqliteConnection, table?: string): void {
  const found = connection.get(`PRAGMA quick_check(${table ?? 1})`)?.['quick_check'];
  if (found !== 'ok') throw new DamagedDatabaseError(`The database is damaged: ${String(found)}`);
}

/** True when the file is no database any more, or not a whole one. */
export function isDamagedDatabase(error: unknown): boolean {
  if (error instanceof DamagedDatabaseError) return true;
  const code = engineCode(error);
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB;
}

/** True when the disk has no room, whether the engine or the file system says so. */
export function isStorageFull(error: unknown): boolean {
  if (isDiskFull(error) || engineCode(error) === SQLITE_FULL) return true;
  return error instanceof Error && 'errcode' in error && error.errcode === SQLITE_IOERR_SHMSIZE;
}

/** For what can be made again: a full disk leaves it unstored and holds nothing up. */
export function storeIfRoom(store: () => void): void {
  try {
    store();
  } catch (error) {
    if (!isStorageFull(error)) throw error;
  }
}

/** The engine's primary code; the rest of the number tells details. */
function engineCode(error: unknown): number | null {
  return error instanceof Error && 'errcode' in error ? Number(error.errcode) & 0xff : null;
}

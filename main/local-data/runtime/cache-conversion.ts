import { runThread, threadBeside } from '../../support/threads.ts';
import { prepareTaskIndexes } from '../cache/task-indexes.ts';
import { applyLocalDataMigrations } from '../schema/cache-migrations.ts';
import { SqliteConnection } from '../sqlite/connection.ts';
import { requireSoundDatabase } from '../sqlite/damage.ts';
import { isUnusableDatabase } from './errors.ts';

/** Brings a cache file of an older build to this one's form, and proves it sound. */
export function convertCache(file: string): void {
  const connection = SqliteConnection.open(file);
  try {
    applyLocalDataMigrations(connection);
    prepareTaskIndexes(connection);
    requireSoundDatabase(connection);
    connection.emptyLog();
  } finally {
    connection.close();
  }
}

/** The same in a thread, since a large organization's takes seconds. False when the file cannot be used. */
export async function convertCacheAside(file: string): Promise<boolean> {
  const entry = threadBeside(import.meta.url, 'cache-conversion-thread');
  if (entry !== null) return (await runThread(entry, { file })) === 'converted';
  try {
    convertCache(file);
    return true;
  } catch (error) {
    if (!isUnusableDatabase(error)) throw error;
    return false;
  }
}

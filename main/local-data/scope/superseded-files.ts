import { lstat, unlink } from 'node:fs/promises';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { resolveContainedPath } from '../../support/storage-path.ts';
import { cacheDatabaseName, checkedLocation, type ScopeLocation } from './folders.ts';

export interface SupersededCacheRemoval {
  readonly removed: readonly string[];
  readonly bytes: number;
  readonly kept: readonly { readonly name: string; readonly reason: string }[];
}

/** What SQLite keeps beside a database file. */
export const DATABASE_COMPANIONS = ['-wal', '-shm'] as const;

/** Removes the cache files of older schema versions. What cannot be removed is reported and tried again another time. */
export async function removeSupersededOrganizationCaches(
  location: ScopeLocation,
): Promise<SupersededCacheRemoval> {
  const { directories, directoryPath } = checkedLocation(location);
  const removed: string[] = [];
  const kept: { name: string; reason: string }[] = [];
  let bytes = 0;
  for (const directory of directories) {
    const entry = await lstatIfPresent(directory).catch(failureCode);
    if (entry === null) return { removed, bytes, kept };
    if (typeof entry === 'string') return { removed, bytes, kept: [{ name: '.', reason: entry }] };
    if (!entry.isDirectory()) return { removed, bytes, kept: [{ name: '.', reason: 'not_a_directory' }] };
  }
  for (let version = 1; version < location.schemaVersion; version += 1) {
    const database = cacheDatabaseName(version);
    for (const name of [database, ...DATABASE_COMPANIONS.map((suffix) => `${database}${suffix}`)]) {
      const outcome = await removePlainFile(resolveContainedPath(directoryPath, name));
      if (typeof outcome === 'number') {
        removed.push(name);
        bytes += outcome;
      } else if (outcome !== null) {
        kept.push({ name, reason: outcome });
        // A database that stays needs its log.
        if (name === database) break;
      }
    }
  }
  return { removed, bytes, kept };
}

/** Returns the size of what it removed, null when there was nothing, or why the file stays. */
async function removePlainFile(file: string): Promise<number | string | null> {
  try {
    const entry = await lstat(file);
    if (!entry.isFile()) return 'not_a_file';
    await unlink(file);
    return entry.size;
  } catch (error) {
    const reason = failureCode(error);
    return reason === 'ENOENT' ? null : reason;
  }
}

function failureCode(error: unknown): string {
  const code = (error as NodeJS.ErrnoException).code;
  return typeof code === 'string' ? code : 'failed';
}

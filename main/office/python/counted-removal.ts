import { chmod, lstat, readdir, rmdir, unlink } from 'node:fs/promises';
import path from 'node:path';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';

const OWNER_WRITE = 0o200;

/** Removes a tree entry by entry, so that it can be stopped, and reports each file's freed bytes. Follows no link. */
export async function removeCounting(
  place: string,
  signal: AbortSignal,
  onFreed: (bytes: number) => void,
): Promise<void> {
  signal.throwIfAborted();
  const entry = await lstat(place);
  // Windows removes a link to a folder as a folder.
  if (entry.isSymbolicLink()) return unlink(place).catch(() => rmdir(place));
  if (entry.isDirectory()) {
    if (!(entry.mode & OWNER_WRITE)) await chmod(place, PRIVATE_FOLDER_MODE);
    for (const name of await readdir(place)) await removeCounting(path.join(place, name), signal, onFreed);
    return removeDespiteMode(place, rmdir, PRIVATE_FOLDER_MODE);
  }
  await removeDespiteMode(place, unlink, PRIVATE_FILE_MODE);
  if (entry.isFile() && entry.nlink <= 1) onFreed(entry.size);
}

async function removeDespiteMode(place: string, remove: (place: string) => Promise<void>, mode: number) {
  await remove(place).catch(async (error: NodeJS.ErrnoException) => {
    if (error.code !== 'EPERM' && error.code !== 'EACCES') throw error;
    await chmod(place, mode);
    await remove(place);
  });
}

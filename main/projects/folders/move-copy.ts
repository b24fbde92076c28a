// The copying half of a move. It only ever creates: nothing is overwritten, and the source is only read.
import {
  constants,
  copyFile,
  lstat,
  mkdir,
  readlink,
  rmdir,
  symlink,
  unlink,
  utimes,
} from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../markers/failures.ts';
import type { MoveItem } from './move-items.ts';

export interface MoveCopy {
  readonly destination: string;
  /** In the order of their creation. */
  readonly created: readonly string[];
}

export interface CopyOptions {
  readonly signal: AbortSignal;
  readonly onProgress: (copied: number, total: number) => void;
}

/** After a failure or a cancellation the destination holds only what it held before. */
export async function copyMoveEntries(
  { source, destination }: { readonly source: string; readonly destination: string },
  items: readonly MoveItem[],
  { signal, onProgress }: CopyOptions,
): Promise<MoveCopy> {
  const created: string[] = [];
  const total = items.filter(({ kind }) => kind !== 'folder').length;
  const ends = (item: MoveItem) => [path.join(source, item.path), path.join(destination, item.path)] as const;
  try {
    let copied = 0;
    onProgress(copied, total);
    for (const item of items) {
      signal.throwIfAborted();
      const [from, to] = ends(item);
      if (item.kind === 'folder') {
        if (await createFolder(to)) created.push(to);
        continue;
      }
      if (item.kind === 'link') await symlink(await readlink(from, 'buffer'), to);
      // Node removes a file that it could not finish.
      else await copyFile(from, to, constants.COPYFILE_EXCL);
      created.push(to);
      if (item.kind === 'file') await copyTimes(from, to);
      copied += 1;
      onProgress(copied, total);
    }
    for (const item of items.filter(({ kind }) => kind === 'file')) {
      const [original, copy] = await Promise.all(ends(item).map((file) => lstat(file)));
      if (!original?.isFile() || original.size !== copy?.size)
        throw new Error("The copy doesn't match the original.");
    }
    return { destination, created };
  } catch (error) {
    await removeMoveCopy({ destination, created });
    throw error;
  }
}

/** Removes as much as it can. A folder that has gained other files meanwhile stays. */
export async function removeMoveCopy({ created }: MoveCopy): Promise<void> {
  for (const place of created.toReversed()) {
    await lstat(place)
      .then((found) => (found.isDirectory() ? rmdir(place) : unlink(place)))
      .catch(() => undefined);
  }
}

/** False when a real folder is there already. */
async function createFolder(folder: string): Promise<boolean> {
  try {
    await mkdir(folder);
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST' && (await lstat(folder)).isDirectory()) return false;
    throw error;
  }
}

async function copyTimes(from: string, to: string): Promise<void> {
  const { atime, mtime } = await lstat(from);
  await utimes(to, atime, mtime);
}

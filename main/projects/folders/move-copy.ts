// The copying half of a move. It only ever creates: nothing is overwritten, and the source is only read.
import type { Stats } from 'node:fs';
import {
  constants,
  copyFile,
  link,
  lstat,
  mkdir,
  readlink,
  rename,
  rm,
  rmdir,
  symlink,
  unlink,
  utimes,
  writeFile,
} from 'node:fs/promises';
import path from 'node:path';
import { sha256 } from '../../support/digest.ts';
import { errorCode } from '../markers/failures.ts';
import { isCopiedAlready, isSameTime, moveItems, type MoveEnds, type MoveItem } from './move-items.ts';

export interface MoveCopy {
  readonly destination: string;
  /** Every path that was made, in that order, with the time that its file was given. */
  readonly created: ReadonlyMap<string, number>;
  /** The version of each file and link that was copied, by its path in the source. */
  readonly versions: ReadonlyMap<string, string>;
}

export interface CopyOptions {
  readonly signal: AbortSignal;
  readonly onProgress: (copied: number, total: number) => void;
}

const versionOf = ({ size, mtimeMs }: Stats) => `${size}:${mtimeMs}`;

/** After a failure or a cancellation the destination holds only what it held before. */
export async function copyMoveEntries(
  ends: MoveEnds,
  items: readonly MoveItem[],
  { signal, onProgress }: CopyOptions,
): Promise<MoveCopy> {
  const { source, destination } = ends;
  const created = new Map<string, number>();
  const versions = new Map<string, string>();
  const total = items.filter(({ kind }) => kind !== 'folder').length;
  try {
    onProgress(0, total);
    for (const item of items) {
      signal.throwIfAborted();
      const [from, to] = [path.join(source, item.path), path.join(destination, item.path)];
      if (item.kind === 'folder') {
        if (await createFolder(to)) created.set(to, 0);
        continue;
      }
      const original = await lstat(from);
      // A move that was killed may have left it.
      await rm(partialPath(to), { force: true });
      if (!(await isCopiedAlready(ends, item))) {
        if (item.kind === 'link') await symlink(await readlink(from, 'buffer'), to);
        else await createCopy(from, to, original);
        created.set(to, original.mtimeMs);
      }
      versions.set(item.path, versionOf(original));
      onProgress(versions.size, total);
    }
    for (const [file, version] of versions) {
      const [original, copy] = await Promise.all([
        lstat(path.join(source, file)),
        lstat(path.join(destination, file)),
      ]);
      if (versionOf(original) !== version || (original.isFile() && original.size !== copy.size))
        throw new Error("The copy doesn't match the original.");
    }
    return { destination, created, versions };
  } catch (error) {
    await removeMoveCopy({ created });
    throw error;
  }
}

/** False when the entry holds something that the copy lacks: it was edited or added since, or its copy is gone. */
export async function isCoveredByCopy(source: string, name: string, copy: MoveCopy): Promise<boolean> {
  for (const item of await moveItems(source, [name])) {
    if (item.kind === 'folder') continue;
    const isUnchanged = versionOf(await lstat(path.join(source, item.path))) === copy.versions.get(item.path);
    if (!isUnchanged || !(await lstat(path.join(copy.destination, item.path)).catch(() => null)))
      return false;
  }
  return true;
}

/** Removes as much as it can. A copy that was edited meanwhile stays, and a folder that has gained other files. */
export async function removeMoveCopy({ created }: Pick<MoveCopy, 'created'>): Promise<void> {
  for (const [place, time] of [...created].toReversed()) {
    await lstat(place)
      .then((found) => {
        if (found.isDirectory()) return rmdir(place);
        return found.isFile() && !isSameTime(found.mtimeMs, time) ? undefined : unlink(place);
      })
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

/** The same for every try, so that the next one finds what a killed one left. */
function partialPath(file: string): string {
  return path.join(path.dirname(file), `.ostrel-move-${sha256(path.basename(file)).slice(0, 16)}.part`);
}

/** A file gets its name only once it is whole. */
async function createCopy(from: string, to: string, { atime, mtime }: Stats): Promise<void> {
  const partial = partialPath(to);
  try {
    await copyFile(from, partial, constants.COPYFILE_EXCL);
    await utimes(partial, atime, mtime);
    await link(partial, to).catch(async (error: unknown) => {
      if (errorCode(error) === 'EEXIST') throw error;
      // This drive has no hard links. A rename would overwrite, so the name is claimed first.
      await writeFile(to, '', { flag: 'wx' });
      await rename(partial, to).catch(async (failure: unknown) => {
        await unlink(to);
        throw failure;
      });
    });
  } finally {
    await unlink(partial).catch(() => undefined);
  }
}

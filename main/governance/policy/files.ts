import type { Stats } from 'node:fs';
import { readdir, readlink, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { isMissing } from '../../support/missing-file.ts';

/** As many as the system itself follows. */
const MAX_LINKS = 40;

export interface PolicyFileSystem {
  realpath(path: string): Promise<string>;
  readlink(path: string): Promise<string>;
  /** Follows links. */
  stat(path: string): Promise<Pick<Stats, 'isDirectory' | 'isFile' | 'isCharacterDevice' | 'nlink'>>;
  entries(path: string): Promise<string[]>;
}

// The promise form of realpath asks the system, which also corrects letter case on macOS.
export const nativeFiles: PolicyFileSystem = {
  realpath: (target) => realpath(target),
  readlink: (target) => readlink(target),
  stat: (target) => stat(target),
  entries: (target) => readdir(target),
};

export const isAccessDenied = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && (error.code === 'EACCES' || error.code === 'EPERM');

/** Joins without normalizing: after a link, ".." leads somewhere else than the text suggests. */
export function joinAsWritten(folder: string, target: string): string {
  return path.isAbsolute(target) ? target : `${folder}${path.sep}${target}`;
}

/** The real path of a file, or the one that it would get if it were written. */
export async function canonicalPath(fs: PolicyFileSystem, target: string, links = 0): Promise<string> {
  try {
    return await fs.realpath(target);
  } catch (error) {
    const parent = path.dirname(target);
    if (!isMissing(error) || parent === target || links > MAX_LINKS) throw error;
    const folder = await canonicalPath(fs, parent, links);
    const place = path.join(folder, path.basename(target));
    // Writing to a dangling link creates the file that it points to.
    const destination = await fs.readlink(place).catch(() => null);
    return destination === null ? place : canonicalPath(fs, joinAsWritten(folder, destination), links + 1);
  }
}

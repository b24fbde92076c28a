import type { Stats } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { folderRefusal } from '../../contracts/product-api/projects/refusals.ts';
import { MAX_PROJECT_FILE_DEPTH } from '../../contracts/product-api/projects/values.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { isInside } from '../../support/contained-path.ts';
import { isPathMissing } from '../../support/missing-file.ts';
import { refuse } from './failures.ts';
import { isEntryName } from './names.ts';

/** Names from the top of a project's folder down to an entry; empty for the folder itself. */
export type EntryPath = readonly string[];

export interface ResolvedEntry {
  /** With every link resolved. */
  readonly location: string;
  readonly isFolder: boolean;
}

export function assertEntryPath(names: EntryPath): void {
  if (names.length > 0 && names.length <= MAX_PROJECT_FILE_DEPTH && names.every(isEntryName)) return;
  throw new ProductBoundaryError('invalid_argument', 'Choose a file or folder inside the project folder.');
}

/** Follows links that stay inside the project's folder, and refuses those that leave it. */
export async function resolveEntry(directory: string, names: EntryPath): Promise<ResolvedEntry> {
  assertEntryPath(names);
  const [root, location] = await Promise.all([
    realpath(directory),
    realpath(path.join(directory, ...names)),
  ]).catch((error: unknown) => {
    throw isPathMissing(error) ? folderRefusal('gone') : folderRefusal('notHere');
  });
  if (!isInside(root, location)) {
    throw folderRefusal('outside');
  }
  const found = await stat(location).catch(refuse('gone'));
  // A pipe or a device is not listed either, and reading one would never end.
  if (entryFacts(found) === null) throw folderRefusal('gone');
  return { location, isFolder: found.isDirectory() };
}

/** Null for what is neither a file nor a folder. */
export function entryFacts(found: Stats) {
  if (!found.isFile() && !found.isDirectory()) return null;
  const year = found.mtime.getUTCFullYear();
  const modifiedAt = year > 0 && year <= 9999 ? found.mtime.toISOString() : null;
  return found.isFile()
    ? { kind: 'file' as const, modifiedAt, size: found.size }
    : { kind: 'folder' as const, modifiedAt, size: null };
}

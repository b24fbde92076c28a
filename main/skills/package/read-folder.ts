/*
 * Reads a folder on disk into a package source, walking it depth first and one entry at a time.
 * The entry list and the byte total are shared by the whole walk, so the limits apply to the
 * package and not to each folder. Each folder is compared with its earlier status once its
 * children are done, and each file must yield exactly the size first seen. The walk stops at the
 * first limit broken, change noticed or cancellation.
 */
import type { BigIntStats, Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { inExactFolder } from '../../support/exact-path.ts';
import { FileChangedError, NoPlainFileError, readUnsharedFile } from '../../support/steady-file.ts';
import { refuse, rethrowAsIo } from './error.ts';
import type { SkillPackageLimits } from './limits.ts';
import type { SkillEntryKind, SkillPackageEntry, SkillPackageSource } from './model.ts';
import { assertExistingPathIsSymlinkFree, requireCanonicalAbsolutePath } from './safe-paths.ts';

/**
 * Device and inode tell whether it is still the same folder, and the two times whether it was
 * altered. They are read as bigint nanoseconds, since millisecond numbers could hide a quick
 * change.
 */
const FOLDER_IDENTITY = ['dev', 'ino', 'mtimeNs', 'ctimeNs'] as const;
const FOLDER_CHANGED = 'Package directory changed while it was being imported.';
const FILE_CHANGED = 'Package file changed while it was being imported.';

interface ReadOptions {
  /** Is asked before each path is used, and refuses by throwing. */
  readonly authorize?: ((place: string) => void) | undefined;
  /** Whether a file or folder of this name is no part of the package. */
  readonly isForeign?: (name: string) => boolean;
}

/** Refuses a folder that changes meanwhile. Links and special files become entries, which validation then refuses. */
export async function readSkillPackageDirectory(
  directory: string,
  limits: SkillPackageLimits,
  signal?: AbortSignal,
  { authorize, isForeign = () => false }: ReadOptions = {},
): Promise<SkillPackageSource> {
  signal?.throwIfAborted();
  requireCanonicalAbsolutePath(directory, 'Skill package directory');
  authorize?.(directory);
  if (!(await assertExistingPathIsSymlinkFree(directory)).isDirectory()) {
    refuse('input_invalid', 'Skill package source must be a directory.');
  }
  const entries: SkillPackageEntry[] = [];
  let totalBytes = 0;

  // Wraps only the file system calls, so refusals raised by the walk itself keep their own code.
  const io = <Value>(work: Promise<Value>) =>
    work.catch((error: unknown) => rethrowAsIo(error, 'Skill package directory could not be read.', signal));
  const overLimit = (message: string) => refuse('archive_limit_exceeded', message);

  async function readEntry(place: string, relative: string): Promise<SkillPackageEntry> {
    // `lstat` describes a link itself instead of following it to its target.
    const status = await io(lstat(place));
    const kind = kindOf(status);
    if (kind !== 'file') return { path: relative, kind };
    const { size } = status;
    // Both limits are tested before the read, so an oversized file is not loaded first.
    if (size > limits.maxFileBytes) overLimit('Skill package file exceeds the reviewed byte limit.');
    totalBytes += size;
    if (totalBytes > limits.maxTotalBytes) overLimit('Skill package exceeds the reviewed total-byte limit.');
    return { path: relative, kind, content: await readRegularFile(place, size, signal), declaredSize: size };
  }

  async function walk(folder: string, segments: readonly string[]): Promise<void> {
    // Taken before the folder is listed; a later snapshot would miss names added or removed in
    // between.
    const before = await io(lstat(folder, { bigint: true }));
    if (!before.isDirectory()) refuse('input_invalid', FOLDER_CHANGED);
    // `readdir` promises no order, so sorting makes the entries come out the same on each system.
    for (const name of (await io(readdir(folder))).toSorted(compareCodeUnits)) {
      signal?.throwIfAborted();
      // Foreign names are dropped before they are authorized, inspected or counted.
      if (isForeign(name)) continue;
      const place = path.join(folder, name);
      const below = [...segments, name];
      authorize?.(place);
      // Also bounds the recursion: with a limit of 32, a name at depth 33 is refused before it is
      // inspected.
      if (below.length > limits.maxPathDepth)
        overLimit('Skill package path exceeds the reviewed depth limit.');
      const entry = await readEntry(place, below.join('/'));
      // `push` returns the new length, so with a limit of 500 the 501st entry is refused.
      if (entries.push(entry) > limits.maxEntries) {
        overLimit('Skill package exceeds the reviewed entry-count limit.');
      }
      // A link to a folder has the kind 'symlink' and is therefore not entered.
      if (entry.kind === 'directory') await walk(place, below);
    }
    // Runs after all children were read, so a change during the descent is noticed too.
    if (!isSameFolder(before, await io(lstat(folder, { bigint: true }))))
      refuse('input_invalid', FOLDER_CHANGED);
  }

  await walk(directory, []);
  signal?.throwIfAborted();
  return { packageName: path.basename(directory), entries };
}

async function readRegularFile(file: string, size: number, signal?: AbortSignal): Promise<Uint8Array> {
  const read = (place: string) => readUnsharedFile(place, size, signal);
  // A file that changed or is no longer plain becomes null and is refused below with the same
  // message as a wrong length. Other failures, cancellation included, go through rethrowAsIo.
  const content = await inExactFolder(file, read).catch((error: unknown) => {
    if (error instanceof FileChangedError || error instanceof NoPlainFileError) return null;
    return rethrowAsIo(error, 'Package file could not be read safely.', signal);
  });
  return content?.byteLength === size ? content : refuse('input_invalid', FILE_CHANGED);
}

function isSameFolder(before: BigIntStats, after: BigIntStats): boolean {
  return after.isDirectory() && FOLDER_IDENTITY.every((field) => before[field] === after[field]);
}

function kindOf(status: Stats): SkillEntryKind {
  if (status.isDirectory()) return 'directory';
  // A count above 1 means that the same bytes have another name, perhaps outside the folder,
  // through which they could change.
  if (status.isFile()) return status.nlink === 1 ? 'file' : 'hardlink';
  if (status.isSymbolicLink()) return 'symlink';
  if (status.isBlockDevice()) return 'block_device';
  if (status.isCharacterDevice()) return 'character_device';
  return status.isFIFO() ? 'fifo' : 'socket';
}

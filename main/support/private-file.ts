import { randomUUID } from 'node:crypto';
import { chmod, constants, mkdir, open, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';

export const PRIVATE_FOLDER_MODE = 0o700;
export const PRIVATE_FILE_MODE = 0o600;

interface PrivateFileOptions {
  /** The temporary file's whole name, where others know it; by default an unused one beside the target. */
  readonly temporaryName?: string;
  readonly signal?: AbortSignal;
  /** Runs when the new content is on the disk and the old file still in place. */
  readonly beforeReplace?: () => Promise<void>;
}

/** Makes a folder that only this user can enter, and its parents. */
export async function ensurePrivateFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  await chmod(folder, PRIVATE_FOLDER_MODE);
}

/**
 * Replaces a file whole: readers see the old content or the new one, never a part, and after a crash the same.
 * The temporary file is created exclusively, so nobody can lay a link in its place.
 */
export async function replacePrivateFile(
  file: string,
  content: string | Uint8Array,
  options: PrivateFileOptions = {},
): Promise<void> {
  const folder = path.dirname(file);
  const temporary = path.join(folder, options.temporaryName ?? `.${path.basename(file)}.${randomUUID()}.tmp`);
  await ensurePrivateFolder(folder);
  // A fixed name may be left from a crash; removing a name follows no link.
  if (options.temporaryName !== undefined) await rm(temporary, { force: true });
  try {
    const handle = await open(temporary, 'wx', PRIVATE_FILE_MODE);
    try {
      await handle.writeFile(content);
      await handle.sync();
    } finally {
      await handle.close();
    }
    options.signal?.throwIfAborted();
    await options.beforeReplace?.();
    await rename(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

/** Makes a rename or removal in the folder outlive a power cut. Windows cannot open a folder, and needs no such step. */
export async function flushFolder(folder: string): Promise<void> {
  if (process.getuid === undefined) return;
  const handle = await open(folder, constants.O_RDONLY | constants.O_NOFOLLOW);
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}

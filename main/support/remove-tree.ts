import { chmod, lstat, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { lstatIfPresent } from './link-free-path.ts';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from './private-file.ts';

const MAX_UNSEAL_DEPTH = 8;

/** Removes a folder with everything in it, whatever its names. Links are removed and never followed. */
export async function removeTree(folder: string): Promise<void> {
  const entry = await lstatIfPresent(folder);
  if (entry === null) return;
  await rm(folder, { recursive: entry.isDirectory(), force: true, maxRetries: 3 });
}

/** Removes a tree whose modes forbid that. A virus scanner may hold a file for a moment, hence the retries. */
export async function removeSealedTree(file: string): Promise<void> {
  await unseal(file, 0).catch(() => undefined);
  await rm(file, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
}

async function unseal(file: string, depth: number): Promise<void> {
  const entry = await lstat(file);
  if (entry.isFile()) await chmod(file, PRIVATE_FILE_MODE);
  if (!entry.isDirectory()) return;
  await chmod(file, PRIVATE_FOLDER_MODE);
  if (depth >= MAX_UNSEAL_DEPTH) return;
  await Promise.allSettled((await readdir(file)).map((name) => unseal(path.join(file, name), depth + 1)));
}

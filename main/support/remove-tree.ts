import { lstat, rm } from 'node:fs/promises';

/** Removes a folder with everything in it, whatever its names. Links are removed and never followed. */
export async function removeTree(folder: string): Promise<void> {
  const entry = await lstat(folder).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });
  if (entry === null) return;
  await rm(folder, { recursive: entry.isDirectory(), force: true, maxRetries: 3 });
}

import { open, rm, writeFile } from 'node:fs/promises';
import { PRIVATE_FILE_MODE } from './private-file.ts';

/** For files that are the member's own to share. */
export const ORDINARY_FILE_MODE = 0o644;
/** Who else may read or change such a file is left to the member's umask. */
export const UMASK_FILE_MODE = 0o666;

/** True for the failure of making something where there is something already. */
export function isTaken(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === 'EEXIST';
}

/** For the `catch` of such an operation: ignores what is there and rethrows any other failure. */
export function ignoreTaken(error: unknown): void {
  if (!isTaken(error)) throw error;
}

/** Creates a file where nothing is yet, not even a link, and flushes it. A failure leaves no part of it. */
export async function writeNewFile(
  file: string,
  content: Uint8Array | Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
  signal?: AbortSignal,
  mode = PRIVATE_FILE_MODE,
): Promise<void> {
  signal?.throwIfAborted();
  const handle = await open(file, 'wx', mode);
  try {
    await writeFile(handle, content, { signal });
    await handle.sync();
    await handle.close();
  } catch (error) {
    await handle.close().catch(() => undefined);
    await rm(file, { force: true }).catch(() => undefined);
    signal?.throwIfAborted();
    throw error;
  }
}

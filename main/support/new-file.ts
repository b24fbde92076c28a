import { open, rm, writeFile } from 'node:fs/promises';
import { PRIVATE_FILE_MODE } from './private-file.ts';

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

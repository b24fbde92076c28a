import { createHash } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { PRIVATE_FILE_MODE } from '../../support/private-file.ts';

/** Writes a private file, with `check` before each chunk. Not flushed: no copy outlives its process. */
export async function writeCopy(
  file: string,
  chunks: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  check: () => void,
): Promise<{ readonly byteSize: number; readonly digest: string }> {
  const hash = createHash('sha256');
  let byteSize = 0;
  async function* counted() {
    for await (const chunk of chunks) {
      check();
      hash.update(chunk);
      byteSize += chunk.length;
      yield chunk;
    }
  }
  await writeFile(file, counted(), { flag: 'wx', mode: PRIVATE_FILE_MODE });
  return { byteSize, digest: hash.digest('hex') };
}

import { randomUUID } from 'node:crypto';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';

/** Cloud copies leave files with this ending out. */
export const UNFINISHED_ENDING = '.ostrel-download';

/** An unused name beside a file. It leaves the file's own name out, which may be as long as names can be. */
export function temporaryBeside(file: string): string {
  return path.join(path.dirname(file), `.${randomUUID()}${UNFINISHED_ENDING}`);
}

/** Readers see the old file or the whole new one. A stream is written piece by piece. */
export async function writeAtomically(
  destination: string,
  content: string | Uint8Array | AsyncIterable<Uint8Array>,
) {
  await mkdir(path.dirname(destination), { recursive: true });
  const temporary = temporaryBeside(destination);
  try {
    await writeFile(temporary, content, { flag: 'wx', flush: true });
    await rename(temporary, destination);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

import { access, readdir, readFile } from 'node:fs/promises';
import { isMissing } from '../../support/missing-file.ts';

/** Returns the fallback for a missing file; every other failure passes on. */
export async function unlessMissing<Value, Fallback>(work: Promise<Value>, fallback: Fallback) {
  try {
    return await work;
  } catch (error) {
    if (isMissing(error)) return fallback;
    throw error;
  }
}

export const readIfPresent = (file: string) => unlessMissing(readFile(file, 'utf8'), undefined);

export const namesIn = async (folder: string) =>
  (await unlessMissing(readdir(folder), [] as string[])).toSorted();

/** Follows links, so a link to nowhere does not exist. */
export const exists = (file: string) =>
  access(file).then(
    () => true,
    () => false,
  );

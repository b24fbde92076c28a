import { lstat, mkdir, open, readFile } from 'node:fs/promises';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';

export const SETTLED_FILE_MODE = 0o400;
export const SETTLED_FOLDER_MODE = 0o500;

/** The files are not what was published. Whoever meets this must not use any of them. */
export class ProjectionIntegrityError extends Error {
  override readonly name = 'ProjectionIntegrityError';
  readonly code = 'projection_integrity_failed';
}

export async function requireFolder(folder: string): Promise<void> {
  if ((await lstat(folder)).isDirectory()) return;
  throw new ProjectionIntegrityError('Projection storage contains a non-directory or symlink.');
}

/** Returns the file's size. */
export async function requireFile(file: string): Promise<number> {
  const entry = await lstat(file);
  if (entry.isFile()) return entry.size;
  throw new ProjectionIntegrityError('Projection storage contains a non-file or symlink.');
}

export async function ensureFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  await requireFolder(folder);
}

/** The text of a plain file. A longer one than expected is refused unread. */
export async function readBounded(file: string, maximumBytes: number, refusal: string): Promise<string> {
  if ((await requireFile(file)) > maximumBytes) throw new ProjectionIntegrityError(refusal);
  return readFile(file, 'utf8');
}

/** A new file, on the disk itself when this answers. */
export async function writeExclusiveDurable(file: string, text: string): Promise<void> {
  const handle = await open(file, 'wx', PRIVATE_FILE_MODE);
  try {
    await handle.writeFile(text);
    await handle.sync();
  } finally {
    await handle.close();
  }
}

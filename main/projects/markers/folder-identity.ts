import { access, constants, lstat, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { isPathMissing } from '../../support/missing-file.ts';
import { WorkspaceFileError } from './failures.ts';

const MOUNT_POINTS = new Set(['/Volumes', '/media', '/mnt', '/run/media']);
/** These hold one folder for each user, and the volumes below that. */
const USER_MOUNT_POINTS = new Set(['/media', '/run/media']);

const positiveNumber = z.string().regex(/^[1-9]\d*$/);

/** What a folder keeps when it is renamed or moved on its volume, and a copy of it does not have. */
export const DirectoryIdentitySchema = z.object({
  device: z.string().regex(/^\d+$/),
  inode: positiveNumber,
  birthtime: positiveNumber.exactOptional(),
});
export type DirectoryIdentity = z.infer<typeof DirectoryIdentitySchema>;

export function sameDirectoryIdentity(recorded: DirectoryIdentity, found: DirectoryIdentity | null): boolean {
  if (found === null || recorded.device !== found.device || recorded.inode !== found.inode) return false;
  return recorded.birthtime === undefined || recorded.birthtime === found.birthtime;
}

/** Null on a file system without file numbers or creation times. */
export async function folderIdentity(folder: string): Promise<DirectoryIdentity | null> {
  const [facts, real] = await Promise.all([lstat(folder, { bigint: true }), realpath(folder)]);
  if (!facts.isDirectory() || real !== folder) throw new WorkspaceFileError('invalid_marker');
  if (facts.ino === 0n || facts.birthtimeNs <= 0n) return null;
  return { device: String(facts.dev), inode: String(facts.ino), birthtime: String(facts.birthtimeNs) };
}

/** In nanoseconds; null where the file system keeps none. */
export async function folderCreatedAt(folder: string): Promise<bigint | null> {
  const facts = await lstat(folder, { bigint: true });
  if (!facts.isDirectory()) throw new WorkspaceFileError('invalid_marker');
  return facts.birthtimeNs > 0n ? facts.birthtimeNs : null;
}

export async function assertUsableFolder(folder: string): Promise<void> {
  if (!(await lstat(folder)).isDirectory()) throw new WorkspaceFileError('unavailable');
  await access(folder, constants.R_OK | constants.W_OK | constants.X_OK);
}

/** Whether a missing folder lies on storage that is not attached, so that searching for it is pointless. */
export async function isOffline(folder: string, recorded: DirectoryIdentity | null): Promise<boolean> {
  const parent = path.dirname(folder);
  if (parent === folder) return true;
  try {
    const { dev } = await stat(parent, { bigint: true });
    if (recorded !== null) return String(dev) !== recorded.device;
    return MOUNT_POINTS.has(parent) || USER_MOUNT_POINTS.has(path.dirname(parent));
  } catch (error) {
    return isPathMissing(error) ? isOffline(parent, recorded) : true;
  }
}

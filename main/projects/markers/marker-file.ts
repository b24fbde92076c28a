/*
 * Reads and writes the marker file of one organization in a folder. `markerPath` first settles
 * which of two names applies, and `openMarker` then accepts only a regular, singly linked file of
 * limited size that is still the one seen before opening. A new marker is written straight to its
 * name. A replacement goes to a temporary file beside the old one and is renamed over it, so
 * readers meet either the old text or the new.
 */
import { randomUUID } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { constants, lstat, open, realpath, rename, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { errorCode, WorkspaceFileError, WorkspaceMarkerContentError } from './failures.ts';
import {
  organizationWorkspaceMarker,
  parseWorkspaceMarker,
  SHARED_WORKSPACE_MARKER,
  type WorkspaceMarker,
} from './marker.ts';

const MAX_MARKER_BYTES = 1024 * 1024;
/**
 * Links are refused at opening, and opening a pipe does not block. A flag that the platform does
 * not define adds nothing.
 */
const NO_FOLLOW = (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/** "repair" replaces only a file whose text is no marker. */
export type MarkerWriteMode = 'create' | 'replace' | 'repair';

/** True for anything under that name, a broken link included. */
async function entryExists(entry: string): Promise<boolean> {
  try {
    await lstat(entry);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}

/** The file that this organization uses in the folder, whether it exists or not. */
export async function markerPath(folder: string, organizationHash: string): Promise<string> {
  if (!SHA256_HEX_PATTERN.test(organizationHash)) throw new WorkspaceFileError('invalid_marker');
  const directory = await realpath(folder);
  const own = path.join(directory, organizationWorkspaceMarker(organizationHash));
  const generic = path.join(directory, SHARED_WORKSPACE_MARKER);
  if (await entryExists(own)) return own;
  if (!(await entryExists(generic))) return generic;
  try {
    // When another organization holds the generic name, this one gets the name with its own hash.
    return (await readMarkerFile(generic)).organizationHash === organizationHash ? generic : own;
  } catch (error) {
    // Text that is no marker names no owner, so the generic path is returned and a repair can
    // reach it. Other failures, such as a link under that name, are passed on.
    if (error instanceof WorkspaceMarkerContentError) return generic;
    throw error;
  }
}

export async function readMarkerFile(file: string): Promise<WorkspaceMarker> {
  const { handle } = await openMarker(file, constants.O_RDONLY);
  return parseMarkerText(await handle.readFile('utf8').finally(() => handle.close()));
}

/** "create" fails with the system's EEXIST when another writer came first. */
export async function writeMarker(
  folder: string,
  marker: WorkspaceMarker,
  mode: MarkerWriteMode,
  platform: string,
): Promise<void> {
  // Checks the marker and removes duplicate members before the disk is touched.
  const text = `${JSON.stringify(parseWorkspaceMarker(marker), null, 2)}\n`;
  const file = await markerPath(folder, marker.organizationHash);
  if (mode === 'create') {
    // Whoever may write to the folder must be able to confirm it in the marker.
    const permissions = platform === 'win32' ? null : (await stat(path.dirname(file))).mode & 0o666;
    return writeNewFile(file, text, permissions);
  }
  // Nothing is written through this handle. Asking for write access makes a read-only marker fail,
  // which the rename alone would not do, as it needs rights on the folder only.
  const { handle, identity } = await openMarker(
    file,
    mode === 'repair' ? constants.O_RDWR : constants.O_WRONLY,
  );
  try {
    if (mode === 'repair' && isMarkerText(await handle.readFile('utf8')))
      throw new WorkspaceFileError('unavailable');
  } finally {
    await handle.close();
  }
  const temporary = `${file}.${randomUUID()}.tmp`;
  await writeNewFile(temporary, text, Number(identity.mode) & 0o777);
  try {
    // A file that was exchanged since it was opened is not replaced.
    if (!isSameMarkerFile(await lstat(file, { bigint: true }), identity))
      throw new WorkspaceFileError('unavailable');
    await rename(temporary, file);
  } finally {
    await rm(temporary, { force: true });
  }
}

async function openMarker(file: string, access: number) {
  const identity = await lstat(file, { bigint: true });
  // Compared with itself, the file is tested only for its type, links and size.
  if (!isSameMarkerFile(identity, identity)) throw new WorkspaceFileError('invalid_marker');
  const handle = await open(file, access | NO_FOLLOW);
  try {
    if (isSameMarkerFile(await handle.stat({ bigint: true }), identity)) return { handle, identity };
    throw new WorkspaceFileError('invalid_marker');
  } catch (error) {
    await handle.close();
    throw error;
  }
}

function isSameMarkerFile(now: BigIntStats, seen: BigIntStats): boolean {
  const isSound = now.isFile() && now.nlink === 1n && now.size <= MAX_MARKER_BYTES;
  return isSound && now.dev === seen.dev && now.ino === seen.ino;
}

/** Leaves nothing behind when the write fails half-way. */
async function writeNewFile(file: string, text: string, permissions: number | null): Promise<void> {
  // `wx` fails if the name exists. The call stands outside the `try`, since the clean-up would
  // otherwise delete the file of the writer that came first.
  const handle = await open(file, 'wx', permissions ?? 0o666);
  try {
    try {
      // The process's umask may have cut the mode at opening: 0o664 under a umask of 0o022 becomes
      // 0o644.
      if (permissions !== null) await handle.chmod(permissions);
      await handle.writeFile(text);
      // Flushes the text to disk before the caller can rename the file into place.
      await handle.sync();
    } finally {
      await handle.close();
    }
  } catch (error) {
    await rm(file, { force: true });
    throw error;
  }
}

function parseMarkerText(text: string): WorkspaceMarker {
  try {
    return parseWorkspaceMarker(JSON.parse(text));
  } catch (cause) {
    throw new WorkspaceMarkerContentError({ cause });
  }
}

function isMarkerText(text: string): boolean {
  try {
    parseMarkerText(text);
    return true;
  } catch {
    return false;
  }
}

import { createHash, randomUUID } from 'node:crypto';
import { constants, lstat, open, realpath, rename, rm, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { ignoreMissing } from '../../support/missing-file.ts';
import { PRIVATE_FILE_MODE } from '../../support/private-file.ts';
import { fileIdentity } from '../resources/local-files.ts';
import type { CopyFacts, PreviewBundleRecord } from './record.ts';

const BUFFER_BYTES = 256 * 1024;

/** Throws when the work is no longer wanted. */
export type Check = () => void;

/** A file that must still be what it was when somebody last looked. */
export interface Snapshot extends CopyFacts {
  readonly canonicalPath: string;
}

/** A page and the files that it refers to, each under its virtual path. */
export interface PreviewBundle {
  readonly entryPath: string;
  readonly entries: readonly { readonly path: string; readonly file: string; readonly byteSize: number }[];
}

interface Complaints {
  readonly unsafe: string;
  readonly changed: string;
  readonly bytesChanged: string;
}

export const CONTENT_COMPLAINTS: Complaints = {
  unsafe: 'Unsafe attachment copy',
  changed: 'Attachment copy changed',
  bytesChanged: 'Attachment copy bytes changed',
};
export const PREVIEW_COMPLAINTS: Complaints = {
  unsafe: 'Unsafe preview resource copy',
  changed: 'Preview copy changed',
  bytesChanged: 'Preview copy bytes changed',
};

export function pendingPath(folder: string): string {
  return path.join(folder, `pending-${randomUUID()}`);
}

/** Copies into a new file and returns what is known of the copy. The caller removes a partial one. */
export async function copySnapshot(source: Snapshot, destination: string, check: Check): Promise<CopyFacts> {
  await using target = await open(destination, 'wx', PRIVATE_FILE_MODE);
  const contentSha256 = await readSnapshot(source, 'Attachment source changed', check, target);
  await target.sync();
  const identity = fileIdentity(await target.stat({ bigint: true }));
  return { byteSize: source.byteSize, fileIdentity: identity, contentSha256 };
}

/** Puts a fresh copy in place at once: a reader sees the old file or the new one. */
export async function replaceWithCopy(source: Snapshot, destination: string, check: Check): Promise<void> {
  const pending = pendingPath(path.dirname(destination));
  try {
    const { contentSha256 } = await copySnapshot(source, pending, check);
    if ((source.contentSha256 ?? contentSha256) !== contentSha256) {
      throw new Error(CONTENT_COMPLAINTS.bytesChanged);
    }
    check();
    await rename(pending, destination);
  } finally {
    await rm(pending, { force: true });
  }
}

export async function copyBundle(
  { entryPath, entries }: PreviewBundle,
  folder: string,
  check: Check,
): Promise<PreviewBundleRecord> {
  const resources: PreviewBundleRecord['resources'] = [];
  for (const [index, { path: virtualPath, file, byteSize }] of entries.entries()) {
    const source = await snapshotOf(file);
    if (source?.byteSize !== byteSize) throw new Error(PREVIEW_COMPLAINTS.changed);
    const filename = `preview-${index}`;
    const facts = await copySnapshot(source, path.join(folder, filename), check);
    resources.push({ path: virtualPath, filename, ...facts });
  }
  return { entryPath, resources };
}

/**
 * Verifies a stored copy and returns its present identity. Device and inode numbers change with a remount or
 * a restored backup, so they decide only for a record without a digest.
 */
export async function verifyCopy(place: string, recorded: CopyFacts, complaints: Complaints, check: Check) {
  if ((await realpath(place)) !== place) throw new Error(complaints.unsafe);
  const found = await snapshotOf(place);
  if (found?.byteSize !== recorded.byteSize) throw new Error(complaints.changed);
  if (recorded.contentSha256 === undefined) {
    if (found.fileIdentity !== recorded.fileIdentity) throw new Error(complaints.changed);
  } else if ((await readSnapshot(found, complaints.changed, check)) !== recorded.contentSha256) {
    throw new Error(complaints.bytesChanged);
  }
  return found.fileIdentity;
}

/** True for a plain file, whatever its bytes. A hard link is none: writing to it would change the original. */
export async function isSeparateFile(place: string, original: Snapshot): Promise<boolean> {
  const candidate = await snapshotOf(place).catch(ignoreMissing);
  return candidate ? candidate.fileIdentity !== original.fileIdentity : false;
}

/** True for a file of its own with the same bytes. A hard link is none: writing to it would change the original. */
export async function matchesSnapshot(place: string, original: Snapshot, check: Check): Promise<boolean> {
  const candidate = await snapshotOf(place).catch(ignoreMissing);
  if (candidate?.byteSize !== original.byteSize || candidate.fileIdentity === original.fileIdentity)
    return false;
  const digest = (file: Snapshot) => readSnapshot(file, CONTENT_COMPLAINTS.changed, check);
  return (await digest(candidate)) === (original.contentSha256 ?? (await digest(original)));
}

/** Makes a new name in the folder survive a power cut. Windows cannot open a folder, and needs no such step. */
export async function flushFolder(folder: string): Promise<void> {
  if (path.sep === '\\') return;
  await using handle = await open(folder, 'r');
  await handle.sync();
}

/** Null for anything but a plain file. */
async function snapshotOf(canonicalPath: string): Promise<Snapshot | null> {
  const facts = await lstat(canonicalPath, { bigint: true });
  if (!facts.isFile()) return null;
  return { canonicalPath, byteSize: Number(facts.size), fileIdentity: fileIdentity(facts) };
}

/** Returns the SHA-256 of the bytes, which go to `target` on the way. */
async function readSnapshot(source: Snapshot, changed: string, check: Check, target?: FileHandle) {
  // Without blocking, or a named pipe put in the file's place would hold a thread for good.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  await using file = await open(source.canonicalPath, flags);
  const assertUnchanged = async () => {
    const facts = await file.stat({ bigint: true });
    if (!facts.isFile() || fileIdentity(facts) !== source.fileIdentity) throw new Error(changed);
  };
  await assertUnchanged();
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(Math.min(BUFFER_BYTES, source.byteSize));
  for (let offset = 0; offset < source.byteSize;) {
    check();
    const { bytesRead } = await file.read(
      buffer,
      0,
      Math.min(buffer.length, source.byteSize - offset),
      offset,
    );
    if (bytesRead === 0) throw new Error('Incomplete attachment copy');
    hash.update(buffer.subarray(0, bytesRead));
    await target?.writeFile(buffer.subarray(0, bytesRead));
    offset += bytesRead;
  }
  await assertUnchanged();
  return hash.digest('hex');
}

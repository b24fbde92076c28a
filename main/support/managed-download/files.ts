/*
 * Does the disk work of a pinned download: it prepares folders, measures a partial file, writes
 * and decodes bytes, and hashes the result. The functions share no state, and decodeZstd stores
 * its output through writeFrom, which checks the opened file before changing it. The two error
 * classes steer the installer's clean-up: after an IntegrityError the partial file is deleted,
 * after an UnsafePathError nothing is, since the path may lead to somebody else's files.
 */
import { createHash } from 'node:crypto';
import { constants, lstat, mkdir, open, statfs, type FileHandle } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { createZstdDecompress } from 'node:zlib';
import { capitalized } from '../../contracts/values/text.ts';
import { isDiskFull } from '../disk-full.ts';
import { lstatIfPresent } from '../link-free-path.ts';
import { ignoreTaken } from '../new-file.ts';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from '../private-file.ts';
import { IntegrityError, UnsafePathError } from './errors.ts';

/**
 * Node does not define this flag on Windows; zero then leaves the open flags as they are.
 */
const NO_FOLLOW = constants.O_NOFOLLOW ?? 0;
const SPARE_BYTES = 1024 * 1024;
const READ_BYTES = 1024 * 1024;

export interface PinnedBytes {
  readonly bytes: number;
  readonly sha256: string;
}

/**
 * Expects parents before children: each folder is checked before the next is made inside it, so a
 * link higher in the list stops the work early.
 */
export async function ensureSafeFolders(folders: readonly string[], noun: string): Promise<void> {
  for (const folder of folders) {
    await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE }).catch(ignoreTaken);
    if (!(await lstat(folder)).isDirectory()) throw new UnsafePathError(`Unsafe ${noun} directory`);
  }
}

/** Changes when the file is replaced or rewritten, but not with its mode. Null unless it is a plain file of this size. */
export async function fileIdentity(file: string, bytes: number): Promise<string | null> {
  // Bigint keeps nanosecond times and large inode numbers exact, so two different files do not
  // round to one identity.
  const facts = await lstat(file, { bigint: true }).catch(() => null);
  if (!facts?.isFile() || facts.size !== BigInt(bytes)) return null;
  return [facts.dev, facts.ino, facts.size, facts.mtimeNs].join(':');
}

/**
 * The result is the offset to resume from. A size equal to `maxBytes` is allowed: the installer
 * then skips the transfer and only verifies.
 */
export async function partialSize(file: string, maxBytes: number, noun: string): Promise<number> {
  const facts = await lstatIfPresent(file);
  if (!facts) return 0;
  if (!facts.isFile() || facts.nlink > 1) throw new UnsafePathError(`Unsafe ${noun} file`);
  if (facts.size > maxBytes) throw new IntegrityError(`Oversized partial ${noun}`);
  return facts.size;
}

export async function assertFreeSpace(folder: string, bytes: number): Promise<void> {
  const { bavail, bsize } = await statfs(folder);
  // For 3000 bytes, 1,051,576 must be free. The ENOSPC code makes this look like a disk that
  // filled up during a write.
  if (bavail * bsize < bytes + SPARE_BYTES) {
    throw Object.assign(new Error('Insufficient disk space'), { code: 'ENOSPC' });
  }
}

export async function verifyFile(
  file: string,
  pinned: PinnedBytes,
  noun: string,
  signal: AbortSignal,
): Promise<void> {
  // Facts and digest come from this one handle, so replacing the path meanwhile cannot mix two
  // files.
  const handle = await open(file, constants.O_RDONLY | NO_FOLLOW);
  try {
    const facts = await handle.stat();
    if (!facts.isFile() || facts.nlink !== 1 || facts.size !== pinned.bytes) {
      throw new IntegrityError(`${capitalized(noun)} size mismatch`);
    }
    const digest = createHash('sha256');
    for await (const chunk of handle.createReadStream({ autoClose: false, highWaterMark: READ_BYTES })) {
      signal.throwIfAborted();
      digest.update(chunk as Buffer);
    }
    // Catches an abort during the last chunk, so that a cancellation is not reported as a checksum
    // mismatch.
    signal.throwIfAborted();
    if (digest.digest('hex') !== pinned.sha256)
      throw new IntegrityError(`${capitalized(noun)} checksum mismatch`);
  } finally {
    await handle.close();
  }
}

/** Lets `fill` append to the file from `offset` on, then flushes it. `append` returns the file's new length. */
export async function writeFrom(
  file: string,
  offset: number,
  fill: (append: (chunk: Uint8Array) => Promise<number>) => Promise<void>,
): Promise<void> {
  const handle = await open(file, constants.O_WRONLY | constants.O_CREAT | NO_FOLLOW, PRIVATE_FILE_MODE);
  try {
    const facts = await handle.stat();
    if (!facts.isFile() || facts.nlink !== 1) throw new UnsafePathError('Unsafe download destination');
    // Only now, so that a hard link cannot make this empty somebody else's file.
    await handle.truncate(offset);
    // Advances only after a whole chunk is written, so `fill` must await each append before the
    // next; overlapping calls would write to the same position.
    let length = offset;
    await fill(async (chunk) => {
      await writeWhole(handle, chunk, length);
      return (length += chunk.length);
    });
    await handle.sync();
  } finally {
    await handle.close();
  }
}

async function writeWhole(handle: FileHandle, chunk: Uint8Array, position: number): Promise<void> {
  for (let done = 0; done < chunk.length;) {
    // A write may be short: if 600 of 1000 bytes are taken, the next round writes 400 at `position
    // + 600`.
    const { bytesWritten } = await handle.write(chunk, done, chunk.length - done, position + done);
    if (bytesWritten === 0) throw new Error('The write made no progress');
    done += bytesWritten;
  }
}

export async function decodeZstd(
  source: string,
  target: string,
  maxBytes: number,
  noun: string,
  signal: AbortSignal,
): Promise<void> {
  await writeFrom(target, 0, async (append) => {
    const input = (await open(source, constants.O_RDONLY | NO_FOLLOW)).createReadStream();
    let length = 0;
    const store = async (chunks: AsyncIterable<Buffer>) => {
      for await (const chunk of chunks) {
        // Tested before the append, so the target never grows beyond the limit, however far the
        // source would expand.
        if (length + chunk.length > maxBytes) throw new IntegrityError(`Oversized decoded ${noun}`);
        length = await append(chunk);
      }
    };
    await pipeline(input, createZstdDecompress(), store, { signal }).catch((error: unknown) => {
      // A full disk says nothing against the download.
      if (signal.aborted || error instanceof IntegrityError || isDiskFull(error)) throw error;
      // An IntegrityError makes the installer drop the partial file too, instead of decoding the
      // same bytes again next time.
      throw new IntegrityError(`${capitalized(noun)} could not be decoded`, { cause: error });
    });
  });
}

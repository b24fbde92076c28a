import { createHash } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { constants, lstat, open, type FileHandle } from 'node:fs/promises';

/** One read never holds more of a file than this. */
const READ_BYTES = 64 * 1024;

const IDENTITY = ['size', 'dev', 'ino', 'mtimeNs', 'ctimeNs'] as const;

/** The file is not the one any more that was opened. */
export class FileChangedError extends Error {
  override readonly name = 'FileChangedError';

  constructor(options?: ErrorOptions) {
    super('The file changed while it was being read.', options);
  }
}

/** The path leads to a link, a folder or a device, or to a hard-linked file where that is refused. */
export class NoPlainFileError extends Error {
  override readonly name = 'NoPlainFileError';
  readonly found: 'link' | 'folder' | 'other';

  constructor(found: NoPlainFileError['found']) {
    super('The path leads to no plain file.');
    this.found = found;
  }
}

/** A file that is read more than once and must stay the same all the while: hashed first, for example, then sent. */
export class SteadyFile {
  readonly size: number;
  readonly #handle: FileHandle;
  readonly #identity: BigIntStats;

  private constructor(handle: FileHandle, identity: BigIntStats) {
    this.#handle = handle;
    this.#identity = identity;
    this.size = Number(identity.size);
  }

  /** Opens what lies under the name itself: a link there is refused, one in a parent folder is followed. */
  static async open(path: string): Promise<SteadyFile> {
    const seen = await lstat(path, { bigint: true });
    if (seen.isSymbolicLink()) throw new NoPlainFileError('link');
    if (!seen.isFile()) throw new NoPlainFileError(seen.isDirectory() ? 'folder' : 'other');
    // Not every system can refuse links while opening, so the file must also be the one just seen.
    const handle = await open(
      path,
      constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0),
    );
    try {
      const identity = await handle.stat({ bigint: true });
      if (identity.dev !== seen.dev || identity.ino !== seen.ino) throw new FileChangedError();
      return new SteadyFile(handle, identity);
    } catch (error) {
      await handle.close();
      throw error;
    }
  }

  /** As it was when the file was opened. */
  get status(): BigIntStats {
    return this.#identity;
  }

  currentStatus(): Promise<BigIntStats> {
    return this.#handle.stat({ bigint: true });
  }

  /** The file has a second name somewhere, through which it can be changed or was smuggled in. */
  get isHardLinked(): boolean {
    return this.#identity.nlink !== 1n;
  }

  /** SHA-256 of the whole content. */
  async hash(signal?: AbortSignal): Promise<string> {
    const hash = createHash('sha256');
    for await (const piece of this.pieces(signal)) hash.update(piece);
    return hash.digest('hex');
  }

  /** The content from its beginning. Fails before its end when the file changed meanwhile. */
  async *pieces(signal?: AbortSignal): AsyncGenerator<Uint8Array<ArrayBuffer>, void, undefined> {
    for (let position = 0; position < this.size;) {
      const piece = await this.read(position, Math.min(READ_BYTES, this.size - position), signal);
      position += piece.byteLength;
      if (position === this.size) await this.assertUnchanged();
      yield piece;
    }
    if (this.size === 0) await this.assertUnchanged();
  }

  async read(position: number, length: number, signal?: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
    const inside = [position, length].every((number) => Number.isSafeInteger(number) && number >= 0);
    if (!inside || position + length > this.size) throw new RangeError('Read outside the checked file.');
    const bytes = new Uint8Array(length);
    for (let filled = 0; filled < length;) {
      signal?.throwIfAborted();
      const { bytesRead } = await this.#handle.read(bytes, filled, length - filled, position + filled);
      if (bytesRead === 0) throw new FileChangedError();
      filled += bytesRead;
    }
    return bytes;
  }

  async assertUnchanged(): Promise<void> {
    const now = await this.currentStatus().catch((cause: unknown) => {
      throw new FileChangedError({ cause });
    });
    if (IDENTITY.some((field) => now[field] !== this.#identity[field])) throw new FileChangedError();
  }

  async close(): Promise<void> {
    await this.#handle.close().catch(() => undefined);
  }
}

/** Tells whether a file is still the one it was, without reading it; null for one that is not there. */
export async function fileIdentity(path: string): Promise<string | null> {
  const status = await lstat(path, { bigint: true }).catch(() => null);
  return status && identityOf(status);
}

export function identityOf(status: BigIntStats): string {
  return IDENTITY.map((field) => status[field]).join(':');
}

/** The whole of a small plain file, or null when it is larger than the limit. Fails as `SteadyFile` does. */
export function readSteadyFile(path: string, maxBytes: number, signal?: AbortSignal): Promise<Buffer | null> {
  return readWhole(path, maxBytes, signal, true);
}

/** As `readSteadyFile`, and a file with a second hard link counts as a link. */
export function readUnsharedFile(
  path: string,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<Buffer | null> {
  return readWhole(path, maxBytes, signal, false);
}

async function readWhole(
  path: string,
  maxBytes: number,
  signal: AbortSignal | undefined,
  allowsHardLinks: boolean,
) {
  const file = await SteadyFile.open(path);
  try {
    if (file.isHardLinked && !allowsHardLinks) throw new NoPlainFileError('link');
    if (file.size > maxBytes) return null;
    const bytes = await file.read(0, file.size, signal);
    await file.assertUnchanged();
    return Buffer.from(bytes.buffer);
  } finally {
    await file.close();
  }
}

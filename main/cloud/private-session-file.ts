import { randomUUID } from 'node:crypto';
import { constants, type Stats } from 'node:fs';
import { lstat, mkdir, open, unlink } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { PRIVATE_FOLDER_MODE, replacePrivateFile } from '../support/private-file.ts';

export const MAX_PRIVATE_FILE_BYTES = 262_144;

/** Absent on systems without user ids, which then have no owner or mode to check and no folder to flush. */
const currentUser = () => process.getuid?.();

/** One small file with secrets: this user's alone, behind no link, and replaced whole. Callers keep their calls apart. */
export class PrivateSessionFile {
  readonly #file: string;
  readonly #folder: string;

  constructor(file: string) {
    if (file === '' || path.resolve(file) !== file) throw new TypeError('Session path must be absolute.');
    this.#file = file;
    this.#folder = path.dirname(file);
  }

  /** Null when there is no file. */
  async read(): Promise<Uint8Array | null> {
    return unlessMissing(async () => {
      assertOwnFolder(await lstat(this.#folder));
      assertOwnFile(await lstat(this.#file));
      const handle = await open(this.#file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
      try {
        // The name may mean another file by now.
        const facts = await handle.stat();
        assertOwnFile(facts);
        assertSize(facts.size);
        const buffer = Buffer.alloc(MAX_PRIVATE_FILE_BYTES + 1);
        let size = 0;
        for (let read = -1; read !== 0 && size < buffer.length; size += read) {
          read = (await handle.read(buffer, size, buffer.length - size, size)).bytesRead;
        }
        assertSize(size);
        return buffer.subarray(0, size);
      } finally {
        await handle.close();
      }
    });
  }

  async write(bytes: Uint8Array): Promise<void> {
    assertSize(bytes.byteLength);
    await mkdir(this.#folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    assertOwnFolder(await lstat(this.#folder));
    await unlessMissing(async () => assertOwnFile(await lstat(this.#file)));
    await replacePrivateFile(this.#file, bytes, {
      temporaryName: `${path.basename(this.#file)}.${randomUUID()}.tmp`,
    });
    await this.#flushFolder();
  }

  /** Removes the name whatever it stands for, since a file that others can read is the last to be left behind. */
  async clear(): Promise<void> {
    await unlessMissing(async () => {
      assertOwnFolder(await lstat(this.#folder));
      await unlink(this.#file);
      await this.#flushFolder();
    });
  }

  async #flushFolder(): Promise<void> {
    if (currentUser() === undefined) return;
    const handle = await open(this.#folder, constants.O_RDONLY | constants.O_NOFOLLOW);
    try {
      await handle.sync();
    } finally {
      await handle.close();
    }
  }
}

async function unlessMissing<Value>(work: () => Promise<Value>): Promise<Value | null> {
  try {
    return await work();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

function isOwn({ uid }: Stats): boolean {
  const user = currentUser();
  return user === undefined || uid === user;
}

function assertOwnFolder(facts: Stats): void {
  if (!facts.isDirectory() || !isOwn(facts)) throw new Error('unsafe_session_directory');
}

function assertOwnFile(facts: Stats): void {
  const closed = currentUser() === undefined || (facts.mode & 0o077) === 0;
  if (!facts.isFile() || facts.nlink !== 1 || !isOwn(facts) || !closed)
    throw new Error('unsafe_session_file');
}

function assertSize(size: number): void {
  if (size < 1 || size > MAX_PRIVATE_FILE_BYTES) throw new Error('invalid_session_file');
}

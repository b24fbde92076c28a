import { randomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import { lstat, unlink } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { isMissing } from './missing-file.ts';
import { flushFolder, replacePrivateFile } from './private-file.ts';
import { readSteadyFile } from './steady-file.ts';

export type PrivateRecordProblem =
  | 'invalid'
  | 'read-failed'
  | 'write-failed'
  | 'unsafe-directory'
  | 'unsafe-file';

interface PrivateRecordOptions {
  readonly maxBytes: number;
  /** A file with secrets is refused unless it has one name and is this user's alone, and a write outlives a power cut. */
  readonly holdsSecrets?: boolean;
  /** Makes the error that the file's owner throws for a problem. */
  readonly fail: (problem: PrivateRecordProblem, cause?: unknown) => Error;
}

/** A small file of one record: behind no link, of bounded size and replaced whole. Callers keep their calls apart. */
export class PrivateRecordFile {
  readonly #file: string;
  readonly #folder: string;
  readonly #options: PrivateRecordOptions;

  constructor(file: string, options: PrivateRecordOptions) {
    this.#file = file;
    this.#folder = path.dirname(file);
    this.#options = options;
  }

  /** Null when there is no file. */
  async read(): Promise<Buffer | null> {
    const { maxBytes, holdsSecrets, fail } = this.#options;
    if (holdsSecrets) await this.#assertSafeFolder('read-failed');
    const facts = await this.#attempt('read-failed', () => lstat(this.#file));
    if (facts === undefined) return null;
    if (!this.#isSafeFile(facts)) throw fail(holdsSecrets ? 'unsafe-file' : 'invalid');
    const bytes = await this.#attempt('read-failed', () => readSteadyFile(this.#file, maxBytes));
    if (bytes === null || bytes?.byteLength === 0) throw fail('invalid');
    return bytes ?? null;
  }

  /** Null when there is no file; `parse` may throw for whatever it does not accept. */
  async readJson<Value>(parse: (value: unknown) => Value): Promise<Value | null> {
    const bytes = await this.read();
    try {
      return bytes && parse(JSON.parse(bytes.toString()));
    } catch (error) {
      throw this.#options.fail('invalid', error);
    }
  }

  async write(content: string | Uint8Array): Promise<void> {
    const { maxBytes, holdsSecrets, fail } = this.#options;
    const size = Buffer.byteLength(content);
    if (size < 1 || size > maxBytes) throw fail('invalid');
    await this.#assertSafeFolder('write-failed');
    const facts = await this.#attempt('write-failed', () => lstat(this.#file));
    if (facts && !this.#isSafeFile(facts)) throw fail('unsafe-file');
    try {
      const temporaryName = `${path.basename(this.#file)}.${randomUUID()}.tmp`;
      await replacePrivateFile(this.#file, content, holdsSecrets ? { temporaryName } : {});
      if (holdsSecrets) await flushFolder(this.#folder);
    } catch (error) {
      throw fail('write-failed', error);
    }
  }

  /** Removes the name whatever it stands for, since a file that others can read is the last to be left behind. */
  async clear(): Promise<void> {
    await this.#assertSafeFolder('write-failed');
    await this.#attempt('write-failed', async () => {
      await unlink(this.#file);
      await flushFolder(this.#folder);
    });
  }

  async #assertSafeFolder(problem: PrivateRecordProblem): Promise<void> {
    const facts = await this.#attempt(problem, () => lstat(this.#folder));
    const isSafe = !facts || (facts.isDirectory() && (!this.#options.holdsSecrets || isOwn(facts)));
    if (!isSafe) throw this.#options.fail('unsafe-directory');
  }

  #isSafeFile(facts: Stats): boolean {
    if (!this.#options.holdsSecrets) return facts.isFile();
    const isClosed = process.getuid === undefined || (facts.mode & 0o077) === 0;
    return facts.isFile() && facts.nlink === 1 && isOwn(facts) && isClosed;
  }

  /** Undefined when the file or its folder is missing. */
  async #attempt<Value>(
    problem: PrivateRecordProblem,
    work: () => Promise<Value>,
  ): Promise<Value | undefined> {
    try {
      return await work();
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw this.#options.fail(problem, error);
    }
  }
}

/** Systems without user ids have no owner to check. */
function isOwn({ uid }: Stats): boolean {
  return uid === (process.getuid?.() ?? uid);
}

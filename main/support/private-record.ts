import { lstat, readFile } from 'node:fs/promises';
import path from 'node:path';
import { ensurePrivateFolder, replacePrivateFile } from './private-file.ts';

export type PrivateRecordProblem =
  | 'invalid'
  | 'read-failed'
  | 'write-failed'
  | 'unsafe-directory'
  | 'unsafe-file';

/** A small file of one record that belongs to this user alone, behind no link and of bounded size. */
export class PrivateRecordFile {
  readonly #file: string;
  readonly #mostBytes: number;
  readonly #fail: (problem: PrivateRecordProblem, cause?: unknown) => Error;

  /** `fail` makes the error that the file's owner throws for a problem. */
  constructor(
    file: string,
    mostBytes: number,
    fail: (problem: PrivateRecordProblem, cause?: unknown) => Error,
  ) {
    this.#file = file;
    this.#mostBytes = mostBytes;
    this.#fail = fail;
  }

  /** Null when there is no file; `parse` may throw for whatever it does not accept. */
  async read<Value>(parse: (value: unknown) => Value): Promise<Value | null> {
    const text = await this.#readText();
    if (text === null) return null;
    try {
      return parse(JSON.parse(text));
    } catch (error) {
      throw this.#fail('invalid', error);
    }
  }

  async write(text: string): Promise<void> {
    const size = Buffer.byteLength(text);
    if (size < 1 || size > this.#mostBytes) throw this.#fail('invalid');
    const unsafe = await this.#findUnsafe().catch((error: unknown) => this.#fail('write-failed', error));
    if (unsafe) throw unsafe;
    try {
      await replacePrivateFile(this.#file, text);
    } catch (error) {
      throw this.#fail('write-failed', error);
    }
  }

  async #readText(): Promise<string | null> {
    try {
      const facts = await inspect(this.#file);
      if (facts === null) return null;
      if (facts.isFile() && facts.size >= 1 && facts.size <= this.#mostBytes) {
        return await readFile(this.#file, 'utf8');
      }
    } catch (error) {
      throw this.#fail('read-failed', error);
    }
    throw this.#fail('invalid');
  }

  async #findUnsafe(): Promise<Error | null> {
    const folder = path.dirname(this.#file);
    if ((await inspect(folder))?.isDirectory() === false) return this.#fail('unsafe-directory');
    await ensurePrivateFolder(folder);
    return (await inspect(this.#file))?.isFile() === false ? this.#fail('unsafe-file') : null;
  }
}

async function inspect(file: string) {
  try {
    return await lstat(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

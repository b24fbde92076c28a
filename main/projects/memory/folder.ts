import type { Stats } from 'node:fs';
import { constants, lstat, mkdir, open, readdir, rename, rmdir } from 'node:fs/promises';
import path from 'node:path';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { ignoreMissing } from '../../support/missing-file.ts';
import { ignoreTaken, UMASK_FILE_MODE, writeNewFile } from '../../support/new-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { writeAtomically } from '../atomic-write.ts';

const NO_LINK_NO_WAIT = (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/**
 * A folder below a trusted root, in which no operation follows a link: others write there too, and a link could lead
 * anywhere on this computer. Reading finds nothing behind a link; writing through one fails. Paths use "/".
 */
export class LinkFreeFolder {
  readonly #root: string;
  readonly #base: readonly string[];

  constructor(root: string, relative = '') {
    this.#root = root;
    this.#base = relative.split('/').filter(Boolean);
  }

  within(relative: string): LinkFreeFolder {
    return new LinkFreeFolder(this.#root, this.#names(relative).join('/'));
  }

  /** Null for what is missing, is a link or lies behind one. */
  async status(relative: string): Promise<Stats | null> {
    let found: Stats | null = null;
    let place = this.#root;
    for (const name of this.#names(relative)) {
      place = path.join(place, name);
      found = await lstatIfPresent(place);
      if (found === null || found.isSymbolicLink()) return null;
    }
    return found;
  }

  /** The names of its plain files, or of its real folders, by character code. */
  async list(relative: string, kind: 'files' | 'folders'): Promise<string[]> {
    if (this.#names(relative).length > 0 && (await this.status(relative)) === null) return [];
    const entries = await readdir(this.#locate(relative), { withFileTypes: true }).catch(ignoreMissing);
    return (entries ?? [])
      .filter((entry) => (kind === 'files' ? entry.isFile() : entry.isDirectory()))
      .map(({ name }) => name)
      .toSorted();
  }

  /** The beginning of a plain file, in one read; null when there is none. */
  async read(relative: string, maxBytes: number) {
    if (!(await this.status(relative))?.isFile()) return null;
    await using file = await open(this.#locate(relative), constants.O_RDONLY | NO_LINK_NO_WAIT).catch(
      ignoreMissing,
    );
    if (!file) return null;
    const { size, mtimeMs } = await file.stat();
    const { buffer, bytesRead } = await file.read({
      buffer: Buffer.alloc(Math.min(size, maxBytes)),
      position: 0,
    });
    const bytes = buffer.subarray(0, bytesRead);
    return { bytes, text: new TextDecoder().decode(bytes), isWhole: bytesRead === size, modifiedAt: mtimeMs };
  }

  /** Creates the folders on the way. Without a mode the file is replaced as a whole. */
  async write(relative: string, content: string | Uint8Array, mode?: 'append' | 'create') {
    await this.makeFolder(path.posix.dirname(relative));
    const place = this.#locate(relative);
    // Windows cannot refuse a link while opening.
    if ((await lstatIfPresent(place))?.isSymbolicLink()) throw linkInTheWay();
    if (mode === undefined) return writeAtomically(place, content);
    if (mode === 'create') return writeNewFile(place, Buffer.from(content), undefined, UMASK_FILE_MODE);
    const flags = constants.O_WRONLY | constants.O_CREAT | constants.O_APPEND | NO_LINK_NO_WAIT;
    await using file = await open(place, flags);
    await file.writeFile(content);
  }

  async makeFolder(relative: string): Promise<void> {
    let place = this.#root;
    for (const name of this.#names(relative)) {
      place = path.join(place, name);
      await mkdir(place).catch(ignoreTaken);
      if ((await lstat(place)).isSymbolicLink()) throw linkInTheWay();
    }
  }

  /** Replaces a file at `to`. False when there is no plain file to move. */
  async move(from: string, to: string): Promise<boolean> {
    if (!(await this.status(from))?.isFile()) return false;
    await this.makeFolder(path.posix.dirname(to));
    await rename(this.#locate(from), this.#locate(to));
    return true;
  }

  /** With everything in it. */
  async remove(relative: string): Promise<void> {
    if (await this.status(relative)) await removeTree(this.#locate(relative));
  }

  /** Removes the folder and then each parent below the root, as far as they are empty. */
  async removeWhileEmpty(relative: string): Promise<void> {
    const root = new LinkFreeFolder(this.#root);
    for (let names = this.#names(relative); names.length > 0; names = names.slice(0, -1)) {
      if ((await root.status(names.join('/'))) === null) continue;
      const isRemoved = await rmdir(path.join(this.#root, ...names)).then(
        () => true,
        () => false,
      );
      if (!isRemoved) return;
    }
  }

  #names(relative: string): string[] {
    return [...this.#base, ...relative.split('/').filter((name) => name !== '' && name !== '.')];
  }

  #locate(relative: string): string {
    return path.join(this.#root, ...this.#names(relative));
  }
}

function linkInTheWay(): Error {
  return Object.assign(new Error('A link stands where the project memory keeps its files.'), {
    code: 'ELOOP',
  });
}

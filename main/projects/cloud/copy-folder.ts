import type { Stats } from 'node:fs';
import { lstat, mkdir, readdir, realpath, rename, rm } from 'node:fs/promises';
import nodePath from 'node:path';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { SteadyFile } from '../../support/steady-file.ts';
import { errorCode } from '../markers/failures.ts';
import { isPlainName, isSkipped, joinPath, parentOf } from './copy-names.ts';
import type { LocalFile } from './copy-state.ts';

/** File systems round their times, so a file this young could change again and keep its time. */
export const TIME_RESOLUTION_MS = 2000;
const LEFTOVER_DOWNLOAD = /^\.[0-9a-f-]{36}\.ostrel-download$/;

export type FileContent = Pick<LocalFile, 'sha256' | 'size' | 'mtimeMs'>;

export const looksUnchanged = ({ size, mtimeMs }: Stats, known: FileContent) =>
  size === known.size && mtimeMs === known.mtimeMs;

/** Fails when the file changes while it is read. */
export async function readContent(file: string): Promise<FileContent> {
  const { mtimeMs } = await lstat(file);
  const isSettled = Date.now() - mtimeMs >= TIME_RESOLUTION_MS;
  const steady = await SteadyFile.open(file);
  try {
    return { sha256: await steady.hash(), size: steady.size, mtimeMs: isSettled ? mtimeMs : 0 };
  } finally {
    await steady.close();
  }
}

/** A copy's folder on disk. No path leads out of it, whatever links somebody has put there. */
export class CopyFolder {
  /** Canonical. */
  readonly root: string;

  constructor(root: string) {
    this.root = root;
  }

  /** Fails when the file's folder is missing or lies behind a link. */
  async locate(path: string): Promise<string> {
    const file = nodePath.join(this.root, path);
    const folder = nodePath.dirname(file);
    // Some file systems answer with another case or Unicode form than they were asked in.
    const [real, asked] = [await realpath(folder), folder].map((text) => text.normalize('NFC').toLowerCase());
    if (real !== asked) throw new Error('A link in the project folder leads elsewhere.');
    return file;
  }

  /** Makes each missing folder of the path. Fails where a file or a link stands in the way. */
  async ensureFolder(path: string): Promise<void> {
    let folder = this.root;
    for (const name of path === '' ? [] : path.split('/')) {
      folder = nodePath.join(folder, name);
      const facts = await lstat(folder).catch(() => null);
      if (facts === null) await mkdir(folder);
      else if (!facts.isDirectory()) throw new Error('A file stands where the project has a folder.');
    }
  }

  isFree(path: string): Promise<boolean> {
    return lstat(nodePath.join(this.root, path)).then(
      () => false,
      (error: unknown) => errorCode(error) === 'ENOENT',
    );
  }

  /** Reads the content only when size or time differ. A file that cannot be read counts as changed. */
  async isUnchanged(path: string, known: FileContent): Promise<boolean> {
    try {
      const file = await this.locate(path);
      const facts = await lstat(file);
      if (!facts.isFile() || facts.size !== known.size) return false;
      return looksUnchanged(facts, known) || (await readContent(file)).sha256 === known.sha256;
    } catch {
      return false;
    }
  }

  /** Changes the case of a name. Fails where another file has the new one. */
  async respell(path: string, name: string): Promise<void> {
    const [from, to] = [await this.locate(path), await this.locate(joinPath(parentOf(path), name))];
    const [old, taken] = await Promise.all(
      [from, to].map((place) => lstat(place, { bigint: true }).catch(() => null)),
    );
    // A disk that ignores case finds the same file under both.
    if (taken && !(taken.ino === old?.ino && taken.dev === old.dev)) throw new Error('The name is taken.');
    if (old) await rename(from, to);
  }

  /**
   * Every regular file, every folder, those that could not be read, and what has a name that would elsewhere be read as a
   * path. Also clears away what a killed download left.
   */
  async walk(signal?: AbortSignal) {
    const files = new Map<string, Stats>();
    const unreadable: string[] = [];
    const misnamed: string[] = [];
    const folders = new Set(['']);
    for (const folder of folders) {
      signal?.throwIfAborted();
      const directory = nodePath.join(this.root, folder);
      try {
        const entries = await readdir(directory, { withFileTypes: true });
        const kept = entries.filter(({ name }) => !isSkipped(folder, name));
        for (const entry of kept) if (entry.isDirectory()) folders.add(joinPath(folder, entry.name));
        const names = kept.filter((entry) => entry.isFile()).map(({ name }) => name);
        const facts = await Promise.all(names.map((name) => lstatIfPresent(nodePath.join(directory, name))));
        for (const [index, name] of names.entries())
          if (facts[index]) files.set(joinPath(folder, name), facts[index]);
        for (const { name } of entries) {
          if (!isPlainName(name)) misnamed.push(joinPath(folder, name));
          if (LEFTOVER_DOWNLOAD.test(name)) await rm(nodePath.join(directory, name), { force: true });
        }
      } catch {
        unreadable.push(folder);
      }
    }
    return { files, folders, unreadable, misnamed };
  }
}

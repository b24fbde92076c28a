/*
 * Gives the snapshots of one process a private folder under a common root, and removes the folders
 * of processes that have ended. The folder is prepared at the first request, and requests made
 * meanwhile wait for the same promise. The folder's name and the marker inside it both carry the
 * process id, and the cleanup needs them to agree before it deletes.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, realpath, writeFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { isDeepStrictEqual } from 'node:util';
import { isCanonicalPath, statWithoutLinks } from '../../support/link-free-path.ts';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { isProcessAlive } from '../../support/process-alive.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { readUnsharedFile } from '../../support/steady-file.ts';

const OWNED_RUN = /^run-([1-9]\d*)-[\da-f-]{36}$/;
const MARKER_FILE = 'owner.json';
const MAX_MARKER_BYTES = 256;

/**
 * Serves for writing and for comparing, so folders marked in a different shape are not reaped.
 */
const marker = (pid: number) => ({ kind: 'ostrel-browser-preview', version: 1, pid });

/** A folder for snapshots, made at its first use and marked with its process, so that a crash leaves it findable. */
export class BrowserPreviewStorage {
  readonly #root: string;
  readonly #folder: string;
  #prepared: Promise<void> | undefined;
  #closed = false;

  constructor(root: string) {
    this.#root = root;
    this.#folder = path.join(root, `run-${process.pid}-${randomUUID()}`);
  }

  async directory(): Promise<string> {
    if (!this.#closed)
      await (this.#prepared ??= this.#prepare().catch((error: unknown) => this.#retry(error)));
    // Checked again because disposal may have begun during the wait.
    if (this.#closed) throw new Error('Preview storage ended');
    return this.#folder;
  }

  async dispose(): Promise<void> {
    // Set before the first wait, so that no later request starts a new folder.
    this.#closed = true;
    if (!this.#prepared) return;
    await this.#prepared.catch(() => undefined);
    await checkRoot(this.#root);
    await removeTree(this.#folder);
  }

  /** The disk may have been full: the next page tries again. */
  async #retry(error: unknown): Promise<never> {
    // The next attempt uses the same name, and its mkdir would fail on a folder left half made.
    await removeTree(this.#folder).catch(() => undefined);
    this.#prepared = undefined;
    throw error;
  }

  async #prepare(): Promise<void> {
    await checkRoot(this.#root);
    await mkdir(this.#folder, { mode: PRIVATE_FOLDER_MODE });
    const text = JSON.stringify(marker(process.pid));
    await writeFile(path.join(this.#folder, MARKER_FILE), text, { flag: 'wx', mode: PRIVATE_FILE_MODE });
  }
}

/** Removes what ended processes left behind, and nothing that it cannot prove to be that. */
export async function reapBrowserPreviews(root: string): Promise<void> {
  await checkRoot(root);
  for (const name of await readdir(root)) {
    // A name that does not match gives NaN, which the next line skips.
    const pid = Number(OWNED_RUN.exec(name)?.[1]);
    if (!Number.isSafeInteger(pid) || isProcessAlive(pid)) continue;
    await reap(path.join(root, name), pid).catch(() => undefined);
  }
}

async function reap(folder: string, pid: number): Promise<void> {
  if (!(await statWithoutLinks(folder))?.isDirectory()) return;
  const text = await readUnsharedFile(path.join(folder, MARKER_FILE), MAX_MARKER_BYTES);
  // The process id may have been taken by a new process while the marker was read.
  if (isDeepStrictEqual(JSON.parse(String(text)), marker(pid)) && !isProcessAlive(pid))
    await removeTree(folder);
}

async function checkRoot(root: string): Promise<void> {
  if (!isCanonicalPath(root)) throw new Error('Invalid preview storage root');
  await mkdir(root, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  // A root that is reached through a link has another real path and is refused.
  if ((await realpath(root)) !== root) throw new Error('Unsafe preview storage root');
}

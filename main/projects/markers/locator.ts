/*
 * Walks folders from a stack that outlives each call, so that the search of a whole computer can
 * be spread over many `locate` calls. The first call for a key builds a walk from the sync folders
 * and the roots. Each call then pops up to one batch of folders, lists them, notes those that hold
 * a marker name and pushes their subfolders. Later calls with the same key resume that walk, and
 * another key or `restart` replaces it. Calls must not overlap, because they would share one
 * stack.
 */
import path from 'node:path';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { listFolder } from './drive-access.ts';
import { workspaceFileFailure, type WorkspaceFailureReason } from './failures.ts';
import { isWorkspaceMarkerName } from './marker.ts';
import type { MarkerSearchResult } from './search.ts';

const BATCH_SIZE = 10_000;
const MAX_FOLDERS = 100_000;
const MAX_FOUND = 1000;
const PROGRESS_STEP = 100;
const SKIPPED_NAMES = new Set(
  `node_modules,library,windows,system,applications,appdata,programdata,program files,program files (x86),
system volume information,bin,sbin,lib,libexec,etc,dev,proc,sys,boot,var`.split(/,\n?/),
);

export interface LocatorOutcome extends MarkerSearchResult {
  readonly foldersChecked: number;
  readonly complete: boolean;
  /** A limit has ended the search for good. */
  readonly limited: boolean;
}

export interface LocateRequest {
  /** The same key goes on where the last call stopped. */
  readonly key: string;
  readonly restart?: boolean;
  readonly signal?: AbortSignal;
  readonly onProgress?: (foldersChecked: number) => void;
}

interface LocatorOptions {
  readonly roots: readonly string[];
  /** Searched first, also where they lie below a skipped folder. */
  readonly syncFolders: () => Promise<readonly string[]>;
  readonly batchSize?: number;
  readonly scheduler?: Scheduler;
}

interface Walk {
  readonly key: string;
  readonly syncFolders: readonly string[];
  readonly pending: string[];
  /**
   * Holds only folders that were listed under their real path, so failed and linked ones are
   * absent from the progress count.
   */
  readonly visited: Set<string>;
  readonly found: string[];
  reason: WorkspaceFailureReason | null;
  limited: boolean;
}

export function locatorRoots(home: string, platform: string): string[] {
  if (platform !== 'win32') return [home, path.posix.parse(home).root];
  return [home, ...Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => `${letter}:\\`)];
}

/** Searches the whole computer for markers, depth first and in batches. Callers run one call at a time. */
export class WorkspaceMarkerLocator {
  readonly #options: Required<LocatorOptions>;
  #walk: Walk | null = null;

  constructor({ batchSize = BATCH_SIZE, scheduler = systemScheduler, ...sources }: LocatorOptions) {
    if (!isWholeNumberWithin(batchSize, 1, Infinity)) throw new RangeError('Invalid locator batch');
    this.#options = { ...sources, batchSize, scheduler };
  }

  /** Rejects only with the signal's reason, and loses no progress then. */
  async locate({ key, restart, signal, onProgress }: LocateRequest): Promise<LocatorOutcome> {
    // If the signal aborts during the start, the assignment does not happen and the former walk
    // stays in place.
    if (restart || this.#walk?.key !== key) this.#walk = await this.#start(key, signal);
    const walk = this.#walk;
    const { pending, visited } = walk;
    let reported = visited.size;
    // Counts popped folders, skipped and unreadable ones too, so a batch of 4 may add fewer than 4
    // to `visited`.
    for (let taken = 0; taken < this.#options.batchSize && !walk.limited; taken += 1) {
      signal?.throwIfAborted();
      const folder = pending.pop();
      if (folder === undefined) break;
      if (!isBelowSkipped(folder, walk.syncFolders)) await this.#visit(walk, folder, signal);
      if (visited.size - reported < PROGRESS_STEP) continue;
      reported = visited.size;
      onProgress?.(reported);
    }
    onProgress?.(visited.size);
    const { reason, limited } = walk;
    const complete = pending.length === 0 && !limited;
    return { foldersChecked: visited.size, directories: [...walk.found], complete, limited, reason };
  }

  async #start(key: string, signal: AbortSignal | undefined): Promise<Walk> {
    const syncFolders = await this.#options.syncFolders().catch(() => []);
    signal?.throwIfAborted();
    // `pop` takes from the end, so the reversed list yields the sync folders first and then the
    // roots in their order.
    const pending = [...syncFolders, ...this.#options.roots].toReversed();
    return { key, syncFolders, pending, visited: new Set(), found: [], reason: null, limited: false };
  }

  async #visit(walk: Walk, folder: string, signal: AbortSignal | undefined): Promise<void> {
    if (walk.visited.has(folder)) return;
    const [read] = await Promise.allSettled([listFolder(folder, this.#options.scheduler)]);
    // The listing is dropped on an abort, so the folder goes back on the stack and the next call
    // begins with it.
    if (signal?.aborted) walk.pending.push(folder);
    signal?.throwIfAborted();
    if (read.status === 'rejected') {
      const reason = workspaceFileFailure(read.reason);
      // A missing root is no failure, because `locatorRoots` names all 26 drive letters whether
      // they are in use or not. A root without permission is reported, while a refused folder
      // further down is passed over.
      const isRootAtFault = reason !== 'missing' && this.#options.roots.includes(folder);
      if (reason === 'unavailable' || isRootAtFault) walk.reason ??= reason;
      return;
    }
    // A folder whose real path differs was reached through a link or another spelling, and is
    // neither counted nor entered. A null listing ends here too.
    if (read.value?.real !== folder) return;
    const { entries } = read.value;
    walk.visited.add(folder);
    if (entries.some(({ name }) => isWorkspaceMarkerName(name))) walk.found.push(folder);
    const children = entries.filter((entry) => entry.isDirectory() && !isSkipped(entry.name));
    // Tested before the children are pushed. Once it is true they are dropped, and later calls
    // with this key take nothing more from the stack.
    walk.limited =
      walk.pending.length + children.length > MAX_FOLDERS ||
      walk.visited.size >= MAX_FOLDERS ||
      walk.found.length >= MAX_FOUND;
    if (walk.limited) walk.reason = 'unavailable';
    else {
      // Sorted and then pushed backwards, `a` and `b` come off the stack as `a`, what lies below
      // `a`, and then `b`.
      const paths = children.map(({ name }) => path.join(folder, name)).toSorted();
      for (const child of paths.toReversed()) walk.pending.push(child);
    }
  }
}

function isSkipped(name: string): boolean {
  return /^[.$]|\.app$/.test(name) || SKIPPED_NAMES.has(name.toLowerCase());
}

/** "var" is never entered, but a root may lie below it. */
function isBelowSkipped(folder: string, syncFolders: readonly string[]): boolean {
  const syncFolder = syncFolders.find(
    (root) => folder === root || folder.startsWith(`${root}/`) || folder.startsWith(`${root}\\`),
  );
  // With the sync folder `/h/Library/Drive`, the folder `/h/Library/Drive/e` leaves `/e`, so
  // `Library` is not tested. Without a matching sync folder, the whole path is.
  const names = folder.slice(syncFolder?.length ?? 0).split(/[/\\]/);
  return names.some((name) => isSkipped(name) && name.toLowerCase() !== 'var');
}

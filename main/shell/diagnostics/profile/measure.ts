/*
 * Walks the data folder and adds up the number, size and age of its files, in total and by area,
 * with a few special counts beside them. One scanner serves one measurement: it reads the root,
 * then walks each top-level folder in turn, and both steps go through the same folder reader. The
 * entry count and the start time are shared by the whole walk, so the limits hold for all areas
 * together. Unreadable folders and vanished files are passed over, and the reason tells how the
 * walk ended.
 */
import { lstat, opendir, realpath } from 'node:fs/promises';
import path from 'node:path';
import type { HostSystem } from '../../../../platform/ports.ts';
import { profileAreaForFolder, type ProfileArea } from './areas.ts';
import { classifyProfilePath, type ProfileKind } from './place.ts';

const DEFAULT_MAX_ENTRIES = 200_000;
const DEFAULT_MAX_WALL_MS = 60_000;
const STAT_BATCH = 32;
/**
 * Sets how many entries opendir buffers at a time; it does not limit how many a folder may hold.
 */
const LISTED_AT_ONCE = 128;

interface ProfileTally {
  files: number;
  bytes: number;
  /**
   * Stays Infinity until a file is counted, so check files before using either time.
   */
  oldestMs: number;
  newestMs: number;
  walkMs: number;
}

export interface ProfileHealth {
  /**
   * An aborted walk counts as 'truncated', like one that met a limit.
   */
  readonly reason: 'completed' | 'truncated' | 'failed';
  /**
   * Null when the path could not be resolved, as for a missing folder.
   */
  readonly profileKind: ProfileKind | null;
  readonly walkMs: number;
  readonly files: number;
  readonly bytes: number;
  readonly counts: Readonly<ProfileCounts>;
  /**
   * Holds only areas for which a top-level folder was met. Files lying directly in the root count
   * in the totals alone, so the areas may add up to less.
   */
  readonly areas: ReadonlyMap<ProfileArea, Readonly<ProfileTally>>;
}

interface ProfileCounts {
  chatFolders: number;
  pythonChat: number;
  pythonShared: number;
  pythonLegacy: number;
  opencodeDatabaseBytes: number;
  opencodeWalBytes: number;
  cacheDatabaseBytes: number;
  attachmentFiles: number;
  attachmentBytes: number;
}

export interface ProfileHealthOptions {
  readonly userDataPath: string;
  readonly appDataPath: string;
  readonly homePath: string;
  readonly platform: HostSystem;
  readonly signal?: AbortSignal;
  readonly maxEntries?: number;
  readonly maxWallMs?: number;
}

/** A file or folder with the lower-case names that lead to it from the data folder. */
interface Place {
  readonly file: string;
  /**
   * Used for matching only, since the lowered names may not open the file where case matters.
   */
  readonly way: readonly string[];
}

/**
 * Keyed by the name of the parent of the counted folder, which may be undefined on a short way.
 */
const PYTHON_KINDS: ReadonlyMap<string | undefined, 'pythonChat' | 'pythonShared' | 'pythonLegacy'> = new Map(
  [
    ['p', 'pythonChat'],
    ['s', 'pythonShared'],
    ['projects', 'pythonLegacy'],
  ],
);

/** How large and how old the data folder has become, which explains many a slow operation. It never fails. */
export async function measureProfileHealth(options: ProfileHealthOptions): Promise<ProfileHealth> {
  const began = performance.now();
  const walk = new ProfileScanner(options);
  await walk.run();
  const profileKind = await classifyProfilePath({ ...options, realPath: realpath }).catch(() => null);
  // Read only after run has ended, because reason is replaced during the walk and would be copied
  // too early.
  const { areas, counts, reason, total } = walk;
  const walkMs = Math.round(performance.now() - began);
  return { reason, profileKind, walkMs, files: total.files, bytes: total.bytes, counts, areas };
}

class ProfileScanner {
  readonly total = createTally();
  readonly areas = new Map<ProfileArea, ProfileTally>();
  readonly counts: ProfileCounts = {
    chatFolders: 0,
    pythonChat: 0,
    pythonShared: 0,
    pythonLegacy: 0,
    opencodeDatabaseBytes: 0,
    opencodeWalBytes: 0,
    cacheDatabaseBytes: 0,
    attachmentFiles: 0,
    attachmentBytes: 0,
  };
  reason: ProfileHealth['reason'] = 'completed';
  readonly #options: ProfileHealthOptions;
  readonly #began = performance.now();
  #entries = 0;

  constructor(options: ProfileHealthOptions) {
    this.#options = options;
  }

  async run(): Promise<void> {
    const { signal, userDataPath } = this.#options;
    const root = path.resolve(userDataPath);
    try {
      // The null area keeps files in the root out of every area. The root is listed in full, or up
      // to a limit, before the first area is walked.
      for (const folder of await this.#readFolder({ file: root, way: [] }, null)) {
        if (this.#isOver()) break;
        await this.#walkArea(folder);
      }
    } catch {
      this.reason = 'failed';
    }
    if (this.reason !== 'completed') return;
    // An abort stops the loops without setting a reason, so it is told here. A walk without
    // entries may mean an empty folder or a missing one, because the reader swallows the error; a
    // last look at the root tells them apart.
    if (signal?.aborted) this.reason = 'truncated';
    else if (this.#entries === 0 && !(await isFolderOrLink(root))) this.reason = 'failed';
  }

  async #walkArea(top: Place): Promise<void> {
    const began = performance.now();
    const area = profileAreaForFolder(top.way[0] ?? '');
    // Several top-level folders can share an area, as Cache and GPUCache do, so a tally that
    // exists is continued.
    const tally = this.areas.get(area) ?? createTally();
    this.areas.set(area, tally);
    const waiting = [top];
    // The list of waiting folders serves as a stack, so depth costs no recursion and the limits
    // are checked before each folder.
    for (let next = waiting.pop(); next && !this.#isOver(); next = waiting.pop()) {
      waiting.push(...(await this.#readFolder(next, tally)));
    }
    tally.walkMs += performance.now() - began;
  }

  #isOver(): boolean {
    const { maxEntries = DEFAULT_MAX_ENTRIES, maxWallMs = DEFAULT_MAX_WALL_MS, signal } = this.#options;
    if (signal?.aborted) return true;
    // With maxEntries 3, three entries are counted and the check before a fourth ends the walk.
    if (this.#entries < maxEntries && performance.now() - this.#began < maxWallMs) return false;
    this.reason = 'truncated';
    return true;
  }

  /** Counts what lies in the folder and answers the folders in it. */
  async #readFolder({ file: folder, way }: Place, area: ProfileTally | null): Promise<readonly Place[]> {
    const folders: Place[] = [];
    let batch: Place[] = [];
    try {
      for await (const entry of await opendir(folder, { bufferSize: LISTED_AT_ONCE })) {
        if (this.#isOver()) break;
        // Links and other special entries use up the limit too, though neither branch below takes
        // them.
        this.#entries += 1;
        const place = {
          file: path.join(folder, entry.name),
          way: [...way, entry.name.toLowerCase()],
        };
        if (entry.isDirectory()) {
          // The listing may be out of date, so a fresh lstat must still show a real folder before
          // it is queued; a link put in its place is not followed.
          if (!(await lstat(place.file).catch(() => null))?.isDirectory()) continue;
          this.#countFolder(place.way);
          folders.push(place);
        } else if (entry.isFile()) {
          batch.push(place);
          // Keeps at most 32 lstat calls running at once: 70 files are looked up as 32, 32 and,
          // after the loop, 6.
          if (batch.length < STAT_BATCH) continue;
          await this.#countFiles(batch, area);
          batch = [];
        }
      }
    } catch {
      // What was found before the folder became unreadable counts.
    }
    // Stands outside the try so that files gathered before an error or a limit still count.
    await this.#countFiles(batch, area);
    return folders;
  }

  #countFolder(way: readonly string[]): void {
    const [first, second, , fourth, , sixth] = way;
    // The exact length counts a chat folder once and not its subfolders:
    // workspaces/default/a/accounts/b/chat/c has seven names and matches, while a folder inside c
    // has eight.
    if (
      way.length === 7 &&
      first === 'workspaces' &&
      second === 'default' &&
      fourth === 'accounts' &&
      sixth === 'chat'
    ) {
      this.counts.chatFolders += 1;
    }
    // Names are read from the end because the home folder may lie at different depths. For
    // harness/opencode/home/.python/p/env the parent is p, so pythonChat rises by one.
    const python = PYTHON_KINDS.get(way.at(-2));
    const inEngineHome = first === 'harness' && second === 'opencode' && way.length >= 6;
    if (python && inEngineHome && way.at(-3) === '.python' && way.at(-4) === 'home') this.counts[python] += 1;
  }

  async #countFiles(batch: readonly Place[], area: ProfileTally | null): Promise<void> {
    // Each failure becomes null in its own place, so one vanished file does not lose the batch and
    // the index still leads to the right way below.
    const facts = await Promise.all(batch.map(({ file }) => lstat(file).catch(() => null)));
    for (const [index, fact] of facts.entries()) {
      if (!fact?.isFile()) continue;
      const bytes = Math.max(fact.size, 0);
      for (const tally of area ? [this.total, area] : [this.total]) {
        tally.files += 1;
        tally.bytes += bytes;
        tally.oldestMs = Math.min(tally.oldestMs, fact.mtimeMs);
        tally.newestMs = Math.max(tally.newestMs, fact.mtimeMs);
      }
      this.#countFile(batch[index]!.way, bytes);
    }
  }

  #countFile(way: readonly string[], bytes: number): void {
    const [first, second] = way;
    const name = way.at(-1) ?? '';
    if (first === 'harness' && name === 'opencode.db') this.counts.opencodeDatabaseBytes += bytes;
    if (first === 'harness' && name === 'opencode.db-wal') this.counts.opencodeWalBytes += bytes;
    if (first === 'collaborative-cache' && name.endsWith('.sqlite3')) this.counts.cacheDatabaseBytes += bytes;
    // The length check leaves out a plain file that is itself named chat-attachments.
    if (first === 'private' && second === 'chat-attachments' && way.length > 2) {
      this.counts.attachmentFiles += 1;
      this.counts.attachmentBytes += bytes;
    }
  }
}

function createTally(): ProfileTally {
  // The infinite starting values let the first file set both times.
  return { files: 0, bytes: 0, oldestMs: Infinity, newestMs: -Infinity, walkMs: 0 };
}

async function isFolderOrLink(file: string): Promise<boolean> {
  const facts = await lstat(file).catch(() => null);
  return facts !== null && (facts.isDirectory() || facts.isSymbolicLink());
}

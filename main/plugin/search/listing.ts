import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import type { SearchCheckpoint } from '../../governance/bridge.ts';
import {
  PolicyPathDeniedError,
  type OstrelToolPolicy,
  type PathInspection,
} from '../../governance/policy.ts';
import { compareKeys } from '../../support/canonical-json.ts';
import { isWithin } from '../../support/contained-path.ts';
import { atExactPath } from '../../support/exact-path.ts';

const MAX_ENTRIES = 50_000;
const ENTRIES_AT_ONCE = 64;

const SKIPPABLE_CODES = new Set([
  'ENOENT',
  'ENOTDIR',
  'EACCES',
  'EPERM',
  'ELOOP',
  'EFBIG',
  'ENOTSUP',
  'EOPNOTSUPP',
]);

export type Candidate = SearchCheckpoint['candidates'][number];

export function newestFirst(left: Candidate, right: Candidate): number {
  // Paths that collate alike must still have an order, or a search could not go on after one of them.
  return (
    right.mtime - left.mtime ||
    compareKeys(left.path, right.path) ||
    (left.path < right.path ? -1 : +(left.path > right.path))
  );
}

/** Costs the search one entry, where any other failure ends it. */
export function isSkippable(error: unknown): boolean {
  if (error instanceof PolicyPathDeniedError) return true;
  return error instanceof Error && 'code' in error && SKIPPABLE_CODES.has(String(error.code));
}

/** An approval of the root covers the boundaries around it, never one inside it. */
export function needsOwnApproval({ approvalBoundaries }: PathInspection, root: string): boolean {
  return approvalBoundaries.some((boundary) => !isWithin(boundary, root));
}

type Entry =
  | { readonly note: string }
  | { readonly path: string; readonly mtime: number; readonly names: readonly string[] | null };

/** The files below one root. Held in memory only: a stored record has room for a few hundred paths. */
export class Listing {
  readonly notes = new Set<string>();
  /** Newest first, once `isComplete`. */
  readonly candidates: Candidate[] = [];
  readonly #root: string;
  readonly #accepts: (relativePath: string) => boolean;
  readonly #queue: string[];
  readonly #seen = new Set<string>();
  #cursor = 0;

  constructor(root: string, accepts: (relativePath: string) => boolean) {
    this.#root = root;
    this.#accepts = accepts;
    this.#queue = [root];
  }

  get entries(): number {
    return this.#cursor;
  }

  get isComplete(): boolean {
    return this.#cursor === this.#queue.length;
  }

  /** Takes the next few entries. After an abort nothing is changed, so that a later slice can go on from here. */
  async advance(policy: OstrelToolPolicy, signal: AbortSignal): Promise<void> {
    const batch = this.#queue.slice(this.#cursor, this.#cursor + ENTRIES_AT_ONCE);
    const entries = await Promise.all(batch.map((place) => this.#look(policy, place)));
    signal.throwIfAborted();
    for (const entry of entries) this.#add(entry);
    this.#cursor += batch.length;
    if (this.isComplete) this.candidates.sort(newestFirst);
  }

  async #look(policy: OstrelToolPolicy, place: string): Promise<Entry> {
    const root = this.#root;
    const unusable = { note: 'Protected, inaccessible, missing or unsupported entries were omitted' };
    // The policy refuses such a name, as it does that of the icon file in many a macOS folder.
    if (/\p{Cc}/u.test(place)) return unusable;
    try {
      const inspection = await policy.inspectPath(place, false);
      if (place !== root && needsOwnApproval(inspection, root)) {
        return { note: 'Unapproved sensitive files or folders were omitted' };
      }
      const { path: actual } = inspection;
      if (!isWithin(root, actual)) return { note: 'Links outside the search root were omitted' };
      if (inspection.directory) {
        const isRepository = actual !== root && path.basename(actual) === '.git';
        const names = isRepository ? [] : await atExactPath(actual, (folder) => readdir(folder));
        return { path: actual, mtime: 0, names };
      }
      const stats = await stat(actual);
      if (!stats.isFile()) return { note: 'Sockets, FIFOs or devices were omitted' };
      return { path: actual, mtime: stats.mtimeMs, names: null };
    } catch (error) {
      if (place === root || !isSkippable(error)) throw error;
      return unusable;
    }
  }

  #add(entry: Entry): void {
    if ('note' in entry) return void this.notes.add(entry.note);
    const { path: actual, mtime, names } = entry;
    if (this.#seen.has(actual)) return;
    this.#seen.add(actual);
    if (names === null) {
      const name = path.relative(this.#root, actual) || path.basename(actual);
      if (this.#accepts(name.replaceAll(path.sep, '/'))) this.candidates.push({ path: actual, mtime });
      return;
    }
    const room = MAX_ENTRIES - this.#queue.length;
    if (names.length > room) this.notes.add(`Traversal reached the ${MAX_ENTRIES}-entry limit`);
    for (const name of names.slice(0, room)) this.#queue.push(path.join(actual, name));
  }
}

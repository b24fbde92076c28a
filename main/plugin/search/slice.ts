/*
 * Carries one file search forward by a bounded step and returns a checkpoint from which another
 * slice can go on. The walk checks pattern and root, completes the listing, then examines
 * candidates in runs and applies the outcomes to a private record. `result` races that walk
 * against the signal: an abort yields the record reached so far, any other failure rejects. File
 * outcomes are applied right after a check of the signal, with no await between, so a late file
 * operation cannot add to a record that was already answered.
 */
import { stat } from 'node:fs/promises';
import type { LocalSearchProgress } from '../../contracts/agents/search-progress.ts';
import { cutWhole, jsonSize } from '../../contracts/values/text.ts';
import type { SearchCheckpoint } from '../../governance/bridge.ts';
import type { OstrelToolPolicy } from '../../governance/policy.ts';
import { raceSignal } from '../../support/wait.ts';
import { examine, type Examined } from './examine.ts';
import { searchGlob } from './glob.ts';
import { Listing, newestFirst, type Candidate } from './listing.ts';
import { MAX_SHOWN_RESULTS } from './output.ts';
import type { MatchingRow, Ripgrep } from './ripgrep.ts';

/**
 * Budget for the whole search, since `bytes` in the checkpoint carries over between slices. These
 * 64 MiB last for about 16 slices that each read their full 4 MiB.
 */
const MAX_SCAN_BYTES = 67_108_864;
const MAX_RESULT_BYTES = 262_144;
const MAX_LINE_LENGTH = 2000;
/** A search is continued at most 63 times, which must be enough for every file that a listing can hold. */
const BATCH_FILES = 10_000;
/**
 * Tested before a file is added, so the last file of a slice may carry it past this limit.
 */
const BATCH_BYTES = 4_194_304;
const MAX_RUN_FILES = 256;
const FILES_AT_ONCE = 8;

export interface SliceOptions {
  readonly policy: OstrelToolPolicy;
  readonly ripgrep: Ripgrep;
  /** Its `candidates` hold only the file that was examined last. */
  readonly checkpoint: SearchCheckpoint;
  /** Carries the listing from one slice to the next; an empty one makes this slice list again. */
  readonly memory: { listing?: Listing };
  readonly timeoutMs: number;
  /** Aborts when the time is up, and with the call. */
  readonly signal: AbortSignal;
  readonly onProgress: (progress: LocalSearchProgress) => void;
  readonly save: (checkpoint: SearchCheckpoint) => Promise<void>;
}

/** As much of one search as fits into one tool call. */
export class SearchSlice {
  /** The record as it stands at the end of the batch, or at the moment of the abort. */
  readonly result: Promise<SearchCheckpoint>;
  /** Later than `result` when a file operation hangs. Never rejects. */
  readonly settled: Promise<unknown>;
  readonly #options: SliceOptions;
  /** Changed only for whole files and never after the abort, so it is always a point to go on from. */
  readonly #record: SearchCheckpoint;
  #resultBytes: number;

  constructor(options: SliceOptions) {
    this.#options = options;
    this.#record = structuredClone(options.checkpoint);
    this.#resultBytes = jsonSize(this.#record.results);
    const { timeoutMs, signal } = options;
    Object.assign(this.#record.progress, { timeoutMs, outcome: 'running', reason: null });
    // Runs up to its first await at once. In a file-name search that includes the first
    // `onProgress` call, before the constructor returns.
    const walk = this.#walk();
    this.settled = walk.catch(() => undefined);
    this.result = raceSignal(walk, signal).then(
      () => this.#stop(this.#endReason()),
      (error: unknown) => (signal.aborted ? this.#stop('deadline') : Promise.reject(error)),
    );
  }

  async #walk(): Promise<void> {
    const { policy, ripgrep, memory, signal } = this.#options;
    const record = this.#record;
    const { pattern, include, contents } = record.query;
    // In a content search `pattern` is a regular expression, so only `include` can filter file
    // names.
    const glob = contents ? include : pattern;
    const accepts = glob === undefined ? () => true : searchGlob(glob);
    if (contents) await ripgrep.assertPattern(pattern, signal);
    const root = await this.#openRoot();

    const listing = (memory.listing ??= new Listing(root, accepts));
    while (!listing.isComplete) {
      this.#publish('enumerating');
      await listing.advance(policy, signal);
      record.progress.entries = listing.entries;
      for (const note of listing.notes) this.#note(note);
    }
    record.enumerated = true;
    record.progress.totalFiles = listing.candidates.length;
    // The place to go on is found by sort order, not by index, so it also works on a fresh listing
    // and when the last examined file is gone.
    const [last] = record.candidates;
    await this.#match(
      root,
      listing.candidates.filter((candidate) => !last || newestFirst(last, candidate) < 0),
    );
  }

  async #openRoot(): Promise<string> {
    const record = this.#record;
    this.#publish('checking_path');
    const { path: root } = await this.#options.policy.inspectPath(record.query.path, false);
    // The kept listing and the last candidate belong to one root, so a continuation must resolve
    // to the same path. `root` is null until a first slice gets past these checks.
    if (record.root !== null && record.root !== root)
      throw new Error('Search root changed. Start a new search.');
    const stats = await stat(root);
    if (!stats.isDirectory() && !stats.isFile())
      throw new Error('Search requires a regular file or directory.');
    if (!record.query.contents && !stats.isDirectory()) throw new Error('glob path must be a directory.');
    // Comes after the last await, so that an abort during `stat` leaves the recorded root
    // untouched.
    this.#options.signal.throwIfAborted();
    Object.assign(record, { root, rootIsFile: stats.isFile() });
    return root;
  }

  async #match(root: string, remaining: readonly Candidate[]): Promise<void> {
    const { ripgrep, signal, save } = this.#options;
    const record = this.#record;
    const byteLimit = record.bytes + BATCH_BYTES;
    let done = 0;
    // Runs start small, so that a search with many early matches reads few files.
    for (let length = 1; done < remaining.length; length = Math.min(length * 2, MAX_RUN_FILES)) {
      // Tested between runs, so a slice can pass the file limit: runs of 1, 2, 4 up to 128 make
      // 255 files, 38 runs of 256 bring 9983, and one more ends at 10,239. Returning here leaves
      // `finished` false, which becomes 'batch_limit'.
      if (done >= BATCH_FILES || record.bytes >= byteLimit) return;
      const run = await this.#examineRun(root, remaining.slice(done, done + length), byteLimit);
      this.#publish('matching');
      const texts = run.map(({ text }) => text);
      const rows = await ripgrep.matchContents(record.query.pattern, texts, signal);
      signal.throwIfAborted();
      for (const [index, file] of run.entries()) {
        this.#apply(file, rows[index] ?? []);
        if (record.finished) return;
      }
      done += run.length;
      // Saving starts with the first run of full length, normally after 511 files. The copy keeps
      // later files out of the record that was handed over.
      if (length === MAX_RUN_FILES && done < remaining.length) await save(structuredClone(record));
    }
    signal.throwIfAborted();
    // Reached at once when no candidate remains, so an empty listing counts as finished.
    record.finished = true;
  }

  async #examineRun(root: string, candidates: readonly Candidate[], byteLimit: number): Promise<Examined[]> {
    const { policy, signal } = this.#options;
    const { contents } = this.#record.query;
    const run: Examined[] = [];
    let { bytes } = this.#record;
    this.#publish(contents ? 'reading' : 'checking_path');
    while (run.length < candidates.length && bytes < byteLimit) {
      signal.throwIfAborted();
      // All files of a group get the same allowance, so together they can exceed it. With 60 MiB
      // used and two files of 3 MiB, each may read 4 MiB; the first brings 63, the second would
      // bring 66 and is left out. The next group starts with it and an allowance of 1 MiB.
      const allowance = contents ? MAX_SCAN_BYTES - bytes : null;
      const group = candidates.slice(run.length, run.length + FILES_AT_ONCE);
      for (const file of await Promise.all(
        group.map((next) => examine(next, { policy, root, allowance, signal })),
      )) {
        // A file that no longer fits the budget is examined again, with the allowance that is left then.
        const after = bytes + (file.bytesRead ?? 0);
        if (bytes >= byteLimit || after > MAX_SCAN_BYTES) break;
        run.push(file);
        bytes = after;
      }
    }
    return run;
  }

  #apply({ candidate, note, usable, bytesRead }: Examined, rows: readonly MatchingRow[]): void {
    const record = this.#record;
    const { progress } = record;
    if (note !== undefined) this.#note(note);
    // Set for unusable files too, so that a continuation does not try them again.
    record.candidates = [candidate];
    record.nextFile = Math.min(record.nextFile + 1, progress.totalFiles ?? 0);
    record.bytes += bytesRead ?? 0;
    progress.bytesRead = record.bytes;
    if (bytesRead !== null) progress.filesRead += 1;
    if (!usable) return;
    progress.filesSearched += 1;
    const lines = rows.map(
      ({ line, text }) => `${candidate.path}:${line}: ${cutWhole(text, MAX_LINE_LENGTH)}`,
    );
    for (const result of record.query.contents ? lines : [candidate.path]) {
      if (!record.finished) this.#retain(result);
    }
    progress.matches = record.results.length;
  }

  /**
   * A result that breaks the byte limit is dropped, but the one that breaks the count limit stays
   * in `results`. Exactly MAX_SHOWN_RESULTS matches therefore bring no warning; it takes one more.
   */
  #retain(result: string): void {
    const record = this.#record;
    // The extra 1 is for the comma between array entries.
    this.#resultBytes += jsonSize(result) + 1;
    if (this.#resultBytes > MAX_RESULT_BYTES) {
      this.#note('The retained-result byte limit was reached; narrow the search');
      record.finished = true;
    } else if (record.results.push(result) > MAX_SHOWN_RESULTS) {
      this.#note(`Results truncated: showing the first ${MAX_SHOWN_RESULTS} matches, newest files first`);
      record.finished = true;
    }
  }

  #note(note: string): void {
    if (!this.#record.warnings.includes(note)) this.#record.warnings.push(note);
  }

  /**
   * Doubles as an abort check, and hands out a copy so that later progress does not alter what a
   * listener holds.
   */
  #publish(stage: LocalSearchProgress['stage']): void {
    this.#options.signal.throwIfAborted();
    this.#record.progress.stage = stage;
    this.#options.onProgress({ ...this.#record.progress });
  }

  /**
   * Even one warning turns a finished search into 'limits', which `#stop` reports as incomplete.
   */
  #endReason(): LocalSearchProgress['reason'] {
    const { finished, warnings } = this.#record;
    if (!finished) return 'batch_limit';
    return warnings.length > 0 ? 'limits' : 'exhausted';
  }

  #stop(reason: LocalSearchProgress['reason']): SearchCheckpoint {
    const record = structuredClone(this.#record);
    const outcome = reason === 'exhausted' ? 'complete' : 'incomplete';
    return { ...record, progress: { ...record.progress, stage: 'stopped', outcome, reason } };
  }
}

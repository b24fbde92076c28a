/*
 * Keeps the state of one search in a record behind the bridge, so that a later tool call can go on
 * from it. A continuation token holds only the operation and a revision, none of the record
 * itself. `load` comes first, because it sets the revision that the next save must expect, and
 * each save then moves it forward.
 */
import {
  SearchCheckpointResponseSchema,
  type SearchCheckpoint,
  type SearchQuery,
} from '../../governance/bridge.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import type { RequestCapability } from '../bridge/client.ts';

export const DEFAULT_TIMEOUT_MS = 30_000;

/**
 * The token is 64 lowercase hex digits, a dot and a number of 1 to 10 digits without a leading
 * zero: an ending of ".12" gives revision 12, while ".0" is refused.
 */
export function parseContinuation(token: unknown): { readonly operation: string; readonly revision: number } {
  const [, operation, revision] =
    (typeof token === 'string' && /^([\da-f]{64})\.([1-9]\d{0,9})$/.exec(token)) || [];
  if (operation === undefined) throw new Error('Invalid search continuation.');
  return { operation, revision: Number(revision) };
}

export function newSearchCheckpoint(directory: string, policy: string, query: SearchQuery): SearchCheckpoint {
  return {
    version: 1,
    directory,
    policy,
    query,
    root: null,
    rootIsFile: false,
    queue: [],
    seen: [],
    cursor: 0,
    enumerated: false,
    candidates: [],
    nextFile: 0,
    results: [],
    warnings: [],
    bytes: 0,
    progress: {
      version: 1,
      stage: 'checking_path',
      entries: 0,
      filesRead: 0,
      filesSearched: 0,
      bytesRead: 0,
      matches: 0,
      totalFiles: null,
      timeoutMs: DEFAULT_TIMEOUT_MS,
      outcome: 'running',
      reason: null,
    },
    finished: false,
    receipts: [],
  };
}

/** The record that the main process keeps of one search, for the length of one tool call. */
export class StoredSearch {
  readonly #send: (write?: { expectedRevision: number; checkpoint: SearchCheckpoint }) => Promise<unknown>;
  readonly #saves = new SerialQueue();
  #revision = 0;

  constructor(request: RequestCapability, sessionId: string, operation: string, signal: AbortSignal) {
    this.#send = (write) =>
      request({ action: 'local_search.checkpoint', sessionId, operation, ...write }, signal);
  }

  get revision(): number {
    return this.#revision;
  }

  async load(): Promise<SearchCheckpoint | undefined> {
    const saved = SearchCheckpointResponseSchema.parse(await this.#send());
    // Without a record the revision is 0, which the first save then expects.
    this.#revision = saved?.revision ?? 0;
    return saved?.checkpoint;
  }

  /** `make` is told the revision that the record will get, once the saves before it have ended. */
  save(make: (revision: number) => SearchCheckpoint): Promise<void> {
    return this.#saves.run(async () => {
      // The revision is read inside the queue, so a save that had to wait builds on the one before
      // it. Read outside, two overlapping saves would expect the same revision.
      const write = { expectedRevision: this.#revision, checkpoint: make(this.#revision + 1) };
      const saved = SearchCheckpointResponseSchema.parse(await this.#send(write));
      if (!saved) throw new Error('Search checkpoint was not saved.');
      this.#revision = saved.revision;
    });
  }
}

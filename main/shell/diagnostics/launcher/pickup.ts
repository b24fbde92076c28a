/*
 * Passes launcher records on to the diagnostics, each at most once even across restarts. A drain
 * compares the records of the source with the ids in a private cursor file and with those already
 * handled in this process. It then saves the cursor and records what is new, limited by age and
 * number. Nothing is read or marked while no member is signed in, so the records are still there
 * for a later drain.
 */
import { readFileSync, statSync } from 'node:fs';
import type { RecordDiagnostic } from '../../../contracts/diagnostics/events.ts';
import { isPlainRecord } from '../../../contracts/values/records.ts';
import type { Clock } from '../../../support/clock.ts';
import { replacePrivateFileSync } from '../../../support/private-file-sync.ts';
import { launcherDiagnostic, type LauncherRecordSource } from './records.ts';

const MAX_CURSOR_BYTES = 262_144;
/**
 * Ids of 32 characters take about 35 bytes with quotes and comma, so 4096 of them come to some
 * 143,000 bytes and stay below the size that load accepts.
 */
const MAX_IDS = 4096;
const MAX_EVENTS_PER_DRAIN = 20;
const MAX_RECORD_AGE_MS = 30 * 86_400_000;

/** The records that were told already, across runs. */
export class LauncherRecordCursor {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  /**
   * A missing, oversized or malformed cursor counts as empty. Records still in the files can then
   * be told a second time, but the pickup goes on.
   */
  load(): ReadonlySet<string> {
    try {
      if (statSync(this.#file).size > MAX_CURSOR_BYTES) return new Set();
      const cursor: unknown = JSON.parse(readFileSync(this.#file, 'utf8'));
      if (!isPlainRecord(cursor) || cursor['schema'] !== 1 || !Array.isArray(cursor['ids'])) return new Set();
      return new Set(cursor['ids'].filter((id) => typeof id === 'string'));
    } catch {
      return new Set();
    }
  }

  save(ids: readonly string[]): void {
    replacePrivateFileSync(this.#file, JSON.stringify({ schema: 1, ids: ids.slice(-MAX_IDS) }));
  }
}

interface LauncherPickupOptions {
  readonly signedIn: () => boolean;
  readonly source: Pick<LauncherRecordSource, 'records'>;
  readonly cursor: Pick<LauncherRecordCursor, 'load' | 'save'>;
  readonly record: RecordDiagnostic;
  readonly now?: Clock;
}

/** Brings what happened before the application ran into its diagnostics, each record once. */
export class LauncherRecordPickup {
  readonly #options: LauncherPickupOptions;
  /**
   * Lets a drain without news end before the cursor file is read or written.
   */
  readonly #handled = new Set<string>();
  #complained = false;

  constructor(options: LauncherPickupOptions) {
    this.#options = options;
  }

  /** Without a signed-in member the records wait: nobody could send them. */
  drain(): void {
    if (!this.#options.signedIn()) return;
    try {
      // If the cursor cannot be saved, nothing was told or marked yet, so a later drain tries
      // again. The warning is given once per pickup, however often that fails.
      this.#drain();
    } catch {
      if (this.#complained) return;
      this.#complained = true;
      this.#options.record({
        level: 'warning',
        component: 'launcher',
        code: 'launcher-records-unavailable',
      });
    }
  }

  #drain(): void {
    const { cursor, now = Date.now, record, source } = this.#options;
    const records = source.records();
    // Also true for an empty list, so without records no cursor file is written.
    if (records.every(({ id }) => this.#handled.has(id))) return;
    const told = cursor.load();
    const pending = records.filter(({ id }) => !told.has(id) && !this.#handled.has(id));
    // All ids now in the files, not just the new ones: save replaces the whole cursor, and an id
    // left out would be told again next time. Ids whose records are gone from the files drop out
    // by themselves.
    const ids = records.map(({ id }) => id);
    // Saved first: after a crash a record is rather lost than told for ever.
    cursor.save(ids);
    for (const id of ids) this.#handled.add(id);
    // Records of 30 days or more, and those beyond the newest 20, are already marked as told, so
    // they are passed over for good.
    const recent = pending.filter(({ at }) => now() - Date.parse(at) < MAX_RECORD_AGE_MS);
    for (const one of recent.slice(-MAX_EVENTS_PER_DRAIN)) record(launcherDiagnostic(one));
  }
}

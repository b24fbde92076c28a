/*
 * Reads the event files that the launcher and the update helper leave behind and turns their
 * records into diagnostic requests. Other programs write these files, so reading is bounded in
 * size, links are refused and each line must fit a strict schema. LauncherRecordSource keeps the
 * parsed result until a file changes, and launcherDiagnostic translates a single record. A file
 * that is missing or unreadable gives no lines, which leaves the other one usable.
 */
import { closeSync, constants, fstatSync, lstatSync, openSync, readSync, statSync, watch } from 'node:fs';
import path from 'node:path';
import { z } from 'zod';
import type { DiagnosticLevel, DiagnosticRequest } from '../../../contracts/diagnostics/events.ts';
import { utf8Size } from '../../../contracts/values/text.ts';
import { OffsetDateTimeSchema } from '../../../contracts/values/times.ts';
import type { HostSystem } from '../../../../platform/ports.ts';
import { parseJson } from '../../../contracts/values/json.ts';
import { versionedInstallation } from '../../identity/installation.ts';

const RECORDS = 'launcher-events.jsonl';
const ROTATED = 'launcher-events.1.jsonl';
/**
 * The rotated file holds the older records and must come first: the order of the result and the
 * choice between duplicates depend on it.
 */
const FILES = [ROTATED, RECORDS];
const MAX_READ_BYTES = 262_144;
const MAX_LINE_BYTES = 1024;
const SLOW_FULL_CHECK_MS = 10_000;

/** What the launcher and the update helper can report, and how serious each is. */
const LEVELS = {
  'start-refused': 'error',
  'no-complete-version': 'error',
  'fell-back': 'error',
  'start-failed': 'error',
  'activation-failed': 'error',
  'launcher-kept': 'warning',
  'full-check': 'info',
  pruned: 'info',
  'prune-failed': 'warning',
  'legacy-root-pruned': 'info',
  prepared: 'info',
  'prepare-failed': 'warning',
  'prepared-fallback': 'warning',
  'update-preparation-failed': 'error',
  'update-relaunch-failed': 'error',
  'update-expired': 'error',
  'update-cleanup-failed': 'warning',
  'update-prepared-fallback': 'warning',
} as const satisfies Record<string, DiagnosticLevel>;

/**
 * Short codes in lower case only, so that free text or a path cannot get into the diagnostics
 * through these fields.
 */
const code = z.string().regex(/^[a-z0-9][a-z0-9-]{0,63}$/);
const version = z.string().regex(/^[A-Za-z0-9.+_-]{1,64}$/);
const count = z.int().min(0);

/**
 * Strict: one unknown field refuses the whole record, it is not just left out. A new field or
 * outcome must be added here before records that carry it are accepted.
 */
const launcherRecordSchema = z.strictObject({
  schema: z.literal(1),
  id: z.string().regex(/^[0-9a-f]{32}$/),
  at: OffsetDateTimeSchema,
  outcome: z.enum(Object.keys(LEVELS) as (keyof typeof LEVELS)[]),
  version: version.exactOptional(),
  fallback: version.exactOptional(),
  kind: code.exactOptional(),
  area: code.exactOptional(),
  stage: code.exactOptional(),
  ms: count.exactOptional(),
  files: count.exactOptional(),
  megabytes: count.exactOptional(),
});
export type LauncherRecord = z.infer<typeof launcherRecordSchema>;

/** Where the programs around the application leave their records; null where there are none of them. */
export function launcherRecordDirectory(options: {
  readonly platform: HostSystem;
  readonly executablePath: string;
  readonly installHandoffFolder: string;
}): string | null {
  // On macOS the records lie in the handoff folder. Elsewhere they lie beside the installed
  // versions, and a path that belongs to no versioned installation gives null.
  if (options.platform === 'darwin') return options.installHandoffFolder;
  return versionedInstallation(options.executablePath)?.versions ?? null;
}

/** The records of a folder, read again only when a file has changed. */
export class LauncherRecordSource {
  readonly #folder: string;
  #seen = '';
  #records: readonly LauncherRecord[] = [];

  constructor(folder: string) {
    this.#folder = folder;
  }

  records(): readonly LauncherRecord[] {
    // Two missing files give "-|-", and a file that appears, grows or is replaced changes its part
    // of the text.
    const state = FILES.map((name) => describeFile(path.join(this.#folder, name))).join('|');
    if (state !== this.#seen) {
      this.#records = readLauncherRecords(this.#folder);
      // This state was taken before the reading. A line appended in between makes the next state
      // differ, so it is picked up then and not missed.
      this.#seen = state;
    }
    return this.#records;
  }

  /**
   * The newest records stand at the end of the list, so the cut is made from there.
   */
  recent(limit = 20): readonly LauncherRecord[] {
    return this.records().slice(-limit);
  }
}

/** The valid records of both files, oldest first, each once. */
export function readLauncherRecords(folder: string): readonly LauncherRecord[] {
  const records = new Map<string, LauncherRecord>();
  for (const line of FILES.flatMap((name) => readLines(path.join(folder, name)))) {
    const record = parseLine(line);
    // The first copy of an id wins, which is the one in the rotated file when both have it.
    if (record && !records.has(record.id)) records.set(record.id, record);
  }
  // The source hands out the same array until a file changes, so no caller may alter it.
  return Object.freeze([...records.values()]);
}

/** A folder that cannot be watched is read again at the next sign-in or start. */
export function watchLauncherRecords(folder: string, changed: () => void): () => void {
  try {
    // Not persistent, so watching does not keep the process running.
    const watcher = watch(folder, { persistent: false }, (_event, name) => {
      // Some systems do not say which file changed; that counts as a change, as one reading too
      // many does no harm.
      if (name === null || FILES.includes(name)) changed();
    });
    // An error event without a listener would be thrown. Here it ends the watching and nothing
    // else.
    watcher.on('error', () => watcher.close());
    return () => watcher.close();
  } catch {
    return () => undefined;
  }
}

export function launcherDiagnostic(record: LauncherRecord): DiagnosticRequest {
  // A full check without a time counts as 0 ms and is therefore reported as completed, not as
  // slow.
  const { outcome, ms = 0 } = record;
  const fullCheck = outcome === 'full-check';
  const slow = fullCheck && ms >= SLOW_FULL_CHECK_MS;
  const attributes = {
    observedat: record.at,
    targetversion: record.version,
    fallbackversion: record.fallback,
    reason: record.kind,
    area: record.area,
    stage: record.stage,
    durationms: record.ms,
    files: record.files,
    megabytes: record.megabytes,
  };
  // A slow full check is raised from info to warning and gets a code of its own; other outcomes
  // serve as the code themselves. Fields that the record does not have are left out, not sent as
  // undefined.
  return {
    level: slow ? 'warning' : LEVELS[outcome],
    component: 'launcher',
    code: fullCheck ? (slow ? 'full-check-slow' : 'full-check-completed') : outcome,
    attributes: Object.fromEntries(
      Object.entries(attributes).flatMap(([name, value]) => (value === undefined ? [] : [[name, value]])),
    ),
  };
}

function describeFile(file: string): string {
  try {
    const { ino, size, mtimeMs } = statSync(file);
    // The inode shows that a rotation put another file under the name; size and time show that
    // lines were added.
    return `${ino}:${size}:${mtimeMs}`;
  } catch {
    // Missing or unreadable, which must not hide the other file.
    return '-';
  }
}

/** The complete lines at the end of a file. Others write it, so it is opened with care and never read whole. */
function readLines(file: string): readonly string[] {
  let handle: number | null = null;
  try {
    // lstat does not follow a link, so a link is refused here, and so are folders and pipes;
    // opening a pipe could block.
    if (!lstatSync(file).isFile()) return [];
    // Refuses a link that took the file's place after the check above. Where the system has no
    // such flag, 0 leaves the mode as it is.
    handle = openSync(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
    const { size } = fstatSync(handle);
    // Only the end of a large file is read: of 300,000 bytes the last 262,144, starting at offset
    // 37,856.
    const bytes = Buffer.alloc(Math.min(size, MAX_READ_BYTES));
    const read = readSync(handle, bytes, 0, bytes.length, size - bytes.length);
    const lines = bytes.toString('utf8', 0, read).split('\n');
    // The first piece is dropped only if reading began inside the file, as its line may be cut.
    // The last piece is what follows the final line break, either nothing or a line still being
    // written.
    return lines.slice(size > bytes.length ? 1 : 0, -1);
  } catch {
    return [];
  } finally {
    if (handle !== null) closeSync(handle);
  }
}

function parseLine(line: string): LauncherRecord | null {
  // Length is checked before parsing and in bytes, because a character can take several. What is
  // too long or does not fit the schema gives null and is skipped.
  return utf8Size(line) > MAX_LINE_BYTES
    ? null
    : (launcherRecordSchema.safeParse(parseJson(line)).data ?? null);
}

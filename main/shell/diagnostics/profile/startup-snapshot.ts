/*
 * Measures the data folder in the background of a start and records what was found, unless the
 * marker file already names the running version. Data goes from the walk to one event for each
 * area met, then to a summary event. The marker is replaced last, so an abort during the walk
 * leaves the old one and the next start measures again.
 */
import { readFile } from 'node:fs/promises';
import type { RecordDiagnostic } from '../../../contracts/diagnostics/events.ts';
import { classifyDiagnosticError } from '../../../contracts/diagnostics/identifiers.ts';
import { PERFORMANCE_COMPONENT, recordPerformance } from '../../../contracts/diagnostics/performance.ts';
import { DAY_MS } from '../../../contracts/values/wall-time.ts';
import { replacePrivateFile } from '../../../support/private-file.ts';
import { AREA_ORDER } from './areas.ts';
import { measureProfileHealth, type ProfileHealth, type ProfileHealthOptions } from './measure.ts';

const MEBIBYTE = 1_048_576;

interface StartupPerformanceOptions {
  readonly record: RecordDiagnostic;
  readonly profile: Omit<ProfileHealthOptions, 'signal'>;
  /** Holds the version that was measured last. */
  readonly markerFile: string;
  readonly version: string;
  readonly signal: AbortSignal;
}

/** Measures the data folder once for each version of the application. A walk that was cut short is taken again. */
export function createStartupPerformanceSnapshot(options: StartupPerformanceOptions) {
  let completion: Promise<void> | null = null;
  return {
    start(): void {
      // A second start keeps the first promise, even after it has settled, so one snapshot object
      // measures at most once.
      completion ??= measureOnce(options);
    },
    get completion() {
      // Null until start has been called, so read it afterwards when waiting for the end.
      return completion;
    },
  };
}

async function measureOnce(options: StartupPerformanceOptions): Promise<void> {
  const { markerFile, profile, record, signal, version } = options;
  // The versions are compared for equality, not order, so going back to an older version measures
  // again. A missing marker reads as null and never matches.
  if (signal.aborted || (await readMarker(markerFile)) === version) return;
  try {
    const health = await measureProfileHealth({ ...profile, signal });
    if (signal.aborted) return;
    recordProfileHealth({ record }, health, Date.now());
    // The newline is trimmed again when the marker is read.
    await replacePrivateFile(markerFile, `${version}\n`);
  } catch (error) {
    // An abort is an expected end and leaves no failure event. Other errors are recorded instead
    // of rejecting the promise; if replacing the marker fails, that event follows the profile
    // events already recorded.
    if (signal.aborted) return;
    record({
      level: 'info',
      component: PERFORMANCE_COMPONENT,
      code: 'startup.snapshot',
      attributes: { reason: 'failed', ...classifyDiagnosticError(error) },
    });
  }
}

function recordProfileHealth(
  recorder: { record: RecordDiagnostic },
  { areas, bytes, counts, files, profileKind, reason, walkMs }: ProfileHealth,
  nowMs: number,
): void {
  for (const area of AREA_ORDER) {
    const tally = areas.get(area);
    if (!tally) continue;
    // Ages are added only when files were counted, since an empty tally still holds infinite
    // times.
    recordPerformance(recorder, 'profile.folder', null, {
      area,
      files: tally.files,
      megabytes: megabytes(tally.bytes),
      walkms: Math.round(tally.walkMs),
      reason,
      ...(tally.files > 0 && {
        oldestdays: ageDays(tally.oldestMs, nowMs),
        newestdays: ageDays(tally.newestMs, nowMs),
      }),
    });
  }
  recordPerformance(recorder, 'profile.summary', null, {
    chatfolders: counts.chatFolders,
    attachmentfiles: counts.attachmentFiles,
    attachmentmegabytes: megabytes(counts.attachmentBytes),
    pythonchat: counts.pythonChat,
    pythonshared: counts.pythonShared,
    pythonlegacy: counts.pythonLegacy,
    opencodedbmb: megabytes(counts.opencodeDatabaseBytes),
    opencodewalmb: megabytes(counts.opencodeWalBytes),
    cachedbmb: megabytes(counts.cacheDatabaseBytes),
    files,
    megabytes: megabytes(bytes),
    walkms: walkMs,
    ...(profileKind !== null && { profilekind: profileKind }),
    reason,
  });
}

async function readMarker(file: string): Promise<string | null> {
  // Any read error counts as no marker, which costs a new measurement rather than a failed one.
  return readFile(file, 'utf8').then(
    (text) => text.trim(),
    () => null,
  );
}

function megabytes(bytes: number): number {
  // Rounds to a tenth: 2,000,000 bytes are about 1.907 and give 1.9, and less than about 52 kB
  // gives 0.
  return Math.round((bytes / MEBIBYTE) * 10) / 10;
}

function ageDays(time: number, now: number): number {
  // Counts full days only, and a file time in the future gives 0 instead of a negative age.
  return Math.max(Math.floor((now - time) / DAY_MS), 0);
}

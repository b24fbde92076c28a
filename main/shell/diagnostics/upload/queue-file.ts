/*
 * Keeps the upload queue as one JSON array in a file, each report beside its scope. A save
 * replaces the whole text, and a load checks the size, the count and then each entry anew, since
 * the file may have changed between two runs. The queue takes both limits from here, so that it
 * trims itself before it saves.
 */
import { readFileSync, statSync } from 'node:fs';
import {
  desktopDiagnosticReportSchema,
  type DesktopDiagnosticReport,
} from '../../../contracts/diagnostics/upload-report.ts';
import { isPlainRecord } from '../../../contracts/values/records.ts';
import { utf8Size } from '../../../contracts/values/text.ts';
import { replacePrivateFileSync } from '../../../support/private-file-sync.ts';

export const MAX_REPORTS = 100;
export const MAX_QUEUE_BYTES = 2_097_152;
const ID = /^[0-9a-f-]{36}$/i;

/** Whose failure it was; only this member's token may bring it to the backend. */
export interface DiagnosticScope {
  readonly userId: string;
  readonly organizationId: string;
}

export interface QueuedReport {
  readonly scope: DiagnosticScope;
  readonly report: DesktopDiagnosticReport;
}

/** Reports that wait for their upload, oldest first. They are written at once: what crashed may crash again. */
export class DiagnosticQueueFile {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  /**
   * A missing file, broken JSON or a file beyond a limit gives an empty queue, so a start does not
   * fail on it.
   */
  load(): readonly QueuedReport[] {
    try {
      if (statSync(this.#file).size > MAX_QUEUE_BYTES) return [];
      const entries: unknown = JSON.parse(readFileSync(this.#file, 'utf8'));
      return Array.isArray(entries) && entries.length <= MAX_REPORTS ? entries.flatMap(readEntry) : [];
    } catch {
      return [];
    }
  }

  save(entries: readonly QueuedReport[]): void {
    const text = JSON.stringify(entries);
    if (utf8Size(text) > MAX_QUEUE_BYTES) throw new Error('Diagnostic queue capacity exceeded');
    replacePrivateFileSync(this.#file, text);
  }
}

/**
 * Answers a list of none or one, so that flatMap leaves out a bad entry and keeps its neighbours.
 */
function readEntry(entry: unknown): QueuedReport[] {
  if (!isPlainRecord(entry) || !isPlainRecord(entry['scope'])) return [];
  const { userId, organizationId } = entry['scope'];
  if (typeof userId !== 'string' || typeof organizationId !== 'string') return [];
  if (!ID.test(userId) || !ID.test(organizationId)) return [];
  const { data: report } = desktopDiagnosticReportSchema.safeParse(entry['report']);
  return report ? [{ scope: { userId, organizationId }, report }] : [];
}

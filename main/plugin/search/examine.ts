/*
 * Turns a listed candidate into its text or into a note on why it was left out, so that a
 * skippable file does not end the search. The policy is asked before the file is touched, then
 * come the size limits, then the read.
 */
import { stat } from 'node:fs/promises';
import type { OstrelToolPolicy } from '../../governance/policy.ts';
import { inExactFolder } from '../../support/exact-path.ts';
import { FileChangedError, NoPlainFileError, readSteadyFile } from '../../support/steady-file.ts';
import { isSkippable, needsOwnApproval, type Candidate } from './listing.ts';

const MAX_FILE_BYTES = 16_777_216;

export interface Examined {
  readonly candidate: Candidate;
  readonly note?: string;
  /** False when the file is left out. */
  readonly usable: boolean;
  /** Null unless the file was read. */
  readonly bytesRead: number | null;
  readonly text: string;
}

interface Examination {
  readonly policy: OstrelToolPolicy;
  readonly root: string;
  /** How much content may still be read; null when only names are searched. */
  readonly allowance: number | null;
  readonly signal: AbortSignal;
}

/** Judges a file once more, since it may have been listed long ago, and reads it for a content search. */
export async function examine(candidate: Candidate, examination: Examination): Promise<Examined> {
  const { policy, root, allowance, signal } = examination;
  const omitted = (note: string) => ({ candidate, note, usable: false, bytesRead: null, text: '' });
  try {
    const inspection = await policy.inspectPath(candidate.path, false);
    // A path that now resolves to another place is dropped, not followed.
    if (inspection.path !== candidate.path || needsOwnApproval(inspection, root)) {
      return omitted('Changed or newly sensitive files were omitted');
    }
    if (allowance === null) return { candidate, usable: true, bytesRead: null, text: '' };

    const { size, mtimeMs } = await stat(candidate.path);
    if (size > MAX_FILE_BYTES) return omitted('Files larger than 16 MiB were omitted');
    // With 10 MiB of allowance left, a file of 12 MiB passes the line above and stops here.
    if (size > allowance) return omitted('The 64 MiB content-scan limit was reached');
    // The file may have grown since `stat`, so the read has its own limit, the smaller of the two.
    const bytes = await inExactFolder(candidate.path, (place) =>
      readSteadyFile(place, Math.min(MAX_FILE_BYTES, allowance), signal),
    );
    if (!bytes) return omitted('Files that exceeded their read limit were omitted');
    // The bytes were read even though the file is left out, so their number is still reported.
    if (bytes.includes(0)) return { ...omitted('Binary files were omitted'), bytesRead: bytes.length };
    const note = 'Files changed after enumeration; results reflect their read times';
    const read = { candidate, usable: true, bytesRead: bytes.length, text: bytes.toString('utf8') };
    // A changed modification time does not discard the text; it only adds the note.
    return mtimeMs === candidate.mtime ? read : { ...read, note };
  } catch (error) {
    if (error instanceof FileChangedError || error instanceof NoPlainFileError) {
      return omitted('Changed files were omitted');
    }
    // If the root is itself the file, there is nothing else to search, so its error ends the
    // search.
    if (candidate.path === root || !isSkippable(error)) throw error;
    return omitted('Inaccessible, missing or unsupported files were omitted');
  }
}

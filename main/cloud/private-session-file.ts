import path from 'node:path';
import { PrivateRecordFile, type PrivateRecordProblem } from '../support/private-record.ts';

export const MAX_PRIVATE_FILE_BYTES = 262_144;

const REFUSALS: Partial<Record<PrivateRecordProblem, string>> = {
  invalid: 'invalid_session_file',
  'unsafe-directory': 'unsafe_session_directory',
  'unsafe-file': 'unsafe_session_file',
};

/** A file that says who is signed in. The system's own failures pass through as they are. */
export function privateSessionFile(file: string): PrivateRecordFile {
  if (file === '' || path.resolve(file) !== file) throw new TypeError('Session path must be absolute.');
  return new PrivateRecordFile(file, {
    maxBytes: MAX_PRIVATE_FILE_BYTES,
    holdsSecrets: true,
    fail: (problem, cause) => (cause instanceof Error ? cause : new Error(REFUSALS[problem] ?? problem)),
  });
}

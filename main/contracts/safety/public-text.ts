// Text from the engine, made fit for a member to read.
import { cutWhole } from '../values/text.ts';
import { CREDENTIAL_REDACTION, redactCredentialLikeValues } from './credentials.ts';

export const PATH_REDACTION = '[path redacted]';
const BASIC_CREDENTIAL = /\bBasic\s+([A-Za-z\d+/_-]+)=*/gi;
const LOCAL_PATH = /(?:file:\/\/|(?<![\w.~]))\/(?:Users|home|private|var|tmp)\/[^\s'"`]*/gi;
const DRIVE_PATH = /(?<![A-Za-z])[A-Za-z]:\\[^\s'"`]*/g;

/** Without credentials and local paths, cut to `maximum`. */
export function publicText(text: string, maximum: number): string {
  return cutWhole(redact(text), maximum);
}

/** Like `publicText`, but trimmed, and null when nothing is left. */
export function publicSummary(text: string | null | undefined, maximum = 2000): string | null {
  return text ? cutWhole(redact(text).trim(), maximum) || null : null;
}

export function redactBasicCredentials(text: string): string {
  return text.replace(BASIC_CREDENTIAL, (match, run: string) =>
    isBasicCredential(run) ? CREDENTIAL_REDACTION : match,
  );
}

function redact(text: string): string {
  return redactBasicCredentials(redactCredentialLikeValues(text))
    .replace(LOCAL_PATH, PATH_REDACTION)
    .replace(DRIVE_PATH, PATH_REDACTION);
}

/** "Basic setup" is prose; a credential is the base64 of "name:password". */
function isBasicCredential(run: string): boolean {
  const digits = run.replaceAll('-', '+').replaceAll('_', '/');
  if (digits.length % 4 === 1) return false;
  const bytes = atob(digits);
  if (!bytes.includes(':')) return false;
  try {
    const decoded = decodeURIComponent(
      bytes.replaceAll(/[^A-Za-z\d]/g, (byte) => `%${byte.charCodeAt(0).toString(16).padStart(2, '0')}`),
    );
    return !/\p{Cc}/u.test(decoded);
  } catch {
    return false;
  }
}

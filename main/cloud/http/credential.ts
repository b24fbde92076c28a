import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { CloudSupabaseError } from '../errors.ts';

const SECRET_KEY_PREFIX = 'sb_secret_';
const PRIVILEGED_ROLES: readonly unknown[] = ['service_role', 'supabase_admin'];

/** The claims of a JSON Web Token, or null. Whoever issued the token checks its signature, not this runtime. */
export function decodeJwtPayload(token: string): PlainRecord | null {
  const [, payload, ...rest] = token.split('.');
  if (!payload || rest.length !== 1) return null;
  try {
    const claims: unknown = JSON.parse(Buffer.from(payload, 'base64url').toString('utf8'));
    return isPlainRecord(claims) ? claims : null;
  } catch {
    return null;
  }
}

/** Refuses to send a credential that stands above every member's rights. */
export function assertUnprivilegedSupabaseCredential(credential: string): void {
  const token = credential.trim();
  if (
    token === '' ||
    token.startsWith(SECRET_KEY_PREFIX) ||
    PRIVILEGED_ROLES.includes(decodeJwtPayload(token)?.['role'])
  ) {
    throw new CloudSupabaseError(
      'invalid_argument',
      'Cloud adapter rejects privileged Supabase credentials.',
    );
  }
}

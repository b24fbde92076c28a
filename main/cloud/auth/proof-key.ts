import { createHash } from 'node:crypto';

/** What the backend sees first; only who knows the verifier can redeem the code that it answers with. */
export function codeChallenge(verifier: string): string {
  return createHash('sha256').update(verifier).digest('base64url');
}

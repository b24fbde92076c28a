import { createHash, randomBytes } from 'node:crypto';

/** 32 random bytes: 43 characters of the URL-safe alphabet. */
export function createSecret(): string {
  return randomBytes(32).toString('base64url');
}

/** What the backend sees first; only who knows the verifier can redeem the code that it answers with. */
export function codeChallenge(verifier: string): string {
  return createHash('sha256').update(verifier).digest('base64url');
}

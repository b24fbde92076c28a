import type { AUTH_ERRORS, AuthCommandResult } from '../../contracts/product-api/auth/results.ts';
import { CloudSupabaseError } from '../errors.ts';

type AuthCommandError = (typeof AUTH_ERRORS)[number];

const PROVIDER_CODES: ReadonlyMap<string, AuthCommandError> = new Map([
  ['email_not_confirmed', 'email_not_confirmed'],
  ['invalid_credentials', 'invalid_credentials'],
  ['weak_password', 'weak_password'],
  ['user_already_exists', 'account_exists'],
  ['email_exists', 'account_exists'],
  ['flow_state_expired', 'verification_expired'],
  ['flow_state_not_found', 'verification_expired'],
  ['otp_expired', 'verification_expired'],
]);

/**
 * What a member is told of a refused sign-in or sign-up. The sign-in service names its reason; a 401 without one comes
 * from a proxy or a gateway on the way, and says nothing about the password.
 */
export function passwordCommandFailure(error: unknown): AuthCommandError {
  if (!(error instanceof CloudSupabaseError)) return 'unavailable';
  const known = PROVIDER_CODES.get(error.providerCode ?? '');
  return known ?? (error.code === 'rate_limited' ? 'rate_limited' : 'unavailable');
}

export const succeeded: AuthCommandResult = Object.freeze({ ok: true });

export function refused(code: AuthCommandError): { readonly ok: false; readonly code: AuthCommandError } {
  return { ok: false, code };
}

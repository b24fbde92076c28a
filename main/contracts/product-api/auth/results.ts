/*
 * Parses the answers of the sign-in and sign-up commands. Both share one failure shape with a code
 * from a fixed list, and only the sign-up success also says whether verification is required. The
 * types are taken from the parsers.
 */
import {
  ProductContractError,
  asRecord,
  exactly,
  named,
  oneOf,
  parseBoolean,
  record,
} from '../primitives/index.ts';

export const AUTH_ERRORS = [
  'invalid_credentials',
  'email_not_confirmed',
  'weak_password',
  'account_exists',
  'account_mismatch',
  'verification_expired',
  'setup_unavailable',
  'rate_limited',
  'unavailable',
] as const;

const parseSuccess = record({ ok: exactly(true) });
const parseSignUpSuccess = record({
  ok: exactly(true),
  verificationRequired: named('verification required', parseBoolean),
});
const parseFailure = record({
  ok: (value) => {
    if (value !== false) throw new ProductContractError('Invalid authentication result.');
    return value;
  },
  code: named('authentication error', oneOf(AUTH_ERRORS)),
});

export type AuthCommandResult = ReturnType<typeof parseSuccess> | ReturnType<typeof parseFailure>;
export type SignUpCommandResult = ReturnType<typeof parseSignUpSuccess> | ReturnType<typeof parseFailure>;

export function parseAuthCommandResult(value: unknown): AuthCommandResult {
  // Anything but true goes to the failure parser, so a missing or odd ok ends in 'Invalid
  // authentication result.'
  return asRecord(value).ok === true ? parseSuccess(value) : parseFailure(value);
}

export function parseSignUpCommandResult(value: unknown): SignUpCommandResult {
  return asRecord(value).ok === true ? parseSignUpSuccess(value) : parseFailure(value);
}

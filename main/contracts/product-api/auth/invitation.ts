/*
 * Checks the commands and results of the invitation conversation. A command's action selects its
 * exact set of keys, and that set then decides which field checks run. A result is tested for bad
 * deadlines first and then for fields that contradict each other. Both parsers throw a TypeError
 * at the first fault and otherwise return a shallow copy with the values untouched.
 */
import { hasExactKeys, isPlainRecord } from '../../values/records.ts';
import { trimmedEmail } from '../../values/email.ts';
import { denotesInstant } from '../primitives/index.ts';
import { isStrongPassword } from './inputs.ts';

const MAX_EMAIL_LENGTH = 320;
const MAX_DISPLAY_NAME_LENGTH = 120;
const MIN_PASSWORD_UNITS = 8;
/** A typed code, or the longer one of a link. */
export const INVITATION_CODE_PATTERN = /^(?:[A-Za-z0-9]{6}|[0-9A-Fa-f-]{16,19})$/;

/** The conversation by which an invited person gets an account and enters an organization. */
export type InvitationOnboardingCommand =
  | { readonly action: 'begin'; readonly email: string }
  | { readonly action: 'verify'; readonly email: string; readonly code: string }
  | { readonly action: 'complete'; readonly displayName: string; readonly password: string }
  | { readonly action: 'accept'; readonly invitationId: string }
  | { readonly action: 'choose' }
  | { readonly action: 'cancel' };

/**
 * The key type is unknown so that an action can be looked up before it is known to be a string. In
 * a Map, names such as 'toString' find nothing.
 */
const KEYS: ReadonlyMap<unknown, readonly string[]> = new Map([
  ['begin', ['action', 'email']],
  ['verify', ['action', 'email', 'code']],
  ['complete', ['action', 'displayName', 'password']],
  ['accept', ['action', 'invitationId']],
  ['choose', ['action']],
  ['cancel', ['action']],
]);

export function parseInvitationOnboardingCommand(value: unknown): InvitationOnboardingCommand {
  const keys = isPlainRecord(value) ? KEYS.get(value.action) : undefined;
  // The record test is repeated because the compiler does not narrow value from the test made
  // inside the conditional above.
  if (!isPlainRecord(value) || !keys || !hasExactKeys(value, keys)) {
    throw new TypeError('Invalid onboarding command');
  }
  const { email, code, displayName, password, invitationId } = value;
  // The keys are exact by now, so a field is present if its name is in the list, and the list can
  // decide which checks apply.
  if (keys.includes('email') && !isEmail(email)) throw new TypeError('Invalid email');
  if (keys.includes('code') && !matches(code, INVITATION_CODE_PATTERN)) throw new TypeError('Invalid code');
  if (keys.includes('password') && !(isDisplayName(displayName) && isNewPassword(password))) {
    throw new TypeError('Invalid account setup');
  }
  if (keys.includes('invitationId') && !matches(invitationId, /^[0-9A-Fa-f-]{36}$/)) {
    throw new TypeError('Invalid invitation');
  }
  return { ...value } as unknown as InvitationOnboardingCommand;
}

const RESULT_KEYS = ['ok', 'error', 'step', 'expiresAt', 'resendAt', 'delivery', 'displayName'] as const;
const ERRORS = ['invalid_code', 'rate_limited', 'restart_required', 'unavailable'] as const;
const STEPS = ['password', 'recovery', 'missing', 'code', 'verified', 'complete'] as const;
const DELIVERIES = ['sent', 'failed', 'unconfirmed'] as const;

export type InvitationOnboardingResult =
  | {
      readonly ok: false;
      readonly error: (typeof ERRORS)[number];
      readonly step?: 'code';
      readonly resendAt?: string;
    }
  | {
      readonly ok: true;
      readonly step: (typeof STEPS)[number];
      readonly expiresAt?: string;
      readonly resendAt?: string;
      readonly delivery?: (typeof DELIVERIES)[number];
      /** A name to fill in for a verified address. */
      readonly displayName?: string;
    };

export function parseInvitationOnboardingResult(value: unknown): InvitationOnboardingResult {
  // No key is required at this point and only unknown ones are refused. Which fields must be there
  // depends on ok and is settled below.
  if (!isPlainRecord(value) || !hasExactKeys(value, [], RESULT_KEYS)) {
    throw new TypeError('Invalid onboarding result');
  }
  const { ok, error, step, expiresAt, resendAt, delivery, displayName } = value;
  if (![expiresAt, resendAt].every((deadline) => deadline === undefined || isDeadline(deadline))) {
    throw new TypeError('Invalid deadline');
  }
  if (ok === false && (expiresAt !== undefined || delivery !== undefined)) {
    throw new TypeError('Invalid onboarding failure');
  }
  if (ok === true && error !== undefined) throw new TypeError('Invalid onboarding success');
  // A prefilled name is accepted only with the step 'verified', so a success with step 'code' and
  // displayName 'Ann' stops here.
  if (displayName !== undefined && !(ok === true && step === 'verified' && isDisplayName(displayName))) {
    throw new TypeError('Invalid account prefill');
  }
  // A failure needs a known error, and its step may only be absent or 'code'. An ok that is
  // neither true nor false fits neither branch and is refused.
  const failed = ok === false && isOneOf(error, ERRORS) && (step === undefined || step === 'code');
  if (!failed && !(ok === true && isOneOf(step, STEPS))) throw new TypeError('Invalid onboarding result');
  // Only a success can get this far with a delivery, as a failure that has one was refused above.
  if (delivery !== undefined && !isOneOf(delivery, DELIVERIES)) throw new TypeError('Invalid delivery');
  return { ...value } as unknown as InvitationOnboardingResult;
}

function isOneOf(value: unknown, values: readonly string[]): boolean {
  return typeof value === 'string' && values.includes(value);
}

function matches(value: unknown, pattern: RegExp): boolean {
  return typeof value === 'string' && pattern.test(value);
}

function isDeadline(value: unknown): boolean {
  return typeof value === 'string' && value.length <= 64 && denotesInstant(value);
}

/** The address travels as it was typed; only its form is tested without the outer white space. */
function isEmail(value: unknown): boolean {
  return typeof value === 'string' && value.length <= MAX_EMAIL_LENGTH && trimmedEmail(value) !== null;
}

function isDisplayName(value: unknown): boolean {
  return typeof value === 'string' && value.length <= MAX_DISPLAY_NAME_LENGTH && value.trim() !== '';
}

function isNewPassword(value: unknown): boolean {
  // The length counts UTF-16 units, so an emoji adds 2 towards the 8.
  return typeof value === 'string' && value.length >= MIN_PASSWORD_UNITS && isStrongPassword(value);
}

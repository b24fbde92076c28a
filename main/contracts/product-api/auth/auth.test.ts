/*
 * Runs sample sign-in states, results, sign-up input and invitation messages through their parsers
 * and compares either the returned value or the refusal. The tables pair an input with its
 * message, and in the invitation tables null stands for acceptance. Shared samples are spread and
 * changed in a field or two, so that a refusal can be traced to the change.
 */
import { expect, test } from 'vitest';
import { ids } from '../testing/samples.ts';
import { parseNewOrganization, parseSignUp } from './inputs.ts';
import { parseInvitationOnboardingCommand, parseInvitationOnboardingResult } from './invitation.ts';
import { parseAuthCommandResult, parseSignUpCommandResult } from './results.ts';
import { parseAuthState } from './state.ts';

const ready = {
  kind: 'ready',
  organizationId: ids.organization,
  organizationName: 'Acme',
  userId: ids.user,
  userName: 'Ann Lee',
  userInitials: 'AL',
};
const choosing = { kind: 'organization_required', organizations: [] };
/**
 * The entries share one id, so these lists differ only in length, and a duplicate is no ground for
 * refusal.
 */
const many = (length: number) => Array.from({ length }, () => ({ id: ids.organization, name: 'Acme' }));

test('each state of the sign-in has its own fields and bounds', () => {
  // A ready state takes 101 organizations because its limit is 1000, and the empty userEmail
  // passes where an organization is still to be chosen. The table below refuses both with the two
  // states swapped.
  for (const state of [
    { kind: 'signed_out' },
    ready,
    { ...ready, organizations: many(101) },
    { ...choosing, userEmail: '' },
    { kind: 'ai_setup_required', account: ready, checkFailed: false },
  ]) {
    expect(parseAuthState(state)).toEqual(state);
  }
});

test.each<[Record<string, unknown>, string]>([
  [{ kind: 'paused', extra: 1 }, 'auth state is invalid'],
  [{ ...ready, email: 'x' }, 'Unexpected field: email'],
  [{ ...ready, userEmail: '' }, 'userEmail is invalid'],
  [{ ...choosing, organizations: many(101) }, 'organizations exceeds its item limit'],
  [{ kind: 'ai_setup_required', account: choosing, checkFailed: false }, 'Invalid onboarding account'],
])('%o is no state', (state, message) => {
  expect(() => parseAuthState(state)).toThrow(message);
});

test('a result is a success or a known failure', () => {
  const failure = { ok: false, code: 'weak_password' };
  expect(parseSignUpCommandResult({ ok: true, verificationRequired: true }).ok).toBe(true);
  expect([parseAuthCommandResult(failure), parseSignUpCommandResult(failure)]).toEqual([failure, failure]);
  // With ok true the success parser is chosen, and it knows no code field. With ok 'yes' the value
  // goes to the failure parser, which takes nothing but false.
  expect(() => parseAuthCommandResult({ ok: true, code: 'unavailable' })).toThrow('Unexpected field: code');
  expect(() => parseAuthCommandResult({ ok: 'yes', code: 'unavailable' })).toThrow(
    'Invalid authentication result.',
  );
});

const account = { displayName: ' Ann Lee ', password: 'Secret12', email: ' ann@example.org ' };
const organization = {
  name: ' Acme ',
  idempotencyKey: ids.organization,
  websiteDomain: 'HTTP://Acme.EXAMPLE/about',
};

test('what a member types is tidied, their password never', () => {
  // The spaces count: with them the password has 9 characters, while trimmed it would have 7 and
  // be refused.
  expect(parseSignUp({ ...account, password: ' Secret1 ' })).toEqual({
    displayName: 'Ann Lee',
    password: ' Secret1 ',
    email: 'ann@example.org',
  });
  // toMatchObject leaves the idempotency key unchecked. The website loses its scheme and path and
  // comes back in lower case.
  expect(parseNewOrganization(organization)).toMatchObject({ name: 'Acme', websiteDomain: 'acme.example' });
});

// The password of 'Sec1' and two emoji is 8 UTF-16 units long but has only 6 characters, below the
// least of 8.
test.each<[() => unknown, string]>([
  [() => parseSignUp({ ...account, displayName: '  ' }), 'Invalid display name.'],
  [() => parseSignUp({ ...account, password: 'secret12' }), 'Invalid signup password input.'],
  [() => parseSignUp({ ...account, password: 'Sec1😀😀' }), 'Invalid signup password input.'],
  [() => parseNewOrganization({ ...organization, idempotencyKey: 'key' }), 'Invalid idempotency key.'],
  ...[
    'localhost',
    '10.0.0.1',
    'acme',
    'https://a@acme.example',
    'acme.example:8443',
    'acme.internal',
    'ftp://acme.example',
  ].map((websiteDomain): [() => unknown, string] => [
    () => parseNewOrganization({ ...organization, websiteDomain }),
    'Invalid company website.',
  ]),
])('bad input is refused: %#', (read, message) => {
  expect(read).toThrow(expect.objectContaining({ name: 'ProductContractError', message }));
});

test.each<[Record<string, unknown>, string | null]>([
  [{ action: 'begin', email: ' ann@example.org ' }, null],
  [{ action: 'verify', email: 'ann@example.org', code: 'a1B2c3' }, null],
  [{ action: 'choose', extra: 1 }, 'Invalid onboarding command'],
  [{ action: 'verify', email: 'ann@example.org', code: 'a1B2c' }, 'Invalid code'],
  [{ action: 'complete', displayName: 'Ann', password: 'Secret1\n2' }, 'Invalid account setup'],
  [{ action: 'accept', invitationId: 'x' }, 'Invalid invitation'],
])('the invitation command %o', (command, refusal) => {
  if (refusal === null) expect(parseInvitationOnboardingCommand(command)).toEqual(command);
  else expect(() => parseInvitationOnboardingCommand(command)).toThrow(refusal);
});

// The empty object passes the key check, since no key is required, and is refused later because
// its ok is neither true nor false.
test.each<[Record<string, unknown>, string | null]>([
  [{ ok: false, error: 'rate_limited', resendAt: '2026-03-02T08:00:00Z' }, null],
  [{ ok: true, step: 'verified', displayName: 'Ann' }, null],
  [{ ok: false, error: 'rate_limited', step: 'verified' }, 'Invalid onboarding result'],
  [{ ok: false, error: 'rate_limited', delivery: 'sent' }, 'Invalid onboarding failure'],
  [{ ok: true, step: 'code', error: 'unavailable' }, 'Invalid onboarding success'],
  [{ ok: true, step: 'code', displayName: 'Ann' }, 'Invalid account prefill'],
  [{ ok: true, step: 'code', expiresAt: 'soon' }, 'Invalid deadline'],
  [{ ok: true, step: 'code', delivery: 'lost' }, 'Invalid delivery'],
  [{}, 'Invalid onboarding result'],
])('the invitation result %o', (result, refusal) => {
  if (refusal === null) expect(parseInvitationOnboardingResult(result)).toEqual(result);
  else expect(() => parseInvitationOnboardingResult(result)).toThrow(refusal);
});

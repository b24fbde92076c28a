/*
 * Runs the session controller's commands against mocked services: browser and password sign-in,
 * sign-up with e-mail verification, invitations and founding an organization. Each test takes a
 * fresh controller from `commandFixture`, whose services succeed by default, and makes single
 * calls fail to see what the member is told and which session remains. Commands build on each
 * other within a test, so the order of the calls matters: a later expectation often rests on the
 * session, pending verification or clock that an earlier step left behind.
 */
import { expect, test, vi } from 'vitest';
import type { SignUpInput } from './auth/auth-repository.ts';
import type { InvitationOnboardingPort } from './auth/invitation-onboarding.ts';
import { SignupVerification } from './auth/signup-verification.ts';
import { CloudSupabaseError } from './errors.ts';
import { organizationSlug } from './session/organizations.ts';
import { settle } from './testing/manual-time.ts';
import { ACME, BOLT, MEMBER, memberPage, sessionFixture, unanswered } from './testing/session-fixture.ts';

const EMAIL = 'ann@acme.example';
const PASSWORD = 'Correct-Horse-9';
/**
 * Serves as idempotency key, invitation id and sign-up code. Its first eight characters,
 * `deadbeef`, come back at the end of the slugs below.
 */
const KEY = 'deadbeef-1111-4111-8111-111111111111';
const STATE_LINK = 'ostrel://auth/email-verified';
/**
 * The error's own code and status are the same for each refusal made here, so only the provider
 * code can lead to different results.
 */
const refusal = (providerCode: string) =>
  new CloudSupabaseError('failed_precondition', 'x', { status: 400, providerCode });

/** The fixture with everything that the commands need; the password service answers with new sessions. */
function commandFixture(stored: Parameters<typeof sessionFixture>[0] = null) {
  // These mocks use `fixture`, which is declared further down. That works because they read it
  // only when a command calls them; a call made while the fixture is still being built would fail
  // on the uninitialized constant.
  const passwordAuth = {
    refreshTokenRecovery: 'supabase-parent' as const,
    getUser: vi.fn(async () => ({ id: MEMBER, email: EMAIL })),
    refreshSession: vi.fn(async () => fixture.cloudSession()),
    signOut: vi.fn(async () => undefined),
    signInWithPassword: vi.fn(async (_email: string, _password: string) => fixture.cloudSession()),
    signUp: vi.fn(async (_input: SignUpInput) => ({ session: null, user: { id: MEMBER, email: EMAIL } })),
    sendRecoveryEmail: vi.fn(async () => undefined),
  };
  const mail = {
    sendVerificationEmail: vi.fn(async () => undefined),
    exchangeSignupCode: vi.fn(async (_code: string, _verifier: string) => fixture.cloudSession()),
  };
  const invitationOnboarding = {
    request: vi.fn<InvitationOnboardingPort['request']>(async () => ({ ok: true, step: 'verified' })),
  };
  const interactiveSignIn = {
    requestSession: vi.fn(async (_signal?: AbortSignal) => ({
      organizationId: BOLT,
      session: fixture.cloudSession(),
    })),
  };
  const organizations = {
    bootstrapCurrentUser: vi.fn(async () => memberPage(ACME, BOLT)),
    createOrganization: vi.fn(async () => ({ id: BOLT })),
    acceptInvite: vi.fn(async () => ({ organizationId: BOLT })),
  };
  const signupVerification = new SignupVerification({
    auth: mail,
    callbackUrl: 'https://app.example/auth/verified',
    nativeCallbackUrl: STATE_LINK,
    // The verification shares the fixture's manual clock, so advancing that clock also runs down
    // the pause before another mail.
    now: () => fixture.time.now(),
  });
  const fixture = sessionFixture(stored, {
    passwordAuth,
    invitationOnboarding,
    interactiveSignIn,
    organizations,
    signupVerification,
    passwordRecoveryRedirectUrl: 'https://app.example/auth/callback',
  });
  return {
    ...fixture,
    passwordAuth,
    mail,
    invitationOnboarding,
    interactiveSignIn,
    organizations,
    signupVerification,
  };
}

test('the browser sign-in enters the organization chosen there, or none when it was dismissed', async () => {
  const { controller, interactiveSignIn, organizations, store } = commandFixture();
  expect((await controller.signIn()).snapshot).toMatchObject({
    phase: 'authenticated',
    selectedOrganizationId: BOLT,
  });
  expect(store.stored).toMatchObject({ selectedOrganizationId: BOLT });
  // The method is recorded for a password sign-in, and left out of the stored session for one
  // through the browser.
  expect(store.stored).not.toHaveProperty('authenticationMethod');
  // The browser still answers with BOLT, but the member now belongs to ACME alone. The command
  // fails, and the session from the first sign-in stays in place.
  organizations.bootstrapCurrentUser.mockResolvedValue(memberPage(ACME));
  await expect(controller.signIn()).rejects.toThrow('organization_not_authorized');
  expect(controller.snapshot.phase).toBe('authenticated');
  interactiveSignIn.requestSession.mockRejectedValueOnce(new Error('x'));
  expect((await controller.signIn()).errors).toEqual([{ code: 'interactive_sign_in_failed' }]);
  // This fixture is built without a browser sign-in, which is told as an exception and not as an
  // entry in `errors`.
  await expect(sessionFixture(null).controller.signIn()).rejects.toThrow('interactive_sign_in_unavailable');
});

test('whoever gives up on the browser can go another way at once', async () => {
  const { controller, interactiveSignIn } = commandFixture();
  interactiveSignIn.requestSession.mockImplementation((signal) => unanswered(signal));
  // The second attempt ends the first, which reports a failed sign-in. The phase must still be
  // `authenticating` afterwards, because it now belongs to the second.
  const [first, second] = [controller.signIn(), controller.signIn()];
  expect((await first).errors).toEqual([{ code: 'interactive_sign_in_failed' }]);
  await settle();
  expect(controller.snapshot.phase).toBe('authenticating');
  expect(await controller.checkSignupVerification()).toBeNull();
  // The password sign-in in turn ends the second browser attempt, so `second` settles with one
  // error instead of waiting on.
  expect(await controller.signInWithPassword(EMAIL, PASSWORD)).toEqual({ ok: true });
  expect((await second).errors).toHaveLength(1);
});

test('a password sign-in removes what the account before it left', async () => {
  const { controller, passwordAuth, purge, store } = commandFixture({ minutesLeft: 60 });
  await controller.restore();
  // The clean-up of the earlier account fails once. The new sign-in is then refused and the
  // earlier member stays signed in, so that no account is entered over another's remains.
  purge.signOut.mockRejectedValueOnce(new Error('x'));
  expect(await controller.signInWithPassword(EMAIL, PASSWORD)).toEqual({ ok: false, code: 'unavailable' });
  expect(controller.snapshot.phase).toBe('authenticated');
  expect(await controller.signInWithPassword(EMAIL, PASSWORD)).toEqual({ ok: true });
  // One failed clean-up and one that succeeded.
  expect(purge.signOut).toHaveBeenCalledTimes(2);
  expect(controller.snapshot.selectedOrganizationId).toBeNull();
  expect(store.stored).toMatchObject({ authenticationMethod: 'password' });
  // The password is accepted this time and only the look-up of the user fails, which has a code of
  // its own to tell it from a refused sign-in.
  passwordAuth.getUser.mockRejectedValueOnce(new CloudSupabaseError('unavailable', 'x'));
  expect(await controller.signInWithPassword(EMAIL, PASSWORD)).toEqual({
    ok: false,
    code: 'setup_unavailable',
  });
});

// The provider code decides where it is known. An unknown one, a 401 without any, and an error
// that is no cloud error all end as `unavailable`, so a wrong password is reported only when the
// service said so.
test.each([
  [refusal('invalid_credentials'), 'invalid_credentials'],
  [refusal('otp_expired'), 'verification_expired'],
  [refusal('something_new'), 'unavailable'],
  [new CloudSupabaseError('rate_limited', 'x', { providerCode: 'over_request_rate_limit' }), 'rate_limited'],
  [new CloudSupabaseError('unauthenticated', 'x', { status: 401 }), 'unavailable'],
  [new TypeError('x'), 'unavailable'],
])('a refused sign-in is told as "%s"', async (error, code) => {
  const { controller, passwordAuth } = commandFixture();
  passwordAuth.signInWithPassword.mockRejectedValue(error);
  expect(await controller.signInWithPassword(EMAIL, PASSWORD)).toEqual({ ok: false, code });
  passwordAuth.sendRecoveryEmail.mockRejectedValue(error);
  // Recovery involves no password, so `invalid_credentials` would make no sense to the member and
  // becomes `unavailable`. The other codes are the same for both commands.
  expect(await controller.recoverPassword(EMAIL)).toEqual({
    ok: false,
    code: code === 'invalid_credentials' ? 'unavailable' : code,
  });
});

test('a new account waits for its e-mail link, which then signs it in', async () => {
  const { controller, mail, passwordAuth, time } = commandFixture();
  // Signing up tries the password first. This refusal means there is no account to enter, and only
  // then is one created.
  passwordAuth.signInWithPassword.mockRejectedValueOnce(refusal('invalid_credentials'));
  // The space and the capitals must be gone when the address is reported back below.
  const input = { displayName: 'Ann', email: ` ${EMAIL.toUpperCase()}`, password: PASSWORD };
  expect(await controller.signUp(input)).toEqual({ ok: true, verificationRequired: true });
  const [sent] = passwordAuth.signUp.mock.calls[0] ?? [];
  const page = new URL(sent?.redirectTo ?? '');
  expect(page.searchParams.get('desktop')).toBe('ostrel');

  // Looking at the state tries the sign-in again; `email_not_confirmed` means that the member has
  // yet to open the link.
  passwordAuth.signInWithPassword.mockRejectedValueOnce(refusal('email_not_confirmed'));
  // The clock has not moved since the sign-up, so this is also the moment from which the 60
  // seconds to `resendAt` count.
  const sentAt = time.now();
  expect(await controller.checkSignupVerification()).toEqual({
    kind: 'verification_required',
    email: EMAIL,
    expired: false,
    checkFailed: false,
    resendAt: sentAt + 60_000,
  });
  expect(await controller.resendVerification()).toEqual({ ok: false, code: 'rate_limited' });
  // Exactly 60,000 ms are enough: the pause is over at `resendAt`, not after it.
  await time.advance(60_000);
  expect(await controller.resendVerification()).toEqual({ ok: true });

  // The link has to bring back the `state` that was put into the redirect address, which ties it
  // to this sign-up.
  const link = `${STATE_LINK}?code=${KEY}&state=${page.searchParams.get('state')}`;
  mail.exchangeSignupCode.mockRejectedValueOnce(new CloudSupabaseError('unavailable', 'x'));
  await expect(controller.handleSignupCallback(link)).rejects.toThrow();
  // The link is kept, so the next look at the state finishes the sign-up.
  expect(await controller.checkSignupVerification()).toBeNull();
  // The failed exchange and the one repeated by the look at the state.
  expect(mail.exchangeSignupCode).toHaveBeenCalledTimes(2);
  expect(controller.snapshot.phase).toBe('authenticated');
  // The finished sign-up is no longer pending, so the same link cannot be used twice.
  await expect(controller.handleSignupCallback(link)).rejects.toThrow('No pending verification');
});

test('signing up again signs in, and never makes a second account for the member at hand', async () => {
  const { controller, passwordAuth } = commandFixture();
  const input = { displayName: 'Ann', email: EMAIL, password: PASSWORD };
  // The password service accepts the sign-in by default, so the account counts as existing and no
  // verification is needed.
  expect(await controller.signUp(input)).toEqual({ ok: true, verificationRequired: false });
  // Now somebody is signed in. The same address in capitals is still the same member, while
  // another address is refused as a mismatch.
  expect(await controller.signUp({ ...input, email: EMAIL.toUpperCase() })).toMatchObject({ ok: true });
  expect(await controller.signUp({ ...input, email: 'bo@acme.example' })).toEqual({
    ok: false,
    code: 'account_mismatch',
  });
  expect(passwordAuth.signUp).not.toHaveBeenCalled();
});

test('an unconfirmed account goes on to its verification', async () => {
  const { controller, passwordAuth } = commandFixture();
  // Refuses every attempt, not just one, because the look at the state below signs in again.
  passwordAuth.signInWithPassword.mockRejectedValue(refusal('email_not_confirmed'));
  expect(await controller.signInWithPassword(EMAIL, PASSWORD)).toEqual({
    ok: false,
    code: 'email_not_confirmed',
  });
  // The same pause of 60 seconds as after a sign-up, counted from a clock at 0.
  expect(await controller.checkSignupVerification()).toMatchObject({ email: EMAIL, resendAt: 60_000 });
  expect(await controller.cancelVerification()).toEqual({ ok: true });
  expect(await controller.checkSignupVerification()).toBeNull();
});

test('an invited person verifies an address, sets up the account and is signed in', async () => {
  const { controller, invitationOnboarding } = commandFixture();
  const setUp = { action: 'complete', displayName: 'Ann', password: PASSWORD } as const;
  // Completing needs the address and code of an earlier `verify`; without them the member has to
  // start over.
  expect(await controller.onboard(setUp)).toEqual({ ok: false, error: 'restart_required' });
  const verify = { action: 'verify', email: ` ${EMAIL.toUpperCase()} `, code: 'ABC123' } as const;
  expect(await controller.onboard(verify)).toEqual({ ok: true, step: 'verified' });
  // The service's `password` step is not passed on: the controller signs the member in and answers
  // `complete`.
  invitationOnboarding.request.mockResolvedValueOnce({ ok: true, step: 'password' });
  expect(await controller.onboard(setUp)).toEqual({ ok: true, step: 'complete' });
  // `setUp` holds neither address nor code. The controller adds those kept from `verify`, with the
  // address trimmed and in lower case.
  expect(invitationOnboarding.request).toHaveBeenLastCalledWith(
    { ...setUp, email: EMAIL, code: 'ABC123' },
    expect.any(AbortSignal),
  );
  expect(controller.snapshot.phase).toBe('authenticated');
  // Beginning an invitation is for somebody not signed in, whereas accepting one works with the
  // session at hand and enters its organization.
  expect(await controller.onboard({ action: 'begin', email: EMAIL })).toEqual({
    ok: false,
    error: 'unavailable',
  });
  expect(await controller.onboard({ action: 'accept', invitationId: KEY })).toEqual({
    ok: true,
    step: 'complete',
  });
  expect(controller.snapshot.selectedOrganizationId).toBe(BOLT);
  // Choosing leaves the organization but keeps the session, so another can be picked.
  expect(await controller.onboard({ action: 'choose' })).toEqual({ ok: true, step: 'complete' });
  expect(controller.snapshot.selectedOrganizationId).toBeNull();
});

test('a new organization is founded and entered, also with a token about to expire', async () => {
  // 5.01 minutes are 300.6 seconds. The second that passes inside the call takes the token to
  // 299.6, just under five minutes, in the middle of the command.
  const { controller, organizations, time } = commandFixture({ minutesLeft: 5.01 });
  await controller.restore();
  organizations.createOrganization.mockImplementation(async () => {
    // The call gets its token as every backend call does, while the command holds the lock.
    await time.advance(1000);
    // The stored token is still valid and must be handed out as it is, since the command that
    // waits for this call holds the lock.
    expect(await controller.waitForAccessToken()).toBe('stored-access-token');
    return { id: BOLT };
  });
  // The name is trimmed, the address reduced to its host in lower case, and the slug made from the
  // name and the key.
  const input = { name: ' Bölt & Co ', websiteDomain: 'https://Bolt.example/about', idempotencyKey: KEY };
  expect(await controller.createOrganization(input)).toEqual({ ok: true });
  expect(organizations.createOrganization).toHaveBeenCalledWith(
    { name: 'Bölt & Co', websiteDomain: 'bolt.example', slug: 'bolt-co-deadbeef', idempotencyKey: KEY },
    expect.any(AbortSignal),
  );
  expect(controller.snapshot.selectedOrganizationId).toBe(BOLT);
  expect(await controller.createOrganization({ ...input, websiteDomain: 'intranet' })).toMatchObject({
    ok: false,
  });
  // Still one call: `intranet` is refused before the backend is asked.
  expect(organizations.createOrganization).toHaveBeenCalledTimes(1);
});

// A name without usable characters falls back to `organization`; accents go, and a run of spaces
// becomes one hyphen. In the last row the name would make 49 characters: the `b` is cut, and the
// hyphen before it too, so none is doubled before the suffix.
test.each([
  ['!!!', 'organization-deadbeef'],
  ['Ćafé   9', 'cafe-9-deadbeef'],
  [`${'a'.repeat(47)} b`, `${'a'.repeat(47)}-deadbeef`],
])('the slug of "%s" is %s', (name, slug) => {
  expect(organizationSlug(name, KEY)).toBe(slug);
});

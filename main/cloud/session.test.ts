/*
 * Drives the session controller through restore, token requests, refresh, choice of organization,
 * sign-out and quit, against a fixture with a mocked backend, store and purge and a clock moved by
 * hand. A test states how many minutes the stored access token has left, or null for no session,
 * and then bends single answers of the mocks. Work is started first and awaited later, with
 * `settle` or `time.advance` between, because a call that waits on the clock would otherwise never
 * end. Outcomes are read from the returned errors, the published snapshots, the stored record and
 * the counts of mock calls.
 */
import { expect, test, vi } from 'vitest';
import { CloudSupabaseError, mapCloudError } from './errors.ts';
import type { DesktopSessionSnapshot } from './session.ts';
import { ValidationBackoff } from './session/backoff.ts';
import { settle } from './testing/manual-time.ts';
import {
  ACME,
  BOLT,
  MEMBER,
  memberPage,
  sessionFixture,
  STRANGER,
  unanswered,
} from './testing/session-fixture.ts';

const MINUTE = 60_000;
/**
 * The options come last, so they can replace the 503. Without `requestNotSent` the error leaves
 * open whether the backend did the work.
 */
const outage = (options = {}) => new CloudSupabaseError('unavailable', 'x', { status: 503, ...options });
const codesOf = (result: { readonly errors: readonly { readonly code: string }[] }) =>
  result.errors.map(({ code }) => code);

test('a stored session is confirmed and published without its tokens', async () => {
  const { controller, store } = sessionFixture({ minutesLeft: 60 });
  // The list starts with the present snapshot because `subscribe` reports only later changes; the
  // expected three entries would be four if it also sent the present one.
  const snapshots: DesktopSessionSnapshot[] = [controller.snapshot];
  controller.subscribe((snapshot) => snapshots.push(snapshot));
  const result = await controller.restore();
  expect(result.errors).toEqual([]);
  expect(snapshots.map(({ phase }) => phase)).toEqual(['not_restored', 'restoring', 'authenticated']);
  expect(snapshots.map(({ sequence }) => sequence)).toEqual([0, 1, 2]);
  expect(result.snapshot).toMatchObject({
    user: { id: MEMBER, displayName: 'Ann' },
    organizations: [{ name: 'Acme' }, { name: 'Bolt' }],
    selectedOrganizationId: ACME,
  });
  // The fixture's token values contain the word "token", so one search over everything published
  // is enough.
  expect(JSON.stringify([snapshots, result])).not.toContain('token');
  // A confirmed session that did not change is not written again.
  expect(store.save).not.toHaveBeenCalled();
  expect(await controller.getAccessToken()).toBe('stored-access-token');
});

test('without a stored session nobody is signed in, and an unreadable one is reported', async () => {
  const { controller, store } = sessionFixture(null);
  expect((await controller.restore()).snapshot.phase).toBe('signed_out');
  expect(await controller.getAccessToken()).toBeNull();
  // The rejection stays in force for both restores below, which also shows that a failed restore
  // can be tried again.
  store.load.mockRejectedValue(new Error('x'));
  expect(await controller.restore()).toMatchObject({ snapshot: { phase: 'failed' } });
  expect(codesOf(await controller.restore())).toEqual(['local_session_read_failed']);
});

test('many calls share one refresh, which begins 5 minutes before the token expires', async () => {
  const { auth, controller, organizations, store, time } = sessionFixture({ minutesLeft: 60 });
  await controller.restore();
  // With 60 minutes left the refresh is due after 55. One millisecond earlier the stored token is
  // still handed out, and the next millisecond brings the new one.
  await time.advance(55 * MINUTE - 1);
  expect(await controller.waitForAccessToken()).toBe('stored-access-token');
  await time.advance(1);
  const tokens = await Promise.all(Array.from({ length: 10 }, () => controller.waitForAccessToken()));
  expect(new Set(tokens)).toEqual(new Set(['access-token-1']));
  expect(auth.refreshSession).toHaveBeenCalledTimes(1);
  // One call belongs to the restore and one to the validation that the ten callers share.
  expect(organizations.bootstrapCurrentUser).toHaveBeenCalledTimes(2);
  expect(store.stored).toMatchObject({ refreshToken: 'refresh-token-1', selectedOrganizationId: ACME });
});

test('a sign-in that could not be stored is stored when the runtime quits', async () => {
  const { cloudSession, controller, store } = sessionFixture(null);
  store.save.mockRejectedValue(new Error('The disk is full.'));
  await controller.installAuthenticatedSession(cloudSession());
  expect(store.stored).toBeNull();
  store.save.mockReset();
  // `finishRenewal` has to come before `shutdown`: it is the step that makes up for the failed
  // save once the store works again.
  await controller.finishRenewal();
  controller.shutdown();
  expect(store.stored).toMatchObject({ refreshToken: 'refresh-token-1' });
});

test('a validation ends with its last caller, and its refresh goes on for the next', async () => {
  // Four minutes is inside the five-minute margin, so the restore begins with a refresh, and the
  // open promise decides when that refresh is answered.
  const { auth, cloudSession, controller, time } = sessionFixture({ minutesLeft: 4 });
  const answer = Promise.withResolvers<ReturnType<typeof cloudSession>>();
  auth.refreshSession.mockReturnValue(answer.promise);
  const [first, second] = [new AbortController(), new AbortController()];
  const calls = [controller.restore(first.signal), controller.restore(second.signal)];
  const outcomes = Promise.allSettled(calls);
  await settle();
  first.abort();
  await settle();
  // The second caller still waits, so the abort of the first must not end the validation for both.
  expect(controller.snapshot.phase).toBe('restoring');
  second.abort();
  expect((await outcomes).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  // The refresh request was not dropped with its callers. This call joins it, and a second request
  // would risk using the same refresh token twice.
  const next = controller.getAccessToken();
  await time.advance(1000);
  answer.resolve(cloudSession());
  expect(await next).toBe('access-token-1');
  expect(auth.refreshSession).toHaveBeenCalledTimes(1);
});

test('tokens that are on their way when the runtime quits serve its next start', async () => {
  const { auth, cloudSession, controller, store, time } = sessionFixture({ minutesLeft: 4 });
  const answer = Promise.withResolvers<ReturnType<typeof cloudSession>>();
  auth.refreshSession.mockReturnValue(answer.promise);
  const start = new AbortController();
  // The abort makes the restore reject. Catching that here lets the test wait for its end without
  // failing.
  const restored = controller.restore(start.signal).catch(() => undefined);
  await settle();
  start.abort();
  await restored;
  // `finishRenewal` waits for the refresh still under way, so the new tokens are saved before
  // `shutdown`. The selected organization must survive too, although no validation was completed.
  const finished = controller.finishRenewal();
  await time.advance(1000);
  answer.resolve(cloudSession());
  await finished;
  controller.shutdown();
  expect(store.stored).toMatchObject({ refreshToken: 'refresh-token-1', selectedOrganizationId: ACME });
});

// The last column counts the refresh requests after two restores. In the first two rows the
// refresh token was surely not used, so the second restore sends it again. With a lost answer it
// may be spent, so it is held back while the access token still works.
test.each([
  ['never left this computer', outage({ requestNotSent: true, status: null }), 2],
  ['came too often', new CloudSupabaseError('rate_limited', 'x', { status: 429 }), 2],
  ['lost its answer', outage(), 1],
])('a refresh that %s is repeated only where nothing can be lost', async (_, failure, sent) => {
  const { auth, controller, time } = sessionFixture({ minutesLeft: 4 });
  auth.refreshSession.mockRejectedValueOnce(failure);
  expect(codesOf(await controller.restore())).toEqual([]);
  expect(await controller.getAccessToken()).toBe('stored-access-token');
  await controller.restore();
  expect(auth.refreshSession).toHaveBeenCalledTimes(sent);
  // Once the access token has expired, the doubtful refresh token is the only way back.
  await time.advance(5 * MINUTE);
  expect((await controller.restore()).snapshot.phase).toBe('authenticated');
  // The total is two in each row: the first two rows had already renewed on their second request,
  // and the third sends its second request only now.
  expect(auth.refreshSession).toHaveBeenCalledTimes(2);
});

test('calls go on with the present token while the renewal gets no answer', async () => {
  const { auth, cloudSession, controller, organizations, time } = sessionFixture({ minutesLeft: 60 });
  await controller.restore();
  // Four minutes remain, so a renewal is due but the present token still works.
  await time.advance(56 * MINUTE);
  const answer = Promise.withResolvers<ReturnType<typeof cloudSession>>();
  auth.refreshSession.mockReturnValueOnce(answer.promise);
  const first = controller.waitForAccessToken();
  // After five seconds without an answer the caller gets the present token instead of waiting for
  // the renewal.
  await time.advance(5000);
  expect(await first).toBe('stored-access-token');
  expect(await controller.waitForAccessToken()).toBe('stored-access-token');
  // The validation went on with the old token after the wait: one call from the restore, one from
  // here.
  expect(organizations.bootstrapCurrentUser).toHaveBeenCalledTimes(2);
  const check = controller.refresh();
  // Now the check itself hangs as well, and a caller must still get the token that is known to
  // work.
  auth.getUser.mockImplementationOnce((_, signal) => unanswered(signal));
  expect(await controller.waitForAccessToken()).toBe('stored-access-token');
  await time.advance(20_000);
  answer.resolve(cloudSession());
  await time.advance(10_000);
  await check;
  // Only once the late answer is in and the check is over do callers get the new token.
  const renewed = controller.waitForAccessToken();
  await time.advance(1000);
  expect(await renewed).toBe('access-token-1');
});

test('an access token that the backend counts as expired is renewed, not signed out', async () => {
  const { auth, controller, organizations, time } = sessionFixture({ minutesLeft: 60 });
  const expired = new CloudSupabaseError('unauthenticated', 'x', {
    status: 401,
    providerCode: 'jwt_expired',
  });
  organizations.bootstrapCurrentUser.mockRejectedValueOnce(expired);
  // By the local clock the token has an hour left, so the refusal is first reported as an outage.
  // The next restore then renews it instead of trusting the local date.
  expect(codesOf(await controller.restore())).toEqual(['cloud_unavailable']);
  // One second is the longest first wait that ValidationBackoff gives, as the last test shows.
  await time.advance(1000);
  expect((await controller.restore()).snapshot.phase).toBe('authenticated');
  expect(auth.refreshSession).toHaveBeenCalledTimes(1);
});

/**
 * `badToken` refuses the access token and leaves the refresh token in question, while `spentToken`
 * refuses the refresh token, after which there is no way back.
 */
const badToken = new CloudSupabaseError('permission_denied', 'x', { status: 403, providerCode: 'bad_jwt' });
const spentToken = new CloudSupabaseError('failed_precondition', 'x', {
  providerCode: 'refresh_token_not_found',
});

// The columns are how often the access token is refused, what the refresh is answered with, and
// the resulting phase. The third row also guards against a loop: a new token that is refused does
// not lead to another refresh.
test.each([
  ['goes on at once', 1, null, 'authenticated'],
  ['signs out when that is refused', 1, spentToken, 'signed_out'],
  ['keeps the session when the new token is refused too', 2, null, 'failed'],
])('a token refused before its date gets one refresh, and %s', async (_name, refusals, refusal, phase) => {
  const { auth, controller } = sessionFixture({ minutesLeft: 60 });
  for (let count = 0; count < refusals; count += 1) auth.getUser.mockRejectedValueOnce(badToken);
  if (refusal) auth.refreshSession.mockRejectedValueOnce(refusal);
  expect((await controller.restore()).snapshot.phase).toBe(phase);
  expect(auth.refreshSession).toHaveBeenCalledTimes(1);
});

test('an outage leaves the member signed in, and the calls of their action wait for its end', async () => {
  const { auth, controller, recovery, time } = sessionFixture({ minutesLeft: 60 });
  await controller.restore();
  const notices: boolean[] = [];
  recovery.subscribeInteractiveAuthRecovery((recovering) => notices.push(recovering));
  auth.getUser.mockRejectedValue(outage({ retryAfterMilliseconds: 5000 }));
  await controller.refresh();
  expect(controller.snapshot).toMatchObject({
    phase: 'authenticated',
    validation: 'unavailable',
    errorCode: 'cloud_unavailable',
  });
  const token = recovery.withInteractiveAuthRecovery(() => controller.waitForAccessToken());
  // The server asked for 5000 ms. The restore and the failed refresh make two calls, so one
  // millisecond before the end the count must still be two. The third attempt fails as well, and
  // the fourth, five seconds later, succeeds.
  await time.advance(4999);
  expect(auth.getUser).toHaveBeenCalledTimes(2);
  await time.advance(1);
  expect(notices).toEqual([true]);
  auth.getUser.mockResolvedValue({ id: MEMBER, email: null });
  await time.advance(5000);
  expect(await token).toBe('stored-access-token');
  // Subscribers hear of the start and the end of the recovery once each, not of each attempt.
  expect(notices).toEqual([true, false]);
});

test('what the member presses does not wait until the backend wants to be asked again', async () => {
  const { auth, controller } = sessionFixture({ minutesLeft: 60 });
  auth.getUser.mockRejectedValueOnce(outage({ retryAfterMilliseconds: 60_000 }));
  await controller.restore();
  const waiting = controller.refresh();
  await settle();
  expect(auth.getUser).toHaveBeenCalledTimes(1);
  // The clock is not moved in this test, so only `hurry` can end the 60-second wait.
  controller.hurry();
  expect((await waiting).snapshot.phase).toBe('authenticated');
});

test('a waiting action ends after 30 seconds or when the member cancels; background work waits on', async () => {
  const { auth, controller, recovery, time } = sessionFixture({ minutesLeft: 60 });
  auth.getUser.mockRejectedValue(outage());
  const settled = vi.fn();
  // This call is made outside `withInteractiveAuthRecovery`, so neither the time limit nor the
  // cancel applies to it. The spy would record either outcome.
  const background = controller.waitForAccessToken().finally(settled);
  const failureOf = (work: Promise<unknown>) => work.catch((error: Error) => error.message);
  const act = () => failureOf(recovery.withInteractiveAuthRecovery(() => controller.waitForAccessToken()));
  const late = act();
  await time.advance(30_000);
  expect(await late).toContain('timed out');
  const cancelled = act();
  // 25 seconds is short of the limit of 30, so the end can only come from the cancel.
  await time.advance(25_000);
  recovery.cancelInteractiveAuthRecovery();
  expect(await cancelled).toContain('cancelled');
  expect(settled).not.toHaveBeenCalled();
  // After 55 seconds the background call is still pending; shutting down has to reject it, or it
  // would wait for good.
  controller.shutdown();
  await expect(background).rejects.toThrow();
});

test('work that is woken by the validation for an action does not count as the action', async () => {
  const { auth, controller, recovery, time } = sessionFixture({ minutesLeft: 60 });
  await controller.restore();
  auth.getUser.mockRejectedValue(outage());
  // The subscriber may run in the middle of a validation that the action started, and its own
  // request must still count as background work. The rejection is caught because `shutdown` ends
  // these calls at the end of the test.
  controller.subscribe(({ validation }) => {
    if (validation === 'unavailable') controller.waitForAccessToken().catch(() => undefined);
  });
  await controller.refresh();
  const action = recovery.withInteractiveAuthRecovery(() => controller.waitForAccessToken());
  const failed = expect(action).rejects.toThrow('timed out');
  await time.advance(30_000);
  await failed;
  const recovering = vi.fn();
  recovery.subscribeInteractiveAuthRecovery(recovering);
  // The action is over but the subscriber's calls still wait. If they had been taken for part of
  // the action, its recovery would be announced again during these 15 seconds.
  await time.advance(15_000);
  expect(recovering).not.toHaveBeenCalled();
  controller.shutdown();
});

/**
 * Returns a function so that each call builds its own error, through the same mapping of status
 * and body as real answers.
 */
const refusal = (status: number, body: Record<string, unknown>) => () =>
  Promise.reject(mapCloudError(status, body, 'x'));

test.each([
  ['a page in place of an answer', 401, {}],
  ['a page in place of an answer', 403, {}],
  ['the key of another gateway', 401, { message: 'Invalid API key' }],
  ['a right that the member lacks', 403, { code: '42501', message: 'not_allowed' }],
])('%s (%d) is an outage and signs nobody out', async (_, status, body) => {
  const { auth, controller, organizations, purge } = sessionFixture({ minutesLeft: 60 });
  await controller.restore();
  // The first round refuses the user check, the second lets it pass and refuses the list of
  // organizations. A status of 401 or 403 alone must not end the session in either place.
  for (const call of [auth.getUser, organizations.bootstrapCurrentUser]) {
    call.mockImplementationOnce(refusal(status, body));
    expect(codesOf(await controller.refresh())).toEqual(['cloud_unavailable']);
    expect(controller.snapshot).toMatchObject({ phase: 'authenticated', validation: 'unavailable' });
    // Ends the wait after the failure, so that the refresh in the next round asks the backend at
    // once.
    controller.hurry();
  }
  expect(purge.signOut).not.toHaveBeenCalled();
});

test.each([
  ['is refused', refusal(403, { code: 403, error_code: 'session_not_found', msg: 'x' })],
  ['belongs to somebody else', async () => ({ id: STRANGER, email: null })],
])('a session that %s is removed with its local data', async (_, getUser) => {
  const { auth, controller, purge, store } = sessionFixture({ minutesLeft: 60 });
  await controller.restore();
  auth.getUser.mockImplementation(getUser);
  // The purge fails as well: the member is signed out and the stored session removed all the same,
  // and both errors are reported in that order.
  purge.signOut.mockRejectedValue(new Error('x'));
  const result = await controller.refresh();
  expect(codesOf(result)).toEqual(['session_invalid', 'local_purge_failed']);
  expect(result.snapshot).toMatchObject({ phase: 'signed_out', user: null, organizations: [] });
  expect(store.stored).toBeNull();
  expect(purge.signOut).toHaveBeenCalledWith(MEMBER);
});

test.each([
  ['at work', true],
  ['away', false],
])('a member who lost the selected organization while %s keeps none of its data', async (_, atWork) => {
  const { controller, organizations, purge, store } = sessionFixture({ minutesLeft: 60 });
  // Without the restore, the selection is known only from the stored record, and the refresh below
  // is the first validation of this run.
  if (atWork) await controller.restore();
  organizations.bootstrapCurrentUser.mockResolvedValue(memberPage(BOLT));
  const result = await controller.refresh();
  // Bolt is the only organization left, yet it is not chosen in place of the lost one.
  expect(result.snapshot).toMatchObject({ phase: 'authenticated', selectedOrganizationId: null });
  expect(purge.organizationSwitch).toHaveBeenCalledWith({ accountId: MEMBER, organizationId: ACME });
  expect(store.stored?.selectedOrganizationId).toBeNull();
});

test('one empty list of organizations costs the member nothing', async () => {
  const { controller, organizations, purge } = sessionFixture({ minutesLeft: 60 });
  organizations.bootstrapCurrentUser.mockResolvedValueOnce(memberPage());
  await controller.restore();
  // An empty list would mean that Acme is lost and its local data must go. A single one is not
  // believed, neither at the restore nor at a later refresh.
  organizations.bootstrapCurrentUser.mockResolvedValueOnce(memberPage());
  expect((await controller.refresh()).snapshot.selectedOrganizationId).toBe(ACME);
  expect(purge.organizationSwitch).not.toHaveBeenCalled();
});

test('organization pages that contradict each other are refused', async () => {
  const { controller, organizations } = sessionFixture({ minutesLeft: 60 });
  // Each answer is the same page with the same cursor. The second one repeats Acme, and paging has
  // to stop there, since following the cursor would never end.
  organizations.bootstrapCurrentUser.mockResolvedValue({
    ...memberPage(ACME),
    nextMembershipCursor: { id: ACME },
  });
  expect(codesOf(await controller.restore())).toEqual(['invalid_cloud_response']);
  expect(organizations.bootstrapCurrentUser).toHaveBeenCalledTimes(2);
});

test('choosing an organization wins over a validation in flight and ends the calls made for the old one', async () => {
  const { auth, controller, purge, store, time } = sessionFixture({ minutesLeft: 60 });
  await controller.restore();
  // The token is due for renewal, so the request below starts a validation, which then hangs in
  // the user check.
  await time.advance(56 * MINUTE);
  auth.getUser.mockImplementationOnce((_, signal) => unanswered(signal));
  const waiting = controller.waitForAccessToken().catch((error: Error) => error.message);
  await settle();
  expect(controller.snapshot.validation).toBe('refreshing');
  expect((await controller.selectOrganization(BOLT)).errors).toEqual([]);
  // The waiting call was made while Acme was selected. Giving it a token now would let its work go
  // on under Bolt, so it is rejected.
  expect(await waiting).toBe('session_not_authenticated');
  expect(controller.snapshot.selectedOrganizationId).toBe(BOLT);
  expect(purge.organizationSwitch).toHaveBeenCalledWith({ accountId: MEMBER, organizationId: ACME });
  expect(store.stored?.selectedOrganizationId).toBe(BOLT);
});

test('a selection needs a confirmed session and an organization of the member', async () => {
  const { auth, controller, purge } = sessionFixture({ minutesLeft: 60 });
  await expect(controller.selectOrganization(ACME)).rejects.toThrow('session_not_authenticated');
  await controller.restore();
  // The id is well formed but not in the member's list, which is checked before anything is
  // purged.
  await expect(controller.selectOrganization(STRANGER)).rejects.toThrow('organization_not_authorized');
  const { sequence } = controller.snapshot;
  // Choosing what is already selected publishes nothing, so the sequence number stays the same.
  expect((await controller.selectOrganization(ACME)).snapshot.sequence).toBe(sequence);
  purge.organizationSwitch.mockRejectedValueOnce(new Error('x'));
  expect(codesOf(await controller.selectOrganization(BOLT))).toEqual(['local_purge_failed']);
  // The switch happens only after Acme's data is gone, so a failed purge leaves Acme selected.
  expect(controller.snapshot.selectedOrganizationId).toBe(ACME);
  auth.getUser.mockRejectedValueOnce(outage());
  await controller.refresh();
  await expect(controller.selectOrganization(BOLT)).rejects.toThrow('cloud_unavailable');
});

test('nobody gets a token while local data is being removed', async () => {
  const { controller, purge } = sessionFixture({ minutesLeft: 60 });
  await controller.restore();
  const removal = Promise.withResolvers<void>();
  purge.organizationSwitch.mockReturnValue(removal.promise);
  const selection = controller.selectOrganization(BOLT);
  await settle();
  // The removal is held open here. A token given out now could let work write back the data that
  // is being removed.
  expect(await controller.getAccessToken()).toBeNull();
  removal.resolve();
  await selection;
  expect(await controller.getAccessToken()).toBe('stored-access-token');
});

test('a sign-out ends here even when the backend never answers', async () => {
  const { auth, controller, purge, store, time } = sessionFixture({ minutesLeft: 60 });
  await controller.restore();
  auth.signOut.mockImplementation((_, signal) => unanswered(signal));
  // Both calls get the same result object, which is why the purge runs only once.
  const results = Promise.all([controller.signOut(), controller.signOut()]);
  await settle();
  expect(controller.snapshot.phase).toBe('signing_out');
  // During the sign-out the answer is an error, not null, because null would already mean that
  // nobody is signed in.
  await expect(controller.getAccessToken()).rejects.toMatchObject({ code: 'unavailable' });
  // After five seconds the backend is given up on. The sign-out is still complete here, and the
  // missing answer appears only as an error code.
  await time.advance(5_000);
  const [first, second] = await results;
  expect(first).toBe(second);
  expect(codesOf(first)).toEqual(['remote_sign_out_failed']);
  expect(first.snapshot.phase).toBe('signed_out');
  expect(store.stored).toBeNull();
  expect(purge.signOut).toHaveBeenCalledTimes(1);
});

test('background work that asks for a token does not bring back who signed out', async () => {
  const { auth, controller, store } = sessionFixture({ minutesLeft: 60 });
  await controller.restore();
  // Both removals fail, so the session is still stored and the backend still knows it. Only the
  // controller's own state keeps the next token request from restoring it.
  store.clear.mockRejectedValueOnce(new Error('disk full'));
  auth.signOut.mockRejectedValueOnce(outage());
  const { errors, snapshot } = await controller.signOut();
  expect(errors.map(({ code }) => code)).toEqual(['local_session_clear_failed', 'remote_sign_out_failed']);
  expect(await controller.waitForAccessToken()).toBeNull();
  // It is the same snapshot object, so the token request did not even start a restore that would
  // have been published.
  expect(controller.snapshot).toBe(snapshot);
});

test('with a full disk a member signs in, chooses an organization and is remembered once there is space', async () => {
  const { cloudSession, controller, store, time } = sessionFixture(null);
  store.save.mockRejectedValue(new Error('disk full'));
  // A failed save is not among the reported errors, as the session in memory works without it.
  expect(codesOf(await controller.installAuthenticatedSession(cloudSession()))).toEqual([]);
  expect(codesOf(await controller.selectOrganization(BOLT))).toEqual([]);
  expect(await controller.getAccessToken()).toBe('access-token-1');
  await time.advance(2 * MINUTE);
  store.save.mockRestore();
  // No call asks for the save: within this minute the controller tries again by itself, and it
  // stores the later choice of Bolt along with the tokens.
  await time.advance(MINUTE);
  expect(store.stored).toMatchObject({ refreshToken: 'refresh-token-1', selectedOrganizationId: BOLT });
});

test('failed validations come ever later, and a longer wait of the server wins', () => {
  // The full wait doubles from 1000 ms up to a limit of 30,000, and the random number picks a
  // point between half of it and all of it. The sixth step would be 32,000, so it becomes 30,000,
  // or 15,000 with a random number of 0.
  const waits = (random: number) => {
    const backoff = new ValidationBackoff(() => random);
    return Array.from({ length: 7 }, () => {
      backoff.failed(new Error('x'), 0);
      return backoff.remaining(0);
    });
  };
  expect(waits(0)).toEqual([500, 1000, 2000, 4000, 8000, 15_000, 15_000]);
  expect(waits(1)).toEqual([1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]);
  // An unusable random number counts as the middle: 500 plus half of 500 is 750.
  expect(waits(NaN)[0]).toBe(750);
  const day = new ValidationBackoff(() => 1);
  // The server asks for a whole day, and the wait is cut to five minutes.
  day.failed(outage({ retryAfterMilliseconds: 86_400_000 }), 0);
  expect(day.remaining(0)).toBe(300_000);
  const backoff = new ValidationBackoff(() => 1);
  // The backoff's own first wait would be 1000 ms at most, so the server's 45 seconds win.
  backoff.failed(outage({ retryAfterMilliseconds: 45_000 }), 0);
  expect(backoff.remaining(0)).toBe(45_000);
  // With the clock two hours back, plain subtraction would leave 7,245,000 ms. The wait that
  // remains must not exceed the one that was set.
  const clockSetBack = -7_200_000;
  expect(backoff.remaining(clockSetBack)).toBe(45_000);
});

/*
 * Drives the application's auth state, organization switches, sign-in and sign-out against a
 * fixture session whose cloud answers are mocks. A test usually loads the auth state once, which
 * opens ACME for its member, then changes what the cloud, the purge or the local data answers and
 * reads the state again. The local data notes its calls in `localData.calls`, and the order of
 * those entries is what the tests on opening, delivering and purging compare. Tests that care
 * about later steps only empty that array first.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import {
  ACME,
  BOLT,
  MEMBER,
  STRANGER,
  memberPage,
  sessionFixture,
} from '../../cloud/testing/session-fixture.ts';
import { productApplication } from '../testing/application.ts';
import { TestLocalData } from '../testing/local-data.ts';

/**
 * The session's mocks are spread into the result, so a test can change what `organizations`,
 * `auth` or `purge` answer after the application is built. Leaving out `aiSetup` passes undefined
 * on, and the state then reports the agents' check as failed.
 */
function fixture(
  stored: Parameters<typeof sessionFixture>[0] = { minutesLeft: 60 },
  aiSetup?: { loadAiSetupReady: () => Promise<boolean> },
) {
  const localData = new TestLocalData();
  // Interactive sign-in rejects throughout, so a test that gets that far sees a failure and no
  // browser.
  const requestSession = () => Promise.reject(new Error('The browser cannot be opened.'));
  const session = sessionFixture(stored, { interactiveSignIn: { requestSession } });
  const application = productApplication(session, localData, {}, aiSetup && { aiSetup });
  return { application, localData, ...session };
}

/**
 * Compared with `toMatchObject`, so the state may carry further fields. The same object serves as
 * the whole ready state and as the `account` within a state that still asks for the agents' setup.
 */
const ann = {
  kind: 'ready',
  organizationId: ACME,
  organizationName: 'Acme',
  organizationRole: 'owner',
  userId: MEMBER,
  userName: 'Ann',
  userInitials: 'A',
};

test('a restored member finds their organization open, and the agents still to be set up', async () => {
  const { application, localData } = fixture();
  expect(await application.loadAuthState()).toMatchObject({
    kind: 'ai_setup_required',
    account: ann,
    checkFailed: true,
  });
  await application.loadAuthState();
  // Two reads of the state leave one activation: an organization that is already open is not
  // opened again.
  expect(localData.calls).toEqual([`activate ${ACME}`]);
});

test('the agents are asked after until they are ready, and then no more', async () => {
  const loadAiSetupReady = vi.fn(async () => false);
  const { application } = fixture(undefined, { loadAiSetupReady });
  expect(await application.loadAuthState()).toMatchObject({ kind: 'ai_setup_required', checkFailed: false });
  // The rejection is queued for one call, ahead of the standing answer. A check that throws must
  // still yield the setup state, told apart from a plain "not ready" by `checkFailed`.
  loadAiSetupReady.mockRejectedValueOnce(new Error('no catalogue'));
  expect(await application.loadAuthState()).toMatchObject({ kind: 'ai_setup_required', checkFailed: true });
  loadAiSetupReady.mockResolvedValue(true);
  expect(await application.loadAuthState()).toMatchObject(ann);
  expect(await application.loadAuthState()).toMatchObject(ann);
  // Four reads make three checks: false, rejected, true. The fourth read relies on the ready
  // answer before it.
  expect(loadAiSetupReady).toHaveBeenCalledTimes(3);
});

test('a member whose data here is of a newer version is told to update', async () => {
  const { application, localData } = fixture();
  // This activation resolves without an error. The outcome is found only in the snapshot's phase
  // and error code, so the state has to be derived from those.
  localData.activate = async () => {
    localData.snapshot = { ...localData.snapshot, phase: 'empty', errorCode: 'update_required' };
  };
  expect(await application.loadAuthState()).toMatchObject({ kind: 'unavailable', reason: 'update_required' });
});

test('an organization that was joined elsewhere shows, and looking for one leaves the session alone', async () => {
  const { application, organizations, auth, time } = fixture(undefined, {
    loadAiSetupReady: async () => true,
  });
  // Moves the fixture's clock ten seconds on before each read, so that the list can be looked up
  // again. A state other than ready gives false, which fails the comparison with a list.
  const listedLater = async () => {
    await time.advance(10_000);
    const state = await application.loadAuthState();
    return state.kind === 'ready' && state.organizations?.map(({ id }) => id);
  };
  organizations.bootstrapCurrentUser.mockResolvedValue(memberPage(ACME));
  await application.loadAuthState();
  expect(await listedLater()).toEqual([ACME]);
  // One failed lookup must leave the list that was known before, and the member stays ready.
  organizations.bootstrapCurrentUser.mockRejectedValueOnce(new Error('offline'));
  expect(await listedLater()).toEqual([ACME]);
  // Three reads and their lookups have confirmed the user once, so listing organizations does not
  // go through `getUser` again.
  expect(auth.getUser).toHaveBeenCalledTimes(1);
  // The computer's clock was ahead, and is set right.
  await time.advance(-3_600_000);
  // The clock now stands an hour back, and the next read comes ten seconds later, which is 59
  // minutes 50 seconds before the previous lookup. Waiting for the old time plus an interval would
  // hide BOLT for that long.
  organizations.bootstrapCurrentUser.mockResolvedValue(memberPage(ACME, BOLT));
  expect(await listedLater()).toEqual([ACME, BOLT]);
});

test('an organization that refuses its member is closed, and not opened again while its data goes', async () => {
  const { application, controller, localData, organizations, purge } = fixture();
  await application.loadAuthState();
  await controller.accessRefused();
  expect(purge.organizationSwitch).not.toHaveBeenCalled();
  // The refusal above purged nothing. From here on the cloud lists BOLT alone, and the next
  // refusal does close ACME.
  organizations.bootstrapCurrentUser.mockResolvedValue(memberPage(BOLT));
  const purged = Promise.withResolvers<void>();
  purge.organizationSwitch.mockReturnValueOnce(purged.promise);
  // Not awaited yet, because the purge that it starts is held open by `purged`. The poll below
  // waits until that purge has begun, so the state is read in the middle of it.
  const refused = controller.accessRefused();
  await expect.poll(() => purge.organizationSwitch).toHaveBeenCalled();
  expect(await application.loadAuthState()).toMatchObject({
    kind: 'organization_required',
    organizations: [{ id: BOLT }],
  });
  purged.resolve();
  await refused;
  // The read during the purge added no second `activate` for ACME.
  expect(localData.calls).toEqual([`activate ${ACME}`, `purge ${ACME}`]);
});

test('a state that is asked for during a switch does not open the organization that is being left', async () => {
  const { application, localData, purge } = fixture(undefined, { loadAiSetupReady: async () => true });
  await application.loadAuthState();
  const purged = Promise.withResolvers<void>();
  purge.organizationSwitch.mockReturnValueOnce(purged.promise);
  // Neither call is awaited, so the state is asked for while the switch to BOLT is still under
  // way.
  const switching = application.selectOrganization(BOLT);
  const state = application.loadAuthState();
  await expect.poll(() => purge.organizationSwitch).toHaveBeenCalled();
  purged.resolve();
  await switching;
  expect([await state, localData.calls.at(-1)]).toMatchObject([{ organizationId: BOLT }, `activate ${BOLT}`]);
});

test('a member enters a large organization while its first load goes on', async () => {
  const { application, localData } = fixture(undefined, { loadAiSetupReady: async () => true });
  await application.loadAuthState();
  // Opens the data but never settles, like a first load without an end. Entering BOLT must not
  // depend on this promise.
  localData.activate = (scope: LocalDataScope) => {
    localData.open(scope);
    return new Promise<never>(() => undefined);
  };
  // Only the two timeout functions are faked, and they are restored even when an expectation
  // fails.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const entering = Promise.all([application.selectOrganization(BOLT), application.loadAuthState()]);
  // Lets a minute pass at once, so that a wait with a time limit runs out without holding up the
  // test.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await entering).toMatchObject([{ ok: true }, { kind: 'ready', organizationId: BOLT }]);
});

test('another organization is entered before the data of the one before goes', async () => {
  const { application, localData, controller, purge } = fixture();
  await application.loadAuthState();
  localData.calls.length = 0;
  purge.organizationSwitch.mockRejectedValueOnce(new Error('disk'));
  expect(await application.selectOrganization(BOLT)).toMatchObject({ ok: false, issue: 'unavailable' });
  // When the purge fails, usage has been delivered but nothing is purged or activated, and the
  // same switch can be tried again.
  expect(localData.calls).toEqual(['deliver usage']);
  expect(await application.selectOrganization(BOLT)).toEqual({ ok: true, value: null });
  // The first two entries are passed over, the delivery of the failed attempt among them.
  expect(localData.calls.slice(2)).toEqual([`purge ${ACME}`, `activate ${BOLT}`]);
  expect(controller.snapshot.selectedOrganizationId).toBe(BOLT);
  expect(await application.selectOrganization(STRANGER)).toMatchObject({ issue: 'forbidden' });
});

test('signing out removes the local data, and says so when it could not', async () => {
  const { application, localData } = fixture();
  await application.loadAuthState();
  localData.calls.length = 0;
  expect(await application.signOut()).toEqual({ ok: true, value: null });
  // Usage is delivered before the account's data goes, since it could not be read afterwards.
  expect(localData.calls).toEqual(['deliver usage', `purge account ${MEMBER}`]);
  expect(await application.loadAuthState()).toEqual({ kind: 'signed_out' });

  const second = fixture();
  await second.application.loadAuthState();
  vi.spyOn(second.localData, 'purgeAccount').mockRejectedValue(new Error('disk'));
  // A purge that fails turns the result into an issue, yet the session still ends as signed out.
  expect(await second.application.signOut()).toMatchObject({ ok: false, issue: 'auth_expired' });
  expect(second.controller.snapshot.phase).toBe('signed_out');
});

test('a sign-in that fails while the cloud is away costs no local data', async () => {
  const { application, localData, auth, organizations } = fixture();
  await application.loadAuthState();
  // The same error answers both the user check and the organization lookup, so no part of the
  // cloud can vouch for the member.
  const away = new CloudSupabaseError('unavailable', 'away');
  auth.getUser.mockRejectedValue(away);
  organizations.bootstrapCurrentUser.mockRejectedValue(away);
  localData.calls.length = 0;
  expect(await application.signIn()).toMatchObject({ ok: false, issue: 'unavailable' });
  expect(await application.loadAuthState()).toMatchObject({ kind: 'unavailable' });
  // Neither the failed sign-in nor the read after it may touch local data, not even to deliver
  // usage.
  expect(localData.calls).toEqual([]);
});

test.each([
  [
    'no organization chosen',
    null,
    2,
    { kind: 'organization_required', organizations: [{ id: ACME }, { id: BOLT }] },
  ],
  ['no organization at all', null, 0, { kind: 'organization_required', organizations: [] }],
])('%s', async (_, organizationId, count, state) => {
  const { application, organizations } = fixture({ minutesLeft: 60, organizationId });
  // `count` takes ids from the front: 2 gives ACME and BOLT, 0 an empty page. `toMatchObject` also
  // compares the length of arrays, so the expected `[]` demands an empty list.
  organizations.bootstrapCurrentUser.mockResolvedValue(memberPage(...[ACME, BOLT].slice(0, count)));
  expect(await application.loadAuthState()).toMatchObject(state);
});

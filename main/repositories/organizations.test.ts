/*
 * Tests OrganizationsRepository from two sides. The first tests sign in to a running backend and
 * follow whole journeys, while the later ones give TableTransport a list of replies that it hands
 * out in call order. That makes the order of the constructor arguments part of each test: an added
 * or moved repository call shifts every reply after it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type Backend } from '../../standins/backend/main.ts';
import type { OrganizationsPort } from '../cloud/session.ts';
import { CloudSupabaseError } from '../cloud/errors.ts';
import { OrganizationsRepository } from './organizations.ts';
import { signedInTransport, TableTransport } from './testing/transports.ts';

let backend: Backend;
beforeAll(async () => {
  backend = await startBackend();
});
afterAll(() => backend.close());

test('a member finds their organizations, founds another and names its people', async () => {
  const { transport, userId } = await signedInTransport(backend);
  // The intersection type makes the compiler check that the class also satisfies
  // OrganizationsPort.
  const organizations: OrganizationsPort & OrganizationsRepository = new OrganizationsRepository(transport);
  const first = await organizations.bootstrapCurrentUser(userId);
  expect(first.profile.userId).toBe(userId);
  expect(first.organizations.map(({ name }) => name)).toContain('Northfold Coffee');

  const created = await organizations.createOrganization({
    idempotencyKey: crypto.randomUUID(),
    name: 'Harbour Roasters',
    slug: 'harbour-roasters',
    websiteDomain: 'harbour.example',
  });
  expect(created).toMatchObject({ name: 'Harbour Roasters', websiteDomain: 'harbour.example' });
  // Reads one membership, then continues from its cursor. Together the two pages must cover every
  // organization, including the new one.
  const page = await organizations.bootstrapCurrentUser(userId, { limit: 1 });
  const rest = await organizations.bootstrapCurrentUser(userId, {
    limit: 200,
    after: page.nextMembershipCursor,
  });
  const known = [...page.memberships, ...rest.memberships].map(({ organizationId }) => organizationId);
  // Both sides are sorted because order is not under test. A membership skipped or repeated at the
  // page boundary would still make the lists differ.
  expect(known.toSorted()).toEqual([...first.organizations.map(({ id }) => id), created.id].toSorted());
  expect(await organizations.loadProfiles(created.id, [userId])).toEqual([
    { userId, displayName: first.profile.displayName },
  ]);
  await organizations.recordInvitationDesktopLogin();
});

test('somebody who is invited gets a letter, and again when it is asked for', async () => {
  const { transport, organizationId } = await signedInTransport(backend);
  const organizations = new OrganizationsRepository(transport);
  const invite = await organizations.createInvite({
    organizationId,
    email: 'Noor@example.com',
    role: 'member',
  });
  expect(invite).toMatchObject({ deliveryStatus: 'sent' });
  expect(await organizations.resendInvite(invite.inviteId)).toMatchObject({ deliveryStatus: 'sent' });
  const letters = await (await fetch(backend.webOrigin)).text();
  // One letter comes from createInvite and one from resendInvite. The pattern is case-sensitive
  // and lower-case, though the invitation was made with a capital letter, so it also shows that
  // the address was lower-cased.
  expect(letters.match(/sign in as noor@example.com/g)).toHaveLength(2);
});

/**
 * The two timestamps differ in form on purpose of the later expectations: microseconds are cut to
 * .123Z, and 11:30 at +02:00 becomes 09:30 in UTC.
 */
const profileRow = {
  avatar_path: null,
  created_at: '2025-03-01T09:30:00.123456+00:00',
  display_name: 'Ada',
  revision: 1,
  updated_at: '2025-03-01T11:30:00+02:00',
  user_id: person(1),
};
const organizationRow = {
  capability_revocation_epoch: 0,
  created_at: profileRow.created_at,
  creator_email_domain: null,
  id: person(9),
  managed_policy_epoch: 1,
  name: 'Northfold',
  revision: 1,
  slug: 'northfold',
  status: 'active',
  updated_at: profileRow.updated_at,
};
const membershipRow = {
  ...organizationRow,
  department_label: null,
  job_title: null,
  manager_user_id: null,
  onboarded_at: null,
  organization_id: organizationRow.id,
  role: 'member',
  team_label: null,
  user_id: person(1),
};

/**
 * The row constants above already call this, which relies on function hoisting. Zero padding makes
 * text order follow the numbers, so person(2) sorts before person(10), and the tests on page order
 * depend on that.
 */
function person(number: number): string {
  return `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
}

const missing = (message: string, status: number, providerCode: string) =>
  new CloudSupabaseError(status === 404 ? 'not_found' : 'failed_precondition', message, {
    status,
    providerCode,
  });

test('signs in against a backend without the latest column, and without the list of invitations', async () => {
  // 42703 is PostgreSQL's code for an undefined column.
  const noColumn = missing('column organizations.website_domain does not exist', 400, '42703');
  const outage = new CloudSupabaseError('unavailable', 'x');
  // Replies in call order: the profile, the memberships, the failed organization query, its repeat
  // without the column, and the failed invitation list. Sign-in survives both failures, with a
  // null websiteDomain and an empty list.
  const older = new TableTransport([profileRow], [membershipRow], noColumn, [organizationRow], outage);
  const user = await new OrganizationsRepository(older).bootstrapCurrentUser(person(1));
  expect(user.organizations).toMatchObject([{ name: 'Northfold', websiteDomain: null, policyEpoch: 1 }]);
  expect(user.pendingInvitations).toEqual([]);
  expect(user.profile).toMatchObject({
    createdAt: '2025-03-01T09:30:00.123Z',
    updatedAt: '2025-03-01T09:30:00.000Z',
  });

  const noProfile = new OrganizationsRepository(new TableTransport([], [membershipRow]));
  await expect(noProfile.bootstrapCurrentUser(person(1))).rejects.toMatchObject({ code: 'not_found' });
});

/**
 * Ids run upwards from the given number, while the display names restart at 0 on each call.
 */
const people = (from: number, count: number) =>
  Array.from({ length: count }, (_, index) => ({
    userId: person(from + index),
    displayName: `Person ${index}`,
    email: null,
  }));
const query = { purpose: 'workflow_invite', contextId: person(7), search: ' Ada ', cursor: null } as const;

test('a people search goes on page by page, and its cursor serves no other search', async () => {
  // The first page is full with 25 people and names the last of them as nextUserId; the second
  // ends the search with null.
  const transport = new TableTransport(
    { items: people(1, 25), nextUserId: person(25), policyVersion: 3 },
    { items: people(26, 2), nextUserId: null, policyVersion: 3 },
  );
  const repository = new OrganizationsRepository(transport);
  const { nextCursor } = await repository.searchVisiblePeople(person(9), query);
  // Searching for 'ADA' may use the cursor made for ' Ada ' because both are trimmed and
  // lower-cased to 'ada', the text seen in the sent input.
  const next = { ...query, search: 'ADA', cursor: nextCursor };
  expect(await repository.searchVisiblePeople(person(9), next)).toMatchObject({ nextCursor: null });
  expect(transport.calls[1]?.input).toMatchObject({
    search_query: 'ada',
    cursor_user_id: person(25),
    expected_policy_version: 3,
  });
  // Each entry changes one thing the cursor is bound to, or the cursor text itself.
  for (const foreign of [
    { ...next, search: 'Bo' },
    { ...next, contextId: person(8) },
    { ...next, contextId: null },
    { ...next, purpose: 'member_assignment' as const },
    { ...next, cursor: `${nextCursor}.` },
  ]) {
    await expect(repository.searchVisiblePeople(person(9), foreign)).rejects.toThrow('search is invalid');
  }
  // Still two calls, so the refused searches were stopped before they reached the transport.
  expect(transport.calls).toHaveLength(2);
});

// Each reply breaks one rule of a page: at most 25 people, nextUserId equal to the last person
// shown, and ids strictly ascending, which rules out both disorder and repeats.
test.each([
  ['too many people', { items: people(1, 26), nextUserId: null }],
  ['a next page after another person', { items: people(1, 25), nextUserId: person(24) }],
  ['people out of order', { items: people(1, 2).toReversed(), nextUserId: null }],
  ['a person twice', { items: [...people(1, 1), ...people(1, 1)], nextUserId: null }],
])('refuses a people page with %s', async (_, reply) => {
  const repository = new OrganizationsRepository(new TableTransport({ ...reply, policyVersion: 1 }));
  await expect(repository.searchVisiblePeople(person(9), query)).rejects.toThrow('people page is malformed');
});

test('refuses names of people who were not asked for, and sets of profiles that are no set', async () => {
  // The reply is well formed but names person 2, while only person 1 was asked for.
  const stranger = new TableTransport({ items: people(2, 1), nextUserId: null, policyVersion: 1 });
  const resolution = { purpose: 'member_assignment', contextId: null, userIds: [person(1)] } as const;
  await expect(
    new OrganizationsRepository(stranger).resolveVisiblePeople(person(9), resolution),
  ).rejects.toThrow('people resolution is malformed');

  const entry = { user_id: person(1), display_name: 'Ada' };
  // In turn: a repeated person, an unexpected key, an empty name, and no list at all. These are
  // faults in the reply, hence 'unavailable' and not 'invalid_argument'.
  for (const reply of [[entry, entry], [{ ...entry, extra: 1 }], [{ ...entry, display_name: '' }], null]) {
    const repository = new OrganizationsRepository(new TableTransport(reply));
    await expect(repository.loadProfiles(person(9), [person(1)])).rejects.toMatchObject({
      code: 'unavailable',
    });
  }
  // This transport has no replies to give, since an empty list, a repeated id and 201 ids should
  // be turned down as arguments.
  const unasked = new OrganizationsRepository(new TableTransport());
  for (const ids of [[], [person(1), person(1)], people(1, 201).map(({ userId }) => userId)]) {
    await expect(unasked.loadProfiles(person(9), ids)).rejects.toMatchObject({ code: 'invalid_argument' });
  }
});

test('an invitation whose e-mail fails is still an invitation', async () => {
  const row = { invite_id: person(3), invite_token: 'token', expires_at: profileRow.created_at };
  // Table replies and delivery replies are separate queues. The tables answer the creation, the
  // first resend and then an empty result, while deliverInvitation has a single answer and returns
  // undefined afterwards.
  const transport = Object.assign(new TableTransport([row], [row], []), {
    replies: [{ deliveryStatus: 'sent', expiresAt: '2025-04-01T00:00:00Z' }],
    async deliverInvitation() {
      return this.replies.shift();
    },
  });
  const repository = new OrganizationsRepository(transport);
  const invite = { organizationId: person(9), email: 'bo@northfold.example', role: 'member' };
  // The expiry comes from the delivery reply here, replacing the one in the row.
  expect(await repository.createInvite(invite)).toMatchObject({
    deliveryStatus: 'sent',
    expiresAt: '2025-04-01T00:00:00.000Z',
  });
  expect(transport.calls[0]?.input).toEqual({
    invite_email: invite.email,
    invite_role: 'member',
    target_organization_id: person(9),
  });
  // With no delivery answer left, the invitation is still returned with the row's own expiry, and
  // its status is 'unconfirmed'.
  expect(await repository.resendInvite(person(3))).toEqual({
    inviteId: person(3),
    inviteToken: 'token',
    expiresAt: '2025-03-01T09:30:00.123Z',
    deliveryStatus: 'unconfirmed',
  });
  await expect(repository.resendInvite(person(3))).rejects.toThrow('Invite resend returned no result.');
});

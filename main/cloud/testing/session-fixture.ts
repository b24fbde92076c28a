/*
 * Builds a session controller on a manual clock, an in-memory store and fakes for the backend. By
 * default the calls succeed for one and the same member, who may enter two organizations. A test
 * gets the fakes back next to the controller and changes their answers before it drives the
 * controller. Expiry times and scheduled retries share the one clock, which moves only when the
 * test advances it.
 */
import { vi } from 'vitest';
import type { AuthUser, CloudAuthSession } from '../auth/cloud-session.ts';
import { DesktopSessionController, InteractiveAuthRecovery, type MemberPage } from '../session.ts';
import type { AuthSessionStore, DesktopAuthSession } from '../session-store.ts';
import type { DesktopSessionControllerOptions } from '../session/core.ts';
import { ManualTime } from './manual-time.ts';

export const MEMBER = '11111111-1111-4111-8111-111111111111';
export const STRANGER = '99999999-9999-4999-8999-999999999999';
export const ACME = 'aaaaaaaa-aaaa-4aaa-8aaa-aaaaaaaaaaaa';
export const BOLT = 'bbbbbbbb-bbbb-4bbb-8bbb-bbbbbbbbbbbb';
const MINUTE = 60_000;

/**
 * The getter reads the variable anew, so a test sees what was saved or cleared last. A plain field
 * would keep the first value.
 */
export function memoryStore(first: DesktopAuthSession | null) {
  let stored = first;
  return {
    get stored() {
      return stored;
    },
    load: vi.fn(async () => stored),
    save: vi.fn(async (session: DesktopAuthSession) => {
      stored = session;
    }),
    clear: vi.fn(async () => {
      stored = null;
    }),
  } satisfies AuthSessionStore & { stored: DesktopAuthSession | null };
}

/** A call that the other side never answers. */
export function unanswered(signal: AbortSignal | undefined): Promise<never> {
  // An aborted signal fires no second event, so one that is already aborted is handled at once.
  // Without a signal the promise stays pending for good.
  return new Promise((_, reject) => {
    const stop = () => reject(signal?.reason as Error);
    if (signal?.aborted) stop();
    signal?.addEventListener('abort', stop);
  });
}

/**
 * Each id yields one active owner membership and one organization, so the two lists agree. The
 * null cursor marks this as the last page.
 */
export function memberPage(...organizationIds: string[]): MemberPage {
  return {
    profile: { userId: MEMBER, displayName: 'Ann' },
    memberships: organizationIds.map((organizationId) => ({
      organizationId,
      userId: MEMBER,
      role: 'owner',
      status: 'active',
    })),
    organizations: organizationIds.map((id) => ({
      id,
      name: id === ACME ? 'Acme' : 'Bolt',
      slug: 'x',
      revision: 1,
      status: 'active',
      creatorEmailDomain: null,
      websiteDomain: null,
    })),
    nextMembershipCursor: null,
  };
}

/** A session controller over collaborators that answer well until a test makes them do otherwise. */
export function sessionFixture(
  stored: { readonly minutesLeft: number; readonly organizationId?: string | null } | null,
  options: Partial<DesktopSessionControllerOptions> = {},
) {
  const time = new ManualTime();
  let pairs = 0;
  // Each call makes a new pair that lasts an hour. The access token is evaluated first and raises
  // the counter, so both tokens share a number, as in access-token-1 and refresh-token-1. Another
  // user id gives a session of a different account, while the user lookup goes on answering with
  // the usual member.
  const cloudSession = (userId = MEMBER): CloudAuthSession => ({
    accessToken: `access-token-${(pairs += 1)}`,
    refreshToken: `refresh-token-${pairs}`,
    expiresAt: Math.floor(time.now() / 1000) + 3600,
    tokenType: 'bearer',
    user: { id: userId, email: 'ann@acme.example' },
  });
  const auth = {
    getUser: vi.fn(async (_token: string, _signal?: AbortSignal): Promise<AuthUser> => ({
      id: MEMBER,
      email: 'ann@acme.example',
    })),
    refreshSession: vi.fn(async (): Promise<CloudAuthSession> => cloudSession()),
    signOut: vi.fn(async (_token: string, _signal?: AbortSignal): Promise<void> => undefined),
  };
  const organizations = {
    bootstrapCurrentUser: vi.fn(async () => memberPage(ACME, BOLT)),
    recordInvitationDesktopLogin: vi.fn(async () => undefined),
  };
  const purge = {
    organizationSwitch: vi.fn(async (): Promise<void> => undefined),
    signOut: vi.fn(async (): Promise<void> => undefined),
  };
  // Null starts with an empty store. An organization left out becomes ACME, whereas an explicit
  // null stays null, as for a member without a selection. Negative minutes give an expired
  // session: with the clock at 12:00, minus 5 means 11:55.
  const store = memoryStore(
    stored && {
      schemaVersion: 2,
      userId: MEMBER,
      accessToken: 'stored-access-token',
      refreshToken: 'stored-refresh-token',
      expiresAt: new Date(time.now() + stored.minutesLeft * MINUTE).toISOString(),
      selectedOrganizationId: stored.organizationId === undefined ? ACME : stored.organizationId,
    },
  );
  const recovery = new InteractiveAuthRecovery(time);
  // The options are spread last, so a collaborator passed by the test replaces the fake. The fake
  // returned under that name is then not the one in use.
  const controller = new DesktopSessionController({
    sessionStore: store,
    auth,
    organizations,
    clock: time.now,
    recovery,
    retryScheduler: time,
    // A constant in place of chance lets runs repeat exactly.
    random: () => 1,
    purgeCallbacks: [purge],
    ...options,
  });
  return { auth, cloudSession, controller, organizations, purge, recovery, store, time };
}

/*
 * Follows a member through sign-in, cache reading, restart and sign-out against a backend that the
 * test starts itself. Each call of start builds a new client and controller, and the session file
 * in the temporary folder is what links one run to the next. The controller supplies the tokens
 * for the client whose auth it uses in turn, so the two are tied together through a closure.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { signInThroughPages } from '../../standins/backend/browser.ts';
import { startBackend, type Backend } from '../../standins/backend/main.ts';
import { CACHE_FEED_V6_COLLECTIONS, type CacheRecord } from '../cloud/cache-protocol.ts';
import { CloudSupabaseClient } from './client.ts';
import {
  DesktopSessionController,
  InteractiveAuthRecovery,
  type OrganizationsPort,
} from '../cloud/session.ts';
import { SafeStorageAuthSessionStore } from '../cloud/session-store.ts';
import { BrowserAuthorizedDesktopSignIn } from '../cloud/sign-in.ts';
import { FetchCloudTransport, type CloudTransport } from '../cloud/transport.ts';

let backend: Backend;
let folder: string;
beforeAll(async () => {
  // So short a life that each token is renewed before its first use.
  backend = await startBackend({ tokenLifetimeSeconds: 240 });
  folder = await mkdtemp(path.join(tmpdir(), 'cloud-client-'));
});
afterAll(async () => {
  await backend.close();
  await rm(folder, { recursive: true });
});

/** Just enough of the organizations service to sign in. */
function organizationsOver(transport: CloudTransport): OrganizationsPort {
  // Filters on one column and returns at most 200 rows.
  const read = (table: string, columns: string[], column: string, value: string) =>
    transport.select({ table, columns, limit: 200, filters: [{ column, operator: 'eq', value }] });
  return {
    async bootstrapCurrentUser(userId) {
      const [profile] = await read('profiles', ['user_id', 'display_name'], 'user_id', userId);
      const members = await read(
        'organization_members',
        ['organization_id', 'role', 'status'],
        'user_id',
        userId,
      );
      // Organizations are read one query per membership, all at once; flat() below joins the row
      // lists again.
      const organizations = await Promise.all(
        members.map((row) =>
          read('organizations', ['id', 'name', 'slug', 'status'], 'id', String(row['organization_id'])),
        ),
      );
      return {
        profile: { userId: String(profile?.['user_id']), displayName: String(profile?.['display_name']) },
        memberships: members.map((row) => ({
          organizationId: String(row['organization_id']),
          userId,
          role: String(row['role']),
          status: String(row['status']),
        })),
        organizations: organizations.flat().map((row) => ({
          id: String(row['id']),
          name: String(row['name']),
          slug: String(row['slug']),
          status: String(row['status']),
          revision: 1,
          creatorEmailDomain: null,
          websiteDomain: null,
        })),
        nextMembershipCursor: null,
      };
    },
  };
}

/** One run of the desktop as far as the cloud goes. */
function start() {
  const options = {
    supabaseUrl: backend.origin,
    publishableKey: backend.publishableKey,
    memberSurface: true,
    // The controller is declared further down, so this closure may run only after start has built
    // it. A constructor that asked for a token at once would fail with a ReferenceError.
    getAccessToken: (signal?: AbortSignal) => controller.waitForAccessToken(signal),
  };
  const cloud = new CloudSupabaseClient(options);
  const browser = new BrowserAuthorizedDesktopSignIn({
    ...options,
    auth: cloud.auth,
    clientId: backend.clientId,
    presentation: {
      async openAuthorizationUrl(address) {
        const member = { email: backend.members[0]?.email ?? '', password: backend.password ?? '' };
        // Plays the part of the system browser: it goes through the sign-in pages as the first
        // member, then hands the resulting callback address to the same sign-in object that opened
        // the page.
        await browser.handleCallback(await signInThroughPages(address, member, 'Northfold Coffee'));
      },
      presentFallbackLink: async () => false,
    },
  });
  const controller: DesktopSessionController = new DesktopSessionController({
    auth: browser,
    interactiveSignIn: browser,
    clock: Date.now,
    organizations: organizationsOver(new FetchCloudTransport(options)),
    recovery: new InteractiveAuthRecovery(),
    sessionStore: new SafeStorageAuthSessionStore(path.join(folder, 'session.bin'), {
      available: async () => true,
      // Reversing the bytes is its own inverse, so decrypt restores the text. It also keeps a
      // token from standing in the file in readable order, which the check on the session file
      // below depends on.
      encrypt: async (text) => Buffer.from(text).reverse(),
      decrypt: async (bytes) => Buffer.from(bytes).reverse().toString(),
    }),
  });
  return { cloud, controller };
}

test('a member signs in through the browser, reads the feed, and is still signed in after a restart', async () => {
  const first = start();
  const { errors, snapshot } = await first.controller.signIn();
  expect(errors).toEqual([]);
  const { organizations, selectedOrganizationId, user } = snapshot;
  expect(organizations.find(({ id }) => id === selectedOrganizationId)?.name).toBe('Northfold Coffee');
  const scope = { accountId: user?.id ?? '', organizationId: selectedOrganizationId ?? '' };

  const { cacheFeedV6, cacheRefreshV5 } = first.cloud;
  // A device that has no feed position yet is told to load everything anew.
  expect((await cacheFeedV6.checkFeedHead(scope, null)).status).toBe('resync');
  const records = new Map<string, CacheRecord>();
  for (const collection of CACHE_FEED_V6_COLLECTIONS) {
    let afterId: string | null = null;
    // Reads each collection page by page, passing the last page's nextAfterId on until the backend
    // reports done.
    for (let done = false; !done;) {
      const page = await cacheFeedV6.readFeedBootstrap({ scope, collection, afterId, limit: 20 });
      // The key is the collection, so the map ends up with just the last record of each.
      for (const record of page.records) records.set(collection, record);
      ({ done, nextAfterId: afterId } = page);
    }
  }
  const since = { sinceRevision: 0, afterRevision: 0, untilRevision: null, after: null };
  // Asking from revision 0 gives a full page, which shows that the feed holds at least 20 entries.
  expect((await cacheFeedV6.readFeedPage({ scope, ...since, limit: 20 })).entries).toHaveLength(20);
  const task = records.get('tasks');
  // Asks for one task known from the bootstrap and one random id that no task has. The first must
  // come back exactly as the feed gave it, and the second must be reported absent.
  const targets = { taskIds: [task?.id ?? '', crypto.randomUUID()], workflowIds: [] };
  const receipt = await cacheRefreshV5.readReceipt(scope, targets);
  expect(receipt.collections.tasks).toEqual([task]);
  expect(receipt.absent).toHaveLength(1);
  const token = await first.controller.getAccessToken();
  expect(token).toBeTruthy();
  first.controller.shutdown();

  // Nothing but the session file carries over: restore has to bring back both the sign-in and the
  // selected organization without a call to signIn.
  const second = start();
  expect((await second.controller.restore()).snapshot).toMatchObject({
    phase: 'authenticated',
    selectedOrganizationId,
  });
  expect(await readFile(path.join(folder, 'session.bin'), 'utf8')).not.toContain(token);
  expect((await second.controller.signOut()).errors).toEqual([]);
  // A third run proves that signing out also cleared what a restart would restore.
  expect((await start().controller.restore()).snapshot.phase).toBe('signed_out');
});

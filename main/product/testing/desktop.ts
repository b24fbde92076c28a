/*
 * Builds a desktop from the real client, session, local data and application, and signs a member
 * in against a running backend. Requests made with `ask` are parsed and dispatched like those of a
 * window. The network calls of the client go through one replaceable function, which lets a test
 * cut or bend the connection while the desktop runs.
 */
import path from 'node:path';
import type { Backend } from '../../../standins/backend/main.ts';
import { CloudSupabaseClient } from '../../cloud-client/client.ts';
import { DesktopSessionController, InteractiveAuthRecovery } from '../../cloud/session.ts';
import { memoryStore } from '../../cloud/testing/session-fixture.ts';
import { renewingFetch } from '../../cloud/token-renewal.ts';
import { dispatchDesktopProductRequest } from '../../contracts/product-api/dispatch.ts';
import { parseDesktopProductRequest } from '../../contracts/product-api/requests.ts';
import { DesktopLocalDataRuntime } from '../../local-data/runtime.ts';
import type { HttpFetch } from '../../support/response-body.ts';
import { sleep } from '../../support/wait.ts';
import { createProductApplication, type ProductApplicationOptions } from '../application.ts';
import { testCollaborators } from './collaborators.ts';

/** A task of the member's own, but for its title and its project. */
export const PLAIN_TASK = {
  kind: 'create',
  description: '',
  instructions: '',
  execution: 'user',
  priority: 'low',
  scheduledFor: null,
  dueOn: null,
} as const;

export type TestDesktop = Awaited<ReturnType<typeof signedInDesktop>>;

/** The desktop's side of the window's channel over a real backend, with a seeded member signed in. */
export async function signedInDesktop(
  backend: Backend,
  folder: string,
  person: string,
  more: Partial<ProductApplicationOptions> = {},
) {
  // Held in an object because the client looks up `network.fetch` at each call. A function put
  // here later therefore takes effect at once.
  const network = { fetch: ((url, init) => fetch(url, init)) as HttpFetch };
  const cloud = new CloudSupabaseClient({
    supabaseUrl: backend.origin,
    publishableKey: backend.publishableKey,
    memberSurface: true,
    // The session is created further down and itself needs this client. The arrow functions read
    // it when called, so no request may go out before it exists.
    getAccessToken: (signal) => session.waitForAccessToken(signal),
    fetch: renewingFetch(
      (url, init) => network.fetch(url, init),
      () => session,
    ),
  });
  const session: DesktopSessionController = new DesktopSessionController({
    auth: cloud.auth,
    passwordAuth: cloud.auth,
    clock: Date.now,
    organizations: cloud.organizations,
    recovery: new InteractiveAuthRecovery(),
    sessionStore: memoryStore(null),
  });
  // The folders are named after the person, so several members can share one parent folder. The
  // same folder and person lead to the same paths again.
  const localData = new DesktopLocalDataRuntime({
    cacheRoot: path.join(folder, person, 'cache'),
    projectionRoot: path.join(folder, person, 'projection'),
    remote: {
      // Called on their own objects through arrow functions, so the methods keep their `this`.
      checkFeedHead: (...input) => cloud.cacheFeedV6.checkFeedHead(...input),
      readFeedBootstrap: (...input) => cloud.cacheFeedV6.readFeedBootstrap(...input),
      readFeedPage: (...input) => cloud.cacheFeedV6.readFeedPage(...input),
      readReceipt: (...input) => cloud.cacheRefreshV5.readReceipt(...input),
    },
  });
  const application = createProductApplication({
    ...testCollaborators(),
    cloud,
    localData,
    session,
    ...more,
  });
  // The command id is left out entirely when there is none, instead of being sent as undefined.
  // The signal given to the dispatch is not aborted by anyone.
  const ask = async (operation: string, payload: object, commandId?: string): Promise<any> => {
    const request = parseDesktopProductRequest({
      schemaVersion: 1,
      operation,
      payload,
      ...(commandId !== undefined && { commandId }),
    });
    return dispatchDesktopProductRequest(application, request, new AbortController().signal);
  };
  // Found by the part before the @ sign, so `person` must be the start of a member's address.
  const email = backend.members.find((member) => member.email.startsWith(`${person}@`))?.email;
  await ask('auth.signInWithPassword', { email, password: backend.password });
  // These answers are used directly, while those of the library operations carry `ok` and `value`.
  const { organizations } = await ask('auth.loadState', {});
  await ask('auth.selectOrganization', { organizationId: organizations[0].id });
  // The organization opens before a long first load has ended.
  while (/activating|refreshing/.test(localData.snapshot.phase)) await sleep(20);
  const organizationId: string = organizations[0].id;
  return {
    ask,
    application,
    session,
    cloud,
    localData,
    organizationId,
    /** What the member's calls go through; to be replaced by a worse one. */
    network,
    // For use after another desktop has changed something that this one has to know.
    refresh: () => localData.refresh(new AbortController().signal, { afterCurrent: true }),
    async close() {
      // The session ends first, and then the local data that was loaded under it is shut down.
      session.shutdown();
      await localData.shutdown();
    },
  };
}

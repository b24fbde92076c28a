/*
 * Opens the application's skill services for tests against a real backend, with a hand-made
 * session, file dialog and product services around them. What the services report goes into the
 * arrays `events` and `awarded`, which the returned object exposes, and `choose` feeds the dialog.
 * Helpers that need a skill look it up through `permitted`, which asks the backend anew each time,
 * so they work with its current revision and hash.
 */
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { CloudSupabaseClient } from '../../cloud-client/client.ts';
import { createSkills } from '../../composition/skills.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import { SkillAuthoringResultSchema, type SkillAuthoringRequest } from '../../governance/bridge.ts';

/** A member's session at a backend, and a folder for their data and their home. */
export interface Login {
  readonly supabaseUrl: string;
  readonly publishableKey: string;
  readonly token: string;
  readonly scope: LocalDataScope;
  readonly folder: string;
}

/** The skill services as the application wires them, over a real backend. */
export async function openComputer({ token, scope, folder, ...configuration }: Login) {
  // The account id doubles as the user id, so the session and the data scope mean the same person.
  const { accountId: userId, organizationId } = scope;
  const signedIn = { phase: 'authenticated', user: { id: userId }, selectedOrganizationId: organizationId };
  const listeners: ((snapshot: object) => void)[] = [];
  const session = {
    snapshot: signedIn,
    // Adds the listener and answers an unsubscribe function that does nothing; listeners stay for
    // the computer's lifetime.
    subscribe: (listener: (snapshot: object) => void) => (listeners.push(listener), () => undefined),
    // The login's token for the whole run; it is never renewed.
    waitForAccessToken: async () => token,
  };
  const cloud = new CloudSupabaseClient({
    ...configuration,
    fetch,
    getAccessToken: session.waitForAccessToken,
  });
  const events: DiagnosticRequest[] = [];
  const awarded: string[] = [];
  const chosen: string[] = [];
  const nativeDialogs = {
    text: () => ({}),
    // Each dialog takes all the places chosen so far and empties the list, so the next dialog is
    // cancelled unless `choose` is called again. `canceled` must be worked out first, because
    // splice leaves the list empty.
    showOpenDialog: async () => ({ canceled: chosen.length === 0, filePaths: chosen.splice(0) }),
  };
  // The cast at the end turns off type checking for this argument, so a service that createSkills
  // newly needs is noticed only when a test runs.
  const skills = await createSkills({
    cloud: { cloud, configuration, fetch, session },
    files: { nativeDialogs },
    options: { userDataPath: folder, homePath: path.join(folder, 'home') },
    product: {
      productSync: { committed: async () => true },
      achievementService: { captureAward: () => (branchId: string) => void awarded.push(branchId) },
    },
    record: (event: DiagnosticRequest) => void events.push(event),
  } as never);

  // Two requests: the member's effective policy names the permitted branches, then their skills
  // are loaded.
  async function permitted() {
    const record = await cloud.managedPolicy.loadEffectiveConfiguration(organizationId, userId);
    const { libraryBranchIds } = record!.effectiveConfig['permissions'] as { libraryBranchIds: string[] };
    return cloud.library.loadGovernedSkills(organizationId, libraryBranchIds);
  }
  // An unknown slug yields undefined in spite of the type. `version` throws on it, but `acquire`
  // spreads nothing and goes on without the skill's fields.
  const find = async (slug: string) => (await permitted()).find((skill) => skill.slug === slug)!;

  return {
    ...skills,
    scope,
    events,
    awarded,
    permitted,
    find,
    choose: (place: string) => void chosen.push(place),
    // Only tells the subscribers; the session's own snapshot and token stay as they were.
    signOut: () => listeners.forEach((listener) => listener({ ...signedIn, phase: 'signed_out' })),
    async acquire(slug: string, more: object = {}) {
      return skills.installer.acquire({
        ...(await find(slug)),
        scope,
        // Grants everything unless the test passes its own `authorize`, since `more` is spread
        // last.
        authorize: async () => undefined,
        ...more,
      });
    },
    // The revision and hash as they stand now, for a request that expects them. Taken before an
    // edit, they serve to test a stale one.
    async version(slug: string) {
      const { libraryBranchId: branchId, revision, contentHash } = await find(slug);
      return { scope, branchId, expectedBranchRevision: revision, expectedBranchContentHash: contentHash };
    },
    /** One call of an agent's tool. */
    async call(
      tool: SkillAuthoringRequest['tool'],
      args: Record<string, unknown>,
      more: object = {},
    ): Promise<any> {
      // Built for each call, so a skill created a moment ago is already in the catalog.
      const known = (await permitted()).map(({ libraryBranchId: id, slug: name }) => ({ id, name }));
      const catalog = { effectiveConfiguration: { organizationId, userId }, skills: known } as never;
      // Each call gets a new id; a test that repeats a call passes the same callId in `more`.
      const ids = { action: 'skills.author', sessionId: 'ses_1', callId: randomUUID() } as const;
      // The controller is dropped, so this signal never aborts.
      const { signal } = new AbortController();
      const request = { ...ids, tool, arguments: args, ...more };
      // An answer that does not fit the schema throws here.
      return SkillAuthoringResultSchema.parse(
        await skills.authoringRequest(scope, catalog, request, signal, async () => undefined),
      );
    },
  };
}
export type Computer = Awaited<ReturnType<typeof openComputer>>;

/*
 * Builds the provider service for the member's own plans and ties it to the session and the
 * catalogue. pinnedTools settles which releases, platform and library path apply, and createPlans
 * hands them to the service and on to its caller. The service asks the catalogue which providers
 * are permitted, and the catalogue asks the service which plan models are available, so that
 * second link is set once the service exists.
 */
import process from 'node:process';
import { onMemberChange, signedInScope } from '../cloud/session.ts';
import { DEVELOPMENT_PLAN_TOOLS_VARIABLE, DevelopmentPlanToolsSchema } from '../contracts/plans/releases.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import type { PlanAccount } from '../plans/folders.ts';
import {
  claudeLibraryPath,
  PLAN_CLI_RELEASES,
  planCliPlatform,
  PlanProviderService,
  runnableReleases,
  verifyDevelopmentSignature,
} from '../plans/service.ts';
import type { ApplicationContext } from './context.ts';
import type { ProductionApplicationOptions } from './options.ts';

export type Plans = ReturnType<typeof createPlans>;

/** The member's own plans. Nothing is read or started before somebody asks for one. */
export function createPlans(
  { cloud, options }: ApplicationContext,
  { catalog }: { readonly catalog: ManagedDesktopHarnessCatalog },
) {
  const { session } = cloud;
  const { userDataPath } = options;
  // Worked out from the current snapshot at each call, so it follows the session. Without a
  // signed-in scope it is null; a missing display name becomes an empty one.
  const account = (): PlanAccount | null => {
    const scope = signedInScope(session.snapshot);
    return scope && { ...scope, userName: session.snapshot.user?.displayName ?? '' };
  };
  // The rest still carries verifySignature when pinnedTools returned one, and the spread below
  // passes it on.
  const { libraryPath, ...tools } = pinnedTools(options);
  const providers = new PlanProviderService({
    ...tools,
    userDataPath,
    system: options.platform,
    ambient: process.env,
    account,
    async loadPermittedProviders({ accountId, organizationId }, signal) {
      const planModels = await catalog.loadPlanModels({ accountId, organizationId }, signal);
      // Models can share a provider: keys a, a and b become the set of a and b.
      return new Set(planModels.map(({ providerKey }) => providerKey));
    },
  });
  catalog.setPlanModelAvailability({
    isAvailable: (providerKey) => providers.planModelAvailable(providerKey),
    read: (providerKey) => providers.planModelAvailabilityRead(providerKey),
  });
  const unfollow = onMemberChange(session, () => providers.accountChanged());
  return {
    providers,
    account,
    releases: tools.releases,
    libraryPath,
    async stop(): Promise<void> {
      unfollow();
      await providers.dispose();
    },
  };
}

/** Only a development build can be told of other tools than those it was built with. */
export function pinnedTools({
  mode,
  environment,
  artifactPlatform,
  harnessResourcePaths,
  openExternalUrl,
}: Pick<
  ProductionApplicationOptions,
  'mode' | 'environment' | 'artifactPlatform' | 'harnessResourcePaths' | 'openExternalUrl'
>) {
  // Outside development the variable is not even read. In development an unset or empty one also
  // leads to the built-in tools.
  const standIns = mode === 'development' && environment[DEVELOPMENT_PLAN_TOOLS_VARIABLE];
  if (!standIns) {
    const libraryPath = claudeLibraryPath(harnessResourcePaths.artifactsDirectory);
    return {
      releases: runnableReleases(PLAN_CLI_RELEASES, libraryPath),
      platform: planCliPlatform(artifactPlatform),
      libraryPath,
      openExternal: openExternalUrl,
    };
  }
  // Malformed JSON, or a value that the schema refuses, throws here and does not fall back to the
  // built-in releases.
  const { signInPage, ...pinned } = DevelopmentPlanToolsSchema.parse(JSON.parse(standIns));
  return {
    ...pinned,
    verifySignature: verifyDevelopmentSignature,
    // The address that the caller asks for is dropped, and signInPage is opened in its place.
    openExternal: () => openExternalUrl(signInPage),
  };
}

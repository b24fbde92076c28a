/*
 * Ties work to the member it was started for and gathers the local state that such work reads. A
 * scope counts as signed in when the session and the opened local data name the same one. The
 * guards compare a caller's scope with that at the time of the call, so code that waits has to
 * check again afterwards, as the loop that waits for a projection does on each turn.
 */
import { signedInScope } from '../../cloud/session.ts';
import { connectorPreferenceRevisions } from '../../connectors/preferences.ts';
import { normalizeScope, scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { ProjectionManifest } from '../../local-data/projection.ts';
import type { LocalDataSnapshot } from '../../local-data/runtime.ts';
import { guardScope, type MemberGuard } from '../../local-data/member-guard.ts';
import { raceSignal } from '../../support/wait.ts';
import { DesktopGovernedHarnessCoordinatorError } from '../errors.ts';
import type { GenerationServices } from './options.ts';

const MAX_USER_NAME_LENGTH = 256;

type MemberSources = Pick<GenerationServices, 'session' | 'localData'>;

/** The signed-in member and organization, once their local data is open. */
export function authenticatedScope({ session, localData }: MemberSources): LocalDataScope | null {
  const scope = signedInScope(session.snapshot);
  // Without open local data the comparison is made with null, so a session whose data belong to
  // another scope, or are not open yet, yields null.
  return scope && scopesEqual(scope, localData.access?.scope ?? null) ? normalizeScope(scope) : null;
}

/** By the scope alone: an engine goes on when the local data are repaired. */
function guardMember(sources: MemberSources, scope: LocalDataScope): MemberGuard {
  const refusal = () => new DesktopGovernedHarnessCoordinatorError('scope_mismatch');
  return guardScope(scope, () => authenticatedScope(sources), refusal);
}

export function isAuthenticated(sources: MemberSources, scope: LocalDataScope): boolean {
  return guardMember(sources, scope).isCurrent;
}

export function assertAuthenticated(services: GenerationServices, scope: LocalDataScope): void {
  // Shutdown is checked first, so a closing coordinator reports the abort and not a scope
  // mismatch.
  services.lifetime.throwIfAborted();
  guardMember(services, scope).check();
}

export function publishedProjection({ phase, projection }: LocalDataSnapshot): ProjectionManifest | null {
  // During a refresh the projection may still be there, and then it is served. Outside these three
  // phases it is withheld even if the snapshot holds one.
  return phase === 'fresh' || phase === 'stale' || phase === 'refreshing' ? projection : null;
}

/** The published projection; waits while a refresh has briefly withdrawn it. */
export async function readyProjection(
  services: GenerationServices,
  scope: LocalDataScope,
  signal: AbortSignal,
): Promise<ProjectionManifest> {
  const { localData } = services;
  for (;;) {
    assertAuthenticated(services, scope);
    const projection = publishedProjection(localData.snapshot);
    if (projection) return projection;
    if (localData.snapshot.phase !== 'refreshing')
      throw new DesktopGovernedHarnessCoordinatorError('not_ready');
    // No await separates reading the snapshot from subscribing, so a change cannot slip in
    // between. The notification merely wakes the loop, which checks the member and the phase anew.
    const changed = Promise.withResolvers<unknown>();
    const unsubscribe = localData.subscribe(changed.resolve);
    await raceSignal(changed.promise, signal).finally(unsubscribe);
  }
}

export function promptUserName({ session }: MemberSources): string | undefined {
  // A missing or empty name gives undefined, and JSON.stringify then leaves the key out of the
  // fingerprint.
  return cutWhole(session.snapshot.user?.displayName ?? '', MAX_USER_NAME_LENGTH) || undefined;
}

/** All on this device that goes into the engine's configuration. When it changes, the generation is stale. */
export async function contextFingerprint(services: GenerationServices): Promise<string> {
  const modelCatalogRevision = await services.runtime.modelCatalogRevision();
  const { access } = services.localData;
  return JSON.stringify({
    userName: promptUserName(services),
    modelCatalogRevision,
    connectorDefaults: access ? connectorPreferenceRevisions(access) : [],
  });
}

/*
 * Answers whether a member's login to a local connector is in place, and lets the member enter or
 * forget it. Each single-connector operation first resolves the connector id against the member's
 * catalog, so an id alone grants nothing. Entering a login goes through the shared prompt in the
 * authentication object, while checks and removal go to the engine. No state is kept here between
 * calls.
 */
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import type { LocalDataScope } from '../../../contracts/cloud/local-data.ts';
import { ProductBoundaryError } from '../../../contracts/product/boundary-error.ts';
import type { ManagedDesktopHarnessCatalog, ResolvedHarnessCatalog } from '../../../governance/catalogue.ts';
import {
  credentialScope,
  localConnectorBinding,
  type LocalConnectorBinding,
  type LocalConnectorEngine,
} from '../../local.ts';
import type { LocalConnectorAuthentication } from './prompts.ts';

/** What the settings do with the member's login to a connector on this computer. */
export function localConnectorIntegration(
  engine: Pick<LocalConnectorEngine, 'needsCredentials' | 'forgetCredentials'>,
  authentication: LocalConnectorAuthentication,
  catalog: Pick<ManagedDesktopHarnessCatalog, 'loadResolvedCatalog'>,
) {
  const resolve = async (scope: LocalDataScope, connectorId: string) =>
    localConnectorBinding(await catalog.loadResolvedCatalog(scope), connectorId);
  // True means that the engine needs nothing more from the member, not that a particular entry was
  // found.
  const isSaved = async (scope: LocalDataScope, { server, toolset }: LocalConnectorBinding) =>
    !(await engine.needsCredentials(credentialScope(scope), server, toolset));

  // The two operations that change a login pass through here first. A connector outside the
  // catalog is forbidden; one with a shared login is unavailable, since the member has no login of
  // their own to change.
  async function withOwnLogin(scope: LocalDataScope, connectorId: string): Promise<LocalConnectorBinding> {
    const binding = await resolve(scope, connectorId);
    if (!binding) throw new ProductBoundaryError('forbidden', 'This connector is not permitted.');
    if (binding.server.sharedLogin)
      throw new ProductBoundaryError('unavailable', 'This connector uses a shared login.');
    return binding;
  }

  return {
    async connected(scope: LocalDataScope, connectorId: string): Promise<boolean> {
      const binding = await resolve(scope, connectorId);
      // A connector that is not permitted counts as not connected here, where the changing
      // operations throw.
      return binding ? isSaved(scope, binding) : false;
    },

    /** The connectors on this computer that work without asking the member for a login. */
    async ready(scope: LocalDataScope, resolved: ResolvedHarnessCatalog): Promise<ReadonlySet<string>> {
      const ready = new Set<string>();
      // A catalog without local connectors gives an empty set.
      for (const id of resolved.localConnectors?.keys() ?? []) {
        const binding = localConnectorBinding(resolved, id);
        if (binding && (await isSaved(scope, binding))) ready.add(id);
      }
      return ready;
    },

    /** Also resolves when the member cancels. */
    async requestCredentials(scope: LocalDataScope, connectorId: string): Promise<void> {
      const binding = await withOwnLogin(scope, connectorId);
      // The reason decides whether a prompt appears at all: ensure returns early for "missing"
      // when no credential is needed, so a member replacing a saved login must come in as
      // "update".
      const reason = (await isSaved(scope, binding)) ? 'update' : 'missing';
      await authentication
        .ensure(credentialScope(scope), binding, undefined, reason)
        .catch((error: unknown) => {
          // Closing the prompt is a normal end. Other failures, such as signed_out or a failed
          // save, still reach the caller.
          if (!(error instanceof CapabilityFailure && error.code === 'authentication_cancelled')) throw error;
        });
    },

    async forgetCredentials(scope: LocalDataScope, connectorId: string): Promise<void> {
      // Called for its refusals; the binding itself is not needed.
      await withOwnLogin(scope, connectorId);
      await engine.forgetCredentials(credentialScope(scope), connectorId);
    },
  };
}

/*
 * Assembles the connectors that run on this device: sessions, shared logins, a reporter, the
 * engine that uses all three, and the setup flow. Engine and setup share the same sessions and
 * shared-login client, so what setup establishes is there for the engine. Governance receives only
 * the small support object, through which a resolved catalogue tells the engine which credentials
 * to retain. Signing out clears the setup and the account's engine state.
 */
import {
  credentialScope,
  LocalConnectorEngine,
  LocalConnectorReporter,
  LocalConnectorSessions,
  LocalConnectorSetup,
  localConnectorToolset,
  practiceRoutes,
  systemRoutes,
  type LocalConnectorServer,
} from '../connectors/local.ts';
import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import type { LocalConnectorSupport } from '../governance/catalogue.ts';
import { taskExecutionDevice } from '../local-data/execution-device.ts';
import { LocalConnectorSharedLoginClient } from '../repositories/local-connectors.ts';
import { timestamp } from '../support/clock.ts';
import type { ApplicationContext } from './context.ts';

export function createLocalConnectors({ cloud: composition, options, record }: ApplicationContext) {
  const { cloud, configuration, connectorCredentials, localData, session } = composition;
  const warn = (code: string, error: unknown) =>
    record({ level: 'warning', component: 'local-connectors', code, attributes: safeErrorDetails(error) });

  // A packaged application's environment cannot hold this key.
  const practicePort = options.environment['OSTREL_PRACTICE_SERVICES_PORT'];
  const sessions = new LocalConnectorSessions(
    practicePort ? practiceRoutes(Number(practicePort)) : systemRoutes,
  );

  const sharedLogins = new LocalConnectorSharedLoginClient({
    supabaseUrl: configuration.supabaseUrl,
    fetcher: composition.fetch,
    // Waits for the session's token and turns its absence into an error, so no shared-login
    // request is attempted without one.
    async accessToken() {
      const token = await session.waitForAccessToken();
      if (token) return token;
      throw new Error('Sign in again to use this connector.');
    },
  });
  const reporter = new LocalConnectorReporter({
    cloud: cloud.localConnectors,
    currentUserId: () => localData.access?.scope.accountId ?? null,
    onError: (operation, error) => warn(`${operation}-report-failed`, error),
    // A report names the user and organization it was made for. If the open scope has changed
    // since, this throws, because the device would otherwise be derived from another member's
    // access.
    deviceId({ userId, organizationId }) {
      const { access } = localData;
      if (access?.scope.accountId !== userId || access.scope.organizationId !== organizationId) {
        throw new Error('Local connector scope changed.');
      }
      return taskExecutionDevice(access, timestamp());
    },
  });
  // The engine needs its callback at construction, while interested parties subscribe later
  // through onSharedLoginRejected; the set joins the two.
  const rejections = new ListenerSet<LocalConnectorServer>();
  const engine = new LocalConnectorEngine({
    credentials: connectorCredentials,
    sessions,
    reporter,
    sharedLogins,
    onSharedLoginRejected: (server) => rejections.notify(server),
  });

  const setup = new LocalConnectorSetup({
    catalog: cloud.catalogs,
    sessions,
    sharedLogins: { policy: cloud.managedPolicy, connectors: cloud.localConnectors, logins: sharedLogins },
    // Session and local data can disagree for a while during a change of member, so setup gets no
    // scope until both name the same account. An organization missing from the session's list
    // yields an undefined role, and therefore administrator: false.
    scope() {
      const { organizations, phase, user } = session.snapshot;
      const scope = localData.access?.scope;
      if (!scope || phase !== 'authenticated' || user?.id !== scope.accountId) return null;
      const role = organizations.find(({ id }) => id === scope.organizationId)?.role;
      return { ...credentialScope(scope), administrator: role === 'owner' || role === 'administrator' };
    },
  });

  const support: LocalConnectorSupport = {
    toolset: localConnectorToolset,
    // Resolving a catalogue does not wait for the credentials to be sorted out: the promise is
    // left to run, and a failure becomes a warning instead of breaking the catalogue.
    onResolved(scope, permittedIds, sharedVersions) {
      engine
        .retainCredentials(credentialScope(scope), permittedIds, sharedVersions)
        .catch((error: unknown) => warn('credentials.retain-failed', error));
    },
  };
  // Setups in progress are all discarded, whichever account signed out, while the engine forgets
  // only the account it is given.
  const stopFollowing = composition.onSignOut((accountId) => {
    setup.discardAll();
    engine.forgetAccount(accountId);
  });

  return {
    engine,
    setup,
    support,
    onSharedLoginRejected: (listener: (server: LocalConnectorServer) => void) => rejections.add(listener),
    stop(): void {
      stopFollowing();
      sessions.forget('');
    },
  };
}

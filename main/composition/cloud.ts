/*
 * Builds the backend client, the device's copy of the data, the sign-in ports and the session, and
 * hands them out as one object. Construction wires the parts together; the session is restored in
 * `initialize`, after leftover projections are cleared. Requests leave through one shared fetch,
 * which is wrapped once more for the client so that tokens can be renewed. Sign-out runs the other
 * way: the session gets purge callbacks that reach the local data and the connector credentials.
 * `shutdown` lets a running renewal end before it stops the session and then the local data.
 */
import path from 'node:path';
import { CloudSupabaseClient } from '../cloud-client/client.ts';
import {
  readDesktopCloudRuntimeConfiguration,
  readDevelopmentSignInConfiguration,
  type DesktopCloudRuntimeConfiguration,
  type DesktopEnvironment,
  type DesktopMode,
} from '../cloud/configuration.ts';
import { SafeStorageLocalConnectorCredentialStore } from '../connectors/local-credentials.ts';
import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import { diagnosticFetch } from '../support/request-diagnostics.ts';
import type { HttpFetch } from '../support/response-body.ts';
import { limitSilence } from '../support/silence-limit.ts';
import { proxyFor } from '../support/system-network.ts';
import { settlesWithin } from '../support/wait.ts';
import {
  FallbackAuthSessionStore,
  reportStoredSessionScope,
  SafeStorageAuthSessionStore,
  type AuthSessionStore,
  type StoredSessionScope,
} from '../cloud/session-store.ts';
import { DesktopSessionController, InteractiveAuthRecovery } from '../cloud/session.ts';
import {
  BrowserAuthorizedDesktopSignIn,
  DevelopmentPasswordSignInPort,
  invitationOnboardingPort,
  SignupVerification,
  type BrowserSignInPresentation,
} from '../cloud/sign-in.ts';
import { ProxyWatch } from '../cloud/proxy-watch.ts';
import { renewingFetch } from '../cloud/token-renewal.ts';
import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import { createMirrorProjectDirectory, type MirrorProjectDirectory } from '../local-data/records.ts';
import type { DesktopLocalDataRuntime } from '../local-data/runtime.ts';
import { webApplicationOrigin } from '../product/web-origin.ts';
import type { HostSystem, SecretsPort } from '../../platform/ports.ts';
import { createLocalData } from './local-data.ts';

/** The window opens while a backend that is slow to answer has still to confirm the session. */
const RESTORE_PATIENCE_MS = 2000;

interface CloudCompositionOptions {
  readonly userDataPath: string;
  readonly environment: DesktopEnvironment;
  readonly mode: DesktopMode;
  readonly allowDevelopmentSignIn: boolean;
  readonly record: RecordDiagnostic;
  readonly secretCipher: SecretsPort;
  readonly readBootId: () => Promise<string | null>;
  readonly platform: HostSystem;
  readonly desktopAuthCallbackUrl: string;
  readonly browserSignInPresentation: BrowserSignInPresentation;
  readonly onStoredSessionScope: (scope: StoredSessionScope | null) => void;
}

export interface CloudComposition {
  readonly cloud: CloudSupabaseClient;
  /** For those who call the backend past the client. Model calls have limits of their own. */
  readonly fetch: HttpFetch;
  readonly proxy: ProxyWatch;
  readonly configuration: DesktopCloudRuntimeConfiguration;
  readonly localData: DesktopLocalDataRuntime;
  readonly projectDirectory: MirrorProjectDirectory;
  readonly projectionRoot: string;
  readonly session: DesktopSessionController;
  readonly browserSignIn: BrowserAuthorizedDesktopSignIn | null;
  readonly recovery: InteractiveAuthRecovery;
  readonly connectorCredentials: SafeStorageLocalConnectorCredentialStore;
  /** The listener receives the account's id before its stored connector credentials are purged. */
  onSignOut(listener: (accountId: string) => void): () => void;
  initialize(signal: AbortSignal): Promise<void>;
  shutdown(): Promise<void>;
}

/**
 * Ties together the client, the local copy and the session, which all need each other: the client asks the session for
 * tokens, the copy reads through the client, and the session removes the copy of whoever leaves.
 */
export function createDesktopCloudComposition(options: CloudCompositionOptions): CloudComposition {
  const { environment, mode, record } = options;
  const configuration = readDesktopCloudRuntimeConfiguration({ environment, mode });
  // The environment is read at each question, so the answer follows the current `process.env`;
  // null from `proxyFor` means no proxy applies.
  const proxy = new ProxyWatch((address) => proxyFor(address, process.env) !== null);
  // Read from the inside out: the platform's fetch gets the silence limit, the proxy watch goes
  // around that, and the diagnostics come last, so they see the outcome the inner layers leave.
  const fetch = diagnosticFetch(proxy.watched(limitSilence(globalThis.fetch)), record);
  const recovery = new InteractiveAuthRecovery();
  // `session` and `localData` are declared further down, and reading a `const` before its
  // declaration has run throws. The client therefore gets functions that look them up when called,
  // and none of these may run before both exist.
  const cloud = new CloudSupabaseClient({
    ...configuration,
    fetch: renewingFetch(fetch, () => session),
    memberSurface: true,
    getAccessToken: (signal) => session.waitForAccessToken(signal),
    libraryUsageOutbox: { enqueueLibraryUsageFacts: (facts) => localData.enqueueLibraryUsageFacts(facts) },
    // The outcome becomes part of the code: `failed` is recorded as `search.failed` at error
    // level, any other outcome at info level.
    onSearchDiagnostic: (event) =>
      record({
        component: 'websearch-cloud',
        code: `search.${event.outcome}`,
        level: event.outcome === 'failed' ? 'error' : 'info',
        attributes: { ...event },
      }),
  });
  const projectionRoot = path.join(options.userDataPath, 'agent-projection');
  // Refusals are passed on without waiting for the session to deal with them. The arrow also puts
  // off reading `session`, which does not exist yet.
  const onRefusal = () => void session.accessRefused();
  const localData = createLocalData(cloud, { ...options, projectionRoot, onRefusal });
  const browserSignIn = createBrowserSignIn(options, configuration, cloud, fetch);
  const connectorCredentials = new SafeStorageLocalConnectorCredentialStore(
    path.join(options.userDataPath, 'private', 'local-connector-credentials.bin'),
    options.secretCipher,
  );
  const signOuts = new ListenerSet<string>();
  const session = createSession(options, {
    configuration,
    cloud,
    localData,
    browserSignIn,
    recovery,
    fetch,
    // Listeners hear of the sign-out before the purge begins. What `notify` returns is dropped, so
    // the promise covers the purge alone.
    purgeConnectors(accountId) {
      signOuts.notify(accountId);
      return connectorCredentials.purgeAccount(accountId);
    },
  });
  return {
    cloud,
    fetch,
    proxy,
    configuration,
    localData,
    projectDirectory: createMirrorProjectDirectory(localData, session),
    projectionRoot,
    session,
    browserSignIn,
    recovery,
    connectorCredentials,
    onSignOut: (listener) => signOuts.add(listener),
    // Leftover projections go before a session is restored. The purge takes no signal, so an abort
    // during it is noticed at the check that follows. If the restore needs 5 seconds, the wait
    // ends after about 2 and nothing here cancels the restore, which may finish later; an abort
    // noticed after the wait still throws.
    async initialize(signal) {
      signal.throwIfAborted();
      await localData.purgeResidualProjections();
      signal.throwIfAborted();
      await settlesWithin(session.restore(signal), RESTORE_PATIENCE_MS);
      signal.throwIfAborted();
    },
    // A renewal in progress is awaited while the session still runs, and the local data closes
    // last because the session's purge callbacks use it.
    async shutdown() {
      await session.finishRenewal();
      session.shutdown();
      await localData.shutdown();
    },
  };
}

function createBrowserSignIn(
  { browserSignInPresentation, desktopAuthCallbackUrl }: CloudCompositionOptions,
  { desktopOAuthClientId, publishableKey, supabaseUrl }: DesktopCloudRuntimeConfiguration,
  cloud: CloudSupabaseClient,
  fetch: HttpFetch,
): BrowserAuthorizedDesktopSignIn | null {
  if (desktopOAuthClientId === null) return null;
  return new BrowserAuthorizedDesktopSignIn({
    auth: cloud.auth,
    callbackUrl: desktopAuthCallbackUrl,
    clientId: desktopOAuthClientId,
    fetch,
    presentation: browserSignInPresentation,
    publishableKey,
    supabaseUrl,
  });
}

interface SessionParts {
  readonly configuration: DesktopCloudRuntimeConfiguration;
  readonly cloud: CloudSupabaseClient;
  readonly localData: DesktopLocalDataRuntime;
  readonly browserSignIn: BrowserAuthorizedDesktopSignIn | null;
  readonly recovery: InteractiveAuthRecovery;
  readonly fetch: HttpFetch;
  readonly purgeConnectors: (accountId: string) => Promise<void>;
}

function createSession(options: CloudCompositionOptions, parts: SessionParts): DesktopSessionController {
  const { allowDevelopmentSignIn, desktopAuthCallbackUrl, environment, mode } = options;
  const { browserSignIn, cloud, configuration, fetch, localData, recovery } = parts;
  // The development configuration is read just when one of the two conditions holds. Otherwise
  // this stays null, and so does the port below, which leaves the choice to browser sign-in.
  const development =
    mode === 'development' || allowDevelopmentSignIn ? readDevelopmentSignInConfiguration(environment) : null;
  const developmentSignIn = development && new DevelopmentPasswordSignInPort(cloud.auth, development);
  // Without an origin there is no signup verification and no web address for password recovery.
  // With one, the native address comes from swapping the first `/callback`, so a callback ending
  // in `/auth/callback` turns into one ending in `/auth/email-verified`.
  const webOrigin = webApplicationOrigin(configuration.supabaseUrl);
  // Development sign-in wins over the browser, and the browser wins over none. With neither, the
  // client's own auth serves and there is no interactive sign-in, while password auth goes to the
  // client in all three cases.
  return new DesktopSessionController({
    auth: developmentSignIn ? cloud.auth : (browserSignIn ?? cloud.auth),
    passwordAuth: cloud.auth,
    organizations: cloud.organizations,
    recovery,
    clock: Date.now,
    onSaveFailure: warnOfStore(options, 'save-failed'),
    interactiveSignIn: developmentSignIn ?? browserSignIn ?? undefined,
    invitationOnboarding: invitationOnboardingPort({ ...configuration, fetch }),
    passwordRecoveryRedirectUrl: webOrigin && `${webOrigin}/auth/callback`,
    signupVerification: webOrigin
      ? new SignupVerification({
          auth: cloud.auth,
          nativeCallbackUrl: desktopAuthCallbackUrl.replace('/callback', '/email-verified'),
          callbackUrl: `${webOrigin}/auth/verified`,
        })
      : undefined,
    purgeCallbacks: [
      {
        // A switch purges by scope, a sign-out by account. Connector credentials have a sign-out
        // callback alone, so a switch leaves them in place.
        organizationSwitch: (scope) => localData.purgeOrganization(scope),
        signOut: (accountId) => localData.purgeAccount(accountId),
      },
      { signOut: parts.purgeConnectors },
    ],
    sessionStore: createSessionStore(options),
  });
}

/** For whoever wonders why they have to sign in again. */
function warnOfStore({ record }: CloudCompositionOptions, code: string) {
  return (error: unknown) =>
    record({
      level: 'warning',
      component: 'session-store',
      code,
      attributes: safeErrorDetails(error),
      coalesce: true,
    });
}

function createSessionStore(options: CloudCompositionOptions): AuthSessionStore {
  const { onStoredSessionScope, platform, secretCipher, userDataPath } = options;
  const file = (name: string) => path.join(userDataPath, 'private', name);
  const encrypted = new SafeStorageAuthSessionStore(
    file('session.bin'),
    secretCipher,
    warnOfStore(options, 'unreadable'),
  );
  // On macOS the encrypted store is combined with a fallback that has a file of its own; elsewhere
  // the encrypted store stands alone.
  const store =
    platform === 'darwin'
      ? new FallbackAuthSessionStore(encrypted, file('session-file-storage.json'))
      : encrypted;
  return reportStoredSessionScope(store, onStoredSessionScope);
}

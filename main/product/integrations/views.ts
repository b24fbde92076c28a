/*
 * Turns a catalogue entry into the view of an integration, and answers small questions about how
 * an entry signs in. The mapper fills the fields that all entries share, then adds one of two
 * connection parts, depending on whether the entry runs on the device or through the cloud.
 * Everything is computed from the arguments, without loading or storing.
 */
import { personalConnection } from '../../connectors/personal-connection.ts';
import type { IntegrationView } from '../../contracts/product-api/integrations/integrations.ts';
import type { IntegrationCatalogEntry as Entry } from '../../governance/catalogue.ts';

export const OAUTH = 'oauth_authorization_code_pkce';

type Strategy = Entry['authenticationStrategies'][number];

/**
 * Logins that let a member start a cloud connection without OAuth. An entry that offers only
 * 'none', 'windows' or client credentials cannot be started from here.
 */
const STATIC_LOGINS: readonly Strategy[] = ['basic', 'static_api_key', 'static_bearer'];

/**
 * The record is keyed by the strategy type, so a strategy without a label fails the type check.
 */
const LABELS: Readonly<Record<Strategy, string>> = {
  basic: 'Basic',
  none: 'None',
  oauth_authorization_code_pkce: 'OAuth authorization code + PKCE',
  oauth_client_credentials: 'OAuth client credentials',
  static_api_key: 'API key',
  static_bearer: 'Bearer token',
  windows: 'Domain account (NTLM)',
};

export const runsOnDevice = (entry: Entry) => entry.source === 'api_connector';
/**
 * One strategy other than 'none' is enough, so 'none' together with 'basic' needs credentials,
 * while an empty list needs none.
 */
export const needsLocalCredentials = (entry: Entry) =>
  runsOnDevice(entry) && entry.authenticationStrategies.some((strategy) => strategy !== 'none');
export const ownLocalCredentials = (entry: Entry) => needsLocalCredentials(entry) && !entry.sharedLogin;

/**
 * The strategy alone does not suffice: without at least one client there is nothing to sign in
 * with.
 */
const offersOAuth = (entry: Entry) =>
  entry.authenticationStrategies.includes(OAUTH) && entry.oauthClients.length > 0;

/** Also while a sign-in is under way: the member may have closed its page. */
export function canReconnectPersonalOAuth(entry: Entry): boolean {
  // The connection's status plays no part, so a connected entry can qualify too. OAuth must be
  // what the connection itself uses, not just something the entry offers.
  const { authenticationStrategy, ownerMode, problem } = entry.connection;
  return (
    authenticationStrategy === OAUTH &&
    ownerMode === 'user_connection' &&
    personalConnection(entry) !== undefined &&
    problem !== 'ambiguous' &&
    offersOAuth(entry)
  );
}

export function mapIntegration(
  entry: Entry,
  allowedToolIds: ReadonlySet<string>,
  pending = false,
): IntegrationView {
  // With tools a, b and c and the allowed ids b and x, the counts are 3 and 1.
  const { id, serverKey, name, description, source, authenticationStrategies, oauthClients, toolIds } = entry;
  return {
    id,
    serverKey,
    name,
    description,
    source,
    authenticationStrategies,
    oauthClients,
    status: entry.connection.status,
    authentication: authenticationStrategies.map((strategy) => LABELS[strategy]).join(', '),
    toolCount: toolIds.length,
    allowedToolCount: toolIds.filter((toolId) => allowedToolIds.has(toolId)).length,
    ...(runsOnDevice(entry) ? deviceConnection(entry) : cloudConnection(entry, pending)),
  };
}

function deviceConnection(entry: Entry) {
  const { sharedLogin = false, localKind = 'api' } = entry;
  // False whenever the login is shared, so a member can neither connect nor disconnect a shared
  // one.
  const own = ownLocalCredentials(entry);
  return {
    deployed: true,
    connectionOwner: sharedLogin ? 'shared_connection' : own ? 'user_connection' : 'none',
    connectionProblem: null,
    accountLabel: null,
    pendingDisconnect: false,
    canConnect: own,
    canDisconnect: own && entry.connection.status === 'connected',
    sharedLogin,
    localKind,
  } as const;
}

function cloudConnection(entry: Entry, pending: boolean) {
  const { status, ownerMode, problem, accountLabel } = entry.connection;
  const canStart =
    offersOAuth(entry) || entry.authenticationStrategies.some((kind) => STATIC_LOGINS.includes(kind));
  // Governs only a first or repeated start. Reconnecting a personal OAuth connection skips it, so
  // a connected one can offer connect and disconnect together.
  const isOpen = !pending && (status === 'available' || status === 'error') && problem !== 'ambiguous';
  const isPersonal = ownerMode === 'user_connection' && personalConnection(entry) !== undefined;
  return {
    deployed: Boolean(entry.gatewayRouteId),
    faviconUrl: entry.faviconUrl,
    connectionOwner: ownerMode,
    connectionProblem: problem,
    accountLabel,
    pendingDisconnect: pending,
    canConnect: canReconnectPersonalOAuth(entry) || (isOpen && canStart),
    canDisconnect: !pending && status === 'connected' && isPersonal,
  };
}

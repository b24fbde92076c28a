import {
  ProductContractError,
  boundedString,
  boundedWriteOnlySecret,
  distinct,
  idOf,
  list,
  named,
  nullable,
  nullableText,
  oneOf,
  openText,
  optional,
  parseArray,
  parseBoolean,
  parseHttpsUrl,
  parseId,
  record,
  text,
  variants,
  whole,
} from '../primitives/index.ts';

export const INTEGRATION_AUTHENTICATION_STRATEGIES = [
  'basic',
  'none',
  'oauth_authorization_code_pkce',
  'oauth_client_credentials',
  'static_api_key',
  'static_bearer',
  'windows',
] as const;
export const INTEGRATION_SCOPE_PATTERN = /^[a-z0-9]+(?:[._:-][a-z0-9]+)*$/;

const MAX_TOOLS = 100_000;

function parseScope(value: unknown): string {
  const scope = boundedString(value, 'integration scope', 160);
  if (!INTEGRATION_SCOPE_PATTERN.test(scope)) throw new ProductContractError('integration scope is invalid');
  return scope;
}

function itself(value: string): string {
  return value;
}

const connection = {
  scopes: named(
    'integration scopes',
    distinct('integration scopes contain duplicates', list(parseScope, 256), itself),
  ),
  integrationId: parseId,
  /** How the member names the outside account. */
  externalAccountLabel: nullable(text(256)),
};

/** How a member connects an account of their own. Its secrets never come back in an answer. */
export const parseIntegrationConnectCommand = variants('integration authentication kind', {
  basic: { ...connection, username: boundedWriteOnlySecret, password: boundedWriteOnlySecret },
  oauth_authorization_code_pkce: { ...connection, oauthClientId: parseId },
  static_api_key: { ...connection, apiKey: boundedWriteOnlySecret },
  static_bearer: { ...connection, bearerToken: boundedWriteOnlySecret },
  /** For a connector that runs on this computer: it asks for its credentials itself and keeps them here. */
  local_credentials: connection,
});
export type IntegrationConnectCommand = ReturnType<typeof parseIntegrationConnectCommand>;

const readIntegration = record({
  toolCount: whole(0, MAX_TOOLS),
  allowedToolCount: whole(0, MAX_TOOLS),
  authenticationStrategies: named(
    'authentication strategies',
    distinct(
      'authentication strategies contain duplicates',
      list(
        named('authentication strategy', oneOf(INTEGRATION_AUTHENTICATION_STRATEGIES)),
        INTEGRATION_AUTHENTICATION_STRATEGIES.length,
      ),
      itself,
    ),
  ),
  oauthClients: named(
    'OAuth clients',
    distinct(
      'OAuth clients contain duplicates',
      list(
        record({ id: named('OAuth client id', parseId), name: named('OAuth client name', text(160)) }),
        500,
      ),
      idOf,
    ),
  ),
  /** It can be reached: through the gateway, or because it runs on this computer. */
  deployed: optional(parseBoolean),
  serverKey: optional(text(160)),
  faviconUrl: optional(named('connector favicon URL', nullable(parseHttpsUrl))),
  id: named('integration id', parseId),
  name: named('integration name', text(512)),
  description: named('integration description', openText(8192)),
  /** "api_connector" runs on this computer. */
  source: named('integration source', oneOf(['api_adapter', 'api_connector', 'remote', 'ostrel_product'])),
  status: named(
    'integration status',
    oneOf(['authorizing', 'available', 'connected', 'error', 'unavailable']),
  ),
  /** The strategies in words. */
  authentication: text(512),
  connectionOwner: named(
    'connection owner',
    nullable(oneOf(['none', 'shared_connection', 'user_connection'])),
  ),
  /** "ambiguous" when the member has several connections that contradict each other. */
  connectionProblem: named('connection problem', nullable(oneOf(['ambiguous', 'connection_error']))),
  accountLabel: nullableText(512),
  canConnect: parseBoolean,
  pendingDisconnect: optional(parseBoolean),
  canDisconnect: parseBoolean,
  /** The whole organization uses one login. */
  sharedLogin: optional(parseBoolean),
  localKind: optional(named('local connector kind', oneOf(['api', 'mcp']))),
});
export type IntegrationView = ReturnType<typeof readIntegration>;

export function parseIntegrationView(value: unknown): IntegrationView {
  const view = readIntegration(value);
  if (view.allowedToolCount > view.toolCount) throw new ProductContractError('allowedToolCount is invalid');
  return view;
}

export function parseIntegrations(value: unknown): readonly IntegrationView[] {
  return parseArray(value, parseIntegrationView, 500, 'integrations');
}

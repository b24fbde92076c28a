/*
 * Turns the refusals of edge functions into `CloudSupabaseError`, with a code the program can act
 * on and a sentence for the user. A table for each kind of function translates the codes it sends
 * in its reply; where a code is unknown or leaves the matter open, the HTTP status decides through
 * `codeOfStatus`. Library usage has no such table and goes by status alone. Errors are returned,
 * not thrown, so throwing is up to the caller.
 */
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { CloudSupabaseError, type CloudErrorCode } from '../errors.ts';

/** What an edge function's own code means; a null code leaves that to the status. */
type EdgeMessages = ReadonlyMap<string, readonly [CloudErrorCode | null, string]>;

/**
 * Holds what differs between the functions, so that `mapEdgeError` can serve them all.
 */
interface EdgeFailureTable {
  readonly messages: EdgeMessages;
  /** Said where the function gave no code that is known here. */
  readonly fallback: string;
  /**
   * The code for a status of 429 when the function's own code does not settle it.
   */
  readonly rateLimited: CloudErrorCode;
}

/**
 * Each entry here names a code, so for a known refusal the status is only recorded and never
 * changes the outcome. `provider_rate_limited`, for example, gives `rate_limited` even under a
 * status of 502.
 */
const RESOURCE_CONTROL_MESSAGES: EdgeMessages = new Map([
  ['authentication_required', ['unauthenticated', 'Authentication is required.']],
  ['forbidden', ['permission_denied', 'You are not allowed to change these credentials.']],
  ['revision_conflict', ['stale_revision', 'These credentials changed. Refresh and try again.']],
  [
    'connector_name_conflict',
    ['conflict', 'A connector with this name exists already. Choose another name.'],
  ],
  [
    'provider_rate_limited',
    ['rate_limited', 'The provider received too many requests. Try again in a moment.'],
  ],
  [
    'custom_provider_headers_rejected',
    ['invalid_argument', 'The provider headers cannot be used. Check their names and values.'],
  ],
  ['invalid_request', ['invalid_argument', 'The credential request is invalid.']],
  ['request_too_large', ['invalid_argument', 'The credential request is too large.']],
  ['unsupported_media_type', ['invalid_argument', 'The credential request is invalid.']],
  ['method_not_allowed', ['invalid_argument', 'The credential operation is not supported.']],
  [
    'mcp_connection_reauthentication_required',
    ['failed_precondition', 'This connection must be signed in to again.'],
  ],
  [
    'provider_account_unavailable',
    ['failed_precondition', 'The provider account is not available. Check it with the provider.'],
  ],
  ['provider_adapter_unsupported', ['failed_precondition', 'This kind of provider is not supported.']],
  [
    'provider_credentials_rejected',
    ['failed_precondition', 'The provider did not accept these credentials. Check them and try again.'],
  ],
  [
    'provider_request_rejected',
    ['failed_precondition', 'The provider refused the request. Check its settings.'],
  ],
  ['provider_response_invalid', ['failed_precondition', 'The provider gave an answer that cannot be used.']],
  ['dependency_unavailable', ['unavailable', 'The credential service is unavailable.']],
  ['internal_error', ['unavailable', 'The credential operation could not be completed.']],
  ['mcp_upstream_unavailable', ['unavailable', 'The connector’s server is unavailable. Try again later.']],
  ['model_catalog_unavailable', ['unavailable', 'The model catalog is unavailable. Try again later.']],
  ['provider_unavailable', ['unavailable', 'The provider is unavailable. Try again later.']],
  ['upstream_timeout', ['unavailable', 'The provider did not respond in time. Try again.']],
  ['request_cancelled', ['unavailable', 'The credential operation was cancelled.']],
]);

/**
 * The rejected callback address has null for its code: the message is fixed, but the status picks
 * the code. With 400 it becomes `failed_precondition`, with 503 `unavailable`.
 */
const MCP_OAUTH_MESSAGES: EdgeMessages = new Map([
  [
    'mcp_oauth_redirect_uri_rejected',
    [
      null,
      'The provider rejected Ostrel’s callback URL. Ask the provider to allow this callback URL before reconnecting.',
    ],
  ],
  ['authentication_required', ['unauthenticated', 'Authentication is required.']],
  ['dependency_unavailable', ['unavailable', 'The MCP OAuth service is unavailable.']],
  ['forbidden', ['permission_denied', 'The MCP OAuth operation is not permitted.']],
  ['internal_error', ['unavailable', 'The MCP OAuth operation could not be completed.']],
  ['invalid_request', ['invalid_argument', 'The MCP OAuth request is invalid.']],
  ['method_not_allowed', ['invalid_argument', 'The MCP OAuth operation is not supported.']],
  ['request_cancelled', ['unavailable', 'The MCP OAuth request was cancelled.']],
  ['request_too_large', ['invalid_argument', 'The MCP OAuth request is too large.']],
  ['revision_conflict', ['stale_revision', 'The MCP OAuth registration changed. Refresh and retry.']],
  ['unsupported_media_type', ['invalid_argument', 'The MCP OAuth request is invalid.']],
  ['upstream_timeout', ['unavailable', 'The upstream OAuth service did not respond in time.']],
]);

export const RESOURCE_CONTROL_FAILURES: EdgeFailureTable = {
  messages: RESOURCE_CONTROL_MESSAGES,
  fallback: 'The credential operation could not be completed.',
  rateLimited: 'rate_limited',
};

/**
 * Unlike credential operations, a 429 without a known code is a `failed_precondition` here, not
 * `rate_limited`.
 */
export const MCP_OAUTH_FAILURES: EdgeFailureTable = {
  messages: MCP_OAUTH_MESSAGES,
  fallback: 'The MCP OAuth operation could not be completed.',
  rateLimited: 'failed_precondition',
};

/** The refusal of an edge function. Its own code says more than the status, which a proxy may have chosen. */
export function mapEdgeError(
  { messages, fallback, rateLimited }: EdgeFailureTable,
  status: number,
  { error }: PlainRecord,
): CloudSupabaseError {
  // A body without an `error` object, such as a proxy might send, yields neither a code nor a
  // request id and so ends in the fallback.
  const { code: edgeCode, requestId: correlationId } = isPlainRecord(error) ? error : {};
  const known = typeof edgeCode === 'string' ? messages.get(edgeCode) : undefined;
  // An unknown code is not passed on as `providerCode`; the caller gets the fallback sentence and
  // a code from the status. Repeating the type check tells TypeScript that `edgeCode` is a string
  // further down.
  if (typeof edgeCode !== 'string' || !known) {
    return new CloudSupabaseError(codeOfStatus(status, rateLimited), fallback, { status, correlationId });
  }
  const [code, message] = known;
  // `??` consults the status only for a null code. A `revision_conflict` that arrives with 500
  // stays `stale_revision`, though the status alone would have made it `unavailable`.
  return new CloudSupabaseError(code ?? codeOfStatus(status, rateLimited), message, {
    status,
    correlationId,
    providerCode: edgeCode,
    cause: { name: 'EdgeFunctionError', code: edgeCode },
  });
}

/**
 * The four statuses with a meaning of their own come first, then the rest is split at 500: 503
 * gives `unavailable`, while 404 or 422 gives `failed_precondition`.
 */
function codeOfStatus(status: number, rateLimited: CloudErrorCode): CloudErrorCode {
  if (status === 401) return 'unauthenticated';
  if (status === 403) return 'permission_denied';
  if (status === 409) return 'stale_revision';
  if (status === 429) return rateLimited;
  return status >= 500 ? 'unavailable' : 'failed_precondition';
}

/**
 * Differs from `codeOfStatus` in two places. The four statuses listed here, which blame the
 * request itself, become `invalid_argument` instead of `failed_precondition`, and a 409 is no
 * `stale_revision`. The others take the common path: 401 gives `unauthenticated`, 429
 * `failed_precondition`, 500 `unavailable`.
 */
export function mapLibraryUsageError(status: number): CloudSupabaseError {
  const invalid = [400, 405, 413, 415].includes(status);
  const code = invalid
    ? 'invalid_argument'
    : status === 409
      ? 'failed_precondition'
      : codeOfStatus(status, 'failed_precondition');
  return new CloudSupabaseError(code, 'Library usage could not be recorded.', { status });
}

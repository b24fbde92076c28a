/*
 * Turns refusals and protocol errors of the gateway into coded failures, and those into the codes
 * an agent may see. A code is first looked for in the reply body and accepted only if the table
 * below has it. The resulting failure carries code, HTTP status and stage, and from these three
 * the agent's code is chosen. A separate check tells whether a failure, before or after that
 * translation, calls for a sign-in.
 */
import { CapabilityFailure, type CapabilityFailureCode } from '../../contracts/agents/failures.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { safeDiagnosticId } from '../../support/request-diagnostics.ts';
import { readBodyWithin } from '../../support/response-body.ts';

/**
 * A longer body counts as one without a code, so the failure is then judged without the body's
 * help.
 */
const MAX_FAILURE_BODY_BYTES = 16_384;

/** Each code of the gateway with what an agent is told; for null that depends on stage and status. */
const GATEWAY_CODES = {
  rate_limited: null,
  dependency_unavailable: null,
  invalid_capability: 'gateway_authorization_invalid',
  invalid_request: null,
  method_not_allowed: null,
  request_too_large: null,
  route_not_found: null,
  tool_not_permitted: 'connector_tool_denied',
  connector_tool_policy_denied: 'connector_tool_policy_denied',
  connector_tool_disabled: 'connector_tool_disabled',
  tool_unavailable: 'resource_not_found',
  connector_access_denied: 'connector_authorization_failed',
  connection_required: 'connection_required',
  reauthentication_required: 'reauthentication_required',
  credential_configuration_failed: 'credential_configuration_failed',
  connection_ambiguous: 'connection_ambiguous',
  organization_access_denied: 'organization_access_denied',
  connector_policy_denied: 'connector_policy_denied',
  catalog_connection_unavailable: 'catalog_connection_unavailable',
  connector_configuration_failed: 'connector_configuration_failed',
  upstream_protocol_error: null,
  upstream_timeout: null,
  upstream_unavailable: null,
  upstream_credentials_rejected: 'reauthentication_required',
  authentication_required: 'reauthentication_required',
  connection_unavailable: null,
  credential_unavailable: null,
  adapter_revision_unavailable: null,
  hosted_mcp_unavailable: null,
} as const satisfies Readonly<Record<string, CapabilityFailureCode | null>>;

/**
 * Taken from the keys of the table, so a row added there is at once part of the type and accepted
 * by isGatewayCode.
 */
type GatewayCode = keyof typeof GATEWAY_CODES;

type SessionCode =
  | 'unsupported_protocol'
  | 'http_error'
  | 'empty_body'
  | 'body_too_large'
  | 'incomplete_stream'
  | 'invalid_rpc'
  | 'rpc_error'
  | 'invalid_rpc_result'
  | 'invalid_tool_list'
  | 'tool_limit'
  | 'invalid_pagination'
  | 'pagination_limit';

export type ConnectorFailureCode = GatewayCode | SessionCode;

/** A refusal of the connector gateway, or a reply that breaks the protocol. */
export class ConnectorDiscoveryFailure extends Error {
  override readonly name = 'ConnectorDiscoveryFailure';
  readonly code: ConnectorFailureCode;
  /**
   * Null when the failure was raised without a response at hand, as for a malformed tool list.
   */
  readonly status: number | null;
  /** The JSON-RPC method that was running. */
  readonly stage: string | undefined;

  constructor(code: ConnectorFailureCode, status: number | null = null, stage?: string) {
    super(`Connector discovery failed: ${code}`);
    this.code = code;
    this.status = status;
    this.stage = stage;
  }
}

/**
 * False for errors of other classes, even if they carry an equal code.
 */
export function failedWith(error: unknown, codes: readonly ConnectorFailureCode[]): boolean {
  return error instanceof ConnectorDiscoveryFailure && codes.includes(error.code);
}

function isGatewayCode(value: unknown): value is GatewayCode {
  // Looks at own keys only. With a plain `in` test, a message such as "constructor" would pass as
  // a code, because each object inherits that name.
  return typeof value === 'string' && Object.hasOwn(GATEWAY_CODES, value);
}

/** A JSON-RPC error has a numeric code, so there the gateway's own code leads the message. */
export function connectorGatewayCode(value: unknown): GatewayCode | null {
  const { error } = fieldsOf(value);
  // If error is a bare string, the default makes that string the message, so { error:
  // 'rate_limited' } still yields rate_limited.
  const { code, message = error } = fieldsOf(error);
  if (isGatewayCode(code)) return code;
  // "tool_unavailable: gone" is cut at the first colon and yields tool_unavailable. A message
  // without a colon is compared whole.
  const [leading] = typeof message === 'string' ? message.split(':', 1) : [];
  return isGatewayCode(leading) ? leading : null;
}

/** Consumes the body. Never throws. */
export async function readConnectorFailureCode(response: Response): Promise<GatewayCode | null> {
  // A failed or oversized read becomes null here, which the next line passes on as "no code".
  const body = await readBodyWithin(response, MAX_FAILURE_BODY_BYTES).catch(() => null);
  return body && connectorGatewayCode(parseJson(new TextDecoder().decode(body)));
}

/**
 * Uses only the status and headers, so it also works once the body has been consumed.
 */
export function connectorResponseDetails({ status, headers }: Response) {
  return {
    httpStatus: status,
    gatewayRequestId: safeDiagnosticId(headers.get('x-ostrel-gateway-request-id')),
    edgeRequestId: safeDiagnosticId(headers.get('sb-request-id')),
    cfRay: safeDiagnosticId(headers.get('cf-ray')),
  };
}

/**
 * These count as a failed initialization only while the session opens. Later the tool may already
 * have run.
 */
const OUTAGE_CODES: readonly ConnectorFailureCode[] = [
  'dependency_unavailable',
  'upstream_unavailable',
  'upstream_timeout',
  'hosted_mcp_unavailable',
];
/**
 * Tested before the status, so invalid_request with status 403 gives
 * connector_configuration_failed and not connector_authorization_failed.
 */
const CONFIGURATION_CODES: readonly ConnectorFailureCode[] = [
  'invalid_request',
  'route_not_found',
  'adapter_revision_unavailable',
  'unsupported_protocol',
];

/**
 * The order of the tests matters: a fixed row of the table wins, then the stage, then the code,
 * and the bare HTTP status comes last.
 */
function capabilityCode({ code, stage, status }: ConnectorDiscoveryFailure): CapabilityFailureCode {
  // Session codes have no row in the table. They go on to the tests below, as do gateway codes
  // whose row is null.
  const fixed = isGatewayCode(code) ? GATEWAY_CODES[code] : null;
  if (fixed) return fixed;
  const initializing = stage === 'initialize' || stage === 'notifications/initialized';
  // An http_error with status 504 during notifications/initialized ends here, while the same error
  // during tools/call becomes connector_execution_failed. A null status is read as 0 and matches
  // none of the three.
  if (initializing && (OUTAGE_CODES.includes(code) || [502, 503, 504].includes(status ?? 0))) {
    return 'connector_initialization_failed';
  }
  if (CONFIGURATION_CODES.includes(code)) return 'connector_configuration_failed';
  // A tool whose reply is malformed may have run all the same.
  if (code === 'invalid_rpc_result' && stage !== 'tools/call') return 'connector_configuration_failed';
  // Reached by a 401 or 403 whose body gave no code with a fixed answer, for example http_error
  // with 403.
  if (status === 401 || status === 403) return 'connector_authorization_failed';
  return code === 'rate_limited' || status === 429 ? 'limit_exceeded' : 'connector_execution_failed';
}

/** What an agent is told of a failed call. The gateway's own words never reach it. */
export function connectorExecutionFailure(error: unknown): CapabilityFailure {
  // Already in the agent's terms, so translating twice does no harm and keeps the first code.
  if (error instanceof CapabilityFailure) return error;
  return new CapabilityFailure(
    error instanceof ConnectorDiscoveryFailure ? capabilityCode(error) : 'connector_execution_failed',
  );
}

/**
 * Typed as plain strings because the codes of both failure classes are looked up here. Translation
 * turns upstream_credentials_rejected into reauthentication_required, which is listed too, so the
 * answer stays the same.
 */
const SIGN_IN_CODES: readonly string[] = [
  'authentication_required',
  'connection_required',
  'reauthentication_required',
  'upstream_credentials_rejected',
];

/** True when the member must connect the connector, or connect it again. */
export function requiresAuthentication(error: unknown): boolean {
  const isCoded = error instanceof ConnectorDiscoveryFailure || error instanceof CapabilityFailure;
  return isCoded && SIGN_IN_CODES.includes(error.code);
}

/*
 * Turns the status and headers of a failed model call into the failure that a chat shows. The
 * headers are first reduced to a few facts, with origin, code and reasons kept only when they
 * stand in a fixed set. The status and these facts then pick a code, and the code picks its
 * message. The checks go from narrow cases to broad ones, so their order decides the result.
 */
import { isUuid } from '../values/identifiers.ts';
import {
  admissionReasons,
  authorityReasons,
  failureCodes,
  modelFailures,
  type ModelFailureCode,
} from './model-failures.ts';

export type ResponseHeaders = Readonly<Record<string, string>>;

/** What the gateway, or the desktop in front of it, says about a model call that failed. */
type GatewayFailureFacts = {
  readonly gatewayRequestId?: string;
  readonly failureOrigin?: string;
  readonly failureCode?: string;
  readonly admissionReason?: string;
  readonly authorityReason?: string;
  readonly retryAfter?: string;
};

type ModelFailure = {
  readonly code: ModelFailureCode;
  readonly message: string;
  readonly retryable: boolean;
};

const MAX_HEADERS = 64;
const MAX_RETRY_AFTER_LENGTH = 64;
const failureOrigins: ReadonlySet<string> = new Set(['gateway', 'provider', 'desktop']);

/** Reads the facts; without the gateway's request id nobody vouches for them, and only the waiting time counts. */
export function modelGatewayFailureDetails(headers: ResponseHeaders = {}): GatewayFailureFacts {
  // Lowercased because HTTP header names ignore case; of two names that differ only in case, the
  // later one wins. Entries past the 64th count as absent.
  const values = new Map(
    Object.entries(headers)
      .slice(0, MAX_HEADERS)
      .map(([name, value]) => [name.toLowerCase(), value]),
  );
  const known = (name: string, set: ReadonlySet<string>) => {
    const value = values.get(name);
    return value !== undefined && set.has(value) ? value : undefined;
  };
  const after = values.get('retry-after');
  const retryAfter = after !== undefined && isRetryAfter(after) ? { retryAfter: after } : {};
  const gatewayRequestId = values.get('x-ostrel-gateway-request-id');
  // Without origin and code, modelHttpFailure goes by the status alone: a bare 403 gives
  // undefined, a bare 503 gives model_unavailable.
  if (!isUuid(gatewayRequestId)) return retryAfter;

  const failureOrigin = known('x-ostrel-failure-origin', failureOrigins);
  const failureCode = known('x-ostrel-gateway-error-code', failureCodes);
  // A reason counts only beside the origin and code it belongs to; next to others it is dropped.
  const denied = failureOrigin === 'gateway' && failureCode === 'admission_denied';
  const admissionReason = denied ? known('x-ostrel-admission-reason', admissionReasons) : undefined;
  const changed = failureOrigin === 'desktop' && failureCode === 'runtime_authority_changed';
  const authorityReason = changed ? known('x-ostrel-authority-reason', authorityReasons) : undefined;
  return {
    ...retryAfter,
    gatewayRequestId,
    ...(failureOrigin && { failureOrigin }),
    ...(failureCode && { failureCode }),
    ...(admissionReason && { admissionReason }),
    ...(authorityReason && { authorityReason }),
  };
}

/** Seconds, or a date as HTTP writes it. */
function isRetryAfter(text: string): boolean {
  if (text.length > MAX_RETRY_AFTER_LENGTH) return false;
  // "120" passes, "1.5" and "-1" do not. The date pattern checks only the shape, so Date.parse has
  // to turn down an hour such as 99.
  return (
    /^\d{1,9}$/.test(text) ||
    (/^[A-Z][a-z]{2}, \d{2} [A-Z][a-z]{2} \d{4} \d{2}:\d{2}:\d{2} GMT$/.test(text) &&
      !Number.isNaN(Date.parse(text)))
  );
}

/** The failure that a chat shows for a model call; none when the answer is no known one. */
export function modelHttpFailure(
  status: number | undefined,
  headers?: ResponseHeaders,
): ModelFailure | undefined {
  if (status === undefined) return undefined;
  const {
    failureOrigin: origin,
    failureCode: code,
    admissionReason,
    authorityReason,
  } = modelGatewayFailureDetails(headers);

  // The reason is set only for origin desktop with code runtime_authority_changed, so this one
  // test covers all three.
  if (status === 403 && authorityReason) return lasting('runtime_authority_changed');
  // Has to precede the 5xx range below, which would answer model_unavailable for the same 503.
  if (status === 503 && origin === 'desktop' && code === 'gateway_connection_failed') return passing(code);
  if (status === 403 && code === 'quota_exceeded' && (origin === 'gateway' || origin === 'desktop')) {
    return lasting(code);
  }
  if (status === 402) return lasting('provider_account_unavailable');
  if (status === 429) {
    if (origin !== 'gateway' || code !== 'admission_denied') return passing('model_rate_limited');
    // A missing reason and user_rate_limit both end as gateway_rate_limited.
    return passing(admissionReason === 'telemetry_backlog' ? 'gateway_busy' : 'gateway_rate_limited');
  }
  if (status === 408 || status === 504 || status === 524) return passing('model_timeout');
  if (status >= 500 && status <= 599) return passing('model_unavailable');
  // The statuses above count whatever the origin; the rest need a provider that is named as the
  // origin.
  if (origin !== 'provider') return undefined;
  if (status === 401 || status === 403) return lasting('provider_authorization_rejected');
  const requestAtFault = status === 400 || status === 413 || status === 422;
  // From a provider, 404 gives a retryable provider_request_failed, while 400, 413, 422 and
  // anything below 400 give undefined.
  return status >= 400 && !requestAtFault ? passing('provider_request_failed') : undefined;
}

function passing(code: ModelFailureCode): ModelFailure {
  return { code, message: modelFailures[code], retryable: true };
}

function lasting(code: ModelFailureCode): ModelFailure {
  return { code, message: modelFailures[code], retryable: false };
}

/*
 * Maps each way a call can end to an `Outcome`, which holds the facts to report and either a
 * result or an error. Answers and refusals by the service become results the model can read, while
 * cancellations and other failures become errors to throw. The `status` field also steers the
 * login handling: `reachable` clears a login's refusal count, `credentials_rejected` raises it,
 * and null leaves it unchanged.
 */
import { CapabilityFailure, type CapabilityFailureCode } from '../../../contracts/agents/failures.ts';
import type { CapabilityDiagnosticCause } from '../../../contracts/agents/operation-diagnostics.ts';
import type { PlainRecord } from '../../../contracts/values/records.ts';
import type { LocalConnectorStatus, LocalToolCallEvent } from '../../../repositories/local-connectors.ts';
import { ApiConnectorError, type ApiConnectorErrorCode, type ApiServiceRefusal } from '../../api/errors.ts';
import { LocalConnectorNetworkError } from '../network/destination.ts';
import { errorResult } from './call.ts';

/** How a call ended: what is reported, and what the caller gets. */
export type Outcome = {
  readonly terminalStatus: LocalToolCallEvent['terminalStatus'];
  readonly reasonCode: string | null;
  /** What the call showed about the connector, if anything. */
  readonly status: LocalConnectorStatus | null;
} & ({ readonly result: PlainRecord } | { readonly error: unknown });

/**
 * A tool that reports an error has still answered, so the connector counts as reachable either
 * way.
 */
export function answered(result: PlainRecord): Outcome {
  return result['isError'] === true
    ? { terminalStatus: 'failed', reasonCode: 'upstream_json_rpc_error', status: 'reachable', result }
    : { terminalStatus: 'completed', reasonCode: null, status: 'reachable', result };
}

/**
 * An abort by the caller says nothing about the connector, hence the null status.
 */
export function cancelled(error: unknown): Outcome {
  return { terminalStatus: 'cancelled', reasonCode: null, status: null, error };
}

function refusalAdvice(status: number, reads: boolean): { retryable: boolean; hint: string } {
  if (status === 429) {
    return { retryable: true, hint: 'The service is limiting requests. Wait a minute, then retry once.' };
  }
  // A gateway that gave up waiting does not know what the service behind it has done.
  if (!reads && (status === 502 || status === 504)) {
    return {
      retryable: false,
      hint:
        'A gateway in front of the service got no answer, so the action may have run. Read the current state ' +
        'before you decide whether to repeat it.',
    };
  }
  if ([408, 502, 503, 504].includes(status)) {
    return {
      retryable: true,
      hint:
        'The service or a gateway in front of it is busy or restarting. Retry once after a short wait; if it fails ' +
        'again, tell the user.',
    };
  }
  // Reached by the remaining codes, for example 500 or 404. Both are final for the same request,
  // but the advice differs, since a 500 gives the model less to correct.
  const hint =
    status >= 500
      ? 'The service failed on this request, and the same request will fail again. Change it (for example sort or ' +
        "filter on other fields, select fewer fields or narrow the filter), or tell the user this data can't be " +
        'read now.'
      : 'The service refused this request, and the same request will be refused again. Correct it using the reason ' +
        'given.';
  return { retryable: false, hint };
}

/**
 * Returned as a result rather than thrown, so the model sees the status, the service's message if
 * there is one, and the advice.
 */
export function refused({ status, serviceMessage: message }: ApiServiceRefusal, reads: boolean): Outcome {
  return {
    terminalStatus: 'failed',
    reasonCode: status === 429 ? 'provider_rate_limited' : 'provider_request_failed',
    status: 'reachable',
    result: errorResult({ status, ...(message !== null && { message }), ...refusalAdvice(status, reads) }),
  };
}

const CAUSES: Partial<Record<ApiConnectorErrorCode, CapabilityDiagnosticCause>> = {
  provider_access_denied: 'access_denied',
  response_too_large: 'limit_exceeded',
  invalid_json: 'invalid_response',
  unexpected_response: 'invalid_response',
  empty_response: 'invalid_response',
};

const FAILURES: Partial<Record<ApiConnectorErrorCode, CapabilityFailureCode>> = {
  invalid_arguments: 'invalid_arguments',
  provider_access_denied: 'connector_authorization_failed',
};

interface Circumstances {
  readonly isPastDeadline: boolean;
  readonly hasSecret: boolean;
  readonly reads: boolean;
  /** The service has responded during this call. */
  readonly hasAnswered: boolean;
}

/** "connector_unavailable" invites a retry, so a write gets it only where it cannot have run. */
export function classifyLocalConnectorFailure(error: unknown, circumstances: Circumstances): Outcome {
  const { hasAnswered, hasSecret, isPastDeadline, reads } = circumstances;
  // Reads carry a diagnostic that says whether to try again: after a timeout or network cause yes,
  // otherwise no. Writes get the bare code, with no recovery advice.
  const failure = (code: CapabilityFailureCode, cause: CapabilityDiagnosticCause) => {
    if (!reads) return new CapabilityFailure(code);
    return new CapabilityFailure(code, {
      origin: 'connector_result',
      stage: 'connector_execution',
      cause,
      execution: 'failed',
      recovery: cause === 'timeout' || cause === 'network' ? 'retry_after_recovery' : 'do_not_replay',
    });
  };
  const failed = (reasonCode: string, status: Outcome['status'], thrown: CapabilityFailure): Outcome => ({
    terminalStatus: 'failed',
    reasonCode,
    status,
    error: thrown,
  });

  // Tested first, because passing the deadline can itself cause the error that arrives here, and
  // that error would hide the timeout.
  if (isPastDeadline) {
    return {
      terminalStatus: 'timeout',
      reasonCode: 'deadline_exceeded',
      status: hasAnswered ? 'reachable' : 'unreachable',
      error: failure('connector_execution_failed', 'timeout'),
    };
  }
  // An untrusted certificate is left to the checks below, so it is not reported as an unreachable
  // connector.
  if (error instanceof LocalConnectorNetworkError && error.code !== 'certificate_untrusted') {
    const { code } = error;
    if (code === 'destination_denied')
      return failed(code, null, failure('connector_execution_failed', 'access_denied'));
    // A write that fails before any answer gets `connector_unavailable` and status `unreachable`.
    // After an answer it gets `connector_execution_failed` and a null status, since the service
    // was evidently there.
    const thrown = failure(
      !hasAnswered || reads ? 'connector_unavailable' : 'connector_execution_failed',
      'network',
    );
    return failed(code, hasAnswered ? null : 'unreachable', thrown);
  }
  // For an unrecognised error a write is never called unavailable, as nothing shows that it did
  // not run.
  if (!(error instanceof ApiConnectorError)) {
    const thrown = failure(reads ? 'connector_unavailable' : 'connector_execution_failed', 'unknown');
    return failed('transport_failed', null, thrown);
  }
  const { code } = error;
  if (code === 'authentication_required') {
    // With a secret sent, the service has refused it, and `credentials_rejected` makes the shared
    // path fetch the login again. Without one, the member is asked for a first login and no
    // refusal is counted.
    const thrown = new CapabilityFailure(hasSecret ? 'reauthentication_required' : code);
    return failed(code, hasSecret ? 'credentials_rejected' : null, thrown);
  }
  const thrown = failure(FAILURES[code] ?? 'connector_execution_failed', CAUSES[code] ?? 'unknown');
  // Codes that begin with `provider_` count as proof that the service was reached.
  return failed(code, code.startsWith('provider_') ? 'reachable' : null, thrown);
}

/*
 * Holds the outcomes for a shared login that is rejected, not set or not released. The first two
 * are results whose text sends the user to the administrator; a failed release mostly becomes an
 * error, sorted by `releaseFailure`.
 */
import { CloudSupabaseError } from '../../../cloud/errors.ts';
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import { errorResult } from './call.ts';
import type { Outcome } from './outcomes.ts';

// Only an administrator can mend a shared login, so none of these makes the member type one.

function sharedLoginFailure(code: string, message: string) {
  const hint =
    "Tell the user to ask their organization administrator to update this connector's shared login. Do not ask the " +
    'user for credentials, and do not retry until the administrator has updated it.';
  return errorResult({ code, message, retryable: false, hint });
}

/**
 * One object serves all calls, so it must not be changed. Being `failed`, it is reported as an
 * allowed call, unlike the `rejected` outcome below.
 */
export const SHARED_LOGIN_REJECTED: Outcome = {
  terminalStatus: 'failed',
  reasonCode: 'authentication_required',
  status: 'credentials_rejected',
  result: sharedLoginFailure(
    'shared_login_rejected',
    'The service rejected the shared login that the organization administrator set for this connector.',
  ),
};

export const SHARED_LOGIN_NOT_SET: Outcome = {
  terminalStatus: 'rejected',
  reasonCode: 'shared_login_not_configured',
  status: 'not_configured',
  result: sharedLoginFailure(
    'shared_login_not_configured',
    'The organization administrator has not set the shared login for this connector yet.',
  ),
};

/** The backend did not release the login. */
export function releaseFailure(error: unknown, isPastDeadline: boolean): Outcome {
  // Errors of other classes leave both codes undefined and fall through to the last outcome.
  const { code, providerCode } = error instanceof CloudSupabaseError ? error : {};
  if (code === 'failed_precondition' && providerCode === 'shared_login_not_configured')
    return SHARED_LOGIN_NOT_SET;
  // A matter of policy, so the connector's status is left alone.
  if (code === 'permission_denied') {
    const denied = new CapabilityFailure('connector_policy_denied');
    return {
      terminalStatus: 'rejected',
      reasonCode: 'shared_login_not_permitted',
      status: null,
      error: denied,
    };
  }
  // The login never arrived, so the tool has not started and even a write may be repeated later.
  return {
    terminalStatus: isPastDeadline ? 'timeout' : 'failed',
    reasonCode: isPastDeadline ? 'deadline_exceeded' : 'shared_login_unavailable',
    status: null,
    error: new CapabilityFailure('unavailable', {
      origin: 'connector_result',
      stage: 'connector_execution',
      cause: isPastDeadline ? 'timeout' : 'network',
      execution: 'not_started',
      recovery: 'retry_after_recovery',
    }),
  };
}

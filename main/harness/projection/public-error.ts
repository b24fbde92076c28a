// A failed model call in fixed words: no text of a provider ever reaches a chat.
import type { EngineError } from '../../contracts/engine/parts.ts';
import type { HarnessMessageError } from '../../contracts/harness/messages.ts';
import {
  modelGatewayFailureDetails,
  modelHttpFailure,
} from '../../contracts/harness/model-failure-classification.ts';
import { OBSTACLE_MESSAGES } from '../../contracts/product/local-obstacles.ts';
import { boundedJson, recordOf, textOf } from './fields.ts';

/**
 * Looked up by the engine's name for the error. A name that is not listed gets the general
 * sentence in publicError. A Map has no inherited keys, so no odd name can hit one by accident.
 */
const MESSAGES: ReadonlyMap<string, string> = new Map([
  ['APIError', 'The model provider request failed.'],
  ['ContentFilterError', 'The response was blocked by a content policy.'],
  ['ContextOverflowError', 'The session exceeded the model context limit.'],
  ['MessageAbortedError', 'The response was interrupted.'],
  ['MessageOutputLengthError', 'The response reached the model output limit.'],
  ['ProviderAuthError', 'The governed model credential was rejected.'],
  ['StorageFullError', OBSTACLE_MESSAGES.storage_full],
  ['StructuredOutputError', 'The model could not produce the required response format.'],
]);

/** By status and the error code of the gateway's answer. */
const GATEWAY_REFUSALS: Readonly<Record<string, HarnessMessageError>> = {
  '409 runtime_configuration_changed': {
    code: 'runtime_configuration_changed',
    message:
      'Your model or tool configuration changed during this run. Send a new message to continue with the updated settings.',
    retryable: false,
  },
  '403 model_access_denied': {
    code: 'model_access_denied',
    message:
      'Access to this model or its credential is unavailable. Ask your administrator to check the model settings.',
    retryable: false,
  },
  '503 dependency_unavailable': {
    code: 'gateway_unavailable',
    message: 'The model gateway is temporarily unavailable. Please try again.',
    retryable: true,
  },
};

/**
 * Shown for a bare 401 or 403. Its code also announces a run that ended with ProviderAuthError,
 * though the message of that error comes from the table above.
 */
const AUTHORIZATION_REJECTED: HarnessMessageError = {
  code: 'gateway_authorization_rejected',
  message: 'The gateway authorization expired or was rejected. Try again.',
  retryable: false,
};

export function publicError(error: EngineError | undefined): HarnessMessageError | null {
  if (!error) return null;
  const isApiError = error.name === 'APIError';
  const known = isApiError ? apiError(error.data) : undefined;
  // A copy is returned because the refusals are shared constants, which a caller could otherwise
  // change for everyone.
  if (known) return { ...known };
  // An API error that no rule recognised ends here too. Only for such an error is the engine's
  // isRetryable heeded; every other name is reported as not retryable.
  return {
    code: error.name.slice(0, 96),
    message: MESSAGES.get(error.name) ?? 'The model request failed.',
    retryable: isApiError && error.data.isRetryable === true,
  };
}

/** The code with which a failed run is announced. */
export function executionErrorCode(error: EngineError | undefined): string {
  if (error?.name === 'ProviderAuthError') return AUTHORIZATION_REJECTED.code;
  if (error?.name === 'StorageFullError') return error.name;
  if (error?.name !== 'APIError') return 'execution_failed';
  const { statusCode, responseHeaders } = error.data;
  // The response body is not consulted, so a 409 for a changed configuration is announced as
  // execution_failed although publicError names it exactly.
  const failure = modelHttpFailure(statusCode, responseHeaders) ?? authorizationFailure(statusCode);
  return failure?.code ?? 'execution_failed';
}

/**
 * The order goes from the surest source to the vaguest. A failure that came from the provider is
 * settled by its classification. Otherwise a refusal named in the gateway's body goes before the
 * classification by status and headers, and a bare 401 or 403 comes last. So a 403 with
 * model_access_denied from the gateway points to the administrator instead of asking to try again.
 */
function apiError(data: EngineError['data']): HarnessMessageError | undefined {
  const { statusCode, responseHeaders, responseBody = '' } = data;
  const classified = modelHttpFailure(statusCode, responseHeaders);
  if (classified && modelGatewayFailureDetails(responseHeaders).failureOrigin === 'provider')
    return classified;
  return gatewayRefusal(statusCode, responseBody) ?? classified ?? authorizationFailure(statusCode);
}

function gatewayRefusal(status: number | undefined, responseBody: string): HarnessMessageError | undefined {
  const body = recordOf(boundedJson(responseBody, 8192));
  // A body without a request id of this form is not read as the gateway's answer, and its error
  // code is ignored.
  if (!/^[\da-f-]{36}$/i.test(textOf(body?.requestId) ?? '')) return undefined;
  // Status and code must match together: '409 runtime_configuration_changed' is found, while the
  // same code under 403 is not. A body without a code finds nothing either.
  return GATEWAY_REFUSALS[`${status} ${textOf(recordOf(body?.error)?.code)}`];
}

function authorizationFailure(status: number | undefined): HarnessMessageError | undefined {
  // A call that got no status at all gives undefined, like any other status.
  return status === 401 || status === 403 ? AUTHORIZATION_REJECTED : undefined;
}

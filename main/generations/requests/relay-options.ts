/*
 * Builds the callbacks through which a relay reaches one generation: its session state, authority,
 * lookups and request handlers. Each closes over the same context, so a relay keeps the generation
 * it was built for. Failures of session validation are turned into capability failures, while
 * failures to issue capabilities are recorded and passed on.
 */
import { awaitDesktopSessionValidation, DesktopSessionControllerError } from '../../cloud/session.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { isAuthenticated } from '../coordinator/member.ts';
import { GatewayAuthorityChangedError } from '../errors.ts';
import type { RelayOptions } from '../relay/options.ts';
import { answerCapabilityRequest } from './capability-requests.ts';
import { authorizeMcpCall } from './connector-calls.ts';
import type { RequestContext } from './context.ts';

/** Binds every route of a relay to one generation and its authority. */
export function relayOptions(context: RequestContext): Omit<RelayOptions, 'initialCapabilities'> {
  const { services, scope, authority } = context;
  const { session, mediaRequest, templateRequest, quotas, record, now } = services;
  return {
    configuration: services.gatewayConfiguration,
    quotas,
    record,
    now,
    signal: services.lifetime,
    // Has three outcomes: false when the member is not signed in for this scope, `unavailable`
    // while the session snapshot carries a validation, and true otherwise.
    isAuthorized: () =>
      isAuthenticated(services, scope) && (session.snapshot.validation ? 'unavailable' : true),
    prepareRequest: (signal) => prepareRequest(context, signal),
    issueCapabilities: (signal, audience) =>
      authority.issueCapabilities(signal, audience).catch((error: unknown) => {
        // Adds a diagnostic without absorbing the error, so the relay still learns that it has no
        // capabilities.
        recordRenewalFailure(context, error);
        throw error;
      }),
    authorizeModel: (modelId, signal) => authority.authorizeModel(modelId, signal),
    authorizeMcpCall: (path, body, signal) => authorizeMcpCall(context, path, body, signal),
    chatTask: (sessionId) => services.chatTask(scope, sessionId),
    chatProject: (sessionId) => services.usageChatProject(scope, sessionId),
    capabilityRequest: (request, signal) => answerCapabilityRequest(context, request, signal),
    searchRequest: authority.configured.searchAvailable
      ? (request, signal) => search(context, request, signal)
      : undefined,
    // The catalogue is fetched for each request. If that fails, the media service is not called.
    mediaRequest: async (request, signal, onProgress) =>
      mediaRequest(scope, await authority.executionCatalog(signal), request, signal, onProgress),
    templateRequest: async (request, signal) =>
      templateRequest(scope, await authority.executionCatalog(signal), request, signal),
  };
}

async function prepareRequest({ services, authority }: RequestContext, signal: AbortSignal): Promise<void> {
  try {
    await awaitDesktopSessionValidation(services.session, signal);
  } catch (error) {
    // Anything but a session controller error, a cancellation for instance, passes through
    // untouched.
    if (!(error instanceof DesktopSessionControllerError)) throw error;
    // Separates a cloud that cannot be reached, which may pass, from every other session error,
    // which is reported as an expired session.
    throw new CapabilityFailure(error.code === 'cloud_unavailable' ? 'unavailable' : 'session_expired');
  }
  // Checked after the wait, since the authority may have changed while the session was being
  // validated.
  authority.assertCurrent(signal);
}

/**
 * The relay offers this route according to the configured catalogue, fixed when the options were
 * built. Availability is therefore asked again here on each call, and a search withdrawn since is
 * denied.
 */
async function search({ services, scope, authority }: RequestContext, request: unknown, signal: AbortSignal) {
  if (!(await authority.recent(signal)).searchAvailable) throw new CapabilityFailure('permission_denied');
  return services.searchRequest(scope, request, signal);
}

/**
 * A changed authority is recorded with its own reason; other errors are described by the general
 * failure fields.
 */
function recordRenewalFailure({ services }: RequestContext, error: unknown): void {
  emitOperationDiagnostic(services.record, {
    component: 'gateway-authority',
    code: 'renewal.failed',
    level: 'error',
    attributes: {
      stage: 'authority-renewal',
      ...(error instanceof GatewayAuthorityChangedError ? { reason: error.reason } : operationFailure(error)),
    },
  });
}

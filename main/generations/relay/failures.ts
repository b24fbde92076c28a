/*
 * Turns the error of a relayed request into a diagnostic record and an answer for the engine. The
 * answer depends on the route, the kind of error and whether a reply has already begun.
 * `recordFailure` and `answerFailure` share one test for a lost gateway connection, so both judge
 * it by the same signs. Refused MCP tool calls take a path of their own, which wraps the refusal
 * in a JSON-RPC result.
 */
import { ConnectorFileFailure } from '../../cloud-client/transfers.ts';
import { CapabilityFailure, safeCapabilityFailure } from '../../contracts/agents/failures.ts';
import { WebSearchFailure } from '../../contracts/agents/web-search.ts';
import type { DiagnosticAttributes } from '../../contracts/diagnostics/events.ts';
import { monotonicClock } from '../../support/clock.ts';
import { operationFailure, transportFailureDetails } from '../../support/operation-failure.ts';
import { cloudUnreachable, GatewayAuthorityChangedError } from '../errors.ts';
import type { RelayCall } from './call.ts';

/** The headers by which the harness tells the member why a model call was refused. */
function modelRefusalHeaders(origin: 'desktop' | 'gateway', code: string, requestId: string) {
  return {
    'x-ostrel-failure-origin': origin,
    'x-ostrel-gateway-error-code': code,
    'x-ostrel-gateway-request-id': requestId,
  };
}

/**
 * The request id is handed in because a gateway refusal should carry the gateway's id, not the one
 * in the call's context.
 */
export function refuseForQuota(call: RelayCall, origin: 'desktop' | 'gateway', requestId: string): void {
  const code = 'quota_exceeded';
  call.answer(
    403,
    { error: { code, message: 'Usage allowance reached' } },
    modelRefusalHeaders(origin, code, requestId),
  );
}

export function destinationOf({ route }: RelayCall): string {
  return route === 'llm' ? 'inference-gateway' : route === 'mcp' ? 'mcp-gateway' : 'local';
}

/** The member's rights are confirmed before each model call, so a lost connection mostly shows there. */
function connectionFailed({ route, stage, cancellationSource }: RelayCall, error: unknown): boolean {
  // An aborted call also fails with an error, often in the transport stage. Without this check an
  // engine that hung up would be recorded as a lost connection.
  if (route !== 'llm' || cancellationSource !== 'none') return false;
  const isUnconfirmed = error instanceof CapabilityFailure && error.code === 'unavailable';
  // One sign is enough: a failure while the request was going out, rights that could not be
  // confirmed at whatever stage, or an error that `cloudUnreachable` recognizes.
  return stage === 'upstream-transport' || isUnconfirmed || cloudUnreachable(error);
}

export function recordFailure(call: RelayCall, error: unknown): void {
  const { stage, transport, cancellationSource } = call;
  // Later entries win. A `CapabilityFailure` with code `unavailable` on a model call first yields
  // `gateway_connection_failed`, which `failureCodeOf` then replaces with `unavailable`.
  call.record('request.failed', 'error', {
    ...(stage.startsWith('upstream-') && transportFailureDetails(error)),
    ...(transport && { transportDurationMs: Math.round(monotonicClock() - transport.startedAt) }),
    headersReceived: transport?.headersReceived ?? false,
    destination: destinationOf(call),
    cancellationSource,
    ...(connectionFailed(call, error) && {
      failureOrigin: 'desktop',
      failureCode: 'gateway_connection_failed',
    }),
    ...operationFailure(error),
    ...failureCodeOf(error),
  });
}

function failureCodeOf(error: unknown): DiagnosticAttributes {
  if (error instanceof GatewayAuthorityChangedError) {
    return { failureCode: 'runtime_authority_changed', authorityReason: error.reason };
  }
  const coded =
    error instanceof WebSearchFailure ||
    error instanceof CapabilityFailure ||
    error instanceof ConnectorFileFailure;
  // An empty object leaves in place a failure code that an earlier entry has set.
  return coded ? { failureCode: error.code } : {};
}

/** Answers a failed request of any route but the capability route, which has envelopes of its own. */
export function answerFailure(call: RelayCall, error: unknown): void {
  // The first matching branch wins, so the specific errors stand before the general ones.
  const { route, context } = call;
  const code = error instanceof CapabilityFailure ? error.code : undefined;
  if (call.response.headersSent) {
    // Status and body can no longer be changed. Cutting the connection shows the engine that the
    // reply is incomplete, where a normal end would make it look whole.
    call.response.destroy();
  } else if (route === 'websearch' && error instanceof WebSearchFailure) {
    call.answer(503, { code: error.code });
  } else if (error instanceof GatewayAuthorityChangedError) {
    const { reason } = error;
    call.answer(
      403,
      { error: { code: 'runtime_authority_changed', message: 'Execution authority changed.', reason } },
      {
        ...modelRefusalHeaders('desktop', 'runtime_authority_changed', context.requestId),
        'x-ostrel-authority-reason': reason,
      },
    );
  } else if (route === 'mcp' && error instanceof ConnectorFileFailure) {
    const { message, recovery } = error;
    refuseMcpCall(call, 403, { ok: false, error: { code: error.code, message, recovery } });
  } else if (route === 'mcp' && code !== undefined) {
    // These statuses reach the engine only if the request was no tool call with an id; otherwise
    // `refuseMcpCall` answers 200 with the refusal inside.
    const status = code === 'session_expired' ? 401 : code === 'unavailable' ? 503 : 403;
    refuseMcpCall(call, status, safeCapabilityFailure(error));
  } else if (code === 'session_expired' || code === 'permission_denied') {
    // Stands before the connection check, which would claim any error of a model call in the
    // `upstream-transport` stage and turn an expired session into a 503.
    call.refuse(code === 'session_expired' ? 401 : 403);
  } else if (connectionFailed(call, error)) {
    call.answer(
      503,
      { error: { code: 'gateway_connection_failed', message: 'Connection to the model gateway failed.' } },
      modelRefusalHeaders('desktop', 'gateway_connection_failed', context.requestId),
    );
  } else {
    call.refuse(503);
  }
}

interface McpRefusal {
  readonly ok: false;
  readonly error: { readonly code: string; readonly message: string; readonly recovery: string };
}

/** A refused tool call is answered as a tool result, so that the agent reads why and the connection stays up. */
function refuseMcpCall(call: RelayCall, status: number, refusal: McpRefusal): void {
  // Without an id there is no JSON-RPC request to answer, so the HTTP status carries the refusal.
  if (call.toolCallId === undefined) return call.answer(status, refusal);
  const text = `${refusal.error.message} ${refusal.error.recovery}`;
  // For a call with id 7 the engine gets status 200 and a result with id 7 and `isError` set. The
  // text joins message and recovery for the agent, while `structuredContent` keeps the code.
  call.answer(200, {
    jsonrpc: '2.0',
    id: call.toolCallId,
    result: { isError: true, structuredContent: refusal, content: [{ type: 'text', text }] },
  });
}

/*
 * Prepares product tool calls and task completions against the generation's product session. Both
 * confirm recent authority first; a tool call also checks that its chat is bound, and renews the
 * product session when it is close to expiry. Completion errors raised by the product tools are
 * translated into capability failures through two tables.
 */
import { CapabilityFailure, type CapabilityFailureCode } from '../../contracts/agents/failures.ts';
import type { CapabilityRequestOf } from '../../governance/bridge.ts';
import { ProductMcpApplicationError } from '../../product-tools/errors.ts';
import { LEASE_SAFETY_WINDOW_MS } from '../coordinator/generation.ts';
import type { RequestContext } from './context.ts';

/**
 * Consulted first, because a reason says more than an error code. The `unknown` key type lets an
 * unchecked or missing reason be looked up; it simply finds nothing.
 */
const COMPLETION_FAILURES_BY_REASON = new Map<unknown, CapabilityFailureCode>([
  ['continuation_pending', 'task_continuation_pending'],
  ['subagent_results_pending', 'task_subagent_results_pending'],
  ['wrong_chat', 'task_wrong_chat'],
  ['superseded', 'task_execution_superseded'],
  ['stopped', 'task_execution_stopped'],
  ['missing', 'task_execution_missing'],
]);

/**
 * The fallback when the reason is absent or not listed above.
 */
const COMPLETION_FAILURES_BY_CODE = new Map<unknown, CapabilityFailureCode>([
  ['unavailable', 'unavailable'],
  ['rate_limited', 'unavailable'],
  ['not_found', 'resource_not_found'],
  ['permission_denied', 'permission_denied'],
]);

/** Precedes every product tool call, and returns the one-use context that ties the call to its chat. */
export async function prepareProductCall(
  { services, scope, authority, productTools }: RequestContext,
  { sessionId, toolName, arguments: toolArguments }: CapabilityRequestOf<'product.prepare'>,
  signal: AbortSignal,
): Promise<{ ready: true; context?: string }> {
  await services.chatCapabilities.assertBoundSession(scope, sessionId);
  await authority.recent(signal);
  // The expiry is in seconds and the clock in milliseconds. An expiry of 1,000 becomes 1,000,000,
  // and renewal starts once the clock plus the window reaches that number, equality included.
  if (services.now() + LEASE_SAFETY_WINDOW_MS >= productTools.expiresAtEpochSeconds * 1000) {
    productTools.renew();
  }
  // Both must be given for a context. An empty arguments object counts as given.
  if (toolName === undefined || toolArguments === undefined) return { ready: true };
  return {
    ready: true,
    context: await productTools.prepareProductCall(sessionId, toolName, toolArguments, signal),
  };
}

export async function prepareTaskCompletion(
  { authority, productTools }: RequestContext,
  request: CapabilityRequestOf<'task.completion.context'>,
  signal: AbortSignal,
): Promise<unknown> {
  await authority.recent(signal);
  try {
    return await productTools.prepareTaskCompletion(request, signal);
  } catch (error) {
    if (!(error instanceof ProductMcpApplicationError)) throw error;
    const code =
      COMPLETION_FAILURES_BY_REASON.get(error.details?.reason) ?? COMPLETION_FAILURES_BY_CODE.get(error.code);
    // An error that neither table knows is thrown on unchanged.
    throw code ? new CapabilityFailure(code) : error;
  }
}

/*
 * Parses a raw request, checks that the generation's authority still stands, and sends the request
 * to the service for its action. Work wrapped in `activity.hold` keeps the generation in place
 * until it settles. A running script gets this same function as its way back in, so what it asks
 * for is parsed and checked like a request of the engine. Actions without a case of their own go
 * to the chat capabilities with a catalogue chosen by action.
 */
import {
  CapabilityRequestSchema,
  type CapabilityRequest,
  type SkillAuthoringRequest,
} from '../../governance/bridge.ts';
import { runConnectorRequest } from './connector-calls.ts';
import type { RequestContext } from './context.ts';
import { prepareProductCall, prepareTaskCompletion } from './product-calls.ts';
import { runScriptRequest } from './script-runs.ts';

/** Answers one request of the engine's plugin. What concerns only a chat goes on to the chat capabilities. */
export async function answerCapabilityRequest(
  context: RequestContext,
  raw: unknown,
  signal: AbortSignal,
): Promise<unknown> {
  const { services, scope, authority, activity } = context;
  const { runtime, chatCapabilities } = services;
  // Throws on malformed input before the authority or a service is touched.
  const request = CapabilityRequestSchema.parse(raw);
  authority.assertCurrent(signal);
  switch (request.action) {
    case 'python.prepare':
      await runtime.preparePython(signal);
      return { prepared: true };
    case 'computer.start':
      return runtime.startComputerUse(signal);
    case 'computer.access':
      return { accessibility: runtime.computerUseAccess() };
    case 'browser.execute':
      return services.browser.execute(scope, request, signal);
    case 'script.run':
      // An inner request brings its own signal but shares the context. It may take a hold of its
      // own while the script's is still open, as `connector.execute` does.
      return activity.hold(() =>
        runScriptRequest(context, request, (...inner) => answerCapabilityRequest(context, ...inner), signal),
      );
    case 'skills.author':
      return activity.hold(() => authorSkill(context, request, signal));
    case 'product.prepare':
      return prepareProductCall(context, request, signal);
    case 'task.completion.context':
      return prepareTaskCompletion(context, request, signal);
    // The two checks are the whole work here; either one refuses by throwing.
    case 'operation.diagnostics':
      await chatCapabilities.assertBoundSession(scope, request.sessionId);
      await authority.recent(signal);
      return { authorized: true };
    case 'connector.authenticate':
    case 'connector.execute':
      return activity.hold(() => runConnectorRequest(context, request, signal));
    default:
      return chatCapabilities.handle(scope, await catalogueFor(context, request, signal), request, signal);
  }
}

async function authorSkill(
  { services, scope, authority }: RequestContext,
  request: SkillAuthoringRequest,
  signal: AbortSignal,
): Promise<unknown> {
  // Kept as a function because it is needed twice: once before the catalogue is fetched, and again
  // whenever the authoring service calls it.
  const authorize = async () => {
    await services.chatCapabilities.assertBoundSession(scope, request.sessionId);
    await authority.recent(signal);
  };
  await authorize();
  const catalog = await authority.executionCatalog(signal);
  return services.skillAuthoringRequest(scope, catalog, request, signal, authorize);
}

/**
 * Returns a catalogue or a promise of one, so the caller awaits it. A `local_search.checkpoint`
 * that carries a checkpoint uses the last running catalogue; one without it needs a current
 * execution catalogue.
 */
function catalogueFor({ authority }: RequestContext, request: CapabilityRequest, signal: AbortSignal) {
  if (request.action === 'context') return authority.contextCatalog(signal);
  // A waiting approval and a running search grant nothing new, and must outlive a short outage.
  const continues =
    request.action.startsWith('approval.') ||
    request.action === 'local_search.progress' ||
    (request.action === 'local_search.checkpoint' && request.checkpoint !== undefined);
  return continues ? authority.lastRunningCatalogue : authority.executionCatalog(signal);
}

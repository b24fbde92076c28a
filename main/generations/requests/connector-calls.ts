/*
 * Runs connector sign-ins and tool calls, and judges whether a connector may be used at a given
 * moment. A request passes through the chat capabilities, which receive an authorization callback,
 * and the authority is reconciled afterwards whether or not the request succeeded. Messages bound
 * for the connector gateway take a separate path that first finds the connector by its route. Both
 * paths end in the same comparison of the member's current preferences with those the generation
 * started with.
 */
import { assertNoNativeConnectorLocalFiles } from '../../cloud-client/transfers.ts';
import { connectorPreferenceAction, readConnectorPreferences } from '../../connectors/preferences.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { fieldsOf, isPlainRecord } from '../../contracts/values/records.ts';
import type { CapabilityRequestOf } from '../../governance/bridge.ts';
import { assertConnectorAccess } from '../../governance/connector-access.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import type { RequestContext } from './context.ts';

type ConnectorRequest = CapabilityRequestOf<'connector.authenticate' | 'connector.execute'>;

/** Signs the member in to a connector or runs one of its tools, and then catches up with what that changed. */
export async function runConnectorRequest(
  context: RequestContext,
  request: ConnectorRequest,
  signal: AbortSignal,
): Promise<unknown> {
  const { services, scope, authority } = context;
  const catalog = await authority.executionCatalog(signal);
  // Handed over uncalled, so that the handler can ask at the moment it is about to act.
  const authorize = () => authorizeExecution(context, request, signal);
  const isSignIn = request.action === 'connector.authenticate';
  let answer: unknown;
  try {
    answer = await services.chatCapabilities.handle(scope, catalog, request, signal, authorize);
  } catch (error) {
    // The call may have changed something before it failed, so the authority catches up here too.
    // An error of the catching up is dropped in favour of the original one.
    await reconcile(context, isSignIn ? 'reload' : 'recent', signal).catch(() => undefined);
    throw error;
  }
  if (!isSignIn) {
    // The tool has acted. Reporting a failure now would have the agent repeat it.
    await reconcile(context, 'recent', signal).catch(() => undefined);
    return answer;
  }
  // `signedIn` steers the reconciliation and is removed from the answer. Only a literal false
  // selects `validate`; true or a missing field selects `reload`.
  const { signedIn, ...result } = fieldsOf(answer);
  // Not caught, unlike after a tool: a sign-in whose reconciliation fails is reported as failed.
  await reconcile(context, signedIn === false ? 'validate' : 'reload', signal);
  return result;
}

/**
 * Records the failure and throws it again, which leaves each caller to decide whether it matters.
 */
async function reconcile(
  { services, authority }: RequestContext,
  check: 'reload' | 'validate' | 'recent',
  signal: AbortSignal,
): Promise<void> {
  try {
    await authority.reconcileAfterConnectorCall(check, signal);
  } catch (error) {
    emitOperationDiagnostic(services.record, {
      component: 'gateway-authority',
      code: 'oauth-reconciliation.failed',
      level: 'error',
      attributes: { stage: 'post-oauth-reconciliation', ...operationFailure(error) },
    });
    throw error;
  }
}

/** Asked again before each step that acts, because a sign-in can take minutes. */
export async function authorizeExecution(
  context: RequestContext,
  request: Pick<ConnectorRequest, 'connectorId'> & { readonly toolName?: string },
  signal: AbortSignal,
): Promise<void> {
  const { authority } = context;
  const { toolName } = request;
  // The latest catalogue names the cause; the running one only knows that something is gone.
  assertConnectorAccess(await authority.latestCatalogue(signal), request.connectorId, toolName);
  // Compared after the wait for the latest catalogue, so a preference changed during that wait is
  // noticed.
  assertPreferenceUnchanged(context, request.connectorId, toolName);
  assertConnectorAccess(authority.lastRunningCatalogue, request.connectorId, toolName);
}

/** Judges a message that the engine sends to the connector gateway. */
export async function authorizeMcpCall(
  context: RequestContext,
  path: string,
  message: unknown,
  signal: AbortSignal,
): Promise<void> {
  const { authority } = context;
  const running = await authority.executionCatalog(signal);
  // The path has to match exactly, with the route id percent-encoded: `mail:1` is found under
  // `/mcp/mail%3A1`.
  const connector = running.mcpServers.find(
    (server) => server.type === 'remote' && path === `/mcp/${encodeURIComponent(server.gatewayRouteId)}`,
  );
  // Covers a path that matches nothing, and narrows the type for the lines below.
  if (connector?.type !== 'remote') throw new CapabilityFailure('connector_policy_denied');
  if (!isPlainRecord(message)) throw new Error('Invalid connector request.');
  // Other methods, such as `tools/list`, need no more than a connector in the running catalogue.
  if (message['method'] !== 'tools/call') return;
  const { name, arguments: toolArguments } = fieldsOf(message['params']);
  if (typeof name !== 'string') throw new Error('Invalid connector tool.');
  const pinned = authority.pinned.mcpServers.find(({ id }) => id === connector.id);
  // Compares the tool's presence in the pinned catalogue with that in the running one. Present
  // then and gone now means withdrawn, which gets its own code; a tool in neither falls through to
  // the general access check.
  const [was, is] = [pinned, connector].map((server) => server?.tools.some((tool) => tool.name === name));
  if (was && !is) throw new CapabilityFailure('connector_tool_denied');
  assertConnectorAccess(running, connector.id, name);
  assertPreferenceUnchanged(context, connector.id, name);
  if (connector.hostedAdapter) assertNoNativeConnectorLocalFiles(name, fieldsOf(toolArguments));
}

/** The engine asks or allows by the preferences it started with, so it may not act under other ones. */
function assertPreferenceUnchanged(
  { services, preferences }: RequestContext,
  connectorId: string,
  toolName: string | undefined,
): void {
  const { access } = services.localData;
  const configured = preferences.get(connectorId);
  // Comes before the check for a missing tool name, so a sign-in also needs local access and a
  // preference entry for its connector.
  if (!access || !configured) throw new CapabilityFailure('session_expired');
  if (toolName === undefined) return;
  const action = connectorPreferenceAction(readConnectorPreferences(access, connectorId), toolName);
  // Tested before the comparison, so a newly blocked tool is reported as disabled and not as an
  // expired session. For a tool that started as allowed, `allow` passes, a change to ask gives
  // `session_expired`, and a block gives `connector_tool_disabled`.
  if (action === 'deny') throw new CapabilityFailure('connector_tool_disabled');
  if (action !== connectorPreferenceAction(configured, toolName))
    throw new CapabilityFailure('session_expired');
}

/*
 * Runs a connector's tools, signs in to it and saves the files in its results, each through a
 * port. Every path first checks the connector against the call's catalogue, and using a tool or
 * its result also requires that the chat has loaded the connector. Checks are repeated after
 * waits, because the chat may end or be aborted meanwhile.
 */
import { openCodeMcpToolName, ostrelMcpServerName } from '../../../contracts/agents/engine-names.ts';
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import type { CapabilityRequestOf } from '../../../governance/bridge.ts';
import { assertConnectorAccess } from '../../../governance/connector-access.ts';
import { assertLive, type ChatCall } from '../call.ts';

function assertLoaded({ selections, scope, catalog, sessionId }: ChatCall, connectorId: string): void {
  const { connectors } = selections.read(scope, catalog, sessionId);
  if (!connectors.includes(connectorId)) throw new CapabilityFailure('capability_not_loaded');
}

export async function executeConnectorTool(
  call: ChatCall,
  request: CapabilityRequestOf<'connector.execute'>,
  authorizeExecution: () => Promise<void>,
): Promise<unknown> {
  const { ports, scope, signal } = call;
  const connector = assertConnectorAccess(call.catalog, request.connectorId, request.toolName);
  assertLoaded(call, connector.id);
  // The signal is checked last because `authorizeExecution` may itself wait. The execution port
  // gets this same function for its later steps.
  const authorize = async () => {
    await assertLive(call);
    await authorizeExecution();
    signal.throwIfAborted();
  };
  // Once before signing in and once after, since what held before that wait may no longer hold
  // when the tool is about to act.
  await authorize();
  await ports.authentication(scope, connector.id, signal);
  await authorize();
  // No check follows: once the tool has acted, a failure here would have the agent repeat it.
  return ports.execution(scope, connector, request, signal, authorize);
}

/**
 * Needs no loaded connector, unlike running a tool. A `signedIn` of false is still a success: the
 * connection was ready without a sign-in.
 */
export async function authenticateConnector(
  call: ChatCall,
  connectorId: string,
  authorizeExecution: () => Promise<void>,
): Promise<unknown> {
  assertConnectorAccess(call.catalog, connectorId);
  await authorizeExecution();
  const signedIn = await call.ports.authentication(call.scope, connectorId, call.signal);
  await authorizeExecution();
  await assertLive(call);
  return { authenticated: true, signedIn };
}

/** The request names the tool as the engine does: with its server's name in front. */
export async function materializeResult(
  call: ChatCall,
  request: CapabilityRequestOf<'connector.materialize'>,
): Promise<unknown> {
  const { ports, scope, catalog, signal } = call;
  const connector = assertConnectorAccess(catalog, request.connectorId);
  const serverName = connector.runtimeName ?? ostrelMcpServerName(connector.id);
  // Compares engine names built from the listed tools instead of taking the requested name apart.
  // If two tools share one engine name, the result cannot be assigned to either, so the request
  // fails.
  const [listed, second] = connector.tools.filter(
    ({ name }) => openCodeMcpToolName(serverName, name) === request.toolName,
  );
  if (second) throw new CapabilityFailure('connector_manifest_unavailable');
  assertLoaded(call, connector.id);
  if (!listed && !request.toolName.startsWith(`${serverName}_`))
    throw new CapabilityFailure('invalid_arguments');
  // For an unlisted tool the server's name and the underscore are cut off: with server `acme`,
  // `acme_search` becomes `search`. The access check below then decides on that bare name, as the
  // first one saw only the connector.
  const toolName = listed?.name ?? request.toolName.slice(serverName.length + 1);
  assertConnectorAccess(catalog, connector.id, toolName);
  const result = await ports.materialization(scope, connector, { ...request, toolName }, signal);
  await assertLive(call);
  return result;
}

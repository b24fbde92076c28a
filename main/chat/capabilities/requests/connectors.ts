import { openCodeMcpToolName, ostrelMcpServerName } from '../../../contracts/agents/engine-names.ts';
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import type { CapabilityRequestOf } from '../../../governance/bridge.ts';
import { assertConnectorAccess } from '../../../governance/connector-access.ts';
import { assertLive, required, type ChatCall } from '../call.ts';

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
  const execute = required(ports.execution, 'connector_execution_failed');
  const authenticate = required(ports.authentication, 'authentication_required');
  const authorize = async () => {
    await assertLive(call);
    await authorizeExecution();
    signal.throwIfAborted();
  };
  await authorize();
  await authenticate(scope, connector.id, signal);
  await authorize();
  // No check follows: once the tool has acted, a failure here would have the agent repeat it.
  return execute(scope, connector, request, signal, authorize);
}

export async function authenticateConnector(
  call: ChatCall,
  connectorId: string,
  authorizeExecution: () => Promise<void>,
): Promise<unknown> {
  assertConnectorAccess(call.catalog, connectorId);
  const authenticate = required(call.ports.authentication, 'authentication_required');
  await authorizeExecution();
  const signedIn = await authenticate(call.scope, connectorId, call.signal);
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
  const [listed, second] = connector.tools.filter(
    ({ name }) => openCodeMcpToolName(serverName, name) === request.toolName,
  );
  if (second) throw new CapabilityFailure('connector_manifest_unavailable');
  assertLoaded(call, connector.id);
  if (!listed && !request.toolName.startsWith(`${serverName}_`))
    throw new CapabilityFailure('invalid_arguments');
  const toolName = listed?.name ?? request.toolName.slice(serverName.length + 1);
  assertConnectorAccess(catalog, connector.id, toolName);
  const materialize = required(ports.materialization, 'connector_execution_failed');
  const result = await materialize(scope, connector, { ...request, toolName }, signal);
  await assertLive(call);
  return result;
}

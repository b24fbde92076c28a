import { ipcFailure, ipcSuccess, type IpcResult } from '../../contracts/ipc/envelope.ts';
import {
  HARNESS_RELAY_OPERATIONS,
  type HarnessRelayOperation,
  type ProductHarnessRelayOperation as OperationName,
} from '../../contracts/ipc/harness-relay-operations.ts';
import type { ProductHarnessRelayRequest } from '../../contracts/ipc/harness-relay.ts';
import type { MainHarnessClient } from '../client/client.ts';
import { isRotation, mapHarnessFailure, NOT_SENT } from './failures.ts';
import { RELAY_HANDLERS, type Handler, type OperationContext } from './operations.ts';

/** What a member typed must not be lost to a change of engine: these go once more to the new one. */
export const RETRIED_OPERATIONS: ReadonlySet<OperationName> = new Set(['messages.send', 'questions.respond']);

const APPROVALS_LOST = ipcFailure(
  'harness-unavailable',
  'Pending permissions could not be recovered. Try again.',
);

/** Checks the request, runs it on the current harness and checks the answer. It never rejects. */
export async function dispatchProductHarnessRequest(
  client: MainHarnessClient,
  context: Omit<OperationContext, 'facade'>,
  { operation, payload }: ProductHarnessRelayRequest,
): Promise<IpcResult<unknown>> {
  const parsers: HarnessRelayOperation = HARNESS_RELAY_OPERATIONS[operation];
  let request: unknown;
  try {
    request = parsers.request(payload);
  } catch {
    return ipcFailure('invalid-request', `The ${requestLabel(operation)} request was invalid.`);
  }
  const handle = RELAY_HANDLERS[operation] as Handler<unknown>;
  const mayRetry = RETRIED_OPERATIONS.has(operation);
  let output: unknown;
  try {
    if (mayRetry && !client.current) await client.whileEngineReturns();
    const connection = client.connect();
    output = await handle(request, { ...context, facade: connection.facade }).catch((error: unknown) => {
      if (!mayRetry || !isRotation(error)) throw error;
      client.resetAfterRuntimeRotation(connection);
      return handle(request, { ...context, facade: client.connect().facade });
    });
    if (operation === 'approvals.list') client.assertCurrent(connection);
  } catch (error) {
    if (operation === 'approvals.list') return APPROVALS_LOST;
    return mayRetry && isRotation(error) ? NOT_SENT : mapHarnessFailure(error);
  }
  try {
    return ipcSuccess(parsers.answer(output ?? null));
  } catch {
    return ipcFailure('invalid-response', 'The local harness returned an invalid response.');
  }
}

function requestLabel(operation: OperationName): string {
  if (operation.startsWith('providers.')) return 'provider account';
  return operation === 'capabilities.get' || operation === 'approvals.list' ? 'product harness' : 'harness';
}

/*
 * Takes one relay request from its operation name to an IPC result: the payload is parsed, a
 * handler runs, the answer is parsed, and a throw at any of these steps becomes a failure result.
 * Folder operations get the application alone, while the others run on the facade of the client's
 * current connection. The two retried operations wait for an engine if there is none, and run once
 * more on a fresh connection if the engine rotated under them.
 */
import { ipcFailure, ipcSuccess, type IpcResult } from '../../contracts/ipc/envelope.ts';
import {
  HARNESS_RELAY_OPERATIONS,
  type HarnessRelayOperation,
  type ProductHarnessRelayOperation as OperationName,
} from '../../contracts/ipc/harness-relay-operations.ts';
import type { ProductHarnessRelayRequest } from '../../contracts/ipc/harness-relay.ts';
import type { MainHarnessClient } from '../client/client.ts';
import { isRotation, mapHarnessFailure, NOT_SENT } from './failures.ts';
import {
  LOCAL_HANDLERS,
  RELAY_HANDLERS,
  type Handler,
  type LocalHandler,
  type OperationContext,
} from './operations.ts';

/** What a member typed must not be lost to a change of engine: these go once more to the new one. */
export const RETRIED_OPERATIONS: ReadonlySet<OperationName> = new Set(['messages.send', 'questions.respond']);

export function isLocal(operation: OperationName): operation is keyof typeof LOCAL_HANDLERS {
  return operation in LOCAL_HANDLERS;
}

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
  const mayRetry = RETRIED_OPERATIONS.has(operation);
  let output: unknown;
  try {
    output = isLocal(operation)
      ? await (LOCAL_HANDLERS[operation] as LocalHandler<unknown>)(request, context.application)
      : await askHarness(client, context, operation, request);
  } catch (error) {
    // Whatever the cause, a failed approvals list gives this one failure, so it is checked before
    // the general mapping.
    if (operation === 'approvals.list') return APPROVALS_LOST;
    // Rotation gets here for a retried operation only when the second attempt met it too.
    return mayRetry && isRotation(error) ? NOT_SENT : mapHarnessFailure(error);
  }
  try {
    // A handler that resolves with undefined is checked as null.
    return ipcSuccess(parsers.answer(output ?? null));
  } catch {
    return ipcFailure('invalid-response', 'The local harness returned an invalid response.');
  }
}

async function askHarness(
  client: MainHarnessClient,
  context: Omit<OperationContext, 'facade'>,
  operation: keyof typeof RELAY_HANDLERS,
  request: unknown,
): Promise<unknown> {
  const handle = RELAY_HANDLERS[operation] as Handler<unknown>;
  const mayRetry = RETRIED_OPERATIONS.has(operation);
  if (mayRetry && !client.current) await client.whileEngineReturns();
  const connection = client.connect();
  // Both retried handlers are async through asMember, so even a synchronous throw of the facade
  // arrives here as a rejection. The second run repeats the whole handler, member and usage checks
  // included.
  const output = await handle(request, { ...context, facade: connection.facade }).catch((error: unknown) => {
    if (!mayRetry || !isRotation(error)) throw error;
    client.resetAfterRuntimeRotation(connection);
    return handle(request, { ...context, facade: client.connect().facade });
  });
  // The engine may have changed while the list was read. A throw here ends as APPROVALS_LOST
  // instead of showing requests of an engine that is gone.
  if (operation === 'approvals.list') client.assertCurrent(connection);
  return output;
}

function requestLabel(operation: OperationName): string {
  if (operation.startsWith('providers.')) return 'provider account';
  return operation === 'capabilities.get' || operation === 'approvals.list' ? 'product harness' : 'harness';
}

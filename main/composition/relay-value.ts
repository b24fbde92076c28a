import type { ProductHarnessRelayRequest } from '../contracts/ipc/harness-relay.ts';
import { relayRequest, type HarnessRelay } from '../ipc/harness-services.ts';

/** Asks the harness as the window would, and returns the bare value. */
export async function relayValue(
  relay: Pick<HarnessRelay, 'invoke'>,
  operation: ProductHarnessRelayRequest['operation'],
  payload: unknown,
): Promise<unknown> {
  const response = await relay.invoke(relayRequest(operation, payload));
  if (!response.ok) throw new Error(response.error.message);
  return response.value;
}

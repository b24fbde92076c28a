import { HarnessMessageSchema } from '../../contracts/harness/messages.ts';
import type { ProductHarnessRelayRequest } from '../../contracts/ipc/harness-relay.ts';
import type { ProductApplication, ReadMessages } from '../../contracts/product-api/application.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { relayRequest, type HarnessRelay } from '../harness-services.ts';

const MAX_MESSAGES = 100;
/** With these the member writes into a chat. */
const WRITES: ReadonlySet<ProductHarnessRelayRequest['operation']> = new Set([
  'messages.send',
  'questions.respond',
]);

/** The window's calls. They let the product tell the member's own prompts from those of the runtime and its agents. */
export function memberRelay(product: ProductApplication, relay: HarnessRelay): HarnessRelay {
  return {
    subscribe: (listener) => relay.subscribe(listener),
    invoke(request, signal) {
      const send = () => relay.invoke(request, signal);
      const { operation, payload } = request;
      const sessionId = WRITES.has(operation) && isPlainRecord(payload) && payload['sessionId'];
      return typeof sessionId === 'string' ? product.whileMemberWrites(sessionId, send) : send();
    },
  };
}

/** Lets the product look through chats for what a member reached while the runtime was away. */
export function achievementRecovery(
  product: ProductApplication,
  relay: HarnessRelay,
  signal: AbortSignal,
): () => void {
  const read: ReadMessages = async (sessionId, reading) => {
    const payload = { schemaVersion: 1, sessionId, beforeMessageId: null, limit: MAX_MESSAGES };
    const response = await relay.invoke(relayRequest('messages.list', payload), reading);
    // An empty history ends the chat's runs, so only a chat that is gone may have one.
    if (!response.ok && response.error.code === 'not-found') return [];
    return HarnessMessageSchema.array()
      .max(MAX_MESSAGES)
      .parse(response.ok ? response.value : null);
  };
  return () => {
    product.recoverAchievementRuns(read, signal).catch(() => undefined);
  };
}

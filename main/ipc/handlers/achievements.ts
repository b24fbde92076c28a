import { HarnessMessageSchema } from '../../contracts/harness/messages.ts';
import type { ProductApplication, ReadMessages } from '../../contracts/product-api/application.ts';
import { relayRequest, type HarnessRelay } from '../harness-services.ts';

const MAX_MESSAGES = 100;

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

import { HarnessMessageSchema } from '../../contracts/harness/messages.ts';
import type { ProductApplication, ReadMessages } from '../../contracts/product-api/application.ts';
import { relayRequest, type HarnessRelay } from '../harness-services.ts';

const MOST_MESSAGES = 100;

/** Lets the product look through chats for what a member reached while the runtime was away. */
export function achievementRecovery(
  product: ProductApplication,
  relay: HarnessRelay | undefined,
  signal: AbortSignal,
): (() => void) | undefined {
  if (!relay || !product.recoverAchievementRuns) return undefined;
  const read: ReadMessages = async (sessionId, reading) => {
    const payload = { schemaVersion: 1, sessionId, beforeMessageId: null, limit: MOST_MESSAGES };
    const response = await relay.invoke(relayRequest('messages.list', payload), reading);
    const messages: unknown = response.ok ? response.value : null;
    if (!Array.isArray(messages) || messages.length > MOST_MESSAGES) return [];
    return messages.map((message) => HarnessMessageSchema.parse(message));
  };
  return () => {
    product.recoverAchievementRuns?.(read, signal).catch(() => undefined);
  };
}

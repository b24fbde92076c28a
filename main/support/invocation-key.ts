import { nameBasedUuid } from './digest.ts';

const NAMESPACE = '6f5c1d7e-3b0a-4c52-9a41-8d2e7b9f0c63';

/** The idempotency key of one tool call: a redelivery of the call gets the same key, so it writes once. */
export function invocationKey(sessionId: string, callId: string, toolName: string): string {
  return nameBasedUuid(NAMESPACE, JSON.stringify([sessionId, callId, toolName]));
}

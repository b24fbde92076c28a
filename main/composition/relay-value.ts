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

interface TextPrompt {
  readonly sessionId: string;
  readonly text: string;
  readonly selectedModelId: string | null;
  readonly selectedAgent?: string;
  readonly delivery?: 'queue';
}

/** The payload of "messages.send" for a prompt without files, skills or connectors. */
export function textPrompt(prompt: TextPrompt) {
  return {
    schemaVersion: 1,
    selectedAgent: null,
    modelVariant: null,
    attachmentHandleIds: [],
    workspaceReferenceIds: [],
    skillSelections: [],
    connectorServerIds: [],
    ...prompt,
  };
}

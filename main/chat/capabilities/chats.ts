import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { DeviceStateHarnessSessionBindingStore } from '../../harness-state/bindings.ts';
import type { DeviceAccess, DeviceData } from '../../local-data/device-records.ts';
import { sha256 } from '../../support/digest.ts';

const MAX_LINEAGE = 32;

export interface ChatSources {
  readonly localData: DeviceData;
  readonly bindings: Pick<DeviceStateHarnessSessionBindingStore, 'get' | 'inlineUi' | 'save'>;
}

/** The device state of the scope, for as long as that is the open one. */
export function activeAccess({ access }: DeviceData, scope: LocalDataScope): DeviceAccess {
  if (!access || !scopesEqual(access.scope, scope)) throw new CapabilityFailure('session_expired');
  return access;
}

export function isLiveChat(
  chat: HarnessSessionBinding | null,
  { organizationId }: LocalDataScope,
): chat is HarnessSessionBinding {
  return chat?.lifecycle === 'active' && chat.organizationId.toLowerCase() === organizationId.toLowerCase();
}

/** Fails unless the chat is a live chat of the open organization. */
export async function boundChat(
  { localData, bindings }: ChatSources,
  scope: LocalDataScope,
  sessionId: string,
): Promise<HarnessSessionBinding> {
  activeAccess(localData, scope);
  const chat = await bindings.get(sessionId);
  activeAccess(localData, scope);
  if (!isLiveChat(chat, scope)) throw new CapabilityFailure('session_expired');
  return chat;
}

/** The top-level chat above a chat. All on the way must share one workspace and name no task but its own. */
export async function topLevelChat(
  sources: ChatSources,
  scope: LocalDataScope,
  sessionId: string,
): Promise<HarnessSessionBinding> {
  let top = await boundChat(sources, scope, sessionId);
  const lineage = [top];
  while (top.parentSessionId !== null && lineage.length < MAX_LINEAGE) {
    top = await boundChat(sources, scope, top.parentSessionId);
    lineage.push(top);
  }
  const fits = lineage.every(
    ({ taskId, workspaceHandleId }) =>
      workspaceHandleId === top.workspaceHandleId && (taskId === null || taskId === top.taskId),
  );
  if (!fits || top.parentSessionId !== null) throw new CapabilityFailure('session_expired');
  return top;
}

/** The record key of a chat: no session id stands in the clear in a key. */
export function chatKey(sessionId: string): string {
  return `chat_${sha256(sessionId)}`;
}

/*
 * Prepares the saving of files for one tool call and ties it to the state in which the call began.
 * `prepareAttachments` reads the chat's workspace and the tool's setting, then builds an
 * `authorize` that reads both again and compares. The folder lookup receives that same check, and
 * the caller gets it back to repeat as the call goes on.
 */
import type { ChatFolders } from '../../cloud-client/transfers.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { DeviceData } from '../../local-data/device-records.ts';
import type { AttachmentContext } from '../files/save.ts';
import { connectorPreferenceAction, readConnectorPreferences } from '../preferences.ts';

export interface AttachmentPorts {
  readonly platform: string;
  readonly localData: DeviceData;
  /** Rejects unless the chat is active and belongs to the scope. */
  readonly boundChat: (
    scope: LocalDataScope,
    sessionId: string,
  ) => Promise<Pick<HarnessSessionBinding, 'workspaceHandleId'>>;
  readonly chatFolders: (
    scope: LocalDataScope,
    sessionId: string,
    assertCurrent: () => Promise<void>,
  ) => Promise<ChatFolders>;
}

export interface ChatToolCall {
  readonly connectorId: string;
  readonly sessionId: string;
  readonly callId: string;
  readonly toolName: string;
}

/** Where a call's files go. Its `authorize` refuses once the account, the tool's setting or the chat's folder has changed. */
export async function prepareAttachments(
  { platform, localData, boundChat, chatFolders }: AttachmentPorts,
  scope: LocalDataScope,
  { connectorId, sessionId, callId, toolName }: ChatToolCall,
  signal: AbortSignal,
): Promise<AttachmentContext & ChatFolders> {
  const read = async () => {
    signal.throwIfAborted();
    const { workspaceHandleId } = await boundChat(scope, sessionId);
    // Read after the wait on the chat, since the member may have signed out or switched accounts
    // meanwhile.
    const { access } = localData;
    if (!access || !scopesEqual(access.scope, scope)) throw new Error('Connector account changed.');
    const action = connectorPreferenceAction(readConnectorPreferences(access, connectorId), toolName);
    return { workspaceHandleId, action };
  };
  // The baseline for later checks. If it can't be read, the call ends before a folder is
  // requested.
  const before = await read();
  const authorize = async () => {
    const { workspaceHandleId, action } = await read();
    // Any change of setting refuses, even to a looser one, and `deny` refuses even when it was
    // already set at the start.
    if (action === 'deny' || action !== before.action) throw new Error('Connector permission changed.');
    if (workspaceHandleId !== before.workspaceHandleId) throw new Error('Connector workspace changed.');
    // Catches an abort that arrived while `read` waited on the chat.
    signal.throwIfAborted();
  };
  const folders = await chatFolders(scope, sessionId, authorize);
  return { ...folders, platform, scopeKey: JSON.stringify(scope), sessionId, callId, signal, authorize };
}

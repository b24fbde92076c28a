/*
 * Turns a path that an agent names into a page on disk for the preview. The path is checked first,
 * then the chat, and the chat's folder is resolved only after both have passed. The returned path
 * has its links resolved, while the root stays as the workspace gave it.
 */
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { HarnessSessionIdSchema } from '../../contracts/harness/identifiers.ts';
import { validVirtualPath } from '../../contracts/values/virtual-path.ts';
import type { DesktopPrivateHarnessApplication } from '../../harness-state/application.ts';
import { statWithoutLinks } from '../../support/link-free-path.ts';
import type { PreviewSource } from './bundle.ts';

/** The page of its chat's folder that an agent wants to see in the browser. */
export async function browserPreviewSource(
  chats: Pick<DesktopPrivateHarnessApplication, 'getBinding' | 'resolveWorkspace'>,
  { organizationId }: LocalDataScope,
  chatId: string,
  entryPath: string,
  signal: AbortSignal,
): Promise<PreviewSource> {
  // "Report.HTML" has a fitting extension, "notes.md" does not.
  if (!validVirtualPath(entryPath) || !/\.html?$/i.test(entryPath) || path.isAbsolute(entryPath)) {
    throw new CapabilityFailure('invalid_arguments');
  }
  const sessionId = HarnessSessionIdSchema.parse(chatId);
  const chat = await chats.getBinding({ sessionId });
  // A missing chat fails the first comparison, so it gets the same answer as a foreign or inactive
  // one.
  if (chat?.organizationId !== organizationId || chat.lifecycle !== 'active') {
    throw new CapabilityFailure('session_expired');
  }
  const { workspaceHandleId } = chat;
  const { directory: root } = await chats.resolveWorkspace({ organizationId, sessionId, workspaceHandleId });
  const file = path.join(root, entryPath);
  if (!(await statWithoutLinks(file))) throw new CapabilityFailure('permission_denied');
  // Stops here if the request was cancelled during the lookups.
  signal.throwIfAborted();
  return { path: await realpath(file), root, entryPath };
}

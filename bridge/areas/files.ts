/*
 * Builds the page's methods for files, folders and links. The two pickers go through `ask` on
 * channels of their own, and files taken from the page go to ingestNativeChatFiles. The other
 * methods share one channel, where the `kind` in the message tells them apart, and each brings the
 * parser for its own answer.
 */
import { parseNativeAttachmentSelections } from '../../main/contracts/ipc/attachments.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS, NATIVE_CHAT_CHANNEL } from '../../main/contracts/ipc/channels.ts';
import { parseNull } from '../../main/contracts/ipc/fields.ts';
import { parseMemoryFactRejection, type NativeChatRequest } from '../../main/contracts/ipc/native-chat.ts';
import { parseNativeSaveResult } from '../../main/contracts/product-api/primitives/index.ts';
import { parseNativeWorkspaceSelection } from '../../main/contracts/ipc/workspace-selection.ts';
import { ingestNativeChatFiles, type FileMessaging } from '../attachments.ts';
import { invokeAndValidate, type DesktopCalls, type Parser } from '../ipc.ts';

/**
 * The fields of one kind of request without `kind` itself, which `action` adds, so a caller can
 * neither forget it nor pass another.
 */
type RequestOf<Kind extends NativeChatRequest['kind']> = Omit<
  Extract<NativeChatRequest, { kind: Kind }>,
  'kind'
>;

/** Files and folders of this computer, which the page knows by handles only. */
export function fileMethods(messaging: FileMessaging, { ask }: DesktopCalls) {
  // Works in two steps: the kind and parser are fixed when the methods are built, the request
  // comes with each call. `action('release', parseNull)` gives a function that sends its request's
  // fields together with kind 'release' and accepts what parseNull does.
  const action =
    <Kind extends NativeChatRequest['kind'], Value>(kind: Kind, parse: Parser<Value>) =>
    (request: RequestOf<Kind>) =>
      invokeAndValidate(messaging, NATIVE_CHAT_CHANNEL, { kind, ...request }, parse);
  return {
    selectWorkspace: () => ask(CHANNELS.nativeWorkspaceSelect, parseNativeWorkspaceSelection),
    selectAttachments: () => ask(CHANNELS.nativeAttachmentsSelect, parseNativeAttachmentSelections),
    /** Takes what the member dropped, pasted or picked in the page: all of it, or nothing. */
    attach: (organizationId: string, files: readonly File[]) =>
      ingestNativeChatFiles(messaging, organizationId, files),
    release: action('release', parseNull),
    /** Each answers the one file behind a link or path. */
    resolveTaskFile: action('resolve-task-file', parseNativeAttachmentSelections),
    resolveProjectFile: action('resolve-project-file', parseNativeAttachmentSelections),
    resolveMarkdownImage: action('resolve-markdown-image', parseNativeAttachmentSelections),
    resolveSessionFile: action('resolve-file', parseNativeAttachmentSelections),
    openUrl: action('open-url', parseNull),
    saveSessionExport: action('save-export', parseNativeSaveResult),
    rejectMemoryFact: action('reject-memory-fact', parseMemoryFactRejection),
  };
}

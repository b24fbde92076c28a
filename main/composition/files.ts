/*
 * Assembles the services behind chosen files, chat attachments, workspace folders and comment
 * transfers. Actions, the picker and the comment upload share one resource registry, so a handle
 * registered there is known to each of them. Dialogs go through a single controller. Member
 * changes clear the handles of the selected organization, and `dispose` ends the dialogs, that
 * subscription, staging and the actions in turn.
 */
import path from 'node:path';
import {
  removeAbandonedDownloads,
  SupabaseCommentAttachmentTransfer,
  type CommentDownloadOptions,
} from '../cloud-client/transfers.ts';
import { onMemberChange } from '../cloud/session.ts';
import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import { BoundedSet } from '../contracts/values/recent-map.ts';
import {
  ChatAttachmentStaging,
  DesktopChatProductActions,
  DesktopNativeResourcePicker,
} from '../harness-state/attachments.ts';
import { DesktopNativeDialogController, type FileDialogs } from '../harness-state/dialogs.ts';
import {
  DeviceStateHarnessWorkspaceCatalogue,
  DurableChatAttachmentStore,
  HarnessOpaqueResourceRegistry,
  type CreatePreviewBundle,
} from '../harness-state/resources.ts';
import type { UnreadableRecordListener } from '../local-data/device-records.ts';
import { webApplicationOrigin } from '../product/web-origin.ts';
import type { CloudComposition } from './cloud.ts';

const MAX_REPORTED_RECORDS = 1000;

interface FileServicesOptions {
  readonly userDataPath: string;
  readonly downloadsPath: string;
  readonly fileDialogs: FileDialogs;
  readonly openExternalUrl: (address: string) => Promise<void>;
  /** The harness loads later than these services. */
  readonly loadSessionExport: (sessionId: string) => Promise<unknown>;
  readonly snapshotPage: CreatePreviewBundle;
  readonly record: RecordDiagnostic;
}

/** Everything that brings a member's files and folders into the runtime, up to the cloud and back. */
export function createFileServices(
  { cloud, configuration, localData, session }: CloudComposition,
  options: FileServicesOptions,
) {
  const { userDataPath, downloadsPath, record } = options;
  // Cleaning up the downloads folder runs in the background; building the services does not wait
  // for it.
  void removeAbandonedDownloads(downloadsPath);
  const privateFolder = (name: string) => path.join(userDataPath, 'private', name);
  const onUnreadable = unreadableRecordReporter(record);
  const dialog = new DesktopNativeDialogController({ ...options.fileDialogs, record });
  const workspaceCatalogue = new DeviceStateHarnessWorkspaceCatalogue(localData, { onUnreadable });
  // The type is written out because the initializer refers to `staging`, which leads through
  // `actions` back to `resources`, a circle TypeScript cannot infer. At run time the callback must
  // not fire before `staging` is declared below.
  const resources: HarnessOpaqueResourceRegistry = new HarnessOpaqueResourceRegistry({
    defaultWorkspaceRoot: path.join(userDataPath, 'workspaces', 'default'),
    workspaceCatalogue,
    attachmentStore: new DurableChatAttachmentStore(
      privateFolder('chat-attachments'),
      localData,
      onUnreadable,
    ),
    onInputPersisted: (handle) => staging.releasePersisted(handle),
    createPreviewBundle: options.snapshotPage,
  });
  const actions = new DesktopChatProductActions({
    ...options,
    session,
    resources,
    dialog,
    invitationWebOrigin: webApplicationOrigin(configuration.supabaseUrl),
  });
  const staging = new ChatAttachmentStaging({
    directory: privateFolder('chat-inputs'),
    session,
    actions,
    record,
  });
  // Whoever leaves an organization, or signs out, takes the handles along.
  const endClearing = onMemberChange(session, ({ selectedOrganizationId }) => {
    // Handles are cleared by organization, so with none selected there is nothing to go by.
    if (selectedOrganizationId !== null) resources.clearOrganization(selectedOrganizationId);
  });
  return {
    resources,
    workspaceCatalogue,
    onUnreadable,
    nativeDialogs: dialog,
    /** For the window's own channels. */
    nativeChat: { actions, staging },
    resourcePicker: new DesktopNativeResourcePicker({ dialog, resources, session, record }),
    commentUpload: new SupabaseCommentAttachmentTransfer({
      ...configuration,
      getAccessToken: (signal) => session.waitForAccessToken(signal),
      collaboration: cloud.collaboration,
      resources,
    }),
    commentDownloads: {
      supabaseUrl: configuration.supabaseUrl,
      dialog: {
        chooseDestination: ({ suggestedName }, signal) => chooseDestination(dialog, suggestedName, signal),
      },
    } satisfies Omit<CommentDownloadOptions, 'context' | 'cloud'>,
    async dispose(): Promise<void> {
      dialog.dispose();
      endClearing();
      // Staging was given the actions, so it goes first; `finally` disposes of the actions even
      // when staging fails, and that failure still reaches the caller.
      await staging.dispose().finally(() => actions.dispose());
    },
  };
}

async function chooseDestination(
  dialog: DesktopNativeDialogController,
  defaultPath: string,
  signal?: AbortSignal,
) {
  signal?.throwIfAborted();
  const { canceled, filePath } = await dialog.showSaveDialog({
    defaultPath,
    filters: [{ name: dialog.text().allFiles, extensions: ['*'] }],
    properties: ['showOverwriteConfirmation'],
  });
  // The dialog is not given the signal, so an abort does not close it from here. This check then
  // throws instead of returning a path that nobody waits for.
  signal?.throwIfAborted();
  return canceled ? null : filePath;
}

/** Listings skip a record that this version cannot read. Each one is logged once. */
function unreadableRecordReporter(record: RecordDiagnostic): UnreadableRecordListener {
  // Records are told apart by their message, not by namespace, so two unreadable records in one
  // namespace are both logged when their messages differ. The set is bounded, which keeps a long
  // run of bad records from growing it without end.
  const reported = new BoundedSet<string>(MAX_REPORTED_RECORDS);
  return ({ namespace, message }) => {
    if (reported.has(message)) return;
    reported.add(message);
    record({
      level: 'warning',
      component: 'harness-state',
      code: 'record.unreadable',
      attributes: { namespace },
    });
  };
}

import { access, mkdir } from 'node:fs/promises';
import path from 'node:path';
import type { DesktopSessionController } from '../cloud/session.ts';
import {
  SupabaseCommentAttachmentTransfer,
  removeAbandonedDownloads,
  type CommentDownloadOptions,
} from '../cloud-client/transfers.ts';
import { ChatAttachmentStaging, DesktopChatProductActions } from '../harness-state/attachments.ts';
import { HarnessOpaqueResourceRegistry, HarnessResourceRegistryError } from '../harness-state/resources.ts';
import type { CloudComposition } from './cloud.ts';

interface FileServicesOptions {
  readonly userDataPath: string;
  readonly downloadsPath: string;
  readonly openExternalUrl: (address: string) => Promise<void>;
}

/** Everything that brings a member's files into the runtime, up to the cloud and back. */
export function createFileServices(
  { cloud, configuration, session }: Pick<CloudComposition, 'cloud' | 'configuration' | 'session'>,
  { userDataPath, downloadsPath, openExternalUrl }: FileServicesOptions,
) {
  void removeAbandonedDownloads(downloadsPath);
  const resources = new HarnessOpaqueResourceRegistry({ accountId: (id) => accountIn(session, id) });
  const endClearing = clearWithScope(resources, session);
  const actions = new DesktopChatProductActions({ session, resources, openExternalUrl });
  const staging = new ChatAttachmentStaging({
    directory: path.join(userDataPath, 'private', 'chat-inputs'),
    session,
    actions,
  });
  return {
    /** For the window's own channel. */
    nativeChat: { actions, staging },
    commentUpload: new SupabaseCommentAttachmentTransfer({
      ...configuration,
      getAccessToken: (signal) => session.waitForAccessToken(signal),
      collaboration: cloud.collaboration,
      resources,
    }),
    commentDownloads: {
      supabaseUrl: configuration.supabaseUrl,
      dialog: { chooseDestination: ({ suggestedName }) => unusedPlace(downloadsPath, suggestedName) },
    } satisfies Omit<CommentDownloadOptions, 'context' | 'cloud'>,
    dispose: () => {
      endClearing();
      return staging.dispose();
    },
  };
}

/** Whoever leaves an organization, or signs out, takes the handles along. */
function clearWithScope(
  resources: HarnessOpaqueResourceRegistry,
  session: DesktopSessionController,
): () => void {
  let { user, selectedOrganizationId } = session.snapshot;
  return session.subscribe((snapshot) => {
    const isSame =
      snapshot.user?.id === user?.id && snapshot.selectedOrganizationId === selectedOrganizationId;
    if (!isSame && selectedOrganizationId !== null) resources.clearOrganization(selectedOrganizationId);
    ({ user, selectedOrganizationId } = snapshot);
  });
}

function accountIn({ snapshot }: Pick<DesktopSessionController, 'snapshot'>, organizationId: string): string {
  const { user, selectedOrganizationId } = snapshot;
  if (user && selectedOrganizationId?.toLowerCase() === organizationId) return user.id;
  throw new HarnessResourceRegistryError('permission_denied');
}

/** The desktop layer has no save dialog: a file goes where browsers put it, beside others of its name. */
async function unusedPlace(folder: string, name: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const { name: stem, ext } = path.parse(name);
  for (let number = 1; ; number += 1) {
    const place = path.join(folder, number === 1 ? name : `${stem} (${number})${ext}`);
    const isTaken = await access(place).then(
      () => true,
      () => false,
    );
    if (!isTaken) return place;
  }
}

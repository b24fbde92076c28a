/*
 * Builds the two services behind shared project folders and ties them together.
 * SharedWorkspaceService handles the linked folders, and ProjectCloudCopies keeps local copies
 * under the home folder, asking the first service where a shared project lies in the cloud. Both
 * use one cloud folder connector and one warning recorder. A change of links flushes copies and
 * schedules another location look-up, while start adds a regular pass over both. The caller must
 * run stop, which ends the timers and then the services.
 */
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import { PRACTICE_DOWNLOAD_ORIGIN, PRACTICE_DOWNLOAD_PATH } from '../contracts/links/cloud-folder.ts';
import { parseLoopbackUrl } from '../contracts/values/loopback-url.ts';
import type { DesktopNativeDialogController } from '../harness-state/dialogs.ts';
import {
  CLOUD_COPY_CHECK_MS,
  createCloudFolderConnector,
  ProjectCloudCopies,
  resolveCloudFolderIds,
  type ConnectorAccess,
} from '../projects/cloud.ts';
import { sharedWorkspaceFiles, SharedWorkspaceService, type FolderRequest } from '../projects/shared.ts';
import type { ApplicationContext } from './context.ts';

/**
 * Keyed by platform, so openPermissions can index it directly with options.platform.
 */
const PERMISSION_SETTINGS = {
  darwin: 'x-apple.systempreferences:com.apple.preference.security?Privacy_FilesAndFolders',
  win32: 'windowsdefender://threatsettings',
};

/** Colleagues get no copy of a new project's folder before its cloud ids are known, so a failed look-up is soon repeated. */
const LOCATION_RETRY_MS = 15_000;

interface SharingNeeds {
  readonly projectFolders: () => ReadonlySet<string> | null;
  readonly isPrivateFolder: (organizationId: string, workspaceHandleId: string) => boolean;
  /** Built later, on the catalogue. */
  readonly connectorAccess: () => ConnectorAccess;
}

/** Shared project folders: those that this computer syncs itself, and its own copies of the others. */
export function createSharing(
  { cloud, files, options, product, record }: ApplicationContext,
  needs: SharingNeeds,
) {
  const { homePath, platform } = options;
  const { localData } = cloud;
  const catalogue = files.workspaceCatalogue;
  const connector = createCloudFolderConnector(needs.connectorAccess);
  // Takes the code first and the error later, so one recorder serves look-ups and copy passes
  // under different codes.
  const warn = (code: string) => (error: unknown) =>
    record({
      level: 'warning',
      component: 'projects',
      code,
      attributes: safeErrorDetails(error),
      coalesce: true,
    });
  const sharedWorkspaces = new SharedWorkspaceService({
    localData,
    catalogue,
    platform,
    cloud: cloud.cloud.collaboration,
    files: sharedWorkspaceFiles(homePath, platform),
    // Inside the arrow the name means the module's function below, not this property, so the call
    // does not recurse.
    chooseFolder: (request) => chooseFolder(files.nativeDialogs, request),
    projectFolders: needs.projectFolders,
    isPrivateFolder: needs.isPrivateFolder,
    openFolder: (folder) => options.systemActions.openPath(folder),
    openPermissions: () => options.openExternalUrl(PERMISSION_SETTINGS[platform]),
    resolveCloudFolderIds: (location) =>
      resolveCloudFolderIds(location, connector, warn('cloud-folder.lookup-failed')),
  });
  const cloudCopies = new ProjectCloudCopies({
    root: path.join(homePath, 'Ostrel', '.cloud-copies'),
    localData,
    catalogue,
    connector,
    locations: (sharedId) => sharedWorkspaces.cloudLocations(sharedId),
    // Settings are read on each call, so a changed limit needs no restart. The units are binary:
    // 50 megabytes become 50 * 1024 ** 2 = 52,428,800 bytes. Unreadable settings throw instead of
    // falling back to a guessed limit.
    async limits() {
      const settings = await product.loadSettings();
      if (!settings.ok) throw new Error('Settings unavailable');
      const { cloudCopyWholeMegabytes, cloudCopySpaceGigabytes } = settings.value;
      return {
        wholeProjectBytes: cloudCopyWholeMegabytes * 1024 ** 2,
        spaceBytes: cloudCopySpaceGigabytes * 1024 ** 3,
      };
    },
    onFailure: warn('cloud-copy.pass-failed'),
    fetch: downloadClient(cloud.configuration.supabaseUrl),
  });
  // Failures are swallowed because both callers are timers, where a rejection would have no
  // handler.
  const completeLocations = () => void sharedWorkspaces.completeLocations().catch(() => undefined);
  let timer: NodeJS.Timeout | undefined;
  let retry: NodeJS.Timeout | undefined;
  // Each change of links restarts the retry timer, so a burst of changes leads to one look-up, 15
  // seconds after the last of them.
  sharedWorkspaces.subscribeLinks(() => {
    cloudCopies.flush((sharedId) => sharedWorkspaces.isLinked(sharedId)).catch(() => undefined);
    clearTimeout(retry);
    retry = setTimeout(completeLocations, LOCATION_RETRY_MS).unref();
  });
  return {
    sharedWorkspaces,
    cloudCopies,
    // Call it once: a second call would overwrite the handle, and stop could no longer clear the
    // first interval. The first pass comes after a full CLOUD_COPY_CHECK_MS, and unref keeps the
    // timer from holding the process open.
    start(): void {
      timer = setInterval(() => {
        completeLocations();
        void cloudCopies.syncUsed();
      }, CLOUD_COPY_CHECK_MS).unref();
    },
    // The interval goes first, so that it starts no new pass while the copies are awaited.
    async stop(): Promise<void> {
      clearInterval(timer);
      clearTimeout(retry);
      sharedWorkspaces.stop();
      await cloudCopies.stop();
    },
  };
}

async function chooseFolder(dialogs: DesktopNativeDialogController, { purpose, folder }: FolderRequest) {
  const text = dialogs.text();
  const wording =
    folder === undefined
      ? { title: purpose === 'recover' ? text.recoverWorkspaceTitle : text.sharedWorkspacesTitle }
      : {
          title: `${text.findSharedFolderTitle} “${folder}”`,
          message: `${text.findSharedFolderMessage} ${folder}`,
        };
  const { canceled, filePaths } = await dialogs.showOpenDialog({
    ...wording,
    properties: ['openDirectory', 'dontAddToRecent'],
  });
  // Null stands for a cancelled dialog or an empty choice. Otherwise links are resolved, so the
  // caller gets the folder's real path; a folder that has vanished meanwhile makes this reject.
  return canceled || filePaths[0] === undefined ? null : realpath(filePaths[0]);
}

/** A backend on this computer serves the practice drive's downloads, whose links look like SharePoint's own. */
function downloadClient(backendUrl: string): typeof fetch {
  // Any backend that is not on a loopback address gets the plain fetch, so links are rewritten
  // only in a local setup. There, only string links change; a URL or Request object passes through
  // as it is.
  if (parseLoopbackUrl(backendUrl) === null) return fetch;
  const practiceDrive = new URL(PRACTICE_DOWNLOAD_PATH, backendUrl).href;
  return (link, init) =>
    fetch(
      typeof link === 'string' ? link.replace(`${PRACTICE_DOWNLOAD_ORIGIN}/`, practiceDrive) : link,
      init,
    );
}

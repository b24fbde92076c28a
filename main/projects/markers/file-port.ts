/*
 * Binds the marker functions to one home folder and one platform and returns them as a plain
 * object. Most questions about a single folder run inside `onDrive`, while `locate` and `search`
 * walk many folders and take no part in that wrapping here. The sync folders feed both the
 * returned object and the locator, which starts its walk with them. The locator lives as long as
 * the object, so an unfinished walk carries over from one `locate` call to the next.
 */
import { readGoogleDriveItemId } from '../drives/item-id.ts';
import { createCloudSyncRoots, systemSyncSources } from '../drives/sync-roots.ts';
import { onDrive } from './drive-access.ts';
import {
  assertUsableFolder,
  folderCreatedAt,
  folderIdentity,
  isOffline,
  type DirectoryIdentity,
} from './folder-identity.ts';
import { unhideWindowsFile } from './hidden-attribute.ts';
import { locatorRoots, WorkspaceMarkerLocator, type LocateRequest } from './locator.ts';
import { markerPath, readMarkerFile, writeMarker, type MarkerWriteMode } from './marker-file.ts';
import type { WorkspaceMarker } from './marker.ts';
import { searchMarkers } from './search.ts';

export type SharedWorkspaceFiles = ReturnType<typeof sharedWorkspaceFiles>;

/** Everything that shared workspaces ask of this computer's disks. */
export function sharedWorkspaceFiles(home: string, platform: string, roots = locatorRoots(home, platform)) {
  const syncRoots = createCloudSyncRoots(() => systemSyncSources(home, platform));
  const syncFolders = async () => (await syncRoots()).map((root) => root.path);
  const locator = new WorkspaceMarkerLocator({ roots, syncFolders });
  return {
    syncRoots,
    syncFolders,
    locate: (request: LocateRequest) => locator.locate(request),
    search: searchMarkers,
    cloudItemId: (folder: string) => readGoogleDriveItemId(folder, platform),
    createdAt: (folder: string) => onDrive(folder, () => folderCreatedAt(folder)),
    identity: (folder: string) => onDrive(folder, () => folderIdentity(folder)),
    // A question that fails counts as offline, so an error is not mistaken for a folder that is
    // gone from an attached volume.
    offline: (folder: string, recorded: DirectoryIdentity | null) =>
      onDrive(folder, () => isOffline(folder, recorded)).catch(() => true),
    usable: (folder: string) => onDrive(folder, () => assertUsableFolder(folder)),
    read: (folder: string, organizationHash: string) =>
      onDrive(folder, async () => readMarkerFile(await markerPath(folder, organizationHash))),
    write: (folder: string, marker: WorkspaceMarker, mode: MarkerWriteMode) =>
      onDrive(folder, () => writeMarker(folder, marker, mode, platform)),
    /** Earlier versions hid the marker, and some sync clients leave hidden files out. */
    async unhide(folder: string, organizationHash: string): Promise<void> {
      // Ends before the marker path is looked up, so other platforms get no path errors from this
      // call.
      if (platform !== 'win32') return;
      // A failed path lookup rejects here, whereas a failed attribute change is swallowed.
      await unhideWindowsFile(await onDrive(folder, () => markerPath(folder, organizationHash)), platform);
    },
  };
}

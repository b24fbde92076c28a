import type { HostSystem } from '../../../platform/ports.ts';
import type {
  HarnessWorkspace,
  ListHarnessWorkspacesRequest,
  SaveHarnessWorkspaceRequest,
} from '../../contracts/harness/workspaces.ts';
import type { DeviceData } from '../../local-data/device-records.ts';
import type { MirrorProjectDirectory } from '../../local-data/records.ts';
import type { ProjectCloudCopies } from '../cloud.ts';
import type { PrivateProjectFolders } from '../private/private-folders.ts';
import type { SharedWorkspaceService } from '../shared.ts';

/** What the desktop does with a file for the member. Each rejects when it could not be done. */
export interface SystemActions {
  openPath(path: string): Promise<void>;
  /** Shows the entry selected in its folder. */
  revealPath(this: void, path: string): Promise<void>;
  trashPath(path: string): Promise<void>;
  copyText(text: string): Promise<void>;
}

interface Handle {
  readonly organizationId: string;
  readonly workspaceHandleId: string;
}

/** The workspaces of this device. An unknown handle fails with the code "not_found". */
interface FolderCatalogue {
  resolve(handle: Handle): Promise<string>;
  describe(handle: Handle): Promise<HarnessWorkspace>;
  list(request: ListHarnessWorkspacesRequest): Promise<readonly HarnessWorkspace[]>;
  save(request: SaveHarnessWorkspaceRequest): Promise<HarnessWorkspace>;
  /** Also knows the folder that the member has picked and not yet saved. */
  resolvePicked(handle: Handle): Promise<string>;
}

export interface ProjectWorkspacesOptions {
  readonly platform: HostSystem;
  readonly localData: DeviceData;
  readonly catalogue: FolderCatalogue;
  readonly privateFolders: PrivateProjectFolders;
  readonly projects: Pick<MirrorProjectDirectory, 'get'>;
  readonly shared: Pick<SharedWorkspaceService, 'linkedWorkspace' | 'linkedWorkspaceId' | 'shareFolder'>;
  readonly cloudCopies: Pick<ProjectCloudCopies, 'folder' | 'syncEarlier' | 'status' | 'fetch' | 'handleFor'>;
  readonly system: SystemActions;
  /** Whether this device still has the folder in which a workflow's tasks ran before projects existed. */
  readonly hasWorkflowFolder: (workflow: {
    readonly organizationId: string;
    readonly accountId: string;
    readonly workflowId: string;
  }) => Promise<boolean>;
}

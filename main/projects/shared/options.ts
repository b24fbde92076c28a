import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import type { HarnessWorkspace, ListHarnessWorkspacesRequest } from '../../contracts/harness/workspaces.ts';
import type { CloudFolderLocation } from '../../contracts/links/cloud-folder.ts';
import type { DeviceData } from '../../local-data/device-records.ts';
import type { CollaborationRepository, WorkspaceDiscoveryHint } from '../../repositories/collaboration.ts';
import type { SharedWorkspaceFiles } from '../markers/file-port.ts';

interface Handle {
  readonly organizationId: string;
  readonly workspaceHandleId: string;
}

/** The folders of this device. Its failures carry a `code`, such as "not_found" or "conflict". */
export interface FolderCatalogue {
  list(request: ListHarnessWorkspacesRequest): Promise<readonly HarnessWorkspace[]>;
  resolve(handle: Handle): Promise<string>;
  /** Also knows the folder that the member has picked and not yet saved. */
  resolvePicked(handle: Handle): Promise<string>;
  describe(handle: Handle): Promise<HarnessWorkspace>;
  register(request: {
    readonly organizationId: string;
    readonly directory: string;
    readonly expectedAccountId: string;
    readonly displayName?: string;
    readonly workspaceHandleId?: string;
    readonly preserveLifecycle?: boolean;
  }): Promise<OpaqueWorkspaceHandleId>;
  relocate(
    request: Handle & {
      readonly directory: string;
      readonly expectedRevision: number;
      readonly assertCurrent: () => void;
    },
  ): Promise<void>;
  setSharedMemberCount(request: Handle & { readonly count: number }): Promise<void>;
}

export interface FolderRequest {
  readonly purpose?: 'recover';
  /** The name of the folder that the member should look for. */
  readonly folder?: string | undefined;
}

type CloudFolderIds = Pick<CloudFolderLocation, 'itemId' | 'driveId'>;

export interface SharedWorkspaceOptions {
  readonly localData: DeviceData;
  readonly catalogue: FolderCatalogue;
  readonly cloud: CollaborationRepository;
  readonly files: SharedWorkspaceFiles;
  readonly platform: WorkspaceDiscoveryHint['platform'];
  /** Returns the chosen folder's canonical path, or null when the member cancels. */
  readonly chooseFolder: (request: FolderRequest) => Promise<string | null>;
  /** The handles of the projects' folders; null until the projects are loaded. */
  readonly projectFolders: () => ReadonlySet<string> | null;
  readonly isPrivateFolder: (organizationId: string, workspaceHandleId: string) => boolean;
  readonly openFolder: (folder: string) => Promise<void>;
  readonly openPermissions: () => Promise<void>;
  readonly resolveCloudFolderIds: (location: CloudFolderLocation) => Promise<CloudFolderIds | null>;
}

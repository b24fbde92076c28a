import { PRIVATE_PROJECT_FOLDER } from '../../contracts/harness/workspaces.ts';
import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import type { ProjectFolderRecovery } from '../../contracts/product-api/projects/files.ts';
import { folderRefusal } from '../../contracts/product-api/projects/refusals.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import { taskExecutionDevice } from '../../local-data/execution-device.ts';
import { guardAccess } from '../../local-data/member-guard.ts';
import type { ProjectEntry } from '../../local-data/records.ts';
import { timestamp } from '../../support/clock.ts';
import { isDiskFull } from '../../support/disk-full.ts';
import { isProjectCopyWorkspace } from '../cloud/handle.ts';
import { isFolder } from '../private/claim.ts';
import { PrivateProjectFolderError } from '../private/private-folders.ts';
import { nullIfUnknown } from './failures.ts';
import type { ProjectWorkspacesOptions } from './options.ts';

const accountChanged = () => new ProductBoundaryError('auth_expired', 'The active account changed.');

/** A project's folder on this device. */
export interface ProjectRoot {
  readonly directory: string;
  readonly workspaceHandleId: OpaqueWorkspaceHandleId;
  readonly label: string;
}

/** Finds each project's folder for the signed-in member. Nothing is cached: folders come and go. */
export class ProjectRoots {
  readonly #options: ProjectWorkspacesOptions;

  constructor(options: ProjectWorkspacesOptions) {
    this.#options = options;
  }

  access(organizationId: string): DeviceAccess {
    const { access } = this.#options.localData;
    if (access === null) throw new ProductBoundaryError('auth_expired', 'Sign in to use project folders.');
    if (access.scope.organizationId !== organizationId.toLowerCase()) {
      throw new ProductBoundaryError('forbidden', 'This project belongs to another organization.');
    }
    return access;
  }

  /** Waits for `work`, and fails when the account or organization changed meanwhile. */
  during<Value>(access: DeviceAccess, work: Promise<Value>): Promise<Value> {
    return guardAccess(this.#options.localData, access, accountChanged).after(work);
  }

  /** With `isUpToDate`, the copy of a cloud folder first takes what colleagues have changed. */
  async find(project: ProjectEntry, isUpToDate = false): Promise<ProjectRoot | null> {
    const access = this.access(project.organizationId);
    if (project.kind === 'private') return this.privateRoot(access);
    return project.workspace && this.during(access, this.#sharedRoot(project, project.workspace, isUpToDate));
  }

  async require(project: ProjectEntry): Promise<ProjectRoot> {
    const root = await this.find(project);
    if (root === null) throw folderRefusal('notHere');
    return root;
  }

  async privateRoot(access: DeviceAccess): Promise<ProjectRoot> {
    const folder = this.#options.privateFolders.ensure(access.scope.organizationId);
    return {
      ...(await this.during(access, folder.catch(privateFolderFailure))),
      label: PRIVATE_PROJECT_FOLDER,
    };
  }

  /** A folder of this device, as a task records it. */
  selection(access: DeviceAccess, root: Omit<ProjectRoot, 'directory'>): WorkspaceSelection {
    const device = taskExecutionDevice(access, timestamp());
    return {
      id: root.workspaceHandleId,
      label: root.label,
      owner_id: access.scope.accountId,
      device_id: device,
    };
  }

  /** The catalogue's handle of a shared project's folder, whether or not it can be reached now. */
  folderHandle({ id, kind, workspace }: ProjectEntry): string | null {
    const { localData, shared, cloudCopies } = this.#options;
    const { access } = localData;
    if (access === null || kind === 'private' || !workspace) return null;
    const linked = workspace.shared_id === undefined ? null : shared.linkedWorkspaceId(workspace);
    return linked ?? (isRecordedHere(access, workspace) ? workspace.id : cloudCopies.handleFor(id));
  }

  isPrivateFolder(organizationId: string, handle: string): boolean {
    const { localData, privateFolders } = this.#options;
    if (localData.access === null) return false;
    const root = { workspaceHandleId: handle as OpaqueWorkspaceHandleId, label: PRIVATE_PROJECT_FOLDER };
    return privateFolders.isPrivateFolder(this.selection(localData.access, root), organizationId);
  }

  /** What is known of a folder that is linked here and cannot be reached. */
  async recovery({ organizationId, kind, workspace }: ProjectEntry): Promise<ProjectFolderRecovery | null> {
    const { shared, catalogue } = this.#options;
    const workspaceHandleId = kind === 'shared' && workspace && shared.linkedWorkspaceId(workspace);
    if (!workspaceHandleId) return null;
    const linked = await this.during(
      this.access(organizationId),
      catalogue.describe({ organizationId, workspaceHandleId }).catch(nullIfUnknown),
    );
    if (!linked) return null;
    const { id: workspaceId, displayName, revision, availability = 'ready' } = linked;
    return availability === 'ready' ? null : { workspaceId, displayName, revision, availability };
  }

  /** Null unless the root is the runtime's own copy of a cloud folder. */
  copyStatus(project: ProjectEntry, root: ProjectRoot) {
    return isProjectCopyWorkspace(root.workspaceHandleId)
      ? this.#options.cloudCopies.status(project.id)
      : null;
  }

  /** Brings files of the copy down from the cloud. One that is here already, or nowhere, is no failure. */
  async download(project: ProjectEntry, paths: readonly string[]): Promise<void> {
    if (paths.length === 0) return;
    const { cloudCopies } = this.#options;
    const fetching = cloudCopies.fetch(project.id, paths).catch(() => null);
    const outcome = await this.during(this.access(project.organizationId), fetching);
    const left = new Set(cloudCopies.status(project.id)?.cloudOnly.map(({ path }) => path));
    if (outcome === null || paths.some((path) => left.has(path))) throw folderRefusal('notDownloaded');
  }

  async #sharedRoot(
    project: ProjectEntry,
    workspace: WorkspaceSelection,
    isUpToDate: boolean,
  ): Promise<ProjectRoot | null> {
    const { shared, catalogue } = this.#options;
    const linked = await shared.linkedWorkspace(workspace);
    if (linked === null) {
      // A linked folder that is out of reach must not give way to a copy: work would go on in two places.
      return shared.linkedWorkspaceId(workspace) === null
        ? this.#copyRoot(project, workspace, isUpToDate)
        : null;
    }
    const workspaceHandleId = linked.id as OpaqueWorkspaceHandleId;
    const { organizationId } = project;
    const directory = await catalogue.resolve({ organizationId, workspaceHandleId }).catch(nullIfUnknown);
    if (directory === null || !(await isFolder(directory))) return null;
    const copied = copiedProject(project, workspace);
    if (copied) void this.#options.cloudCopies.syncEarlier(copied).catch(() => undefined);
    return { directory, workspaceHandleId, label: linked.label };
  }

  async #copyRoot(project: ProjectEntry, workspace: WorkspaceSelection, isUpToDate: boolean) {
    const copied = copiedProject(project, workspace);
    if (copied === null) return null;
    return this.#options.cloudCopies.folder(copied, { isUpToDate }).catch((error: unknown) => {
      if (error instanceof ProductBoundaryError) throw error;
      return null;
    });
  }
}

/** Only a shared folder can have a copy. */
function copiedProject(
  { id, organizationId, name }: ProjectEntry,
  { shared_id: sharedId }: WorkspaceSelection,
) {
  return sharedId === undefined ? null : { id, organizationId, sharedId, name };
}

export function isRecordedHere(access: DeviceAccess, { owner_id, device_id }: WorkspaceSelection): boolean {
  return owner_id === access.scope.accountId && device_id === taskExecutionDevice(access, timestamp());
}

function privateFolderFailure(error: unknown): never {
  // Only the member can make room, so this is told as what it is.
  if (!(error instanceof PrivateProjectFolderError) || isDiskFull(error)) throw error;
  if (error.code === 'not_active') throw accountChanged();
  throw folderRefusal('noPrivateFolder');
}

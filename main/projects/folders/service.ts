import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import { PROJECT_FOLDER_MISSING_MESSAGE } from '../../contracts/ipc/chat-refusals.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import {
  taskExecutionPreferences,
  type WorkspaceSelection,
} from '../../contracts/work-items/execution-preferences.ts';
import type { DeviceAccess, DeviceData } from '../../local-data/device-records.ts';
import { taskExecutionDevice } from '../../local-data/execution-device.ts';
import type { MirrorProjectDirectory, ProjectEntry } from '../../local-data/records.ts';
import { timestamp } from '../../support/clock.ts';
import { PRIVATE_PROJECT_FOLDER } from '../private/claim.ts';
import { PrivateProjectFolderError, type PrivateProjectFolders } from '../private/private-folders.ts';

/** A task, as far as its folder depends on it. */
export interface FolderTask {
  readonly organizationId: string;
  readonly ownerId: string | null;
  readonly projectId?: string | null | undefined;
  readonly workflowId: string | null;
  readonly agentConfiguration: unknown;
}

interface ProjectWorkspacesOptions {
  readonly localData: DeviceData;
  readonly privateFolders: PrivateProjectFolders;
  readonly projects: Pick<MirrorProjectDirectory, 'get'>;
  /** Whether this device still has the folder in which a workflow's tasks ran before projects existed. */
  readonly hasWorkflowFolder: (workflow: {
    readonly organizationId: string;
    readonly accountId: string;
    readonly workflowId: string;
  }) => Promise<boolean>;
}

const accountChanged = () => new ProductBoundaryError('auth_expired', 'The active account changed.');

/** Decides in which folder a project's chats and tasks work on this device. */
export class DesktopProjectWorkspaces {
  readonly #options: ProjectWorkspacesOptions;

  constructor(options: ProjectWorkspacesOptions) {
    this.#options = options;
  }

  async chatWorkspace(project: ProjectEntry): Promise<OpaqueWorkspaceHandleId> {
    const root = await this.#root(project);
    if (root === null)
      throw new ProductBoundaryError('workspace_unavailable', PROJECT_FOLDER_MISSING_MESSAGE, true);
    return root.workspaceHandleId;
  }

  /** For a chat that starts before the list of projects has loaded. */
  async privateChatWorkspace(organizationId: string): Promise<OpaqueWorkspaceHandleId> {
    return (await this.#privateRoot(this.#access(organizationId))).workspaceHandleId;
  }

  /** The Private folder, for the member's own Private task that was saved with none or with that of any device. */
  async privateTaskWorkspace(task: FolderTask): Promise<WorkspaceSelection | null> {
    const saved = taskExecutionPreferences(task.agentConfiguration).workspace;
    if (saved === null) return this.fallbackTaskWorkspace(task);
    const access = this.#ownPrivateTask(task);
    const isPrivate = this.#options.privateFolders.isPrivateFolder(saved, task.organizationId);
    return access && isPrivate ? this.#privateSelection(access) : null;
  }

  /** A workflow that ran here before projects keeps its folder: later tasks find earlier files by relative path. */
  async fallbackTaskWorkspace(task: FolderTask): Promise<WorkspaceSelection | null> {
    const access = this.#ownPrivateTask(task);
    if (access === null) return null;
    const { workflowId } = task;
    const keepsFolder =
      workflowId !== null && (await this.#options.hasWorkflowFolder({ ...access.scope, workflowId }));
    return keepsFolder ? null : this.#privateSelection(access);
  }

  /** The cloud holds a task's folder as its creator saved it; in a shared project the project's own counts. */
  withProjectFolder<Task extends FolderTask>(task: Task): Task {
    const project = task.projectId ? this.#options.projects.get(task.projectId) : null;
    if (project?.kind !== 'shared' || !project.workspace) return task;
    const configuration = isPlainRecord(task.agentConfiguration) ? task.agentConfiguration : {};
    return { ...task, agentConfiguration: { ...configuration, workspace: { ...project.workspace } } };
  }

  /** A shared project has a folder here only through a linked shared workspace. */
  async #root(project: ProjectEntry) {
    const access = this.#access(project.organizationId);
    return project.kind === 'private' ? this.#privateRoot(access) : null;
  }

  async #privateRoot(access: DeviceAccess) {
    const { privateFolders, localData } = this.#options;
    const root = await privateFolders.ensure(access.scope.organizationId).catch(privateFolderFailure);
    if (localData.access !== access) throw accountChanged();
    return root;
  }

  async #privateSelection(access: DeviceAccess): Promise<WorkspaceSelection> {
    const { workspaceHandleId: id } = await this.#privateRoot(access);
    const device = taskExecutionDevice(access, timestamp());
    return { id, label: PRIVATE_PROJECT_FOLDER, owner_id: access.scope.accountId, device_id: device };
  }

  /** The open access, when the task is the member's own and of their Private project. */
  #ownPrivateTask({ organizationId, ownerId, projectId }: FolderTask): DeviceAccess | null {
    const { access } = this.#options.localData;
    if (access?.scope.organizationId !== organizationId || access.scope.accountId !== ownerId) return null;
    const project = projectId ? this.#options.projects.get(projectId) : undefined;
    if (project === null) {
      const message = "This task's project is still loading. Try again in a moment.";
      throw new ProductBoundaryError('unavailable', message, true);
    }
    return project?.kind === 'shared' ? null : access;
  }

  #access(organizationId: string): DeviceAccess {
    const { access } = this.#options.localData;
    if (access === null) throw new ProductBoundaryError('auth_expired', 'Sign in to use project folders.');
    if (access.scope.organizationId !== organizationId.toLowerCase()) {
      throw new ProductBoundaryError('forbidden', 'This project belongs to another organization.');
    }
    return access;
  }
}

function privateFolderFailure(error: unknown): never {
  if (!(error instanceof PrivateProjectFolderError)) throw error;
  if (error.code === 'not_active') throw accountChanged();
  const message = "The Private folder couldn't be created. Check access to your home folder.";
  throw new ProductBoundaryError('workspace_unavailable', message, true);
}

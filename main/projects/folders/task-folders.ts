import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import {
  taskExecutionPreferences,
  type WorkspaceSelection,
} from '../../contracts/work-items/execution-preferences.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import type { ProjectEntry } from '../../local-data/records.ts';
import { isProjectCopyWorkspace } from '../cloud/handle.ts';
import type { ProjectWorkspacesOptions } from './options.ts';
import type { ProjectRoots } from './roots.ts';

/** A task, as far as its folder depends on it. */
export interface FolderTask {
  readonly organizationId: string;
  readonly ownerId: string | null;
  readonly projectId?: string | null | undefined;
  readonly workflowId: string | null;
  readonly agentConfiguration: unknown;
}

/** The folders that a task's project gives it on this device. */
export class TaskFolders {
  readonly #options: ProjectWorkspacesOptions;
  readonly #roots: ProjectRoots;

  constructor(options: ProjectWorkspacesOptions, roots: ProjectRoots) {
    this.#options = options;
    this.#roots = roots;
  }

  /** The cloud holds a task's folder as its creator saved it; in a shared project the project's own counts. */
  withProjectFolder<Task extends FolderTask>(task: Task): Task {
    const project = this.#projectOf(task);
    if (project?.kind !== 'shared' || !project.workspace) return task;
    const configuration = isPlainRecord(task.agentConfiguration) ? task.agentConfiguration : {};
    return { ...task, agentConfiguration: { ...configuration, workspace: { ...project.workspace } } };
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

  async cloudCopyTaskWorkspace(task: FolderTask): Promise<WorkspaceSelection | null> {
    const project = this.#projectOf(task);
    const root = project?.kind === 'shared' ? await this.#roots.find(project, true) : null;
    if (!root || !isProjectCopyWorkspace(root.workspaceHandleId)) return null;
    return this.#roots.selection(this.#roots.access(task.organizationId), root);
  }

  /** Null when the task has no project, or its project is not loaded. */
  async taskFolderHere(task: Pick<FolderTask, 'projectId'>): Promise<boolean | null> {
    const project = this.#projectOf(task);
    return project && (await this.#roots.find(project)) !== null;
  }

  #projectOf({ projectId }: Pick<FolderTask, 'projectId'>): ProjectEntry | null {
    return projectId ? this.#options.projects.get(projectId) : null;
  }

  async #privateSelection(access: DeviceAccess): Promise<WorkspaceSelection> {
    return this.#roots.selection(access, await this.#roots.privateRoot(access));
  }

  /** The open access, when the task is the member's own and of their Private project. */
  #ownPrivateTask(task: FolderTask): DeviceAccess | null {
    const { access } = this.#options.localData;
    if (access?.scope.organizationId !== task.organizationId || access.scope.accountId !== task.ownerId) {
      return null;
    }
    const project = this.#projectOf(task);
    if (task.projectId && !project) {
      throw new ProductBoundaryError(
        'unavailable',
        "This task's project is still loading. Try again in a moment.",
        true,
      );
    }
    return project?.kind === 'shared' ? null : access;
  }
}

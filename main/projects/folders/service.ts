/*
 * Builds the parts that work in project folders around one shared ProjectRoots, and passes shorter
 * questions about a folder straight to it. Some callers get null for a folder that is not here,
 * while those that need a workspace for a chat get a refusal instead.
 */
import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import type { ProjectEntry } from '../../local-data/records.ts';
import { projectMemoryDirectory } from '../memory/layout.ts';
import { FolderChoices } from './choices.ts';
import { ProjectFiles } from './files.ts';
import { FolderMoves } from './moves.ts';
import type { ProjectWorkspacesOptions } from './options.ts';
import { ProjectRoots } from './roots.ts';
import { TaskFolders } from './task-folders.ts';

/** Where each project's folder is on this device, and what is done in it. */
export class DesktopProjectWorkspaces {
  readonly tasks: TaskFolders;
  readonly choices: FolderChoices;
  readonly files: ProjectFiles;
  readonly moves: FolderMoves;
  readonly #roots: ProjectRoots;

  constructor(options: ProjectWorkspacesOptions) {
    const roots = new ProjectRoots(options);
    this.#roots = roots;
    this.tasks = new TaskFolders(options, roots);
    this.choices = new FolderChoices(options, roots);
    this.files = new ProjectFiles(options, roots);
    // Takes the choices built above, so it must come after them.
    this.moves = new FolderMoves(options, roots, this.choices);
  }

  /** Null when it cannot be reached here now. */
  async folder(project: ProjectEntry, isUpToDate = false): Promise<string | null> {
    // Null covers only a missing folder: being signed out or in another organization still
    // rejects.
    return (await this.#roots.find(project, isUpToDate))?.directory ?? null;
  }

  async chatWorkspace(project: ProjectEntry): Promise<OpaqueWorkspaceHandleId> {
    return (await this.#roots.require(project)).workspaceHandleId;
  }

  /** For a chat that starts before the list of projects has loaded. */
  async privateChatWorkspace(organizationId: string): Promise<OpaqueWorkspaceHandleId> {
    // Needs only the organization, since the Private folder is found without a project entry.
    return (await this.#roots.privateRoot(this.#roots.access(organizationId))).workspaceHandleId;
  }

  /**
   * Answers without waiting for the disk, so a handle can come back where `folder` gives null.
   */
  folderHandle(project: ProjectEntry): string | null {
    return this.#roots.folderHandle(project);
  }

  isPrivateFolder(organizationId: string, workspaceHandleId: string): boolean {
    return this.#roots.isPrivateFolder(organizationId, workspaceHandleId);
  }

  async removeMemory(project: ProjectEntry): Promise<void> {
    const directory = await this.folder(project);
    // When the folder is not here, this ends without an error and removes nothing.
    if (directory !== null) await projectMemoryDirectory(directory, project.id).remove('');
  }
}

/*
 * Carries out a member's project commands: it checks what can be checked on the device, prepares
 * the folder where one is needed, sends the command to the cloud and then brings the local state
 * up to date. Commands that involve a folder prepare it first, because the cloud call takes its
 * shared record or id. After that work the active member is asserted again, since the awaits leave
 * time for another one to become active. An answer without a project is treated by command:
 * creating fails, changing and linking refresh the project and return null, and sharing ignores
 * it.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import type { ProjectCommand as WindowCommand } from '../../contracts/product-api/projects/commands.ts';
import type { ProjectFolderLink } from '../../contracts/product-api/projects/members.ts';
import type { ProjectMutationValue } from '../../contracts/product-api/projects/views.ts';
import { MAX_PROJECT_FOLDER_SUGGESTIONS } from '../../contracts/product-api/projects/values.ts';
import type { DesktopProjectWorkspaces } from '../../projects/folders.ts';
import type { ProjectCommandResult } from '../../repositories/projects.ts';
import type { ActiveMember } from '../context/context.ts';
import type { ProjectAccess, ProjectOnDevice } from './access.ts';
import { explained } from './refusals.ts';

/** The window's commands. Whoever repeats one from within this process gives it a key of its own, a UUID. */
export type ProjectCommand = WindowCommand & { readonly idempotencyKey?: string };
/**
 * Picks the command with the given kind out of the union. A union of kinds yields the union of
 * their commands, which is how `SettledCommand` is made.
 */
export type ProjectCommandOf<Kind extends ProjectCommand['kind']> = Extract<
  ProjectCommand,
  { readonly kind: Kind }
>;
/** Those that need no folder. */
type SettledCommand = ProjectCommandOf<'update' | 'set_member' | 'leave' | 'archive'>;

interface ProjectCommandsOptions {
  readonly access: ProjectAccess;
  /** Automations may have been handed over or removed. */
  readonly onAutomationsChanged: () => void;
}

/** Makes and changes projects, and ties them to their folders. */
export class ProjectCommands {
  readonly #access: ProjectAccess;
  readonly #options: ProjectCommandsOptions;

  constructor(options: ProjectCommandsOptions) {
    this.#access = options.access;
    this.#options = options;
  }

  async create(command: ProjectCommandOf<'create'>): Promise<ProjectMutationValue> {
    const access = this.#access;
    const active = await access.context.active();
    const { cloud } = access;
    const { organizationId, userId } = active;
    const { icon, memoryEnabled, brief, members } = command;
    // Ids are compared without regard to case, so the creator is also found when the list writes
    // the same UUID in capitals. The check comes before the folder is prepared, so a refusal here
    // leaves the folder as it was.
    if (members.some((member) => member.userId.toLowerCase() === userId.toLowerCase())) {
      throw new ProductBoundaryError('invalid_argument', "You are the project's first manager already.");
    }
    const name = command.name.trim();
    const prepared = await prepareSharedFolder(await access.folders(), active, name, command.workspace);
    if (!prepared) throw folderNot('shared');
    // The member was read before the folder was prepared, so this must stay between the
    // preparation and the cloud call. Without it a project could be sent for a member who is no
    // longer the active one.
    await access.context.assertSameMember(active);
    // A key that came with the command is used unchanged, so that a repeat can be recognised as
    // the same request. Without one, each call draws a new key and counts as a new request.
    const idempotencyKey = command.idempotencyKey ?? access.context.idempotencyKey();
    const settings = { name, icon, memoryEnabled, brief };
    const { project } = await explained(
      cloud.createProject({
        organizationId,
        idempotencyKey,
        ...settings,
        workspace: prepared.workspace,
        members,
      }),
    );
    if (!project) throw notCreated();
    return access.committed(project, active, { awaitStore: true, set: settings });
  }

  /**
   * Handles the kinds that need no folder. `#send` picks the cloud call, and the steps after it
   * depend on the kind and on whether the answer holds a project.
   */
  async change(command: SettledCommand): Promise<ProjectMutationValue> {
    const access = this.#access;
    const { projectId: id } = command;
    const active = await access.inOrganization(id);
    // Worked out before sending, because the known project may show the new setting afterwards.
    // Only a known `false` rules it out: for an unknown project the comparison is `undefined !==
    // false`, so its memory is removed as well.
    const forgets =
      command.kind === 'update' &&
      !command.memoryEnabled &&
      access.context.knownProject(id)?.memoryEnabled !== false;
    const { project } = await explained(this.#send(command, active));
    // An update sends just name, icon, memory switch and brief, so it is the one kind here that
    // leaves automations alone.
    if (command.kind !== 'update') this.#options.onAutomationsChanged();
    const awaitStore = 'handover' in command && command.handover !== null;
    if (!project) {
      // There is no project to commit, so it is refreshed by its id instead and the window gets
      // null.
      await access.context.refreshAfterMutation({ resource: 'project', id }, undefined, { awaitStore });
      return null;
    }
    if (forgets) await this.#forget(id);
    return access.committed(project, active, {
      awaitStore,
      ...(command.kind === 'update' && { set: command }),
    });
  }

  /**
   * Works from checks to lasting steps: whether this project can take a folder here, whether the
   * chosen folder is free, then the sharing, and the cloud command last. `linkableFolder` returns
   * its refusal as a value, which is thrown here, while `folderLink` turns the same value into
   * null.
   */
  async linkFolder(command: ProjectCommandOf<'link_folder'>): Promise<ProjectMutationValue> {
    const access = this.#access;
    const { cloud } = access;
    const place = await access.onDevice(command.projectId);
    const { active } = place;
    const folder = await linkableFolder(place, access.deviceId(active));
    if (folder instanceof ProductBoundaryError) throw folder;
    // The backend records a project's folder once and for all.
    access.assertFolderFree(place.folders, command.workspace.workspaceHandleId, place.project.id);
    // The recorded folder's label is passed as the project name here, so the new folder is
    // prepared under the label that the record already has.
    const prepared = await prepareSharedFolder(place.folders, active, folder.label, command.workspace);
    if (!prepared) throw folderNot('linked');
    await access.context.assertSameMember(active);
    const { projectId, expectedRevision } = command;
    const { organizationId } = active;
    const idempotencyKey = access.context.idempotencyKey();
    const { sharedId } = prepared;
    const { project } = await explained(
      cloud.linkProjectFolder({ organizationId, projectId, expectedRevision, idempotencyKey, sharedId }),
    );
    if (project) return access.committed(project, active, { awaitStore: true });
    await access.context.refreshAfterMutation({ resource: 'project', id: projectId });
    return null;
  }

  /** Shares the folder of a project that was made on this device before folders were shared. */
  async shareFolder(projectId: string): Promise<null> {
    const access = this.#access;
    const { active, project, folders } = await access.onDevice(projectId);
    const { workspace, name } = project;
    // A project without a workspace is refused here too, since undefined never equals a user id.
    if (workspace?.owner_id !== active.userId) {
      throw new ProductBoundaryError('forbidden', "Only the folder's owner can share it.");
    }
    // A folder that is shared already counts as success, so a repeated call ends here without a
    // cloud request.
    if (workspace.shared_id !== undefined) return null;
    const { cloud } = access;
    const prepared = await prepareSharedFolder(folders, active, name, { workspaceHandleId: workspace.id });
    // One comparison covers two failures: null from the preparation, and a workspace that came
    // back under another handle, whose shared id would not belong to the recorded folder.
    if (prepared?.workspace.id !== workspace.id) throw folderNot('shared');
    await access.context.assertSameMember(active);
    const { organizationId } = active;
    const idempotencyKey = access.context.idempotencyKey();
    const { sharedId } = prepared;
    const shared = await explained(
      cloud.shareProjectFolder({ organizationId, projectId, idempotencyKey, sharedId }),
    );
    if (shared.project) await access.committed(shared.project, active, { awaitStore: false });
    return null;
  }

  /**
   * Null means that no link can be offered. Which of the reasons in `linkableFolder` applied is
   * not passed on.
   */
  async folderLink(projectId: string): Promise<ProjectFolderLink> {
    const place = await this.#access.onDevice(projectId);
    const folder = await linkableFolder(place, this.#access.deviceId(place.active));
    if (folder instanceof ProductBoundaryError) return null;
    const suggestions = await place.folders.choices.folderSuggestions(place.project);
    return {
      projectId,
      recordedHere: folder.recordedHere,
      suggestions: suggestions.slice(0, MAX_PROJECT_FOLDER_SUGGESTIONS),
    };
  }

  /**
   * Each command carries the revision that the window last saw and an idempotency key. Every kind
   * in `SettledCommand` has a case that returns, so a new kind needs one here as well.
   */
  #send(command: SettledCommand, { organizationId }: ActiveMember): Promise<ProjectCommandResult> {
    const { cloud, context } = this.#access;
    const { projectId, expectedRevision } = command;
    const idempotencyKey = command.idempotencyKey ?? context.idempotencyKey();
    const target = { organizationId, projectId, expectedRevision, idempotencyKey };
    switch (command.kind) {
      case 'update': {
        const { name, icon, memoryEnabled, brief } = command;
        return cloud.updateProject({ ...target, name: name.trim(), icon, memoryEnabled, brief });
      }
      case 'set_member': {
        const { userId, role, handover } = command;
        return cloud.setProjectMember({ ...target, userId, role, handover });
      }
      case 'leave':
        return cloud.leaveProject({ ...target, handover: command.handover });
      case 'archive':
        return cloud.archiveProject({ ...target, templates: command.templates });
    }
  }

  /** The switch is saved already, and later chats no longer read what may stay behind. */
  async #forget(projectId: string): Promise<void> {
    // The cloud has accepted the update by now, so an error that escaped from here would make
    // `change` report a failure for a change that took effect.
    try {
      const { folders, project } = await this.#access.onDevice(projectId);
      await folders.removeMemory(project);
    } catch {
      // The folder is not on this device, or out of reach.
    }
  }
}

/** Why the project's folder has no place to be linked here, or what is recorded of it. */
async function linkableFolder(
  { active, project, folders }: ProjectOnDevice,
  deviceId: string,
): Promise<{ readonly label: string; readonly recordedHere: boolean } | ProductBoundaryError> {
  const { kind, workspace } = project;
  // Refusals are returned rather than thrown, so that one caller can throw them and the other can
  // show nothing. The checks below run in order, and the first that applies decides the message.
  const refusal = (issue: 'failed_precondition' | 'forbidden', message: string) =>
    new ProductBoundaryError(issue, message);
  const here = () => refusal('failed_precondition', "This project's folder is already on this computer.");
  if (kind !== 'shared' || !workspace) return here();
  if (workspace.owner_id !== active.userId) {
    return refusal('forbidden', "Only the folder's owner can link it on this computer.");
  }
  if (workspace.shared_id !== undefined) {
    const message = "This project's folder is already shared. Locate it from the project's Files page.";
    return refusal('failed_precondition', message);
  }
  // A record made by this device is refused only if its folder is still found; once the lookup
  // gives null, it may be linked again. A record from another device, say `device_id`
  // "another-device", skips the lookup and gives `recordedHere: false`.
  const recordedHere = workspace.device_id === deviceId;
  if (recordedHere && (await folders.folder(project)) !== null) return here();
  return { label: workspace.label, recordedHere };
}

/** The folder as the project records it, or null when its preparation left it unshared. */
export async function prepareSharedFolder(
  folders: DesktopProjectWorkspaces,
  { organizationId, userId }: ActiveMember,
  projectName: string,
  source: { readonly workspaceHandleId: string },
): Promise<{ readonly workspace: WorkspaceSelection; readonly sharedId: string } | null> {
  const workspace = await folders.choices.prepareShared({ organizationId, projectName, source });
  const { owner_id: ownerId, shared_id: sharedId } = workspace;
  // Both conditions count: a workspace recorded for another owner gives null even if it has a
  // shared id.
  return ownerId === userId && sharedId !== undefined ? { workspace, sharedId } : null;
}

export function folderNot(outcome: 'shared' | 'linked'): ProductBoundaryError {
  const message = `The project folder couldn't be ${outcome}. Try again.`;
  return new ProductBoundaryError('workspace_unavailable', message, true);
}

/**
 * For an answer that reports no error and yet holds no project. Moves use it as well.
 */
export function notCreated(): ProductBoundaryError {
  return new ProductBoundaryError('unavailable', 'The project could not be created.');
}

import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { folderRefusal } from '../../contracts/product-api/projects/refusals.ts';
import type { ProjectView } from '../../contracts/product-api/projects/views.ts';
import type { ProjectCounts } from '../../local-data/cache.ts';
import {
  listMirrorProjects,
  mirrorProjectEntry,
  readMirrorProjects,
  type ProjectEntry,
} from '../../local-data/records.ts';
import type { DesktopProjectWorkspaces } from '../../projects/folders.ts';
import type { ProjectCommandResult, ProjectsRepository } from '../../repositories/projects.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { taskExecutionDevice } from '../../local-data/execution-device.ts';
import { projectGone } from './refusals.ts';
import {
  EMPTY_COUNTS,
  assertOwnProject,
  namedPerson,
  projectView,
  type ProjectMembership,
  type ProjectRecord,
} from './views.ts';

interface ProjectAccessOptions {
  readonly context: CloudProductContext;
  readonly cloud: ProjectsRepository;
  /** They load later than the first screen. */
  readonly folders: () => Promise<DesktopProjectWorkspaces>;
}

export interface ProjectOnDevice {
  readonly active: ActiveMember;
  readonly project: ProjectEntry;
  readonly folders: DesktopProjectWorkspaces;
}

interface CommittedProject {
  /** Whether the answer waits until the local copy shows the change. */
  readonly awaitStore: boolean;
  /** What the command set and its answer leaves out. */
  readonly set?: { readonly icon: string; readonly memoryEnabled: boolean };
}

/** What all project operations share: the checks before they begin, and the project as they answer it. */
export class ProjectAccess {
  readonly context: CloudProductContext;
  readonly folders: ProjectAccessOptions['folders'];
  readonly cloud: ProjectsRepository;

  constructor(options: ProjectAccessOptions) {
    this.context = options.context;
    this.folders = options.folders;
    this.cloud = options.cloud;
  }

  async onDevice(projectId: string): Promise<ProjectOnDevice> {
    const folders = await this.folders();
    const active = await this.context.active();
    const project = mirrorProjectEntry(this.context.readableLocalAccess(), projectId);
    if (project?.organizationId !== active.organizationId) throw projectGone(true);
    return { active, project, folders };
  }

  /** For operations that name a project by its id alone. */
  async inOrganization(projectId: string): Promise<ActiveMember> {
    const active = await this.context.active();
    const { organizationId } = active;
    if (this.context.knownProject(projectId)?.organizationId === organizationId) return active;
    if (!(await this.cloud.loadProject(organizationId, projectId))) throw projectGone();
    return this.context.assertSameMember(active);
  }

  /** One folder is one project: fails when it is that of another one than `projectId`. */
  assertFolderFree(folders: DesktopProjectWorkspaces, workspaceHandleId: string, projectId?: string): void {
    const access = this.context.readableLocalAccess();
    for (const { id } of listMirrorProjects(access).projects) {
      const project = id === projectId ? null : mirrorProjectEntry(access, id);
      if (project && folders.folderHandle(project) === workspaceHandleId) throw folderRefusal('taken');
    }
  }

  /** What this device is called in the records of projects. */
  deviceId({ scope }: ActiveMember): string {
    const { context } = this;
    return taskExecutionDevice({ scope, deviceState: context.deviceState(scope) }, context.now());
  }

  /** A project that was read, with the names of its members. */
  async detail(project: ProjectRecord, members: readonly ProjectMembership[]): Promise<ProjectView> {
    const active = await this.context.active();
    const { organizationId } = active;
    const people = await this.context.people.loadPeople(
      organizationId,
      members.map(({ userId }) => userId),
    );
    const view = projectView(project, members, people, active);
    if (!view) throw projectGone();
    return { ...view, counts: this.#counts(project.id, active) };
  }

  /** The project as a command left it, or null when the member is no longer in it. */
  async committed(
    project: NonNullable<ProjectCommandResult['project']>,
    active: ActiveMember,
    { awaitStore, set }: CommittedProject,
  ): Promise<ProjectView | null> {
    assertOwnProject(project, active.organizationId);
    const { id, revision } = project;
    await this.context.refreshAfterMutation({ resource: 'project', id, revision }, undefined, { awaitStore });
    const known = set ?? this.#mirroredRecord(id);
    const people = new Map(project.members.map(({ userId, name }) => [userId, namedPerson(userId, name)]));
    const record = {
      ...project,
      icon: project.icon ?? known?.icon ?? null,
      memoryEnabled: project.memoryEnabled ?? known?.memoryEnabled ?? null,
    };
    const view = projectView(record, project.members, people, active);
    return view && { ...view, counts: this.#counts(id, active) };
  }

  #mirroredRecord(projectId: string): ProjectRecord | undefined {
    try {
      return readMirrorProjects(this.context.readableLocalAccess(), [projectId]).projects[0];
    } catch {
      return undefined;
    }
  }

  #counts(projectId: string, { userId }: ActiveMember): ProjectCounts {
    try {
      const { cache, scope } = this.context.readableLocalAccess();
      const counts = cache.projectCounts({ scope, actorId: userId, projectIds: [projectId] });
      return counts.get(projectId.toLowerCase()) ?? EMPTY_COUNTS;
    } catch (error) {
      if (error instanceof ProductBoundaryError) return EMPTY_COUNTS;
      throw error;
    }
  }
}

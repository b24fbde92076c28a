/*
 * Answers requests about the member's projects by combining the local copy, the cloud and the
 * folders on this device. Reads that the local copy can serve go through `runCachedRead`, the rest
 * through `run`, and both give a `ProductResult`. One `ProjectAccess` is shared by the parts for
 * commands, moves and the build overview, to which most methods delegate. What the cloud returns
 * is reshaped here before it leaves, for instance into named persons and public task statuses.
 */
import { DEFAULT_PROJECT_ICON, parseWorkspaceHandle } from '../../contracts/product-api/projects/values.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import type { Listener } from '../../contracts/values/listeners.ts';
import type {
  ProjectHandoverPreview,
  ProjectWorkspaceLinks,
} from '../../contracts/product-api/projects/members.ts';
import type { ProjectMoveProgress } from '../../contracts/product-api/projects/moves.ts';
import type { ProjectUpgradeReport } from '../../contracts/product-api/projects/upgrade-report.ts';
import type {
  ProjectArchivePreview,
  ProjectMutationValue,
  ProjectView,
} from '../../contracts/product-api/projects/views.ts';
import { MAXIMUM_CACHED_PROJECTS } from '../../local-data/cache.ts';
import { listMirrorProjects, readMirrorProjects } from '../../local-data/records.ts';
import type { DesktopProjectWorkspaces } from '../../projects/folders.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import type { ProjectsRepository } from '../../repositories/projects.ts';
import type { CloudProductContext } from '../context/context.ts';
import { reportCut } from '../context/operation-state.ts';
import { publicTaskStatus } from '../tasks/status.ts';
import { ProjectAccess } from './access.ts';
import { ProjectBuild } from './build/service.ts';
import { ProjectCommands, type ProjectCommand } from './commands.ts';
import { ProjectMoves } from './moves.ts';
import { explained, projectGone } from './refusals.ts';
import { EMPTY_COUNTS, byProjectOrder, namedPerson, projectView } from './views.ts';

interface ProjectServiceOptions {
  readonly context: CloudProductContext;
  readonly cloud: ProjectsRepository;
  /**
   * A function, so the folders are asked for when needed and not when the service is built.
   */
  readonly folders: () => Promise<DesktopProjectWorkspaces>;
  readonly checks: Pick<CollaborationRepository, 'listAutomationChecks'>;
  readonly automationRevision: () => number;
  readonly onAutomationsChanged: () => void;
}

type Path = readonly string[];

/** The member's projects: who is in them, what runs in them, and their folders on this device. */
export class CloudProjectService {
  readonly #context: CloudProductContext;
  readonly #access: ProjectAccess;
  readonly #commands: ProjectCommands;
  readonly #moves: ProjectMoves;
  readonly #build: ProjectBuild;

  constructor(options: ProjectServiceOptions) {
    const { context, checks, automationRevision, onAutomationsChanged } = options;
    // The same access object goes to all three parts below, so they work with one view of the
    // context, the cloud and the folders.
    const access = new ProjectAccess(options);
    this.#context = context;
    this.#access = access;
    this.#commands = new ProjectCommands({ access, onAutomationsChanged });
    this.#moves = new ProjectMoves(access);
    this.#build = new ProjectBuild({ access, checks, automationRevision, onAutomationsChanged });
  }

  /**
   * Works from the local copy, so the list is also available without a network. Members, their
   * names and the task counts are gathered for all projects first and then joined per project.
   */
  listProjects(): Promise<ProductResult<readonly ProjectView[]>> {
    return this.#context.runCachedRead(async () => {
      const active = await this.#context.active();
      const access = this.#context.readableLocalAccess();
      const { scope, cache } = access;
      const { projects, members, memberCounts } = listMirrorProjects(access);
      // Passes on how many projects lie beyond the cache's limit. The difference is zero or
      // negative when all of them fit.
      reportCut(cache.countProjects({ scope, actorId: active.userId }) - MAXIMUM_CACHED_PROJECTS);
      const projectIds = projects.map(({ id }) => id);
      const counts = cache.projectCounts({ scope, actorId: active.userId, projectIds });
      // Somebody who is in several projects occurs here several times. All names are then loaded
      // in one call instead of one per project.
      const everybody = [...members.values()].flat().map(({ userId }) => userId);
      const people = await this.#context.people.loadPeople(active.organizationId, everybody);
      return projects
        .flatMap((project) => {
          const view = projectView(project, members.get(project.id) ?? [], people, active);
          // A project for which no view can be made is left out of the list; `flatMap` drops the
          // empty array.
          if (!view) return [];
          // This map is keyed by lower-case ids, as are the counts below, so the id is lowered
          // before the lookup. Without an entry the members in the view are taken as the full
          // number.
          const memberCount = memberCounts.get(project.id.toLowerCase()) ?? view.members.length;
          // The view may hold fewer members than the project has. With 120 counted and 100 in the
          // view, `memberCount: 120` is added; with equal numbers the field is absent, because
          // spreading false adds nothing.
          const isCut = memberCount > view.members.length;
          return [
            {
              ...view,
              ...(isCut && { memberCount }),
              counts: counts.get(view.id.toLowerCase()) ?? EMPTY_COUNTS,
            },
          ];
        })
        .toSorted(byProjectOrder);
    });
  }

  /** A project that the local copy does not hold yet is read from the cloud. */
  async loadProject(projectId: string): Promise<ProductResult<ProjectView>> {
    // Null in the result means that the local copy was read and has no such project, which is
    // different from a failed read.
    const saved = await this.#context.runCachedRead(async () => {
      const { projects, members } = readMirrorProjects(this.#context.readableLocalAccess(), [projectId]);
      const [project] = projects;
      return project ? this.#access.detail(project, members.get(project.id) ?? []) : null;
    });
    // A failed local read ends here; the cloud is asked only after a successful read that found
    // nothing.
    if (!saved.ok) return saved;
    if (saved.value) return { ok: true, value: saved.value };
    // Needs the cloud, unlike the read above, and so it is a separate run. A project that the
    // cloud does not return either ends as `not_found`.
    return this.#context.run(async () => {
      const { organizationId } = await this.#context.active();
      const found = await this.#access.cloud.loadProject(organizationId, projectId);
      if (!found) throw projectGone();
      return this.#access.detail(found.project, found.members);
    });
  }

  /**
   * Sends a command to the part that carries it out.
   */
  executeProject(command: ProjectCommand): Promise<ProductResult<ProjectMutationValue>> {
    return this.#context.run(() => {
      switch (command.kind) {
        case 'create':
          return this.#commands.create(command);
        case 'link_folder':
          return this.#commands.linkFolder(command);
        case 'move':
          return this.#moves.move(command);
        // Takes the kinds that change an existing project, such as `update`, `set_member`, `leave`
        // and `archive`. A new kind without a case of its own lands here too.
        default:
          return this.#commands.change(command);
      }
    });
  }

  /** For the device, which shares the folders that it recorded before folders were shared. */
  shareProjectFolder(projectId: string): Promise<ProductResult<null>> {
    return this.#context.run(() => this.#commands.shareFolder(projectId));
  }

  /** For the device too: a project of the member alone, for a folder that holds chats from before projects. */
  createFolderProject({
    name,
    workspaceHandleId,
  }: {
    readonly name: string;
    readonly workspaceHandleId: string;
  }) {
    const workspace = {
      kind: 'existing_folder',
      workspaceHandleId: parseWorkspaceHandle(workspaceHandleId),
    } as const;
    // The folder brings only a name, so the other settings start from fixed values: the default
    // icon, memory switched on and no brief.
    const settings = { name, icon: DEFAULT_PROJECT_ICON, memoryEnabled: true, brief: '' };
    // Goes the same way as a creation from the window. The empty member list is what makes it a
    // project of this member alone.
    return this.executeProject({ kind: 'create', ...settings, workspace, members: [] });
  }

  loadProjectFolderLink(projectId: string) {
    return this.#context.run(() => this.#commands.folderLink(projectId));
  }

  previewProjectHandover(projectId: string, userId: string): Promise<ProductResult<ProjectHandoverPreview>> {
    return this.#context.run(async () => {
      // Awaited for its check and not for a value: if it throws, the cloud is never asked for the
      // preview.
      await this.#access.inOrganization(projectId);
      const { tasks, automations } = await explained(this.#access.cloud.previewHandover(projectId, userId));
      return {
        automations,
        tasks: tasks.map((task) => ({
          ...task,
          status: task.status === 'sharing' ? 'not_started' : publicTaskStatus(task.status),
        })),
      };
    });
  }

  previewProjectArchive(projectId: string): Promise<ProductResult<ProjectArchivePreview>> {
    return this.#context.run(async () => {
      await this.#access.inOrganization(projectId);
      const { templates } = await explained(this.#access.cloud.previewArchive(projectId));
      // Picks the three fields by name, so anything else in the cloud's answer stays behind.
      return { templates: templates.map(({ id, title, ownerName }) => ({ id, title, ownerName })) };
    });
  }

  listProjectWorkspaceLinks(projectId: string): Promise<ProductResult<ProjectWorkspaceLinks>> {
    return this.#context.run(async () => {
      await this.#access.inOrganization(projectId);
      const links = await explained(this.#access.cloud.listWorkspaceLinks(projectId));
      // Replaces the separate user id and name by one person value, as the other member lists do.
      return links.map(({ userId, name, role, linkedAt }) => ({
        member: namedPerson(userId, name),
        role,
        linkedAt,
      }));
    });
  }

  /** What became of the member's work when projects came. */
  loadProjectUpgradeReport(): Promise<ProductResult<ProjectUpgradeReport>> {
    return this.#context.run(async () => {
      const active = await this.#context.active();
      const report = await explained(this.#access.cloud.loadUpgradeReport(active.organizationId));
      // Having no report is a valid answer: the result is successful with the value null.
      if (!report) return null;
      // Determined once, then compared with the device ids of every project in the report.
      const here = this.#access.deviceId(active);
      const persons = (people: readonly { readonly userId: string; readonly name: string }[]) =>
        people.map(({ userId, name }) => namedPerson(userId, name));
      // Device ids are taken out of each project and replaced by a number and a flag. With
      // `ownDeviceIds` of ['a', 'b'] on device 'b', the window gets `ownDevices: 2` and
      // `onThisDevice: true`, but neither id.
      return {
        ...report,
        projects: report.projects.map(({ ownDeviceIds, members, ...project }) => ({
          ...project,
          ownDevices: ownDeviceIds.length,
          onThisDevice: ownDeviceIds.includes(here),
          members: persons(members),
        })),
        attention: report.attention.map((item) => ({ ...item, removed: persons(item.removed) })),
      };
    });
  }

  previewProjectMove(projectId: string) {
    return this.#context.run(() => this.#moves.preview(projectId));
  }

  checkProjectMoveDestination(projectId: string, workspaceHandleId: string, entries: readonly string[]) {
    return this.#context.run(() => this.#moves.checkDestination(projectId, workspaceHandleId, entries));
  }

  /**
   * The cancelling itself returns nothing to wait for; null is the value that the result promises
   * for success.
   */
  cancelProjectMove(moveId: string): Promise<ProductResult<null>> {
    return this.#context.run(async () => {
      this.#moves.cancel(moveId);
      return null;
    });
  }

  trashMovedOriginals(projectId: string, entries: readonly string[]): Promise<ProductResult<null>> {
    return this.#context.run(async () => {
      await this.#moves.trashOriginals(projectId, entries);
      return null;
    });
  }

  /**
   * Goes around `run` because it yields no result: the caller gets back the function that ends the
   * subscription.
   */
  subscribeProjectMoveProgress(listener: Listener<ProjectMoveProgress>): () => void {
    return this.#moves.subscribe(listener);
  }

  listProjectAutomations(projectId: string) {
    return this.#context.run(() => this.#build.automations(projectId));
  }

  /** With `fresh` no answer of the cloud serves for longer than a minute. */
  loadBuildOverview(projectId: string, fresh = false) {
    return this.#context.run(() => this.#build.overview(projectId, fresh));
  }

  setBuildList(projectId: string, expectedRevision: number, workflowFamilies: readonly string[]) {
    return this.#context.run(() => this.#build.setList(projectId, expectedRevision, workflowFamilies));
  }

  /**
   * The type of `choice` is taken from the second parameter of `setRunner`, so the two can't drift
   * apart.
   */
  setAutomationRunner(projectId: string, choice: Parameters<ProjectBuild['setRunner']>[1]) {
    return this.#context.run(() => this.#build.setRunner(projectId, choice));
  }

  listProjectFiles(projectId: string, path: Path = []) {
    return this.#context.run(async () => {
      // Yields the project together with the folder functions of this device. The file methods
      // below start the same way, so each of them stops here if the lookup throws.
      const { project, folders } = await this.#access.onDevice(projectId);
      return folders.files.list(project, path);
    });
  }

  searchProjectFiles(projectId: string, query: string) {
    return this.#context.run(async () => {
      const { project, folders } = await this.#access.onDevice(projectId);
      return folders.files.search(project, query);
    });
  }

  openProjectFile(projectId: string, path: Path): Promise<ProductResult<null>> {
    return this.#onFile('open', projectId, path);
  }

  revealProjectFile(projectId: string, path: Path): Promise<ProductResult<null>> {
    return this.#onFile('reveal', projectId, path);
  }

  copyProjectFilePath(projectId: string, path: Path): Promise<ProductResult<null>> {
    return this.#onFile('copyPath', projectId, path);
  }

  /** Stays within the main process; the window never learns where files lie. */
  projectFileLocation(projectId: string, path: Path): Promise<ProductResult<string>> {
    return this.#context.run(async () => {
      // The only file method that hands a location to its caller; `#onFile` acts on the file and
      // returns null.
      const { project, folders } = await this.#access.onDevice(projectId);
      return folders.files.fileLocation(project, path);
    });
  }

  /**
   * Common path of opening, revealing and copying a file's path. The action words are the names of
   * methods on `folders.files`, so a new one needs a method of that name there.
   */
  #onFile(
    action: 'open' | 'reveal' | 'copyPath',
    projectId: string,
    path: Path,
  ): Promise<ProductResult<null>> {
    return this.#context.run(async () => {
      const { project, folders } = await this.#access.onDevice(projectId);
      // Called as a member of `folders.files`, which keeps `this` intact; taking the function out
      // first would lose it.
      await folders.files[action](project, path);
      return null;
    });
  }
}

/*
 * Moves chosen entries, templates and automations of a project into a new one. A move copies the
 * files, shares the destination folder, sends a single cloud command with the move's id as
 * idempotency key, and copies the memory last; the originals stay until `trashOriginals` is
 * called. When the outcome of the command is open, the copy is remembered under the move's id, and
 * a repeat with that id sends again without copying. When the command clearly failed, the copied
 * files are removed.
 */
import { CloudSupabaseError, type CloudErrorCode } from '../../cloud/errors.ts';
import { folderRefusal } from '../../contracts/product-api/projects/refusals.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import type {
  ProjectMoveDestination,
  ProjectMovePreview,
  ProjectMoveProgress,
} from '../../contracts/product-api/projects/moves.ts';
import type { ProjectMutationValue } from '../../contracts/product-api/projects/views.ts';
import type { MoveCopy } from '../../projects/folders.ts';
import type { ProjectCommandResult } from '../../repositories/projects.ts';
import { unavailablePerson } from '../people/display-person.ts';
import type { ProjectAccess, ProjectOnDevice } from './access.ts';
import { folderNot, notCreated, prepareSharedFolder, type ProjectCommandOf } from './commands.ts';
import { explained, translateProjectError } from './refusals.ts';

type MoveCommand = ProjectCommandOf<'move'>;

/** A copy whose command got no clear answer. The project may exist, so the files must stay. */
interface UnansweredCopy {
  readonly copy: MoveCopy;
  /** The templates of the moved automations, which may have left the old project by now. */
  readonly automationTemplates: readonly string[];
}

/** A message for each of 200,000 files would keep the window from showing any. */
const MAX_PROGRESS_STEPS = 500;

/** Failures that leave open whether the command was carried out. */
const UNCLEAR: ReadonlySet<CloudErrorCode> = new Set(['unavailable', 'unauthenticated', 'rate_limited']);

/** Takes a part of a project into a new one: the files first, then everything in the cloud at once. */
export class ProjectMoves {
  readonly #access: ProjectAccess;
  /**
   * Keyed by move id. An entry lasts as long as its run, which bars a second run with the same id
   * and gives `cancel` something to abort.
   */
  readonly #running = new Map<string, AbortController>();
  /**
   * Keyed by move id and held in memory only, so a repeat finds its copy just within the life of
   * this object.
   */
  readonly #unanswered = new Map<string, UnansweredCopy>();
  /** By the project that it left: what the member may now put into the Trash. */
  readonly #lastCopies = new Map<string, MoveCopy>();
  readonly #progress = new ListenerSet<ProjectMoveProgress>();

  constructor(access: ProjectAccess) {
    this.#access = access;
  }

  subscribe(listener: Listener<ProjectMoveProgress>): () => void {
    return this.#progress.add(listener);
  }

  async preview(projectId: string): Promise<ProjectMovePreview> {
    const { active, project, folders } = await this.#access.onDevice(projectId);
    const { cloud, context } = this.#access;
    // The three reads don't depend on each other and run together, and one rejection fails the
    // whole preview. A source folder out of reach is no rejection but null.
    const [source, { templates }, automations] = await explained(
      Promise.all([
        folders.moves.moveSource(project),
        cloud.previewArchive(projectId),
        cloud.listAutomations(projectId),
      ]),
    );
    const owners = [...templates, ...automations].map(({ ownerId }) => ownerId);
    const people = await context.people.loadPeople(active.organizationId, owners);
    const owner = (id: string) => people.get(id) ?? unavailablePerson(id);
    // Null entries mean that the folder could not be read here. The label then comes from the
    // project's record, or from its name if nothing is recorded.
    return {
      entries: source?.entries ?? null,
      folderLabel: source?.label ?? project.workspace?.label ?? project.name,
      templates: templates.map(({ id, title, ownerId }) => ({ id, title, owner: owner(ownerId) })),
      automations: automations.map(({ id, title, ownerId, templateBranchId }) => ({
        id,
        title,
        owner: owner(ownerId),
        templateId: templateBranchId,
      })),
    };
  }

  async checkDestination(
    projectId: string,
    workspaceHandleId: string,
    entries: readonly string[],
  ): Promise<ProjectMoveDestination> {
    const { project, folders } = await this.#access.onDevice(projectId);
    // No project id is passed as an exception, unlike when linking, so the folder of the project
    // being moved counts as taken too.
    this.#access.assertFolderFree(folders, workspaceHandleId);
    return folders.moves.checkMoveDestination(project, workspaceHandleId, entries);
  }

  async move(command: MoveCommand): Promise<ProjectMutationValue> {
    const { moveId } = command;
    // No await lies between this check and the `set` below, so two calls with the same id cannot
    // both get through.
    if (this.#running.has(moveId)) {
      throw new ProductBoundaryError('conflict', 'This move is already running.');
    }
    const running = new AbortController();
    this.#running.set(moveId, running);
    try {
      // The `await` matters: without it the `finally` would drop the entry while the move is still
      // running, and `cancel` would find nothing to abort.
      return await this.#run(command, running.signal);
    } finally {
      this.#running.delete(moveId);
    }
  }

  /**
   * Aborts the move if it is running and forgets a copy kept for it. For a move that has already
   * ended only the second applies, and its files stay at the destination.
   */
  cancel(moveId: string): void {
    this.#running.get(moveId)?.abort();
    this.#unanswered.delete(moveId);
  }

  /**
   * The remembered copy is undefined if no move out of this project has succeeded since this
   * object was made.
   */
  async trashOriginals(projectId: string, entries: readonly string[]): Promise<void> {
    const { project, folders } = await this.#access.onDevice(projectId);
    await folders.moves.trashEntries(project, entries, this.#lastCopies.get(project.id));
  }

  async #run(command: MoveCommand, signal: AbortSignal): Promise<ProjectMutationValue> {
    const place = await this.#access.onDevice(command.projectId);
    const kept = this.#unanswered.get(command.moveId);
    // A kept copy replaces the whole of `#copy`, including the clash check, which would otherwise
    // stumble over the move's own files.
    const source = kept ?? (await this.#copy(command, place, signal));
    const { project } = await this.#send(command, place, source, kept !== undefined, signal);
    // The cloud has answered, so nothing is open any more. The entry goes before the later steps,
    // which may throw.
    this.#unanswered.delete(command.moveId);
    if (!project) throw notCreated();
    // Keyed by the old project, so a later move out of it replaces the copy of an earlier one.
    this.#lastCopies.set(place.project.id, source.copy);
    if (command.memoryEnabled) await copyMemory(command, place, source, project.id);
    return this.#access.committed(project, place.active, { awaitStore: true, set: command });
  }

  async #copy(
    command: MoveCommand,
    { project, folders }: ProjectOnDevice,
    signal: AbortSignal,
  ): Promise<UnansweredCopy> {
    const { moveId, entries, workspace } = command;
    const { workspaceHandleId } = workspace;
    this.#access.assertFolderFree(folders, workspaceHandleId);
    const automations = await explained(this.#access.cloud.listAutomations(command.projectId));
    // Both sides are put in lower case, so a UUID written in capitals still finds its automation.
    const moved = new Set(command.automations.map((id) => id.toLowerCase()));
    const automationTemplates = automations
      .filter(({ id }) => moved.has(id.toLowerCase()))
      .map(({ templateBranchId }) => templateBranchId);
    // Runs before the first file is written. A single clash refuses the whole move.
    const { clashCount } = await folders.moves.checkMoveDestination(project, workspaceHandleId, entries);
    if (clashCount > 0) {
      throw folderRefusal('clash');
    }
    const onProgress = (copied: number, total: number) => {
      // For 200,000 files the step is ceil(200,000 / 500) = 400, so every 400th count is shown.
      // For 3 files it is 1, so each count is. The first test lets the final count through even
      // off the grid: 1,001 files have a step of 3, and 1,001 is no multiple of it. With a total
      // of 0 it also ends the expression before a remainder by zero.
      const isShown = copied === total || copied % Math.ceil(total / MAX_PROGRESS_STEPS) === 0;
      if (isShown) this.#progress.notify({ moveId, copied, total });
    };
    const copy = await folders.moves.copyForMove(project, workspaceHandleId, entries, { signal, onProgress });
    return { copy, automationTemplates };
  }

  async #send(
    command: MoveCommand,
    { active, folders }: ProjectOnDevice,
    source: UnansweredCopy,
    isRepeat: boolean,
    signal: AbortSignal,
  ): Promise<ProjectCommandResult> {
    const { moveId, projectId, expectedRevision, icon, memoryEnabled, brief, members } = command;
    const { organizationId } = active;
    // On a repeat the earlier command may have been carried out, so a failure before sending, such
    // as a folder that can't be prepared, must not delete the files. On a first attempt nothing
    // has been sent yet, so the same failure removes them.
    let mayExist = isRepeat;
    try {
      const name = command.name.trim();
      const prepared = await prepareSharedFolder(folders, active, name, command.workspace);
      if (!prepared) throw folderNot('shared');
      await this.#access.context.assertSameMember(active);
      // The last point at which a cancel stops the command. Once it is sent, the signal is looked
      // at again only if it fails.
      signal.throwIfAborted();
      const { workspace } = prepared;
      const { templates, automations } = command;
      const moved = { organizationId, projectId, expectedRevision, idempotencyKey: moveId };
      const made = { name, icon, memoryEnabled, brief, workspace, members, templates, automations };
      try {
        return await this.#access.cloud.moveToNewProject({ ...moved, ...made });
      } catch (error) {
        // This also overwrites the `true` that a repeat started with: a clear refusal such as
        // `stale_revision` makes it false, and the files are removed. An error of any other type
        // says nothing about the outcome and counts as open.
        mayExist = !(error instanceof CloudSupabaseError) || UNCLEAR.has(error.code);
        throw error;
      }
    } catch (error) {
      if (mayExist) {
        // After a cancelled repeat nobody will ask for the copy again, and its files may be the new project's.
        if (!signal.aborted) this.#unanswered.set(moveId, source);
      } else {
        this.#unanswered.delete(moveId);
        // Awaited before the error goes out, so that a retry which copies anew does not meet these
        // files as clashes.
        await folders.moves.removeMoveCopy(source.copy);
      }
      // Recognised by its exact message, not by its code, so the text here has to match the
      // cloud's word for word.
      if (error instanceof CloudSupabaseError && error.message === 'project_move_items_changed') {
        const message = 'Some templates or automations changed meanwhile. Close this window and try again.';
        throw new ProductBoundaryError('conflict', message);
      }
      return translateProjectError(error);
    }
  }
}

/** The Private project's general facts cover other work, so only what concerns the moved processes leaves it. */
async function copyMemory(
  { templates }: MoveCommand,
  { project, folders }: ProjectOnDevice,
  { copy, automationTemplates }: UnansweredCopy,
  newProjectId: string,
): Promise<void> {
  // A template can be moved itself and also belong to a moved automation, and the set names it
  // once: templates a and b with automation templates b and c give a, b, c.
  const processes = [...new Set([...templates, ...automationTemplates])];
  const sections = project.kind === 'private' ? processes : 'all';
  // The project stands, with or without its memory.
  await folders.moves.copyMoveMemory(project, copy, newProjectId, sections).catch(() => undefined);
}

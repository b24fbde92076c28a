/*
 * Copies chosen entries of a project's folder into another folder, and moves the originals to the
 * Trash in a separate call. Checking and copying both start by resolving the two ends of the move
 * and refusing names that are gone or folders that overlap, then download what is only in the
 * cloud before the entries are gathered. The result of the copy feeds the later steps: its
 * destination tells where memory goes, and the trashing step compares the originals with it. No
 * state of a move is kept here between calls, so the copy repeats the tests of an earlier check.
 */
import { readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import type { ProjectMoveDestination } from '../../contracts/product-api/projects/moves.ts';
import { folderRefusal } from '../../contracts/product-api/projects/refusals.ts';
import { MAX_PROJECT_FILES } from '../../contracts/product-api/projects/values.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { ProjectEntry } from '../../local-data/records.ts';
import { isWithin } from '../../support/contained-path.ts';
import { errorCode } from '../markers/failures.ts';
import { copyMemory } from '../memory/copy.ts';
import { projectMemoryDirectory } from '../memory/layout.ts';
import { isFolder } from '../private/claim.ts';
import type { FolderChoices } from './choices.ts';
import { refuse } from './failures.ts';
import {
  copyMoveEntries,
  isCoveredByCopy,
  removeMoveCopy,
  type CopyOptions,
  type MoveCopy,
} from './move-copy.ts';
import {
  findClashes,
  isMarker,
  isMovableName,
  moveEntries,
  moveItems,
  type MoveEnds,
  type MoveEntry,
} from './move-items.ts';
import { foldersFirst } from './names.ts';
import type { ProjectWorkspacesOptions } from './options.ts';
import type { ProjectRoot, ProjectRoots } from './roots.ts';

const MAX_FOLDER_NAME_LENGTH = 240;

/**
 * The root is kept beside the resolved source because cloud status is looked up by the root's
 * workspace handle, not by a path.
 */
interface Move extends MoveEnds {
  readonly root: ProjectRoot;
}

/** The folder side of "Move to a new project". Originals leave their folder only for the Trash, in a step of its own. */
export class FolderMoves {
  readonly #options: ProjectWorkspacesOptions;
  readonly #roots: ProjectRoots;
  readonly #choices: FolderChoices;

  constructor(options: ProjectWorkspacesOptions, roots: ProjectRoots, choices: FolderChoices) {
    this.#options = options;
    this.#roots = roots;
    this.#choices = choices;
  }

  /** Null when the project has no folder here. */
  async moveSource(project: ProjectEntry) {
    const root = await this.#roots.find(project);
    // The cut comes after sorting, so beyond the limit files are dropped before folders.
    return (
      root && { label: root.label, entries: (await this.#entries(project, root)).slice(0, MAX_PROJECT_FILES) }
    );
  }

  async checkMoveDestination(
    project: ProjectEntry,
    workspaceHandleId: string,
    names: readonly string[],
  ): Promise<ProjectMoveDestination> {
    const ends = await this.#ends(project, workspaceHandleId, names);
    const { destination } = ends;
    try {
      const existingItems = (await readdir(destination)).filter((name) => !isMarker(name)).length;
      // A destination that holds only markers counts as empty. Nothing can clash there, so no
      // cloud files are downloaded merely for the check.
      const items = existingItems === 0 ? [] : await this.#items(project, ends, names);
      // The base name of "/" is empty, so the whole path stands in for it.
      const folderName = cutWhole(path.basename(destination) || destination, MAX_FOLDER_NAME_LENGTH);
      return { folderName, existingItems, ...(await findClashes(items, ends)) };
    } catch (error) {
      throw moveFailure(error);
    }
  }

  async copyForMove(
    project: ProjectEntry,
    workspaceHandleId: string,
    names: readonly string[],
    options: CopyOptions,
  ): Promise<MoveCopy> {
    const { signal } = options;
    const ends = await this.#ends(project, workspaceHandleId, names);
    try {
      // The await keeps a rejection inside this try. Returning the bare promise would bypass the
      // mapping below.
      return await copyMoveEntries(ends, await this.#items(project, ends, names, signal), options);
    } catch (error) {
      // Once the signal is aborted its reason wins over whatever error surfaced, so a cancelled
      // copy is not reported as a failed one.
      throw signal.aborted ? signal.reason : moveFailure(error);
    }
  }

  readonly removeMoveCopy = removeMoveCopy;

  async copyMoveMemory(
    project: ProjectEntry,
    { destination }: Pick<MoveCopy, 'destination'>,
    newProjectId: string,
    sections: 'all' | readonly string[],
  ): Promise<void> {
    const { directory } = await this.#roots.require(project);
    // Memory is found by project id: it is read under the old id in the project's present folder
    // and written for the new id in the destination.
    const from = projectMemoryDirectory(directory, project.id);
    await copyMemory(from, { id: newProjectId, workspace: destination }, sections, this.#options.platform);
  }

  /** Given the move's copy, an entry stays if it holds anything that the copy lacks. */
  async trashEntries(project: ProjectEntry, names: readonly string[], copy?: MoveCopy): Promise<void> {
    const { directory } = await this.#roots.require(project);
    const failed = refuse('notTrashed');
    const entries = await moveEntries(directory, project.kind === 'private').catch(failed);
    const movable = new Set(entries.map(({ name }) => name));
    let isAnyKept = false;
    // Names that are no longer in the folder are skipped, so a repeated call passes over what is
    // already gone. With a, b and c where only b changed since the copy, a and c go to the Trash,
    // b stays, and the refusal comes after the loop. A failure to trash ends the loop at once,
    // with earlier entries already moved.
    for (const name of names.filter((wanted) => movable.has(wanted))) {
      if (copy && !(await isCoveredByCopy(directory, name, copy).catch(failed))) isAnyKept = true;
      else await this.#options.system.trashPath(path.join(directory, name)).catch(failed);
    }
    if (isAnyKept) throw folderRefusal('changedSinceCopy');
  }

  /** In a copy of a cloud folder, also those that are only in the cloud. */
  async #entries(project: ProjectEntry, root: ProjectRoot): Promise<MoveEntry[]> {
    const onDisk = await moveEntries(root.directory, project.kind === 'private').catch(refuse('notHere'));
    // Paths shrink to their top name: "docs/a.txt" gives the folder "docs", "a.txt" gives a file.
    const inCloud = this.#cloudOnly(project, root)
      .map((file): MoveEntry => ({ name: topName(file), kind: file.includes('/') ? 'folder' : 'file' }))
      .filter(({ name }) => isMovableName(name));
    // Later entries replace earlier ones of the same name, so many cloud files in one folder give
    // one entry, and what is on disk decides the kind.
    return [...new Map([...inCloud, ...onDisk].map((entry) => [entry.name, entry])).values()].toSorted(
      foldersFirst,
    );
  }

  async #items(
    project: ProjectEntry,
    { root, source }: Move,
    names: readonly string[],
    signal?: AbortSignal,
  ) {
    const chosen = new Set(names);
    // Choosing "docs" selects all cloud-only files beneath it. They must be on disk before the
    // next step gathers items from the source, or they would be missing from the move.
    const inCloud = this.#cloudOnly(project, root).filter((file) => chosen.has(topName(file)));
    await this.#roots.download(project, inCloud);
    return moveItems(source, names, signal);
  }

  #cloudOnly(project: ProjectEntry, root: ProjectRoot): string[] {
    return this.#roots.copyStatus(project, root)?.cloudOnly.map((file) => file.path) ?? [];
  }

  /**
   * Settles both ends before anything is copied. Access is tested first, so a signed-out member or
   * another organization is refused before the disk is touched.
   */
  async #ends(project: ProjectEntry, workspaceHandleId: string, names: readonly string[]): Promise<Move> {
    const { organizationId } = project;
    const access = this.#roots.access(organizationId);
    const root = await this.#roots.require(project);
    const movable = new Set((await this.#entries(project, root)).map(({ name }) => name));
    if (!names.every((name) => movable.has(name))) throw folderRefusal('gone');
    this.#choices.assertShareable(organizationId, workspaceHandleId);
    // A failed lookup and a path that does not resolve both become null, and are refused alike as
    // unreachable.
    const destination = await this.#options.catalogue
      .resolvePicked({ organizationId, workspaceHandleId })
      .then((directory) => realpath(directory))
      .catch(() => null);
    if (destination === null || !(await isFolder(destination))) {
      throw folderRefusal('unreachable');
    }
    const source = await realpath(root.directory).catch(refuse('notHere'));
    const privateFolder = await this.#choices.privateDirectory(access);
    // Both paths are real ones, so a link cannot hide an overlap. With the source at /work/docs,
    // the destinations /work and /work/docs/new are both refused: in the second the copy would
    // land inside what is being copied.
    if (
      isWithin(source, destination) ||
      isWithin(destination, source) ||
      isWithin(destination, privateFolder)
    ) {
      throw folderRefusal('overlaps');
    }
    return { root, source, destination };
  }
}

/**
 * "docs/sub/a.txt" gives "docs", and a path without a slash gives itself.
 */
function topName(file: string): string {
  return file.split('/', 1)[0] ?? file;
}

/**
 * Refusals raised on the way, such as a failed download, keep their own meaning. EEXIST means that
 * a name is already taken at the destination.
 */
function moveFailure(error: unknown): ProductBoundaryError {
  if (error instanceof ProductBoundaryError) return error;
  if (errorCode(error) === 'EEXIST') {
    return folderRefusal('clash');
  }
  return folderRefusal('notCopied');
}

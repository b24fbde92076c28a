/*
 * Lists and searches a project's folder and hands its entries to the system. Every public method
 * first gets the folder from ProjectRoots: `list` uses `find` and turns a null into an unavailable
 * view, while the others go through `require`. Given names are then resolved to a real location
 * before anything is opened, shown or returned. For a project with a cloud copy, copyStatus names
 * the files that aren't on disk yet; they are merged into listings and searches, and downloaded
 * when an entry is asked for.
 */
import { lstat, readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import type {
  ProjectFileEntry,
  ProjectFileSearchView,
  ProjectFilesView,
} from '../../contracts/product-api/projects/files.ts';
import { folderRefusal } from '../../contracts/product-api/projects/refusals.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { ProjectEntry } from '../../local-data/records.ts';
import { errorCode } from '../markers/failures.ts';
import { hasLaunchableName, isFinderAlias } from '../../support/launchable.ts';
import { isPathMissing } from '../../support/missing-file.ts';
import { assertEntryPath, entryFacts, resolveEntry, type EntryPath, type ResolvedEntry } from './entries.ts';
import { refuse } from './failures.ts';
import { foldersFirst, isEntryName } from './names.ts';
import type { ProjectWorkspacesOptions } from './options.ts';
import type { ProjectRoot, ProjectRoots } from './roots.ts';
import { searchFolder, type CloudOnlyFile } from './search.ts';

const MAX_LISTED_ENTRIES = 1000;

/** What the Files page does in a project's folder. No location ever goes to the window. */
export class ProjectFiles {
  readonly #options: ProjectWorkspacesOptions;
  readonly #roots: ProjectRoots;

  constructor(options: ProjectWorkspacesOptions, roots: ProjectRoots) {
    this.#options = options;
    this.#roots = roots;
  }

  /**
   * A missing project folder is an answer, not an error: the view comes back with `available:
   * false`, whether `find` gives null or the folder disappears before it is read. A missing
   * subfolder throws instead.
   */
  async list(project: ProjectEntry, names: EntryPath): Promise<ProjectFilesView> {
    const root = await this.#roots.find(project);
    const folderLabel = root?.label ?? project.workspace?.label ?? project.name;
    const view = {
      projectId: project.id,
      folderLabel,
      path: names,
      available: false,
      entries: [],
      truncated: false,
    };
    if (root === null) {
      // Recovery concerns the whole folder, so only the top listing asks for it. For a subfolder
      // it stays null, and spreading null adds no field.
      const recovery = names.length === 0 ? await this.#roots.recovery(project) : null;
      return { ...view, ...(recovery && { recovery }) };
    }
    const onDisk = await readEntries(root.directory, names);
    if (onDisk === null) return view;
    const copy = this.#roots.copyStatus(project, root);
    // Sorting comes before the cut, so a long listing keeps its folders and first names. With
    // 1,001 entries the last one is dropped and `truncated` is true; with exactly 1,000 it is
    // false.
    const entries = [...onDisk, ...cloudOnlyEntries(copy?.cloudOnly ?? [], names, onDisk)].toSorted(
      foldersFirst,
    );
    return {
      ...view,
      available: true,
      entries: entries.slice(0, MAX_LISTED_ENTRIES),
      truncated: entries.length > MAX_LISTED_ENTRIES,
      ...(copy && {
        copy: {
          service: copy.service,
          checkedAt: copy.checkedAt === null ? null : new Date(copy.checkedAt).toISOString(),
        },
      }),
    };
  }

  async search(project: ProjectEntry, query: string): Promise<ProjectFileSearchView> {
    const root = await this.#roots.require(project);
    const inCloud = this.#roots.copyStatus(project, root)?.cloudOnly;
    return { projectId: project.id, query, ...(await searchFolder(root.directory, query, inCloud)) };
  }

  async open(project: ProjectEntry, names: EntryPath): Promise<void> {
    const entry = await this.#entryOrTop(project, await this.#roots.require(project), names);
    if (await this.#isProgram(entry, names)) {
      throw folderRefusal('program');
    }
    await this.#open(entry);
  }

  async reveal(project: ProjectEntry, names: EntryPath): Promise<void> {
    const entry = await this.#entryOrTop(project, await this.#roots.require(project), names);
    // An ordinary folder is opened, which shows its content. An application on macOS is a folder
    // too, and opening it would start it, so it is only revealed.
    if (entry.isFolder && !(await this.#isProgram(entry, names))) return this.#open(entry);
    await this.#options.system.revealPath(entry.location).catch(refuse('notShown'));
  }

  /** The path as the member would type it, not where a link leads. */
  async copyPath(project: ProjectEntry, names: EntryPath): Promise<void> {
    const root = await this.#roots.require(project);
    // The result isn't needed. The call is here for its refusals, so that no path is copied for an
    // entry that can't be resolved.
    await this.#entryOrTop(project, root, names);
    await this.#options.system.copyText(path.join(root.directory, ...names)).catch(refuse('pathNotCopied'));
  }

  async fileLocation(project: ProjectEntry, names: EntryPath): Promise<string> {
    // Uses #entry rather than #entryOrTop, so an empty path isn't taken to mean the project's
    // folder.
    const { location, isFolder } = await this.#entry(project, await this.#roots.require(project), names);
    if (isFolder)
      throw new ProductBoundaryError('invalid_argument', 'Choose a file inside the project folder.');
    return location;
  }

  async #entryOrTop(project: ProjectEntry, root: ProjectRoot, names: EntryPath): Promise<ResolvedEntry> {
    return names.length === 0
      ? { location: root.directory, isFolder: true }
      : this.#entry(project, root, names);
  }

  /** A file that is only in the cloud is downloaded first. */
  async #entry(project: ProjectEntry, root: ProjectRoot, names: EntryPath): Promise<ResolvedEntry> {
    // Has to come first: the lines below join the names into a path and a download request as they
    // are, before resolveEntry has looked at them.
    assertEntryPath(names);
    if (this.#roots.copyStatus(project, root)) {
      // lstat doesn't follow links, so a broken link counts as present and starts no download.
      // Success becomes null, and a code other than ENOENT is left for resolveEntry to run into.
      const failure = await lstat(path.join(root.directory, ...names)).then(() => null, errorCode);
      if (failure === 'ENOENT') await this.#roots.download(project, [names.join('/')]);
    }
    return resolveEntry(root.directory, names);
  }

  /** On macOS an application is a folder. */
  async #isProgram({ location, isFolder }: ResolvedEntry, names: EntryPath): Promise<boolean> {
    // Both names count: a link `safe.pdf` to `run.command` is caught by its location, and a link
    // with a launchable name by the name given. For the project's folder itself only the location
    // can tell.
    const isLaunchable = [names.at(-1) ?? '', location].some(hasLaunchableName);
    if (isFolder) return isLaunchable && this.#options.platform === 'darwin';
    return isLaunchable || isFinderAlias(location);
  }

  #open({ location }: ResolvedEntry): Promise<void> {
    return this.#options.system.openPath(location).catch(refuse('notOpened'));
  }
}

/** Null when the project's folder itself is gone. */
async function readEntries(directory: string, names: EntryPath): Promise<ProjectFileEntry[] | null> {
  const isTop = names.length === 0;
  const { location, isFolder } = isTop
    ? { location: directory, isFolder: true }
    : await resolveEntry(directory, names);
  if (!isFolder) throw new ProductBoundaryError('invalid_argument', 'This item is a file, not a folder.');
  // Three outcomes: a folder that exists but can't be read is 'notHere', a subfolder that vanished
  // is 'gone', and a missing top folder becomes null for `list` to report.
  const found = await readdir(location).catch((error: unknown) => {
    if (!isPathMissing(error)) throw folderRefusal('notHere');
    if (!isTop) throw folderRefusal('gone');
    return null;
  });
  if (found === null) return null;
  // Names that aren't valid UTF-8 can decode to the same string, so readdir may give one twice;
  // the Set keeps a single entry.
  const entries = [...new Set(found)].filter(isEntryName).map(async (name) => {
    // stat follows links, so a link to a folder is listed as a folder. An entry that can't be
    // read, such as a broken link, is left out instead of failing the whole listing.
    const facts = await stat(path.join(location, name)).then(entryFacts, () => null);
    return facts ? [{ name, ...facts }] : [];
  });
  return (await Promise.all(entries)).flat();
}

/**
 * Turns cloud paths into entries of one folder. For ['plans'] the prefix is 'plans/', so
 * 'plans/a.md' becomes 'a.md', while 'plans/old/b.md' becomes 'old/b.md' and is left for
 * isEntryName to judge.
 */
function cloudOnlyEntries(
  files: readonly CloudOnlyFile[],
  folder: EntryPath,
  onDisk: readonly ProjectFileEntry[],
): ProjectFileEntry[] {
  const prefix = folder.map((name) => `${name}/`).join('');
  // The entry on disk wins. A file that has come down but is still in the cloud list would
  // otherwise appear twice.
  const listed = new Set(onDisk.map(({ name }) => name));
  return files
    .filter((file) => file.path.startsWith(prefix))
    .map((file) => ({ name: file.path.slice(prefix.length), size: file.size }))
    .filter(({ name }) => isEntryName(name) && !listed.has(name))
    .map((file) => ({ ...file, kind: 'file', modifiedAt: null, cloudOnly: true }));
}

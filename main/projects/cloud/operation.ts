import { rename, rm, utimes } from 'node:fs/promises';
import type { Clock } from '../../support/clock.ts';
import { temporaryBeside } from '../atomic-write.ts';
import { readContent, TIME_RESOLUTION_MS, type CopyFolder, type FileContent } from './copy-folder.ts';
import { isSkipped, joinPath, nameOf, parentOf } from './copy-names.ts';
import type { LocalFile, ProjectCopyItem, ProjectCopyState } from './copy-state.ts';
import type { CloudFolderEntry, CloudFolderRemote } from './remote.ts';

/** Paths inside the copy. */
export interface ProjectCopyOutcome {
  readonly downloaded: string[];
  /** Deleted here, because the cloud no longer has them. */
  readonly removed: string[];
  readonly uploaded: string[];
  /** This computer's versions, sent beside the cloud's. */
  readonly sideBySide: string[];
  /** Deleted here and still in the cloud. */
  readonly notSent: string[];
  readonly failed: string[];
}

export function emptyOutcome(): ProjectCopyOutcome {
  return { downloaded: [], removed: [], uploaded: [], sideBySide: [], notSent: [], failed: [] };
}

/** What one refresh, fetch, upload or eviction works with. */
export interface Operation {
  readonly folder: CopyFolder;
  readonly remote: CloudFolderRemote;
  readonly state: ProjectCopyState;
  /** The most that a cloud folder may hold to be copied. */
  readonly maxItems: number;
  readonly outcome: ProjectCopyOutcome;
  readonly now: Clock;
  readonly signal: AbortSignal | undefined;
}

/** A download that lies beside its place, under a temporary name. */
export interface Download {
  readonly temporary: string;
  readonly content: FileContent;
}

export function itemOf(
  path: string,
  { id, name, folder, size, version, precondition }: CloudFolderEntry,
): ProjectCopyItem {
  return {
    id,
    path,
    ...(name !== nameOf(path) && { cloudName: name }),
    folder,
    size,
    version,
    precondition,
  };
}

export function entryOf({
  id,
  path,
  cloudName: name = nameOf(path),
  folder,
  size,
  version,
  precondition,
}: ProjectCopyItem): CloudFolderEntry {
  return { id, name, folder, size, version, precondition };
}

/** The item of a file whose content here is the entry's. */
export function syncedItem({ now }: Operation, path: string, entry: CloudFolderEntry, content: FileContent) {
  const local: LocalFile = { ...content, version: entry.version, usedAt: now() };
  return { ...itemOf(path, entry), local };
}

/** One file's failure is reported and the operation goes on; a cancellation ends it. */
export async function attempt({ outcome, signal }: Operation, path: string, work: () => Promise<void>) {
  signal?.throwIfAborted();
  try {
    await work();
    return true;
  } catch {
    signal?.throwIfAborted();
    outcome.failed.push(path);
    return false;
  }
}

/**
 * A cloud folder's entries by their names here, which may have another case. Of several with one name the first counts,
 * unless the copy already holds another.
 */
export async function listChildren({ remote, state, signal }: Operation, folder: string, folderId: string) {
  const children = (await remote.children(folderId, signal)).filter(({ name }) => !isSkipped(folder, name));
  const inCloud = new Set(children.map(({ name }) => name));
  const entries = new Map<string, CloudFolderEntry>();
  for (const entry of children) {
    const known = nameOf(state.alike(joinPath(folder, entry.name))?.path ?? '');
    const name = known === '' || inCloud.has(known) ? entry.name : known;
    if (!entries.has(name) || state.get(joinPath(folder, name))?.id === entry.id) entries.set(name, entry);
  }
  return entries;
}

export async function withDownload(
  { folder, remote, signal }: Operation,
  path: string,
  entry: CloudFolderEntry,
  handle: (download: Download) => Promise<void>,
): Promise<void> {
  await folder.ensureFolder(parentOf(path));
  const temporary = temporaryBeside(await folder.locate(path));
  try {
    await remote.download(entry, temporary, signal);
    // Dated back, so that even an immediate edit gives the file another time.
    const time = new Date(Date.now() - 2 * TIME_RESOLUTION_MS);
    await utimes(temporary, time, time);
    await handle({ temporary, content: await readContent(temporary) });
  } finally {
    await rm(temporary, { force: true });
  }
}

/** Puts a download in place, unless the file there has changed or appeared meanwhile. True when it did. */
export async function install(
  operation: Operation,
  path: string,
  entry: CloudFolderEntry,
  download: Download,
) {
  const { folder, state } = operation;
  const before = state.get(path) ?? itemOf(path, entry);
  const after = syncedItem(operation, path, entry, download.content);
  const file = await folder.locate(path);
  let result = before;
  state.commit({ ...before, pending: after.local });
  try {
    if (!(await (before.local ? folder.isUnchanged(path, before.local) : folder.isFree(path)))) return false;
    await rename(download.temporary, file);
    result = after;
    return true;
  } finally {
    state.commit(result);
  }
}

export function downloadFile(operation: Operation, path: string, entry: CloudFolderEntry) {
  return attempt(operation, path, () =>
    withDownload(operation, path, entry, async (download) => {
      if (await install(operation, path, entry, download)) operation.outcome.downloaded.push(path);
    }),
  );
}

/** Settles the swaps that a crash has cut short. */
export async function recoverPending({ folder, state }: Pick<Operation, 'folder' | 'state'>): Promise<void> {
  for (const item of state.items) {
    if (!item.pending) continue;
    const { pending, ...before } = item;
    const { removedHere: _removed, ...present } = before;
    state.set((await folder.isUnchanged(item.path, pending)) ? { ...present, local: pending } : before);
  }
}

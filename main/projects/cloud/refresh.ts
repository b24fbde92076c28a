import { rm } from 'node:fs/promises';
import { isBelowAny, isChatContext, joinPath, nameOf, parentOf } from './copy-names.ts';
import type { ProjectCopyItem } from './copy-state.ts';
import { attempt, downloadFile, itemOf, listChildren, type Operation } from './operation.ts';
import type { CloudFolderEntry } from './remote.ts';

/**
 * Takes the cloud's changes. A file that was changed here is never overwritten or deleted. A project up to
 * `wholeProjectBytes` is downloaded whole; of a larger one, files come on demand.
 */
export async function refresh(operation: Operation, wholeProjectBytes: number): Promise<void> {
  const { folder, state } = operation;
  const listing = await listCloudFolder(operation);
  state.save();
  state.markListed();
  // Removals come first, since a folder may have taken a file's name.
  for (const item of state.items) {
    if (listing.get(item.path)?.folder !== item.folder) await remove(operation, item);
  }
  let bytes = 0;
  for (const entry of listing.values()) bytes += entry.folder ? 0 : entry.size;
  const isWhole = bytes <= wholeProjectBytes;
  const blocked: string[] = [];
  for (const [path, entry] of listing) {
    if (isBelowAny(path, blocked)) continue;
    if (entry.folder) {
      // One that the member has deleted comes back only with a file.
      const isDeletedHere = state.get(path) !== undefined && (await folder.isFree(path));
      if (isDeletedHere || (await attempt(operation, path, () => folder.ensureFolder(path))))
        record(operation, path, entry);
      else blocked.push(path);
      continue;
    }
    const { local, removedHere } = record(operation, path, entry);
    if (local) {
      const isOutdated = local.version !== entry.version && (await folder.isUnchanged(path, local));
      if (isOutdated) await downloadFile(operation, path, entry);
    } else if (removedHere === undefined && (isWhole || isChatContext(path, entry.size))) {
      if (await folder.isFree(path)) await downloadFile(operation, path, entry);
    }
  }
}

/** Every entry by its path, breadth first. */
async function listCloudFolder(operation: Operation) {
  const listing = new Map<string, CloudFolderEntry>();
  const folders = [{ path: '', id: operation.remote.rootId }];
  for (const folder of folders) {
    operation.signal?.throwIfAborted();
    for (const [name, entry] of await listChildren(operation, folder.path, folder.id)) {
      const path = await followSpelling(operation, joinPath(folder.path, name), entry);
      listing.set(path, entry);
      if (entry.folder) folders.push({ path, id: entry.id });
    }
    if (listing.size > operation.maxItems) throw new Error('The project folder has too many items to copy');
  }
  return listing;
}

/** Takes over a colleague's change of case. The member's own stays, as the cloud's name cannot be changed from here. */
async function followSpelling({ folder, state }: Operation, path: string, entry: CloudFolderEntry) {
  const item = state.get(path);
  if (!item || isNamedAs(item, entry) || entry.name === nameOf(path)) return path;
  try {
    await folder.respell(path, entry.name);
  } catch {
    return path;
  }
  state.rename(item, entry.name);
  return joinPath(parentOf(path), entry.name);
}

const isNamedAs = ({ path, cloudName = nameOf(path) }: ProjectCopyItem, entry: CloudFolderEntry) =>
  cloudName === entry.name;

/** Brings an item up to date with what the cloud says of it, and keeps what this computer knows. */
function record({ state }: Operation, path: string, entry: CloudFolderEntry): ProjectCopyItem {
  const old = state.get(path);
  const isSameFile = old?.id === entry.id;
  const isSameVersion = old?.version === entry.version && old.precondition === entry.precondition;
  if (isSameFile && isSameVersion && isNamedAs(old, entry)) return old;
  const item = {
    ...itemOf(path, entry),
    // Another file under the same name counts its versions from the start.
    ...(old?.local && { local: isSameFile ? old.local : { ...old.local, version: '' } }),
    ...(isSameFile && old.removedHere === entry.version && { removedHere: entry.version }),
  };
  state.set(item);
  return item;
}

async function remove(operation: Operation, { path, local }: ProjectCopyItem): Promise<void> {
  const { folder, state, outcome } = operation;
  await attempt(operation, path, async () => {
    if (local && (await folder.isUnchanged(path, local))) {
      await rm(await folder.locate(path));
      outcome.removed.push(path);
    }
    state.delete(path);
  });
}

/*
 * Compares the project folder with the stored state and sends the differences to the cloud, one
 * file after another. `upload` walks the folder, follows changes of case, and hands each file that
 * looks changed to a `Sender`, which creates, replaces or reconciles it by what the cloud lists
 * now. The `Sender` shares one listing per cloud folder among the files of a pass, so whatever it
 * creates must be entered there too. Files that are gone from here are just marked in the state,
 * after the sending.
 */
import { rename } from 'node:fs/promises';
import { looksUnchanged, readContent, type FileContent } from './copy-folder.ts';
import { foldedName, isBelowAny, joinPath, nameOf, parentOf, sideBySideNames } from './copy-names.ts';
import {
  attempt,
  install,
  itemOf,
  listChildren,
  syncedItem,
  withDownload,
  type Download,
  type Operation,
} from './operation.ts';
import type { CloudFolderEntry } from './remote.ts';
import { CloudFolderChangedError } from './tool-results.ts';

interface CloudFolder {
  readonly id: string;
  readonly entries: Map<string, CloudFolderEntry>;
}

/** Sends this computer's changes. Nothing is ever deleted in the cloud, or overwritten unless this copy had it. */
export async function upload(operation: Operation): Promise<void> {
  const { folder, state, outcome, signal } = operation;
  const { files, folders, unreadable, misnamed } = await folder.walk(signal);
  outcome.failed.push(...misnamed);
  for (const path of [...folders, ...files.keys()]) {
    // If the state has `Plan.txt` and the disk just `plan.txt`, the item takes the new spelling;
    // otherwise the file would count as one new and one deleted. If both spellings are on disk,
    // they stay two files.
    const known = state.get(path) ? undefined : state.alike(path);
    if (known && !folders.has(known.path) && !files.has(known.path)) state.rename(known, nameOf(path));
  }
  state.save();
  // Settled before anything is sent: a file that `#keepBoth` sets aside gets an item with `local`
  // but is not in `files`, and would count as deleted here. What lies below an unreadable folder
  // is unknown, not gone.
  const gone = state.items.filter(
    ({ path, local }) => local && !files.has(path) && !isBelowAny(path, unreadable),
  );
  const sender = new Sender(operation);
  for (const [path, facts] of files) {
    const local = state.get(path)?.local;
    if (!local || !looksUnchanged(facts, local)) await attempt(operation, path, () => sender.send(path));
  }
  for (const { local, ...item } of gone) {
    // Notes which version was deleted. `refresh` keeps the mark while the cloud still has that
    // version and drops it for a newer one, which may then come down again.
    state.set({ ...item, removedHere: local?.version ?? item.version });
    outcome.notSent.push(item.path);
  }
}

/** Looks at a cloud folder before it writes there: the stored state may be minutes old, or have missed a killed pass. */
class Sender {
  readonly #operation: Operation;
  readonly #folders = new Map<string, Promise<CloudFolder>>();

  constructor(operation: Operation) {
    this.#operation = operation;
  }

  async send(path: string): Promise<void> {
    const { folder, state, outcome } = this.#operation;
    // Taken before the transfer, so that an edit made during it still counts as a change afterwards.
    const content = await readContent(await folder.locate(path));
    const item = state.get(path);
    // The file was touched but its content is the same, so nothing is sent. Storing the new facts
    // spares the next pass from reading it again.
    if (item?.local?.sha256 === content.sha256) {
      if (item.local.mtimeMs !== content.mtimeMs)
        state.set({ ...item, local: { ...item.local, ...content } });
      return;
    }
    const entry = (await this.#cloudFolder(parentOf(path))).entries.get(nameOf(path));
    if (!entry) {
      await this.#create(path, content);
      outcome.uploaded.push(path);
      return;
    }
    if (entry.folder) throw new Error('The cloud has a folder of that name.');
    // A replace without a look at the cloud's content needs the very version that this copy last
    // had. If the copy has version 3 and the cloud lists 4, the contents are compared first.
    const isBasedOnCloud = item?.id === entry.id && item.local?.version === entry.version;
    if (!isBasedOnCloud) return this.#reconcile(path, entry, content);
    await this.#replace(path, entry, content).catch(async (error: unknown) => {
      if (!(error instanceof CloudFolderChangedError)) throw error;
      // The shared listing is outdated now, and its entry carries the refused precondition, so the
      // folder is listed again.
      this.#folders.delete(parentOf(path));
      const newer = (await this.#cloudFolder(parentOf(path))).entries.get(nameOf(path));
      if (!newer || newer.folder) throw error;
      await this.#reconcile(path, newer, content);
    });
  }

  /** The versions disagree. Only the contents can tell whether that is a conflict. */
  #reconcile(path: string, entry: CloudFolderEntry, content: FileContent): Promise<void> {
    const operation = this.#operation;
    const { state } = operation;
    return withDownload(operation, path, entry, async (theirs) => {
      // Equal contents need just a record. If the cloud still has the content that this copy last
      // synced, its version moved without an edit, and ours may replace it. Otherwise both sides
      // changed.
      if (theirs.content.sha256 === content.sha256) state.commit(syncedItem(operation, path, entry, content));
      else if (theirs.content.sha256 === state.get(path)?.local?.sha256)
        await this.#replace(path, entry, content);
      else await this.#keepBoth(path, entry, theirs);
    });
  }

  /** Cut short at any point, this leaves what the next pass can finish. */
  async #keepBoth(path: string, entry: CloudFolderEntry, theirs: Download): Promise<void> {
    const { folder, state, outcome } = this.#operation;
    const aside = await this.#freePathBeside(path);
    const file = await folder.locate(aside);
    // This item has no `local`, so if the pass ends after the rename, the empty path counts as
    // cloud-only and not as deleted by the member.
    state.commit(itemOf(path, entry));
    await rename(await folder.locate(path), file);
    // The member must be told of the rename, even if the upload fails.
    outcome.sideBySide.push(aside);
    await install(this.#operation, path, entry, theirs);
    await attempt(this.#operation, aside, async () => this.#create(aside, await readContent(file)));
  }

  async #freePathBeside(path: string): Promise<string> {
    const { folder, state, now } = this.#operation;
    const { entries } = await this.#cloudFolder(parentOf(path));
    // A name must be free in the cloud, in the state and on disk. Names are compared folded, so
    // one that differs merely in case is taken.
    const inCloud = new Set([...entries.keys()].map(foldedName));
    for (const name of sideBySideNames(nameOf(path), now())) {
      const aside = joinPath(parentOf(path), name);
      if (!inCloud.has(foldedName(name)) && !state.alike(aside) && (await folder.isFree(aside))) return aside;
    }
    throw new Error('No name is free beside the file.');
  }

  async #replace(path: string, entry: CloudFolderEntry, content: FileContent): Promise<void> {
    const { folder, remote, state, outcome, signal } = this.#operation;
    const replaced = await remote.replace(entry, await folder.locate(path), signal);
    state.commit(syncedItem(this.#operation, path, replaced, content));
    outcome.uploaded.push(path);
  }

  async #create(path: string, content: FileContent): Promise<void> {
    const { folder, remote, state, signal } = this.#operation;
    const { id, entries } = await this.#cloudFolder(parentOf(path));
    this.#assertRoom();
    const created = await remote.create(id, await folder.locate(path), nameOf(path), signal);
    // Later files of this pass, and the search for a free name, must see that the name is taken.
    entries.set(created.name, created);
    state.commit(syncedItem(this.#operation, path, created, content));
  }

  /** One item more than can be listed, and nobody's copy would get anything from the cloud any longer. */
  #assertRoom(): void {
    const { state, maxItems } = this.#operation;
    if (state.size >= maxItems) throw new Error('The project folder holds as much as can be copied.');
  }

  /** Listed once for each upload, and created if the cloud lacks it. */
  #cloudFolder(path: string): Promise<CloudFolder> {
    // The promise is stored, not its result, so callers that come while the listing is under way
    // share it.
    const found = this.#folders.get(path) ?? this.#open(path);
    this.#folders.set(path, found);
    return found;
  }

  async #open(path: string): Promise<CloudFolder> {
    const { remote, state, signal } = this.#operation;
    let id = remote.rootId;
    if (path !== '') {
      // Works upwards: for `a/b` it opens `a` first, which opens the root, and each missing level
      // is created below its parent.
      const parent = await this.#cloudFolder(parentOf(path));
      let entry = parent.entries.get(nameOf(path));
      if (!entry) {
        this.#assertRoom();
        entry = await remote.createFolder(parent.id, nameOf(path), signal);
        parent.entries.set(entry.name, entry);
      }
      if (!entry.folder) throw new Error('The cloud has a file of that name.');
      if (!state.get(path)) state.set(itemOf(path, entry));
      id = entry.id;
    }
    return { id, entries: await listChildren(this.#operation, path, id) };
  }
}

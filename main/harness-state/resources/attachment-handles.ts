/*
 * Keeps a table in memory from opaque handles to local files, so that callers can name a file
 * without its path. Entries come from files that the member chose, from files that an agent or a
 * link names, and from copies in the durable store; the origin decides how an entry is checked,
 * released and evicted. Two indexes lead from organization and path back to the handle, so a file
 * met again can keep the one it has. Each entry belongs to one organization and one account, and a
 * lookup by handle checks both. Resolving goes to the disk once more before a path is given out.
 */
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type { OpaqueAttachmentHandleId } from '../../contracts/harness/identifiers.ts';
import type { PrivateAttachment, PublicAttachment } from '../../contracts/harness/private-records.ts';
import type { DurableAttachment, DurableChatAttachmentStore } from '../durable/store.ts';
import { inspectPath, parseDisplayName, parseId, parseMimeType, type LocalFile } from './local-files.ts';
import { FOLDER_MIME_TYPE, outputMimeType } from './media-types.ts';
import { HarnessResourceRegistryError } from './registry-error.ts';

const MAX_REGISTRY_ENTRIES = 10_000;
export const MAX_SELECTED_ATTACHMENTS = 20;

export interface InputAttachmentFile {
  readonly organizationId: string;
  readonly path: string;
  readonly mimeType: string;
  readonly displayName?: string;
}

export interface AttachmentHandle {
  readonly organizationId: string;
  readonly attachmentHandleId: string;
}

export interface AttachmentRelease {
  readonly organizationId: string;
  readonly attachmentHandleIds: readonly string[];
}

/** Files that the system names follow their changes; the others stand for the bytes that the member chose. */
export type OutputOrigin = 'local-file-link' | 'agent-file-reference';
export type AttachmentOrigin = OutputOrigin | 'selected-attachment' | 'retained-attachment';

/**
 * Entries are replaced and not changed in place: an update puts a copy under the same handle. An
 * entry obtained before an await may therefore be out of date after it.
 */
export interface AttachmentEntry extends Readonly<PublicAttachment>, LocalFile {
  readonly accountId: string;
  readonly organizationId: string;
  readonly origin: AttachmentOrigin;
  /** Where the member chose it. It stays known once the handle stands for a durable copy. */
  readonly selectedSourcePath?: string | undefined;
  readonly previewSource?: DurableAttachment['previewSource'];
  /**
   * Grows by one each time `registerInputs` gives the handle out and falls by one on release.
   * Outputs start at 1 and stay there, since `releaseInputs` refuses them.
   */
  readonly referenceCount: number;
}

const refusal = (code: HarnessResourceRegistryError['code']) => new HarnessResourceRegistryError(code);
/**
 * A path cannot contain NUL, so the last NUL in a key marks where the path begins and two
 * different pairs cannot share a key.
 */
const indexKey = (organizationId: string, place: string) => `${organizationId}\0${place}`;

/** Knows which local file stands behind which handle. */
export class AttachmentHandles {
  readonly #store: DurableChatAttachmentStore;
  readonly #capacity: number;
  /** The oldest first. */
  readonly #entries = new Map<string, AttachmentEntry>();
  /** The handle under which a file was chosen last. */
  readonly #inputHandles = new Map<string, string>();
  /**
   * Apart from the chosen files, because a file that was both chosen and named by an agent has two
   * handles, which follow different rules when it changes.
   */
  readonly #outputHandles = new Map<string, string>();

  constructor(store: DurableChatAttachmentStore, capacity = MAX_REGISTRY_ENTRIES) {
    this.#store = store;
    this.#capacity = capacity;
  }

  /** Gives handles to files that the member chose: to all of them, or to none. */
  async registerInputs(files: readonly InputAttachmentFile[]): Promise<readonly PublicAttachment[]> {
    if (files.length < 1 || files.length > MAX_SELECTED_ATTACHMENTS) throw refusal('invalid_resource');
    // The only wait in this method. What follows runs in one go, so no other call can change the
    // table between the checks and the puts.
    const inputs = await Promise.all(files.map((file) => this.#inspect(file)));
    // Duplicates are judged by canonical path: two inputs that inspection leads to the same file
    // refuse the whole selection, even if their given paths differ.
    const keys = new Set(inputs.map((input) => indexKey(input.organizationId, input.canonicalPath)));
    if (keys.size !== inputs.length) throw refusal('invalid_resource');
    // The account was read before the disk was inspected, and another may have become current
    // since.
    for (const input of inputs) this.assertAccount(input);
    const known = inputs.map((input) => {
      const entry = this.#indexed(this.#inputHandles, input);
      // A file that changed, or that is named otherwise, leaves whoever holds its old handle alone.
      return entry && IDENTIFYING.every((field) => entry[field] === input[field]) ? entry : null;
    });
    // Only files without a reusable entry need room. With a capacity of 10,000, 9,998 entries and
    // five files of which two are known, three are needed and one output gives way. A refusal
    // comes before the first put, which keeps the promise of all or none.
    this.#makeRoom(known.filter((entry) => entry === null).length);
    return Object.freeze(
      inputs.map((input, index) => {
        // A known entry keeps its handle and goes from, say, 1 to 2 holders; a new one goes from 0
        // to 1 in the put below.
        const entry = known[index] ?? { ...input, attachmentHandleId: newHandle(), referenceCount: 0 };
        // If the path led to an older handle whose file has changed, it now leads to the new one.
        // The older entry stays in the table until it is released.
        this.#inputHandles.set(indexKey(entry.organizationId, entry.canonicalPath), entry.attachmentHandleId);
        return publicAttachment(this.#put({ ...entry, referenceCount: entry.referenceCount + 1 }));
      }),
    );
  }

  /** Returns the handles that nobody holds any more. */
  releaseInputs({ organizationId, attachmentHandleIds: handles }: AttachmentRelease): readonly string[] {
    // A set smaller than the list means that a handle is named twice, which would otherwise
    // release it twice.
    const { size } = new Set(handles);
    if (size < 1 || size > MAX_SELECTED_ATTACHMENTS || size !== handles.length) {
      throw refusal('invalid_resource');
    }
    // Looks up all handles before it releases one, so an unknown handle, or one of another
    // account, leaves the counts as they were.
    const entries = handles.map((attachmentHandleId) =>
      this.registered({ organizationId, attachmentHandleId }),
    );
    if (entries.some(isOutput)) throw refusal('invalid_resource');
    return entries.flatMap((entry) => {
      // The last release removes a chosen file and reports its handle: from a count of 2, the
      // first release leaves 1 and returns nothing, the second forgets the entry. A retained
      // attachment stays at 0, as its handle still stands for the stored copy.
      if (entry.referenceCount <= 1 && entry.origin === 'selected-attachment') {
        this.forget(entry.attachmentHandleId);
        return [entry.attachmentHandleId];
      }
      this.#put({ ...entry, referenceCount: Math.max(0, entry.referenceCount - 1) });
      return [];
    });
  }

  /** One handle for each file that an agent or a link names; null when a file became a folder or the reverse. */
  registerOutput(organizationId: string, file: LocalFile, origin: OutputOrigin): AttachmentEntry | null {
    const accountId = this.#store.accountId(organizationId);
    const known = this.#indexed(this.#outputHandles, { organizationId, ...file });
    // Under the same account the handle stays and takes over the new size and identity. An entry
    // of another account is left as it is; the path's index then moves to a new handle below.
    if (known?.accountId === accountId) {
      return known.isFolder === file.isFolder ? this.#put({ ...known, ...file }) : null;
    }
    const displayName = parseDisplayName(path.basename(file.canonicalPath));
    const mimeType = file.isFolder ? FOLDER_MIME_TYPE : outputMimeType(displayName);
    // Comes before the index is written: if there is no room, this throws, and the index would
    // otherwise name a handle without an entry.
    this.#makeRoom(1);
    const attachmentHandleId = newHandle();
    this.#outputHandles.set(indexKey(organizationId, file.canonicalPath), attachmentHandleId);
    const facts = { ...file, attachmentHandleId, displayName, mimeType };
    return this.#put({ ...facts, accountId, organizationId, origin, referenceCount: 1 });
  }

  /** From now on the handle stands for the store's copy; choosing the same file again makes a new one. */
  restore(organizationId: string, durable: DurableAttachment): AttachmentEntry {
    const { attachmentHandleId, accountId, displayName, mimeType, byteSize, canonicalPath } = durable;
    this.assertAccount({ organizationId, accountId });
    const previous = this.#entries.get(attachmentHandleId);
    // The index can only be cleared while the old entry still tells the old path. Replacing an
    // entry needs no room, so only a new handle asks for it.
    if (previous) this.#unindex(previous);
    else this.#makeRoom(1);
    // Writes no index, so a stored copy is found by its handle alone. The holders of a replaced
    // entry are carried over and can still release it; a handle new to this run starts at 0. The
    // path of the original choice is kept only if the old entry belonged to the same account.
    return this.#put({
      attachmentHandleId,
      accountId,
      organizationId,
      displayName,
      mimeType,
      byteSize,
      canonicalPath,
      fileIdentity: durable.fileIdentity,
      isFolder: false,
      origin: 'retained-attachment',
      previewSource: durable.previewSource,
      selectedSourcePath: previous?.accountId === accountId ? previous.selectedSourcePath : undefined,
      referenceCount: previous?.referenceCount ?? 0,
    });
  }

  /** The entry behind a handle, checked against the disk. */
  async resolve(handle: AttachmentHandle, allow: 'files' | 'files-and-folders'): Promise<AttachmentEntry> {
    const entry = await this.#load(handle);
    if (entry.isFolder && allow === 'files') throw refusal('invalid_resource');
    const now = await inspectPath(entry.canonicalPath, entry.isFolder ? 'folder' : 'file');
    // Looked up again because the entry may have been released or the account changed during the
    // inspection; either makes this throw.
    const current = this.registered(handle);
    if (now.canonicalPath !== entry.canonicalPath) throw refusal('invalid_resource');
    // An output follows its file, so a rewritten file is accepted and its new size and identity
    // are stored.
    if (isOutput(current)) return this.#put({ ...current, ...now });
    // A chosen or retained file must still be the one that was registered. Another file put at the
    // same path has a different identity and is refused.
    if (now.fileIdentity !== entry.fileIdentity) throw refusal('invalid_resource');
    return entry;
  }

  /** The entry as this run knows it, without a look at the disk. */
  registered({ organizationId, attachmentHandleId }: AttachmentHandle): AttachmentEntry {
    // An unknown handle is `not_found`; one of another organization or account is
    // `permission_denied`.
    const entry = this.#entries.get(attachmentHandleId);
    if (!entry) throw refusal('not_found');
    if (entry.organizationId !== parseId(organizationId)) throw refusal('permission_denied');
    this.assertAccount(entry);
    return entry;
  }

  /** The entries of the member who works in the organization now. */
  ownEntries(organizationId: string): AttachmentEntry[] {
    const accountId = this.#store.accountId(organizationId);
    return [...this.#entries.values()].filter(
      (entry) => entry.organizationId === organizationId && entry.accountId === accountId,
    );
  }

  /**
   * Compares with the account that the store names at this moment, so an entry that passed before
   * fails once another account is current.
   */
  assertAccount({ organizationId, accountId }: Pick<AttachmentEntry, 'organizationId' | 'accountId'>): void {
    if (this.#store.accountId(organizationId) !== accountId) throw refusal('permission_denied');
  }

  forget(attachmentHandleId: string): void {
    const entry = this.#entries.get(attachmentHandleId);
    if (entry) this.#unindex(entry);
    this.#entries.delete(attachmentHandleId);
  }

  clear(organizationId: string): void {
    // A Map's iterator copes with the removal of the entry it has just visited, so no copy of the
    // values is needed.
    for (const entry of this.#entries.values()) {
      if (entry.organizationId === organizationId) this.forget(entry.attachmentHandleId);
    }
  }

  /** A handle that this run has not seen may stand for a durable copy. */
  async #load(handle: AttachmentHandle): Promise<AttachmentEntry> {
    const { attachmentHandleId } = handle;
    const known = this.#entries.has(attachmentHandleId) ? this.registered(handle) : null;
    // A retained attachment is read from the store each time, so a copy that has gone there is
    // noticed even if this run still has an entry.
    if (known && known.origin !== 'retained-attachment') return known;
    const organizationId = parseId(handle.organizationId);
    const durable = await this.#store.load({ organizationId, attachmentHandleId });
    if (durable) return this.restore(organizationId, durable);
    // Drops the entry left over from an earlier load. For a handle that was not in the table this
    // does nothing.
    this.forget(attachmentHandleId);
    throw refusal('not_found');
  }

  async #inspect(file: InputAttachmentFile) {
    const organizationId = parseId(file.organizationId);
    // Read before the wait for the disk, so that `registerInputs` can tell afterwards whether the
    // account is still the same.
    const accountId = this.#store.accountId(organizationId);
    const local = await inspectPath(file.path, 'file');
    const displayName = parseDisplayName(file.displayName ?? path.basename(local.canonicalPath));
    // Without a given name, the type is parsed with the name in the chosen path, while the display
    // name comes from the canonical path. The two differ when inspection ends at a file of another
    // name.
    return {
      ...local,
      accountId,
      organizationId,
      displayName,
      mimeType: parseMimeType(file.mimeType, file.displayName ?? path.basename(file.path)),
      origin: 'selected-attachment' as const,
      selectedSourcePath: local.canonicalPath,
    };
  }

  /** Only outputs give way: reading their message again brings them back. */
  #makeRoom(needed: number): void {
    // Entries of all origins count. With a capacity of 3, three entries and one more needed, the
    // excess is 1.
    const excess = this.#entries.size + needed - this.#capacity;
    if (excess <= 0) return;
    const oldest = this.#entries.values().filter(isOutput).take(excess).toArray();
    // Checked before anything is forgotten, so a refusal evicts nothing.
    if (oldest.length < excess) throw refusal('capacity_exceeded');
    for (const { attachmentHandleId } of oldest) this.forget(attachmentHandleId);
  }

  #put(entry: AttachmentEntry): AttachmentEntry {
    // Setting a key that exists keeps its place in the Map. An entry's age therefore counts from
    // its first registration, and refreshing an output does not save it from eviction.
    this.#entries.set(entry.attachmentHandleId, entry);
    return entry;
  }

  #indexed(index: Map<string, string>, file: Pick<AttachmentEntry, 'organizationId' | 'canonicalPath'>) {
    return this.#entries.get(index.get(indexKey(file.organizationId, file.canonicalPath)) ?? '');
  }

  #unindex(entry: AttachmentEntry): void {
    const index = isOutput(entry) ? this.#outputHandles : this.#inputHandles;
    const key = indexKey(entry.organizationId, entry.canonicalPath);
    // The path may already lead to a newer handle, which must survive the removal of the older
    // entry.
    if (index.get(key) === entry.attachmentHandleId) index.delete(key);
  }
}

/**
 * Organization and path are matched by the index already; these four must agree as well before a
 * handle is reused. The same file chosen under another display name gets a handle of its own.
 */
const IDENTIFYING = ['accountId', 'fileIdentity', 'mimeType', 'displayName'] as const;

function newHandle(): OpaqueAttachmentHandleId {
  return `attachment_${randomUUID().replaceAll('-', '')}` as OpaqueAttachmentHandleId;
}

export function isOutput({ origin }: AttachmentEntry): boolean {
  return origin === 'local-file-link' || origin === 'agent-file-reference';
}

/**
 * Picks the fields by name, so that path, account and origin do not leave with the entry.
 */
export function publicAttachment(entry: AttachmentEntry): PublicAttachment {
  const { attachmentHandleId, mimeType, displayName, byteSize } = entry;
  return Object.freeze({ attachmentHandleId, mimeType, displayName, byteSize });
}

/**
 * The counterpart for receivers that open the file: it carries the path as a file URL, in which
 * characters such as spaces are escaped.
 */
export function privateAttachment(entry: AttachmentEntry): PrivateAttachment {
  const { canonicalPath, mimeType, displayName, byteSize } = entry;
  return { uri: pathToFileURL(canonicalPath).href, mimeType, displayName, byteSize };
}

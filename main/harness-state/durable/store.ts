/*
 * Copies sent files into one folder per attachment and keeps a record of the chats that use them.
 * Reads go from a handle, or from the folder name in a URI, to the record, and then verify the
 * bytes on disk before anything is returned. Operations that make or delete copies, or change
 * their chats, run one after another in a queue. Because the signed-in account can change during
 * any wait, they hold on to the access they began with and check it again before they write a
 * record or hand out a result.
 */
import { lstat, mkdir, realpath, rename } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { HarnessSessionIdSchema } from '../../contracts/harness/identifiers.ts';
import type { PublicAttachment } from '../../contracts/harness/private-records.ts';
import type { DeviceAccess, DeviceData, UnreadableRecordListener } from '../../local-data/device-records.ts';
import { guardAccess } from '../../local-data/member-guard.ts';
import { timestamp } from '../../support/clock.ts';
import { isInside } from '../../support/contained-path.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { isSameId, scopeFolderName } from '../active-access.ts';
import { acceptablePath, localFilePath } from '../resources/local-files.ts';
import {
  CONTENT_COMPLAINTS,
  copyBundle,
  copySnapshot,
  flushFolder,
  isSeparateFile,
  matchesSnapshot,
  pendingPath,
  PREVIEW_COMPLAINTS,
  replaceWithCopy,
  verifyCopy,
  type Check,
  type PreviewBundle,
  type Snapshot,
} from './copies.ts';
import { CONTENT_NAME, externalFilename, toolFilename } from './names.ts';
import {
  attachmentRecords,
  HANDLE_PATTERN,
  MAX_CHATS_PER_RECORD,
  MAX_RECORDS,
  type AttachmentRecord,
} from './record.ts';

/** A record whose copies were just verified. */
export interface DurableAttachment extends AttachmentRecord {
  /**
   * The immutable content. The tool copy and the folder for other applications are found relative
   * to it.
   */
  readonly canonicalPath: string;
  readonly accountId: string;
  /**
   * Present when the record has a preview bundle; `files` leads from a virtual path to the
   * verified file on disk.
   */
  readonly previewSource?:
    | { readonly path: string; readonly files: ReadonlyMap<string, string>; readonly entryPath: string }
    | undefined;
}

interface Handle {
  readonly organizationId: string;
  readonly attachmentHandleId: string;
}

interface Chat {
  readonly organizationId: string;
  readonly sessionId: string;
}

interface Retention extends Chat {
  readonly attachment: PublicAttachment & Snapshot & { readonly accountId: string };
  readonly assertCurrent: Check;
  readonly previewBundle?: PreviewBundle | undefined;
}

/** The access that an operation began with, and the check that it is still the open one. */
interface Guarded extends DeviceAccess {
  /**
   * Throws once the access has changed. Call it after a wait and before acting on what was read.
   */
  readonly check: Check;
}

/** Keeps an immutable copy of every file that was sent to a chat, for as long as one of its chats lives. */
export class DurableChatAttachmentStore {
  readonly #root: string;
  readonly #localData: DeviceData;
  readonly #onUnreadable: UnreadableRecordListener | undefined;
  /**
   * Keeps one job from reading a chat list or a folder while another is halfway through changing
   * it. Plain reads do not queue, which is why `#load` reads its record twice.
   */
  readonly #writes = new SerialQueue();

  constructor(root: string, localData: DeviceData, onUnreadable?: UnreadableRecordListener) {
    const safeRoot = acceptablePath(root);
    if (safeRoot === null) throw new Error('Invalid attachment root');
    this.#root = safeRoot;
    this.#localData = localData;
    this.#onUnreadable = onUnreadable;
  }

  accountId(organizationId: string): string {
    return this.#access(organizationId).scope.accountId;
  }

  async load({ organizationId, attachmentHandleId }: Handle): Promise<DurableAttachment | null> {
    return this.#load(this.#guard(organizationId), attachmentHandleId);
  }

  /**
   * The chat is looked up in the record first, so a file it does not use is not hashed. An unknown
   * handle and a foreign chat both give null.
   */
  async loadForSession(request: Handle & Chat): Promise<DurableAttachment | null> {
    const record = readRecord(this.#access(request.organizationId), request.attachmentHandleId);
    return isUsedBy(record, request.sessionId) ? this.load(request) : null;
  }

  /**
   * Both sides are resolved through links, since the root may itself be reached by one. A place
   * that does not exist is compared as it is written.
   */
  async ownsUri(uri: string): Promise<boolean> {
    const real = (place: string) => realpath(place).catch(() => place);
    const [root, place] = await Promise.all([real(this.#root), real(fileURLToPath(uri))]);
    return place === root || isInside(root, place);
  }

  /** The attachment whose immutable copy, or unchanged copy for tools, the URI names. */
  async resolveUri(request: { organizationId: string; uri: string }): Promise<DurableAttachment | null> {
    const access = this.#guard(request.organizationId);
    const place = localFilePath(request.uri);
    if (place === null) return null;
    const attachment = await this.#load(access, handleOf(place));
    // The handle came from the parent folder's name alone, so a `content` file in a folder of the
    // same name elsewhere gets this far. Comparing the whole path turns it away.
    if (attachment === null || place === attachment.canonicalPath) return attachment;
    const isCopy = place === toolPath(attachment) && (await matchesSnapshot(place, attachment, access.check));
    access.check();
    return isCopy ? attachment : null;
  }

  /**
   * Sending a known file to a further chat adds that chat to its record and copies nothing. A new
   * file is copied, recorded and then loaded again, so both ways return a verified attachment.
   */
  retain(request: Retention): Promise<DurableAttachment> {
    return this.#writes.run(async () => {
      const { attachmentHandleId, accountId } = request.attachment;
      const access = this.#guard(request.organizationId, request.assertCurrent);
      // The attachment carries the account it belongs to, which must be the one signed in now.
      if (accountId !== access.scope.accountId) throw new Error('Attachment account changed');
      const sessionId = HarnessSessionIdSchema.parse(request.sessionId);
      access.check();
      const known = await this.#load(access, attachmentHandleId);
      // `known` was loaded before the chat was added, so its own list would lack the new one.
      if (known) return { ...known, sessions: addChat(access, known, sessionId) };
      await this.#create(access, request);
      return this.#required(access, attachmentHandleId);
    });
  }

  /** A copy that a tool may work on, made again whenever it differs from the attachment. */
  materializeToolSource(request: Chat & { readonly uri: string }): Promise<string> {
    return this.#writes.run(async () => {
      const place = localFilePath(request.uri);
      if (place === null) throw new Error('Invalid attachment source');
      // The callback may name `access` before it is assigned, because it first runs when `check`
      // is called below. It reads the record anew, so a chat deleted during the copying stops the
      // work.
      const access = this.#guard(request.organizationId, () => {
        const record = readRecord(access, handleOf(place));
        if (!isUsedBy(record, request.sessionId)) throw new Error('Attachment session unavailable');
      });
      // Refuses a chat without this attachment before any bytes are read.
      access.check();
      const attachment = await this.#required(access, handleOf(place));
      const copy = toolPath(attachment);
      if (place !== attachment.canonicalPath && place !== copy) throw new Error('Invalid attachment source');
      if (!(await matchesSnapshot(copy, attachment, access.check))) {
        await replaceWithCopy(attachment, copy, access.check);
      }
      access.check();
      return copy;
    });
  }

  /**
   * A copy under the member's own name for it, which another application may change. Once made it stays: what the
   * member has written into it is kept nowhere else.
   */
  materializeExternalCopy({ organizationId, attachmentHandleId }: Handle): Promise<string> {
    return this.#writes.run(async () => {
      const access = this.#guard(organizationId);
      const attachment = await this.#required(access, attachmentHandleId);
      const folder = path.join(path.dirname(attachment.canonicalPath), 'external-open');
      await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
      // `mkdir` accepts an existing link to a folder. The path above is already real, so a
      // difference here means that a link leads elsewhere.
      if ((await realpath(folder)) !== folder) throw new Error('Unsafe external attachment directory');
      const copy = path.join(folder, externalFilename(attachment.displayName));
      // Asks whether the file stands apart from the immutable copy, not whether the bytes agree:
      // an edited copy is kept, while a hard link to the content is replaced.
      if (!(await isSeparateFile(copy, attachment))) await replaceWithCopy(attachment, copy, access.check);
      return copy;
    });
  }

  /** A fork keeps its parent's attachments, even after the parent is deleted. */
  inherit(request: Chat & { readonly parentSessionId: string }): Promise<void> {
    // Copies no files, it only adds the child to the parent's records. There is no wait between
    // the steps, so the access needs no second check.
    return this.#writes.run(() => {
      const access = this.#access(request.organizationId);
      const child = HarnessSessionIdSchema.parse(request.sessionId);
      for (const record of this.#recordsOf(access, request.parentSessionId)) addChat(access, record, child);
    });
  }

  /** Returns the handles whose last chat this was. */
  deleteSession({ organizationId, sessionId }: Chat): Promise<readonly string[]> {
    return this.#writes.run(async () => {
      const access = this.#guard(organizationId);
      const removed: string[] = [];
      for (const record of this.#recordsOf(access, sessionId)) {
        const { attachmentHandleId } = record;
        // With chats `a` and `fork`, deleting `a` leaves `fork` and the files stay. Deleting
        // `fork` then leaves an empty list, which the schema forbids, so folder and record both
        // go.
        const sessions = record.sessions.filter((id) => id !== sessionId);
        if (sessions.length > 0) {
          writeRecord(access, { ...record, sessions });
          continue;
        }
        // The folder goes before the record: if removal fails, the record still names the chat and
        // the deletion can be repeated. Creating the scope folder keeps a missing one from
        // stopping this at `lstat`.
        await removeTree(path.join(await this.#scopeFolder(access, 'create'), attachmentHandleId));
        access.check();
        attachmentRecords.delete(access, attachmentHandleId);
        removed.push(attachmentHandleId);
      }
      return removed;
    });
  }

  /** The folder is complete and on the disk before a record names it. */
  async #create(access: Guarded, { attachment, sessionId, previewBundle }: Retention): Promise<void> {
    const { attachmentHandleId, displayName, mimeType } = attachment;
    const { check } = access;
    if (!HANDLE_PATTERN.test(attachmentHandleId)) throw new Error('Invalid attachment');
    if ([...attachmentRecords.keys(access)].length >= MAX_RECORDS) {
      throw new Error('Attachment capacity exceeded');
    }
    const scopeFolder = await this.#scopeFolder(access, 'create');
    const target = path.join(scopeFolder, attachmentHandleId);
    // Built under a pending name, so a half-made copy does not stand where `#load` looks. The
    // variable follows the folder, and the cleanup below removes whichever one exists.
    let folder = pendingPath(scopeFolder);
    try {
      await mkdir(folder, { mode: PRIVATE_FOLDER_MODE });
      const copy = await copySnapshot(attachment, path.join(folder, CONTENT_NAME), check);
      const bundle = previewBundle && { previewBundle: await copyBundle(previewBundle, folder, check) };
      check();
      // An interrupted attempt may have left a folder here without a record, and a rename onto a
      // folder with files in it fails.
      await removeTree(target);
      await rename(folder, target);
      folder = target;
      // First the names inside the attachment's folder, then its own entry in the scope folder;
      // the record must not outlast either.
      await flushFolder(target);
      await flushFolder(scopeFolder);
      // Nothing is awaited between this check and the write, so the account cannot change in
      // between.
      check();
      const sessions = [HarnessSessionIdSchema.parse(sessionId)];
      writeRecord(access, { attachmentHandleId, displayName, mimeType, ...copy, sessions, ...bundle });
    } catch (error) {
      await removeTree(folder);
      throw error;
    }
  }

  /**
   * Gives null for a malformed handle or a missing record, but throws when the record exists and
   * its files fail verification.
   */
  async #load(access: Guarded, handle: string): Promise<DurableAttachment | null> {
    const record = readRecord(access, handle);
    if (record === null) return null;
    const { check, scope } = access;
    const folder = path.join(await this.#scopeFolder(access, 'existing'), handle);
    const canonicalPath = path.join(folder, CONTENT_NAME);
    const fileIdentity = await verifyCopy(canonicalPath, record, CONTENT_COMPLAINTS, check);
    const files = new Map<string, string>();
    for (const resource of record.previewBundle?.resources ?? []) {
      const place = path.join(folder, resource.filename);
      await verifyCopy(place, resource, PREVIEW_COMPLAINTS, check);
      files.set(resource.path, place);
    }
    check();
    // Read again: a chat may have been added or deleted while the copy was being hashed.
    const latest = readRecord(access, handle);
    if (latest === null) return null;
    // A restored copy has the same bytes under a new identity, which is stored for the next
    // verification. It goes into the latest record, so a chat added meanwhile is not lost.
    if (latest.fileIdentity !== fileIdentity) writeRecord(access, { ...latest, fileIdentity });
    const { entryPath = '' } = latest.previewBundle ?? {};
    // Without a bundle `files` is empty, so no page is found and there is no preview.
    const page = files.get(entryPath);
    const previewSource = page === undefined ? undefined : { path: page, files, entryPath };
    return { ...latest, fileIdentity, canonicalPath, accountId: scope.accountId, previewSource };
  }

  async #required(access: Guarded, handle: string): Promise<DurableAttachment> {
    const attachment = await this.#load(access, handle);
    if (attachment === null) throw new Error('Attachment copy missing');
    return attachment;
  }

  /**
   * Records that cannot be decoded go to the listener, and the others are still returned.
   */
  #recordsOf(access: DeviceAccess, sessionId: string): AttachmentRecord[] {
    return attachmentRecords.values(access, this.#onUnreadable).filter((one) => isUsedBy(one, sessionId));
  }

  /** Below the root's real path, so that no link lies on the way to any copy. */
  async #scopeFolder({ scope }: DeviceAccess, mode: 'create' | 'existing'): Promise<string> {
    const name = scopeFolderName(scope);
    if (mode === 'create') {
      await mkdir(path.join(this.#root, name), { recursive: true, mode: PRIVATE_FOLDER_MODE });
    }
    const folder = path.join(await realpath(this.#root), name);
    // `lstat` does not follow links, so a link in place of the scope folder is refused as well.
    if (!(await lstat(folder)).isDirectory()) throw new Error('Unsafe attachment directory');
    return folder;
  }

  #guard(organizationId: string, alsoCheck?: Check): Guarded {
    const access = this.#access(organizationId);
    // The error is chosen when the check fails: another organization, or none, makes the scope
    // unavailable, while a new access to the same one means that the account changed.
    const guard = guardAccess(this.#localData, access, () =>
      this.#find(organizationId) === null ? unavailable() : new Error('Attachment account changed'),
    );
    const check = () => {
      // This comes first, so the extra check does not read records through an access that is no
      // longer open.
      guard.check();
      alsoCheck?.();
    };
    return { scope: access.scope, deviceState: access.deviceState, check };
  }

  #access(organizationId: string): DeviceAccess {
    const access = this.#find(organizationId);
    if (access === null) throw unavailable();
    return access;
  }

  #find(organizationId: string): DeviceAccess | null {
    const { access } = this.#localData;
    return access && isSameId(access.scope.organizationId, organizationId) ? access : null;
  }
}

function unavailable(): Error {
  return new Error('Attachment scope unavailable');
}

function readRecord(access: DeviceAccess, handle: string): AttachmentRecord | null {
  // The pattern is tested before the handle is used as a key or joined into a path.
  const record = HANDLE_PATTERN.test(handle) ? attachmentRecords.get(access, handle) : null;
  if (record && record.attachmentHandleId !== handle) throw new Error('Attachment identity mismatch');
  return record;
}

function writeRecord(access: DeviceAccess, record: AttachmentRecord): void {
  attachmentRecords.set(access, record.attachmentHandleId, record, timestamp());
}

/**
 * Returns the resulting list. A chat that is already there causes no write and does not count
 * against the limit, even when the list is full.
 */
function addChat(access: DeviceAccess, record: AttachmentRecord, chat: AttachmentRecord['sessions'][number]) {
  if (isUsedBy(record, chat)) return record.sessions;
  if (record.sessions.length >= MAX_CHATS_PER_RECORD) {
    throw new Error('Attachment reference capacity exceeded');
  }
  const sessions = [...record.sessions, chat];
  writeRecord(access, { ...record, sessions });
  return sessions;
}

function isUsedBy(record: AttachmentRecord | null, sessionId: string): boolean {
  return record?.sessions.some((id) => id === sessionId) ?? false;
}

/**
 * For `<scope>/<handle>/content` this gives the handle; whether it is one is left to `readRecord`.
 */
function handleOf(copy: string): string {
  return path.basename(path.dirname(copy));
}

/**
 * `Plan.TXT` gives `tool-source.txt` beside the content, so `handleOf` works for both paths.
 */
function toolPath(attachment: DurableAttachment): string {
  return path.join(path.dirname(attachment.canonicalPath), toolFilename(attachment));
}

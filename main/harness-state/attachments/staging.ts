/*
 * Writes attachment bytes sent by a page into private temporary files and registers each complete
 * file for a handle. An upload goes through begin, any number of writes and finish, and each of
 * these runs its work in `#step`, which allows one step at a time and checks the member again when
 * the work is done. The shared map holds an upload from begin until its folder is removed, so
 * finished uploads still count towards the limits. Cancel, release, a closed page, a changed
 * member and dispose all end in `#discard`, which waits for the running step before it deletes
 * anything.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, open, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import type { MemberSession } from '../../cloud/session.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { elapsedMilliseconds, recordPerformance } from '../../contracts/diagnostics/performance.ts';
import type { OpaqueAttachmentHandleId } from '../../contracts/harness/identifiers.ts';
import type { PublicAttachment } from '../../contracts/harness/private-records.ts';
import { DesktopChatProductActionError, type NativeChatUpload } from '../../contracts/ipc/native-chat.ts';
import { chatAttachmentByteLimit, MAX_CHAT_ATTACHMENT_BYTES } from '../../contracts/media/types.ts';
import { monotonicClock } from '../../support/clock.ts';
import { ensurePrivateFolder, PRIVATE_FILE_MODE } from '../../support/private-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { assertSafeStorageRoot } from '../../support/storage-path.ts';
import type { DesktopChatProductActions, RequestOf } from './chat-actions.ts';
import { asChatAction, MemberWatch } from './member-scope.ts';
import { roundedMegabytes } from './timing.ts';

/**
 * Counts uploads without a handle, whereas the next two limits also count finished ones whose
 * files are still staged.
 */
const MAX_PENDING_UPLOADS = 20;
const MAX_UPLOADS = 10_000;
const MAX_RESERVED_BYTES = 2 * MAX_CHAT_ATTACHMENT_BYTES;
export const STAGING_FOLDER_PREFIX = 'ostrel-chat-staging-';

type Stage = 'preparems' | 'executionms' | 'registerms';

/**
 * The declared `byteSize` is reserved from the start, while `received` grows only after a piece
 * has been written. `file` is set only while the file is open, and `folder` stays set so that a
 * failed removal can be repeated.
 */
interface Upload extends RequestOf<'begin'> {
  readonly id: string;
  readonly pageId: number;
  readonly assertSameMember: () => void;
  received: number;
  folder?: string;
  file?: FileHandle;
  /** Once all bytes are here and the file has its handle. */
  attachmentHandleId?: OpaqueAttachmentHandleId;
  stopped: boolean;
  /** The step under way; it never fails. */
  step: Promise<unknown> | null;
  /** Null once the outcome is recorded. */
  timing: (Record<Stage, number> & { readonly startedAt: number }) | null;
}

interface ChatAttachmentStagingOptions {
  /** Absolute; holds a folder for each file while it is needed. */
  readonly directory: string;
  readonly session: MemberSession;
  readonly actions: Pick<DesktopChatProductActions, 'registerFiles' | 'releaseAttachments'>;
  readonly record: RecordDiagnostic;
}

const refusal = (code: DesktopChatProductActionError['code']) => new DesktopChatProductActionError(code);

/** Takes files that the window has only as bytes, piece by piece, and keeps them until nobody needs them any more. */
export class ChatAttachmentStaging {
  readonly #options: ChatAttachmentStagingOptions;
  readonly #uploads = new Map<string, Upload>();
  readonly #member: MemberWatch;
  /** Settled once the files of an earlier run are gone, whose handles went with it. */
  readonly #swept: Promise<unknown>;

  constructor(options: ChatAttachmentStagingOptions) {
    // Has to come before the sweep below, which deletes the directory with everything in it.
    assertSafeStorageRoot(options.directory);
    this.#options = options;
    // A failed sweep is swallowed, so leftovers do not keep new uploads from starting.
    this.#swept = removeTree(options.directory).catch(() => undefined);
    this.#member = new MemberWatch(options.session, () => void this.#discardAll());
  }

  async begin(pageId: number, request: RequestOf<'begin'>): Promise<NativeChatUpload> {
    const { organizationId, displayName, mimeType, byteSize } = request;
    // From here until the upload is in the map nothing is awaited, so two calls at the same moment
    // cannot both take the last free place.
    const assertSameMember = this.#member.begin(organizationId);
    const uploads = [...this.#uploads.values()];
    const reserved = uploads.reduce((sum, upload) => sum + upload.byteSize, 0);
    // Space is counted by declared size, not by bytes received. With 1.5 times the single-file
    // maximum already held, a further file of 0.6 is refused, since 2.1 exceeds the limit of 2.
    if (
      displayName.trim() === '' ||
      byteSize > chatAttachmentByteLimit(mimeType, displayName) ||
      uploads.filter(isPending).length >= MAX_PENDING_UPLOADS ||
      uploads.length >= MAX_UPLOADS ||
      reserved + byteSize > MAX_RESERVED_BYTES
    ) {
      throw refusal('invalid_request');
    }
    const id = randomUUID();
    const file = { organizationId, displayName, mimeType, byteSize };
    const timing = { startedAt: monotonicClock(), preparems: 0, executionms: 0, registerms: 0 };
    const progress = { received: 0, stopped: false, step: null, timing };
    const upload: Upload = { ...file, ...progress, id, pageId, assertSameMember };
    // Entered before the folder exists, so that a change of member or a closed page during the
    // preparation finds the upload and stops it.
    this.#uploads.set(id, upload);
    return this.#step(upload, 'preparems', async () => {
      const { directory } = this.#options;
      // A folder made before the sweep has ended could be deleted by it.
      await this.#swept;
      await ensurePrivateFolder(directory);
      upload.folder = await mkdtemp(path.join(directory, STAGING_FOLDER_PREFIX));
      // The file name is fixed and the folder is new, so the display name never becomes part of a
      // path. 'wx' fails if the file already exists.
      upload.file = await open(path.join(upload.folder, 'attachment'), 'wx', PRIVATE_FILE_MODE);
      return { uploadId: id };
    });
  }

  async write(pageId: number, { offset, bytes, ...request }: RequestOf<'write'>): Promise<void> {
    const upload = this.#pending(pageId, request);
    await this.#step(upload, 'executionms', async () => {
      const { file, received, byteSize } = upload;
      // Pieces must arrive in order without gaps. For a file of 10 bytes, 4 bytes at offset 0 make
      // offset 4 the only valid next one; 6 bytes then complete it, while 7 would reach 11 and are
      // refused. The check runs inside the step, so a wrong piece ends the upload.
      if (!file || offset !== received || offset + bytes.byteLength > byteSize) {
        throw refusal('invalid_request');
      }
      // On an open handle `writeFile` continues at the current position, so each piece lands
      // behind the one before.
      await file.writeFile(bytes);
      upload.received += bytes.byteLength;
    });
  }

  async finish(pageId: number, request: RequestOf<'finish'>): Promise<readonly PublicAttachment[]> {
    const upload = this.#pending(pageId, request);
    const { organizationId, displayName, mimeType, byteSize } = upload;
    const place = await this.#step(upload, 'executionms', async () => {
      const { file, folder, received } = upload;
      if (!file || folder === undefined || received !== byteSize) throw refusal('invalid_request');
      // The bytes are flushed and the file closed before its path is registered.
      await file.sync();
      await file.close();
      // Forgotten only after a successful close. If `close` throws, the handle is still there for
      // `#discard` to try again.
      delete upload.file;
      return path.join(folder, 'attachment');
    });
    // A separate step, so that registration time is kept apart from writing time.
    const attachments = await this.#step(upload, 'registerms', async () => {
      const files = [{ path: place, displayName, mimeType, byteSize }];
      const registered = await this.#options.actions.registerFiles({ organizationId, files });
      const attachmentHandleIds = registered.map(({ attachmentHandleId }) => attachmentHandleId);
      // Its page went away meanwhile, so nobody would ever give the handle back.
      if (upload.stopped)
        await this.#options.actions.releaseAttachments({ organizationId, attachmentHandleIds });
      else if (attachmentHandleIds[0]) upload.attachmentHandleId = attachmentHandleIds[0];
      return registered;
    });
    this.#recordOutcome(upload, 'completed');
    return attachments;
  }

  async cancel(pageId: number, request: RequestOf<'cancel'>): Promise<void> {
    await this.#discard(this.#pending(pageId, request));
  }

  /** Gives handles back, those of files from the disk too. What was staged for them goes with the last holder. */
  release(request: RequestOf<'release'>): Promise<void> {
    return asChatAction(async () => {
      this.#member.begin(request.organizationId);
      // Returns the handles that were really dropped. Only their uploads are discarded, so a
      // handle with another holder keeps its staged file.
      const dropped = await this.#options.actions.releaseAttachments(request);
      await this.#discardAll(({ attachmentHandleId: handle = '' }) => dropped.includes(handle));
    });
  }

  /** The handle stands for a durable copy now, so the staged bytes can go. */
  releasePersisted(handle: string): Promise<void> {
    return this.#discardAll(({ attachmentHandleId }) => attachmentHandleId === handle);
  }

  /** A page that is gone finishes nothing. What it has finished may still be needed. */
  cancelSender(pageId: number): Promise<void> {
    return this.#discardAll((upload) => upload.pageId === pageId && isPending(upload));
  }

  dispose(): Promise<void> {
    // Comes first, so that a step still running fails its member check with 'unavailable' and no
    // new upload can begin.
    this.#member.dispose();
    return this.#discardAll();
  }

  /** One step of an upload at a time. A step that fails ends the upload. */
  async #step<Value>(upload: Upload, stage: Stage, run: () => Promise<Value>): Promise<Value> {
    // Thrown outside the try block, so an overlapping call is refused without ending the upload
    // whose step is running.
    if (upload.step !== null) throw refusal('invalid_request');
    const startedAt = monotonicClock();
    const step = asChatAction(run);
    // A copy that cannot reject, for `#discard` to wait on. It is set before anything is awaited,
    // so a second call sees it at once.
    upload.step = step.catch(() => undefined);
    try {
      const value = await step;
      // The work may have outlasted the member's session or the upload itself, so success counts
      // only after both checks.
      upload.assertSameMember();
      if (upload.stopped) throw refusal('permission_denied');
      if (upload.timing) upload.timing[stage] += monotonicClock() - startedAt;
      upload.step = null;
      return value;
    } catch (error) {
      // Recorded before discarding, which would otherwise enter 'canceled'. If the upload was
      // stopped from outside, 'canceled' is already recorded and this call changes nothing.
      this.#recordOutcome(upload, 'failed');
      await this.#discard(upload);
      throw error;
    }
  }

  #pending(pageId: number, { organizationId, uploadId }: RequestOf<'finish'>): Upload {
    this.#member.begin(organizationId);
    const upload = this.#uploads.get(uploadId);
    // An unknown id and the id of another page's upload get the same answer.
    if (upload?.pageId !== pageId || upload.organizationId !== organizationId)
      throw refusal('permission_denied');
    if (!isPending(upload)) throw refusal('invalid_request');
    return upload;
  }

  async #discardAll(applies: (upload: Upload) => boolean = () => true): Promise<void> {
    await Promise.all([...this.#uploads.values()].filter(applies).map((upload) => this.#discard(upload)));
  }

  /** Never fails: a staged file that something still holds open must not fail a prompt. */
  async #discard(upload: Upload): Promise<void> {
    // Set before the first await, so a running step sees it as soon as its work is done.
    upload.stopped = true;
    this.#recordOutcome(upload, 'canceled');
    await upload.step;
    // Read only after the wait, because a begin that was still running may have set the folder and
    // the file in the meantime.
    const { file, folder, id } = upload;
    delete upload.file;
    await file?.close().catch(() => undefined);
    try {
      if (folder !== undefined) await removeTree(folder);
      // Reached only when the removal worked. Otherwise the upload stays in the map and its size
      // stays reserved.
      this.#uploads.delete(id);
    } catch {
      // What cannot be removed now is found again at the next try.
    }
  }

  #recordOutcome(upload: Upload, reason: 'completed' | 'canceled' | 'failed'): void {
    // The first outcome wins, so discarding an upload after it was completed adds no second
    // record.
    if (upload.timing === null) return;
    const { startedAt, preparems, executionms, registerms } = upload.timing;
    upload.timing = null;
    // Covers the pauses between pieces too, so it can be far more than the three stages together.
    const durationms = elapsedMilliseconds(startedAt, monotonicClock());
    recordPerformance(this.#options, 'attachments.stage', durationms, {
      reason,
      durationms,
      preparems: elapsedMilliseconds(0, preparems),
      executionms: elapsedMilliseconds(0, executionms),
      registerms: elapsedMilliseconds(0, registerms),
      megabytes: roundedMegabytes(upload.byteSize),
    });
  }
}

function isPending({ stopped, attachmentHandleId }: Upload): boolean {
  return !stopped && attachmentHandleId === undefined;
}

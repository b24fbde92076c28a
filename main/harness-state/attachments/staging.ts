import { randomUUID } from 'node:crypto';
import { mkdtemp, open, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { chatAttachmentByteLimit, MAX_CHAT_ATTACHMENT_BYTES } from '../../contracts/media/types.ts';
import {
  DesktopChatProductActionError,
  type NativeChatRequest,
  type NativeChatUpload,
} from '../../contracts/ipc/native-chat.ts';
import { ensurePrivateFolder, PRIVATE_FILE_MODE } from '../../support/private-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { assertSafeStorageRoot } from '../../support/storage-path.ts';
import type { PublicAttachment } from '../resources/registry.ts';
import type { DesktopChatProductActions } from './chat-actions.ts';
import { assertScope, sessionIdentity, type MemberSession } from './member-scope.ts';

const MOST_PENDING = 20;
const MOST_UPLOADS = 10_000;
const MOST_BYTES = 2 * MAX_CHAT_ATTACHMENT_BYTES;
const FOLDER_PREFIX = 'ostrel-chat-staging-';

type RequestOf<Kind extends NativeChatRequest['kind']> = Omit<
  Extract<NativeChatRequest, { kind: Kind }>,
  'kind'
>;

interface Upload extends RequestOf<'begin'> {
  readonly id: string;
  readonly pageId: number;
  readonly identity: string;
  received: number;
  folder?: string;
  file?: FileHandle;
  /** Once all bytes are here and the file has its handle. */
  attachmentHandleId?: string;
  stopped: boolean;
  /** The step under way; it never fails. */
  step: Promise<unknown> | null;
}

export interface ChatAttachmentStagingOptions {
  /** Absolute; holds a folder for each file while it is needed. */
  readonly directory: string;
  readonly session: MemberSession;
  readonly actions: Pick<DesktopChatProductActions, 'ingestDiskAttachments' | 'releaseAttachments'>;
}

const refusal = (code: DesktopChatProductActionError['code']) => new DesktopChatProductActionError(code);

/** Takes files that the window has only as bytes, piece by piece, and keeps them until nobody needs them any more. */
export class ChatAttachmentStaging {
  readonly #options: ChatAttachmentStagingOptions;
  readonly #uploads = new Map<string, Upload>();
  readonly #unsubscribe: () => void;
  /** Settled once the files of an earlier run are gone, whose handles went with it. */
  readonly #swept: Promise<unknown>;
  #identity: string | null;
  #isDisposed = false;

  constructor(options: ChatAttachmentStagingOptions) {
    assertSafeStorageRoot(options.directory);
    const { directory, session } = options;
    this.#options = options;
    this.#swept = removeTree(directory).catch(() => undefined);
    this.#identity = sessionIdentity(session.snapshot);
    this.#unsubscribe = session.subscribe((snapshot) => {
      const identity = sessionIdentity(snapshot);
      if (identity === this.#identity) return;
      this.#identity = identity;
      void this.#discardAll().catch(() => undefined);
    });
  }

  async begin(pageId: number, request: RequestOf<'begin'>): Promise<NativeChatUpload> {
    const { organizationId, displayName, mimeType, byteSize } = request;
    const identity = this.#assertLive(organizationId);
    const uploads = [...this.#uploads.values()];
    const reserved = uploads.reduce((sum, upload) => sum + upload.byteSize, 0);
    if (
      byteSize > chatAttachmentByteLimit(mimeType, displayName) ||
      uploads.filter(isPending).length >= MOST_PENDING ||
      uploads.length >= MOST_UPLOADS ||
      reserved + byteSize > MOST_BYTES
    ) {
      throw refusal('invalid_request');
    }
    const id = randomUUID();
    const file = { organizationId, displayName, mimeType, byteSize };
    const upload: Upload = { ...file, id, pageId, identity, received: 0, stopped: false, step: null };
    this.#uploads.set(id, upload);
    return this.#step(upload, async () => {
      const { directory } = this.#options;
      await this.#swept;
      await ensurePrivateFolder(directory);
      upload.folder = await mkdtemp(path.join(directory, FOLDER_PREFIX));
      upload.file = await open(path.join(upload.folder, 'attachment'), 'wx', PRIVATE_FILE_MODE);
      return { uploadId: id };
    });
  }

  async write(pageId: number, { offset, bytes, ...request }: RequestOf<'write'>): Promise<void> {
    const upload = this.#pending(pageId, request);
    await this.#step(upload, async () => {
      const { file, received, byteSize } = upload;
      if (!file || offset !== received || offset + bytes.byteLength > byteSize) {
        throw refusal('invalid_request');
      }
      await file.writeFile(bytes);
      upload.received += bytes.byteLength;
    });
  }

  async finish(pageId: number, request: RequestOf<'finish'>): Promise<readonly PublicAttachment[]> {
    const upload = this.#pending(pageId, request);
    return this.#step(upload, async () => {
      const { file, folder, received, organizationId, displayName, mimeType, byteSize } = upload;
      if (!file || folder === undefined || received !== byteSize) throw refusal('invalid_request');
      await file.sync();
      await file.close();
      delete upload.file;
      const place = path.join(folder, 'attachment');
      const files = [{ path: place, displayName, mimeType, byteSize }];
      const attachments = await this.#options.actions.ingestDiskAttachments({ organizationId, files });
      const handle = attachments[0]?.attachmentHandleId;
      if (handle !== undefined) upload.attachmentHandleId = handle;
      return attachments;
    });
  }

  async cancel(pageId: number, request: RequestOf<'cancel'>): Promise<void> {
    await this.#discard(this.#pending(pageId, request));
  }

  /** Gives handles back, those of files from the disk too. What was staged for them goes with the last holder. */
  async release(request: RequestOf<'release'>): Promise<void> {
    this.#assertLive(request.organizationId);
    const dropped = new Set(await this.#options.actions.releaseAttachments(request));
    const staged = [...this.#uploads.values()].filter(({ attachmentHandleId: handle = '' }) =>
      dropped.has(handle),
    );
    await Promise.all(staged.map((upload) => this.#discard(upload)));
  }

  /** A page that is gone finishes nothing. What it has finished may still be needed. */
  async cancelSender(pageId: number): Promise<void> {
    const left = [...this.#uploads.values()].filter(
      (upload) => upload.pageId === pageId && isPending(upload),
    );
    await Promise.all(left.map((upload) => this.#discard(upload)));
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#unsubscribe();
    await this.#discardAll();
  }

  /** One step of an upload at a time. A step that fails ends the upload. */
  async #step<Value>(upload: Upload, run: () => Promise<Value>): Promise<Value> {
    if (upload.step !== null) throw refusal('invalid_request');
    const step = run();
    upload.step = step.catch(() => undefined);
    try {
      const value = await step;
      if (upload.stopped || this.#assertLive(upload.organizationId) !== upload.identity) {
        throw refusal('unavailable');
      }
      upload.step = null;
      return value;
    } catch (error) {
      await this.#discard(upload);
      throw error;
    }
  }

  #pending(pageId: number, { organizationId, uploadId }: RequestOf<'finish'>): Upload {
    this.#assertLive(organizationId);
    const upload = this.#uploads.get(uploadId);
    if (upload?.pageId !== pageId || upload.organizationId !== organizationId) throw refusal('unavailable');
    if (!isPending(upload)) throw refusal('invalid_request');
    return upload;
  }

  #assertLive(organizationId: string): string {
    if (this.#isDisposed) throw refusal('unavailable');
    return assertScope(this.#options.session, organizationId);
  }

  async #discardAll(): Promise<void> {
    await Promise.all([...this.#uploads.values()].map((upload) => this.#discard(upload)));
  }

  async #discard(upload: Upload): Promise<void> {
    upload.stopped = true;
    await upload.step;
    const { file, folder, id } = upload;
    delete upload.file;
    await file?.close().catch(() => undefined);
    // What cannot be removed now is found again at the next try.
    if (folder !== undefined) await removeTree(folder);
    this.#uploads.delete(id);
  }
}

function isPending({ stopped, attachmentHandleId }: Upload): boolean {
  return !stopped && attachmentHandleId === undefined;
}

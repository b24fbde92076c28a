/*
 * Runs previews and downloads of comment files under a signal that follows both the caller and the
 * member's session. Both methods give `whileSameMember` a callback, and the injected downloads do
 * the transfer. No state is kept between calls.
 */
import type { TaskAttachmentImage } from '../../contracts/product/comment-image.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import { whileSameMember, type DesktopSessionController } from '../../cloud/session.ts';
import type { DownloadResult } from '../../cloud-client/transfers.ts';
import type { TaskAttachmentDownloadInput } from '../../contracts/product-api/tasks/comments.ts';

/**
 * Implementations have to heed the signal, since it is how they learn that the member is gone.
 */
interface TaskAttachmentDownloads {
  download(
    selection: TaskAttachmentDownloadInput,
    signal: AbortSignal,
  ): Promise<ProductResult<DownloadResult>>;
  preview(
    selection: TaskAttachmentDownloadInput,
    signal: AbortSignal,
  ): Promise<ProductResult<TaskAttachmentImage>>;
}

/**
 * Narrowed to the two members that are needed, so that a plain object can stand in for the
 * controller.
 */
type MemberSession = Pick<DesktopSessionController, 'snapshot' | 'subscribe'>;

/** Shows and saves the files of comments, for as long as the member who asked is signed in. */
export class CloudTaskAttachmentService {
  readonly #downloads: TaskAttachmentDownloads;
  readonly #session: MemberSession;

  constructor(downloads: TaskAttachmentDownloads, session: MemberSession) {
    this.#downloads = downloads;
    this.#session = session;
  }

  async previewTaskAttachment(
    selection: TaskAttachmentDownloadInput,
    signal: AbortSignal,
  ): Promise<ProductResult<TaskAttachmentImage>> {
    // Passes on `lifetime` rather than `signal`: the caller's own signal would not tell of a
    // sign-out or a change of organization.
    return whileSameMember(this.#session, signal, (lifetime) => this.#downloads.preview(selection, lifetime));
  }

  async downloadTaskAttachment(
    selection: TaskAttachmentDownloadInput,
    signal: AbortSignal,
  ): Promise<ProductResult<DownloadResult>> {
    return whileSameMember(this.#session, signal, (lifetime) =>
      this.#downloads.download(selection, lifetime),
    );
  }
}

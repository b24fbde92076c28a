/*
 * Serves the chat's requests for files, links and exports over a single channel, choosing the
 * operation by the request's kind. A request passes a check of its sender, then parsing, and its
 * page is followed before the operation starts. Results that carry files are checked again after
 * the wait, since the page or the channel may have ended meanwhile. The followed pages and the
 * disposed flag bind uploads to their document and to the channel.
 */
import type { WindowErrorName } from '../../contracts/ipc/error-names.ts';
import type { Page, Sender } from '../../../platform/ports.ts';
import { parseNativeAttachmentSelections } from '../../contracts/ipc/attachments.ts';
import { NATIVE_CHAT_CHANNEL } from '../../contracts/ipc/channels.ts';
import { ipcFailure, ipcSuccess, type IpcFailure } from '../../contracts/ipc/envelope.ts';
import {
  DesktopChatProductActionError,
  NativeChatContractError,
  parseNativeChatRequest,
  parseNativeChatUpload,
  type NativeChatRequest,
} from '../../contracts/ipc/native-chat.ts';
import type { WindowChannels } from './channels.ts';
import { FollowedPages } from './documents.ts';

/**
 * Picks the request with the given kind out of the union: `RequestOf<'begin'>` is the member whose
 * kind is 'begin'. Each operation is thereby typed to its own request.
 */
type RequestOf<Kind extends NativeChatRequest['kind']> = Extract<NativeChatRequest, { kind: Kind }>;
type Operation<Kind extends NativeChatRequest['kind']> = (request: RequestOf<Kind>) => Promise<unknown>;
/** An operation on an upload, which belongs to the page that began it. */
type UploadOperation<Kind extends NativeChatRequest['kind']> = (
  pageId: number,
  request: RequestOf<Kind>,
) => Promise<unknown>;

/** Takes files that the window holds only as bytes, chunk by chunk. */
export interface ChatAttachmentStaging {
  readonly begin: UploadOperation<'begin'>;
  readonly write: UploadOperation<'write'>;
  readonly finish: UploadOperation<'finish'>;
  readonly cancel: UploadOperation<'cancel'>;
  /**
   * Takes no page id, unlike the upload operations: what it releases is named by attachment
   * handles.
   */
  readonly release: Operation<'release'>;
  /** Ends all uploads of a page. */
  cancelSender(pageId: number): Promise<unknown>;
}

export interface NativeChatServices {
  readonly staging: ChatAttachmentStaging;
  readonly actions: {
    readonly ingestDiskAttachments: Operation<'disk'>;
    readonly openExternalUrl: Operation<'open-url'>;
    readonly saveSessionExport: Operation<'save-export'>;
  };
  readonly resolveTaskFile: Operation<'resolve-task-file'>;
  readonly resolveProjectFile: Operation<'resolve-project-file'>;
  readonly resolveMarkdownImage: Operation<'resolve-markdown-image'>;
  readonly resolveSessionFile: Operation<'resolve-file'>;
  readonly rejectMemoryFact: Operation<'reject-memory-fact'>;
}

/** What a chat needs the computer for: files, links and exports. */
export function registerNativeChatIpc(channels: WindowChannels, services: NativeChatServices): void {
  new NativeChatChannel(channels, services).open();
}

class NativeChatChannel {
  readonly #channels: WindowChannels;
  readonly #services: NativeChatServices;
  /** The uploads of a document end with it. */
  readonly #pages = new FollowedPages((page) => this.#cancelUploads(page));
  /**
   * Set once when the channels close and never reset, so operations still waiting at that time can
   * notice it.
   */
  #disposed = false;

  constructor(channels: WindowChannels, services: NativeChatServices) {
    this.#channels = channels;
    this.#services = services;
  }

  open(): void {
    this.#channels.handleFreely(NATIVE_CHAT_CHANNEL, async (value, sender) => {
      try {
        // Comes before parsing and following, so a refused page is neither read from nor watched.
        this.#assertLive(sender);
        const request = parseNativeChatRequest(value);
        // Must precede the operation: if the document ends while the first upload is still
        // beginning, its uploads are cancelled too. Following the same page again does nothing.
        this.#pages.follow(sender.page);
        return ipcSuccess(await this.#serve(request, sender));
      } catch (error) {
        return failureOf(error);
      }
    });
    this.#channels.onClose(() => {
      // The flag goes up before the uploads are cancelled, so file results that arrive later fail
      // in `#assertLive`. `close` stops the watching and returns the pages, whose uploads are then
      // cancelled one by one.
      this.#disposed = true;
      for (const page of this.#pages.close()) this.#cancelUploads(page);
    });
  }

  async #serve(request: NativeChatRequest, sender: Sender): Promise<unknown> {
    const services = this.#services;
    const { actions, staging } = services;
    const pageId = sender.page.id;
    switch (request.kind) {
      case 'begin':
        // The staging's own answer is parsed as well, so a malformed upload becomes a failure
        // rather than a result.
        return parseNativeChatUpload(await staging.begin(pageId, request));
      case 'write':
        await staging.write(pageId, request);
        return null;
      case 'cancel':
        await staging.cancel(pageId, request);
        return null;
      case 'release':
        await staging.release(request);
        return null;
      case 'finish':
        // The wait ends before `#attachments` begins, so its check sees the sender as it is after
        // the upload is finished.
        return this.#attachments(await staging.finish(pageId, request), request, sender);
      case 'disk':
        return this.#attachments(await actions.ingestDiskAttachments(request), request, sender);
      case 'open-url':
        await actions.openExternalUrl(request);
        return null;
      case 'save-export':
        return actions.saveSessionExport(request);
      case 'resolve-task-file':
        return this.#resolved(await services.resolveTaskFile(request), sender);
      case 'resolve-project-file':
        return this.#resolved(await services.resolveProjectFile(request), sender);
      case 'resolve-markdown-image':
        return this.#resolved(await services.resolveMarkdownImage(request), sender);
      case 'resolve-file':
        return this.#resolved(await services.resolveSessionFile(request), sender);
      case 'reject-memory-fact': {
        const outcome = await services.rejectMemoryFact(request);
        // The channel may have closed during the wait. The outcome is then withheld, but what the
        // service did is not undone.
        if (this.#disposed) throw new DesktopChatProductActionError('unavailable');
        return outcome;
      }
    }
  }

  /** Hands out attachments, or releases them again: the window may have gone elsewhere meanwhile. */
  async #attachments(
    value: unknown,
    { organizationId }: RequestOf<'disk' | 'finish'>,
    sender: Sender,
  ): Promise<unknown> {
    try {
      this.#assertLive(sender);
      return parseNativeAttachmentSelections(value);
    } catch (error) {
      // Read from the raw value, because parsing may be the very step that failed.
      const attachmentHandleIds = handlesOf(value) as RequestOf<'release'>['attachmentHandleIds'];
      if (attachmentHandleIds.length > 0) {
        // Waits for the release but ignores its failure, so the caller gets the error that led
        // here.
        await this.#services.staging
          .release({ kind: 'release', organizationId, attachmentHandleIds })
          .catch(() => undefined);
      }
      throw error;
    }
  }

  /**
   * Wraps the one file in an array to use the same parser as attachments, so the window receives a
   * list for a single file too.
   */
  #resolved(file: unknown, sender: Sender): unknown {
    this.#assertLive(sender);
    return parseNativeAttachmentSelections([file]);
  }

  #assertLive(sender: Sender): void {
    this.#channels.assertSender(sender);
    if (this.#disposed) throw new DesktopChatProductActionError('unavailable');
  }

  #cancelUploads(page: Page): void {
    // Nobody waits for this call, so its rejection is swallowed here; otherwise it would go
    // unhandled.
    this.#services.staging.cancelSender(page.id).catch(() => undefined);
  }
}

/**
 * Accepts any shape, since the value may have failed parsing. `[{ attachmentHandleId: 'a' }, null,
 * {}]` gives `['a']`, and a value that is not an array gives an empty list.
 */
function handlesOf(value: unknown): readonly unknown[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((selection: { attachmentHandleId?: unknown } | null) =>
    selection?.attachmentHandleId === undefined ? [] : [selection.attachmentHandleId],
  );
}

/**
 * This error is matched by name, not by class. `satisfies` makes the compiler check the text
 * against the known names.
 */
const CHAT_STATE_ERROR = 'DesktopPrivateHarnessApplicationError' satisfies WindowErrorName;

function failureOf(error: unknown): IpcFailure {
  // The fallback to an empty object lets a thrown null or undefined be read without a second
  // error.
  const { name, code } = (error ?? {}) as { readonly name?: unknown; readonly code?: unknown };
  // Of the product action errors only 'invalid_request' counts as a bad request; 'unavailable',
  // thrown after disposal, falls through to the last line.
  if (
    error instanceof NativeChatContractError ||
    (error instanceof DesktopChatProductActionError && code === 'invalid_request')
  ) {
    return ipcFailure('invalid-request', 'The native chat request was invalid.');
  }
  if (name === CHAT_STATE_ERROR && code === 'not_found') {
    return ipcFailure(
      'not-found',
      'The linked file could not be found. The link may be incorrect, or the file may have been moved or deleted.',
    );
  }
  if (name === CHAT_STATE_ERROR && code === 'not_ready') {
    return ipcFailure('not-ready', 'The file cannot be reached at the moment.');
  }
  // A refused sender and unknown errors share this answer, which says nothing of the cause.
  return ipcFailure('not-authorized', 'The native chat action is unavailable.');
}

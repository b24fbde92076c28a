/*
 * Saves a comment attachment to a place the member picks, or returns an image as a data URL for
 * preview. Both paths get access first, fetch through a signed address that is checked against the
 * configured backend, and pass the body through receiveVerified with the stored attachment facts.
 * Access is checked again after the bytes arrive and before they are handed over. Downloads are
 * staged in a temporary folder beside the destination, and a separate sweep removes such folders
 * once they are old enough.
 */
import { lstat, mkdtemp, open, readdir, rename } from 'node:fs/promises';
import path from 'node:path';
import { encodeObjectPath, normalizeBaseUrl, readRefusalStatus } from '../../cloud/http.ts';
import {
  validateInput,
  type CommentAttachmentSelection,
} from '../../contracts/product/attachment-selection.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import {
  COMMENT_IMAGE_MIME_TYPES,
  MAX_COMMENT_IMAGE_BYTES,
  type TaskAttachmentImage,
} from '../../contracts/product/comment-image.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import { suggestedFileName } from '../../support/file-names.ts';
import { PRIVATE_FILE_MODE } from '../../support/private-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { discardBody } from '../../support/response-body.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { HttpFetch } from '../../support/response-body.ts';
import { limitSilence } from '../../support/silence-limit.ts';
import { accessAttachment, type AccessSources, type AttachmentAccess } from './comment-access.ts';
import { receiveVerified, TransferIntegrityError } from './verified-body.ts';

const MAX_SIGNED_URL_LENGTH = 32_768;
const STAGING_PREFIX = '.ostrel-comment-download-';
/** No download takes this long. */
const ABANDONED_AFTER_MS = 60 * 60 * 1000;
/**
 * Widened to plain strings so that includes accepts a MIME type not yet known to be in the list.
 */
const IMAGE_TYPES: readonly string[] = COMMENT_IMAGE_MIME_TYPES;

export interface CommentDownloadOptions {
  readonly context: AccessSources['context'] & {
    run<Value>(operation: () => Promise<Value>): Promise<ProductResult<Value>>;
  };
  readonly cloud: AccessSources['cloud'] &
    Pick<CollaborationRepository, 'createCommentAttachmentDownloadUrl'>;
  readonly supabaseUrl: string;
  readonly dialog: {
    /** The absolute path that the member chose, or null when they changed their mind. */
    chooseDestination(
      request: { readonly suggestedName: string },
      signal?: AbortSignal,
    ): Promise<string | null>;
  };
  readonly fetch?: HttpFetch | undefined;
}

export interface DownloadResult {
  readonly status: 'saved' | 'cancelled';
}

function unavailable(message: string, retryable = false): ProductBoundaryError {
  return new ProductBoundaryError('unavailable', message, retryable);
}

/**
 * These errors keep their own text and code; other failures are replaced by a general message in
 * download and preview.
 */
function isMeantForMember(error: unknown): boolean {
  return error instanceof ProductBoundaryError || error instanceof CloudSupabaseError;
}

/** Brings a comment's files down, for a member whose right to them is asked for again at every step. */
export class CloudTaskCommentDownloadService {
  readonly #options: CommentDownloadOptions;
  readonly #origin: string;
  readonly #fetch: HttpFetch;
  /**
   * Shared by the downloads of this instance; previews neither read nor set it.
   */
  #isDownloading = false;

  constructor(options: CommentDownloadOptions) {
    this.#options = options;
    this.#origin = normalizeBaseUrl(options.supabaseUrl);
    // An injected fetch is used as it is, without the silence limit put around the default one.
    this.#fetch = options.fetch ?? limitSilence(fetch);
  }

  download(selection: unknown, signal?: AbortSignal): Promise<ProductResult<DownloadResult>> {
    return this.#options.context.run(async () => {
      const chosen = validateInput(selection);
      // Thrown outside the try block, so a refused second call does not run the finally and clear
      // the flag of the download still running. No wait lies between this test and setting the
      // flag, so two calls cannot both pass.
      if (this.#isDownloading) throw unavailable('Another attachment download is in progress.');
      this.#isDownloading = true;
      try {
        return await this.#download(chosen, signal);
      } catch (error) {
        // Tested first because an abort can surface as many kinds of error, and all of them should
        // read as cancelled.
        if (signal?.aborted) return { status: 'cancelled' };
        if (isMeantForMember(error)) throw error;
        // A failed integrity check is reported as not retryable, unlike the general failure below.
        if (error instanceof TransferIntegrityError) throw unavailable(error.message);
        throw unavailable('The attachment could not be saved.', true);
      } finally {
        this.#isDownloading = false;
      }
    });
  }

  preview(selection: unknown, signal?: AbortSignal): Promise<ProductResult<TaskAttachmentImage>> {
    return this.#options.context.run(async () => {
      const chosen = validateInput(selection);
      try {
        return await this.#preview(chosen, signal);
      } catch (error) {
        // The preview result has no cancelled form, so an abort also ends up here as an error.
        throw isMeantForMember(error) ? error : unavailable('Image preview is unavailable.', true);
      }
    });
  }

  async #download(selection: CommentAttachmentSelection, signal?: AbortSignal): Promise<DownloadResult> {
    const access = await accessAttachment(this.#options, selection, signal);
    const { attachment } = access;
    const suggestedName = suggestedFileName(attachment.fileName);
    const destination = await this.#options.dialog.chooseDestination({ suggestedName }, signal);
    signal?.throwIfAborted();
    if (destination === null) return { status: 'cancelled' };
    if (!path.isAbsolute(destination) || destination.includes('\0')) {
      throw unavailable('Attachment save destination is invalid.');
    }
    // The dialog may have stayed open for a long time, so access and attachment are loaded afresh
    // before a download address is requested.
    await access.assertUnchanged();
    // Requested before the staging folder is made, so a refused download leaves nothing on disk.
    const response = await this.#request(access, signal);
    // Placed in the destination's own folder so that the final rename stays within one directory,
    // and a partial file never appears under the chosen name.
    const folder = await mkdtemp(path.join(path.dirname(destination), STAGING_PREFIX));
    try {
      const file = path.join(folder, 'download');
      // The "wx" flag makes opening fail if the file already exists, instead of writing into it.
      const handle = await open(file, 'wx', PRIVATE_FILE_MODE);
      try {
        await receiveVerified(response, attachment, (piece) => handle.writeFile(piece), signal);
        // Flushed before the rename, so the chosen name is not given to data that is still waiting
        // to be written.
        await handle.sync();
      } finally {
        await handle.close();
      }
      // The transfer may have been long; if access was lost or the attachment changed meanwhile,
      // the staged file is dropped and the destination stays untouched.
      await access.assertUnchanged();
      await rename(file, destination);
      return { status: 'saved' };
    } finally {
      // Runs on success as well. After the rename the staging folder is empty; after a failure it
      // still holds the partial file.
      discardBody(response);
      await removeTree(folder);
    }
  }

  async #preview(selection: CommentAttachmentSelection, signal?: AbortSignal): Promise<TaskAttachmentImage> {
    const access = await accessAttachment(this.#options, selection, signal);
    const { attachment } = access;
    const mimeType = attachment.mimeType.toLowerCase();
    // Decided from the stored metadata before any request, because a preview is gathered in
    // memory. The minimum of 1 refuses empty files, which a download would accept.
    if (
      !IMAGE_TYPES.includes(mimeType) ||
      !isWholeNumberWithin(attachment.byteSize, 1, MAX_COMMENT_IMAGE_BYTES)
    ) {
      throw unavailable('Image preview is unavailable.');
    }
    const response = await this.#request(access, signal);
    const pieces: Uint8Array[] = [];
    await receiveVerified(response, attachment, (piece) => void pieces.push(piece), signal);
    await access.assertUnchanged();
    return { dataUrl: `data:${mimeType};base64,${Buffer.concat(pieces).toString('base64')}` };
  }

  async #request(access: AttachmentAccess, signal: AbortSignal | undefined): Promise<Response> {
    const { attachment } = access;
    // Membership is asked again once the address exists and once more when the response arrives,
    // since both are waits during which the member can change.
    const address = await this.#options.cloud.createCommentAttachmentDownloadUrl(attachment, signal);
    await access.assertMember();
    // Asking for the identity encoding keeps the body's length and hash comparable with the stored
    // ones. A redirect makes the fetch reject, so the address checked here is the one that
    // answers.
    const response = await this.#fetch(signedAttachmentUrl(address, this.#origin, attachment.objectKey), {
      headers: { 'accept-encoding': 'identity' },
      cache: 'no-store',
      credentials: 'omit',
      redirect: 'error',
      ...(signal && { signal }),
    });
    try {
      await access.assertMember();
      await validateResponse(response, attachment.byteSize);
      return response;
    } catch (error) {
      // The caller never receives this response, so its body has to be discarded here.
      discardBody(response);
      throw error;
    }
  }
}

/** The address, if it leads to exactly this object of the configured backend. */
function signedAttachmentUrl(address: string, origin: string, objectKey: string): string {
  // URL.parse gives null for malformed text instead of throwing, and null then fails the origin
  // comparison.
  const url = address.length <= MAX_SIGNED_URL_LENGTH ? URL.parse(address) : null;
  // The path must match to the character, and the query may hold one non-empty token plus
  // download. So "?token=a&download=b.pdf" passes, while "?token=a&token=b" and "?token=a&x=1"
  // fail.
  if (
    url?.origin === origin &&
    url.pathname === `/storage/v1/object/sign/comment-attachments/${encodeObjectPath(objectKey)}` &&
    [url.username, url.password, url.hash].every((part) => part === '') &&
    url.searchParams.getAll('token').length === 1 &&
    url.searchParams.get('token') !== '' &&
    [...url.searchParams.keys()].every((name) => name === 'token' || name === 'download')
  ) {
    return url.href;
  }
  throw unavailable('Attachment download URL is invalid.');
}

async function validateResponse(response: Response, byteSize: number): Promise<void> {
  const { redirected, headers } = response;
  if (response.status !== 200 || redirected) {
    const status = await readRefusalStatus(response);
    const code = status === 401 ? 'unauthenticated' : status === 403 ? 'permission_denied' : 'unavailable';
    throw new CloudSupabaseError(code, 'Attachment download was rejected.', { status });
  }
  // A missing header counts as a match. With a stored size of 120, a content-length of "120" or
  // none passes and "100" is refused before the body is read.
  const isWhole = (headers.get('content-length') ?? String(byteSize)) === String(byteSize);
  if (!isWhole || (headers.get('content-encoding') ?? 'identity') !== 'identity') {
    throw unavailable('Attachment download size or encoding is invalid.');
  }
}

/** Removes what downloads into a folder left when the runtime was killed. */
export async function removeAbandonedDownloads(folder: string): Promise<void> {
  // A folder that cannot be listed counts as empty, so the sweep ends quietly.
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter((candidate) => candidate.startsWith(STAGING_PREFIX))) {
    const place = path.join(folder, name);
    // An entry that cannot be examined gets Infinity, which is never older than the limit, so it
    // stays. One changed 61 minutes ago is removed, one changed 59 minutes ago is kept.
    const changedAt = (await lstat(place).catch(() => null))?.mtimeMs ?? Infinity;
    if (changedAt < Date.now() - ABANDONED_AFTER_MS) await removeTree(place).catch(() => undefined);
  }
}

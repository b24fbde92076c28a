/*
 * Uploads the chosen local files of a comment one after another and returns their reservations in
 * the order of the handles. Each file goes through the same steps: authorize, resolve the handle
 * to a local address, open, hash, reserve, compare the reservation with the file, then stream the
 * bytes. One SteadyFile serves both the hash and the upload. The first failure rejects the whole
 * call, and an abort takes precedence over the error it caused.
 */
import { fileURLToPath } from 'node:url';
import {
  base64Json,
  encodeObjectPath,
  readBoundedResponseText,
  readRefusalStatus,
} from '../../cloud/http.ts';
import { MemberCalls, type AuthorizedCalls } from '../../cloud/transport.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { OpaqueAttachmentHandleIdSchema } from '../../contracts/harness/identifiers.ts';
import type { CollaborationRepository, ReservedAttachment } from '../../repositories/collaboration.ts';
import { FileChangedError, SteadyFile } from '../../support/steady-file.ts';
import { CloudSupabaseError, type CloudErrorCode } from '../../cloud/errors.ts';
import { areAttachmentFacts, MAX_COMMENT_ATTACHMENTS } from './comment-attachment.ts';
import { memberCalls, type TransferOptions } from './transfer-options.ts';

/**
 * Bounds how much of the storage service's reply is read after an upload.
 */
const MAX_REPLY_BYTES = 16 * 1024;

type Reservation = Awaited<ReturnType<CollaborationRepository['reserveCommentAttachment']>>;

/** A file that a member chose, known to the window by its handle only. */
export interface InputAttachment {
  /** The file's own "file:" address. */
  readonly uri: string;
  readonly displayName: string;
  readonly mimeType: string;
  readonly byteSize: number;
}

export interface InputAttachments {
  resolveInputAttachment(input: {
    readonly organizationId: string;
    readonly attachmentHandleId: string;
  }): Promise<InputAttachment>;
}

export interface CommentAttachmentTransferOptions extends TransferOptions {
  readonly collaboration: Pick<CollaborationRepository, 'reserveCommentAttachment'>;
  readonly resources: InputAttachments;
}

export interface CommentAttachmentSelection {
  readonly organizationId: string;
  readonly taskId: string;
  readonly attachmentHandleIds: readonly string[];
  readonly signal?: AbortSignal | undefined;
}

function invalid(message: string, cause?: unknown): CloudSupabaseError {
  return new CloudSupabaseError('invalid_argument', message, { cause });
}

/** Brings the files of a comment into the cloud before the comment is written, each proven to be the one that was chosen. */
export class SupabaseCommentAttachmentTransfer {
  readonly #calls: MemberCalls;
  readonly #options: CommentAttachmentTransferOptions;

  constructor(options: CommentAttachmentTransferOptions) {
    this.#options = options;
    this.#calls = memberCalls(options);
  }

  async prepare(selection: CommentAttachmentSelection): Promise<readonly ReservedAttachment[]> {
    const { organizationId, taskId, attachmentHandleIds, signal } = selection;
    signal?.throwIfAborted();
    // An empty selection is valid: the loop is skipped and an empty list comes back without any
    // cloud call.
    if (!isUuid(organizationId) || !isUuid(taskId) || attachmentHandleIds.length > MAX_COMMENT_ATTACHMENTS) {
      throw invalid('Task attachment selection is invalid.');
    }
    if (!attachmentHandleIds.every((id) => OpaqueAttachmentHandleIdSchema.safeParse(id).success)) {
      throw invalid('Task attachment handle is invalid.');
    }
    // A repeated handle would otherwise upload the same file twice within one comment.
    if (hasDuplicates(attachmentHandleIds)) {
      throw invalid('Task attachment handles must be unique.');
    }
    const uploaded: ReservedAttachment[] = [];
    for (const attachmentHandleId of attachmentHandleIds) {
      // Asked for again with each file: many large ones take longer than a token lives.
      const calls = await this.#authorize(signal);
      const attachment = await this.#resolve(organizationId, attachmentHandleId, signal);
      const file = await open(attachment);
      try {
        // The hash is part of the reservation request, so the file is read once in full before
        // anything is reserved and a second time for the upload.
        const contentHash = await hash(file, signal);
        const { displayName: fileName, mimeType } = attachment;
        const request = { taskId, fileName, mimeType, byteSize: file.size, contentHash };
        const reservation = await this.#options.collaboration.reserveCommentAttachment(request, signal);
        // Must come before the upload, which takes its path and content type from the reservation.
        assertReserved(reservation, { ...request, organizationId });
        await upload(calls, file, reservation, signal);
        uploaded.push(reservation.attachment);
      } finally {
        // Closes the file on failure too, before the error leaves the loop.
        await file.close();
      }
    }
    return Object.freeze(uploaded);
  }

  async #authorize(signal: AbortSignal | undefined): Promise<AuthorizedCalls> {
    try {
      return await this.#calls.authorize(signal);
    } catch (cause) {
      // An abort is rethrown as such. Otherwise only invalid_argument keeps its code, and any
      // other cause becomes unauthenticated.
      signal?.throwIfAborted();
      if (cause instanceof CloudSupabaseError && cause.code === 'invalid_argument') throw cause;
      throw new CloudSupabaseError('unauthenticated', 'Desktop session is unavailable.', { cause });
    }
  }

  async #resolve(
    organizationId: string,
    attachmentHandleId: string,
    signal: AbortSignal | undefined,
  ): Promise<InputAttachment> {
    const attachment = await this.#options.resources
      .resolveInputAttachment({ organizationId, attachmentHandleId })
      .catch((cause: unknown) => {
        throw invalid('Task attachment is unavailable.', cause);
      });
    // The resolver takes no signal, so an abort during its wait is noticed here.
    signal?.throwIfAborted();
    const { displayName: fileName, mimeType, byteSize } = attachment;
    // The same facts are required here as on download, with the display name judged as the file
    // name.
    if (areAttachmentFacts({ fileName, mimeType, byteSize })) return attachment;
    throw invalid('Task attachment metadata is invalid.');
  }
}

async function open({ uri, byteSize }: InputAttachment): Promise<SteadyFile> {
  const path = pathOf(uri);
  const file = await SteadyFile.open(path).catch((cause: unknown) => {
    throw invalid('Task attachment could not be opened.', cause);
  });
  // The size noted at selection must still hold. On a mismatch the file is closed here, because
  // the caller's finally does not cover a failed open.
  if (file.size === byteSize) return file;
  await file.close();
  throw invalid('Task attachment changed after selection.');
}

function pathOf(uri: string): string {
  try {
    const { protocol, host, username, password, search, hash: fragment } = new URL(uri);
    if (protocol === 'file:' && [host, username, password, search, fragment].every((part) => part === '')) {
      // Can throw as well, for example on an encoded slash; the catch leads that to the same
      // refusal.
      return fileURLToPath(uri);
    }
  } catch {
    // Refused like any other address that names no file.
  }
  throw invalid('Task attachment URI is invalid.');
}

async function hash(file: SteadyFile, signal: AbortSignal | undefined): Promise<string> {
  try {
    return await file.hash(signal);
  } catch (error) {
    // An aborted read also lands here and must not be reported as an unreadable file.
    signal?.throwIfAborted();
    throw readFailure(error);
  }
}

function readFailure(cause: unknown): CloudSupabaseError {
  const changed = cause instanceof FileChangedError;
  return invalid(
    changed ? 'Task attachment changed during upload.' : 'Task attachment could not be read.',
    cause,
  );
}

/** Before any byte leaves: what the backend holds ready must be for this very file. */
function assertReserved(
  { attachment, intentId }: Reservation,
  file: Parameters<CollaborationRepository['reserveCommentAttachment']>[0] & {
    readonly organizationId: string;
  },
): void {
  // Expected form: organization/task/(unchecked)/intent/blob. The third segment is skipped because
  // nothing in the request gives a value to compare it with.
  const [organizationId, taskId, , intent, end, ...rest] = attachment.objectPath.split('/');
  // The name is compared after trimming: for a file called " plan.pdf " the reservation must say
  // "plan.pdf". The other facts must match exactly.
  const isForFile =
    isUuid(intentId) &&
    attachment.fileName === file.fileName.trim() &&
    attachment.mimeType === file.mimeType &&
    attachment.byteSize === file.byteSize &&
    attachment.contentHash === file.contentHash &&
    organizationId === file.organizationId &&
    taskId === file.taskId &&
    intent === intentId &&
    end === 'blob' &&
    rest.length === 0;
  if (!isForFile) throw new CloudSupabaseError('unavailable', 'Task attachment reservation is malformed.');
}

async function upload(
  calls: AuthorizedCalls,
  file: SteadyFile,
  { attachment, bucketId, uploadUserMetadata }: Reservation,
  signal: AbortSignal | undefined,
): Promise<void> {
  // Filled in by the generator while the request runs, and read after the request has ended.
  let sent = 0;
  let fault: CloudSupabaseError | undefined;
  // Hands the file over piece by piece, so it is never held in memory whole.
  async function* content() {
    try {
      for await (const piece of file.pieces(signal)) {
        sent += piece.byteLength;
        yield piece;
      }
    } catch (error) {
      // The HTTP client reports only that the request broke off.
      fault = readFailure(error);
      throw error;
    }
  }
  try {
    // The length is declared from the opened file, whose size was matched against the selection.
    // With x-upsert set to false, an object already stored under this path is not overwritten.
    const response = await calls.fetchWithKey({
      path: `/storage/v1/object/${bucketId}/${encodeObjectPath(attachment.objectPath)}`,
      method: 'POST',
      headers: {
        'cache-control': 'max-age=3600',
        'content-length': String(file.size),
        'content-type': attachment.mimeType,
        'x-metadata': base64Json(uploadUserMetadata),
        'x-upsert': 'false',
      },
      body: ReadableStream.from(content()),
    });
    if (!response.ok) {
      const status = await readRefusalStatus(response);
      throw new CloudSupabaseError(codeOf(status), 'Task attachment upload was rejected.', { status });
    }
    // The reply's text is not used, but it is read before the upload counts as done, so a broken
    // reply fails the upload.
    await readBoundedResponseText(response, MAX_REPLY_BYTES);
  } catch (cause) {
    // The order matters: an abort comes first, then the file's own read error, which explains a
    // broken request better than the client's error, then an error that already has a code.
    signal?.throwIfAborted();
    if (fault) throw fault;
    if (cause instanceof CloudSupabaseError) throw cause;
    throw new CloudSupabaseError('unavailable', 'Task attachment upload is unavailable.', { cause });
  }
  // A success status alone is not enough: if the file has 100 bytes and 60 were handed over, the
  // upload still fails.
  if (sent !== file.size) throw invalid('Task attachment upload was incomplete.');
}

/**
 * Statuses outside the three named ones split at 500: 503 gives unavailable, while 400 or 413
 * gives failed_precondition.
 */
function codeOf(status: number): CloudErrorCode {
  if (status === 401) return 'unauthenticated';
  if (status === 403) return 'permission_denied';
  if (status === 409) return 'conflict';
  return status >= 500 ? 'unavailable' : 'failed_precondition';
}

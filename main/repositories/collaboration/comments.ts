/*
 * Reads and adds task comments and manages the files attached to them. A new file needs its calls
 * in order: reserveCommentAttachment gets a checked reservation, uploadCommentAttachment sends the
 * content under it, and addComment names the attachment in the new comment. The attachment record
 * made from the reservation is what the last two steps share. A comment that comes back goes
 * through mapTaskComment, and one loaded by identity is also compared with what was asked for.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { mapTaskComment, type CommentAttachment, type TaskComment } from '../mappers/task.ts';
import { COMMENT_COLUMNS } from '../shared/columns.ts';
import { readPage, type Page, type PageRequest } from '../shared/paging.ts';
import { asRow } from '../shared/replies.ts';
import { asJsonObject, invalidRow } from '../shared/row-values.ts';
import { edgeCall, type RepositoryTransport } from '../shared/transport.ts';
import { equals, readOne } from '../shared/reads.ts';

/**
 * A reservation that names another bucket fails the schema below.
 */
const BUCKET = 'comment-attachments';
/**
 * 50 MiB, or 52,428,800 bytes. A reservation of exactly this size still passes, and so does an
 * empty file.
 */
const MAX_ATTACHMENT_BYTES = 50 * 1024 * 1024;

export async function loadTaskComment(
  transport: CloudTransport,
  organizationId: string,
  taskId: string,
  commentId: string,
  signal?: AbortSignal,
): Promise<TaskComment | null> {
  const comment = await readOne(
    transport,
    {
      table: 'task_comments',
      columns: COMMENT_COLUMNS,
      filters: [
        equals('organization_id', organizationId),
        equals('task_id', taskId),
        equals('id', commentId),
      ],
      map: mapTaskComment,
    },
    signal,
  );
  // No match is an ordinary answer, kept apart from the error below.
  if (!comment) return null;
  // The filters already ask for these three identities. Comparing them again on the mapped row
  // means that a reply from another organization or task ends in an error and is not shown.
  if (comment.organizationId === organizationId && comment.taskId === taskId && comment.id === commentId) {
    return comment;
  }
  throw new CloudSupabaseError('permission_denied', 'Task comment scope is invalid.');
}

/** The newest comments first. */
export function listTaskComments(
  transport: CloudTransport,
  organizationId: string,
  taskId: string,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<TaskComment>> {
  return readPage(
    transport,
    {
      table: 'task_comments',
      columns: COMMENT_COLUMNS,
      filters: [equals('organization_id', organizationId), equals('task_id', taskId)],
      orderColumn: 'created_at',
      map: mapTaskComment,
    },
    page,
    signal,
  );
}

/**
 * The file as the reservation describes it. Its objectPath comes from the backend and is not built
 * here.
 */
export interface ReservedAttachment {
  readonly byteSize: number;
  readonly contentHash: string;
  readonly fileName: string;
  readonly mimeType: string;
  readonly objectPath: string;
}

/**
 * Strict objects refuse unknown keys, so a field that the backend adds must be added here first.
 * The shape alone cannot show that the parts belong together, which is why the refinement follows.
 */
const ReservationSchema = z
  .strictObject({
    attachment: z.strictObject({
      byte_size: z.int().min(0).max(MAX_ATTACHMENT_BYTES),
      file_name: z.string(),
      mime_type: z.string(),
      object_path: z.string(),
      sha256: z.string().regex(SHA256_HEX_PATTERN),
    }),
    bucket_id: z.literal(BUCKET),
    reservation_id: UuidSchema,
    upload_user_metadata: z.strictObject({
      file_name: z.string(),
      organization_id: UuidSchema,
      sha256: z.string(),
      task_id: UuidSchema,
      uploader_user_id: UuidSchema,
    }),
  })
  .refine(({ attachment, reservation_id: reservationId, upload_user_metadata: metadata }) => {
    // The path must be made of the other identities in this order. With organization o, task t,
    // uploader u and reservation r it has to read 'o/t/u/r/blob'; a path that points to another
    // task or reservation is refused.
    const { organization_id: organizationId, task_id: taskId, uploader_user_id: uploaderId } = metadata;
    return (
      metadata.file_name === attachment.file_name &&
      metadata.sha256 === attachment.sha256 &&
      attachment.object_path === [organizationId, taskId, uploaderId, reservationId, 'blob'].join('/')
    );
  }, 'Expected a reservation whose parts agree.');

export type CommentAttachmentReservation = ReturnType<typeof mapAttachmentReservation>;

/**
 * Turns the reply into the form that uploadCommentAttachment takes. The outer object and its two
 * nested ones are checked first under labels of their own, then the schema tests the fields and
 * how they agree.
 */
export function mapAttachmentReservation(reply: unknown) {
  const label = 'Comment attachment reservation';
  const reservation = asJsonObject(reply, label);
  asJsonObject(reservation['attachment'], `${label} attachment`);
  // Kept under the backend's own key names, because the upload passes it on as a whole.
  const uploadUserMetadata = asJsonObject(reservation['upload_user_metadata'], `${label} upload metadata`);
  const { success, data, error } = ReservationSchema.safeParse(reservation);
  if (!success) return invalidRow('Comment attachment reservation is malformed.', error);
  const attachment: ReservedAttachment = {
    byteSize: data.attachment.byte_size,
    contentHash: data.attachment.sha256,
    fileName: data.attachment.file_name,
    mimeType: data.attachment.mime_type,
    objectPath: data.attachment.object_path,
  };
  // The reservation's identity is called intentId from here on.
  return { attachment, bucketId: data.bucket_id, intentId: data.reservation_id, uploadUserMetadata };
}

export interface AttachmentRequest {
  readonly taskId: string;
  readonly fileName: string;
  readonly mimeType: string;
  readonly byteSize: number;
  readonly contentHash: string;
}

export async function reserveCommentAttachment(
  transport: CloudTransport,
  input: AttachmentRequest,
  signal?: AbortSignal,
): Promise<CommentAttachmentReservation> {
  const file = {
    attachment_byte_size: input.byteSize,
    attachment_file_name: input.fileName,
    attachment_mime_type: input.mimeType,
    attachment_sha256: input.contentHash,
    target_task_id: input.taskId,
  };
  return mapAttachmentReservation(await transport.rpc('reserve_comment_attachment', file, signal));
}

/**
 * Takes the reservation as mapAttachmentReservation returns it, with content that should be the
 * file it was made for. The attachment is returned only after the upload has succeeded, ready to
 * be listed in addComment.
 */
export async function uploadCommentAttachment(
  transport: RepositoryTransport,
  { attachment, intentId, uploadUserMetadata }: CommentAttachmentReservation,
  content: Blob,
  signal?: AbortSignal,
): Promise<ReservedAttachment> {
  const { byteSize, mimeType, objectPath } = attachment;
  await edgeCall(
    transport,
    'uploadCommentAttachment',
  )({
    byteSize,
    content,
    intentId,
    mimeType,
    objectPath,
    uploadUserMetadata,
    signal,
  });
  return attachment;
}

export async function createCommentAttachmentDownloadUrl(
  transport: RepositoryTransport,
  { fileName, objectKey }: Pick<CommentAttachment, 'fileName' | 'objectKey'>,
  signal?: AbortSignal,
): Promise<string> {
  // The objectKey of a stored comment's attachment plays the part that objectPath plays in a
  // reservation.
  const createUrl = edgeCall(transport, 'createCommentAttachmentDownloadUrl');
  return createUrl({ fileName, objectPath: objectKey, signal });
}

export interface NewComment {
  readonly taskId: string;
  readonly body: string;
  /**
   * Attachments that have been uploaded. Leaving this out means the same as an empty list.
   */
  readonly attachments?: readonly ReservedAttachment[];
  readonly idempotencyKey: string;
}

export async function addComment(
  transport: CloudTransport,
  { taskId, body, attachments = [], idempotencyKey }: NewComment,
  signal?: AbortSignal,
): Promise<TaskComment> {
  // Undoes the renaming done in mapAttachmentReservation, so contentHash becomes sha256 again. The
  // two mappings have to change together.
  const comment = {
    comment_attachments: attachments.map((attachment) => ({
      byte_size: attachment.byteSize,
      file_name: attachment.fileName,
      mime_type: attachment.mimeType,
      object_path: attachment.objectPath,
      sha256: attachment.contentHash,
    })),
    comment_body: body,
    comment_key: idempotencyKey,
    target_task_id: taskId,
  };
  return mapTaskComment(asRow(await transport.rpc('finalize_task_comment', comment, signal)));
}

/**
 * Names the file by its path within the comment and returns the comment mapped from the reply, so
 * a caller can replace its copy without another read.
 */
export async function removeCommentAttachment(
  transport: CloudTransport,
  commentId: string,
  objectPath: string,
  signal?: AbortSignal,
): Promise<TaskComment> {
  const target = { target_comment_id: commentId, target_object_path: objectPath };
  return mapTaskComment(asRow(await transport.rpc('remove_comment_attachment', target, signal)));
}

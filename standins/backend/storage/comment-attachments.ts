/*
 * Reserves places for files attached to task comments, accepts them when the comment is written
 * and takes them away again on request. A client first reserves a place, which yields an
 * attachment record and the upload's metadata, then uploads the bytes, and then sends the same
 * record along with its comment. redeemAttachments compares that record with the reservation, so
 * it has to run after the upload. Both sides share the size, name, type and hash schemas defined
 * at the top, and all storage goes through Objects under one bucket name.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { SHA256_HEX_PATTERN } from '../../../main/contracts/values/text-forms.ts';
import { refuse } from '../http/errors.ts';
import { type Context, procedure, uuid } from '../procedures/procedure.ts';
import { assertMay, findTask } from '../procedures/task-access.ts';
import type { Attachment } from '../store/collections.ts';
import { Objects } from './objects.ts';

export const COMMENT_BUCKET = 'comment-attachments';

const MAX_FILE_BYTES = 50 * 1024 * 1024;
const digest = z.string().regex(SHA256_HEX_PATTERN);
const mimeType = z
  .string()
  .regex(/^[\w!#$&^.+-]+\/[\w!#$&^.+-]+$/)
  .max(255);
/**
 * Trimming comes before the length checks, so a name made only of blanks fails min(1). The pattern
 * refuses slashes, backslashes and control characters: "a b.txt" passes, "a/b.txt" does not.
 */
const fileName = z
  .string()
  .trim()
  .min(1)
  .max(255)
  .regex(/^[^/\\\p{Cc}]+$/u);

const file = {
  byte_size: z.int().min(0).max(MAX_FILE_BYTES),
  file_name: fileName,
  mime_type: mimeType,
  sha256: digest,
};

/** Attachments as a new comment names them. */
export const newAttachments = z.array(z.strictObject({ ...file, object_path: z.string().max(512) })).max(20);

export const ATTACHMENT_PROCEDURES = {
  reserve_comment_attachment: procedure(
    {
      attachment_byte_size: file.byte_size,
      attachment_file_name: fileName,
      attachment_mime_type: mimeType,
      attachment_sha256: digest,
      target_task_id: uuid,
    },
    (context, input) => {
      const { caller, store, clock } = context;
      const task = findTask(context, input.target_task_id);
      assertMay(context, task, 'comment');
      const id = randomUUID();
      // The task id stands second in object_path, at index 1 after a split on "/", and
      // redeemAttachments relies on that position to tie the file to its task.
      const attachment = {
        byte_size: input.attachment_byte_size,
        file_name: input.attachment_file_name,
        mime_type: input.attachment_mime_type,
        object_path: [task.organization_id, task.id, caller.id, id, 'blob'].join('/'),
        sha256: input.attachment_sha256,
      };
      const metadata = {
        file_name: attachment.file_name,
        organization_id: task.organization_id,
        sha256: attachment.sha256,
        task_id: task.id,
        uploader_user_id: caller.id,
      };
      const { object_path: path, ...reserved } = attachment;
      new Objects(store.database, clock).reserve(caller.id, {
        ...reserved,
        id,
        bucket: COMMENT_BUCKET,
        path,
        metadata: JSON.stringify(metadata),
      });
      return { attachment, bucket_id: COMMENT_BUCKET, reservation_id: id, upload_user_metadata: metadata };
    },
  ),

  remove_comment_attachment: procedure(
    { target_comment_id: uuid, target_object_path: z.string().max(512) },
    ({ store, caller, clock }, { target_comment_id: id, target_object_path: path }) => {
      const comment = store.find('task_comments', id);
      if (!comment || comment.author_user_id !== caller.id) throw refuse.notFound('comment_not_found');
      // An unchanged length means the path is not on this comment. That is settled before anything
      // is deleted, so the caller cannot remove an object that their own comment does not list.
      const attachments = comment.attachments.filter(({ object_path: own }) => own !== path);
      if (attachments.length === comment.attachments.length) throw refuse.notFound('attachment_not_found');
      new Objects(store.database, clock).remove(COMMENT_BUCKET, path);
      return store.save('task_comments', { id, attachments });
    },
  ),
};

/** Gives uploaded files to the comment that is being written. Each was reserved for this task, and is used once. */
export function redeemAttachments(
  { store, caller, clock }: Context,
  taskId: string,
  attachments: readonly Attachment[],
): readonly Attachment[] {
  const objects = new Objects(store.database, clock);
  for (const attachment of attachments) {
    const { object_path: path, file_name: name, sha256, byte_size: size, mime_type: type } = attachment;
    // redeem deletes the reservation it returns, so a path listed twice in one comment fails on
    // its second turn.
    const reservation = objects.redeem(caller.id, COMMENT_BUCKET, path);
    // Without a reservation, file_name reads as undefined and differs from any name, so the second
    // test already refuses and the plain property reads after it are not reached.
    if (
      path.split('/')[1] !== taskId ||
      reservation?.file_name !== name ||
      reservation.sha256 !== sha256 ||
      reservation.byte_size !== size ||
      reservation.mime_type !== type
    ) {
      throw refuse.argument('attachment_not_reserved');
    }
  }
  return attachments;
}

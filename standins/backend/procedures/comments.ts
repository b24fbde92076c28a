/*
 * Stores a comment on a task together with the files uploaded for it. The raw attachments are
 * checked first and reduced to strings of hash and name, and the command then runs on that reduced
 * input. The full attachments reach the handler beside the input, through writeComment's argument.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { refuse } from '../http/errors.ts';
import { newAttachments, redeemAttachments } from '../storage/comment-attachments.ts';
import type { Attachment } from '../store/collections.ts';
import { type Procedure, command, uuid } from './procedure.ts';
import { assertMay, findTask } from './task-access.ts';

/**
 * Built anew for each call, because the handler needs that call's attachments, while the command's
 * own input holds only their short form.
 */
const writeComment = (attachments: readonly Attachment[]) =>
  command(
    'comment_key',
    {
      comment_attachments: z.array(z.string()),
      comment_body: z.string().trim().min(1).max(131_072),
      comment_key: uuid,
      target_task_id: uuid,
    },
    (context, input) => {
      // The task is found and the right to comment is checked before any attachment is redeemed.
      const task = findTask(context, input.target_task_id);
      assertMay(context, task, 'comment');
      return context.store.save('task_comments', {
        id: randomUUID(),
        organization_id: task.organization_id,
        task_id: task.id,
        author_user_id: context.caller.id,
        body: input.comment_body,
        attachments: redeemAttachments(context, task.id, attachments),
      });
    },
  );

const finalizeComment: Procedure = {
  run(context, name, input) {
    // A failed parse leaves data undefined, which is refused below; an empty list is still a list
    // and goes on.
    const { data: attachments } = newAttachments.safeParse(input['comment_attachments']);
    if (!attachments) throw refuse.argument('comment_attachments');
    // Whoever sends the command again uploads its files again: they lie elsewhere, and are the same files.
    const files = attachments.map(({ file_name: file, sha256 }) => `${sha256} ${file}`);
    return writeComment(attachments).run(context, name, { ...input, comment_attachments: files });
  },
};

export const COMMENT_PROCEDURES = { finalize_task_comment: finalizeComment };

import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { refuse } from '../http/errors.ts';
import { command, uuid } from './procedure.ts';
import { assertMay, findTask } from './task-access.ts';

export const COMMENT_PROCEDURES = {
  finalize_task_comment: command(
    'comment_key',
    {
      comment_attachments: z.array(z.json()).max(20),
      comment_body: z.string().trim().min(1).max(131_072),
      comment_key: uuid,
      target_task_id: uuid,
    },
    (context, input) => {
      const task = findTask(context, input.target_task_id);
      assertMay(context, task, 'comment');
      // An attachment names a reservation, and this server has given out none.
      if (input.comment_attachments.length > 0) throw refuse.argument('attachment_not_reserved');
      return context.store.save('task_comments', {
        id: randomUUID(),
        organization_id: task.organization_id,
        task_id: task.id,
        author_user_id: context.caller.id,
        body: input.comment_body,
      });
    },
  ),
};

/*
 * Establishes a member's access to one comment attachment and returns closures that repeat the
 * checks later. The organization and user active at the start are captured, and later checks
 * compare the then active context with that pair, so switching account or organization midway ends
 * the work. Access runs from task to comment to the attachment in the comment's own list, with
 * membership asked again after each load. The caller keeps the returned attachment as a snapshot,
 * against which assertUnchanged compares a fresh load.
 */
import type { CommentAttachmentSelection } from '../../contracts/product/attachment-selection.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import {
  foreignAttachment,
  resolveTaskCommentAttachment,
  type StoredAttachment,
} from './comment-attachment.ts';

const UNCHANGING = ['objectKey', 'contentHash', 'byteSize', 'fileName', 'mimeType'] as const;

export interface AccessSources {
  readonly context: { active(): Promise<{ readonly organizationId: string; readonly userId: string }> };
  readonly cloud: Pick<CollaborationRepository, 'loadTask' | 'loadTaskComment'>;
}

/** One member's right to one attachment, to be asked for again after every wait. */
export interface AttachmentAccess {
  readonly attachment: StoredAttachment;
  assertMember(): Promise<void>;
  assertUnchanged(): Promise<void>;
}

export async function accessAttachment(
  { context, cloud }: AccessSources,
  { taskId, commentId, attachmentId }: CommentAttachmentSelection,
  signal: AbortSignal | undefined,
): Promise<AttachmentAccess> {
  signal?.throwIfAborted();
  const { organizationId, userId } = await context.active();

  const assertMember = async () => {
    // Tested before and after the wait, because an abort can arrive while the context is being
    // read.
    signal?.throwIfAborted();
    const now = await context.active();
    signal?.throwIfAborted();
    if (now.organizationId === organizationId && now.userId === userId) return;
    throw new ProductBoundaryError('forbidden', 'Comment attachment access changed. Try again.');
  };

  const authorize = async () => {
    await assertMember();
    const task = await cloud.loadTask(organizationId, taskId, signal);
    await assertMember();
    // A missing task yields undefined here, so it fails the same comparison as a task with another
    // id.
    if (task?.id !== taskId || task.organizationId !== organizationId) {
      throw new ProductBoundaryError('forbidden', 'Task access is unavailable.');
    }
    const comment = await cloud.loadTaskComment(organizationId, taskId, commentId, signal);
    await assertMember();
    if (!comment) throw foreignAttachment();
    return resolveTaskCommentAttachment({ organizationId, taskId, commentId, attachmentId }, comment);
  };

  const attachment = await authorize();
  return {
    attachment,
    assertMember,
    async assertUnchanged() {
      // A changed objectKey already fails inside this call, since the attachment id is derived
      // from it; a changed hash, size, name or type that is still valid reaches the comparison and
      // gives a conflict.
      const now = await authorize();
      if (UNCHANGING.every((field) => now[field] === attachment[field])) return;
      throw new ProductBoundaryError('conflict', 'Comment attachment changed. Refresh before downloading.');
    },
  };
}

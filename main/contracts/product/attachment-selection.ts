/*
 * Checks a request to download a comment's attachment and hands back a typed copy, or throws one
 * and the same refusal whatever is wrong.
 */
import { isUuid } from '../values/identifiers.ts';
import { hasExactKeys, isPlainRecord } from '../values/records.ts';
import { ProductBoundaryError } from './boundary-error.ts';

/**
 * Anchored at both ends: the prefix, then exactly 64 lowercase hex digits.
 */
export const COMMENT_ATTACHMENT_ID_PATTERN = /^comment_attachment_[0-9a-f]{64}$/;

export interface CommentAttachmentSelection {
  readonly taskId: string;
  readonly commentId: string;
  readonly attachmentId: string;
}

/** Holds the choice of a comment's attachment to its form before anything is downloaded. */
export function validateInput(selection: unknown): CommentAttachmentSelection {
  if (!isPlainRecord(selection) || !hasExactKeys(selection, ['taskId', 'commentId', 'attachmentId'])) {
    throw refusal();
  }
  const { taskId, commentId, attachmentId } = selection;
  if (
    !isUuid(taskId) ||
    !isUuid(commentId) ||
    typeof attachmentId !== 'string' ||
    !COMMENT_ATTACHMENT_ID_PATTERN.test(attachmentId)
  ) {
    throw refusal();
  }
  // A new object with the checked values, not the one passed in.
  return { taskId, commentId, attachmentId };
}

/**
 * `retryable` keeps its default of false, as the same selection would fail again.
 */
function refusal(): ProductBoundaryError {
  return new ProductBoundaryError('unavailable', 'Attachment download selection is invalid.');
}

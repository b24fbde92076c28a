/*
 * Holds the rules for what counts as a valid comment attachment and turns an opaque attachment id
 * back into a stored record. The id is a hash, so it cannot be reversed: resolving recomputes the
 * id for the attachments of the given comment and looks for the match. The match is then judged by
 * its object key and its facts before a frozen copy is returned. The upload side shares the fact
 * check and the count limit.
 */
import { COMMENT_ATTACHMENT_ID_PATTERN } from '../../contracts/product/attachment-selection.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import type { TaskComment } from '../../repositories/records.ts';
import { sha256 } from '../../support/digest.ts';

export const MAX_COMMENT_ATTACHMENTS = 20;
const MAX_ATTACHMENT_BYTES = 50 * 1024 * 1024;
const MAX_NAME_LENGTH = 255;
const MAX_OBJECT_KEY_LENGTH = 512;
/**
 * Both halves start with a letter or digit and run to 127 characters at most. Parameters do not
 * fit: "text/plain" passes, "text/plain; charset=utf-8" fails on the semicolon.
 */
const MIME_TYPE_PATTERN = /^[A-Za-z0-9][A-Za-z0-9!#$&^_.+-]{0,126}\/[A-Za-z0-9][A-Za-z0-9!#$&^_.+-]{0,126}$/;

export type StoredAttachment = TaskComment['attachments'][number];

interface AttachmentFacts {
  readonly fileName: string;
  readonly mimeType: string;
  readonly byteSize: number;
}

/** What holds for every attachment of a comment, on its way up and down. */
export function areAttachmentFacts({ fileName, mimeType, byteSize }: AttachmentFacts): boolean {
  // Empty files are allowed, blank names are not. Refusing slashes, backslashes and control
  // characters keeps the name a single path segment.
  return (
    isWholeNumberWithin(byteSize, 0, MAX_ATTACHMENT_BYTES) &&
    fileName.length <= MAX_NAME_LENGTH &&
    fileName.trim() !== '' &&
    !/[/\\\p{Cc}]/u.test(fileName) &&
    mimeType.length <= MAX_NAME_LENGTH &&
    MIME_TYPE_PATTERN.test(mimeType)
  );
}

/** Names an attachment to the window, which never learns where it is stored. */
export function taskCommentAttachmentId(commentId: string, objectKey: string): string {
  if (!isUuid(commentId) || objectKey.length > MAX_OBJECT_KEY_LENGTH) throw invalidMetadata();
  // The comment id is part of the hash, so one object listed under two comments gets two different
  // ids. The NUL keeps the two inputs apart.
  return `comment_attachment_${sha256(`${commentId}\0${objectKey}`)}`;
}

interface AttachmentReference {
  readonly organizationId: string;
  readonly taskId: string;
  readonly commentId: string;
  readonly attachmentId: string;
}

/** The one attachment of a comment that an id names, if the comment and the attachment are what they claim to be. */
export function resolveTaskCommentAttachment(
  { organizationId, taskId, commentId, attachmentId }: AttachmentReference,
  comment: TaskComment,
): StoredAttachment {
  // Settled before any id is computed, because taskCommentAttachmentId throws on a comment id that
  // is no UUID.
  const isRequested =
    [organizationId, taskId, commentId].every(isUuid) &&
    COMMENT_ATTACHMENT_ID_PATTERN.test(attachmentId) &&
    comment.id === commentId &&
    comment.organizationId === organizationId &&
    comment.taskId === taskId &&
    comment.attachments.length <= MAX_COMMENT_ATTACHMENTS;
  const [attachment, ...others] = isRequested
    ? comment.attachments.filter(
        ({ objectKey }) => taskCommentAttachmentId(commentId, objectKey) === attachmentId,
      )
    : [];
  // Two entries with the same objectKey would both match; that ambiguity is refused just like no
  // match.
  if (!attachment || others.length > 0) throw foreignAttachment();
  // A valid key has exactly five segments, organization/task/uploader/intent/blob; a sixth lands
  // in rest and fails. With a null author, the uploader need only be a UUID.
  const [organization, task, uploader, intent, end, ...rest] = attachment.objectKey.split('/');
  const isValid =
    organization === organizationId &&
    task === taskId &&
    isUuid(uploader) &&
    (comment.authorUserId === null || comment.authorUserId === uploader) &&
    isUuid(intent) &&
    end === 'blob' &&
    rest.length === 0 &&
    SHA256_HEX_PATTERN.test(attachment.contentHash) &&
    areAttachmentFacts(attachment);
  if (!isValid) throw invalidMetadata();
  return Object.freeze({ ...attachment });
}

export function foreignAttachment(): ProductBoundaryError {
  return new ProductBoundaryError('forbidden', 'Comment attachment access is unavailable.');
}

function invalidMetadata(): ProductBoundaryError {
  return new ProductBoundaryError('unavailable', 'Comment attachment metadata is invalid.');
}

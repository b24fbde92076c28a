/*
 * Checks task comments, their attachments and the request to download one. The comment parser
 * builds on the attachment parser and is itself applied to the entries of a page. Labels such as
 * "comment id" are set by hand because comment and attachment share field names like id, and an
 * error should tell them apart.
 */
import { COMMENT_ATTACHMENT_ID_PATTERN } from '../../product/attachment-selection.ts';
import { parsePersonView } from '../people/people.ts';
import {
  ProductContractError,
  list,
  machineText,
  named,
  nullable,
  nullableText,
  oneOf,
  openText,
  optional,
  parseId,
  parsePage,
  parseTimestamp,
  record,
  text,
  whole,
  type Page,
} from '../primitives/index.ts';

const MAX_ATTACHMENT_BYTES = 1024 ** 3;
/**
 * Also limits the body of the add_comment command, so sending and showing share one maximum.
 */
export const MAX_COMMENT_LENGTH = 131_072;

export const parseAttachmentView = record({
  id: named('attachment id', parseId),
  name: named('attachment name', text(512)),
  mediaType: machineText(256),
  byteSize: whole(0, MAX_ATTACHMENT_BYTES),
});
export type AttachmentView = ReturnType<typeof parseAttachmentView>;

export const parseTaskCommentView = record({
  id: named('comment id', parseId),
  author: nullable(parsePersonView),
  kind: named('comment kind', oneOf(['automated', 'user'])),
  body: named('comment body', openText(MAX_COMMENT_LENGTH)),
  attachments: named('comment attachments', list(parseAttachmentView, 50)),
  createdAt: named('comment createdAt', parseTimestamp),
  /** The agent chat that an automated comment came from. */
  sessionName: optional(named('comment session name', nullableText(300))),
});
export type TaskCommentView = ReturnType<typeof parseTaskCommentView>;
export type TaskCommentPage = Page<TaskCommentView>;

/**
 * One page holds at most 100 comments.
 */
export function parseTaskCommentPage(value: unknown): TaskCommentPage {
  return parsePage(value, parseTaskCommentView, 100, 'task comment page');
}

export const parseTaskAttachmentDownloadInput = record({
  attachmentId: (value, label) => {
    const id = parseId(value, label);
    // An attachment id must first be a valid id in general and then also match the narrower form
    // for comment attachments.
    if (!COMMENT_ATTACHMENT_ID_PATTERN.test(id)) {
      throw new ProductContractError('Invalid comment attachment identifier');
    }
    return id;
  },
  taskId: parseId,
  commentId: parseId,
});
export type TaskAttachmentDownloadInput = ReturnType<typeof parseTaskAttachmentDownloadInput>;

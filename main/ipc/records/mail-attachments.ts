import { parseAbsolutePath } from '../../contracts/mail/fields.ts';
import { listOf } from '../../contracts/values/strict-records.ts';

export const MOST_PICKED_MAIL_ATTACHMENTS = 25;

/** The files that a member picked for an e-mail. */
export const parseMailAttachmentPaths = listOf(
  'attachments',
  MOST_PICKED_MAIL_ATTACHMENTS,
  parseAbsolutePath,
);

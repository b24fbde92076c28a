import { parseAbsolutePath } from '../mail/fields.ts';
import { listOf } from '../values/strict-records.ts';

export const MAX_PICKED_MAIL_ATTACHMENTS = 25;

/** The files that a member picked for an e-mail. */
export const parseMailAttachmentPaths = listOf('attachments', MAX_PICKED_MAIL_ATTACHMENTS, parseAbsolutePath);

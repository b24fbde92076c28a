import { boundedText, listOf, strictRecord } from '../values/strict-records.ts';
import { parseMailCalendarId, parseMailCalendarScope, parseMailCalendarTimestamp } from './fields.ts';
import { parseMailOutboxFailure } from './mail-records.ts';

/** Says that what a page shows of an account has changed. */
export const parseMailCalendarChange = strictRecord('change', {
  scope: parseMailCalendarScope,
  accountId: parseMailCalendarId,
  at: parseMailCalendarTimestamp,
});
export type MailCalendarChange = ReturnType<typeof parseMailCalendarChange>;

/** Says that a scheduled mail was not sent. */
export const parseMailOutboxNotice = strictRecord('outbox notice', {
  subject: boundedText('subject', 2048),
  reason: parseMailOutboxFailure,
});
export const MAX_OUTBOX_NOTICES = 100;
export const parseMailOutboxNotices = listOf('outbox notices', MAX_OUTBOX_NOTICES, parseMailOutboxNotice);
export type MailOutboxNotice = ReturnType<typeof parseMailOutboxNotice>;

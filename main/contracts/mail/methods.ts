/*
 * Pairs each mail and calendar method with a reader for its input and one for its result, and
 * derives the types and the check of a call from that one table. A call carries a method name and
 * an input; the name selects the entry, and the entry's input reader judges the input. Where a
 * method works with a single value, `only` checks a record and hands out just that field. A method
 * that is added to the table thereby joins the types and the check as well.
 */
import { methodCall, parseNoResult, type MethodCall } from '../values/method-tables.ts';
import { isPlainRecord } from '../values/records.ts';
import { flag, invalid, strictRecord, type Reader } from '../values/strict-records.ts';
import { parseMailCalendarAvailability } from './availability.ts';
import {
  parseCalendarAccounts,
  parseCalendarEvent,
  parseCalendarEventDraft,
  parseCalendarEvents,
  parseCalendarRange,
  parseCalendarRespondRequest,
  parseCalendarSummaries,
  parseCalendarUpdateRequest,
  parseCalendarVisibleRequest,
} from './calendar.ts';
import { parseMailCalendarId, parseMailCalendarScope } from './fields.ts';
import {
  parseMailInlineImages,
  parseMailInlineImagesRequest,
  parseMailRemoteImages,
  parseMailRemoteImagesRequest,
} from './images.ts';
import {
  parseMailAccounts,
  parseMailCopiedAttachments,
  parseMailDownloadedPath,
  parseMailFolders,
  parseMailListPage,
  parseMailSaveDraftResult,
  parseMailSendResult,
  parseMailThread,
} from './mail-records.ts';
import { parseMailOutboxNotices } from './notices.ts';
import {
  parseMailAttachmentRequest,
  parseMailDraft,
  parseMailListQuery,
  parseMailThreadActionRequest,
  parseMailThreadRequest,
} from './mail-requests.ts';

/**
 * For methods that take nothing: null, undefined and an empty record all become null, so what
 * comes out has one form. Other values throw, for example `{ all: true }`, so that input a method
 * would ignore does not go unnoticed.
 */
function parseNoInput(value: unknown): null {
  const isEmpty = isPlainRecord(value) && Object.keys(value).length === 0;
  if (value !== null && value !== undefined && !isEmpty) throw invalid('empty input');
  return null;
}

/** An input of one field, which is what the method works with. */
function only<const Key extends string, Value>(what: string, key: Key, read: Reader<Value>): Reader<Value> {
  // Built once per table entry and then reused for each value. The record is strict: with the key
  // 'eventId', `{ eventId: 'e' }` yields 'e', while a second field throws. TypeScript widens a
  // computed generic key to a plain string, so the exact type of the value is lost here and the
  // cast below restores it.
  const record = strictRecord(what, { [key]: read });
  return (value) => record(value)[key] as Value;
}

/** Everything that the Email and Calendar pages ask for. */
export const MAIL_CALENDAR_METHODS = {
  availability: {
    input: only('availability', 'scope', parseMailCalendarScope),
    result: parseMailCalendarAvailability,
  },
  mailAccounts: { input: parseNoInput, result: parseMailAccounts },
  mailFolders: { input: only('folders', 'accountId', parseMailCalendarId), result: parseMailFolders },
  listThreads: { input: parseMailListQuery, result: parseMailListPage },
  readThread: { input: parseMailThreadRequest, result: parseMailThread },
  applyThreadAction: { input: parseMailThreadActionRequest, result: parseNoResult },
  send: { input: parseMailDraft, result: parseMailSendResult },
  saveDraft: { input: parseMailDraft, result: parseMailSaveDraftResult },
  cancelScheduled: { input: only('scheduled', 'queuedId', parseMailCalendarId), result: parseNoResult },
  /** The scheduled mail that did not go out, of all accounts, also those that are no longer connected. */
  failedSends: { input: parseNoInput, result: parseMailOutboxNotices },
  downloadAttachment: { input: parseMailAttachmentRequest, result: parseMailDownloadedPath },
  /** Copies the attachments of a message that is forwarded, for the mail to take along. */
  copyAttachments: {
    input: strictRecord('attachments', { accountId: parseMailCalendarId, messageId: parseMailCalendarId }),
    result: parseMailCopiedAttachments,
  },
  revealDownload: { input: only('reveal', 'path', parseMailDownloadedPath), result: parseNoResult },
  inlineImages: { input: parseMailInlineImagesRequest, result: parseMailInlineImages },
  remoteImages: { input: parseMailRemoteImagesRequest, result: parseMailRemoteImages },
  calendarAccounts: { input: parseNoInput, result: parseCalendarAccounts },
  calendars: { input: parseNoInput, result: parseCalendarSummaries },
  setCalendarVisible: { input: parseCalendarVisibleRequest, result: parseNoResult },
  listEvents: { input: parseCalendarRange, result: parseCalendarEvents },
  createEvent: { input: parseCalendarEventDraft, result: parseCalendarEvent },
  updateEvent: { input: parseCalendarUpdateRequest, result: parseCalendarEvent },
  deleteEvent: { input: only('event', 'eventId', parseMailCalendarId), result: parseNoResult },
  respond: { input: parseCalendarRespondRequest, result: parseNoResult },
  refresh: { input: only('refresh', 'scope', parseMailCalendarScope), result: parseNoResult },
  /** A page was shown or hidden: its data are polled only while it is shown. */
  setActive: {
    input: strictRecord('active', { scope: parseMailCalendarScope, active: flag('active') }),
    result: parseNoResult,
  },
} as const;

/**
 * Taken from the table itself, whose `as const` keeps the method names and each entry's own
 * readers in the type.
 */
export type MailCalendarMethods = typeof MAIL_CALENDAR_METHODS;
export type MailCalendarInvocation = MethodCall<MailCalendarMethods>;

/**
 * The input reader serves only as a check here: the call is returned as it came, not with what the
 * reader made of it. A time written with +02:00 keeps that offset, and `{}` for a method without
 * input does not become null. Code that needs the converted form has to apply the entry's reader
 * itself. The two texts end up in the messages, as in "Invalid mail and calendar request" and
 * "Unknown mail and calendar operation".
 */
export const parseMailCalendarInvocation = methodCall(MAIL_CALENDAR_METHODS, {
  request: 'mail and calendar request',
  service: 'mail and calendar',
});

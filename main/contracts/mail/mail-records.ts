/*
 * Checks the mail data that passes between the runtime and the window: accounts, folders, threads
 * with their messages, and the results of sending, saving and downloading. Small readers are
 * combined into larger records, so a page of threads or a whole thread is checked down to its
 * single fields. The types are inferred from the readers and so cannot drift from them. Rules for
 * received mail are looser than those for addresses a member writes to.
 */
import { nullable } from '../values/field-kit.ts';
import {
  boundedText,
  choice,
  flag,
  invalid,
  listOf,
  optional,
  strictRecord,
  wholeNumber,
} from '../values/strict-records.ts';
import {
  MAIL_CALENDAR_LIMITS as LIMITS,
  line,
  lines,
  mailAddress,
  openLine,
  parseColor,
  parseCursor,
  parseMailCalendarId,
  parseMailCalendarTimestamp,
} from './fields.ts';

/**
 * The single source for the type and the reader below, so a new role is added here alone.
 */
export const FOLDER_ROLES = [
  'inbox',
  'starred',
  'snoozed',
  'sent',
  'drafts',
  'scheduled',
  'archive',
  'spam',
  'trash',
  'label',
] as const;
export type MailFolderRole = (typeof FOLDER_ROLES)[number];

/** Why a scheduled mail was not sent. */
export const OUTBOX_FAILURES = [
  'not_connected',
  'blocked',
  'unsupported',
  'rejected',
  'interrupted',
] as const;
export type MailOutboxFailure = (typeof OUTBOX_FAILURES)[number];

/**
 * A sender without a name is null; a blank name is refused, so a name that is there always has
 * something to show.
 */
const addressName = nullable(line('address name', LIMITS.name));

/** Whom a member writes to. */
export const parseMailAddress = strictRecord('address', {
  name: addressName,
  address: mailAddress('address'),
});

/** As received mail shows it, which need not be a good address. */
export const parseShownAddress = strictRecord('address', {
  name: addressName,
  address: openLine('address', LIMITS.address),
});
export type ShownAddress = ReturnType<typeof parseShownAddress>;

export const parseMailAccount = strictRecord('mail account', {
  /** The id of its connector. */
  id: parseMailCalendarId,
  provider: choice('mail provider', ['gmail', 'outlook']),
  address: openLine('account address', LIMITS.address),
  displayName: line('account name', LIMITS.name),
  syncedAt: nullable(parseMailCalendarTimestamp),
});
export type MailAccount = ReturnType<typeof parseMailAccount>;
export const parseMailAccounts = listOf('mail accounts', LIMITS.accounts, parseMailAccount);

/**
 * A folder belongs to one account through accountId, and color is null where it has none.
 */
export const parseMailFolder = strictRecord('folder', {
  id: parseMailCalendarId,
  accountId: parseMailCalendarId,
  role: choice('folder role', FOLDER_ROLES),
  name: line('folder name', LIMITS.name),
  unread: wholeNumber('unread count'),
  color: nullable(parseColor),
});
export type MailFolder = ReturnType<typeof parseMailFolder>;
export const parseMailFolders = listOf('folders', LIMITS.folders, parseMailFolder);

export const parseMailOutboxFailure = choice('failure', OUTBOX_FAILURES);

/**
 * The fields are read one by one, so failure may be null whatever the state is.
 */
export const parseScheduledState = strictRecord('scheduled state', {
  sendAt: parseMailCalendarTimestamp,
  state: choice('scheduled state', ['scheduled', 'sending', 'failed']),
  failure: nullable(parseMailOutboxFailure),
});

export const parseLabels = listOf('labels', LIMITS.labels, line('label', LIMITS.name));

/**
 * An empty subject is valid, and the snippet may hold line breaks. A null invitation means that
 * there is none, while an invitation whose eventId is null is one without a known event. scheduled
 * is null for a thread that has no scheduled state.
 */
export const parseMailThreadSummary = strictRecord('thread summary', {
  id: parseMailCalendarId,
  accountId: parseMailCalendarId,
  subject: openLine('subject', LIMITS.subject),
  snippet: lines('snippet', LIMITS.snippet),
  from: parseShownAddress,
  receivedAt: parseMailCalendarTimestamp,
  unread: flag('unread'),
  starred: flag('starred'),
  hasAttachments: flag('attachments flag'),
  labels: parseLabels,
  messageCount: wholeNumber('message count', 1),
  invitation: nullable(strictRecord('invitation', { eventId: nullable(parseMailCalendarId) })),
  scheduled: nullable(parseScheduledState),
});
export type MailThreadSummary = ReturnType<typeof parseMailThreadSummary>;

/**
 * The name must not be blank, so a nameless attachment needs a name before it gets here.
 */
export const parseMailAttachmentSummary = strictRecord('attachment', {
  id: parseMailCalendarId,
  name: line('attachment name', LIMITS.name),
  mimeType: line('attachment type', 255),
  /** 0 when the provider gives none. */
  size: wholeNumber('attachment size'),
});
export type MailAttachmentSummary = ReturnType<typeof parseMailAttachmentSummary>;

/**
 * Defined before the message reader because that reader uses it while the module loads. The list
 * may be empty.
 */
const shownAddresses = listOf('recipients', LIMITS.recipients, parseShownAddress);

/**
 * The text is required even when html is there, though it may be empty; html is null for a message
 * without it. The html is limited in length but not in its characters here, so this reader does no
 * sanitizing of its own. replyTo and draft may be left out, whereas to and cc must be lists.
 */
export const parseMailMessage = strictRecord('message', {
  id: parseMailCalendarId,
  threadId: parseMailCalendarId,
  from: parseShownAddress,
  /** Whom an answer goes to, where the sender has asked for that. */
  replyTo: optional(shownAddresses),
  to: shownAddresses,
  cc: shownAddresses,
  subject: openLine('subject', LIMITS.subject),
  sentAt: parseMailCalendarTimestamp,
  /** Already sanitized. */
  html: nullable(boundedText('html', LIMITS.html)),
  text: lines('text', LIMITS.text),
  attachments: listOf('attachments', LIMITS.attachments, parseMailAttachmentSummary),
  /** The member has not sent it yet. */
  draft: optional(flag('draft')),
});
export type MailMessage = ReturnType<typeof parseMailMessage>;

/**
 * Private because it cannot tell whether the messages belong to the summary; parseMailThread adds
 * that check.
 */
const readThread = strictRecord('thread', {
  summary: parseMailThreadSummary,
  messages: listOf('messages', LIMITS.messagesPerThread, parseMailMessage),
});
export type MailThread = ReturnType<typeof readThread>;

export function parseMailThread(value: unknown): MailThread {
  const thread = readThread(value);
  const { summary, messages } = thread;
  // The test for an empty list is needed because some gives false on one. With a summary t1,
  // messages of t1 and t2 are refused, since a single message of another thread is enough.
  if (messages.length === 0 || messages.some(({ threadId }) => threadId !== summary.id)) {
    throw invalid('thread messages');
  }
  return thread;
}

/**
 * One page holds at most 100 threads. total is null where no count is given, and 0 is a count.
 */
export const parseMailListPage = strictRecord('list page', {
  threads: listOf('threads', LIMITS.threadsPerPage, parseMailThreadSummary),
  nextCursor: parseCursor,
  total: nullable(wholeNumber('total')),
});
export type MailListPage = ReturnType<typeof parseMailListPage>;

/**
 * An id here refers to a mail that is still waiting to go out.
 */
export const parseMailSendResult = strictRecord('send result', {
  /** Null when the mail was sent at once. */
  queuedId: nullable(parseMailCalendarId),
});
export const parseMailSaveDraftResult = strictRecord('draft result', { draftId: parseMailCalendarId });
export const parseMailDownloadedPath = line('downloaded path', LIMITS.path);
/**
 * The two lists have different limits: at most 20 paths are copied, while up to 100 names may be
 * missing, as many as a message may have attachments. An attachment that fails is thus reported by
 * name next to the paths that worked.
 */
export const parseMailCopiedAttachments = strictRecord('copied attachments', {
  paths: listOf('copied paths', LIMITS.attachmentPaths, parseMailDownloadedPath),
  /** The names of those that could not be fetched. */
  missing: listOf('missing attachments', LIMITS.attachments, line('attachment name', LIMITS.name)),
});

/*
 * Checks untyped input for the mail methods and returns it typed, or throws when a value does not
 * fit. A request is described as a table with one reader per field. Rules that span a whole list
 * or two fields are added around such a reader and run after it, so they can rely on settled
 * shapes. The exported types are derived from the readers, so a changed field changes its type
 * too.
 */
import { hasDuplicates } from '../values/distinct.ts';
import { nullable } from '../values/field-kit.ts';
import {
  boundedText,
  choice,
  flag,
  invalid,
  listOf,
  optional,
  strictRecord,
  strictVariants,
} from '../values/strict-records.ts';
import {
  MAIL_CALENDAR_LIMITS as LIMITS,
  line,
  openLine,
  parseAbsolutePath,
  parseCursor,
  parseMailCalendarId,
  parseMailCalendarTimestamp,
} from './fields.ts';
import { parseLabels, parseMailAddress } from './mail-records.ts';

export const parseMailListQuery = strictRecord('list query', {
  accountId: parseMailCalendarId,
  folderId: parseMailCalendarId,
  filter: choice('list filter', ['all', 'unread', 'needs_reply', 'attachments']),
  search: nullable(line('search', LIMITS.search)),
  cursor: parseCursor,
});
export type MailListQuery = ReturnType<typeof parseMailListQuery>;

export const parseMailThreadRequest = strictRecord('thread request', {
  accountId: parseMailCalendarId,
  threadId: parseMailCalendarId,
});

/**
 * The `kind` picks the variant and with it the other fields, as in `{ kind: 'star', starred: true
 * }`.
 */
const readAction = strictVariants('thread action', {
  archive: {},
  trash: {},
  mark_read: { read: flag('read') },
  star: { starred: flag('starred') },
  move: { folderId: parseMailCalendarId },
  labels: { add: parseLabels, remove: parseLabels },
});
export type MailThreadAction = ReturnType<typeof readAction>;

export function parseMailThreadAction(value: unknown): MailThreadAction {
  const action = readAction(value);
  // A label change needs at least one label, and none may stand in both lists. Labels are compared
  // exactly: adding "Work" while removing "work" passes, adding and removing "Work" throws.
  if (action.kind === 'labels') {
    const { add, remove } = action;
    const changes = add.length + remove.length > 0 && !add.some((label) => remove.includes(label));
    if (!changes) throw invalid('label change');
  }
  return action;
}

const readThreadIds = listOf('thread ids', LIMITS.threadIdsPerAction, parseMailCalendarId);

export const parseMailThreadActionRequest = strictRecord('thread action request', {
  // The list reader sees to the ids and their number; an empty list and a repeated id are refused
  // here, so an action has at least one conversation and meets each once.
  threadIds: (value) => {
    const ids = readThreadIds(value);
    if (ids.length === 0 || hasDuplicates(ids)) throw invalid('thread ids');
    return ids;
  },
  accountId: parseMailCalendarId,
  /** The folder in which the member sees the conversations. */
  folderId: optional(parseMailCalendarId),
  /** Only this draft of the conversation goes to the trash. */
  draftId: optional(parseMailCalendarId),
  /** The move takes back the one that the member has just made. */
  undo: optional(flag('undo')),
  action: parseMailThreadAction,
});
export type MailThreadActionRequest = ReturnType<typeof parseMailThreadActionRequest>;

const readPaths = listOf('attachments', LIMITS.attachmentPaths, parseAbsolutePath);
const recipients = listOf('recipients', LIMITS.recipients, parseMailAddress);

const readDraft = strictRecord('draft', {
  mode: choice('draft mode', ['new', 'reply', 'reply_all', 'forward']),
  /** The message that it answers or forwards. */
  sourceMessageId: nullable(parseMailCalendarId),
  html: boundedText('draft body', LIMITS.html),
  attachmentPaths: (value) => {
    const paths = readPaths(value);
    if (hasDuplicates(paths)) throw invalid('attachments');
    return paths;
  },
  accountId: parseMailCalendarId,
  to: recipients,
  cc: recipients,
  bcc: recipients,
  subject: openLine('subject', LIMITS.subject),
  /** A later time schedules the mail. */
  sendAt: nullable(parseMailCalendarTimestamp),
});
export type MailDraft = ReturnType<typeof readDraft>;

export function parseMailDraft(value: unknown): MailDraft {
  const draft = readDraft(value);
  // Both sides must agree: a new mail has no source, and each other mode names one. For 'reply'
  // with null the left side is false and the right side true, so it throws; 'new' with null is
  // true on both sides and passes.
  if ((draft.mode === 'new') !== (draft.sourceMessageId === null)) throw invalid('draft source');
  return draft;
}

export const parseMailAttachmentRequest = strictRecord('attachment request', {
  accountId: parseMailCalendarId,
  messageId: parseMailCalendarId,
  attachmentId: parseMailCalendarId,
});

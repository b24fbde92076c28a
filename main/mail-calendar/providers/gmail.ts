/*
 * Maps the answers of the Gmail tools to folders, thread pages, full messages and draft ids.
 * Payloads are of unknown shape, so fields are read through tolerant helpers, and an entry without
 * a usable id is left out instead of failing the rest. Search results and conversations share
 * headOf and marksOf. Search entries are then grouped by threadsOf, while the messages of a
 * conversation also get recipients, body and attachments and pass parseMailMessage. No state is
 * kept between calls, and the caller hands in the current time.
 */
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import { type MailFolder, parseMailMessage } from '../../contracts/mail/mail-records.ts';
import { fieldsOf, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { firstAddress, parseAddressList } from '../content/addresses.ts';
import { cleanLine } from '../content/text.ts';
import {
  attachmentsOf,
  body,
  folder,
  GMAIL_ARCHIVE_FOLDER,
  isInvitationAttachment,
  labelNames,
  type MailMessageEntry,
  MAX_LISTED_MESSAGES,
  type ProviderThreadPage,
  replyTo,
  SCHEDULED_FOLDER,
  snippetOf,
  subjectOf,
  threadsOf,
} from './messages.ts';
import { iso } from '../provider-times.ts';
import { at, countOf, hexColor, providerId, recordsOf, requireList, textOf, validated } from './values.ts';

/**
 * Each row holds the id, the role and the shown name, and the rows stand in the order in which the
 * folders are returned.
 */
const FIXED_FOLDERS = [
  ['INBOX', 'inbox', 'Inbox'],
  ['STARRED', 'starred', 'Starred'],
  ['SENT', 'sent', 'Sent'],
  ['DRAFT', 'drafts', 'Drafts'],
  [SCHEDULED_FOLDER, 'scheduled', 'Scheduled'],
  [GMAIL_ARCHIVE_FOLDER, 'archive', 'Archive'],
  ['SPAM', 'spam', 'Spam'],
  ['TRASH', 'trash', 'Trash'],
] as const;

export function gmailFolders(payload: unknown, accountId: string): readonly MailFolder[] {
  // A label that repeats an id replaces the earlier one. Labels without a usable id all share the
  // key null, which is skipped below.
  const labels = new Map(
    recordsOf(requireList(at(payload, 'labels'), 'mailbox')).map((label) => [providerId(label['id']), label]),
  );
  // The thread count goes first, and a count of 0 stands, since only a missing value falls through
  // to the message count.
  const unread = (label?: PlainRecord) => label?.['threadsUnread'] ?? label?.['messagesUnread'];
  const fixed = FIXED_FOLDERS.map(([id, role, name]) =>
    folder(accountId, id, role, name, unread(labels.get(id))),
  );
  // What is left are the member's own labels. The check against the fixed ids keeps a label such
  // as INBOX from appearing twice even when its type is not given as system.
  const own = [...labels].flatMap(([id, label]) => {
    const name = cleanLine(label['name'], LIMITS.name);
    if (id === null || name === '' || label['type'] === 'system' || fixed.some((one) => one.id === id))
      return [];
    return {
      ...folder(accountId, id, 'label', name, unread(label)),
      color: hexColor(at(label, 'color', 'backgroundColor')),
    };
  });
  // Fixed folders lead, so the limit cuts from the end of the member's own labels first.
  return [...fixed, ...own].slice(0, LIMITS.folders);
}

/**
 * The list may be the payload itself or lie under one of three keys. The first key present wins,
 * even with an empty list, so messages is not looked at when emails is [].
 */
export function gmailSearchPage(payload: unknown, accountId: string, now: string): ProviderThreadPage {
  const { emails, messages, results, nextPageToken, resultSizeEstimate } = fieldsOf(payload);
  const list = requireList(
    Array.isArray(payload) ? payload : (emails ?? messages ?? results),
    'mailbox',
    MAX_LISTED_MESSAGES,
  );
  const listed = recordsOf(list).flatMap((entry) => {
    // There is no thread id to fall back on here, so a message without one becomes a conversation
    // under its own id.
    const head = headOf(entry, null, now);
    if (!head) return [];
    const { sentAt: receivedAt, ...shown } = head;
    // Attachments and invitations are not read from search entries. Both flags stay false until a
    // summary is built from the full messages.
    return {
      ...shown,
      ...marksOf(entry),
      receivedAt,
      snippet: snippetOf(entry['snippet']),
      recipient: parseAddressList(entry['to'])[0],
      hasAttachments: false,
      invitation: false,
    };
  });
  return {
    threads: threadsOf(accountId, listed),
    nextPageToken: textOf(nextPageToken),
    total: countOf(resultSizeEstimate),
  };
}

/** Oldest first. */
export function gmailThreadMessages(payload: unknown, now: string): readonly MailMessageEntry[] {
  // Stands in for entries that do not name their own thread.
  const threadId = providerId(at(payload, 'threadId'));
  const listed = recordsOf(requireList(at(payload, 'emails'), 'mailbox', MAX_LISTED_MESSAGES));
  // A discarded draft shows only in the trash, by itself.
  const kept = listed.filter((entry) => !(hasLabel(entry, 'DRAFT') && hasLabel(entry, 'TRASH')));
  // When every message is a discarded draft, all of them are kept, since the conversation would
  // otherwise come out empty.
  const entries = (kept.length > 0 ? kept : listed).flatMap((entry) => {
    const head = headOf(entry, threadId, now);
    const message =
      head &&
      validated(parseMailMessage, {
        ...head,
        ...replyTo(parseAddressList(headerValue(entry, 'replyTo') ?? headerValue(entry, 'Reply-To'))),
        to: parseAddressList(entry['to']),
        cc: parseAddressList(entry['cc']),
        ...body(at(entry, 'body', 'html'), at(entry, 'body', 'text')),
        attachments: attachmentsOf(entry['attachments']),
        ...(hasLabel(entry, 'DRAFT') && { draft: true }),
      });
    if (!message) return [];
    // The id may come under three names, and the first that yields text is taken. It is null when
    // none does.
    const internetMessageId =
      headerValue(entry, 'rfc822MessageId') ??
      headerValue(entry, 'internetMessageId') ??
      headerValue(entry, 'Message-ID');
    return {
      ...marksOf(entry),
      message,
      internetMessageId,
      labelIds: itemsOf(entry['labelIds']).filter((labelId) => typeof labelId === 'string'),
      invitation: message.attachments.some(isInvitationAttachment),
    };
  });
  // Comparing the times as text works only while iso writes them all in one format.
  // summaryFromMessages depends on this order.
  return entries.toSorted((left, right) => compareCodeUnits(left.message.sentAt, right.message.sentAt));
}

/** The drafts in a conversation that were not discarded. */
export function gmailDraftIds(payload: unknown): readonly string[] {
  // Unlike gmailThreadMessages, this returns an empty list when all drafts are discarded.
  return recordsOf(requireList(at(payload, 'emails'), 'mailbox', MAX_LISTED_MESSAGES))
    .filter((entry) => hasLabel(entry, 'DRAFT') && !hasLabel(entry, 'TRASH'))
    .flatMap(({ messageId, id }) => providerId(messageId ?? id) ?? []);
}

const hasLabel = ({ labelIds }: PlainRecord, id: string) => itemsOf(labelIds).includes(id);

/**
 * Null without a usable id, and both callers then skip the entry. An entry with only messageId
 * "m1" and no other thread id gets "m1" as its thread too.
 */
function headOf(entry: PlainRecord, fallbackThreadId: string | null, now: string) {
  const id = providerId(entry['messageId'] ?? entry['id']);
  if (id === null) return null;
  return {
    id,
    threadId: providerId(entry['threadId']) ?? fallbackThreadId ?? id,
    from: firstAddress(entry['from']),
    subject: subjectOf(entry['subject']),
    sentAt: iso(entry['internalDate'] ?? entry['date'], now),
  };
}

/**
 * Two fields are read: labels holds records with names, of which only the user's own are shown,
 * and labelIds holds the ids that tell unread and starred.
 */
function marksOf(entry: PlainRecord) {
  return {
    labels: labelNames(
      recordsOf(entry['labels'])
        .filter(({ type }) => type === 'user')
        .map(({ name }) => name),
    ),
    unread: hasLabel(entry, 'UNREAD'),
    starred: hasLabel(entry, 'STARRED'),
  };
}

/**
 * A field on the entry itself wins over one in its headers. Only the header search ignores case,
 * so "Reply-To" also finds a header "reply-to".
 */
function headerValue(entry: PlainRecord, name: string): string | null {
  const header = Object.entries(fieldsOf(entry['headers'])).find(
    ([key]) => key.toLowerCase() === name.toLowerCase(),
  );
  return textOf(entry[name]) ?? textOf(header?.[1]);
}

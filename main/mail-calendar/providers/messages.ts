// What the mail of both providers has in common.
import { isMailAddress, MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import {
  type MailAttachmentSummary,
  type MailFolder,
  type MailFolderRole,
  type MailMessage,
  type MailThreadSummary,
  parseMailThreadSummary,
  type ShownAddress,
} from '../../contracts/mail/mail-records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { cutHtml, sanitizeMailHtml } from '../content/sanitize.ts';
import { cleanLine, cleanText, fileLine, htmlToText } from '../content/text.ts';
import { countOf, recordsOf, textOf, unexpectedAnswer, validated } from './values.ts';

/** Folders that no provider has. */
export const GMAIL_ARCHIVE_FOLDER = 'ostrel:archive';
export const SCHEDULED_FOLDER = 'ostrel:scheduled';
export const OUTLOOK_STARRED_FOLDER = 'ostrel:starred';

/**
 * The limit that the mappers of both providers hand to requireList for a list of messages.
 */
export const MAX_LISTED_MESSAGES = 500;
const MAX_TYPE_CHARACTERS = 255;
/**
 * Only this much of a message's text is worked through for a snippet, however long the mail is.
 */
const SNIPPET_SOURCE_CHARACTERS = 400;
/**
 * Keys are in lower case because decodeEntities lowers a name before it looks it up.
 */
const ENTITIES = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }));

/**
 * Ties a thread's summary to the ids of the messages it was built from.
 */
export interface MailThreadEntry {
  readonly summary: MailThreadSummary;
  /** Newest first. */
  readonly messageIds: readonly string[];
  /** The first one of the newest message, where the provider's list tells it. */
  readonly recipient?: ShownAddress | undefined;
}

/**
 * The token is null when there is no further page to ask for, and the total is null when the
 * provider gives none.
 */
export interface ProviderThreadPage {
  readonly threads: readonly MailThreadEntry[];
  readonly nextPageToken: string | null;
  readonly total: number | null;
}

/**
 * These belong to one message. summarize merges them for a thread: labels are united, one unread
 * or starred message marks the whole, and the invitation comes from the newest alone.
 */
interface MessageMarks {
  readonly invitation: boolean;
  readonly labels: readonly string[];
  readonly unread: boolean;
  readonly starred: boolean;
}

export interface MailMessageEntry extends MessageMarks {
  readonly message: MailMessage;
  readonly internetMessageId: string | null;
  /** Gmail's, which tell where the message lies. */
  readonly labelIds: readonly string[];
}

/** A message as a list shows it. */
export interface ListedMessage
  extends
    MessageMarks,
    Pick<MailThreadSummary, 'subject' | 'snippet' | 'from' | 'receivedAt' | 'hasAttachments'> {
  readonly id: string;
  readonly threadId: string;
  readonly recipient?: ShownAddress | undefined;
}

/**
 * An unread count that cannot be read becomes 0. The colour starts as null, and gmailFolders sets
 * it afterwards for the member's labels.
 */
export function folder(
  accountId: string,
  id: string,
  role: MailFolderRole,
  name: string,
  unread?: unknown,
): MailFolder {
  return { id, accountId, role, name, unread: countOf(unread) ?? 0, color: null };
}

/** Groups a page's messages into its threads, newest first. */
export function threadsOf(accountId: string, messages: readonly ListedMessage[]): readonly MailThreadEntry[] {
  // Right is compared with left to put the newest first. Everything below relies on this order.
  const ordered = messages.toSorted((left, right) => compareCodeUnits(right.receivedAt, left.receivedAt));
  // Groups appear in the order of their first message, so threads are newest first and group[0] is
  // the newest of its thread. With thread A at 12:00 and 09:00 and thread B at 10:00, the result
  // is A, then B. A group is never empty, so the assertion holds.
  const entries = [...Map.groupBy(ordered, ({ threadId }) => threadId).values()].flatMap((group) => {
    const summary = validated(parseMailThreadSummary, summarize(accountId, group[0]!, group));
    const { recipient } = group[0]!;
    // A thread whose summary fails validation is left out, and the rest of the page remains.
    return summary ? { summary, messageIds: group.map(({ id }) => id), ...(recipient && { recipient }) } : [];
  });
  return entries.slice(0, LIMITS.threadsPerPage);
}

/** The entries come oldest first. */
export function summaryFromMessages(
  accountId: string,
  threadId: string,
  entries: readonly MailMessageEntry[],
  fallback?: MailThreadSummary,
): MailThreadSummary {
  // The result keeps the positions of the entries, which the search for the newest message needs.
  // Marks that a summary does not use may come along, because summarize picks its fields by name.
  const listed = entries.map(({ message: { id, subject, from, text, sentAt, attachments }, ...marks }) => {
    const snippet = snippetOf(text.slice(0, SNIPPET_SOURCE_CHARACTERS));
    return {
      ...marks,
      id,
      threadId,
      subject,
      snippet,
      from,
      receivedAt: sentAt,
      hasAttachments: attachments.length > 0,
    };
  });
  // An unsent answer does not speak for its conversation.
  const newest = listed.findLast((_, index) => !entries[index]?.message.draft) ?? listed.at(-1);
  // A conversation of drafts alone is described by its last draft. The fallback is used only when
  // there are no entries at all, and without one this throws.
  if (newest) return summarize(accountId, newest, listed);
  if (fallback) return fallback;
  throw unexpectedAnswer('mailbox');
}

/**
 * Subject, snippet, sender and time come from the newest message, the other flags and the labels
 * from all of them. messageCount counts the messages given, which for a list page are only those
 * on that page.
 */
function summarize(
  accountId: string,
  newest: ListedMessage,
  all: readonly ListedMessage[],
): MailThreadSummary {
  const { threadId: id, subject, snippet, from, receivedAt } = newest;
  return {
    id,
    accountId,
    subject,
    snippet,
    from,
    receivedAt,
    unread: all.some(({ unread }) => unread),
    starred: all.some(({ starred }) => starred),
    hasAttachments: all.some(({ hasAttachments }) => hasAttachments),
    labels: [...new Set(all.flatMap(({ labels }) => labels))].slice(0, LIMITS.labels),
    messageCount: all.length,
    invitation: newest.invitation ? { eventId: null } : null,
    scheduled: null,
  };
}

export function subjectOf(value: unknown): string {
  return cleanLine(value, LIMITS.subject);
}

/**
 * Entities are decoded before the cut, so the limit applies to the characters shown. toWellFormed
 * comes last because a numeric entity can leave half of a surrogate pair.
 */
export function snippetOf(value: unknown): string {
  return cleanText(decodeEntities(textOf(value) ?? ''), LIMITS.snippet)
    .replace(/\s+/g, ' ')
    .trim()
    .toWellFormed();
}

/**
 * One pass only, so "&amp;lt;" becomes "&lt;" and not "<". A name that is not in the table stays
 * as written.
 */
function decodeEntities(text: string): string {
  return text.replace(
    /&(?:#(x[\da-f]{1,6}|\d{1,7})|([a-z]{2,6}));/gi,
    (whole, number?: string, name?: string) => {
      if (name) return ENTITIES.get(name.toLowerCase()) ?? whole;
      // The leading zero serves both notations: "x41" becomes "0x41", which is 65, and "65"
      // becomes "065", which Number also reads as decimal 65.
      const code = Number(`0${number}`);
      // String.fromCodePoint throws above 0x10ffff, so a number out of range is left as written,
      // and so is 0.
      return code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : whole;
    },
  );
}

export function labelNames(names: readonly unknown[]): string[] {
  return names.map((name) => cleanLine(name, LIMITS.name)).filter(Boolean);
}

/**
 * A part that holds only white space counts as absent. Without a text part, the text is drawn from
 * the HTML as it came, before sanitizing and cutting, so the limit for HTML does not shorten it.
 */
export function body(html: unknown, text: unknown): Pick<MailMessage, 'html' | 'text'> {
  const [rawHtml, rawText] = [html, text].map((value) => (textOf(value)?.trim() ? textOf(value) : null));
  return {
    html: (rawHtml && cutHtml(sanitizeMailHtml(rawHtml), LIMITS.html)) || null,
    text: cleanText(rawText ?? htmlToText(rawHtml ?? ''), LIMITS.text),
  };
}

/** A sender's wish for answers counts only when somebody can be written to. */
export function replyTo(people: readonly ShownAddress[]): Pick<MailMessage, 'replyTo'> {
  const usable = people.filter(({ address }) => isMailAddress(address));
  return usable.length > 0 ? { replyTo: usable } : {};
}

/** Of a message's own list, or of a tool result's resource links. An attachment's id is its place. */
export function attachmentsOf(list: unknown): MailAttachmentSummary[] {
  // The cut keeps the start of the list, so an id remains the place in the whole list. The first
  // attachment has the id "0" and, if nameless, the name "attachment-1".
  return recordsOf(list)
    .slice(0, LIMITS.attachments)
    .map(({ filename, name, mimeType, contentType, size }, place) => ({
      id: String(place),
      name: fileLine(textOf(filename) ?? name, LIMITS.name) || `attachment-${place + 1}`,
      mimeType: cleanLine(textOf(mimeType) ?? contentType, MAX_TYPE_CHARACTERS) || 'application/octet-stream',
      size: countOf(size) ?? 0,
    }));
}

/**
 * Either sign is enough: the whole type, or a file name that ends in .ics, in any case.
 */
export function isInvitationAttachment({ name, mimeType }: MailAttachmentSummary): boolean {
  return /^(?:text\/calendar|application\/ics)$/i.test(mimeType) || /\.ics$/i.test(name);
}

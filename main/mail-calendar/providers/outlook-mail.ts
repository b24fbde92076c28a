/*
 * Maps Outlook's folders, message pages and single messages to the shapes shared with Gmail. A
 * page and a single message both start from headOf and marksOf, and each adds its own time, since
 * the page goes by receipt and the message by sending. A page drops entries that it cannot use and
 * is grouped by threadsOf, whereas outlookMessage throws, because it has nothing else to return.
 * Attachments are not read from the message but handed in by the caller.
 */
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import {
  type MailAttachmentSummary,
  type MailFolder,
  parseMailMessage,
  type ShownAddress,
} from '../../contracts/mail/mail-records.ts';
import { fieldsOf, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { shownAddress } from '../content/addresses.ts';
import { cleanLine } from '../content/text.ts';
import {
  body,
  folder,
  isInvitationAttachment,
  labelNames,
  type MailMessageEntry,
  MAX_LISTED_MESSAGES,
  OUTLOOK_STARRED_FOLDER,
  type ProviderThreadPage,
  replyTo,
  SCHEDULED_FOLDER,
  snippetOf,
  subjectOf,
  threadsOf,
} from './messages.ts';
import { iso } from '../provider-times.ts';
import {
  at,
  countOf,
  providerId,
  recordsOf,
  requireList,
  textOf,
  unexpectedAnswer,
  validated,
} from './values.ts';

/** The tools take the well-known names as ids, but the list tells a folder only by its name in the member's language. */
const OUTLOOK_ROLES = [
  [
    'inbox',
    'inbox',
    'Inbox',
    'inbox|bandeja de entrada|posteingang|boîte de réception|postvak in|caixa de entrada',
  ],
  [OUTLOOK_STARRED_FOLDER, 'starred', 'Flagged', null],
  [
    'sentitems',
    'sent',
    'Sent',
    'sent items|elementos enviados|gesendete elemente|éléments envoyés|verzonden items|itens enviados',
  ],
  ['drafts', 'drafts', 'Drafts', 'drafts|borradores|entwürfe|brouillons|concepten|rascunhos'],
  [SCHEDULED_FOLDER, 'scheduled', 'Scheduled', null],
  ['archive', 'archive', 'Archive', 'archive|archivo|archiv|archives|archief|arquivo'],
  [
    'junkemail',
    'spam',
    'Junk',
    'junk email|junk e-mail|correo no deseado|junk-e-mail|courrier indésirable|ongewenste e-mail|lixo eletrónico|email de lixo',
  ],
  [
    'deleteditems',
    'trash',
    'Deleted',
    'deleted items|elementos eliminados|gelöschte elemente|éléments supprimés|verwijderde items|itens eliminados|itens excluídos',
  ],
] as const;
/**
 * Whole names in lower case, split at the bar. Folders with these names are not listed.
 */
const OUTLOOK_HIDDEN =
  "outbox|bandeja de salida|postausgang|boîte d'envoi|postvak uit|caixa de saída|conversation history|historial de conversaciones|rss feeds|rss subscriptions|sync issues";

/**
 * The filter makes a new array, which the steps below may shorten without touching the payload.
 */
export function outlookFolders(payload: unknown, accountId: string): readonly MailFolder[] {
  const listed = recordsOf(requireList(at(payload, 'value'), 'mailbox')).filter(
    ({ isHidden }) => isHidden !== true,
  );
  const nameOf = ({ displayName }: PlainRecord) => cleanLine(displayName, LIMITS.name);
  // Rows without names match nothing, so their folders are listed with no unread count from the
  // provider.
  const isNamed = (entry: PlainRecord, names: string | null) =>
    names?.split('|').includes(nameOf(entry).toLowerCase());
  // A folder that matches is taken out of listed, and only its unread count is used, under the
  // well-known id. Of two folders called "Archive", the first fills the fixed row and the second
  // stays among the member's own.
  const fixed = OUTLOOK_ROLES.map(([id, role, name, names]) => {
    const index = listed.findIndex((entry) => isNamed(entry, names));
    const [taken] = index < 0 ? [] : listed.splice(index, 1);
    return folder(accountId, id, role, name, taken?.['unreadItemCount']);
  });
  // Starts with the fixed ids and grows below, so that no id is listed twice.
  const ids = new Set(fixed.map(({ id }) => id));
  const own = listed.flatMap((entry) => {
    const id = providerId(entry['id']);
    if (id === null || ids.has(id) || nameOf(entry) === '' || isNamed(entry, OUTLOOK_HIDDEN)) return [];
    ids.add(id);
    return folder(accountId, id, 'label', nameOf(entry), entry['unreadItemCount']);
  });
  // The fixed folders lead, so the limit cuts from the end of the member's own first.
  return [...fixed, ...own].slice(0, LIMITS.folders);
}

/**
 * The list lies under value or messages, and value wins when both are there. The total stays null
 * for Outlook.
 */
export function outlookMessagePage(payload: unknown, accountId: string, now: string): ProviderThreadPage {
  const page = fieldsOf(payload);
  const listed = recordsOf(
    requireList(page['value'] ?? page['messages'], 'mailbox', MAX_LISTED_MESSAGES),
  ).flatMap((entry) => {
    const head = headOf(entry);
    if (!head) return [];
    return {
      ...head,
      ...marksOf(entry),
      snippet: snippetOf(entry['bodyPreview']),
      recipient: graphAddresses(entry['toRecipients'])[0],
      receivedAt: iso(entry['receivedDateTime'], now),
      hasAttachments: entry['hasAttachments'] === true,
    };
  });
  return { threads: threadsOf(accountId, listed), nextPageToken: outlookNextPage(page), total: null };
}

/** "skip:" with a count, or "token:" with the provider's token. */
function outlookNextPage(page: PlainRecord): string | null {
  // A skip of 0 says nothing about a next page, so the token is tried then. Null comes back when
  // there is neither.
  const cursor = (skip: unknown, token: string | null) =>
    countOf(skip) ? `skip:${countOf(skip)}` : token && `token:${token}`;
  // URL.parse gives null for text that is no URL, so a missing or broken link simply leaves no
  // parameters.
  const link = URL.parse(textOf(page['@odata.nextLink']) ?? '')?.searchParams;
  // The answer's own fields go before the link. With only a link that holds $skip=50, the result
  // is "skip:50".
  return (
    cursor(
      page['next_skip'] ?? page['nextSkip'],
      textOf(page['next_page_token']) ?? textOf(page['nextPageToken']),
    ) ?? cursor(Number(link?.get('$skip')), textOf(link?.get('$skiptoken')))
  );
}

/**
 * Throws when the message has no usable id or fails validation.
 */
export function outlookMessage(
  payload: unknown,
  attachments: readonly MailAttachmentSummary[],
  now: string,
): MailMessageEntry {
  const entry = fieldsOf(payload);
  const head = headOf(entry);
  const { content, contentType } = fieldsOf(entry['body']);
  // An HTML body is passed without a text, so body() derives the text from it. Any other body is
  // passed as text, with the preview in its place when the content is missing.
  const message =
    head &&
    validated(parseMailMessage, {
      ...head,
      ...replyTo(graphAddresses(entry['replyTo'])),
      to: graphAddresses(entry['toRecipients']),
      cc: graphAddresses(entry['ccRecipients']),
      sentAt: iso(entry['sentDateTime'] ?? entry['receivedDateTime'], now),
      ...(textOf(contentType)?.toLowerCase() === 'html'
        ? body(content, null)
        : body(null, content ?? entry['bodyPreview'])),
      attachments,
      ...(entry['isDraft'] === true && { draft: true }),
    });
  if (!message) throw unexpectedAnswer('mailbox');
  const marks = marksOf(entry);
  // The type annotation is one of three signs of an invitation, beside the meeting type in the
  // marks and a calendar file among the attachments.
  const isEventMessage = textOf(entry['@odata.type'])?.includes('eventMessage') === true;
  // labelIds is empty because those ids are Gmail's alone.
  return {
    ...marks,
    message,
    internetMessageId: textOf(entry['internetMessageId']),
    labelIds: [],
    invitation: marks.invitation || isEventMessage || attachments.some(isInvitationAttachment),
  };
}

/**
 * Null without a usable id. A message without a conversation forms one under its own id, and
 * sender is used only when from holds neither a name nor an address.
 */
function headOf(entry: PlainRecord) {
  const id = providerId(entry['id']);
  if (id === null) return null;
  return {
    id,
    threadId: providerId(entry['conversationId']) ?? id,
    from: graphAddresses([entry['from'], entry['sender']])[0] ?? shownAddress(null, null),
    subject: subjectOf(entry['subject']),
  };
}

/**
 * Only an explicit false makes a message unread, so one without isRead counts as read.
 */
function marksOf({ categories, isRead, flag, meetingMessageType }: PlainRecord) {
  return {
    labels: labelNames(itemsOf(categories)),
    unread: isRead === false,
    starred: at(flag, 'flagStatus') === 'flagged',
    invitation: typeof meetingMessageType === 'string' && meetingMessageType !== 'none',
  };
}

/**
 * Entries with neither name nor address go before the cut, so they take no place within the limit.
 */
function graphAddresses(list: unknown): readonly ShownAddress[] {
  return recordsOf(list)
    .map(({ emailAddress }) => shownAddress(at(emailAddress, 'name'), at(emailAddress, 'address')))
    .filter(({ name, address }) => name !== null || address !== '')
    .slice(0, LIMITS.recipients);
}

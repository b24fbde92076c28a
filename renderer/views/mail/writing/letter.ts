import { z } from 'zod';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../../../main/contracts/mail/fields.ts';
import type { MailAccount, MailMessage, MailThread } from '../../../../main/contracts/mail/mail-records.ts';
import type { MailDraft } from '../../../../main/contracts/mail/mail-requests.ts';
import { topicOf } from '../../../../main/contracts/mail/subjects.ts';
import {
  addressesOf,
  AddressesSchema,
  commitAddresses,
  isSameAddress,
} from '../../mail-calendar/addresses.ts';
import { withoutQuote } from './quote.ts';

/** A mail while it is being written. */
export const LetterSchema = z.object({
  accountId: z.string(),
  mode: z.enum(['new', 'reply', 'reply_all', 'forward']),
  sourceMessageId: z.string().nullable(),
  /** The conversation of that message. */
  sourceThreadId: z.string().nullable().default(null),
  to: AddressesSchema,
  cc: AddressesSchema,
  bcc: AddressesSchema,
  subject: z.string(),
  html: z.string(),
  attachmentPaths: z.array(z.string()).readonly(),
  /** Local time, as its field holds it. Null sends at once. */
  sendAt: z.string().nullable(),
  /** It was handed over, and nothing has been heard of it since: the window may have been closed meanwhile. */
  isSubmitted: z.boolean().default(false),
  /** Rebuilt from a message, which names neither its Bcc recipients nor its files on this computer. */
  isPartial: z.boolean(),
  /** A forward has the original's files among its own, but for those that could not be fetched. */
  forwarded: z
    .object({ missing: z.array(z.string()).readonly() })
    .nullable()
    .default(null),
  /** The saved draft that goes to Trash once this letter is sent or saved. */
  replaces: z
    .object({ accountId: z.string(), threadId: z.string(), draftId: z.string().optional() })
    .nullable()
    .default(null),
});
export type Letter = z.infer<typeof LetterSchema>;

type LetterProblem =
  | { readonly kind: 'address'; readonly text: string }
  | { readonly kind: 'noRecipient' | 'tooMany' | 'time' };

const escapeHtml = (text: string) => text.replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
const textAsHtml = (text: string) => escapeHtml(text).replace(/\r?\n/g, '<br>');

export function blankLetter(accountId: string): Letter {
  const nobody = { to: addressesOf(), cc: addressesOf(), bcc: addressesOf() };
  const content = { subject: '', html: '', attachmentPaths: [] };
  return {
    accountId,
    mode: 'new',
    sourceMessageId: null,
    sourceThreadId: null,
    ...nobody,
    ...content,
    sendAt: null,
    isSubmitted: false,
    isPartial: false,
    forwarded: null,
    replaces: null,
  };
}

export function hasContent({ mode, to, cc, bcc, subject, html, attachmentPaths }: Letter): boolean {
  const isAddressed = [to, cc, bcc].some(({ people, text }) => people.length > 0 || text !== '');
  const hasText = html.replace(/<[^<>]*>|&nbsp;/g, '').trim() !== '';
  return hasText || attachmentPaths.length > 0 || (mode === 'new' && (isAddressed || subject !== ''));
}

export function answerTo(
  account: MailAccount,
  source: MailMessage,
  mode: Exclude<Letter['mode'], 'new'>,
): Letter {
  const isOwn = ({ address }: { readonly address: string }) => isSameAddress(address, account.address);
  // An answer to one's own message goes to those who got it.
  const direct = isOwn(source.from) ? source.to : (source.replyTo ?? [source.from]);
  const everybody = [...direct, ...source.to].filter((person) => !isOwn(person));
  const to = { forward: [], reply: direct, reply_all: everybody.length > 0 ? everybody : direct }[mode];
  const copied = source.cc.filter(
    (person) => !isOwn(person) && !to.some(({ address }) => isSameAddress(address, person.address)),
  );
  return {
    ...blankLetter(account.id),
    mode,
    sourceMessageId: source.id,
    sourceThreadId: source.threadId,
    to: addressesOf(to),
    cc: addressesOf(mode === 'reply_all' ? copied : []),
    subject: `${mode === 'forward' ? 'Fwd' : 'Re'}: ${topicOf(source.subject)}`.slice(0, LIMITS.subject),
  };
}

export function letterFromMessage(accountId: string, { to, cc, subject, html, text }: MailMessage): Letter {
  return {
    ...blankLetter(accountId),
    to: addressesOf(to),
    cc: addressesOf(cc),
    subject,
    html: html ?? textAsHtml(text),
  };
}

/** What a draft does not tell of itself, known where it was saved. */
interface SavedAs extends Pick<Letter, 'mode' | 'bcc'> {
  readonly source: MailMessage | undefined;
}

/** A draft among the messages of a conversation answers the one before it. One with files is not replaced. */
export function letterFromDraft(
  { summary, messages }: MailThread,
  draft: MailMessage,
  saved?: SavedAs,
): Letter {
  const { accountId, id: threadId } = summary;
  const source =
    saved?.source ?? messages.slice(0, messages.indexOf(draft)).findLast((message) => !message.draft);
  const isToAll = draft.to.length + draft.cc.length > 1;
  const letter = letterFromMessage(accountId, draft);
  return {
    ...letter,
    ...(source && {
      mode: saved?.source ? saved.mode : isToAll ? 'reply_all' : 'reply',
      sourceMessageId: source.id,
      sourceThreadId: source.threadId,
      html: withoutQuote(letter.html, source),
    }),
    ...(saved && { bcc: saved.bcc }),
    isPartial: !saved || draft.attachments.length > 0,
    replaces: draft.attachments.length === 0 ? { accountId, threadId, draftId: draft.id } : null,
  };
}

/** A "mailto:" link fills in what the member can see at once, and no hidden recipients. */
export function letterFromLink(accountId: string, { pathname, search }: URL): Letter {
  const fields = new URLSearchParams(`to=${pathname}&${search.slice(1)}`.replaceAll('+', '%2B'));
  return {
    ...blankLetter(accountId),
    to: commitAddresses({ people: [], text: fields.getAll('to').join() }),
    subject: fields.get('subject') ?? '',
    html: textAsHtml(fields.get('body') ?? ''),
  };
}

/** Only Outlook's own forward takes the original's files along, and it fits only a plain forward. */
export function needsAttachments(letter: Letter, { provider }: MailAccount, source: MailMessage): boolean {
  if (letter.mode !== 'forward' || letter.forwarded || source.attachments.length === 0) return false;
  const hasCopies = [letter.cc, letter.bcc].some(({ people, text }) => people.length > 0 || text !== '');
  const isChanged = letter.attachmentPaths.length > 0 || topicOf(letter.subject) !== topicOf(source.subject);
  return provider === 'gmail' || hasCopies || isChanged;
}

/** What the service takes, or what has to be mended first. A saved draft needs somebody in To, and has no time. */
export function draftOf(letter: Letter, purpose: 'send' | 'saveDraft', now: Date): MailDraft | LetterProblem {
  const [to, cc, bcc] = [commitAddresses(letter.to), commitAddresses(letter.cc), commitAddresses(letter.bcc)];
  const text = to.text || cc.text || bcc.text;
  if (text) return { kind: 'address', text };
  if ((purpose === 'send' ? [to, cc, bcc] : [to]).every(({ people }) => people.length === 0))
    return { kind: 'noRecipient' };
  if ([to, cc, bcc].some(({ people }) => people.length > LIMITS.recipients)) return { kind: 'tooMany' };
  const sendAt = purpose === 'send' && letter.sendAt !== null ? new Date(letter.sendAt) : null;
  if (sendAt && !(sendAt > now)) return { kind: 'time' };
  const { accountId, mode, sourceMessageId, html, attachmentPaths } = letter;
  return {
    accountId,
    mode,
    sourceMessageId,
    to: to.people,
    cc: cc.people,
    bcc: bcc.people,
    subject: letter.subject.replace(/\p{Cc}/gu, ' ').slice(0, LIMITS.subject),
    html,
    attachmentPaths,
    sendAt: sendAt?.toISOString() ?? null,
  };
}

import path from 'node:path';
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import type { MailMessage } from '../../contracts/mail/mail-records.ts';
import type { MailDraft } from '../../contracts/mail/mail-requests.ts';
import { topicOf } from '../../contracts/mail/subjects.ts';
import { htmlToText } from '../content/text.ts';
import type { OutboxItem } from '../store/outbox.ts';
import { normalAddress, type ServiceContext } from './context.ts';
import { readThread } from './conversations.ts';
import type { MailLists } from './mail-lists.ts';

/** The provider's clock may be behind this one. */
const CLOCK_DIFFERENCE_MS = 900_000;

/**
 * Whether a scheduled mail has gone out already. After a restore from a backup the outbox is older than the mailbox, and
 * holds mail that was sent since.
 */
export async function isAmongSent(
  context: ServiceContext,
  lists: MailLists,
  { accountId, draft, sendAt }: OutboxItem,
): Promise<boolean> {
  const since = new Date(Date.parse(sendAt) - CLOCK_DIFFERENCE_MS).toISOString();
  const conversations = await lists.sentSince(accountId, since);
  if (conversations === null) throw new MailCalendarError('busy', 'Too much was sent since to be sure.');
  for (const { id, subject } of conversations) {
    if (topicOf(subject) !== topicOf(draft.subject)) continue;
    const { messages } = await readThread(context, lists, accountId, id);
    if (messages.some((message) => message.sentAt >= since && isDelivered(draft, message))) return true;
  }
  return false;
}

/** Providers wrap, escape and quote a text in their own ways, but keep its words, and the names of its files. */
function isDelivered(draft: MailDraft, { to, cc, text, attachments }: MailMessage): boolean {
  const shown = new Set([...to, ...cc].map(({ address }) => normalAddress(address)));
  const files = new Set(attachments.map(({ name }) => wordsOf(name)));
  const isAlike =
    [...draft.to, ...draft.cc].every(({ address }) => shown.has(normalAddress(address))) &&
    draft.attachmentPaths.every((file) => files.has(wordsOf(path.basename(file))));
  const written = wordsOf(htmlToText(draft.html));
  if (!isAlike || written !== '') return isAlike && wordsOf(text).startsWith(written);
  // Below nothing but a "?", every answer has the same quote.
  if (draft.mode !== 'new')
    throw new MailCalendarError('busy', 'An answer without words cannot be told apart.');
  return wordsOf(text) === '';
}

/** Emoji count as words. An accent may be a character of its own, as in the file names of macOS. */
function wordsOf(text: string): string {
  return text.normalize('NFKD').replaceAll(/[^\p{L}\p{N}\p{So}]+/gu, '');
}

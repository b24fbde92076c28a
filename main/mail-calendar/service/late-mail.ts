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

/** Providers wrap, escape and quote a text in their own ways, but keep its words. */
function isDelivered(draft: MailDraft, { to, cc, text }: MailMessage): boolean {
  const shown = new Set([...to, ...cc].map(({ address }) => normalAddress(address)));
  return (
    [...draft.to, ...draft.cc].every(({ address }) => shown.has(normalAddress(address))) &&
    wordsOf(text).startsWith(wordsOf(htmlToText(draft.html)))
  );
}

function wordsOf(text: string): string {
  return text.replaceAll(/[^\p{L}\p{N}]+/gu, '');
}

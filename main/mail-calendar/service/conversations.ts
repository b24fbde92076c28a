import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import type { MailThread, MailThreadSummary } from '../../contracts/mail/mail-records.ts';
import { hasTool, type MailCalendarConnection } from '../connectors/connection.ts';
import { saysNotFound, toolResourceLinks } from '../connectors/results.ts';
import { gmailThreadMessages } from '../providers/gmail.ts';
import { attachmentsOf, type MailMessageEntry, summaryFromMessages } from '../providers/messages.ts';
import { outlookMessage, outlookMessagePage } from '../providers/outlook-mail.ts';
import { at } from '../providers/values.ts';
import type { ServiceContext } from './context.ts';
import type { MailLists } from './mail-lists.ts';
import { odataText } from './mail-queries.ts';
import { outboxThread } from './queued-mail.ts';

const OUTLOOK_LISTED_MESSAGES = 25;
const OUTLOOK_READS_AT_ONCE = 10;

/** Holds how many of a conversation's messages were stored when the member last answered it. */
export const answeredKey = (accountId: string, threadId: string) => `answered:${accountId}:${threadId}`;

/** Reads a conversation from the copy when that is whole, else from the provider. */
export async function readThread(
  context: ServiceContext,
  lists: MailLists,
  accountId: string,
  threadId: string,
): Promise<MailThread> {
  const { accounts, mail, outbox } = context.store;
  const queued = outbox.outboxItem(threadId);
  if (queued?.accountId === accountId && queued.state !== 'sent') {
    return outboxThread(queued, accounts.accounts('mail').find(({ id }) => id === accountId)?.address ?? '');
  }
  const connection = await lists.readableMail(accountId);
  const known = mail.thread(accountId, threadId);
  const stored = mail.messages(accountId, threadId);
  const knownIds = known?.messageIds ?? [];
  const answeredAt = accounts.state(answeredKey(accountId, threadId));
  const isWhole =
    known &&
    // The lists do not tell of the member's own answer.
    (answeredAt === null || stored.length > Number(answeredAt)) &&
    stored.length >= known.summary.messageCount &&
    knownIds.every((id) => stored.some(({ message }) => message.id === id));
  if (isWhole) {
    // Gmail's lists do not tell an invitation from other mail.
    const { invitation } = summaryFromMessages(accountId, threadId, stored);
    return threadOf({ ...known.summary, invitation }, stored);
  }

  let fetched: readonly MailMessageEntry[];
  try {
    fetched = await (connection.kind === 'gmail' ? readGmailThread : readOutlookThread)(
      context,
      connection,
      threadId,
      knownIds,
    );
  } catch (error) {
    // Without a network, what was read before is better than nothing.
    if (!known || stored.length === 0 || error instanceof MailCalendarError) throw error;
    context.report(error);
    return threadOf(known.summary, stored);
  }
  // Outlook is asked only for what the copy lacks.
  if (fetched.length === 0 && (connection.kind === 'gmail' || stored.length === 0)) {
    throw new MailCalendarError('not_found', 'This conversation is no longer available.');
  }
  if (connection.kind === 'gmail') {
    // It was asked for the whole conversation: what is missing was deleted, or was a draft of what was sent.
    const ids = new Set(fetched.map(({ message }) => message.id));
    const former = [...knownIds, ...stored.map(({ message }) => message.id)].filter((id) => !ids.has(id));
    mail.forgetMessages(accountId, threadId, former);
  }
  mail.putMessages(accountId, fetched, context.now());
  const all = mail.messages(accountId, threadId);
  const summary = summaryFromMessages(accountId, threadId, all, known?.summary);
  mail.putThreads(
    accountId,
    [{ summary, messageIds: all.map(({ message }) => message.id).toReversed() }],
    context.now(),
  );
  return threadOf(summary, all);
}

function threadOf(summary: MailThreadSummary, entries: readonly MailMessageEntry[]): MailThread {
  return { summary, messages: entries.slice(-LIMITS.messagesPerThread).map(({ message }) => message) };
}

async function readGmailThread(
  context: ServiceContext,
  connection: MailCalendarConnection,
  threadId: string,
  knownIds: readonly string[],
) {
  const payload = await context.read(connection, 'gmail_read_email', {
    messageId: knownIds[0] ?? threadId,
    scope: 'thread',
  });
  return gmailThreadMessages(payload, context.now()).filter(({ message }) => message.threadId === threadId);
}

/** The ids of a conversation's newest messages in one folder. */
export async function outlookMessagesIn(
  context: ServiceContext,
  connection: MailCalendarConnection,
  folderId: string,
  threadId: string,
  most = OUTLOOK_LISTED_MESSAGES,
): Promise<readonly string[]> {
  const input = { folder_id: folderId, query: `conversationId eq ${odataText(threadId)}`, top: most };
  const { threads } = outlookMessagePage(
    await context.read(connection, 'outlook_mail_list_messages', input),
    connection.connectorId,
    context.now(),
  );
  return threads.find(({ summary }) => summary.id === threadId)?.messageIds ?? [];
}

/** Outlook has no call for a conversation: its messages are looked for, and read one by one. */
async function readOutlookThread(
  context: ServiceContext,
  connection: MailCalendarConnection,
  threadId: string,
  knownIds: readonly string[],
) {
  const accountId = connection.connectorId;
  const { mail } = context.store;
  const findIn = (folderId: string) => outlookMessagesIn(context, connection, folderId, threadId);
  const readMessage = async (id: string) => {
    const payload = await context.read(connection, 'outlook_mail_read_message', { message_id: id });
    const tool = 'outlook_mail_get_email_attachments';
    const hasLinks = at(payload, 'hasAttachments') === true && hasTool(connection, tool);
    const links = hasLinks
      ? toolResourceLinks(await context.call(connection, 'read', tool, { message_id: id }))
      : [];
    return outlookMessage(payload, attachmentsOf(links), context.now());
  };
  /** Forgets those that were moved or deleted elsewhere, which must not keep the rest from being read. */
  const readAll = async (ids: readonly string[]) => {
    const attempts = await Promise.allSettled(ids.map(readMessage));
    const isGone = (attempt?: PromiseSettledResult<unknown>) =>
      attempt?.status === 'rejected' && saysNotFound(attempt.reason);
    const gone = ids.filter((_, index) => isGone(attempts[index]));
    if (gone.length > 0) mail.forgetMessages(accountId, threadId, gone);
    return attempts.filter((attempt) => !isGone(attempt));
  };

  const searches = await Promise.allSettled(
    (knownIds.length > 0 ? ['sentitems'] : ['inbox', 'sentitems']).map(findIn),
  );
  const ids = [...new Set([...knownIds, ...valuesOf(searches).flat()])].filter(
    (id) => !mail.message(accountId, id),
  );
  const reads = await readAll(ids.slice(0, OUTLOOK_READS_AT_ONCE));
  // When every attempt failed, the conversation is not gone: the first failure says why it cannot be read.
  const [first] = reads.length > 0 ? reads : searches;
  if (first?.status === 'rejected' && valuesOf<unknown>(reads.length > 0 ? reads : searches).length === 0)
    throw first.reason;
  const found = valuesOf(reads).filter(({ message }) => message.threadId === threadId);
  // The stored copy of a message that was filed elsewhere, where it got a new id, would show it twice.
  const copies = mail
    .messages(accountId, threadId)
    .filter(({ internetMessageId: id }) => id !== null && found.some((one) => one.internetMessageId === id));
  await readAll(copies.map(({ message }) => message.id));
  return found;
}

function valuesOf<Value>(results: readonly PromiseSettledResult<Value>[]): Value[] {
  return results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []));
}

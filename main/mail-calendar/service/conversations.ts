import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import type { MailThread, MailThreadSummary } from '../../contracts/mail/mail-records.ts';
import type { MailCalendarConnection } from '../connectors/connection.ts';
import { gmailThreadMessages } from '../providers/gmail.ts';
import { type MailMessageEntry, type MailThreadEntry, summaryFromMessages } from '../providers/messages.ts';
import type { ServiceContext } from './context.ts';
import type { MailLists } from './mail-lists.ts';
import { OutlookThreadReader } from './outlook-thread.ts';
import { outboxThread } from './queued-mail.ts';

/** Holds how many letters of a conversation were stored when the member last answered it, until the answer is read. */
export const answeredKey = (accountId: string, threadId: string) => `answered:${accountId}:${threadId}`;

/** Is there from when the member saves a draft in a conversation until that is read again. */
export const draftedKey = (accountId: string, threadId: string) => `drafted:${accountId}:${threadId}`;

/** The run that reads the older messages of a long conversation. */
const restKey = (accountId: string, threadId: string) => `thread:${accountId}:${threadId}`;

/** What was sent or received. */
export const lettersOf = (entries: readonly MailMessageEntry[]) =>
  entries.filter(({ message }) => !message.draft);

type StoreMessages = (entries: readonly MailMessageEntry[]) => void;

interface FetchedThread {
  readonly entries: readonly MailMessageEntry[];
  /** All messages that the conversation has now, not only those that the copy lacks. */
  readonly isWhole: boolean;
  /** Reads the others, part by part. */
  readonly readRest: ((store: StoreMessages) => Promise<void>) | null;
}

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
  // Each part that comes has the window read the conversation again.
  if (known && stored.length > 0 && context.isRunning(restKey(accountId, threadId)))
    return threadOf(known.summary, stored);
  if (known && isKnownWhole(context, accountId, threadId)) {
    // Gmail's lists do not tell an invitation from other mail.
    const { invitation } = summaryFromMessages(accountId, threadId, stored);
    return threadOf({ ...known.summary, invitation }, stored);
  }
  try {
    return await fetchThread(context, lists, connection, threadId);
  } catch (error) {
    // Without a network, what was read before is better than nothing.
    if (!known || stored.length === 0 || error instanceof MailCalendarError) throw error;
    context.report(error);
    return threadOf(known.summary, stored);
  }
}

/** Whether the copy holds all messages of a conversation. The lists tell only of the newest ones. */
export function isKnownWhole({ store }: ServiceContext, accountId: string, threadId: string): boolean {
  const { accounts, mail } = store;
  const known = mail.thread(accountId, threadId);
  const stored = mail.messages(accountId, threadId);
  // The lists do not tell of the member's own answers.
  const lacksOwn = [answeredKey, draftedKey].some((key) => accounts.state(key(accountId, threadId)) !== null);
  return known !== null && !lacksOwn && holdsAll(known, stored);
}

/** Reads a conversation from the provider into the copy. */
export async function fetchThread(
  context: ServiceContext,
  lists: MailLists,
  connection: MailCalendarConnection,
  threadId: string,
): Promise<MailThread> {
  const { accounts, mail } = context.store;
  const accountId = connection.connectorId;
  const knownIds = mail.thread(accountId, threadId)?.messageIds ?? [];
  const stored = mail.messages(accountId, threadId);
  const fetchMessages = connection.kind === 'gmail' ? fetchGmailThread : fetchOutlookThread;
  let fetched: FetchedThread;
  let edits: number;
  // Read before the member discarded a draft, the conversation would still hold that.
  do {
    edits = lists.editsOf(accountId);
    fetched = await fetchMessages(context, connection, threadId, knownIds);
  } while (edits !== lists.editsOf(accountId));
  const { entries, isWhole, readRest } = fetched;
  if (entries.length === 0 && (isWhole || stored.length === 0)) {
    throw new MailCalendarError('not_found', 'This conversation is no longer available.');
  }
  if (isWhole) {
    // What is missing was deleted, or was a draft of what was sent.
    const ids = new Set(entries.map(({ message }) => message.id));
    const former = [...knownIds, ...stored.map(({ message }) => message.id)].filter((id) => !ids.has(id));
    mail.forgetMessages(accountId, threadId, former);
  }
  const thread = storeThread(context, accountId, threadId, entries);
  accounts.forgetState(draftedKey(accountId, threadId));
  const answered = answeredKey(accountId, threadId);
  const letters = lettersOf(mail.messages(accountId, threadId)).length;
  if (letters > Number(accounts.state(answered))) accounts.forgetState(answered);
  if (readRest) {
    const readOn = () =>
      readRest((more) => {
        storeThread(context, accountId, threadId, more);
        context.emit('mail', accountId);
      });
    void context.background(context.track(restKey(accountId, threadId), readOn));
  }
  return thread;
}

function holdsAll({ summary, messageIds }: MailThreadEntry, stored: readonly MailMessageEntry[]): boolean {
  return (
    stored.length >= summary.messageCount &&
    messageIds.every((id) => stored.some(({ message }) => message.id === id))
  );
}

function storeThread(
  context: ServiceContext,
  accountId: string,
  threadId: string,
  entries: readonly MailMessageEntry[],
): MailThread {
  const { mail } = context.store;
  mail.putMessages(accountId, entries, context.now());
  const all = mail.messages(accountId, threadId);
  const summary = summaryFromMessages(accountId, threadId, all, mail.thread(accountId, threadId)?.summary);
  const messageIds = all.map(({ message }) => message.id).toReversed();
  mail.putThreads(accountId, [{ summary, messageIds }], context.now());
  return threadOf(summary, all);
}

function threadOf(summary: MailThreadSummary, entries: readonly MailMessageEntry[]): MailThread {
  return { summary, messages: entries.slice(-LIMITS.messagesPerThread).map(({ message }) => message) };
}

async function fetchGmailThread(
  context: ServiceContext,
  connection: MailCalendarConnection,
  threadId: string,
  knownIds: readonly string[],
): Promise<FetchedThread> {
  const input = { messageId: knownIds[0] ?? threadId, scope: 'thread' };
  const payload = await context.read(connection, 'gmail_read_email', input);
  const messages = gmailThreadMessages(payload, context.now());
  const entries = messages.filter(({ message }) => message.threadId === threadId);
  return { entries, isWhole: true, readRest: null };
}

async function fetchOutlookThread(
  context: ServiceContext,
  connection: MailCalendarConnection,
  threadId: string,
  knownIds: readonly string[],
): Promise<FetchedThread> {
  const reader = new OutlookThreadReader(context, connection, threadId);
  const entries = await reader.readNewest(knownIds);
  return { entries, isWhole: false, readRest: reader.hasMore ? (store) => reader.readRest(store) : null };
}

import { hasTool, type MailCalendarConnection } from '../connectors/connection.ts';
import { saysNotFound, toolResourceLinks } from '../connectors/results.ts';
import { attachmentsOf, type MailMessageEntry } from '../providers/messages.ts';
import { outlookMessage, outlookMessagePage } from '../providers/outlook-mail.ts';
import { at } from '../providers/values.ts';
import type { ServiceContext } from './context.ts';
import { odataText, outlookFilter, outlookPageToken, PAGE_SIZE } from './mail-queries.ts';

const OUTLOOK_READS_AT_ONCE = 10;

/** The ids of a conversation's messages in one folder, newest first. */
export async function outlookMessagesIn(
  context: ServiceContext,
  connection: MailCalendarConnection,
  folderId: string,
  threadId: string,
): Promise<readonly string[]> {
  const query = outlookFilter(`conversationId eq ${odataText(threadId)}`);
  const found = new Set<string>();
  let token: string | undefined;
  let known: number;
  do {
    const input = { folder_id: folderId, query, top: PAGE_SIZE, next_page_token: token };
    const { threads, nextPageToken } = outlookMessagePage(
      await context.read(connection, 'outlook_mail_list_messages', input),
      connection.connectorId,
      context.now(),
    );
    known = found.size;
    for (const id of threads.find(({ summary }) => summary.id === threadId)?.messageIds ?? []) found.add(id);
    token = outlookPageToken(nextPageToken);
    // A page that brings nothing new would lead to itself for ever.
  } while (token !== undefined && found.size > known);
  return [...found];
}

/** Outlook has no call for a conversation: its messages are looked for, and read one by one. */
export class OutlookThreadReader {
  readonly #context: ServiceContext;
  readonly #connection: MailCalendarConnection;
  readonly #threadId: string;
  /** Newest first. */
  #left: readonly string[] = [];

  constructor(context: ServiceContext, connection: MailCalendarConnection, threadId: string) {
    this.#context = context;
    this.#connection = connection;
    this.#threadId = threadId;
  }

  get hasMore(): boolean {
    return this.#left.length > 0;
  }

  async readNewest(knownIds: readonly string[]): Promise<readonly MailMessageEntry[]> {
    const { mail } = this.#context.store;
    // The lists hold the newest mail only, so they need not have told of all that lies in the inbox.
    const searches = await this.#search(['inbox', 'sentitems']);
    this.#left = this.#unread([...knownIds, ...valuesOf(searches).flat()]);
    const reads = await this.#readNext();
    // When every attempt failed, the conversation is not gone: the first failure says why it cannot be read.
    const [first] = reads.length > 0 ? reads : searches;
    if (first?.status === 'rejected' && valuesOf<unknown>(reads.length > 0 ? reads : searches).length === 0)
      throw first.reason;
    const found = this.#own(reads);
    // The stored copy of a message that was filed elsewhere, where it got a new id, would show it twice.
    const copies = mail
      .messages(this.#connection.connectorId, this.#threadId)
      .filter(
        ({ internetMessageId: id }) => id !== null && found.some((one) => one.internetMessageId === id),
      );
    await this.#readAll(copies.map(({ message }) => message.id));
    return found;
  }

  async readRest(store: (entries: readonly MailMessageEntry[]) => void): Promise<void> {
    while (this.hasMore) {
      const reads = await this.#readNext();
      const failure = reads.find((read) => read.status === 'rejected');
      if (failure) throw failure.reason;
      store(this.#own(reads));
    }
  }

  #search(folderIds: readonly string[]) {
    return Promise.allSettled(
      folderIds.map((id) => outlookMessagesIn(this.#context, this.#connection, id, this.#threadId)),
    );
  }

  #unread(ids: readonly string[]): readonly string[] {
    const { mail } = this.#context.store;
    return [...new Set(ids)].filter((id) => !mail.message(this.#connection.connectorId, id));
  }

  #own(reads: readonly PromiseSettledResult<MailMessageEntry>[]): readonly MailMessageEntry[] {
    return valuesOf(reads).filter(({ message }) => message.threadId === this.#threadId);
  }

  #readNext(): Promise<PromiseSettledResult<MailMessageEntry>[]> {
    const next = this.#left.slice(0, OUTLOOK_READS_AT_ONCE);
    this.#left = this.#left.slice(next.length);
    return this.#readAll(next);
  }

  /** Forgets those that were moved or deleted elsewhere, which must not keep the rest from being read. */
  async #readAll(ids: readonly string[]): Promise<PromiseSettledResult<MailMessageEntry>[]> {
    const attempts = await Promise.allSettled(ids.map((id) => this.#readMessage(id)));
    const isGone = (attempt?: PromiseSettledResult<unknown>) =>
      attempt?.status === 'rejected' && saysNotFound(attempt.reason);
    const gone = ids.filter((_, index) => isGone(attempts[index]));
    const { mail } = this.#context.store;
    if (gone.length > 0) mail.forgetMessages(this.#connection.connectorId, this.#threadId, gone);
    return attempts.filter((attempt) => !isGone(attempt));
  }

  async #readMessage(id: string): Promise<MailMessageEntry> {
    const [context, connection] = [this.#context, this.#connection];
    const payload = await context.read(connection, 'outlook_mail_read_message', { message_id: id });
    const tool = 'outlook_mail_get_email_attachments';
    const hasLinks = at(payload, 'hasAttachments') === true && hasTool(connection, tool);
    const links = hasLinks
      ? toolResourceLinks(await context.call(connection, 'read', tool, { message_id: id }))
      : [];
    return outlookMessage(payload, attachmentsOf(links), context.now());
  }
}

function valuesOf<Value>(results: readonly PromiseSettledResult<Value>[]): Value[] {
  return results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []));
}

/*
 * Answers requests for mail folders and thread lists from the local store, and brings that store
 * up to date from Gmail or Outlook. A first page that is stored is shown at once, even when stale,
 * while a refresh runs behind it; searches and later pages go to the provider each time. Provider
 * lists pass through `#fetchPage` and `#ask`, which hide the differences between the two services.
 * The store and a count of edits per account are shared state: whoever changes mail at the
 * provider has to call `changed`, or a refresh under way may store a page from before the change.
 */
import { isDeepStrictEqual } from 'node:util';
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS, parseCursor } from '../../contracts/mail/fields.ts';
import type {
  MailAccount,
  MailFolder,
  MailListPage,
  MailThreadSummary,
  ShownAddress,
} from '../../contracts/mail/mail-records.ts';
import type { MailListQuery } from '../../contracts/mail/mail-requests.ts';
import { isReadable, type MailCalendarConnection } from '../connectors/connection.ts';
import { gmailFolders, gmailSearchPage } from '../providers/gmail.ts';
import { type MailThreadEntry, type ProviderThreadPage, SCHEDULED_FOLDER } from '../providers/messages.ts';
import { outlookFolders, outlookMessagePage } from '../providers/outlook-mail.ts';
import { validated } from '../providers/values.ts';
import type { ListingKey } from '../store/mail.ts';
import { finishAll, normalAddress, type ServiceContext } from './context.ts';
import { gmailListArguments, outlookListArguments, outlookPageToken, PAGE_SIZE } from './mail-queries.ts';
import { outboxSummary } from './queued-mail.ts';

const MAIL_STALE_MS = 120_000;
/**
 * The sent view is taken out after this limit is applied and then synced anyway, so a round
 * refreshes up to seven listings for an account.
 */
const MAX_FRESH_VIEWS = 6;
/**
 * With 50 results to a page, `sentSince` looks through at most 200 before it gives up.
 */
const MAX_SENT_PAGES = 4;

/** All that lies there is from the member: a row names whom it is for. */
const isOwnMail = ({ kind }: MailCalendarConnection, folderId: string) =>
  (kind === 'gmail' ? ['SENT', 'DRAFT'] : ['sentitems', 'drafts']).includes(folderId);

/**
 * The same key is used for storing, reading and comparing. `syncMail` compares it deeply with the
 * stored keys, so an extra property here would keep it from matching.
 */
const sentView = ({ kind }: MailCalendarConnection): ListingKey => ({
  folderId: kind === 'gmail' ? 'SENT' : 'sentitems',
  filter: 'all',
});

/**
 * A row without a known recipient keeps its sender; `#addressed` may still fill it in from stored
 * messages.
 */
const rowsOf = (threads: readonly MailThreadEntry[], isOwn: boolean): MailThreadSummary[] =>
  threads.map(({ summary, recipient }) => (isOwn && recipient ? { ...summary, from: recipient } : summary));

/** Accounts, folders and their pages. First pages come from the copy, and are refreshed behind the member's back. */
export class MailLists {
  readonly #context: ServiceContext;
  /** For each account, how often the member has changed its mail. */
  readonly #edits = new Map<string, number>();

  constructor(context: ServiceContext) {
    this.#context = context;
  }

  /** Counts the member's changes, so that what was read meanwhile can be told to be out of date. */
  editsOf(accountId: string): number {
    return this.#edits.get(accountId) ?? 0;
  }

  /**
   * Called before the stored copy is read too, so a mailbox that may not be read shows no old
   * lists either.
   */
  async readableMail(accountId: string): Promise<MailCalendarConnection> {
    const connection = await this.#context.connection('mail', accountId);
    if (!isReadable(connection))
      throw new MailCalendarError('blocked', 'Reading this mailbox is blocked or set to ask.');
    return connection;
  }

  async mailAccounts(): Promise<MailAccount[]> {
    await this.#context.readableConnections('mail');
    return this.#context.store.accounts
      .accounts('mail')
      .map(({ id, provider, address, displayName, syncedAt }) => {
        return { id, provider: provider === 'gmail' ? 'gmail' : 'outlook', address, displayName, syncedAt };
      });
  }

  /** The Scheduled folder's badge counts failed sends. */
  async mailFolders(accountId: string): Promise<MailFolder[]> {
    const context = this.#context;
    const { accounts, mail, outbox } = context.store;
    const connection = await this.readableMail(accountId);
    // With nothing stored there is nothing to show, so the caller waits and learns of a failure.
    // Otherwise the old folders are returned, and the refresh emits an event if it changes them.
    if (mail.folders(accountId).length === 0) await this.#syncFolders(connection);
    else if (context.isStale(accounts.state(`folders:${accountId}`), MAIL_STALE_MS))
      void context.background(this.#syncFolders(connection));
    const failed = outbox.pendingOutbox(accountId).filter(({ state }) => state === 'failed').length;
    // The badge is put on a copy of the folder, so the stored count stays as the provider gave it.
    return mail
      .folders(accountId)
      .map((folder) => (folder.role === 'scheduled' ? { ...folder, unread: failed } : folder));
  }

  async listThreads(query: MailListQuery): Promise<MailListPage> {
    const context = this.#context;
    const { mail, outbox } = context.store;
    const { accountId } = query;
    // Scheduled mail lies in the outbox and not at the provider. It needs a connection but not the
    // right to read, so it can be listed even where `readableMail` would throw.
    if (query.folderId === SCHEDULED_FOLDER) {
      await context.connection('mail', accountId);
      const threads = outbox.pendingOutbox(accountId).slice(0, LIMITS.threadsPerPage).map(outboxSummary);
      return { threads, nextCursor: null, total: null };
    }
    const connection = await this.readableMail(accountId);
    const isOwn = isOwnMail(connection, query.folderId);
    const shown = (summary: MailThreadSummary) => (isOwn ? this.#addressed(connection, summary) : summary);
    // The threads are stored, but no listing is replaced: a listing stands for the unsearched
    // first page of a view, and this page would overwrite it.
    if (query.search !== null || query.cursor !== null) {
      const { threads, nextPageToken, total } = await this.#fetchPage(connection, query);
      mail.putThreads(accountId, threads, context.now());
      return { threads: rowsOf(threads, isOwn).map(shown), nextCursor: nextPageToken, total };
    }
    const stored = mail.listing(accountId, query);
    if (!stored) await this.#syncListing(connection, query);
    else if (context.isStale(stored.syncedAt, MAIL_STALE_MS))
      void context.background(this.#syncListing(connection, query));
    // `stored` was read before any background refresh began, so a stale listing is returned as it
    // was. The store is read again only after the awaited sync of a view that had no listing.
    const { threads = [], nextCursor = null, total = null } = stored ?? mail.listing(accountId, query) ?? {};
    return { threads: threads.map(shown), nextCursor, total };
  }

  /** Whether the mailbox is still the one from which the member sends mail under this address. */
  async isMailboxOf(accountId: string, address: string): Promise<boolean> {
    const connection = await this.readableMail(accountId);
    const query = { accountId, ...sentView(connection), search: null, cursor: null };
    // Asks the provider and not the copy, which may come from an earlier mailbox. `from` is still
    // the sender here, as `rowsOf` has not been applied. The given address must already be
    // normalized, since only the other side is.
    const { threads } = await this.#fetchPage(connection, query);
    return threads.some(({ summary }) => normalAddress(summary.from.address) === address);
  }

  /** The conversations in which the member has sent mail since then, as the provider has them; null when they are too many. */
  async sentSince(accountId: string, since: string): Promise<readonly MailThreadSummary[] | null> {
    const connection = await this.readableMail(accountId);
    const found: MailThreadSummary[] = [];
    let cursor: string | null = null;
    for (let pages = 0; pages < MAX_SENT_PAGES; pages += 1) {
      const query = { accountId, ...sentView(connection), search: null, cursor };
      const { threads, nextPageToken }: ProviderThreadPage = await this.#fetchPage(connection, query);
      this.#context.store.mail.putThreads(accountId, threads, this.#context.now());
      // Times are compared as text, which is right only while both sides use the same ISO form in
      // UTC.
      const recent = threads.filter(({ summary }) => summary.receivedAt >= since);
      found.push(...recent.map(({ summary }) => summary));
      // Relies on the newest mail coming first. If 49 of 50 rows are recent, the older one proves
      // that the end is reached; if all 50 are, the next page has to be read.
      if (recent.length < threads.length || nextPageToken === null) return found;
      cursor = nextPageToken;
    }
    // An incomplete list must not pass for a complete one: `isAmongSent` would conclude that a
    // mail had not gone out, and it could be sent twice.
    return null;
  }

  /** Gmail's lists name no recipients: a row does once the copy knows. */
  #addressed(connection: MailCalendarConnection, summary: MailThreadSummary): MailThreadSummary {
    const own = this.#context.address(connection);
    const isOwn = ({ address }: ShownAddress) => normalAddress(address) === own;
    // A row that `rowsOf` has already turned to its recipient normally stops here, because its
    // address is no longer the member's own.
    if (own === '' || !isOwn(summary.from)) return summary;
    const messages = this.#context.store.mail.messages(connection.connectorId, summary.id);
    const recipient = messages.findLast(({ message }) => isOwn(message.from))?.message.to[0];
    return recipient ? { ...summary, from: recipient } : summary;
  }

  /** Keeps each account's folders and its most recent views fresh. One account's failure stops no other. */
  async syncMail(): Promise<void> {
    const context = this.#context;
    const connections = await context.readableConnections('mail');
    await finishAll(
      connections.map(async (connection) => {
        // Comes first because the views synced below may include `needs_reply`, which uses the
        // member's address to leave out their own mail.
        await context.background(this.#learnAddress(connection));
        await this.#syncFolders(connection);
        const sent = sentView(connection);
        const views = context.store.mail
          .listingKeys(connection.connectorId, MAX_FRESH_VIEWS)
          .filter((view) => !isDeepStrictEqual(view, sent));
        const inbox = { folderId: connection.kind === 'gmail' ? 'INBOX' : 'inbox', filter: 'all' } as const;
        // One view after another, and the inbox when the store names no view besides the sent one,
        // so that a new account has a first page ready.
        for (const view of views.length > 0 ? views : [inbox]) await this.#syncListing(connection, view);
        // Only this folder tells of the answers that the member has sent from elsewhere.
        await this.#syncListing(connection, sent);
      }),
    );
  }

  /** To be called after the member changed mail at the provider. With `expire`, each view is refreshed when next shown. */
  changed(accountId: string, { expire }: { readonly expire: boolean }): void {
    // A `#syncListing` that is waiting for its page sees the higher count and fetches again.
    this.#edits.set(accountId, this.editsOf(accountId) + 1);
    if (expire) this.#context.store.mail.expireListings(accountId);
    // The folders' unread counts and labels may have changed too.
    this.#context.store.accounts.setState(`folders:${accountId}`, '', this.#context.now());
    this.#context.emit('mail', accountId);
  }

  #syncFolders(connection: MailCalendarConnection): Promise<void> {
    const context = this.#context;
    const { accounts, mail } = context.store;
    const accountId = connection.connectorId;
    return context.track(`folders:${accountId}`, async () => {
      const folders =
        connection.kind === 'gmail'
          ? gmailFolders(await context.read(connection, 'gmail_list_labels', {}), accountId)
          : outlookFolders(
              await context.read(connection, 'outlook_mail_list_folders', { top: PAGE_SIZE }),
              accountId,
            );
      const before = mail.folders(accountId);
      mail.replaceFolders(accountId, folders);
      accounts.setState(`folders:${accountId}`, context.now(), context.now());
      // Compares stored with stored, so that a difference in form between the provider's answer
      // and the store is not taken for a change. The first load emits nothing.
      if (before.length > 0 && !isDeepStrictEqual(before, mail.folders(accountId)))
        context.emit('mail', accountId);
    });
  }

  #syncListing(connection: MailCalendarConnection, { folderId, filter }: ListingKey): Promise<void> {
    const context = this.#context;
    const { accounts, mail } = context.store;
    const query = { accountId: connection.connectorId, folderId, filter, search: null, cursor: null };
    const { accountId } = query;
    return context.track(`listing:${accountId}:${folderId}:${filter}`, async () => {
      let page: ProviderThreadPage;
      let edits: number;
      // A page from before the member's action would bring back what they have just archived.
      do {
        // The count must be taken before the request. If it is 3 here and the member archives
        // something meanwhile, it is 4 afterwards, and the page is dropped and fetched anew.
        edits = this.editsOf(accountId);
        page = await this.#fetchPage(connection, query);
      } while (edits !== this.editsOf(accountId));
      const before = mail.listing(accountId, query);
      const syncedAt = context.now();
      mail.putThreads(accountId, page.threads, syncedAt);
      mail.replaceListing(accountId, query, {
        threads: rowsOf(page.threads, isOwnMail(connection, folderId)),
        nextCursor: page.nextPageToken,
        total: page.total,
        syncedAt,
      });
      accounts.markSynced('mail', accountId, syncedAt);
      // Only a change in the rows is announced; a new cursor or total alone is stored silently.
      if (before && !isDeepStrictEqual(before.threads, mail.listing(accountId, query)?.threads))
        context.emit('mail', accountId);
    });
  }

  async #fetchPage(connection: MailCalendarConnection, query: MailListQuery): Promise<ProviderThreadPage> {
    const isGmail = connection.kind === 'gmail';
    const page = await this.#ask(
      connection,
      isGmail ? gmailListArguments(query) : outlookListArguments(query),
    );
    // This does not recurse without end: the sent view that `#answeredBy` syncs has the filter
    // `all`, so its own fetch does not come back here.
    const isAnswered = query.filter === 'needs_reply' ? await this.#answeredBy(connection) : () => false;
    // Rows are dropped after the provider has made up the page, so it may hold fewer than
    // `PAGE_SIZE`, and `total` still counts them.
    const threads = page.threads
      .filter(({ summary }) => !isAnswered(summary))
      // Gmail's rows do not say what the filter has proven.
      .map((entry) =>
        query.filter === 'attachments'
          ? { ...entry, summary: { ...entry.summary, hasAttachments: true } }
          : entry,
      );
    // `outlookListArguments` refuses a cursor without the `token:` prefix. Ending the list here
    // keeps such a cursor from being offered and then failing when used.
    const canGoOn = isGmail || outlookPageToken(page.nextPageToken) !== undefined;
    return {
      threads,
      total: page.total,
      nextPageToken: canGoOn ? validated(parseCursor, page.nextPageToken) : null,
    };
  }

  /** A folder lists no answers: they lie in the one for sent mail. */
  async #answeredBy(connection: MailCalendarConnection): Promise<(summary: MailThreadSummary) => boolean> {
    const context = this.#context;
    const own = context.address(connection);
    const sent = sentView(connection);
    // Awaited, so that the comparison below uses sent mail as fresh as can be had. Only the first
    // page of it is known, so an answer further back is not noticed.
    await context.background(this.#syncListing(connection, sent));
    const threads = context.store.mail.listing(connection.connectorId, sent)?.threads ?? [];
    const answers = new Map(threads.map(({ id, receivedAt }) => [id, receivedAt]));
    // A sent row from 10:05 answers a conversation last received at 10:00; one with the same time
    // does not.
    return ({ id, from, receivedAt }) =>
      (own !== '' && normalAddress(from.address) === own) || (answers.get(id) ?? '') > receivedAt;
  }

  async #learnAddress(connection: MailCalendarConnection): Promise<void> {
    if (this.#context.address(connection) !== '') return;
    // One sent message is enough, since its sender is the member. `#ask` is used directly, so this
    // row is neither filtered nor stored.
    const lastSent =
      connection.kind === 'gmail' ? { query: 'in:sent', maxResults: 1 } : { folder_id: 'sentitems', top: 1 };
    this.#context.learnAddress(
      connection,
      (await this.#ask(connection, lastSent)).threads[0]?.summary.from.address ?? '',
    );
  }

  async #ask(
    connection: MailCalendarConnection,
    input: Readonly<Record<string, unknown>>,
  ): Promise<ProviderThreadPage> {
    // Tool and reader are chosen as a pair, since each reader understands only its own provider's
    // answer. The input must already be in that provider's form.
    const [tool, readPage] =
      connection.kind === 'gmail'
        ? (['gmail_search_emails', gmailSearchPage] as const)
        : (['outlook_mail_list_messages', outlookMessagePage] as const);
    return readPage(
      await this.#context.read(connection, tool, input),
      connection.connectorId,
      this.#context.now(),
    );
  }
}

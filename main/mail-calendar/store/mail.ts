/*
 * Keeps a local SQLite copy of folders, threads, messages and the first page of each folder view.
 * A thread's summary is stored twice: once in `threads`, and once per view in `listing_threads`,
 * as that view saw it. `listing` joins the two, so a thread shows up in a view only if
 * `putThreads` has stored it as well as `replaceListing`. Changes to a summary go through
 * `updateSummaries`, which reaches both copies. Expired views stay readable, with an empty sync
 * time, until they are replaced.
 */
import {
  type MailFolder,
  type MailThreadSummary,
  parseMailFolder,
  parseMailMessage,
  parseMailThreadSummary,
} from '../../contracts/mail/mail-records.ts';
import type { MailListQuery } from '../../contracts/mail/mail-requests.ts';
import {
  expectNullableSqliteString,
  expectSqliteString,
  sqliteBoolean,
  type SqliteConnection,
  type SqliteRow,
} from '../../local-data/sqlite.ts';
import type { MailMessageEntry, MailThreadEntry } from '../providers/messages.ts';
import { inList, jsonOf, readable, textsOf } from './rows.ts';

/**
 * Bounds the ids that `putThreads` gathers for a thread over many syncs.
 */
const MAX_MESSAGE_IDS = 200;
/**
 * Names its columns without a table, so that it also works in the join of `listing`: there
 * `account_id` is shared through USING, and the other two exist only in `listing_threads`.
 */
const THE_VIEW = 'account_id = @accountId AND folder_id = @folderId AND filter = @filter';

export type ListingKey = Pick<MailListQuery, 'folderId' | 'filter'>;

/**
 * A missing list counts as an empty one in `relabelMessages`.
 */
export interface LabelIdChange {
  readonly addLabelIds?: readonly string[] | undefined;
  readonly removeLabelIds?: readonly string[] | undefined;
}

/** The first page of one view of a folder. */
interface CachedListing {
  /** As its own messages tell of them: another folder holds other messages of the same thread. */
  readonly threads: readonly MailThreadSummary[];
  readonly nextCursor: string | null;
  readonly total: number | null;
  /** Empty once the view has expired. */
  readonly syncedAt: string;
}

/** The copy of what was read from mailboxes. */
export class MailStore {
  readonly #connection: SqliteConnection;

  constructor(connection: SqliteConnection) {
    this.#connection = connection;
  }

  /**
   * The position in the list is stored, since the table itself is ordered by id. A folder id that
   * occurs twice breaks the primary key and fails the whole replacement.
   */
  replaceFolders(accountId: string, folders: readonly MailFolder[]): void {
    this.#connection.transaction(() => {
      this.#connection.run('DELETE FROM folders WHERE account_id = @accountId', { accountId });
      for (const [position, folder] of folders.entries()) {
        const row = { accountId, id: folder.id, position, json: JSON.stringify(folder) };
        this.#connection.run('INSERT INTO folders VALUES (@accountId, @id, @position, @json)', row);
      }
    });
  }

  folders(accountId: string): MailFolder[] {
    const rows = this.#connection.all(
      'SELECT * FROM folders WHERE account_id = @accountId ORDER BY position',
      { accountId },
    );
    return readable(rows, (row) => parseMailFolder(jsonOf(row, 'folder_json')));
  }

  /** A list page knows only some of a thread's messages, and on Gmail nothing of attachments: what was learnt stays. */
  putThreads(accountId: string, entries: readonly MailThreadEntry[], now: string): void {
    this.#connection.transaction(() => {
      for (const { summary, messageIds } of entries) {
        const known = this.thread(accountId, summary.id);
        // Once true, this stays true: a later page that says false does not undo it.
        const hasAttachments = summary.hasAttachments || known?.summary.hasAttachments === true;
        // Newly listed ids go first and known ones follow without repeats: m3, m2 on top of m2, m1
        // gives m3, m2, m1. Beyond the maximum, the tail is cut, so ids known only from before are
        // lost first.
        this.#connection.run(
          'REPLACE INTO threads VALUES (@accountId, @id, @receivedAt, @json, @ids, @now)',
          {
            accountId,
            id: summary.id,
            receivedAt: summary.receivedAt,
            json: JSON.stringify({ ...summary, hasAttachments }),
            ids: JSON.stringify(
              [...new Set([...messageIds, ...(known?.messageIds ?? [])])].slice(0, MAX_MESSAGE_IDS),
            ),
            now,
          },
        );
      }
    });
  }

  thread(accountId: string, id: string): MailThreadEntry | null {
    const rows = this.#connection.all('SELECT * FROM threads WHERE account_id = @accountId AND id = @id', {
      accountId,
      id,
    });
    return (
      readable(rows, (row) => ({
        summary: summaryOf(row),
        messageIds: textsOf(row, 'message_ids_json'),
      }))[0] ?? null
    );
  }

  /** Changes the thread itself and its row in each view. */
  updateSummaries(
    accountId: string,
    ids: readonly string[],
    change: (summary: MailThreadSummary) => MailThreadSummary,
  ): void {
    // Both tables call the JSON column `summary_json`, but the thread's id differently. These
    // fixed names are put into the SQL as text; values from callers are bound.
    const tables = [
      ['threads', 'id'],
      ['listing_threads', 'thread_id'],
    ] as const;
    this.#connection.transaction(() => {
      for (const [table, key] of tables) {
        // Views may hold different summaries of one thread. DISTINCT yields each text once, so a
        // thread with the same text in three views is parsed and changed once, and a single update
        // writes all three rows.
        const rows = this.#connection.all(
          `SELECT DISTINCT summary_json FROM ${table} WHERE account_id = @accountId AND ${key} ${inList('ids')}`,
          { accountId, ids: JSON.stringify(ids) },
        );
        // Keeps the stored text beside the parsed summary, because the update finds its rows by
        // that exact text; a summary written out anew could differ from it.
        const read = (row: SqliteRow) => [expectSqliteString(row, 'summary_json'), summaryOf(row)] as const;
        for (const [before, summary] of readable(rows, read)) {
          // Matching on the old text keeps each view's own version apart. `change` should give the
          // same when applied to its own result: if one version turns into the text of another
          // that is still to come, its rows are changed again with that one.
          this.#connection.run(
            `UPDATE ${table} SET summary_json = @after
             WHERE account_id = @accountId AND ${key} = @id AND summary_json = @before`,
            { accountId, id: summary.id, before, after: JSON.stringify(change(summary)) },
          );
        }
      }
    });
  }

  replaceListing(accountId: string, { folderId, filter }: ListingKey, page: CachedListing): void {
    const view = { accountId, folderId, filter };
    const { nextCursor, total, syncedAt } = page;
    this.#connection.transaction(() => {
      // The view's rows in `listing_threads` go along by the cascade. The new head has to be
      // inserted before its threads, as they refer to it.
      this.#connection.run(`DELETE FROM listings WHERE ${THE_VIEW}`, view);
      this.#connection.run(
        'INSERT INTO listings VALUES (@accountId, @folderId, @filter, @nextCursor, @total, @syncedAt)',
        {
          ...view,
          nextCursor,
          total,
          syncedAt,
        },
      );
      // `json_each` gives the index in the page as `key`, which becomes the position. A thread
      // listed twice keeps its first place: a, b, a is stored as a at 0 and b at 1, and the second
      // a is ignored.
      this.#connection.run(
        `INSERT OR IGNORE INTO listing_threads
         SELECT @accountId, @folderId, @filter, key, value ->> 'id', value FROM json_each(@threads)`,
        { ...view, threads: JSON.stringify(page.threads) },
      );
    });
  }

  /**
   * `hasAttachments` is taken from `threads`, where `putThreads` keeps what was learnt, and
   * replaces the value in the view's own summary.
   */
  listing(accountId: string, { folderId, filter }: ListingKey): CachedListing | null {
    const view = { accountId, folderId, filter };
    const head = this.#connection.get(`SELECT * FROM listings WHERE ${THE_VIEW}`, view);
    // Null means that the view was never stored. A view without threads gives an empty list
    // instead, and an expired one its old rows.
    if (!head) return null;
    // CROSS JOIN fixes the order of the tables: the view has a page of rows, the account may have 50,000 threads.
    const rows = this.#connection.all(
      `SELECT json_set(listed.summary_json, '$.hasAttachments', json(threads.summary_json -> 'hasAttachments')) AS summary_json
       FROM listing_threads AS listed CROSS JOIN threads USING (account_id)
       WHERE ${THE_VIEW} AND threads.id = thread_id ORDER BY position`,
      view,
    );
    return {
      threads: readable(rows, summaryOf),
      nextCursor: expectNullableSqliteString(head, 'next_cursor'),
      total: typeof head['total'] === 'number' ? head['total'] : null,
      syncedAt: expectSqliteString(head, 'synced_at'),
    };
  }

  /** The most recently synced first, expired ones last. */
  listingKeys(accountId: string, limit: number): ListingKey[] {
    const sql =
      'SELECT folder_id, filter FROM listings WHERE account_id = @accountId ORDER BY synced_at DESC LIMIT @limit';
    return this.#connection.all(sql, { accountId, limit }).map(keyOf);
  }

  /**
   * Only the heads change; the rows of the views stay. The empty string sorts below any timestamp,
   * which puts these views last in `listingKeys`.
   */
  expireListings(accountId: string): void {
    this.#connection.run("UPDATE listings SET synced_at = '' WHERE account_id = @accountId", { accountId });
  }

  /** From the lists of these folders, or of all. */
  removeFromListings(accountId: string, threadIds: readonly string[], folderIds?: readonly string[]): void {
    // Without `folderIds` the parameter is null and the folder test drops out. An empty list is
    // not the same: it is bound as `[]`, matches no folder and removes nothing. The view's total
    // and cursor stay as they were.
    this.#connection.run(
      `DELETE FROM listing_threads WHERE account_id = @accountId AND thread_id ${inList('ids')}
         AND (@folders IS NULL OR folder_id ${inList('folders')})`,
      { accountId, ids: JSON.stringify(threadIds), folders: folderIds ? JSON.stringify(folderIds) : null },
    );
  }

  putMessages(accountId: string, entries: readonly MailMessageEntry[], now: string): void {
    this.#connection.transaction(() => {
      for (const { message, internetMessageId, invitation, labels, unread, starred, labelIds } of entries) {
        this.#connection.run(
          `REPLACE INTO messages VALUES
             (@accountId, @id, @threadId, @sentAt, @json, @internetMessageId, @invitation, @labels, @unread, @starred, @now,
              @labelIds)`,
          {
            accountId,
            id: message.id,
            threadId: message.threadId,
            sentAt: message.sentAt,
            json: JSON.stringify(message),
            internetMessageId,
            invitation: sqliteBoolean(invitation),
            labels: JSON.stringify(labels),
            unread: sqliteBoolean(unread),
            starred: sqliteBoolean(starred),
            now,
            labelIds: JSON.stringify(labelIds),
          },
        );
      }
    });
  }

  /** Oldest first. */
  messages(accountId: string, threadId: string): MailMessageEntry[] {
    // INDEXED BY makes SQLite refuse the query if that index is missing or unusable, rather than
    // fall back to a scan. A migration that drops or renames the index therefore breaks this
    // method. The id settles the order of messages sent at the same time.
    const sql = `SELECT * FROM messages INDEXED BY messages_by_thread
      WHERE account_id = @accountId AND thread_id = @threadId ORDER BY sent_at, id`;
    return readable(this.#connection.all(sql, { accountId, threadId }), messageOf);
  }

  message(accountId: string, id: string): MailMessageEntry | null {
    const rows = this.#connection.all('SELECT * FROM messages WHERE account_id = @accountId AND id = @id', {
      accountId,
      id,
    });
    return readable(rows, messageOf)[0] ?? null;
  }

  /** Keeps up with a change of Gmail's labels. */
  relabelMessages(
    accountId: string,
    messageIds: readonly string[],
    { addLabelIds = [], removeLabelIds = [] }: LabelIdChange,
  ): void {
    // Adds first, then removes, so an id in both lists ends up removed. With A, B stored, adding
    // B, C and removing A leaves B, C; UNION drops the repeated B. The columns `unread`, `starred`
    // and `labels_json` are not touched.
    this.#connection.run(
      `UPDATE messages SET label_ids_json =
         (SELECT json_group_array(value) FROM
           (SELECT value FROM json_each(label_ids_json) UNION SELECT value FROM json_each(@added))
          WHERE value NOT ${inList('removed')})
       WHERE account_id = @accountId AND id ${inList('ids')}`,
      {
        accountId,
        ids: JSON.stringify(messageIds),
        added: JSON.stringify(addLabelIds),
        removed: JSON.stringify(removeLabelIds),
      },
    );
  }

  /** Outlook gives a moved message a new id. */
  renameMessage(accountId: string, threadId: string, from: string, to: string): void {
    const names = { accountId, from, to };
    this.#connection.transaction(() => {
      // The id stands both in its column and in the JSON, and `messageOf` reads the JSON. If a row
      // with the new id is already there, OR REPLACE removes it in favour of the renamed one.
      this.#connection.run(
        `UPDATE OR REPLACE messages SET id = @to, message_json = json_set(message_json, '$.id', @to)
         WHERE account_id = @accountId AND id = @from`,
        names,
      );
      // Works on the JSON text and keeps the id's place in the list. The quotes are part of the
      // search, so renaming m1 does not touch m12.
      this.#connection.run(
        `UPDATE threads SET message_ids_json = replace(message_ids_json, json_quote(@from), json_quote(@to))
         WHERE account_id = @accountId AND id = @threadId`,
        { ...names, threadId },
      );
    });
  }

  /** For messages that were moved or deleted: they would still be shown, and take part in every further action. */
  forgetMessages(accountId: string, threadId: string, messageIds: readonly string[]): void {
    const ids = JSON.stringify(messageIds);
    this.#connection.transaction(() => {
      this.#connection.run(`DELETE FROM messages WHERE account_id = @accountId AND id ${inList('ids')}`, {
        accountId,
        ids,
      });
      // `putThreads` carries known ids over, so an id left here would return with each later sync.
      // When none remain, the list becomes `[]`, not null.
      this.#connection.run(
        `UPDATE threads SET message_ids_json =
           (SELECT json_group_array(value) FROM json_each(message_ids_json) WHERE value NOT ${inList('ids')})
         WHERE account_id = @accountId AND id = @threadId`,
        { accountId, threadId, ids },
      );
    });
  }
}

/**
 * Serves `threads`, `listing_threads` and the join in `listing` alike, which is why the join names
 * its result `summary_json`.
 */
function summaryOf(row: SqliteRow): MailThreadSummary {
  return parseMailThreadSummary(jsonOf(row, 'summary_json'));
}

function keyOf(row: SqliteRow): ListingKey {
  return {
    folderId: expectSqliteString(row, 'folder_id'),
    filter: expectSqliteString(row, 'filter') as ListingKey['filter'],
  };
}

/**
 * The counterpart of `putMessages`. Thread id and sent time come from the JSON; their columns
 * serve for searching and sorting.
 */
function messageOf(row: SqliteRow): MailMessageEntry {
  return {
    message: parseMailMessage(jsonOf(row, 'message_json')),
    internetMessageId: expectNullableSqliteString(row, 'internet_message_id'),
    invitation: row['invitation'] === 1,
    labels: textsOf(row, 'labels_json'),
    unread: row['unread'] === 1,
    starred: row['starred'] === 1,
    labelIds: textsOf(row, 'label_ids_json'),
  };
}

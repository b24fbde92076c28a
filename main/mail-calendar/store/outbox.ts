import { MAIL_CALENDAR_LIMITS as LIMITS, parseAbsolutePath } from '../../contracts/mail/fields.ts';
import {
  type MailOutboxFailure,
  parseMailAddress,
  parseMailOutboxFailure,
} from '../../contracts/mail/mail-records.ts';
import { type MailDraft, parseMailDraft } from '../../contracts/mail/mail-requests.ts';
import { fieldsOf, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';
import {
  expectNullableSqliteString,
  expectSqliteNumber,
  expectSqliteString,
  type SqliteConnection,
  type SqliteParameters,
  type SqliteRow,
} from '../../local-data/sqlite.ts';
import { cutHtml } from '../content/sanitize.ts';
import { cleanLine } from '../content/text.ts';
import { textOf } from '../providers/values.ts';
import { inList, jsonOf, readable } from './rows.ts';

export type OutboxState = 'scheduled' | 'sending' | 'sent' | 'failed';

/** Who the member was at the provider when they scheduled the mail. */
export interface Sender {
  /** Empty while it was unknown. */
  readonly address: string;
  readonly signIn: string | null;
}

export interface OutboxItem {
  readonly id: string;
  readonly accountId: string;
  readonly draft: MailDraft;
  /** Why the draft could not be read, of which it then holds the rest: such a mail is never sent. Null for a sound one. */
  readonly damage: unknown;
  readonly sendAt: string;
  readonly state: OutboxState;
  readonly attempts: number;
  readonly failure: MailOutboxFailure | null;
  readonly createdAt: string;
  /** Null for a mail that an earlier version scheduled. */
  readonly sender: Sender | null;
}

/** Scheduled mail. An item moves only from the state that its mover names: so none is sent twice, or after a cancel. */
export class OutboxStore {
  readonly #connection: SqliteConnection;

  constructor(connection: SqliteConnection) {
    this.#connection = connection;
  }

  /** A mail that goes out at once is "sending" from the start. */
  enqueue(
    item: Pick<OutboxItem, 'id' | 'draft' | 'sendAt' | 'createdAt'> & Partial<Pick<OutboxItem, 'sender'>>,
    state: 'scheduled' | 'sending' = 'scheduled',
  ): void {
    const { id, draft, sendAt, createdAt, sender } = item;
    this.#connection.run(
      `INSERT INTO outbox VALUES
         (@id, @accountId, @json, @sendAt, @state, 0, NULL, @createdAt, @createdAt, @address, @signIn)`,
      {
        id,
        accountId: draft.accountId,
        json: JSON.stringify(draft),
        sendAt,
        state,
        createdAt,
        address: sender?.address ?? null,
        signIn: sender?.signIn ?? null,
      },
    );
  }

  outboxItem(id: string): OutboxItem | null {
    return this.#items('id = @id', { id })[0] ?? null;
  }

  pendingOutbox(accountId: string): OutboxItem[] {
    return this.#items("account_id = @accountId AND state <> 'sent'", { accountId });
  }

  failedOutbox(limit: number): OutboxItem[] {
    return this.#items("state = 'failed'", {}, limit);
  }

  /** Of all mail that has yet to go out. */
  attachmentPaths(): string[] {
    return this.#items("state <> 'sent'").flatMap(({ draft }) => draft.attachmentPaths);
  }

  /** The mail that has been due the longest, other than those named. */
  nextDue(now: string, except: readonly string[] = []): OutboxItem | null {
    const condition = `state = 'scheduled' AND send_at <= @now AND id NOT ${inList('except')}`;
    return this.#items(condition, { now, except: JSON.stringify(except) }, 1)[0] ?? null;
  }

  nextOutboxAt(): string | null {
    const row = this.#connection.get("SELECT min(send_at) AS at FROM outbox WHERE state = 'scheduled'");
    return expectNullableSqliteString(row ?? {}, 'at');
  }

  /** Whether the item was in the state and moved. */
  transitionOutbox(
    id: string,
    from: OutboxState,
    to: OutboxState,
    now: string,
    failure: MailOutboxFailure | null = null,
  ): boolean {
    const sql = `UPDATE outbox SET state = @to, failure = @failure, updated_at = @now, attempts = attempts + (@to = 'sending')
      WHERE id = @id AND state = @from`;
    return this.#connection.run(sql, { id, from, to, now, failure }).changes === 1;
  }

  /** The message that a mail answers has a new id. */
  renameSource(accountId: string, from: string, to: string): void {
    this.#connection.run(
      `UPDATE outbox SET draft_json = json_set(draft_json, '$.sourceMessageId', @to)
       WHERE account_id = @accountId AND draft_json ->> 'sourceMessageId' = @from`,
      { accountId, from, to },
    );
  }

  /** Fails what an earlier run was sending, since nobody knows whether it went out. Returns those items. */
  interruptedOutbox(now: string): OutboxItem[] {
    return this.#connection.transaction(() =>
      this.#items("state = 'sending'").filter(({ id }) =>
        this.transitionOutbox(id, 'sending', 'failed', now, 'interrupted'),
      ),
    );
  }

  deleteOutbox(id: string, allowed: readonly OutboxState[]): boolean {
    const sql = `DELETE FROM outbox WHERE id = @id AND state ${inList('states')}`;
    return this.#connection.run(sql, { id, states: JSON.stringify(allowed) }).changes === 1;
  }

  pruneSentOutbox(before: string): void {
    this.#connection.run("DELETE FROM outbox WHERE state = 'sent' AND updated_at < @before", { before });
  }

  #items(condition: string, parameters: SqliteParameters = {}, limit = -1): OutboxItem[] {
    const sql = `SELECT * FROM outbox WHERE ${condition} ORDER BY send_at, id LIMIT @limit`;
    return this.#connection.all(sql, { ...parameters, limit }).map(itemOf);
  }
}

function itemOf(row: SqliteRow): OutboxItem {
  const address = expectNullableSqliteString(row, 'sender_address');
  return {
    id: expectSqliteString(row, 'id'),
    accountId: expectSqliteString(row, 'account_id'),
    ...draftOf(row),
    sendAt: expectSqliteString(row, 'send_at'),
    state: expectSqliteString(row, 'state') as OutboxState,
    attempts: expectSqliteNumber(row, 'attempts'),
    failure:
      row['failure'] === null ? null : (readable([row['failure']], parseMailOutboxFailure)[0] ?? 'rejected'),
    createdAt: expectSqliteString(row, 'created_at'),
    sender: address === null ? null : { address, signIn: expectNullableSqliteString(row, 'sender_sign_in') },
  };
}

/** A draft that cannot be read must neither hide nor hold up the other mail, nor vanish itself. */
function draftOf(row: SqliteRow): Pick<OutboxItem, 'draft' | 'damage'> {
  const stored = jsonOf(row, 'draft_json');
  try {
    return { draft: parseMailDraft(stored), damage: null };
  } catch (damage) {
    return { draft: restOfDraft(expectSqliteString(row, 'account_id'), fieldsOf(stored)), damage };
  }
}

function restOfDraft(accountId: string, stored: PlainRecord): MailDraft {
  const recipients = (list: unknown) => readable(itemsOf(list), parseMailAddress).slice(0, LIMITS.recipients);
  return {
    accountId,
    mode: 'new',
    sourceMessageId: null,
    to: recipients(stored['to']),
    cc: recipients(stored['cc']),
    bcc: recipients(stored['bcc']),
    subject: cleanLine(stored['subject'], LIMITS.subject),
    html: cutHtml(textOf(stored['html']) ?? '', LIMITS.html),
    attachmentPaths: readable(itemsOf(stored['attachmentPaths']), parseAbsolutePath),
    sendAt: null,
  };
}

import {
  expectNullableSqliteString,
  expectSqliteString,
  type SqliteConnection,
} from '../../local-data/sqlite.ts';
import { inList } from './rows.ts';

export type AccountScope = 'mail' | 'calendar';

/** What goes with an account. Its outbox stays, so that a failure can still be reported. */
const CACHED_TABLES: Readonly<Record<AccountScope, readonly string[]>> = {
  mail: ['folders', 'threads', 'listings', 'messages'],
  calendar: ['calendars'],
};

export interface StoredAccount {
  /** The id of its connector. */
  readonly id: string;
  readonly scope: AccountScope;
  readonly provider: 'gmail' | 'outlook' | 'google' | 'microsoft';
  /** In lower case; empty until it has been learnt. */
  readonly address: string;
  readonly displayName: string;
  readonly syncedAt: string | null;
}

/** The member's accounts, and the small values that their syncs remember. */
export class AccountStore {
  readonly #connection: SqliteConnection;

  constructor(connection: SqliteConnection) {
    this.#connection = connection;
  }

  upsertAccount(account: StoredAccount): void {
    this.#connection.run(
      `INSERT INTO accounts VALUES (@id, @scope, @provider, @address, @displayName, @syncedAt)
       ON CONFLICT DO UPDATE SET provider = @provider, address = @address, display_name = @displayName,
         synced_at = coalesce(@syncedAt, synced_at)`,
      { ...account },
    );
  }

  accounts(scope: AccountScope): StoredAccount[] {
    return this.#connection
      .all('SELECT * FROM accounts WHERE scope = @scope ORDER BY address, id', { scope })
      .map((row) => ({
        id: expectSqliteString(row, 'id'),
        scope,
        provider: expectSqliteString(row, 'provider') as StoredAccount['provider'],
        address: expectSqliteString(row, 'address'),
        displayName: expectSqliteString(row, 'display_name'),
        syncedAt: expectNullableSqliteString(row, 'synced_at'),
      }));
  }

  markSynced(scope: AccountScope, id: string, now: string): void {
    this.#connection.run('UPDATE accounts SET synced_at = @now WHERE scope = @scope AND id = @id', {
      scope,
      id,
      now,
    });
  }

  /** Removes the scope's other accounts with everything that was read from them. */
  retainAccounts(scope: AccountScope, accountIds: readonly string[]): void {
    const ids = JSON.stringify(accountIds);
    this.#connection.transaction(() => {
      for (const table of CACHED_TABLES[scope]) {
        this.#connection.run(`DELETE FROM ${table} WHERE account_id NOT ${inList('ids')}`, { ids });
      }
      this.#connection.run(`DELETE FROM accounts WHERE scope = @scope AND id NOT ${inList('ids')}`, {
        scope,
        ids,
      });
      // The same connector may come back with another login. Which calendars are hidden outlives an outage.
      this.#connection.run(
        `DELETE FROM sync_state WHERE key NOT GLOB 'hidden:*'
           AND NOT EXISTS (SELECT 1 FROM accounts WHERE instr(key || ':', ':' || id || ':') > 0)`,
      );
    });
  }

  state(key: string): string | null {
    const row = this.#connection.get('SELECT value FROM sync_state WHERE key = @key', { key });
    return row ? expectSqliteString(row, 'value') : null;
  }

  forgetState(key: string): void {
    this.#connection.run('DELETE FROM sync_state WHERE key = @key', { key });
  }

  setState(key: string, value: string, now: string): void {
    this.#connection.run('REPLACE INTO sync_state VALUES (@key, @value, @now)', { key, value, now });
  }
}

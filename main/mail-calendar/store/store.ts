import { lstat, mkdir } from 'node:fs/promises';
import { assertLocalDataScope, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { organizationDirectories } from '../../local-data/locations.ts';
import {
  applyMigrations,
  openDurableDatabase,
  requireSoundDatabase,
  type SqliteConnection,
} from '../../local-data/sqlite.ts';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { resolveContainedPath } from '../../support/storage-path.ts';
import { AccountStore } from './accounts.ts';
import { CalendarStore } from './calendars.ts';
import { MailStore } from './mail.ts';
import { LEDGER, MIGRATIONS } from './migrations.ts';
import { OutboxStore } from './outbox.ts';

const SAVED_TABLES = ['outbox', 'accounts', 'sync_state'];
/** Of a mail whose text is lost, the member at least hears that it did not go out. */
const LOST_MAIL = { account_id: '', draft_json: '{}', attempts: 0, created_at: '', updated_at: '' };
/** A lost mail is listed in the first mailbox. Without the copies, nothing counts as fetched. */
const RECONCILE = `
UPDATE outbox SET account_id = (SELECT id FROM accounts WHERE scope = 'mail' ORDER BY id LIMIT 1)
  WHERE account_id = '' AND EXISTS (SELECT 1 FROM accounts WHERE scope = 'mail');
UPDATE accounts SET synced_at = NULL;
DELETE FROM sync_state WHERE key GLOB 'folders:*' OR key GLOB 'calendars:*'`;

/** One member's mail and calendars in one organization. It owns its connection. */
export class MailCalendarStore {
  readonly accounts: AccountStore;
  readonly mail: MailStore;
  readonly calendars: CalendarStore;
  readonly outbox: OutboxStore;
  readonly #connection: SqliteConnection;

  private constructor(connection: SqliteConnection) {
    this.#connection = connection;
    this.accounts = new AccountStore(connection);
    this.mail = new MailStore(connection);
    this.calendars = new CalendarStore(connection);
    this.outbox = new OutboxStore(connection);
  }

  /** What was read from mailboxes and calendars is fetched again after damage; the rest is saved. */
  static async open(
    durableRoot: string,
    scope: LocalDataScope,
    report: (error: unknown) => void,
  ): Promise<MailCalendarStore> {
    const connection = openDurableDatabase({
      file: await mailCalendarStorePath(durableRoot, scope),
      prepare(opened) {
        MailCalendarStore.attach(opened, scope);
        for (const table of SAVED_TABLES) requireSoundDatabase(opened, table);
      },
      saved: SAVED_TABLES,
      standIns: { outbox: LOST_MAIL },
      reconcile: (rescued) => rescued.exec(RECONCILE),
      report,
    });
    return new MailCalendarStore(connection);
  }

  /** The first open binds the file to its scope for good. */
  static attach(
    connection: SqliteConnection,
    { accountId, organizationId }: LocalDataScope,
  ): MailCalendarStore {
    applyMigrations(connection, MIGRATIONS, LEDGER);
    // If a power cut could undo "sending", the mail would go out twice.
    connection.exec('PRAGMA synchronous = FULL');
    connection.run('INSERT OR IGNORE INTO store_scope VALUES (1, @accountId, @organizationId)', {
      accountId,
      organizationId,
    });
    const bound = connection.get('SELECT * FROM store_scope');
    if (bound?.['account_id'] !== accountId || bound['organization_id'] !== organizationId) {
      throw new Error('Mail and calendar store belongs to another account or organization.');
    }
    return new MailCalendarStore(connection);
  }

  close(): void {
    this.#connection.close();
  }
}

/** All that is kept of one member's mail and calendars in one organization. */
export function mailCalendarFolder(durableRoot: string, scope: LocalDataScope): string {
  return organizationDirectories(resolveContainedPath(durableRoot, 'mail-calendar'), scope).directoryPath;
}

async function mailCalendarStorePath(durableRoot: string, scope: LocalDataScope): Promise<string> {
  assertLocalDataScope(scope);
  const { directories, directoryPath } = organizationDirectories(
    resolveContainedPath(durableRoot, 'mail-calendar'),
    scope,
  );
  for (const folder of [durableRoot, ...directories]) {
    await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    if (!(await lstat(folder)).isDirectory()) {
      throw new TypeError('Mail and calendar storage path contains a non-directory or symlink.');
    }
  }
  const file = resolveContainedPath(directoryPath, 'mail-calendar.sqlite3');
  if ((await lstatIfPresent(file))?.isFile() === false)
    throw new TypeError('Mail and calendar database path is not a regular file.');
  return file;
}

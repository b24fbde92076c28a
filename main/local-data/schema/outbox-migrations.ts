/*
 * Creates the tables of two outboxes, each by its own path. Library usage hands a numbered list of
 * migrations to the shared runner, while plan usage has a single text that is checked and recorded
 * here in a one-row ledger. Both compare a stored hash with one made from the current SQL and
 * throw ForeignSchemaError when they differ, so even a changed space in these strings makes
 * existing databases refuse.
 */
import { sha256 } from '../../support/digest.ts';
import { configureLocalDataConnection, type SqliteConnection } from '../sqlite/connection.ts';
import { applyMigrations, ForeignSchemaError, type Migration, type MigrationLedger } from './runner.ts';

// These texts are frozen like those of the cache.

const LIBRARY_USAGE_OUTBOX = `
CREATE TABLE library_usage_outbox (
  runtime_event_id TEXT PRIMARY KEY NOT NULL,
  account_id TEXT NOT NULL,
  organization_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  payload_json TEXT NOT NULL CHECK (json_valid(payload_json)),
  payload_bytes INTEGER NOT NULL CHECK (payload_bytes > 0 AND payload_bytes <= 262144),
  occurred_at TEXT NOT NULL,
  enqueued_at TEXT NOT NULL,
  attempt_count INTEGER NOT NULL DEFAULT 0 CHECK (attempt_count >= 0),
  last_attempt_at TEXT,
  CHECK (lower(account_id) = lower(user_id))
) STRICT;
CREATE INDEX library_usage_outbox_delivery_order
  ON library_usage_outbox(account_id, organization_id, enqueued_at, runtime_event_id);
`;

const SKILL_EXECUTION_RECEIPTS = `
CREATE TABLE library_usage_skill_receipts (
  runtime_event_id TEXT PRIMARY KEY NOT NULL,
  identity_hash TEXT NOT NULL CHECK (length(identity_hash) = 64)
) STRICT;
`;

/**
 * IF NOT EXISTS lets this run where the table already stands without a ledger row: the table stays
 * with its rows, and only what is absent gets made.
 */
const PLAN_USAGE_OUTBOX = `
CREATE TABLE IF NOT EXISTS plan_usage_outbox (
  runtime_event_id TEXT PRIMARY KEY NOT NULL,
  account_id TEXT NOT NULL,
  organization_id TEXT NOT NULL,
  payload_json TEXT NOT NULL CHECK (json_valid(payload_json)),
  enqueued_at TEXT NOT NULL,
  attempt_count INTEGER NOT NULL DEFAULT 0 CHECK (attempt_count >= 0),
  last_attempt_at TEXT
) STRICT;
CREATE INDEX IF NOT EXISTS plan_usage_outbox_delivery_order
  ON plan_usage_outbox(account_id, organization_id, enqueued_at, runtime_event_id);
`;

/**
 * New entries go at the end with the next number. Version and name are hashed along with the text,
 * so they are as fixed as the SQL.
 */
const LIBRARY_USAGE_MIGRATIONS: readonly Migration[] = [
  { version: 1, name: 'library_usage_outbox', sql: LIBRARY_USAGE_OUTBOX },
  { version: 2, name: 'skill_execution_receipts', sql: SKILL_EXECUTION_RECEIPTS },
];

const LIBRARY_USAGE_LEDGER: MigrationLedger = {
  table: 'library_usage_outbox_schema_migrations',
  newer: (version) => `Library-usage outbox version ${version} is newer than this build.`,
  changed: (version) => `Library-usage outbox migration ${version} does not match this build.`,
};

/**
 * Covers the SQL alone, whereas the runner also hashes version and name, so the two kinds of
 * checksum are not interchangeable.
 */
const MIGRATION_CHECKSUM = sha256(PLAN_USAGE_OUTBOX);

export function applyLibraryUsageOutboxMigrations(connection: SqliteConnection): number {
  return applyMigrations(connection, LIBRARY_USAGE_MIGRATIONS, LIBRARY_USAGE_LEDGER);
}

/** Plan usage came later, with a ledger of its own form that existing databases hold. */
export function applyPlanUsageOutboxMigrations(connection: SqliteConnection): void {
  // Must run outside a transaction, because SQLite refuses to change the synchronous level within
  // one.
  configureLocalDataConnection(connection);
  connection.exec(`CREATE TABLE IF NOT EXISTS plan_usage_outbox_schema (
    version INTEGER PRIMARY KEY CHECK (version = 1),
    checksum TEXT NOT NULL
  ) STRICT`);
  const applied = connection.get('SELECT checksum FROM plan_usage_outbox_schema WHERE version = 1');
  if (applied !== undefined) {
    if (applied['checksum'] === MIGRATION_CHECKSUM) return;
    throw new ForeignSchemaError('Plan usage outbox schema does not match this build.');
  }
  // Table, index and ledger row are committed together, so a failure leaves none of them and the
  // next call starts over.
  connection.transaction(() => {
    connection.exec(PLAN_USAGE_OUTBOX);
    connection.run('INSERT INTO plan_usage_outbox_schema (version, checksum) VALUES (1, @checksum)', {
      checksum: MIGRATION_CHECKSUM,
    });
  });
}

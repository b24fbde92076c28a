/*
 * Brings a database up to a list of migrations and refuses one whose recorded history differs from
 * that list. Every recorded row is compared with the migration of its version before a new one
 * runs; the rest of the list then runs in order. The ledger supplies the table name and the error
 * texts, so several sets can share one database without mixing their histories.
 */
import { sha256 } from '../../support/digest.ts';
import { configureLocalDataConnection, type SqliteConnection } from '../sqlite/connection.ts';
import { expectSqliteNumber, expectSqliteString } from '../sqlite/row-readers.ts';

export interface Migration {
  readonly version: number;
  readonly name: string;
  /**
   * Hashed with version and name into the recorded checksum; the backfill is not part of it.
   */
  readonly sql: string;
  /** Runs in the migration's own transaction, after its text. */
  readonly backfill?: (connection: SqliteConnection) => void;
}

/** Where a database keeps its history, and how it says that the history isn't this build's. */
export interface MigrationLedger {
  /**
   * Goes into the SQL as plain text, since SQLite cannot bind a table name, so it must be a valid
   * identifier.
   */
  readonly table: string;
  readonly newer: (version: number) => string;
  readonly changed: (version: number) => string;
}

const LOCAL_DATA_LEDGER: MigrationLedger = {
  table: 'local_schema_migrations',
  newer: (version) => `Local-data database version ${version} is newer than this application.`,
  changed: (version) => `Previously applied local-data migration ${version} does not match this build.`,
};

/** The database was written by another build; nothing in it was touched. */
export class ForeignSchemaError extends Error {
  override readonly name = 'ForeignSchemaError';
}

/**
 * The NUL characters keep the parts apart: without them, name 'ab' with SQL 'c' would hash like
 * name 'a' with SQL 'bc'.
 */
function migrationChecksum({ version, name, sql }: Migration): string {
  return sha256(`${version}\0${name}\0${sql}`);
}

/**
 * Versions must run 1, 2, 3 without a gap, because applyMigrations finds a migration by its
 * position. An empty list passes.
 */
export function validateMigrationSet(migrations: readonly Migration[]): void {
  for (const [index, { version, name }] of migrations.entries()) {
    if (version !== index + 1) {
      throw new Error(`Local-data migrations must be contiguous; expected version ${index + 1}.`);
    }
    if (!/^[a-z][a-z0-9_]{0,63}$/.test(name)) {
      throw new Error(`Local-data migration ${version} has an invalid name.`);
    }
  }
}

/** Brings a database to the set's last version and answers it. A database of another build is refused, never repaired. */
export function applyMigrations(
  connection: SqliteConnection,
  migrations: readonly Migration[],
  ledger: MigrationLedger = LOCAL_DATA_LEDGER,
): number {
  validateMigrationSet(migrations);
  configureLocalDataConnection(connection);
  connection.exec(`CREATE TABLE IF NOT EXISTS ${ledger.table} (
    version INTEGER PRIMARY KEY CHECK (version > 0),
    name TEXT NOT NULL UNIQUE,
    checksum TEXT NOT NULL,
    applied_at TEXT NOT NULL
  ) STRICT`);
  const history = connection.all(`SELECT version, name, checksum FROM ${ledger.table} ORDER BY version`);
  for (const row of history) {
    const version = expectSqliteNumber(row, 'version');
    // Version 1 sits at index 0. With two migrations, a recorded version 3 looks at index 2, finds
    // nothing and counts as newer.
    const migration = migrations[version - 1];
    if (migration === undefined) throw new ForeignSchemaError(ledger.newer(version));
    if (
      expectSqliteString(row, 'name') !== migration.name ||
      expectSqliteString(row, 'checksum') !== migrationChecksum(migration)
    ) {
      throw new ForeignSchemaError(ledger.changed(version));
    }
  }
  // Rows are added in order, so their count is also the last applied version: four rows in a set
  // of six leave versions 5 and 6.
  for (const migration of migrations.slice(history.length)) {
    // Each migration commits with its own ledger row. If version 6 fails, version 5 stays and the
    // next call resumes at 6.
    connection.transaction(() => {
      connection.exec(migration.sql);
      migration.backfill?.(connection);
      connection.run(
        `INSERT INTO ${ledger.table} (version, name, checksum, applied_at)
         VALUES (@version, @name, @checksum, @appliedAt)`,
        {
          version: migration.version,
          name: migration.name,
          checksum: migrationChecksum(migration),
          appliedAt: new Date().toISOString(),
        },
      );
    });
  }
  return migrations.length;
}

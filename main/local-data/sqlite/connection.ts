import path from 'node:path';
import {
  backup,
  DatabaseSync,
  type DatabaseSyncOptions,
  type SQLInputValue,
  type SQLOutputValue,
  type StatementSync,
} from 'node:sqlite';

export type SqliteRow = Readonly<Record<string, SQLOutputValue>>;
/** Values by bare name. A boolean goes in as `sqliteBoolean`, a list as one JSON text. */
export type SqliteParameters = Readonly<Record<string, null | number | string>>;

export interface SqliteRunResult {
  readonly changes: number;
  readonly lastInsertRowId: number;
}

const BUSY_TIMEOUT_MILLISECONDS = 5_000;
const MAXIMUM_STATEMENTS = 200;
/** The planner looks at bound values, and so compiles a statement anew each time that it runs. A plus sign hides them. */
const BOUND_VALUE = /@(?=\w)/g;

const CONNECTION_OPTIONS: DatabaseSyncOptions = {
  allowExtension: false,
  defensive: true,
  enableDoubleQuotedStringLiterals: false,
  enableForeignKeyConstraints: true,
  readBigInts: false,
  timeout: BUSY_TIMEOUT_MILLISECONDS,
};

/** One open database. Whoever opened it closes it; those it is handed to only use it. */
export class SqliteConnection {
  #database: DatabaseSync;
  /** Compiling a write to a table with many indexes takes far longer than running it. */
  readonly #statements = new Map<string, StatementSync>();
  #depth = 0;
  #onFailure: ((error: unknown) => void) | undefined;

  constructor(database: DatabaseSync) {
    this.#database = database;
  }

  static open(file: string): SqliteConnection {
    return new SqliteConnection(new DatabaseSync(enginePath(file), CONNECTION_OPTIONS));
  }

  /** Null for a database in memory, which no other connection can open. */
  get file(): string | null {
    return this.#database.location();
  }

  /** Copies a database as one consistent state, with what its write-ahead log still holds. */
  static async backupDatabase(source: string, destination: string): Promise<void> {
    const database = new DatabaseSync(enginePath(source), {
      allowExtension: false,
      defensive: true,
      readOnly: true,
    });
    try {
      await backup(database, enginePath(destination));
    } finally {
      database.close();
    }
  }

  /** Tells the owner of every statement that fails: only so does it learn that the file is damaged. */
  watchFailures(listener: (error: unknown) => void): void {
    this.#onFailure = listener;
  }

  /** Goes on with another database under all who hold this connection. What was not committed is gone. */
  exchange(open: () => SqliteConnection): void {
    this.#statements.clear();
    this.#database.close();
    this.#database = open().#database;
  }

  exec(sql: string): void {
    this.#attempt(() => this.#database.exec(sql));
  }

  run(sql: string, parameters?: SqliteParameters): SqliteRunResult {
    const { changes, lastInsertRowid } = this.#attempt(() => this.#prepare(sql).run(bound(parameters)));
    return { changes: Number(changes), lastInsertRowId: Number(lastInsertRowid) };
  }

  get(sql: string, parameters?: SqliteParameters): SqliteRow | undefined {
    return this.#attempt(() => this.#prepare(sql).get(bound(parameters)));
  }

  all(sql: string, parameters?: SqliteParameters): readonly SqliteRow[] {
    return this.#attempt(() => this.#prepare(sql).all(bound(parameters)));
  }

  /** Lets SQL call a pure function of one text. */
  defineTextFunction(name: string, call: (text: string) => string): void {
    this.#database.function(name, { deterministic: true, directOnly: true }, (value) =>
      typeof value === 'string' ? call(value) : null,
    );
  }

  /** Runs everything or nothing. A nested call can fail alone: its caller decides whether the rest goes on. */
  transaction<Value>(operation: () => Value): Value {
    const depth = this.#depth;
    const savepoint = `ostrel_local_data_${depth}`;
    this.exec(depth === 0 ? 'BEGIN IMMEDIATE' : `SAVEPOINT ${savepoint}`);
    this.#depth = depth + 1;
    try {
      const value = operation();
      this.exec(depth === 0 ? 'COMMIT' : `RELEASE SAVEPOINT ${savepoint}`);
      return value;
    } catch (error) {
      this.#rollBack(
        depth === 0 ? 'ROLLBACK' : `ROLLBACK TO SAVEPOINT ${savepoint}; RELEASE SAVEPOINT ${savepoint}`,
      );
      throw error;
    } finally {
      this.#depth = depth;
    }
  }

  /**
   * For what can be made again, in a database whose writes wait for the disk: this one does not. A power cut may undo it, a
   * crash of this program cannot, and the next write that waits makes it last too.
   */
  withoutSync<Value>(write: () => Value): Value {
    // The level cannot change within a transaction.
    if (this.#depth > 0) return write();
    const level = Number(this.get('PRAGMA synchronous')?.['synchronous']);
    this.exec('PRAGMA synchronous = NORMAL');
    try {
      return write();
    } finally {
      this.exec(`PRAGMA synchronous = ${level}`);
    }
  }

  /** Until the write-ahead log is folded in, it holds every text that was deleted. This waits for the disk. */
  emptyLog(): void {
    this.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  }

  close(): void {
    this.#database.close();
  }

  #attempt<Value>(statement: () => Value): Value {
    this.#requireTransaction();
    try {
      return statement();
    } catch (error) {
      this.#onFailure?.(error);
      throw error;
    }
  }

  #prepare(sql: string): StatementSync {
    const known = this.#statements.get(sql);
    // Long texts are slow keys, and while there is room their order does not matter.
    if (known && this.#statements.size < MAXIMUM_STATEMENTS) return known;
    const statement = known ?? this.#database.prepare(sql.replaceAll(BOUND_VALUE, '+$&'));
    // Most recently used last, so that the first is the one to evict.
    this.#statements.delete(sql);
    this.#statements.set(sql, statement);
    const [oldest] = this.#statements.keys();
    if (this.#statements.size > MAXIMUM_STATEMENTS && oldest !== undefined) this.#statements.delete(oldest);
    return statement;
  }

  #rollBack(sql: string): void {
    // On a full disk the engine has rolled back by itself; its own failure is the one to report.
    if (!this.#database.isTransaction) return;
    try {
      this.#database.exec(sql);
    } catch {
      // The first failure says more than this one.
    }
  }

  // Without this, the rest of an operation whose transaction the engine has ended would be stored row by row.
  #requireTransaction(): void {
    if (this.#depth > 0 && !this.#database.isTransaction) {
      throw new Error('The database has ended the transaction that this statement belongs to.');
    }
  }
}

/** What every local database runs with, whoever opened it. What is deleted is overwritten: no file keeps its text. */
export function configureLocalDataConnection(connection: SqliteConnection): void {
  connection.exec(`
    PRAGMA foreign_keys = ON;
    PRAGMA journal_mode = WAL;
    PRAGMA synchronous = NORMAL;
    PRAGMA trusted_schema = OFF;
    PRAGMA temp_store = MEMORY;
    PRAGMA secure_delete = ON;
    PRAGMA busy_timeout = ${BUSY_TIMEOUT_MILLISECONDS};
  `);
}

function enginePath(file: string): string {
  return file === '' || file === ':memory:' ? file : path.toNamespacedPath(file);
}

function bound(parameters: SqliteParameters | undefined): Record<string, SQLInputValue> {
  return parameters ?? {};
}

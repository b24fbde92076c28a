import { renameSync } from 'node:fs';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { foldCase } from '../../../main/contracts/values/text.ts';
import { sha256 } from '../../../main/support/digest.ts';
import { SCHEMA, SHAPE } from './schema.ts';

export type Values = Readonly<Record<string, SQLInputValue>>;

const MAX_STATEMENTS = 400;

/** A number that changes with the shape, as SQLite keeps one beside the data. */
const VERSION = Number.parseInt(sha256(SHAPE).slice(0, 7), 16);

function open(file: string): DatabaseSync {
  const handle = new DatabaseSync(file, { timeout: 5_000 });
  const version = handle.prepare('PRAGMA user_version').get()?.['user_version'];
  if (version === VERSION) return handle;
  if (version !== 0) {
    // Left by another version of this server, whose rows would not fit. Kept beside the new one, in case of doubt.
    handle.close();
    renameSync(file, `${file}.old`);
    return open(file);
  }
  handle.exec(`PRAGMA journal_mode = WAL; BEGIN; ${SCHEMA} PRAGMA user_version = ${VERSION}; COMMIT`);
  return handle;
}

/** One SQLite file with prepared statements and transactions that join the one already open. */
export class Database {
  readonly #handle: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();

  constructor(file: string) {
    this.#handle = open(file);
    this.#handle.exec('PRAGMA synchronous = NORMAL');
    // Searches find every letter in either case; the engine's own folding knows only the first 128.
    this.#handle.function('fold', { deterministic: true }, (text) =>
      text === null ? null : foldCase(String(text)),
    );
  }

  all<Row>(sql: string, values: Values = {}): Row[] {
    return this.#statement(sql).all(values) as Row[];
  }

  get<Row>(sql: string, values: Values = {}): Row | undefined {
    return this.#statement(sql).get(values) as Row | undefined;
  }

  run(sql: string, values: Values = {}): number {
    return Number(this.#statement(sql).run(values).changes);
  }

  transaction<Value>(work: () => Value): Value {
    if (this.#handle.isTransaction) return work();
    this.#handle.exec('BEGIN IMMEDIATE');
    try {
      const value = work();
      this.#handle.exec('COMMIT');
      return value;
    } catch (error) {
      // A full disk has rolled back already.
      if (this.#handle.isTransaction) this.#handle.exec('ROLLBACK');
      throw error;
    }
  }

  close(): void {
    this.#statements.clear();
    this.#handle.close();
  }

  #statement(sql: string): StatementSync {
    let statement = this.#statements.get(sql);
    if (!statement) {
      if (this.#statements.size >= MAX_STATEMENTS) this.#statements.clear();
      statement = this.#handle.prepare(sql);
      statement.setAllowUnknownNamedParameters(true);
      this.#statements.set(sql, statement);
    }
    return statement;
  }
}

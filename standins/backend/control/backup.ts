import type { SQLInputValue } from 'node:sqlite';
import type { Database, Values } from '../store/database.ts';

/** Whoever is signed in stays so: the sign-in service has a backup of its own. */
const SIGN_IN_TABLES = ['accounts', 'sessions', 'email_links', 'messages', 'settings'];

type Row = Readonly<Record<string, SQLInputValue>>;

/** The organizations' data as an operator keeps them, and puts them back after an accident. */
export class Backup {
  readonly #database: Database;
  #tables: readonly { readonly name: string; readonly rows: readonly Row[] }[] = [];

  constructor(database: Database) {
    this.#database = database;
  }

  keep(): void {
    const names = this.#database
      .all<{ name: string }>(`SELECT name FROM sqlite_schema WHERE type = 'table'`)
      .map(({ name }) => name)
      .filter((name) => !SIGN_IN_TABLES.includes(name));
    this.#tables = names.map((name) => {
      // Without the generated columns, which nobody can write.
      const columns = this.#database.all<{ name: string }>(`SELECT name FROM pragma_table_info('${name}')`);
      const listed = columns.map((column) => `"${column.name}"`).join(', ');
      return { name, rows: this.#database.all<Row>(`SELECT ${listed} FROM ${name}`) };
    });
  }

  restore(): void {
    // Writing the records adds to the change log, which is therefore put back after them.
    const isRecords = ({ name }: { readonly name: string }) => name === 'records';
    const tables = [...this.#tables.filter(isRecords), ...this.#tables.filter((table) => !isRecords(table))];
    this.#database.transaction(() => {
      for (const { name, rows } of tables) {
        this.#database.run(`DELETE FROM ${name}`);
        for (const row of rows) {
          const columns = Object.keys(row);
          const listed = columns.map((column) => `"${column}"`).join(', ');
          const values = columns.map((column) => `:${column}`).join(', ');
          this.#database.run(`INSERT INTO ${name} (${listed}) VALUES (${values})`, row as Values);
        }
      }
    });
  }
}

import type { Database } from './database.ts';

/** Values made once for a database and kept with it: its identity and its signing key. */
export class Settings {
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
  }

  get(name: string): string | undefined {
    return this.#database.get<{ value: string }>('SELECT value FROM settings WHERE name = :name', { name })
      ?.value;
  }

  getOrMake(name: string, make: () => string): string {
    const known = this.get(name);
    if (known !== undefined) return known;
    const value = make();
    this.#database.run('INSERT INTO settings VALUES (:name, :value)', { name, value });
    return value;
  }
}

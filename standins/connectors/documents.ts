/*
 * Stores JSON documents in the connector_documents table and parses them anew on every read, so a
 * change to a returned object is lost unless it is saved.
 */
import type { Database } from '../backend/store/database.ts';

/** A connector's own data: JSON documents in a space, such as the notes of one account. */
export class Documents<Document extends { readonly id: string }> {
  readonly #database: Database;
  readonly #space: string;

  constructor(database: Database, space: string) {
    this.#database = database;
    this.#space = space;
  }

  /** Oldest first. */
  all(): Document[] {
    return this.#select('space = :space ORDER BY rowid');
  }

  find(id: string): Document | undefined {
    return this.#select('space = :space AND id = :id', id)[0];
  }

  /**
   * The update keeps the existing row and its rowid, so a document saved again keeps its place in
   * all().
   */
  save(document: Document): void {
    this.#database.run(
      'INSERT INTO connector_documents VALUES (:space, :id, :document) ON CONFLICT DO UPDATE SET document = :document',
      { space: this.#space, id: document.id, document: JSON.stringify(document) },
    );
  }

  remove(id: string): void {
    this.#database.run('DELETE FROM connector_documents WHERE space = :space AND id = :id', {
      space: this.#space,
      id,
    });
  }

  /**
   * The condition goes into the SQL as it stands: pass fixed text, and values through :space and
   * :id.
   */
  #select(condition: string, id = ''): Document[] {
    return this.#database
      .all<{ document: string }>(`SELECT document FROM connector_documents WHERE ${condition}`, {
        space: this.#space,
        id,
      })
      .map(({ document }) => JSON.parse(document) as Document);
  }
}

import { type Clock, timestamp } from '../clock.ts';
import type { Database } from '../store/database.ts';

const SHOWN = 50;

interface Message {
  readonly recipient: string;
  readonly subject: string;
  readonly body: string;
  readonly link: string | null;
  readonly sent_at: string;
}

/** Stands in for e-mail: what would be sent is kept and shown on the development page. */
export class Mailbox {
  readonly #database: Database;
  readonly #clock: Clock;

  constructor(database: Database, clock: Clock) {
    this.#database = database;
    this.#clock = clock;
  }

  send(recipient: string, subject: string, body: string, link: string | null = null): void {
    this.#database.run(
      `INSERT INTO messages (recipient, subject, body, link, sent_at)
       VALUES (:recipient, :subject, :body, :link, :now)`,
      { recipient, subject, body, link, now: timestamp(this.#clock.now()) },
    );
  }

  /** The newest messages first. */
  list(): Message[] {
    return this.#database.all<Message>(`SELECT * FROM messages ORDER BY id DESC LIMIT ${SHOWN}`);
  }
}

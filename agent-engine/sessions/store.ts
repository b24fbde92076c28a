import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import type { PagePosition } from '../../main/contracts/engine/calls.ts';
import type {
  EngineMessage,
  EngineMessageInfo,
  EnginePart,
  EngineSession,
  EngineTodo,
} from '../../main/contracts/engine/parts.ts';

const SCHEMA_VERSION = 1;
const NO_LIMIT = -1;
const END_OF_TIME = Number.MAX_SAFE_INTEGER;

// Within a session no two messages share a time. Parts keep the order of their first insertion.
const SCHEMA = `
  CREATE TABLE sessions (
    id TEXT PRIMARY KEY, parent_id TEXT, created INTEGER NOT NULL, data TEXT NOT NULL, todos TEXT NOT NULL DEFAULT '[]'
  ) STRICT;
  CREATE INDEX sessions_by_age ON sessions (created, id);
  CREATE INDEX sessions_by_parent ON sessions (parent_id);
  CREATE TABLE messages (
    session_id TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE, id TEXT NOT NULL, created INTEGER NOT NULL,
    kind TEXT NOT NULL CHECK (kind IN ('prompt', 'open', 'answer', 'summary')), data TEXT NOT NULL,
    PRIMARY KEY (session_id, id), UNIQUE (session_id, created)
  ) STRICT;
  CREATE INDEX messages_by_kind ON messages (kind, session_id, created);
  CREATE TABLE parts (
    position INTEGER PRIMARY KEY, session_id TEXT NOT NULL, message_id TEXT NOT NULL, id TEXT NOT NULL, data TEXT NOT NULL,
    UNIQUE (session_id, message_id, id),
    FOREIGN KEY (session_id, message_id) REFERENCES messages ON DELETE CASCADE
  ) STRICT;
  PRAGMA user_version = ${SCHEMA_VERSION};
`;

/** Each message with its parts as one JSON text: the whole history is read before every model request. */
const MESSAGES = `
  SELECT '{"info":' || data || ',"parts":[' || coalesce((
    SELECT group_concat(parts.data, ',' ORDER BY position) FROM parts
    WHERE parts.session_id = messages.session_id AND message_id = messages.id
  ), '') || ']}' AS data FROM messages`;

function kindOf(info: EngineMessageInfo): string {
  if (info.role === 'user') return 'prompt';
  if (info.time.completed === undefined) return 'open';
  return info.summary && !info.error ? 'summary' : 'answer';
}

/** Sessions, messages and parts in SQLite. Every read answers a fresh copy. */
export class Store {
  readonly #database: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();

  constructor(file: string) {
    this.#database = new DatabaseSync(file, { timeout: 5_000 });
    this.#database.exec(
      'PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA trusted_schema = OFF',
    );
    const version = this.#statement('PRAGMA user_version').get()?.['user_version'];
    if (version === 0) this.transaction(() => this.#database.exec(SCHEMA));
    else if (version !== SCHEMA_VERSION) throw new RangeError('The database was written by a newer engine.');
  }

  close(): void {
    this.#database.close();
  }

  transaction(write: () => void): void {
    this.#database.exec('BEGIN IMMEDIATE');
    try {
      write();
      this.#database.exec('COMMIT');
    } catch (error) {
      if (this.#database.isTransaction) this.#database.exec('ROLLBACK');
      throw error;
    }
  }

  session(id: string): EngineSession | undefined {
    return this.#read<EngineSession>('SELECT data FROM sessions WHERE id = ?', id)[0];
  }

  children(id: string): EngineSession[] {
    return this.#read('SELECT data FROM sessions WHERE parent_id = ?', id);
  }

  sessionPage(order: 'asc' | 'desc', limit: number, after?: PagePosition): EngineSession[] {
    const [sql, start] =
      order === 'asc'
        ? ['SELECT data FROM sessions WHERE (created, id) > (?, ?) ORDER BY created, id LIMIT ?', -1]
        : [
            'SELECT data FROM sessions WHERE (created, id) < (?, ?) ORDER BY created DESC, id DESC LIMIT ?',
            END_OF_TIME,
          ];
    return this.#read(sql, after?.time ?? start, after?.id ?? '', limit);
  }

  saveSession(session: EngineSession): void {
    this.#statement(
      'INSERT INTO sessions (id, parent_id, created, data) VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET data = excluded.data',
    ).run(session.id, session.parentID ?? null, session.time.created, JSON.stringify(session));
  }

  deleteSession(id: string): void {
    this.#statement('DELETE FROM sessions WHERE id = ?').run(id);
  }

  todos(sessionID: string): EngineTodo[] {
    return this.#read<EngineTodo[]>('SELECT todos AS data FROM sessions WHERE id = ?', sessionID)[0] ?? [];
  }

  saveTodos(sessionID: string, todos: readonly EngineTodo[]): void {
    this.#statement('UPDATE sessions SET todos = ? WHERE id = ?').run(JSON.stringify(todos), sessionID);
  }

  message(sessionID: string, id: string): EngineMessage | undefined {
    return this.#read<EngineMessage>(`${MESSAGES} WHERE session_id = ? AND id = ?`, sessionID, id)[0];
  }

  /** The newest `limit` messages of the span, oldest first. */
  messages(
    sessionID: string,
    span: { from?: number | undefined; before?: number | undefined; limit?: number | undefined } = {},
  ): EngineMessage[] {
    return this.#read<EngineMessage>(
      `${MESSAGES} WHERE session_id = ? AND created >= ? AND created < ? ORDER BY created DESC LIMIT ?`,
      sessionID,
      span.from ?? 0,
      span.before ?? END_OF_TIME,
      span.limit ?? NO_LIMIT,
    ).reverse();
  }

  /** A "summary" is one that was written to its end; an "answer" is any other finished message of an agent. */
  newest(sessionID: string, kind: 'prompt' | 'answer' | 'summary'): EngineMessageInfo | undefined {
    return this.#read<EngineMessageInfo>(
      'SELECT data FROM messages WHERE kind = ? AND session_id = ? ORDER BY created DESC LIMIT 1',
      kind,
      sessionID,
    )[0];
  }

  openMessages(): EngineMessage[] {
    return this.#read<EngineMessage>(`${MESSAGES} WHERE kind = 'open'`);
  }

  /** Later than every message of the session, even when the clock was set back. */
  nextMessageTime(sessionID: string): number {
    const row = this.#statement('SELECT max(created) AS last FROM messages WHERE session_id = ?').get(
      sessionID,
    );
    return Math.max(Date.now(), Number(row?.['last'] ?? 0) + 1);
  }

  saveMessage(info: EngineMessageInfo): void {
    this.#statement(
      `INSERT INTO messages VALUES (?, ?, ?, ?, ?)
       ON CONFLICT (session_id, id) DO UPDATE SET kind = excluded.kind, data = excluded.data`,
    ).run(info.sessionID, info.id, info.time.created, kindOf(info), JSON.stringify(info));
  }

  deleteMessage(sessionID: string, id: string): void {
    this.#statement('DELETE FROM messages WHERE session_id = ? AND id = ?').run(sessionID, id);
  }

  savePart(part: EnginePart): void {
    this.#statement(
      'INSERT INTO parts (session_id, message_id, id, data) VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET data = excluded.data',
    ).run(part.sessionID, part.messageID, part.id, JSON.stringify(part));
  }

  deletePart({ sessionID, messageID, id }: EnginePart): void {
    this.#statement('DELETE FROM parts WHERE session_id = ? AND message_id = ? AND id = ?').run(
      sessionID,
      messageID,
      id,
    );
  }

  #read<Value>(sql: string, ...values: SQLInputValue[]): Value[] {
    return this.#statement(sql)
      .all(...values)
      .map((row) => JSON.parse(row['data'] as string) as Value);
  }

  #statement(sql: string): StatementSync {
    const statement = this.#statements.get(sql) ?? this.#database.prepare(sql);
    this.#statements.set(sql, statement);
    return statement;
  }
}

/*
 * Keeps chats as JSON texts in three SQLite tables, with a few columns beside the JSON for keys,
 * order and filters. Opening creates the schema in a new file, and checks the sessions and
 * messages but not the parts. Reads that return stored JSON share one private method, which parses
 * the rows and, if it meets damage, reads once more after the repair. Foreign keys lead from parts
 * to messages and from messages to sessions, so a session is saved before its messages and a
 * message before its parts.
 */
import type { PagePosition } from '../../main/contracts/engine/calls.ts';
import type {
  EngineMessage,
  EngineMessageInfo,
  EnginePart,
  EngineSession,
  EngineTodo,
} from '../../main/contracts/engine/parts.ts';
import {
  configureLocalDataConnection,
  isDamagedDatabase,
  openDurableDatabase,
  requireSoundDatabase,
  type SqliteConnection,
  type SqliteParameters,
} from '../../main/local-data/sqlite.ts';
import { logFailure } from '../log.ts';
import { repairChats, saveSession } from './session-rows.ts';

const SCHEMA_VERSION = 1;
/**
 * SQLite takes a negative LIMIT as no limit at all.
 */
const NO_LIMIT = -1;
/**
 * Used as an upper bound that is itself excluded, so stored times have to stay below it.
 */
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

/**
 * The order of the checks matters. An agent's message without a completion time is `open` even if
 * it is marked as a summary, and a summary that ended with an error counts as an `answer`.
 */
function kindOf(info: EngineMessageInfo): string {
  if (info.role === 'user') return 'prompt';
  if (info.time.completed === undefined) return 'open';
  return info.summary && !info.error ? 'summary' : 'answer';
}

function prepare(connection: SqliteConnection): void {
  configureLocalDataConnection(connection);
  const version = connection.get('PRAGMA user_version')?.['user_version'];
  // A new SQLite file has `user_version` 0. The schema sets the version inside the same
  // transaction, so a creation that is cut short leaves 0 and the next opening starts over. Any
  // other number but the current one throws, so raising the constant without a migration step here
  // shuts out existing files.
  if (version === 0) connection.transaction(() => connection.exec(SCHEMA));
  else if (version !== SCHEMA_VERSION) throw new RangeError('The database was written by a newer engine.');
  // Damage among the parts, which are most of the file, shows when they are read.
  for (const table of ['sessions', 'messages']) requireSoundDatabase(connection, table);
}

/** Sessions, messages and parts in SQLite. Every read answers a fresh copy. */
export class Store {
  readonly #connection: SqliteConnection;
  /**
   * Kept after construction because a read that meets broken JSON runs the repair too.
   */
  readonly #homeFolder: string;

  /** After damage, a session whose own record is lost starts again in `homeFolder`. */
  constructor(file: string, homeFolder: string) {
    this.#homeFolder = homeFolder;
    this.#connection = openDurableDatabase({
      file,
      prepare,
      saved: ['sessions', 'messages', 'parts'],
      reconcile: (rescued) => repairChats(rescued, homeFolder),
      report: (error) => logFailure('store', error),
    });
  }

  close(): void {
    this.#connection.close();
  }

  /**
   * Groups calls of this store, which all use the same connection. `write` has to do its work
   * synchronously, as nothing here waits for a promise.
   */
  transaction(write: () => void): void {
    this.#connection.transaction(write);
  }

  session(id: string): EngineSession | undefined {
    return this.#read<EngineSession>('SELECT data FROM sessions WHERE id = @id', { id })[0];
  }

  children(id: string): EngineSession[] {
    return this.#read('SELECT data FROM sessions WHERE parent_id = @id', { id });
  }

  sessionPage(order: 'asc' | 'desc', limit: number, after?: PagePosition): EngineSession[] {
    // Comparing the pair of time and id lets a page go on exactly after the last row, even if
    // sessions share a time. After time 5 and id `b`, ascending order gives 5 `c` and then 6 `a`,
    // but not 5 `a` again.
    const [sql, start] =
      order === 'asc'
        ? [
            'SELECT data FROM sessions WHERE (created, id) > (@time, @id) ORDER BY created, id LIMIT @limit',
            -1,
          ]
        : [
            'SELECT data FROM sessions WHERE (created, id) < (@time, @id) ORDER BY created DESC, id DESC LIMIT @limit',
            END_OF_TIME,
          ];
    // Both bounds are exclusive. Without a position, ascending order starts from -1, so that a
    // session created at time 0 is still found.
    return this.#read(sql, { time: after?.time ?? start, id: after?.id ?? '', limit });
  }

  saveSession(session: EngineSession): void {
    // This is the imported function, not a call of the method itself.
    saveSession(this.#connection, session);
  }

  /**
   * Messages and parts go with the session through the cascades of the schema. `parent_id` is no
   * foreign key, so child sessions stay until they are deleted themselves.
   */
  deleteSession(id: string): void {
    this.#connection.run('DELETE FROM sessions WHERE id = @id', { id });
  }

  todos(sessionID: string): EngineTodo[] {
    // The column is renamed because `#read` parses only the one called `data`.
    const sql = 'SELECT todos AS data FROM sessions WHERE id = @sessionID';
    return this.#read<EngineTodo[]>(sql, { sessionID })[0] ?? [];
  }

  /**
   * Changes nothing if the session does not exist, since this is an update and not an insert.
   */
  saveTodos(sessionID: string, todos: readonly EngineTodo[]): void {
    this.#connection.run('UPDATE sessions SET todos = @todos WHERE id = @sessionID', {
      sessionID,
      todos: JSON.stringify(todos),
    });
  }

  message(sessionID: string, id: string): EngineMessage | undefined {
    return this.#read<EngineMessage>(`${MESSAGES} WHERE session_id = @sessionID AND id = @id`, {
      sessionID,
      id,
    })[0];
  }

  /** The newest `limit` messages of the span, oldest first. */
  messages(
    sessionID: string,
    span: { from?: number | undefined; before?: number | undefined; limit?: number | undefined } = {},
  ): EngineMessage[] {
    // Sorting from the newest makes the limit cut off the oldest. With times 1 to 5 and a limit of
    // 2, the query gives 5 and 4, and the reversal returns 4 and 5. `from` is included, `before`
    // is not.
    return this.#read<EngineMessage>(
      `${MESSAGES} WHERE session_id = @sessionID AND created >= @from AND created < @before
       ORDER BY created DESC LIMIT @limit`,
      {
        sessionID,
        from: span.from ?? 0,
        before: span.before ?? END_OF_TIME,
        limit: span.limit ?? NO_LIMIT,
      },
    ).reverse();
  }

  /** A "summary" is one that was written to its end; an "answer" is any other finished message of an agent. */
  newest(sessionID: string, kind: 'prompt' | 'answer' | 'summary'): EngineMessageInfo | undefined {
    // Uses the `kind` column and its index, so no JSON has to be parsed to find the message, and
    // no parts are read.
    return this.#read<EngineMessageInfo>(
      'SELECT data FROM messages WHERE kind = @kind AND session_id = @sessionID ORDER BY created DESC LIMIT 1',
      { kind, sessionID },
    )[0];
  }

  /**
   * Looks through all sessions and promises no order.
   */
  openMessages(): EngineMessage[] {
    return this.#read<EngineMessage>(`${MESSAGES} WHERE kind = 'open'`);
  }

  /** Later than every message of the session, even when the clock was set back. */
  nextMessageTime(sessionID: string): number {
    const row = this.#connection.get(
      'SELECT max(created) AS last FROM messages WHERE session_id = @sessionID',
      { sessionID },
    );
    // If the last message has time 1,000 and the clock says 900, this gives 1,001. The time is not
    // reserved: a second call before the message is saved can give the same one, which the unique
    // key on session and time refuses.
    return Math.max(Date.now(), Number(row?.['last'] ?? 0) + 1);
  }

  /**
   * Updates an existing row in place, because replacing it would delete it first and take its
   * parts along. The `created` column keeps its first value, so a changed time in `info` reaches
   * only the JSON. A time already used by another message of the session throws.
   */
  saveMessage(info: EngineMessageInfo): void {
    this.#connection.run(
      `INSERT INTO messages VALUES (@sessionID, @id, @created, @kind, @data)
       ON CONFLICT (session_id, id) DO UPDATE SET kind = excluded.kind, data = excluded.data`,
      {
        sessionID: info.sessionID,
        id: info.id,
        created: info.time.created,
        kind: kindOf(info),
        data: JSON.stringify(info),
      },
    );
  }

  deleteMessage(sessionID: string, id: string): void {
    this.#connection.run('DELETE FROM messages WHERE session_id = @sessionID AND id = @id', {
      sessionID,
      id,
    });
  }

  /**
   * Leaves out `position`, which SQLite then assigns. A later save of the same part changes only
   * its data, so the part keeps its place in the message.
   */
  savePart(part: EnginePart): void {
    const { sessionID, messageID, id } = part;
    this.#connection.run(
      `INSERT INTO parts (session_id, message_id, id, data) VALUES (@sessionID, @messageID, @id, @data)
       ON CONFLICT DO UPDATE SET data = excluded.data`,
      { sessionID, messageID, id, data: JSON.stringify(part) },
    );
  }

  deletePart({ sessionID, messageID, id }: EnginePart): void {
    this.#connection.run(
      'DELETE FROM parts WHERE session_id = @sessionID AND message_id = @messageID AND id = @id',
      { sessionID, messageID, id },
    );
  }

  /**
   * The query has to name its result column `data`. Parsing anew on each call is what gives
   * callers objects of their own.
   */
  #read<Value>(sql: string, parameters?: SqliteParameters): Value[] {
    const read = () =>
      this.#connection.all(sql, parameters).map((row) => JSON.parse(row['data'] as string) as Value);
    try {
      return read();
    } catch (error) {
      // `JSON.parse` throws this error when SQLite returned a row whose text is broken. Other
      // errors pass on to the caller unless they report a damaged database. The second read stands
      // outside the `try`, so its failure reaches the caller as well.
      if (error instanceof SyntaxError) {
        // The database notices no damage inside a long text.
        logFailure('store', error);
        repairChats(this.#connection, this.#homeFolder);
      } else if (!isDamagedDatabase(error)) throw error;
      // By now a sound database has taken the place of a damaged one.
      return read();
    }
  }
}

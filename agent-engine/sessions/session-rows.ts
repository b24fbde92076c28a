import type { EngineSession } from '../../main/contracts/engine/parts.ts';
import {
  expectSqliteNumber,
  expectSqliteString,
  type SqliteConnection,
} from '../../main/local-data/sqlite.ts';
import { defaultTitle } from './default-title.ts';

/** A text that was damaged inside its page would make its whole chat unreadable. */
const REMOVE_UNREADABLE = `
  DELETE FROM messages WHERE NOT json_valid(data);
  DELETE FROM parts WHERE NOT json_valid(data)
    OR NOT EXISTS (SELECT 1 FROM messages WHERE session_id = parts.session_id AND id = parts.message_id);
  UPDATE sessions SET todos = '[]' WHERE NOT json_valid(todos);
`;

const WITHOUT_SESSION = `
  SELECT session_id AS id, min(created) AS created, max(created) AS updated FROM messages
  WHERE session_id NOT IN (SELECT id FROM sessions WHERE json_valid(data)) GROUP BY session_id`;

/** The calls that have opened a chat of their own. */
const SUBAGENTS = `
  SELECT json_extract(data, '$.state.metadata.sessionID') AS id, session_id AS parent FROM parts
  WHERE json_extract(data, '$.tool') = 'subagent' AND json_extract(data, '$.state.metadata.sessionID') IS NOT NULL`;

export function saveSession(connection: SqliteConnection, session: EngineSession): void {
  connection.run(
    `INSERT INTO sessions (id, parent_id, created, data) VALUES (@id, @parentID, @created, @data)
     ON CONFLICT DO UPDATE SET data = excluded.data`,
    {
      id: session.id,
      parentID: session.parentID ?? null,
      created: session.time.created,
      data: JSON.stringify(session),
    },
  );
}

/**
 * Removes what damage has made unreadable. Messages whose session is lost get a new one, which the next prompt brings back to
 * its own folder.
 */
export function repairChats(connection: SqliteConnection, directory: string): void {
  connection.transaction(() => {
    connection.exec(REMOVE_UNREADABLE);
    const parents = new Map(connection.all(SUBAGENTS).map(({ id, parent }) => [id, parent]));
    for (const row of connection.all(WITHOUT_SESSION)) {
      const [id, created] = [expectSqliteString(row, 'id'), expectSqliteNumber(row, 'created')];
      const parent = parents.get(id);
      const parentID = typeof parent === 'string' && parent !== id ? parent : undefined;
      const time = { created, updated: expectSqliteNumber(row, 'updated') };
      saveSession(connection, { id, directory, parentID, title: defaultTitle(created, parentID), time });
    }
    connection.exec('DELETE FROM sessions WHERE NOT json_valid(data)');
  });
}

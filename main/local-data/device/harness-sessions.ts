/*
 * Lists the chats of one organization scope, last used first, from JSON records in `device_state`,
 * and answers with their state keys. `prepareHarnessSessions` builds partial indexes over the same
 * SQL expressions by which `pageStatement` filters and sorts, so both take their text from the
 * constants here. `listHarnessSessionKeys` begins at the caller's cursor and reads page after
 * page, comparing titles outside the database, until the limit is met or the rows run out.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { includesFolded } from '../../contracts/values/text.ts';
import { localDataScopeKey } from '../scope/keys.ts';
import type { SqliteConnection, SqliteParameters, SqliteRow } from '../sqlite/connection.ts';
import { expectSqliteString } from '../sqlite/row-readers.ts';

export interface HarnessSessionQuery {
  readonly scope: LocalDataScope;
  readonly lifecycle: string;
  readonly category: 'all' | 'general' | 'task' | 'workspace';
  readonly taskId: string | null;
  readonly workspaceHandleId: string | null;
  readonly query: string;
  readonly limit: number;
  readonly cursor: HarnessSessionCursor | null;
}

/** The last chat of a page: when it was last used, and its identifier. */
export interface HarnessSessionCursor {
  readonly recency: string;
  readonly sessionId: string;
}

const NAMESPACE = 'harness-sessions';
const SEARCH_PAGE = 100;

/**
 * SQLite uses an index on an expression only where the query spells it the same way, so index and
 * query both get it here. The name goes into the SQL as it stands: pass literals only.
 */
const value = (name: string) => `json_extract(value_json, '$.${name}')`;
/**
 * A chat without a lifecycle counts as active.
 */
const LIFECYCLE = `COALESCE(${value('lifecycle')}, 'active')`;
const RECENCY = `COALESCE(${value('lastUsedAt')}, ${value('createdAt')})`;

const CATEGORIES: Readonly<Record<HarnessSessionQuery['category'], string>> = {
  all: 'TRUE',
  general: `${value('workspaceHandleId')} IS NULL`,
  task: `${value('taskId')} = @taskId`,
  workspace: `${value('workspaceHandleId')} = @workspaceHandleId`,
};

/** Each listing is one range of an index in its own order. */
export function prepareHarnessSessions(connection: SqliteConnection): void {
  // `general` needs no index of its own: its IS NULL is looked up like an equality in the index by
  // `workspaceHandleId`.
  const filters = { all: '', workspaceHandleId: value('workspaceHandleId'), taskId: value('taskId') };
  for (const [name, filter] of Object.entries(filters)) {
    // An index that exists under this name stays as it is, so a changed expression needs a new
    // name to take effect.
    connection.exec(`CREATE INDEX IF NOT EXISTS device_state_sessions_${name} ON device_state(
      scope_key, ${LIFECYCLE}, ${filter === '' ? '' : `${filter},`} ${RECENCY} DESC, ${value('sessionId')}
    ) WHERE namespace = '${NAMESPACE}'`);
  }
}

export function listHarnessSessionKeys(
  connection: SqliteConnection,
  query: HarnessSessionQuery,
): readonly string[] {
  const { limit, category } = query;
  const scopeKey = localDataScopeKey(query.scope);
  if (!isWholeNumberWithin(limit, 1, 100) || query.query.length > 240) {
    throw new TypeError('Invalid session page');
  }
  // The category picks text that becomes part of the SQL. Only own keys count, so an inherited
  // name such as `toString` is refused too.
  if (!Object.hasOwn(CATEGORIES, category)) throw new TypeError('Invalid session category');
  const search = query.query.trim();
  // A search drops rows after they are read, so it reads 100 at a time, however small the limit.
  const pageSize = search === '' ? limit : SEARCH_PAGE;
  const keys: string[] = [];
  for (let cursor = query.cursor; ;) {
    const rows = connection.all(pageStatement(category, cursor !== null), {
      scopeKey,
      lifecycle: query.lifecycle,
      pageSize,
      ...categoryParameter(query),
      ...(cursor === null ? {} : { recency: cursor.recency, sessionId: cursor.sessionId }),
    });
    for (const row of rows) {
      if (!includesFolded(titleOf(row), search)) continue;
      keys.push(expectSqliteString(row, 'state_key'));
      if (keys.length === limit) return keys;
    }
    const last = rows.at(-1);
    // A short page is the last. With 250 chats and few matches, a search reads 100, 100 and 50;
    // with 200, a third, empty page ends it.
    if (last === undefined || rows.length < pageSize) return keys;
    cursor = {
      recency: expectSqliteString(last, 'recency'),
      sessionId: expectSqliteString(last, 'session_id'),
    };
  }
}

function pageStatement(category: HarnessSessionQuery['category'], continues: boolean): string {
  // Follows the sort order: older chats, or equally recent ones with a greater identifier. If a, b
  // and c share one time and the page ended at b, the next begins with c.
  const after = `AND (${RECENCY} < @recency OR (${RECENCY} = @recency AND ${value('sessionId')} > @sessionId))`;
  return `SELECT state_key, ${RECENCY} AS recency, ${value('sessionId')} AS session_id, ${value('title')} AS title
    FROM device_state
    WHERE scope_key = @scopeKey AND namespace = '${NAMESPACE}' AND ${LIFECYCLE} = @lifecycle
      AND ${CATEGORIES[category]} ${continues ? after : ''}
    ORDER BY ${RECENCY} DESC, ${value('sessionId')} LIMIT @pageSize`;
}

/**
 * A null identifier matches nothing, since `= NULL` is never true in SQL; the list is then empty.
 */
function categoryParameter({ category, taskId, workspaceHandleId }: HarnessSessionQuery): SqliteParameters {
  if (category === 'task') return { taskId };
  return category === 'workspace' ? { workspaceHandleId } : {};
}

function titleOf(row: SqliteRow): string {
  const title = row['title'];
  return typeof title === 'string' ? title : '';
}

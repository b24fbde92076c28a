/*
 * Answers a table read with one SELECT over the shared records table. The visibility rule for the
 * member is joined to the request's parsed condition, so filters can narrow what a member sees but
 * the rule still applies, and each stored JSON payload is then cut down to the requested columns.
 */
import { jsonReply, type Reply } from '../http/calls.ts';
import { refuse } from '../http/errors.ts';
import { COLLECTIONS, type Collection } from '../store/collections.ts';
import type { Database } from '../store/database.ts';
import { parseTableQuery } from './query.ts';
import { seen, sightOf } from './sight.ts';

/** Answers a table read with the rows that the member may see. */
export function readTable(
  database: Database,
  member: string,
  table: string,
  parameters: URLSearchParams,
): Reply {
  // Object.hasOwn turns away inherited names such as toString, which makes the cast below hold.
  if (!Object.hasOwn(COLLECTIONS, table)) throw refuse.missingTable(table);
  const collection = table as Collection;
  const query = parseTableQuery(collection, parameters);
  const rows = database.all<{ payload: string }>(
    `SELECT payload FROM records WHERE collection = :collection AND ${seen(collection, 'records')}
     ${query.condition} ${query.order && `ORDER BY ${query.order}`} LIMIT :limit`,
    { ...sightOf(database, member), ...query.values, collection, limit: query.limit },
  );
  return jsonReply(
    rows.map(({ payload }) => {
      // A column that the payload lacks reads as null instead of vanishing from the row.
      const row = JSON.parse(payload) as Record<string, unknown>;
      return Object.fromEntries(query.columns.map((column) => [column, row[column] ?? null]));
    }),
  );
}

import { itemsOf } from '../../contracts/values/records.ts';
import { expectSqliteString, type SqliteRow } from '../../local-data/sqlite.ts';

/** Tests a column against a parameter that holds a list as JSON. */
export const inList = (parameter: string) => `IN (SELECT value FROM json_each(@${parameter}))`;

export function jsonOf(row: SqliteRow, column: string): unknown {
  return JSON.parse(expectSqliteString(row, column));
}

export function textsOf(row: SqliteRow, column: string): string[] {
  return itemsOf(jsonOf(row, column)).filter((item) => typeof item === 'string');
}

/** A copy of provider data that cannot be read counts as absent, so that the next sync can replace it. */
export function readable<Item, Value>(items: readonly Item[], read: (item: Item) => Value): Value[] {
  return items.flatMap((item) => {
    try {
      return [read(item)];
    } catch {
      return [];
    }
  });
}

import type { SqliteRow } from './connection.ts';

export function expectSqliteString(row: SqliteRow, column: string): string {
  const value = row[column];
  if (typeof value !== 'string') throw new TypeError(`Expected SQLite column ${column} to be text.`);
  return value;
}

export function expectNullableSqliteString(row: SqliteRow, column: string): string | null {
  const value = row[column];
  if (value !== null && typeof value !== 'string') {
    throw new TypeError(`Expected SQLite column ${column} to be nullable text.`);
  }
  return value;
}

export function expectSqliteNumber(row: SqliteRow, column: string): number {
  const value = row[column];
  if (!Number.isSafeInteger(value)) {
    throw new TypeError(`Expected SQLite column ${column} to be a safe integer.`);
  }
  return value as number;
}

export function sqliteBoolean(value: boolean): 0 | 1 {
  return value ? 1 : 0;
}

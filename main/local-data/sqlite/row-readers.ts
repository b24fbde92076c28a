/*
 * Turns columns of SQLite rows into typed values, throwing a TypeError that names the column when
 * the stored type differs. Long texts go in two steps: the SELECT built here hands them over as
 * bytes, and the matching reader decodes them.
 */
import type { SqliteRow } from './connection.ts';

/**
 * Keeps a leading byte order mark, which the decoder would otherwise drop from the text.
 */
const UTF8 = new TextDecoder('utf-8', { ignoreBOM: true });
const LONG_BYTES = 65_536;

/** Selects a text that can be long, for `expectSqliteText`: from its bytes, Node.js has the string in a tenth of the time. */
export function longText(column: string, name: string): string {
  // Exactly 65,536 bytes still come as text, 65,537 as a blob. For NULL the comparison is not
  // true, so NULL comes through as it is.
  return `CASE WHEN octet_length(${column}) > ${LONG_BYTES} THEN CAST(${column} AS BLOB) ELSE ${column} END AS ${name}`;
}

export function expectSqliteText(row: SqliteRow, column: string): string {
  const value = row[column];
  return value instanceof Uint8Array ? UTF8.decode(value) : expectSqliteString(row, column);
}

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
  // Refuses null, fractions and bigints too, not just integers too large to be exact.
  if (!Number.isSafeInteger(value)) {
    throw new TypeError(`Expected SQLite column ${column} to be a safe integer.`);
  }
  return value as number;
}

export function sqliteBoolean(value: boolean): 0 | 1 {
  return value ? 1 : 0;
}

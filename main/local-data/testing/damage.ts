/*
 * Measures how many rows a store loses when a single page of its database is ruined. An untouched
 * copy supplies the list of pages and the row counts to compare with. For each page the database
 * is put back from that copy, damaged, opened and closed by the store, and counted again.
 */
import { copyFileSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { SqliteConnection } from '../sqlite/connection.ts';

const PARTS = ['', '-wal', '-shm', '.set-aside'];

/**
 * Overwrites one page of a database after the other, opens its store each time, and names the pages that cost more rows of
 * these tables than they held. Without the first page nobody can tell what the others are.
 */
export async function findCostlyPages(
  file: string,
  tables: readonly string[],
  openStore: () => Promise<{ close(): unknown }>,
): Promise<string[]> {
  const original = `${file}.original`;
  // Copies the main file alone, so rows that are still only in a write-ahead log are not part of
  // the comparison.
  copyFileSync(file, original);
  const pages = read(original, (connection) =>
    connection.all(`SELECT pageno, name, pagetype, pgsize, ncell FROM dbstat
       WHERE pageno > 1 AND (ncell > 0 OR pagetype = 'overflow')`),
  );
  const before = read(original, (connection) => countRows(connection, tables));
  const costly: string[] = [];
  for (const { pageno, name, pagetype, pgsize, ncell } of pages) {
    // Leftovers of the round before must go first, or its write-ahead log could be applied to the
    // fresh copy.
    for (const part of PARTS) rmSync(`${file}${part}`, { force: true });
    copyFileSync(original, file);
    await overwritePage(file, Number(pageno), Number(pgsize));
    const store = await openStore();
    await store.close();
    const after = read(file, (connection) => countRows(connection, tables));
    // An overflow page has no cells of its own; it continues the content of one row.
    const held = pagetype === 'overflow' ? 1 : Number(ncell);
    for (const [index, table] of tables.entries()) {
      // With 40 rows before, 25 after and 12 held, 15 are lost and the page is named; losing
      // exactly 12 is accepted.
      const lost = (before[index] ?? 0) - (after[index] ?? 0);
      if (lost > held)
        costly.push(`${String(pagetype)} page of ${String(name)}: ${lost} rows of ${table}, held ${held}`);
    }
  }
  return costly;
}

export async function overwritePage(file: string, page: number, size: number): Promise<void> {
  await using handle = await open(file, 'r+');
  // Pages count from 1: page 3 of 4,096 bytes starts at offset 8,192.
  await handle.write(Buffer.alloc(size, 7), 0, size, (page - 1) * size);
}

function countRows(connection: SqliteConnection, tables: readonly string[]): number[] {
  return tables.map((table) => Number(connection.get(`SELECT count(*) AS rows FROM ${table}`)?.['rows']));
}

/**
 * The query must finish synchronously, because the connection closes as soon as it returns or
 * throws.
 */
function read<Value>(file: string, query: (connection: SqliteConnection) => Value): Value {
  const connection = SqliteConnection.open(file);
  try {
    return query(connection);
  } finally {
    connection.close();
  }
}

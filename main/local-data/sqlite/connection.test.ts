/*
 * Tests SqliteConnection on a real file in a temporary folder, since the copy is made by path and
 * a database in memory keeps no write-ahead log. Each test starts with an empty notes table,
 * writes through add and reads back through texts.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { SqliteConnection, configureLocalDataConnection } from './connection.ts';

let folder: string;
let connection: SqliteConnection;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'sqlite-'));
  connection = SqliteConnection.open(path.join(folder, 'data.sqlite3'));
  configureLocalDataConnection(connection);
  connection.exec('CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT NOT NULL) STRICT');
});
afterEach(async () => {
  // Closed first, because Windows does not delete a file that is still open.
  connection.close();
  await rm(folder, { recursive: true, force: true });
});

const add = (text: string) => connection.run('INSERT INTO notes (text) VALUES (@text)', { text });
const texts = () => connection.all('SELECT text FROM notes').map((row) => row['text']);

test('a nested step fails alone when its caller goes on', () => {
  connection.transaction(() => {
    add('kept');
    // The error is caught inside the outer operation, so only the inner savepoint is undone and
    // the outer transaction commits.
    expect(() =>
      connection.transaction(() => {
        add('undone');
        throw new Error('nested');
      }),
    ).toThrow('nested');
    add('kept too');
  });
  expect(texts()).toEqual(['kept', 'kept too']);
});

test('when the disk is full, nothing of a change is stored and its cause is told', () => {
  // At SQLite's default page size of 4096 bytes, 20 pages hold 81,920 bytes, too few for the
  // 200,000 characters below.
  connection.exec('PRAGMA max_page_count = 20');
  expect(() =>
    connection.transaction(() => {
      add('first');
      // A full database makes SQLite roll back the whole transaction, not just the savepoint, so
      // 'first' is gone as well.
      expect(() => connection.transaction(() => add('x'.repeat(200_000)))).toThrow('full');
      // Throws before it reaches the engine; otherwise this row would be stored on its own,
      // outside any transaction.
      add('last');
    }),
  ).toThrow('ended the transaction');
  expect(texts()).toEqual([]);
  add('afterwards');
  expect(texts()).toEqual(['afterwards']);
});

test('a copy holds what still stands in the log', async () => {
  add('in the log');
  const copy = path.join(folder, 'copy.sqlite3');
  await SqliteConnection.backupDatabase(path.join(folder, 'data.sqlite3'), copy);
  const copied = SqliteConnection.open(copy);
  expect(copied.get('SELECT text FROM notes')).toMatchObject({ text: 'in the log' });
  copied.close();
});

test('only a write that may be lost does not wait for the disk, whatever becomes of it', () => {
  const level = () => connection.get('PRAGMA synchronous')?.['synchronous'];
  // The setup leaves the level at NORMAL, the one withoutSync switches to, so without FULL there
  // would be no difference to see.
  connection.exec('PRAGMA synchronous = FULL');
  const full = level();
  const within = connection.withoutSync(() => {
    add('of no weight');
    return level();
  });
  expect(within).not.toBe(full);
  expect(level()).toBe(full);
  expect(() => connection.withoutSync(() => connection.exec('nonsense'))).toThrow('syntax');
  // Inside a transaction withoutSync leaves the level alone, so reading FULL here also shows that
  // the failed call before it had put the level back.
  expect(connection.transaction(() => connection.withoutSync(level))).toBe(full);
  expect(level()).toBe(full);
  expect(texts()).toEqual(['of no weight']);
});

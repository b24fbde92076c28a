/*
 * Checks the store against real SQLite databases: access counts kept by triggers in a memory
 * database, then whole backend starts on one folder, where a changed version number must lead to a
 * fresh file.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Clock } from '../clock.ts';
import { startBackend } from '../main.ts';
import { Database } from './database.ts';
import { RowStore } from './rows.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'backend-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

// The project row itself is not among the collections `access_gained` looks for, so the founder
// joins an empty project and gets no count.
test('joining a project counts as new sight only when something or somebody is in it already', () => {
  const database = new Database(':memory:');
  const store = new RowStore(database, new Clock());
  const epoch = (userId: string) =>
    database.get<{ epoch: number }>('SELECT epoch FROM access_epochs WHERE user_id = :userId', { userId })
      ?.epoch;
  const scope = { organization_id: 'o', project_id: 'p' };
  store.save('projects', { organization_id: 'o', id: 'p' });
  store.save('project_members', { ...scope, user_id: 'founder' });
  expect(epoch('founder')).toBeUndefined();
  store.save('project_members', { ...scope, user_id: 'later' });
  store.remove('project_members', 'p:founder');
  // The founder's 1 comes from the removal, the later member's from joining while the founder's
  // membership was there.
  expect([epoch('founder'), epoch('later')]).toEqual([1, 1]);
  database.close();
});

test('members, keys and the password outlive a restart; a database of another shape is set aside', async () => {
  const start = async () => {
    const { close, publishableKey, clientId, members, password } = await startBackend({ dataFolder: folder });
    // Closed before the next start opens the same file.
    await close();
    return { publishableKey, clientId, members, password };
  };
  const first = await start();
  expect(await start()).toEqual(first);
  const file = path.join(folder, 'backend.sqlite');
  const older = new DatabaseSync(file);
  // Neither 0 nor the hashed version, so `open` renames the file.
  older.exec('PRAGMA user_version = 1');
  older.close();
  const renewed = await start();
  expect(renewed.members[0]?.email).toBe(first.members[0]?.email);
  // A new id under the same address shows that the members were made anew.
  expect(renewed.members[0]?.id).not.toBe(first.members[0]?.id);
  expect(readdirSync(folder)).toContain('backend.sqlite.old');
});

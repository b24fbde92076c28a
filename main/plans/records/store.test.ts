/*
 * Exercises the store on real files: the backup, the refusals, the size limit and the reading of
 * older records. Most cases start from a chat that was saved twice, so its file holds version 1 as
 * the backup and version 2 as the current one. A reopened store has an empty cache, which forces
 * the next read to come from the disk.
 */
import { readdirSync, readFileSync, renameSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../support/testing/folder.ts';
import { emptyRecord } from './record.ts';
import { FilePlanSessionStore } from './store.ts';

/**
 * The revision serves only to tell one saved version from another.
 */
const version = (todoRevision: number, id = 'ses:1') => ({
  ...emptyRecord(id, 'codex', 'chatgpt-plan'),
  todoRevision,
});

async function savedTwice() {
  const folder = path.join(testFolder(), 'chats');
  const store = new FilePlanSessionStore(folder);
  await store.save(version(1));
  await store.save(version(2));
  return {
    folder,
    store,
    file: path.join(folder, 'ses_1.json'),
    reopen: () => new FilePlanSessionStore(folder),
  };
}

test('a damaged file is rescued by its backup, and never becomes the backup', async () => {
  const { file, reopen } = await savedTwice();
  expect(await reopen().get('ses:1')).toEqual(version(2));
  expect(statSync(file).mode & 0o777).toBe(0o600);
  writeFileSync(file, '{"schemaVer');
  const store = reopen();
  expect(await store.get('ses:1')).toEqual(version(1));
  // This store has read the chat from its backup, so the save must not put the damaged file in the
  // backup's place. Version 1 stays there, not version 2.
  await store.save(version(3));
  expect(JSON.parse(readFileSync(`${file}.previous`, 'utf8'))).toEqual(version(1));
  expect(await reopen().get('ses:1')).toEqual(version(3));
});

test('refuses the record of another chat, a link, and an id that could name another path', async () => {
  const { file, store, reopen } = await savedTwice();
  // Both ids lead to ses_1.json, so only the id inside the record tells the two chats apart.
  await expect(reopen().get('ses_1')).rejects.toThrow("The plan chat's file is not valid.");
  renameSync(file, `${file}.real`);
  symlinkSync(`${file}.real`, file);
  await expect(reopen().get('ses:1')).rejects.toThrow("The plan chat's file cannot be read.");
  await expect(store.save(version(1, '../ses'))).rejects.toThrow('Invalid plan chat id');
  // An unusable id is simply unknown when reading, while saving under one is an error.
  expect(await store.get('../chats/ses_1')).toBeNull();
});

test('a record that is too large leaves the old one, and a deletion leaves nothing', async () => {
  const { folder, reopen } = await savedTwice();
  // The limit is exactly the size of version 2; the second digit of 10 makes the new record one
  // byte too long.
  const store = new FilePlanSessionStore(folder, JSON.stringify(version(2)).length);
  await expect(store.save(version(10))).rejects.toThrow('The plan chat is too large to save.');
  expect(await reopen().get('ses:1')).toEqual(version(2));
  await store.delete('ses:1');
  expect([await store.get('ses:1'), readdirSync(folder)]).toEqual([null, []]);
});

test('a file without the later fields reads as a chat without turns', async () => {
  const { turns: _turns, resumeAt: _resumeAt, ...early } = version(1, 'old');
  const folder = testFolder({ 'old.json': JSON.stringify(early) });
  expect(await new FilePlanSessionStore(folder).get('old')).toEqual(version(1, 'old'));
});

/*
 * Saves attachments to real folders and replaces the function that shows them with a mock, to
 * check the names chosen and which paths `reveal` lets through.
 */
import { readdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { downloadsFolderFiles } from './downloads-folder.ts';
import { testFolder } from './testing/folder.ts';

const bytes = new Uint8Array(1);

// The long names meet different limits: 180 characters less 4 for `.pdf` leave 176 letters, while
// 240 bytes less 4 leave 236, which is 59 emoji of 4 bytes.
test.each([
  ['..\\..\\a<b>.txt', 'a_b_.txt'],
  [' .. ', 'attachment'],
  ['NUL.txt', '_NUL.txt'],
  [`${'a'.repeat(178)}.pdf`, `${'a'.repeat(176)}.pdf`],
  [`${'😀'.repeat(100)}.pdf`, `${'😀'.repeat(59)}.pdf`],
])('the attachment %j is saved under a safe name', async (name, saved) => {
  const folder = testFolder();
  expect(await downloadsFolderFiles(folder, vi.fn()).saveDownload({ name, bytes })).toBe(
    path.join(folder, saved),
  );
});

test('a taken name gets a number, and only what lies directly in the folder is shown', async () => {
  const folder = testFolder({ 'a.txt': '' });
  const show = vi.fn(async () => {});
  const files = downloadsFolderFiles(folder, show);
  await files.reveal(await files.saveDownload({ name: 'a.txt', bytes }));
  // The folder itself, a place beside it and one too deep.
  for (const place of ['.', '../a.txt', 'b/a.txt']) {
    await expect(files.reveal(path.join(folder, place))).rejects.toThrow('Only downloaded');
  }
  expect([readdirSync(folder), show.mock.calls.length]).toEqual([['a (2).txt', 'a.txt'], 1]);
});

/*
 * Tests small helpers for private files, paths, tree removal, ids, queues and file names. The
 * hooks give each test a new temporary folder through one shared variable, so these tests must not
 * run concurrently.
 */
import { mkdir, mkdtemp, readFile, readdir, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { isInside } from './contained-path.ts';
import { nameBasedUuid } from './digest.ts';
import { suggestedFileName } from './file-names.ts';
import { replacePrivateFile } from './private-file.ts';
import { removeTree } from './remove-tree.ts';
import { SerialQueue, shareInFlight } from './serial-queue.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'support-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('a private file is replaced whole, for this user alone, and a failure leaves the old content', async () => {
  const file = path.join(folder, 'private', 'state.json');
  await replacePrivateFile(file, 'old');
  await expect(replacePrivateFile(file, 'new', { signal: AbortSignal.abort() })).rejects.toThrow();
  expect(await readFile(file, 'utf8')).toBe('old');
  // The exact listing also shows that the failed attempt left no temporary file behind.
  expect(await readdir(path.dirname(file))).toEqual(['state.json']);
  expect((await stat(file)).mode & 0o777).toBe(0o600);
  expect((await stat(path.dirname(file))).mode & 0o777).toBe(0o700);
});

test('a link in place of the temporary file is not written through', async () => {
  const victim = path.join(folder, 'victim');
  await writeFile(victim, 'untouched');
  // The link takes the very name that the helper is told to use for its temporary file; a plain
  // write would follow it and overwrite the victim.
  await symlink(victim, path.join(folder, 'state.tmp'));
  await replacePrivateFile(path.join(folder, 'state'), 'new', { temporaryName: 'state.tmp' });
  expect(await readFile(victim, 'utf8')).toBe('untouched');
});

// A folder does not hold itself, "/ab" only shares its first letters with "/a", and "..b" is an
// ordinary name although it begins with two dots. The last row uses Windows rules on every system:
// no relative path leads from one drive to another.
test.each([
  ['/a', '/a/b', true, path.posix],
  ['/a', '/a', false, path.posix],
  ['/a', '/ab', false, path.posix],
  ['/a', '/a/..b', true, path.posix],
  ['/a', '/a/../b', false, path.posix],
  ['C:\\app', 'D:\\x.js', false, path.win32],
])('%s holds %s: %s', (outer, inner, inside, rules) => {
  expect(isInside(outer, inner, rules)).toBe(inside);
});

test('a tree is removed with strange names, and what its links point to stays', async () => {
  await mkdir(path.join(folder, 'tree', '.DS_Store'), { recursive: true });
  await mkdir(path.join(folder, 'kept'));
  await symlink(path.join(folder, 'kept'), path.join(folder, 'tree', 'link'));
  await removeTree(path.join(folder, 'tree'));
  await removeTree(path.join(folder, 'absent'));
  expect(await readdir(folder)).toEqual(['kept']);
});

test('a name-based UUID follows the standard example', () => {
  expect(nameBasedUuid('6ba7b810-9dad-11d1-80b4-00c04fd430c8', 'www.example.com')).toBe(
    '2ed6657d-e927-568b-95e1-2665a8aea6a2',
  );
});

test('queued tasks keep their order across failures, and a shared run starts anew once it ended', async () => {
  const queue = new SerialQueue();
  const order: number[] = [];
  // The pause before the push would let the second task go first if the queue did not hold it
  // back.
  const first = queue.run(async () => {
    await Promise.resolve();
    order.push(1);
    throw new Error('first');
  });
  const second = queue.run(() => order.push(2));
  await expect(first).rejects.toThrow('first');
  await second;
  expect(order).toEqual([1, 2]);

  let runs = 0;
  const shared = shareInFlight(async () => (runs += 1));
  // Both calls come before the run has ended, so they get the same 1; the call after it counts to
  // 2.
  expect(await Promise.all([shared(), shared()])).toEqual([1, 1]);
  expect(await shared()).toBe(2);
});

// The long names are cut to 240 bytes of UTF-8, not characters: 78 × 3 + 4 is 238, and one more
// Chinese character would make 241. The Latin name fills the limit with 235 + 5. U+202E turns the
// text after it around, so the third name would be displayed as ending in "pdf".
test.each([
  ['a long name in Chinese', `${'报'.repeat(200)}.pdf`, `${'报'.repeat(78)}.pdf`],
  ['a long Latin one', `${'a'.repeat(300)}.xlsx`, `${'a'.repeat(235)}.xlsx`],
  ['an ending that is disguised', 'invoice\u202Efdp.exe', 'invoice_fdp.exe'],
  ['a path', '../.env. ', '.._.env'],
  ['a device', 'CON.txt', 'attachment-CON.txt'],
])('%s becomes a file name that keeps its ending', (_name, given, expected) => {
  expect(suggestedFileName(given)).toBe(expected);
});

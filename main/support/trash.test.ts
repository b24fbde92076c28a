/*
 * Runs `moveToTrash` on real files in a temporary folder that is removed after each test, then
 * reads the disk to see what moved and what stayed.
 */
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { moveToTrash } from './trash.ts';

async function scratch() {
  // The note records the real path, so a temporary folder reached through a link is resolved
  // first, or the expected `Path` would differ.
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'ostrel-trash-')));
  onTestFinished(() => rm(folder, { recursive: true }));
  return (...names: string[]) => path.join(folder, ...names);
}

test('entries of one name lie side by side in the Trash, each with the way back', async () => {
  const at = await scratch();
  await writeFile(at('a b'), 'First');
  await moveToTrash(at('a b'), at('Trash'));
  await mkdir(at('kept'));
  // The first move freed the name. This time it is a link, which goes itself, so `kept` must stay
  // where it is.
  await symlink(at('kept'), at('a b'));
  await moveToTrash(at('a b'), at('Trash'));
  expect(await readdir(at())).toEqual(['Trash', 'kept']);
  expect(await readdir(at('Trash', 'files'))).toEqual(['a b', 'a b.2']);
  expect(await readFile(at('Trash', 'files', 'a b'), 'utf8')).toBe('First');
  expect(await readFile(at('Trash', 'info', 'a b.2.trashinfo'), 'utf8')).toContain(`\nPath=${at('a%20b')}\n`);
});

test('without a usable Trash the entry stays', async () => {
  const at = await scratch();
  for (const name of ['offer', 'Trash']) await writeFile(at(name), 'Text');
  // A program can lay links where the Trash has its folders.
  await mkdir(at('autostart'));
  // Each link leads to a real folder, which `mkdir` accepts as existing. Only the `lstat` check
  // refuses it: at the Trash itself, at `files` or at `info`.
  for (const place of ['link', 'one/files', 'other/info']) {
    await mkdir(path.dirname(at(place)), { recursive: true });
    await symlink(at('autostart'), at(place));
  }
  for (const trash of [at('Trash'), at('link'), at('one'), at('other'), null])
    await expect(moveToTrash(at('offer'), trash)).rejects.toThrow();
  expect(await readFile(at('offer'), 'utf8')).toBe('Text');
  expect(await readdir(at('autostart'))).toEqual([]);
});

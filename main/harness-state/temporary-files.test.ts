/*
 * Exercises the removal of temporary files on a real disk: folders that belong to one chat, and
 * old files left in many places. The chat folders run on a clock the test moves by hand, so a week
 * passes at once. The stale-file tests write real files and instead shift the time, the file
 * status or the signed-in member that the cleanup sees. What is left on disk, and the count a
 * sweep returns, are the evidence.
 */
import { existsSync } from 'node:fs';
import { link, lstat, mkdir, symlink, utimes } from 'node:fs/promises';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { STALE_FILE_AGE_MS } from './chat-state/stale-files.ts';
import { CHAT_TEMP_RETENTION_MS } from './chat-state/temporary-folders.ts';
import { ChatTemporaryFiles, StaleFileCleanup } from './temporary-files.ts';
import { ACME, MARA, TestDevice, TOMAS } from './testing/device.ts';

async function temporaryFiles() {
  const device = new TestDevice();
  // Some profiles lie behind a link.
  await mkdir(device.path('real'));
  await symlink(device.path('real'), device.path('profile'));
  const clock = { now: 1000 };
  const onFailure = vi.fn<() => void>();
  // The root is given through the link, so creating and removing folders must work although its
  // path is not the real one.
  const files = new ChatTemporaryFiles(device.path('profile/temporary'), { now: () => clock.now, onFailure });
  const folderOf = async (chat: string) =>
    (await files.directory(device.scope, chat, () => undefined)).directory;
  return { device, clock, onFailure, files, folderOf };
}

test('a chat’s folder stays while it works, and goes a week after its last end', async () => {
  const { device, clock, onFailure, files, folderOf } = await temporaryFiles();
  // This chat never got a folder, and hearing about it must not count as a failure, which the last
  // line confirms.
  await files.observe(device.scope, 'never asked', true);
  const folders = [await folderOf('ended'), await folderOf('resumed'), await folderOf('interrupted')];
  for (const chat of ['ended', 'resumed']) await files.observe(device.scope, chat, false);
  // Work that starts again cancels the end seen just before, so this folder outlives the one of
  // 'ended'.
  await files.observe(device.scope, 'resumed', true);
  const remainingAfter = async (milliseconds: number, sweep = () => files.sweep()) => {
    clock.now += milliseconds;
    await sweep();
    return folders.map((folder) => existsSync(folder));
  };
  expect(await remainingAfter(CHAT_TEMP_RETENTION_MS - 1)).toEqual([true, true, true]);
  // One millisecond later exactly the full retention has passed since the end, which is already
  // enough. Here stop() does the sweeping, so a shutdown removes what is due as well.
  expect(await remainingAfter(1, () => files.stop())).toEqual([false, true, true]);
  // The other two last one full retention beyond stop(), then go, though 'interrupted' was never
  // observed to end.
  expect(await remainingAfter(CHAT_TEMP_RETENTION_MS)).toEqual([false, false, false]);
  expect(onFailure).not.toHaveBeenCalled();
});

test('a state file that is not its own is reported and left, and holds up no chat', async () => {
  const { device, clock, onFailure, files, folderOf } = await temporaryFiles();
  const folder = await folderOf('a');
  // A second hard link gives the state file another name outside the folder, which is enough for
  // it to be refused.
  await link(path.join(folder, '../state.json'), device.path('duplicate'));
  await files.observe(device.scope, 'a', false);
  clock.now += 2 * CHAT_TEMP_RETENTION_MS;
  await files.sweep(true);
  // Both observe() and sweep() resolve and only report their failure, while asking for the folder
  // rejects.
  expect([existsSync(folder), onFailure.mock.calls.length]).toEqual([true, 2]);
  await expect(folderOf('a')).rejects.toThrow('Invalid temporary state');
});

function cleanup(device: TestDevice, options: Partial<ConstructorParameters<typeof StaleFileCleanup>[0]>) {
  return new StaleFileCleanup({
    userDataPath: device.path('data'),
    runtimeRootDirectory: device.path('engine'),
    crashDirectory: device.path('crashes'),
    temporaryDirectory: device.path('tmp'),
    scope: () => device.access?.scope ?? null,
    isEnabled: async () => true,
    chatExists: async (name) => name === 'alive',
    projectFolders: async () => [device.path('project'), device.path('linked')],
    onFailure: () => expect.unreachable(),
    // The clock runs ahead by the stale age and a minute, so files written just now count as old
    // without their times being touched.
    now: () => Date.now() + STALE_FILE_AGE_MS + 60_000,
    ...options,
  });
}

test('of old files only the runtime’s own go', async () => {
  const device = new TestDevice();
  const chats = `data/workspaces/default/${ACME}/accounts/${MARA}/chat`;
  const stale = [
    'crashes/completed/a.dmp',
    'tmp/ostrel-html-1/a',
    'data/private/skill-workspaces/skill-authoring-1/operation.json',
    `engine/${ACME}/${MARA}/cache/a`,
    `engine/${ACME}/${MARA}/home/.cache/a`,
    `${chats}/gone/a`,
    'project/.ostrel/temp/a',
  ];
  // Each of these differs from a stale one in one respect, such as another member's folder, a chat
  // that still exists, or a name the runtime does not own.
  const kept = [
    'crashes/settings.dat',
    'tmp/mine',
    `engine/${ACME}/${TOMAS}/cache/a`,
    `${chats}/alive/a`,
    'project/.ostrel/memory/a',
    'photos/temp/a',
    'project/.ostrel/temp/busy/fresh',
  ];
  for (const name of [...stale, ...kept]) device.write(name);
  await mkdir(device.path('linked'));
  // Through this link 'photos/temp/a' looks like 'linked/.ostrel/temp/a'; a sweep that followed it
  // would delete the member's own file.
  await symlink(device.path('photos'), device.path('linked/.ostrel'));
  // An infinite modification time keeps 'fresh' from ever being old. For other places the second
  // argument is false, which Object.assign ignores.
  const readStatus = async (place: string) =>
    Object.assign(await lstat(place), place.endsWith('fresh') && { mtimeMs: Infinity });
  expect(await cleanup(device, { isEnabled: async () => false }).sweep()).toBe(0);
  expect(await cleanup(device, { readStatus }).sweep()).toBe(stale.length);
  expect([...stale, ...kept].filter((name) => existsSync(device.path(name)))).toEqual(kept);
});

test('a file that was copied here today stays, however old it says it is', async () => {
  const device = new TestDevice();
  // Access and modification time go back to 1970, as a copying program may do, but the system
  // still records the change itself as happening now.
  await utimes(device.write('project/.ostrel/temp/copy.xlsx'), 0, 0);
  expect(await cleanup(device, { now: Date.now }).sweep()).toBe(0);
});

test('a run ends when another member takes over', async () => {
  const device = new TestDevice();
  for (const name of 'abc') device.write(`crashes/new/${name}`);
  // The member changes as soon as the first status is read, so one of the three dumps goes and the
  // sweep ends there.
  const readStatus = (place: string) => lstat(place).finally(() => device.signIn(TOMAS));
  expect(await cleanup(device, { readStatus }).sweep()).toBe(1);
});

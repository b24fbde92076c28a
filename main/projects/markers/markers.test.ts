/*
 * Runs the marker functions on real files in folders from `TestDevice`, mostly through the object
 * that `sharedWorkspaceFiles` returns. One marker and its hash serve several tests, and `text`
 * makes variants of it that may break the schema. The locator tests build their own locators,
 * because they need a small batch or a scheduler of their own. The attribute test passes in a mock
 * in place of the Windows tool, so it runs on other systems too.
 */
import { chmodSync, linkSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { ACME, MARA, OTHER, TestDevice } from '../../harness-state/testing/device.ts';
import { sharedWorkspaceFiles } from './file-port.ts';
import { unhideWindowsFile } from './hidden-attribute.ts';
import { WorkspaceMarkerLocator } from './locator.ts';
import { createWorkspaceMarker, SHARED_WORKSPACE_MARKER as NAME } from './marker.ts';

const files = sharedWorkspaceFiles('/nowhere', 'darwin');
const marker = createWorkspaceMarker(ACME, 'plans', MARA);
const hash = marker.organizationHash;
const text = (changes: object) => JSON.stringify({ ...marker, ...changes });

test('each organization has its own marker in a folder, which its members may write', async () => {
  const device = new TestDevice();
  // A new marker takes the folder's read and write bits: 0o775 & 0o666 gives 0o664, which is
  // expected at the end, after a replacement as well.
  chmodSync(device.folder, 0o775);
  const other = createWorkspaceMarker(OTHER, 'theirs', MARA);
  await files.write(device.folder, marker, 'create');
  await files.write(device.folder, other, 'create');
  await expect(files.write(device.folder, marker, 'create')).rejects.toMatchObject({ code: 'EEXIST' });
  await files.write(device.folder, { ...marker, memberIds: ['a', 'b', 'a'] }, 'replace');
  expect(await files.read(device.folder, hash)).toEqual({ ...marker, memberIds: ['a', 'b'] });
  expect(await files.read(device.folder, other.organizationHash)).toEqual(other);
  // The first organization took the generic name and the second the name with its hash. The
  // refused write and the replacement left no temporary file.
  expect(readdirSync(device.folder)).toHaveLength(2);
  expect(statSync(device.path(NAME)).mode & 0o777).toBe(0o664);
});

// The cases fail for one reason each. The oversized text is padded with spaces and stays valid
// JSON, one byte over the limit, and both links lead to a sound marker.
test.each<[string, (device: TestDevice) => unknown]>([
  ['a sixth key', (device) => device.write(NAME, text({ more: 1 }))],
  ['another version', (device) => device.write(NAME, text({ version: 2 }))],
  ['more than 1 MiB', (device) => device.write(NAME, text({}).padEnd(1024 * 1024 + 1))],
  ['a symbolic link', (device) => symlinkSync(device.write('real', text({})), device.path(NAME))],
  ['a second hard link', (device) => linkSync(device.write('real', text({})), device.path(NAME))],
])('a marker with %s is invalid', async (_what, make) => {
  const device = new TestDevice();
  make(device);
  await expect(files.read(device.folder, hash)).rejects.toMatchObject({ reason: 'invalid_marker' });
});

test('a repair replaces a damaged marker, never a sound one', async () => {
  const device = new TestDevice();
  // Text cut off in the middle is no JSON, which is the kind of damage that a repair may replace.
  device.write(NAME, '{"version":');
  await files.write(device.folder, marker, 'repair');
  const repaired = readFileSync(device.path(NAME), 'utf8');
  const another = createWorkspaceMarker(ACME, 'another', MARA);
  await expect(files.write(device.folder, another, 'repair')).rejects.toMatchObject({
    reason: 'unavailable',
  });
  expect([JSON.parse(repaired), readFileSync(device.path(NAME), 'utf8')]).toEqual([marker, repaired]);
});

test('a missing folder is offline only when its volume is gone', async () => {
  const device = new TestDevice();
  const identity = (await files.identity(device.folder))!;
  // Neither `a/b` nor `a` exists, so the check climbs to the device folder and compares its volume
  // number with the recorded one.
  expect(await files.offline(device.path('a/b'), identity)).toBe(false);
  expect(await files.offline(device.path('a/b'), { ...identity, device: '1' })).toBe(true);
});

function tree() {
  const device = new TestDevice();
  // Only `a` and `b/c/d` can be found from `home` by an ordinary walk. The others lie below
  // skipped names, and `Drive/e` turns up only if its sync folder is given.
  const marked = ['a', 'b/c/d', '.hidden', 'Photos.app', 'node_modules/x', 'Library/CloudStorage/Drive/e'];
  for (const folder of marked) device.write(`home/${folder}/${NAME}`);
  device.write(`elsewhere/${NAME}`);
  symlinkSync(device.path('elsewhere'), device.path('home/link'));
  mkdirSync(device.path('home/z'));
  return {
    home: device.path('home'),
    at: (...names: string[]) => names.map((name) => device.path(`home/${name}`)),
  };
}

test('the search keeps to its depth and enters no link, bundle or system folder', async () => {
  const { home, at } = tree();
  expect(await files.search([home])).toEqual({ directories: at('a', 'b/c/d'), reason: null });
  // At depth 1 the folder `b` is listed but not entered, so `b/c/d` stays unfound. The missing
  // root is reported and does not stop the search.
  expect(await files.search([`${home}/gone`, home], 1)).toEqual({ directories: at('a'), reason: 'missing' });
});

test('the locator goes on after a cancellation and a batch, and looks into sync folders first', async () => {
  const { home, at } = tree();
  const syncFolders = async () => at('Library/CloudStorage/Drive');
  const locator = new WorkspaceMarkerLocator({ roots: [`${home}/gone`, home], syncFolders, batchSize: 4 });
  // The four folders taken are `Drive`, `Drive/e`, `gone` and `home`. `gone` cannot be listed,
  // which leaves three checked.
  expect(await locator.locate({ key: 'k' })).toMatchObject({ complete: false, foldersChecked: 3 });
  const cancellation = new AbortController();
  const cancelled = locator.locate({ key: 'k', signal: cancellation.signal });
  // Aborts while `a` is being listed. It goes back on the stack, so the next batch takes `a`, `b`,
  // `b/c` and `b/c/d`.
  cancellation.abort(new Error('stopped'));
  await expect(cancelled).rejects.toThrow('stopped');
  await locator.locate({ key: 'k' });
  const directories = at('Library/CloudStorage/Drive/e', 'a', 'b/c/d');
  // Only `z` is left for this batch. The missing root does not count as a reason here, unlike in
  // `search`.
  expect(await locator.locate({ key: 'k' })).toMatchObject({ complete: true, reason: null, directories });
  expect(await locator.locate({ key: 'other' })).toMatchObject({ complete: false, foldersChecked: 3 });
});

test('the locator does not wait for a folder that hangs', async () => {
  // Lets each time limit expire in a microtask, ahead of the answer from the disk.
  const scheduler = {
    schedule: (_delay: number, expire: () => void) => (queueMicrotask(expire), () => undefined),
  };
  const locator = new WorkspaceMarkerLocator({
    roots: [tree().home],
    syncFolders: async () => [],
    scheduler,
  });
  // The root that timed out is not put back, so the walk is complete, though with a reason.
  expect(await locator.locate({ key: 'k' })).toMatchObject({ complete: true, reason: 'unavailable' });
});

test('a file is unhidden once, and only on Windows', async () => {
  const run = vi
    .fn<(program: string, words: readonly string[]) => Promise<void>>()
    .mockRejectedValue(new Error('failed'));
  // The second Windows call does nothing although the first run failed, because the path is
  // remembered before the tool starts. That memory belongs to the module, so another test would
  // need another path.
  for (const platform of ['darwin', 'win32', 'win32']) await unhideWindowsFile('C:\\a', platform, run);
  expect(run.mock.calls).toEqual([['C:\\Windows\\System32\\attrib.exe', ['-h', 'C:\\a']]]);
});

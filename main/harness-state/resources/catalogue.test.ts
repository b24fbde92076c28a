/*
 * Runs the catalogue against a test device with folders on the disk and checks what callers rely
 * on: when a choice becomes a workspace, who may save it, which changes listeners hear of, and how
 * pins, order and pages come out. Expected revisions are written as numbers, so each test depends
 * on the exact count of writes before it.
 */
import { mkdir, rm, symlink } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { ACME, inAcme, OTHER, TestDevice, TOMAS } from '../testing/device.ts';
import { entryKey } from './catalogue-entries.ts';
import { DeviceStateHarnessWorkspaceCatalogue } from './catalogue.ts';

/**
 * A null revision skips the conflict check, so this can be saved over an entry of any revision.
 */
const APPEARANCE = { displayName: 'Reports', color: '#112233', icon: 'folder', expectedRevision: null };

function list({ catalogue }: Pick<TestDevice, 'catalogue'>, fields: object = {}) {
  return catalogue.list(
    inAcme({ lifecycle: 'active', query: '', beforeWorkspaceId: null, limit: 100, ...fields }),
  );
}

test('a chosen folder becomes a workspace only when the same member saves it', async () => {
  const device = new TestDevice();
  const { catalogue } = device;
  const choose = (name: string) =>
    catalogue.register({ organizationId: ACME, directory: device.path(name), deferSave: true });
  const save = (workspaceHandleId: string) => catalogue.save(inAcme({ workspaceHandleId, ...APPEARANCE }));
  // Only one choice is kept at a time, so choosing "b" discards "a".
  const [first, second] = [await choose('a'), await choose('b')];
  // A deferred choice writes no record, hence no root.
  expect(await catalogue.roots(ACME)).toEqual([]);
  await expect(save(first)).rejects.toMatchObject({ code: 'not_found' });
  // The entry was created at revision 1, and saving revises it once.
  expect(await save(second)).toMatchObject({ displayName: 'Reports', revision: 2 });
  // The folder is a workspace by now, so choosing it again gives the same handle.
  expect(await choose('b')).toBe(second);
  const third = await choose('c');
  // The choice of "c" belongs to the account that made it; after the change of account its handle
  // is unknown.
  device.signIn(TOMAS);
  await expect(save(third)).rejects.toMatchObject({ code: 'not_found' });
  await expect(catalogue.roots(OTHER)).rejects.toMatchObject({ code: 'permission_denied' });
});

test('listeners hear of folders that become reachable, and of nothing else', async () => {
  const device = new TestDevice();
  const { catalogue } = device;
  const heard = vi.fn<() => void>();
  catalogue.subscribeLocations(heard);
  const workspaceHandleId = await device.workspace('a');
  await device.workspace('taken');
  await catalogue.setPinned(inAcme({ workspaceHandleId, pinned: true, expectedRevision: 1 }));
  // Adding made revision 1 and pinning 2, so the first close succeeds and leaves 3. Repeating it
  // with 2 is a conflict.
  const close = inAcme<never>({ workspaceHandleId, lifecycle: 'closed', expectedRevision: 2 });
  expect(await catalogue.setLifecycle(close)).toMatchObject({ pinnedAt: null });
  await expect(catalogue.setLifecycle(close)).rejects.toMatchObject({ code: 'conflict' });
  // One call for each of the two added folders; pinning and closing caused none.
  expect(heard).toHaveBeenCalledTimes(2);
  // Registering the closed folder reopens it under its old handle, which makes revision 4 and the
  // third call.
  expect(await device.workspace('a')).toBe(workspaceHandleId);
  const move = (name: string) =>
    catalogue.relocate(
      inAcme({ workspaceHandleId, expectedRevision: 4, directory: device.path(name), assertCurrent() {} }),
    );
  // "b" does not exist yet, so the probe fails; "taken" exists but belongs to another workspace.
  await expect(move('b')).rejects.toMatchObject({ code: 'invalid_workspace' });
  await expect(move('taken')).rejects.toMatchObject({ code: 'conflict' });
  await mkdir(device.path('b'));
  await move('b');
  expect(heard).toHaveBeenCalledTimes(4);
  expect(await catalogue.resolve({ organizationId: ACME, workspaceHandleId })).toBe(device.path('b'));
});

test('workspaces are pinned up to five, reordered and paged', async () => {
  const device = new TestDevice();
  const { catalogue } = device;
  const handles = [];
  for (const name of 'abcdef') handles.push(await device.workspace(name));
  // The six requests start together but are carried out one by one, so the first five get their
  // pins and the sixth meets the limit.
  const pins = handles.map((workspaceHandleId) =>
    catalogue.setPinned(inAcme({ workspaceHandleId, pinned: true, expectedRevision: 1 })),
  );
  await expect(Promise.all(pins)).rejects.toMatchObject({ code: 'pin_limit' });
  const order = await catalogue.reorder(
    inAcme({ workspaceHandleId: handles[2], beforeWorkspaceId: handles[1], expectedRevision: 2 }),
  );
  // The third moves before the second. Both get a new order and go from 2 to 3, while the others
  // keep their order and their revision; "f" was never pinned and is still at 1.
  expect(order.map(({ displayName, revision }) => displayName + revision).join(' ')).toBe(
    'a2 c3 b3 d2 e2 f1',
  );
  // The page starts after the named workspace, and in the new order "b" follows "c".
  expect(await list(device, { beforeWorkspaceId: handles[2], limit: 1 })).toMatchObject([
    { displayName: 'b' },
  ]);
});

test('a list says what became of each folder, and passes over a record that it cannot read', async () => {
  const device = new TestDevice();
  for (const name of ['ready', 'missing', 'redirected']) await device.workspace(name);
  device.plant('harness-workspaces', entryKey('workspace_of_a_later_version'), 2, {});
  await rm(device.path('missing'), { recursive: true });
  await rm(device.path('redirected'), { recursive: true });
  // The folder's path is now a link to another one. That one is ready, but the real path differs,
  // so the answer is `unavailable`.
  await symlink(device.path('ready'), device.path('redirected'));
  expect((await list(device)).map(({ availability }) => availability)).toEqual([
    'ready',
    'missing',
    'unavailable',
  ]);
  expect(device.unreadable).toHaveLength(1);
  // Changes the account in the middle of a listing, which must then be refused and not answer with
  // the former member's folders.
  const probe = async () => {
    device.signIn(TOMAS);
    return 'ready' as const;
  };
  const catalogue = new DeviceStateHarnessWorkspaceCatalogue(device, { probe });
  await expect(list({ catalogue })).rejects.toMatchObject({ code: 'not_active' });
});

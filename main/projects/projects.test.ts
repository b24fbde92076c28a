/*
 * Exercises Private folders and projects on a test device: which folder names come out, which
 * handle a task or chat gets, and what an agent is told about its project. desktop() builds a new
 * device and the services on top of it for each call, so a test starts from its own state. The
 * tests then plant files, switch the signed-in member or clear the project entries before calling
 * the services, since the results depend on all three.
 */
import { promises } from 'node:fs';
import { readdir, readFile, rename, rm } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { PRIVATE, projectsOn, SHARED } from '../harness-state/testing/application.ts';
import { ACME, chat, inAcme, MARA, OTHER, TestDevice, TOMAS, uuid } from '../harness-state/testing/device.ts';
import { privateProjectWorkspaceHandleId, safeFolderName } from './private/names.ts';

const OWN_HANDLE = privateProjectWorkspaceHandleId({ accountId: MARA, organizationId: ACME });
const ELSEWHERE = 'workspace_of_another_folder';

function desktop() {
  const device = new TestDevice();
  const projects = projectsOn(device);
  // Goes through ensure, so asking for the name also creates the folder when there is none yet.
  const folderName = async (organizationId = ACME) =>
    path.basename((await projects.privateFolders.ensure(organizationId)).directory);
  return { device, folderName, ...projects };
}

// Separators and colons turn into dashes, while dots at either end and a trailing space go. Null
// means that no usable name is left, as with dots alone or a device name that Windows reserves,
// whatever its extension. The emoji row shows that the limit is 80 whole characters: 160 UTF-16
// units stay, and no surrogate pair is split.
test.each([
  ['Acme / Sales: EU', 'Acme - Sales- EU'],
  ['..\\Acme\n Ltd. ', '-Acme Ltd'],
  ['...', null],
  ['COM¹.x', null],
  ['😀'.repeat(100), '😀'.repeat(80)],
])('the organization %j gets the folder %j', (name, folder) => {
  expect(safeFolderName(name)).toBe(folder);
});

test('each member and organization keeps a Private folder of its own, and takes nobody else’s', async () => {
  const { device, folderName } = desktop();
  // A plain file and a folder with an unreadable marker both occupy their names. Private belongs
  // to the first member, so the second one skips 2 and 3 and gets Private 4.
  device.write('home/Ostrel/Acme/Private 2', 'A plain file.');
  device.write('home/Ostrel/Acme/Private 3/.ostrel-private.json', 'Not JSON.');
  // Two calls at once must agree on one folder instead of each claiming a name.
  expect(await Promise.all([folderName(), folderName()])).toEqual(['Private', 'Private']);
  device.signIn(TOMAS);
  expect(await folderName()).toBe('Private 4');
  device.signIn(MARA, OTHER);
  expect(await folderName(OTHER)).toBe('Private 5');
  // The member is now signed in to the other organization, so a request for the first one is
  // refused.
  await expect(folderName()).rejects.toMatchObject({ code: 'not_active' });
  // Without the device state the same folder must still be recognised; otherwise this member would
  // get a new number instead of Private 4.
  device.deviceState.purgeAll();
  device.signIn(TOMAS);
  expect(await folderName()).toBe('Private 4');
});

test('the member’s folder rules stay, and what they deleted comes back under the same handle', async () => {
  const { device, privateFolders } = desktop();
  const { directory } = await privateFolders.ensure(ACME);
  const rules = device.write('home/Ostrel/Acme/Private/AGENTS.md', 'Mine');
  await privateFolders.ensure(ACME);
  expect(await readFile(rules, 'utf8')).toBe('Mine');
  // The folder is moved away and a file takes its name, so the replacement must be called Private
  // 2. The handle stays the same, and only the new directory remains among the roots.
  await rename(directory, device.path('moved'));
  device.write('home/Ostrel/Acme/Private', 'A plain file.');
  const again = await privateFolders.ensure(ACME);
  expect(again).toEqual({ workspaceHandleId: OWN_HANDLE, directory: `${directory} 2` });
  expect(await device.catalogue.roots(ACME)).toEqual([again.directory]);
  await rm(path.join(again.directory, 'AGENTS.md'));
  await privateFolders.ensure(ACME);
  expect(await readdir(again.directory)).toEqual(['.ostrel-private.json', 'AGENTS.md']);
});

test('a full disk costs neither the Private folder’s name nor its rules', async () => {
  const device = new TestDevice();
  const { privateFolders } = projectsOn(device);
  // Keeps the real function, because the mock below calls it and would otherwise call itself.
  const { writeFile } = promises;
  const disk = vi.spyOn(promises, 'writeFile').mockImplementation(async (file, _content, options) => {
    // Leaves an empty file behind before failing, as a disk that fills up during a write can. The
    // retry must not take that remnant for somebody else's folder and move on to Private 2.
    await writeFile(file, '', options);
    throw Object.assign(new Error('No space left'), { code: 'ENOSPC' });
  });
  // Named imports of built-in modules see a replaced function only after this call, so it is
  // needed after the spy is set and again after it is restored.
  syncBuiltinESMExports();
  await expect(privateFolders.ensure(ACME)).rejects.toThrow('unavailable');
  disk.mockRestore();
  syncBuiltinESMExports();
  const { directory } = await privateFolders.ensure(ACME);
  expect(path.basename(directory)).toBe('Private');
  expect(await readFile(path.join(directory, 'AGENTS.md'), 'utf8')).toContain('# Private project');
});

test('a Private folder that was a workspace before keeps that handle', async () => {
  const { device, privateFolders } = desktop();
  const id = await device.workspace('home/Ostrel/Acme/Private');
  expect(await privateFolders.ensure(ACME)).toMatchObject({ workspaceHandleId: id });
  const selection = { id, label: 'Private', owner_id: MARA, device_id: uuid(9) };
  expect(privateFolders.isPrivateFolder(selection, ACME)).toBe(true);
  // A folder with a shared id no longer counts as Private, even under the same handle.
  expect(privateFolders.isPrivateFolder({ ...selection, shared_id: 'team' }, ACME)).toBe(false);
});

const saved = (id: string) => ({ workspace: { id, label: 'Folder', owner_id: MARA, device_id: uuid(9) } });

// An undefined handle means that the task does not run in the Private folder. The handle is
// derived from account and organization alone, so one saved on another device is valid here too.
test.each([
  ['without a folder', {}, OWN_HANDLE],
  ['saved with the Private folder of another device', { agentConfiguration: saved(OWN_HANDLE) }, OWN_HANDLE],
  ['saved with another folder', { agentConfiguration: saved(ELSEWHERE) }, undefined],
  ['of a workflow that has its old folder here', { workflowId: uuid(40) }, undefined],
  ['of a colleague', { ownerId: TOMAS }, undefined],
  ['of a shared project', { projectId: SHARED }, undefined],
])('a task %s runs in %s', async (_, fields, handle) => {
  const { folders, workflowFolders } = desktop();
  workflowFolders.add(uuid(40));
  const task = { organizationId: ACME, ownerId: MARA, workflowId: null, agentConfiguration: {}, ...fields };
  expect((await folders.tasks.privateTaskWorkspace(task))?.id).toBe(handle);
  // The owner is set back so that the colleague row reaches the project check as well. An unknown
  // project must raise an error in every row, even where the task would otherwise get undefined.
  const unknown = { ...task, ownerId: MARA, projectId: uuid(98) };
  await expect(folders.tasks.privateTaskWorkspace(unknown)).rejects.toThrow('still loading');
});

test.each([
  ['a plain chat', {}, true, { projectId: PRIVATE, workspaceHandleId: OWN_HANDLE }],
  ['a plain chat before the list has loaded', {}, false, { workspaceHandleId: OWN_HANDLE }],
  ['a chat in a chosen folder', { workspaceHandleId: ELSEWHERE }, true, { workspaceHandleId: ELSEWHERE }],
  [
    'a Private chat elsewhere',
    { projectId: PRIVATE, workspaceHandleId: ELSEWHERE },
    true,
    { code: 'workspace_mismatch' },
  ],
  ['a chat of a project that is not here', { projectId: SHARED }, true, { code: 'project_folder_missing' }],
  ['a project chat before the list has loaded', { projectId: SHARED }, false, { code: 'not_ready' }],
  [
    'a task chat of a strange project',
    { projectId: uuid(98), taskId: uuid(20) },
    true,
    { code: 'not_member' },
  ],
])('%s starts with %j', async (_, fields, isLoaded, expected) => {
  const { chats, entries } = desktop();
  // Empty entries stand for a project list that has not loaded. The same shared project then gives
  // not_ready instead of project_folder_missing.
  if (!isLoaded) entries.clear();
  const request = inAcme<never>({ taskId: null, workspaceHandleId: null, parentSessionId: null, ...fields });
  // A rejection is turned into a value, so one assertion covers both prepared requests and error
  // codes.
  expect(await chats.prepareCreate(request).catch((error: unknown) => error)).toMatchObject(expected);
});

test('an agent is told its project, and a viewer’s tools only read', () => {
  const { chats, entries } = desktop();
  // The name is trimmed before it is cut: one space and 130 letters give 120 letters, where
  // cutting first would leave 119.
  Object.assign(entries.get(SHARED) ?? {}, {
    role: 'viewer',
    name: ` ${'n'.repeat(130)}`,
    brief: ' Ship it ',
  });
  const shared = chat('a', { projectId: SHARED });
  expect(chats.context(shared)).toEqual({
    id: SHARED,
    name: 'n'.repeat(120),
    brief: 'Ship it',
    viewer: true,
  });
  expect(chats.scope(shared)).toEqual({ target: SHARED, filter: SHARED, viewer: true });
  // A chat without a project counts as Private, but a task chat without one has no context.
  expect(chats.context(chat('old'))).toMatchObject({ id: PRIVATE, private: true });
  expect(chats.context(chat('task', { taskId: uuid(20) }))).toBeNull();
  expect([chats.scopeFor(PRIVATE, ACME), chats.scopeFor(SHARED, OTHER)]).toEqual([{ filter: PRIVATE }, null]);
  // With no entries even the Private scope is unknown, yet an old chat may still go on.
  entries.clear();
  expect([chats.scopeFor(PRIVATE, ACME), chats.scope(null)]).toEqual([null, {}]);
  expect(() => chats.assertMayChat(chat('old'))).not.toThrow();
});

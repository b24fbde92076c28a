/*
 * Tests how chats and folders older than projects are brought into projects. oldChats builds a
 * device with three saved chats and faked project calls, and each restart makes a new adoption
 * over the same saved data. The tests then compare which project each chat ended up in and how
 * often the calls were made.
 */
import { expect, test, vi } from 'vitest';
import type { ProductIssue } from '../../contracts/product/result.ts';
import { SHARED } from '../../harness-state/testing/application.ts';
import { at, chat, inAcme, MARA, TOMAS, uuid } from '../../harness-state/testing/device.ts';
import { taskExecutionDevice } from '../../local-data/execution-device.ts';
import { linkedProject } from '../testing/folders.ts';
import { ProjectFolderAdoption } from './adoption.ts';

/**
 * The id that a faked creation returns, distinct from SHARED, so that a result shows whether a
 * chat joined an existing project or a new one.
 */
const MADE = uuid(70);

/**
 * Saves one chat in the shared project's folder, one in a folder without a project, and one
 * archived chat in another such folder. Given an issue, creating a project fails with it.
 */
async function oldChats(issue?: ProductIssue) {
  const rig = await linkedProject();
  const { device, project, directory, folders } = rig;
  const archived = { lifecycle: 'archived', archivedAt: at(1) };
  for (const binding of [
    chat('team', { workspaceHandleId: project.workspace?.id }),
    chat('loose', { workspaceHandleId: await device.workspace('launch') }),
    chat('resting', { workspaceHandleId: await device.workspace('attic'), ...archived }),
  ]) {
    await device.bindings.save(binding);
  }
  const projects = {
    shareProjectFolder: vi.fn(async () => ({ ok: true, value: null }) as const),
    createFolderProject: vi.fn(async (_folder: object) =>
      issue ? ({ ok: false, issue } as never) : ({ ok: true, value: { id: MADE } } as const),
    ),
  };
  const options = { localData: device, chats: device.bindings, folders, projects, record: () => undefined };
  return {
    ...rig,
    ...projects,
    /** Makes the team's folder one of this device that was never shared. */
    unshare: () => {
      const here = taskExecutionDevice(device.access ?? expect.unreachable(), at(0));
      const workspace = { ...project.workspace, device_id: here, shared_id: undefined };
      // Changes the project in place, so that the directory hands out the changed entry too.
      return Object.assign(project, { workspace });
    },
    // A new instance has forgotten which steps it tried, but marks saved on the device remain, as
    // after a real start. The subscription does nothing, so passes run only when a test asks.
    restart: () =>
      new ProjectFolderAdoption({
        ...options,
        directory: { ...directory, subscribe: () => () => undefined },
      }),
    filed: () =>
      Promise.all(
        ['team', 'loose', 'resting'].map(async (id) => (await device.bindings.get(id))?.projectId ?? null),
      ),
  };
}

test('chats from before projects join their folder’s project, which is made when there is none', async () => {
  const { restart, filed, createFolderProject } = await oldChats();
  await restart().run();
  // The archived chat stays unfiled: a folder with no active chat does not get a project made for
  // it.
  expect(await filed()).toEqual([SHARED, MADE, null]);
  // The suffix shows that the plain folder name was already taken by a project.
  expect(createFolderProject.mock.calls).toMatchObject([[{ name: 'launch 2' }]]);
});

test.each([
  ['unavailable', 2],
  ['forbidden', 1],
] as const)('a creation that fails as %s is tried %i times in two starts', async (issue, tries) => {
  const { restart, createFolderProject } = await oldChats(issue);
  // Two runs in one start share a single try. 'unavailable' leaves the filing unfinished, so the
  // second start tries again and makes two calls; 'forbidden' is final, so the work is marked done
  // after one.
  for (const adoption of [restart(), restart()]) await Promise.all([adoption.run(), adoption.run()]);
  expect(createFolderProject).toHaveBeenCalledTimes(tries);
});

test('an unshared folder of this device is shared, and a project that the member only views takes no chats', async () => {
  const { restart, filed, unshare, shareProjectFolder } = await oldChats();
  // As a viewer's project it takes no chats, and because the folder does have a project, no second
  // one is made for it.
  Object.assign(unshare(), { role: 'viewer' });
  const adoption = restart();
  await Promise.all([adoption.run(), adoption.run()]);
  expect(shareProjectFolder.mock.calls).toEqual([[SHARED]]);
  expect(await filed()).toEqual([null, MADE, null]);
});

test.each(['shareProjectFolder', 'createFolderProject'] as const)(
  'a colleague who signs in during %s ends the pass, and the chats are filed once the member is back',
  async (step) => {
    const { device, entries, restart, filed, unshare, ...projects } = await oldChats();
    const project = unshare();
    // The pass goes from one unshared folder to the next.
    if (step === 'shareProjectFolder') entries.set(uuid(71), { ...project, id: uuid(71) });
    // Switches the account in the middle of the call and still reports success, so only the
    // adoption's own check of the account can stop the pass.
    projects[step].mockImplementationOnce(async () => {
      device.signIn(TOMAS);
      return { ok: true, value: { id: MADE } } as never;
    });
    await restart().run();
    // One call in both cases. When the switch happens during sharing, the second unshared folder
    // must not be reached.
    expect(projects.shareProjectFolder).toHaveBeenCalledTimes(1);
    expect(projects.createFolderProject).toHaveBeenCalledTimes(step === 'createFolderProject' ? 1 : 0);
    device.signIn(MARA);
    // The interrupted pass saved no mark, so a new start for the returned member files the chats.
    await restart().run();
    expect(await filed()).toEqual([SHARED, MADE, null]);
  },
);

test('a new chat in a project’s folder belongs to that project', async () => {
  const { chats, project } = await linkedProject();
  // The request names only the folder; the project id must be derived from it.
  const request = inAcme<never>({
    taskId: null,
    parentSessionId: null,
    workspaceHandleId: project.workspace?.id,
  });
  expect(await chats.prepareCreate(request)).toMatchObject({ projectId: SHARED });
});

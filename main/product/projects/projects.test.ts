/*
 * Drives signed-in desktops against one backend to show how a project appears, changes and
 * disappears on its members' devices. The backend and a temporary folder are set up once and
 * shared, while each test signs in its own desktops and closes them at its end. Requests go
 * through `ask`, changes made on other devices arrive with `refresh`, and the SQLite files under
 * the folder are read directly to see what a device still holds. The steps of a test depend on
 * their order, because commands carry the project revision that earlier ones left behind.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import type { ProjectView } from '../../contracts/product-api/projects/views.ts';
import type { TaskView } from '../../contracts/product-api/tasks/views.ts';
import type { DesktopProjectWorkspaces } from '../../projects/folders.ts';
import { PLAIN_TASK, signedInDesktop, type TestDesktop } from '../testing/desktop.ts';

let backend: Backend;
let folder: string;
beforeAll(async () => {
  backend = await startBackend();
  folder = await mkdtemp(path.join(tmpdir(), 'projects-'));
});
afterAll(async () => {
  await backend.close();
  await rm(folder, { recursive: true });
});

/**
 * Reads `backend` at the time of the call, so it works only after `beforeAll` has run. The `@`
 * makes the whole part before it count: `mara` would not match a longer name that begins the same
 * way.
 */
const idOf = (person: string): string =>
  backend.members.find(({ email }) => email.startsWith(`${person}@`))?.id ?? '';
/**
 * Asks for a new list on every call, so it shows the state after the latest command or refresh.
 * Despite the declared type the answer is undefined when no project has the name, and the tests
 * rely on that to prove a project is gone.
 */
const named = async ({ ask }: TestDesktop, name: string): Promise<ProjectView> => {
  const { value } = await ask('projects.list', {});
  return value.find((project: ProjectView) => project.name === name);
};

/** A device on which every folder can be shared. */
const foldersOf = (person: string) => async () => {
  // Only `prepareShared` is filled in, which is what creating a project from an existing folder
  // needs here. It keeps the handle it was given as the id and uses the project's name as the
  // label, hence the label 'Cold brew' in the first test.
  const choices: Partial<DesktopProjectWorkspaces['choices']> = {
    prepareShared: async ({ projectName, source }) => ({
      id: source.workspaceHandleId,
      label: projectName,
      owner_id: idOf(person),
      device_id: 'device-1',
      shared_id: 'shared-1',
    }),
  };
  // The double cast hides that just these two members exist. A test that reaches another folder
  // function fails at run time, not in the type check.
  return { choices, removeMemory: async () => undefined } as unknown as DesktopProjectWorkspaces;
};

/**
 * The spaces around the name are there to be trimmed: the created project comes back as 'Cold
 * brew'. The brief doubles as the text that is later searched for in the stored databases.
 */
const settings = {
  name: ' Cold brew ',
  icon: 'cup-soda',
  memoryEnabled: true,
  brief: 'Cans for the summer.',
};
const create = {
  kind: 'create',
  ...settings,
  workspace: { kind: 'existing_folder', workspaceHandleId: 'workspace-handle-of-the-folder' },
};

/** Whether any row of what a member's device stores holds the text. */
async function isStored(person: string, text: string): Promise<boolean> {
  // Each desktop keeps its data in a subfolder named after the person, and databases may lie
  // deeper in it, so the search is recursive and joins `parentPath` with the name.
  const entries = await readdir(path.join(folder, person), { recursive: true, withFileTypes: true });
  // Files that SQLite keeps beside a database, such as one ending in `-wal`, do not match and are
  // not opened by themselves.
  const databases = entries.filter(({ name }) => name.endsWith('.sqlite3'));
  return databases.some(({ parentPath, name }) => {
    const database = new DatabaseSync(path.join(parentPath, name), { readOnly: true });
    const tables = database.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all();
    const holds = tables.some((table) => {
      // A table name can't be bound as a parameter, so it is put into the statement in double
      // quotes.
      const rows = database.prepare(`SELECT * FROM "${String(table['name'])}"`).all();
      // Turning all rows into one string searches every text column at once. The search is
      // case-sensitive, and a text with quotes or line breaks would not be found, since JSON
      // escapes them.
      return JSON.stringify(rows).includes(text);
    });
    database.close();
    return holds;
  });
}

test('a project is begun, changed, shared and left, and its data leaves with the member', async () => {
  // Only Tomas creates a project from a folder, so only his desktop is given folder functions.
  const tomas = await signedInDesktop(backend, folder, 'tomas', { projectFolders: foldersOf('tomas') });
  const elif = await signedInDesktop(backend, folder, 'elif');
  // Both copies are brought up to date before the project exists, so that Elif's copy lacks it
  // when she first loads it.
  await Promise.all([tomas.refresh(), elif.refresh()]);
  // Each call gets a new command id unless one is passed in, which is how a repeat of the same
  // command is told from a second one.
  const execute = (desktop: TestDesktop, command: object, id = randomUUID()) =>
    desktop.ask('projects.execute', { command }, id);

  const commandId = randomUUID();
  const members = [{ userId: idOf('elif'), role: 'editor' }];
  const created = await execute(tomas, { ...create, members }, commandId);
  expect(created).toMatchObject({
    ok: true,
    value: {
      name: 'Cold brew',
      icon: 'cup-soda',
      role: 'manager',
      workspace: { label: 'Cold brew', sharedId: 'shared-1' },
      members: expect.arrayContaining([expect.objectContaining({ name: 'Elif Demir', role: 'editor' })]),
    },
  });
  // Sent again under the same command id, the creation answers with the first project's id instead
  // of making another project.
  expect((await execute(tomas, { ...create, members }, commandId)).value.id).toBe(created.value.id);
  expect(
    await execute(tomas, { ...create, members: [{ userId: idOf('tomas'), role: 'editor' }] }),
  ).toMatchObject({
    issue: 'invalid_argument',
    message: "You are the project's first manager already.",
  });
  const { id: projectId } = created.value;
  // Creation left revision 1, so the update names 1 and brings the project to 2.
  const updated = await execute(tomas, {
    kind: 'update',
    projectId,
    expectedRevision: 1,
    ...settings,
    memoryEnabled: false,
  });
  expect(updated).toMatchObject({ ok: true, value: { memoryEnabled: false, revision: 2 } });
  // Still names revision 1 after the update made it 2, so the command is refused as a conflict and
  // nothing is archived.
  expect(
    await execute(tomas, { kind: 'archive', projectId, expectedRevision: 1, templates: null }),
  ).toMatchObject({
    issue: 'conflict',
  });

  // Loaded from the cloud, since her copy does not have it yet.
  expect(await elif.ask('projects.load', { projectId })).toMatchObject({ value: { role: 'editor' } });
  const task = { ...PLAIN_TASK, projectId, title: 'Taste the zanzibar recipe' };
  const taskId = (await elif.ask('tasks.execute', { command: task }, randomUUID())).value.id;
  await elif.refresh();
  expect(await named(elif, 'Cold brew')).toMatchObject({ counts: { openTasks: 1 } });
  expect(await isStored('elif', 'Cans for the summer')).toBe(true);

  // Adding the task did not raise the project's revision, so 2 still holds. The refused attempt
  // without a handover leaves it at 2 as well, and the same object serves for the second try,
  // which brings it to 3.
  const leave = { kind: 'leave', projectId, expectedRevision: 2 };
  expect(await execute(elif, { ...leave, handover: null })).toMatchObject({
    issue: 'failed_precondition',
    message: "Choose who takes over this member's tasks, reviews and automations first.",
  });
  expect(await elif.ask('projects.handoverPreview', { projectId, userId: idOf('elif') })).toMatchObject({
    value: { tasks: [{ id: taskId, owned: true, status: 'not_started' }], automations: [] },
  });
  // With no single assignments, her one open task falls to the default recipient, which the owner
  // check on Tomas's desktop confirms.
  const handover = { defaultRecipientId: idOf('tomas'), assignments: [] };
  expect(await execute(elif, { ...leave, handover })).toEqual({ ok: true, value: null });
  // No refresh comes before this: the device that sends the command drops the project by itself.
  expect(await named(elif, 'Cold brew')).toBeUndefined();
  expect(await elif.ask('projects.load', { projectId })).toMatchObject({ issue: 'not_found' });
  expect(await elif.ask('tasks.load', { taskId })).toMatchObject({ ok: false });
  await tomas.refresh();
  expect(await tomas.ask('tasks.load', { taskId })).toMatchObject({
    value: { owner: { name: 'Tomás Vidal' } },
  });
  // What the refresh replaced is deleted right after it.
  await expect.poll(() => isStored('elif', 'Cans for the summer')).toBe(false);
  // 'zanzibar' stands in the task's title alone, so this checks that her tasks are erased along
  // with the project's own text.
  await expect.poll(() => isStored('elif', 'zanzibar')).toBe(false);

  // The later `expectedRevision` overrides the 2 from `leave`. Tomas is the only manager left, so
  // he can't go, and the refusal keeps the revision at 3 for the archive command below.
  expect(await execute(tomas, { ...leave, expectedRevision: 3, handover: null })).toMatchObject({
    message: 'A project needs at least one manager.',
  });
  const archive = { kind: 'archive', projectId, expectedRevision: 3, templates: null };
  expect(await execute(tomas, archive)).toEqual({ ok: true, value: null });
  await tomas.refresh();
  expect(await named(tomas, 'Cold brew')).toBeUndefined();
  await tomas.close();
  await elif.close();
});

test('who is taken out of a project, or only looks on from now on, notices with the next refresh', async () => {
  const [henrik, jonas, mara] = await Promise.all(
    ['henrik', 'jonas', 'mara'].map((person) => signedInDesktop(backend, folder, person)),
  );
  // Destructuring a mapped array gives possibly undefined entries to the type checker, and this
  // check narrows all three at once.
  if (!henrik || !jonas || !mara) throw new Error('Somebody is missing.');
  await Promise.all([henrik.refresh(), jonas.refresh(), mara.refresh()]);
  const { id: projectId } = await named(henrik, 'Roastery move');
  // Changes a member's role, or takes the person out when the role is null. The revision is read
  // anew each time because every change raises it, so two calls must follow each other: side by
  // side they would name the same revision.
  const give = async (person: string, role: string | null) => {
    const { revision: expectedRevision } = await named(henrik, 'Roastery move');
    const handover = { defaultRecipientId: idOf('henrik'), assignments: [] };
    const change = { kind: 'set_member', projectId, expectedRevision, userId: idOf(person), role, handover };
    expect(await henrik.ask('projects.execute', { command: change }, randomUUID())).toMatchObject({
      ok: true,
    });
  };
  const query = { status: 'open', search: '', cursor: null, limit: 50, projectId };
  const filters = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } };
  const tasks = async (desktop: TestDesktop): Promise<readonly TaskView[]> =>
    (await desktop.ask('tasks.list', { query: { ...query, filters } })).value.items;
  // Counts what Jonas may edit, apart from what he can see, since a viewer keeps the tasks but
  // loses the action.
  const editable = async () =>
    (await tasks(jonas)).filter(({ allowedActions }) => [...allowedActions].includes('edit')).length;
  expect([(await tasks(mara)).length, await editable()]).toEqual([3, 3]);
  await give('mara', null);
  await give('jonas', 'viewer');
  await Promise.all([jonas.refresh(), mara.refresh()]);
  expect(await named(mara, 'Roastery move')).toBeUndefined();
  expect(await named(jonas, 'Roastery move')).toMatchObject({ role: 'viewer' });
  // Mara went from 3 tasks to 0, while Jonas still sees his 3 and can edit 0 of them.
  expect([(await tasks(mara)).length, (await tasks(jonas)).length, await editable()]).toEqual([0, 3, 0]);
  for (const desktop of [henrik, jonas, mara]) await desktop.close();
});

test('without the network projects are read from this device, and commands ask for it', async () => {
  const mara = await signedInDesktop(backend, folder, 'mara');
  await mara.refresh();
  // The answers taken while online are kept and compared in full with those given after the
  // network is cut.
  const online = await mara.ask('projects.list', {});
  const { id: projectId, revision } = await named(mara, 'Supplier onboarding');
  const map = await mara.ask('projects.build', { projectId });
  expect(map.value.workflows).toMatchObject([{ title: 'Supplier onboarding', saved: true }]);
  // Keyed by title, so the check does not depend on the order of the automations.
  expect(Object.fromEntries(map.value.automations.map((row: any) => [row.title, row]))).toMatchObject({
    'Read a new offer': { runnerApproval: { state: 'waiting', you: true } },
    'Weekly stock check': { editable: true, task: { title: 'Weekly stock check' } },
  });
  // Rejects in the way `fetch` itself does when no connection can be made. From here on, whatever
  // succeeds came from this device.
  mara.network.fetch = () => Promise.reject(new TypeError('fetch failed'));
  expect(await mara.ask('projects.list', {})).toEqual(online);
  expect(await mara.ask('projects.load', { projectId })).toMatchObject({ ok: true });
  expect(await mara.ask('projects.build', { projectId })).toEqual(map);
  // Only what a scheduler has stored on this device, and none runs here.
  expect(await mara.ask('projects.automations', { projectId })).toEqual({ ok: true, value: [] });
  // Carries the project's current revision, so the lost network is the one thing that stops the
  // command.
  const update = { kind: 'update', projectId, expectedRevision: revision, ...settings };
  expect(await mara.ask('projects.execute', { command: update }, randomUUID())).toMatchObject({
    issue: 'offline',
    retryable: true,
  });
  await mara.close();
});

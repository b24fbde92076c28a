// Two members with a home folder each, and one project folder in the team's SharePoint library.
import { randomUUID } from 'node:crypto';
import { cp, mkdir, rename, rm, symlink } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { memberCopiesFolder } from '../main/projects/cloud/handle.ts';
import { filesIn, writeFiles } from '../main/projects/cloud/testing/drive.ts';
import { Desktop as BareDesktop } from '../standins/backend/testing/desktop.ts';
import { DRIVE_ROOTS } from '../standins/connectors/drives/drives.ts';
import { PLAIN_TASK } from '../main/product/testing/desktop.ts';
import { expectAccessible } from './testing/accessibility.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

/**
 * One poll may last 60 seconds, so a SLOW test with its 240 seconds has room for four that run to
 * their end.
 */
const PATIENCE = { timeout: 60_000, interval: 200 };
const SLOW = { timeout: 240_000 };

/**
 * The tests build on one another in file order through these variables and the files on disk. The
 * first test sets projectId, the third moves Tomas from his copy to the synced folder, and the
 * rename test points folder at the new name. A test picked out alone lacks what the ones before it
 * left behind.
 */
let mara: Desktop;
let tomas: Desktop;
let folder: string;
let projectId: string;

/**
 * Has to stay a function: projectId is undefined until the first test has created the project. The
 * ids are looked up through Mara's desktop, but the path lies in Tomas's home.
 */
const copyFolder = () => {
  const { id: accountId, organizationId } = mara.memberOf('tomas');
  const copies = path.join(tomas.homeFolder, 'Ostrel', '.cloud-copies');
  return path.join(memberCopiesFolder(copies, { accountId, organizationId }), organizationId, projectId);
};
const connectSharePoint = (person: string) => {
  const { organizationId, email } = mara.memberOf(person);
  return mara.control.change({ change: 'connect_connector', organizationId, email, connector: 'sharepoint' });
};

/**
 * Calls an operation on the page's own ostrelDesktop object and returns the bare value, or throws
 * with the whole result in the message. Names ending in "s.execute" get a fresh command id as
 * second argument, unless they start with "shared": "tasks.execute" gets one, "tasks.load"
 * doesn't.
 */
async function ask({ page }: Desktop, operation: string, payload: object, area = 'product'): Promise<any> {
  const commandId =
    operation.endsWith('s.execute') && !operation.startsWith('shared') ? `, '${randomUUID()}'` : '';
  const answer: any = await page.evaluate(
    `ostrelDesktop.${area}['${operation}'](${JSON.stringify(payload)}${commandId})`,
  );
  // Answers of the product area are wrapped twice, as { ok, value: { ok, value } }, those of other
  // areas once. If the outer layer failed, it is kept as the result, so the one check below covers
  // both layers.
  const result = area === 'product' && answer.ok ? answer.value : answer;
  if (!result.ok) throw new Error(`${operation}: ${JSON.stringify(result)}`);
  return result.value;
}

const shown = ({ page }: Desktop) => page.evaluate('document.body.innerText');
const shows = (desktop: Desktop, text: string) => expect.poll(() => shown(desktop), PATIENCE).toContain(text);

/**
 * Goes by way of Home because callers come from different screens, such as a chat or a fresh
 * start.
 */
async function openFiles(desktop: Desktop): Promise<void> {
  await desktop.page.click('button', 'Home');
  await desktop.page.find('button', 'Harvest');
  await desktop.page.click('button', 'Files');
}

/**
 * Gives undefined as long as no project has that name, which is what the callers' polls wait to
 * see end.
 */
const projectNamed = async (desktop: Desktop, wanted: string) =>
  (await ask(desktop, 'projects.list', {})).find(({ name }: any) => name === wanted);

/**
 * The project takes the last part of the path as its name, so ".../Harvest" is awaited as
 * "Harvest". The row is returned as listed, and its id and revision are needed for commands.
 */
async function createProject(place: string) {
  await mara.createProject(place);
  await expect.poll(() => projectNamed(mara, path.basename(place)), PATIENCE).toBeDefined();
  return projectNamed(mara, path.basename(place));
}

beforeAll(async () => {
  mara = await Desktop.create();
  tomas = await Desktop.create(mara);
  const { drivesFolder } = mara.backend;
  folder = path.join(drivesFolder, DRIVE_ROOTS.libraries, 'Roastery - Documents', 'Harvest');
  writeFiles(folder, { 'plan.txt': 'Order in May.' });
  // Only Mara has a sync client.
  await mkdir(path.join(mara.homeFolder, 'Library'), { recursive: true });
  // The link shows the drives under Mara's home, while folder keeps the path behind it. Both lead
  // to the same files, so a write through either is seen through the other.
  await symlink(drivesFolder, path.join(mara.homeFolder, 'Library', 'CloudStorage'));
  // Only Mara is connected here. Tomas must start without SharePoint, because the first test
  // checks what he sees before he connects.
  await connectSharePoint('mara');
  await mara.startAs('mara');
  await tomas.startAs('tomas');
}, 240_000);
// Either desktop may be undefined if the setup failed half way. Tomas goes first because his
// desktop was created from Mara's.
afterAll(async () => {
  await tomas?.dispose();
  await mara?.dispose();
});

test(
  'a colleague without the folder gets a copy from the cloud, and hears when both changed a file',
  SLOW,
  async () => {
    const { id, revision: expectedRevision } = await createProject(folder);
    projectId = id;
    // The command carries the revision that was read with the project, so it must be sent before
    // anything else changes the project.
    const command = {
      kind: 'set_member',
      projectId,
      expectedRevision,
      userId: mara.memberOf('tomas').id,
      role: 'editor',
      handover: null,
    };
    await ask(mara, 'projects.execute', { command });

    await ask(tomas, 'system.refreshProductData', {});
    await expect.poll(() => projectNamed(tomas, 'Harvest'), PATIENCE).toBeDefined();
    // A new project leaves him in the one where he is.
    await tomas.page.click('button', 'Supplier onboarding');
    await tomas.page.click('menuitemcheckbox', 'Harvest');
    await openFiles(tomas);
    await shows(tomas, '“Harvest” isn’t on this computer');
    await expectAccessible(tomas.page);

    await connectSharePoint('tomas');
    // The connection was made from outside his app, so the list is asked for with a refresh before
    // the copy is awaited.
    await ask(tomas, 'integrations.list', { refresh: true });
    await shows(tomas, 'Copied from SharePoint');
    const copy = copyFolder();
    expect(filesIn(copy)).toEqual({ 'plan.txt': 'Order in May.' });

    // Both sides change while his app is closed, so it meets the conflict at the next start. From
    // "May" in both places, the copy goes to "June" and the cloud to "April".
    await tomas.quit();
    writeFiles(copy, { 'plan.txt': 'Order in June.', 'offers/huila.txt': '4.20' });
    writeFiles(folder, { 'plan.txt': 'Order in April.' });
    await tomas.start();
    await openFiles(tomas);
    await tomas.page.click('button', 'Show files');
    await shows(tomas, 'Your versions now have these names.');
    await expectAccessible(tomas.page);
    await tomas.page.press('Escape');
    // The cloud's version keeps the name and his own moves to "plan (Ostrel).txt". The offer
    // existed only in his copy, so it is simply added to the cloud.
    const all = {
      'plan.txt': 'Order in April.',
      'plan (Ostrel).txt': 'Order in June.',
      'offers/huila.txt': '4.20',
    };
    expect(filesIn(copy)).toEqual(all);
    // The copy must hold exactly these files, whereas the shared folder may hold others besides.
    expect(filesIn(folder)).toMatchObject(all);
  },
);

test(
  'of a large project, the rules come down unasked and the files when he or his agent needs them',
  SLOW,
  async () => {
    const settings = await ask(tomas, 'settings.load', {});
    // With a limit of zero megabytes even these few short files count as a large project. The
    // other settings are sent along unchanged, since the whole object is saved.
    await ask(tomas, 'settings.save', { settings: { ...settings, cloudCopyWholeMegabytes: 0 } });
    await tomas.quit();
    writeFiles(folder, {
      'AGENTS.md': 'Weigh in kilos.',
      'prices.txt': '4.20 a kilo',
      'later.txt': 'Not needed yet.',
      'offers/cauca.txt': '3.90',
    });
    await tomas.start();
    await openFiles(tomas);
    await shows(tomas, 'Only in the cloud.');
    await expectAccessible(tomas.page);
    await tomas.page.click('button', 'prices.txt');
    await shows(tomas, '4.20 a kilo');
    // Opening prices.txt must fetch that file alone. The offer stays away until the agent asks for
    // it below.
    expect(filesIn(copyFolder())['offers/cauca.txt']).toBeUndefined();

    await tomas.page.click('button', 'New chat');
    await tomas.page.find('combobox', 'Model');
    const input = { action: 'fetch', paths: ['offers/cauca.txt'] };
    // Scripts the model: its first answer calls the tool that fetches the offer, its second is
    // plain text that ends the turn. The script must be in place before the question is sent.
    await tomas.control.answer({ steps: [{ call: 'project_files', input }] }, { steps: ['It is here.'] });
    await new ChatScreen(tomas.page).ask('Get the offer from Cauca');
    expect(filesIn(copyFolder())['offers/cauca.txt']).toBe('3.90');
    // Nobody opened AGENTS.md, so its text in the system prompt shows that the rules were copied
    // unasked.
    expect((await tomas.lastChatRequest())?.system).toContain('Weigh in kilos.');
    expect(await shown(tomas)).not.toContain('Tool activity');
    await openFiles(tomas);
    // The list has to be on screen before the network goes. later.txt was never opened, so the
    // click needs a download that can't succeed.
    await tomas.page.find('button', 'later.txt');
    await tomas.loseNetwork();
    await tomas.page.click('button', 'later.txt');
    await shows(tomas, 'The file couldn’t be downloaded');
    await tomas.control.reset();
    await ask(tomas, 'system.refreshProductData', {});
    // Leaves the Files page open, because the next test begins by pressing a button there.
    await openFiles(tomas);
  },
);

test(
  'he links the folder itself, and each sees the other’s agent task wait and finish there',
  SLOW,
  async () => {
    // Written into the copy right before the switch, so it can reach the shared folder only if the
    // switch carries over what was still unsent.
    writeFiles(copyFolder(), { 'not-sent-yet.txt': 'Two pallets.' });
    await tomas.page.click('button', 'Use my synced folder');
    await shows(tomas, '“Harvest” was found on this computer.');
    // A copy goes by the same name.
    await tomas.page.find('StaticText', /Roastery - Documents\/Harvest$/);
    await expectAccessible(tomas.page);
    await tomas.page.press('Enter');
    await shows(tomas, '“Harvest” on this computer');
    await expect.poll(() => filesIn(folder)['not-sent-yet.txt'], PATIENCE).toBe('Two pallets.');

    // A chat that began in the copy goes on there.
    await tomas.quit();
    writeFiles(copyFolder(), { 'from-an-old-chat.txt': 'Three pallets.' });
    await tomas.start();
    await openFiles(tomas);
    await expect.poll(() => filesIn(folder)['from-an-old-chat.txt'], PATIENCE).toBe('Three pallets.');

    // Runs the same task in both directions, so each member is once the owner and once the one who
    // looks on.
    for (const [name, owner, colleague] of [
      ['tomas', tomas, mara],
      ['mara', mara, tomas],
    ] as const) {
      // These lines steer the agent: first a question with two choices, which makes the task wait,
      // then a file named after the owner.
      const instructions = `ask me Which bag? Small, Large\nwrite ${name}.txt: counted`;
      const command = {
        ...PLAIN_TASK,
        title: `Count for ${name}`,
        projectId,
        execution: 'agent',
        instructions,
      };
      const { id: taskId, revision: expectedRevision } = await ask(owner, 'tasks.execute', { command });
      const { id: sessionId } = await ask(owner, 'tasks.launchAgent', { taskId, expectedRevision });
      // Reads the status on the colleague's desktop, refreshed each time, so it shows what the
      // other member sees. It is undefined until the task has arrived there, and the poll goes on.
      const status = async () => {
        await ask(colleague, 'system.refreshProductData', {});
        return (await ask(colleague, 'tasks.load', { taskId }))?.status;
      };
      await expect.poll(status, PATIENCE).toBe('needs_attention');
      const inChat = { schemaVersion: 1, sessionId };
      // There is a question to take only once the status is "needs_attention", so this must follow
      // that poll.
      const [{ questionId }] = await ask(owner, 'questions.list', inChat, 'harness');
      await ask(owner, 'questions.respond', { ...inChat, questionId, answers: [['Small']] }, 'harness');
      await expect.poll(status, PATIENCE).toBe('completed');
      expect(filesIn(folder)[`${name}.txt`]).toBe('counted\n');
    }
  },
);

test('whoever sends a task to somebody without its folder is asked first', SLOW, async () => {
  // A second sign-in as Mara on the same backend, used to read and write rows directly beside her
  // window.
  const backend = await BareDesktop.signedIn(mara.backend, 'mara');
  const title = 'Weigh the samples';
  const task = async () =>
    (await backend.rows('tasks', { select: 'id,sharing_recipient_id', title: `eq.${title}` }))[0];
  const [{ workspace }] = await backend.rows('projects', { select: 'workspace', id: `eq.${projectId}` });
  await backend.newTask(title, { execution: 'agent', instructions: 'Weigh them.' });
  // Gives the task the shared project's workspace, so that it depends on a folder the new owner
  // lacks.
  await backend.updateTask((await task()).id, { agent_configuration: { workspace } });
  await ask(mara, 'system.refreshProductData', {});
  await mara.page.click('button', 'Tasks');
  await mara.page.click('searchbox', 'Search tasks');
  await mara.page.type(title);
  // Once another task's title is gone, the search has taken effect and the click below meets the
  // filtered list.
  await expect.poll(() => shown(mara), PATIENCE).not.toContain('Order the flue');
  await mara.page.click('button', new RegExp(title));
  await mara.page.click('combobox', 'Owner');
  await mara.page.click('option', /Jonas/);
  await shows(mara, 'The new owner doesn’t have “Harvest” yet');
  await expectAccessible(mara.page);
  // The question alone must send nothing: the recipient stays null until "Send anyway" is pressed.
  expect((await task()).sharing_recipient_id).toBeNull();
  await mara.page.click('button', 'Send anyway');
  await expect
    .poll(async () => (await task()).sharing_recipient_id, PATIENCE)
    .toBe(mara.memberOf('jonas').id);
});

test('a renamed folder is found again by both, and its copy takes nothing over', SLOW, async () => {
  // "Harvest" becomes "Harvest 2027" while "Harvest (backup)" holds the same content. Content
  // alone therefore can't tell the two apart.
  const [renamed, backup] = [`${folder} 2027`, `${folder} (backup)`];
  await cp(folder, backup, { recursive: true });
  await rename(folder, renamed);
  // Written after the copy was made, so its name appears only on a desktop that follows the
  // renamed folder.
  writeFiles(renamed, { 'after-the-rename.txt': '' });
  for (const desktop of [mara, tomas]) {
    await openFiles(desktop);
    await shows(desktop, 'after-the-rename.txt');
  }
  // The next test moves the folder from here, so the shared variable has to follow the rename.
  folder = renamed;
  await rm(backup, { recursive: true });
});

test('a folder that no search can find is pointed out by hand', SLOW, async () => {
  const hidden = path.join(tomas.homeFolder, '.archive');
  await rename(folder, hidden);
  await openFiles(tomas);
  await shows(tomas, '“Harvest” was moved or renamed');
  // The dialog's answer is set before the click that opens it. The home folder does contain the
  // project's folder, but one level down, and must still be refused.
  await tomas.chooseInDialog(tomas.homeFolder);
  await tomas.page.click('button', 'Find the folder');
  await shows(tomas, 'That isn’t this project’s shared folder');
  await expectAccessible(tomas.page);
  await tomas.chooseInDialog(hidden);
  await tomas.page.click('button', 'Find the folder');
  await shows(tomas, 'after-the-rename.txt');
});

/** Returns a reader of the task, once Tomas has pressed Accept and was told that its folder is missing. */
async function tryToAccept(title: string, workspace: object) {
  const backend = await BareDesktop.signedIn(mara.backend, 'mara');
  const select = 'id,revision,owner_id,agent_configuration';
  // Finds the task by title and takes the first row, so each caller needs a title of its own.
  const task = async () => (await backend.rows('tasks', { select, title: `eq.${title}` }))[0];
  await backend.newTask(title, { execution: 'agent', instructions: 'Score them.' });
  await backend.updateTask((await task()).id, { agent_configuration: { workspace } });
  await ask(mara, 'system.refreshProductData', {});
  // Read again after the update, because the reassignment must name the task's current revision.
  const { id: taskId, revision: expectedRevision } = await task();
  const ownerId = mara.memberOf('tomas').id;
  await ask(mara, 'tasks.execute', { command: { kind: 'reassign', taskId, expectedRevision, ownerId } });

  await ask(tomas, 'system.refreshProductData', {});
  await tomas.page.click('button', 'Home');
  await tomas.page.click('button', /^Pending/);
  await tomas.page.click('button', new RegExp(title));
  await tomas.page.click('button', 'Accept');
  await shows(tomas, 'Not found on this computer');
  // Pressing Accept without the folder must not hand the task over: Mara still owns it.
  expect((await task()).owner_id).toBe(mara.memberOf('mara').id);
  return task;
}

test('whoever accepts a task whose folder is not here is asked for it first', SLOW, async () => {
  const [hers, his] = [path.join(mara.homeFolder, 'Cupping'), path.join(tomas.homeFolder, '.cupping')];
  await mkdir(hers);
  const project = await createProject(hers);
  // Moves the folder only after the project was made from it. It now lies in Tomas's home under a
  // hidden name, so he has to point to it.
  await rename(hers, his);
  const backend = await BareDesktop.signedIn(mara.backend, 'mara');
  const [{ workspace }] = await backend.rows('projects', { select: 'workspace', id: `eq.${project.id}` });
  const task = await tryToAccept('Score the cups', workspace);
  await tomas.chooseInDialog(his);
  await tomas.page.click('button', 'Find folder');
  await tomas.page.click('button', 'Set up');
  await expect.poll(async () => (await task()).owner_id, PATIENCE).toBe(mara.memberOf('tomas').id);
});

test('a task whose folder was never shared is accepted with another one', SLOW, async () => {
  // Built by hand and tied to no project. The random device id matches neither desktop, so the
  // only way on is another folder.
  const workspace = {
    id: 'folder-1',
    label: 'Lab',
    owner_id: mara.memberOf('mara').id,
    device_id: randomUUID(),
  };
  const task = await tryToAccept('Grade the lots', workspace);
  await expectAccessible(tomas.page);
  await mkdir(path.join(tomas.homeFolder, 'Grading'), { recursive: true });
  await tomas.chooseInDialog(path.join(tomas.homeFolder, 'Grading'));
  await tomas.page.click('button', 'Accept with another folder…');
  // The accepted task takes the name of the chosen folder as its label, "Grading" instead of
  // "Lab".
  await expect.poll(task, PATIENCE).toMatchObject({
    owner_id: mara.memberOf('tomas').id,
    agent_configuration: { workspace: { label: 'Grading' } },
  });
  await expect.poll(() => shown(tomas), PATIENCE).not.toContain('Check and repair');
});

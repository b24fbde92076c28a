/*
 * Follows one member through the life of a project: made from a folder, used by an agent, given a
 * memory, browsed in Files and at last moved in part to a second project. The tests share one
 * desktop and the folders Harvest and Offers, and cannot be run singly: the file that the first
 * test has written is searched for in the third and moved in the fourth. What an agent was told is
 * checked in the system prompt of the last request that reached the model.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

// A project from its folder to a move into the next one. Each test goes on where the last one ended.

let tomas: Desktop;
let chat: ChatScreen;

const home = (...names: string[]) => path.join(tomas.homeFolder, ...names);

beforeAll(async () => {
  tomas = await Desktop.create();
  chat = new ChatScreen(tomas.page);
  await tomas.startAs('tomas');
  // Offers stays empty until the move, which reports it as empty. The line in AGENTS.md is the
  // mark by which a system prompt shows whose rules it carries.
  for (const folder of ['Harvest', 'Offers']) await mkdir(home(folder), { recursive: true });
  await writeFile(home('Harvest', 'AGENTS.md'), 'Weigh everything in kilos.');
});
afterAll(() => tomas.dispose());

/**
 * The dialog's answer is set before the click that opens it. Once a folder was chosen, the button
 * already reads Choose another, so this wait is then met at once and the caller has to wait for
 * what changes.
 */
async function pickFolder(button: string, folder: string): Promise<void> {
  await tomas.chooseInDialog(folder);
  await tomas.page.click('button', button);
  await tomas.page.find('button', 'Choose another');
}

const lastSystemPrompt = async () => (await tomas.lastChatRequest())?.system ?? '';

async function beginChat(): Promise<void> {
  await tomas.page.click('button', 'Files');
  await tomas.page.click('button', 'New chat');
  await tomas.page.find('combobox', 'Model');
}

test('a member makes a project of a folder, and its agent works there under the folder’s rules', async () => {
  const { page } = tomas;
  await page.click('button', 'Projects');
  await page.click('button', 'New project');
  await pickFolder('Choose a folder', home('Harvest'));
  await page.click('button', 'Cancel');
  await page.click('button', 'New project');
  // What was chosen before is still there.
  await pickFolder('Choose another', tomas.homeFolder);
  await page.click('textbox', 'Name');
  // A name that only came from the earlier folder does not stay.
  await expect
    .poll(() => page.evaluate('document.activeElement.value'))
    .toBe(path.basename(tomas.homeFolder));
  await page.press('Control+a');
  await page.type('Harvest');
  await page.click('button', 'Create project');
  // The home folder is refused because the Private folder lies in it. The form stays open, so
  // another folder can be picked without starting over.
  await page.find('StaticText', /contains your Private folder/);
  await pickFolder('Choose another', home('Harvest'));
  await page.click('button', 'Create project');
  await page.find('heading', 'Harvest');

  await beginChat();
  await chat.ask('write offers/kenya.md: Forty bags');
  expect(await readFile(home('Harvest', 'offers', 'kenya.md'), 'utf8')).toBe('Forty bags\n');
  // The pattern asks for an order too: the project's name, then the rules of its folder, then the
  // note that there is nothing yet.
  expect(await lastSystemPrompt()).toMatch(
    /shared project "Harvest"[^]*Weigh everything in kilos[^]*None yet/,
  );
});

test('the next chat starts with what the agent saved, but not with what the member took back', async () => {
  const { page } = tomas;
  await chat.ask('remember that we ship from Mombasa');
  await page.click('button', 'Forget');
  await page.find('dialog', 'Forget this?');
  // The confirmation is given by keyboard: one Tab has to reach the button that forgets.
  await page.press('Tab');
  await page.press('Enter');
  await page.find('button', 'Forgotten');
  // The mark must come from what was stored and not from the state of the page, so the page is
  // loaded anew.
  await chat.reload();
  await page.click('button', /^Chats/);
  await page.find('button', 'Forgotten');
  await chat.ask('remember that a bag holds sixty kilos');

  await chat.openNew();
  await page.click('combobox', 'Folder');
  await page.click('option', 'Harvest');
  await chat.ask('hello');
  // The name is made of the first four words: a bag holds sixty kilos becomes a-bag-holds-sixty.
  expect(await lastSystemPrompt()).toContain('- [feedback] a-bag-holds-sixty: a bag holds sixty kilos');
  expect(await lastSystemPrompt()).not.toContain('Mombasa');
});

test('Files shows the agent’s file, by keyboard and by search', async () => {
  const { page } = tomas;
  const focused = () => page.evaluate('document.activeElement.textContent');
  await page.click('button', 'Files');
  await page.click('button', 'offers');
  // Opening a folder moves the focus to its first entry, and going back returns it to the folder
  // that was left, so the keyboard keeps its place.
  await expect.poll(focused).toBe('kenya.md');
  await page.press('Backspace');
  await page.find('button', 'AGENTS.md');
  await expect.poll(focused).toBe('offers');
  await page.click('searchbox', 'Search this folder');
  // Capitals and an accent that the file name lacks: the search has to pass over both.
  await page.type('KÉN');
  await page.find('button', /^kenya.md offers/);
});

test('the file moves to a new project with the memory, its original to the Trash, and work goes on there', async () => {
  const { page } = tomas;
  await page.click('button', 'Project settings');
  await page.click('button', 'Move…');
  await page.click('textbox', 'Name of the new project');
  await page.type('Offers');
  // The small offers is the subfolder that moves, the capital Offers the new project and its
  // folder. The file thus ends up in Offers/offers.
  await page.click('checkbox', 'offers');
  await pickFolder('Choose a folder', home('Offers'));
  await page.find('StaticText', 'The folder is empty.');
  await page.click('button', 'Move');
  await page.click('button', 'Move to the Trash');
  await page.find('StaticText', /“Offers” on this computer/);
  await page.find('button', 'offers');
  expect(await readdir(home('Harvest'))).not.toContain('offers');
  expect(await readFile(home('.local', 'share', 'Trash', 'files', 'offers', 'kenya.md'), 'utf8')).toBe(
    'Forty bags\n',
  );

  await beginChat();
  await chat.ask('edit offers/kenya.md: Forty -> Fifty');
  expect(await readFile(home('Offers', 'offers', 'kenya.md'), 'utf8')).toBe('Fifty bags\n');
  // The remembered fact came along with the move, while the rules of the old folder stayed behind
  // with its AGENTS.md.
  expect(await lastSystemPrompt()).toMatch(/shared project "Offers"[^]*sixty kilos/);
  expect(await lastSystemPrompt()).not.toContain('Weigh everything');
});

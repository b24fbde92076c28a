/*
 * Drives the running desktop app through the life of an agent task: made from a chat, filled in by
 * hand, answered, reviewed and reset. The tests share one signed-in window and run in order, since
 * each later one starts by closing what the one before left open. Clicks go through the page
 * driver or the chat helper, while expressions evaluated in the page read the panel and the focus.
 * What the agent has to do is written into the prompts themselves, such as "ask me" and "write
 * roast.txt".
 */
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

let mara: Desktop;
let chat: ChatScreen;
const patience = { timeout: 40_000 };

beforeAll(async () => {
  mara = await Desktop.signedIn('mara');
  chat = new ChatScreen(mara.page);
});
afterAll(() => mara.dispose());

const panel = async () =>
  String(await mara.page.evaluate(`document.querySelector('[data-panel]')?.innerText`));

/**
 * The condition must yield exactly true, as a merely truthy value such as an element keeps the
 * poll waiting until it fails.
 */
const until = (condition: string) => expect.poll(() => mara.page.evaluate(condition), patience).toBe(true);

/**
 * Both texts are placed between single quotes in the page's script, so neither may hold an
 * apostrophe.
 */
async function clickInRow(title: string, label: string): Promise<void> {
  const row = `[...document.querySelectorAll('[data-row]')].find((row) => row.innerText.includes('${title}'))`;
  // The button is looked for in the row's parent, because it may stand beside the row. Until the
  // row exists the list is empty and the search gives undefined.
  const button = `[...(${row}?.parentElement.querySelectorAll('button') ?? [])].find((one) => one.innerText === '${label}')`;
  await until(`${button} !== undefined`);
  await mara.page.evaluate(`${button}.click()`);
}

test('a chat becomes a task, even past a lost answer, and the task follows the chat from then on', async () => {
  await chat.openNew();
  await chat.ask('write menu.txt: flat white');
  // This must be set before the task is made. It hits one call, so "Try again" gets through.
  const lost = { kind: 'close', when: 'after' } as const;
  await mara.control.fail({ path: '/rest/v1/rpc/claim_task_agent', times: 1, action: lost });
  await chat.choose('Make it a task');
  await mara.page.click('button', 'Try again');
  await mara.page.click('button', 'Open task');
  await mara.page.find('region', 'Ostrel waits for your next message');
  await mara.page.find('button', /^Write menu.txt: flat white/);

  await mara.page.click('button', 'Answer');
  // Sent with say, not ask: the agent stops at a question, and the card is what to wait for.
  await chat.say('ask me Which cup? Small, Large');
  await chat.card();
  await chat.choose('Open task');
  await expect.poll(panel, patience).toContain('Which cup?');
});

test('a task without a title is named, started, answered from Pending and reset', async () => {
  await mara.page.click('button', 'Close');
  await mara.page.click('button', 'New task');
  await mara.fill('Description', 'Choose the roast for December and note it for the packing team');
  await mara.page.click('combobox', 'Done by');
  // The list takes the focus when it opens and must be gone again before the next field is filled.
  await until(`document.activeElement.closest('[role=listbox]') !== null`);
  await mara.page.click('option', /^Agent, then/);
  await until(`!document.querySelector('[role=listbox]')`);
  await mara.fill('Instructions', 'ask me Which roast? Light, Dark then write roast.txt: chosen');
  await mara.page.click('button', 'Create task');
  await mara.page.find('heading', 'Choose the roast for December');

  await mara.page.click('button', 'Start the agent');
  await expect.poll(panel, patience).toContain('Which roast?');
  await mara.page.click('button', /^Pending/);
  await clickInRow('Choose the roast', 'Answer');
  expect(await chat.card()).toContain('Which roast?');
  // The card is there before the messages have been read.
  await expect
    .poll(() => chat.prompts(), patience)
    .toEqual(['ask me Which roast? Light, Dark then write roast.txt: chosen']);
  await mara.page.click('radio', /Dark/);
  await mara.page.click('button', 'Answer');
  // Waits until the agent is done, because the file below is read once, without polling.
  await chat.answer();
  const folder = path.join(mara.homeFolder, 'Ostrel', 'Northfold Coffee', 'Private');
  expect(await readFile(path.join(folder, 'roast.txt'), 'utf8')).toContain('chosen');

  await chat.choose('Open task');
  await mara.page.find('region', 'Ostrel asks for your review');
  // The panel itself must hold the focus, not something inside it.
  await until(`document.activeElement.matches('[data-panel]')`);
  await chat.choose('Reset agent');
  // The menu item asks first; this button of the same name confirms.
  await mara.page.click('button', 'Reset agent');
  await mara.page.find('button', 'Start the agent');
});

test('an agent task is named after its instructions, and a folder that it lacks is found in Files', async () => {
  await mara.page.click('button', 'Close');
  await mara.page.click('button', 'New task');
  await mara.page.click('combobox', 'Done by');
  await mara.page.click('option', 'Agent');
  await until(`!document.querySelector('[role=listbox]')`);
  await mara.fill('Instructions', 'write bags.txt: 40');
  await mara.page.click('button', 'Create task');
  await mara.page.find('heading', 'write bags.txt: 40');

  // Its agent asked on another computer.
  await mara.page.click('button', /^Pending/);
  await clickInRow('Choose the pickup day', 'Look at it');
  await mara.page.find('heading', 'Choose the pickup day for lot 26-118');
  // The name and the question stand in separate blocks, so any white space may lie between them.
  await expect.poll(panel, patience).toMatch(/has a question for you\s+Thursday or Friday\?/);
  await chat.choose('Check and repair');
  await mara.page.find('dialog', 'Check and repair');
  await mara.page.click('button', 'Find folder');
  await mara.page.find('heading', /Supplier onboarding. is not on this computer/);
});

/*
 * Checks through one member's chat what becomes of work that an agent hands to a helper: waited
 * for, run in the background, cut off by a crash or stopped. The tests share one desktop and one
 * chat and run in order, since later ones open the first helper's chat and count texts that
 * earlier ones left. For background work, files in the Private folder carry the signals: the
 * helper makes one when it begins, then loops until the test writes another or ends it first.
 */
import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

let mara: Desktop;
let chat: ChatScreen;
const inFolder = (name: string) => path.join(mara.homeFolder, 'Ostrel', 'Northfold Coffee', 'Private', name);
const patience = { timeout: 60_000 };

beforeAll(async () => {
  mara = await Desktop.signedIn('mara');
  chat = new ChatScreen(mara.page);
  await chat.openNew();
});
afterAll(() => mara.dispose());

/**
 * Splitting gives one piece more than there are matches: two matches leave three pieces, so the
 * result is 2.
 */
async function timesShown(text: string): Promise<number> {
  return String(await mara.page.evaluate(`document.querySelector('main').innerText`)).split(text).length - 1;
}

/** Starts a helper that works until the named file appears. */
async function delegateUntil(file: string): Promise<void> {
  // The shell works out 6 * 7, so the prompt itself never contains "42 bags" and timesShown counts
  // only results.
  const work = `run touch ${file}.began; until test -e ${file}; do sleep 0.1; done; echo "$((6 * 7)) bags"`;
  expect(await chat.ask(`delegate in the background: ${work}`)).toContain('A helper is working on it');
  await expect.poll(() => existsSync(inFolder(`${file}.began`)), patience).toBe(true);
}

test('a helper works while its parent waits, and may not ask the member', async () => {
  expect(await chat.ask('delegate: write order.txt: 12 bags')).toContain('My helper reports');
  expect(await readFile(inFolder('order.txt'), 'utf8')).toContain('12 bags');
  expect(await chat.ask('delegate: ask me Which roast?')).toContain(
    'Subagents cannot ask the user questions',
  );
});

test("a helper's chat leads back to the one that it works for", async () => {
  const { page } = mara;
  await page.click('button', 'Helper agent write order.txt: 12 bags');
  await page.click('button', 'Open its chat');
  await expect.poll(() => chat.prompts(), patience).toEqual(['write order.txt: 12 bags']);
  await page.click('button', 'Back');
  await expect.poll(() => chat.prompts(), patience).toContain('delegate: write order.txt: 12 bags');
});

test('the result of a background helper arrives once', async () => {
  await delegateUntil('first');
  expect(await timesShown('stopped')).toBe(0);
  await writeFile(inFolder('first'), '');
  await expect.poll(() => timesShown('42 bags'), patience).toBe(1);
});

test('the parent hears once of a helper that a crash cut off', async () => {
  await delegateUntil('second');
  await mara.kill();
  await mara.start();
  await mara.page.click('button', /^Chats/);
  await expect.poll(() => timesShown('My helper did not finish'), patience).toBe(1);

  await expect.poll(() => mara.filesWith('"background":true,"result"'), patience).toEqual([]);
  await chat.ask('read order.txt');
  // The second helper's signal file is never written, so the one "42 bags" is still the first
  // helper's. The extra turn before counting gives a repeated report the chance to show.
  expect([await timesShown('My helper did not finish'), await timesShown('42 bags')]).toEqual([1, 1]);
});

test('a stop also ends the helper in the background, and its result does not start the chat again', async () => {
  // This sum gives 49, which keeps it apart from the 42 of the earlier helpers.
  const work = 'run touch halted.began; until test -e halted; do sleep 0.1; done; echo "$((7 * 7)) bags"';
  await chat.say(`delegate in the background: ${work} then run sleep 300`);
  await expect.poll(() => existsSync(inFolder('halted.began')), patience).toBe(true);
  await mara.page.click('button', 'Stop');
  await mara.page.find('button', /^Helper agent run touch halted.* stopped$/);
  // Were the helper still alive, this file would let it finish and report.
  await writeFile(inFolder('halted'), '');
  await expect.poll(() => mara.filesWith('"background":true,"result"'), patience).toEqual([]);
  expect(await chat.answer()).toMatch(/Stopped$/);
});

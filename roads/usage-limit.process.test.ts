/*
 * Takes one chat through a weekly allowance that is used up, blocks further messages, is raised
 * and is finally removed. The three tests share the desktop and the chat and must run in order:
 * the last one checks the file that the first began and the draft that the second left. Model
 * requests are counted to show where the answer stopped.
 */
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

const LIMIT_NOTE = /The weekly usage limit is reached\. It resets on /;

let mara: Desktop;
let chat: ChatScreen;
beforeAll(async () => {
  mara = await Desktop.signedIn('mara');
  chat = new ChatScreen(mara.page);
});
afterAll(() => mara.dispose());

async function setAllowance(allowanceUsd: string | null): Promise<void> {
  const { id: userId, organizationId } = mara.memberOf('mara');
  await mara.control.change({ change: 'set_allowance', organizationId, userId, allowanceUsd });
}

/** A step that costs a little more than twelve cents. */
const costlyStep = (word: string) => ({
  steps: [{ call: 'bash', input: { command: `echo ${word} >> steps.txt`, description: 'Note a step' } }],
  usage: { input: 100, output: 25_000 },
});
/**
 * Requests made for other purposes would spoil the count.
 */
const chatRequests = async () =>
  (await mara.control.modelRequests()).filter(({ purpose }) => purpose === 'chat');
const notes = async () => (await mara.page.findAll('StaticText', LIMIT_NOTE)).length;

test('an answer that uses up the allowance stops, and says until when', async () => {
  // One step costs a little over 0.12, so the first already exceeds 0.11.
  await setAllowance('0.11');
  await mara.control.answer(costlyStep('first'));
  await chat.openNew();
  expect(await chat.ask('Take a step')).toContain('A weekly usage limit stopped this answer.');
  await mara.page.find('StaticText', LIMIT_NOTE);
  // A finished tool call would normally bring a second request with its result; the limit stops
  // the answer before that.
  expect(await chatRequests()).toHaveLength(1);
});

test('until then no message is sent, and none is lost', async () => {
  await chat.say('And another');
  await mara.page.click('button', 'Continue');
  await mara.page.click('button', 'Check again');
  await expect.poll(() => chat.draft()).toBe('And another');
  // The refused message is neither among the prompts nor sent to the model, and trying again has
  // not added a second note.
  expect([await chat.prompts(), await notes(), (await chatRequests()).length]).toEqual([
    ['Take a step'],
    1,
    1,
  ]);
});

async function goOnWith(allowanceUsd: string | null): Promise<void> {
  await setAllowance(allowanceUsd);
  await mara.page.click('button', 'Check again');
  // The old note must be gone first, or the next search for a note could find it again.
  await expect.poll(notes).toBe(0);
  await mara.page.click('button', 'Continue');
}

test('with a higher limit, and then with none, the answer goes on without repeating a step', async () => {
  await mara.control.answer(costlyStep('second'), { steps: ['Done.'] });
  // After the first step about 0.12 is left, which allows a second step; the two together cost
  // just over 0.24, so the limit strikes again.
  await goOnWith('0.24');
  await mara.page.find('StaticText', LIMIT_NOTE);
  await chat.answer();
  await goOnWith(null);
  await mara.page.find('StaticText', 'Done.');
  const steps = path.join(mara.homeFolder, 'Ostrel', 'Northfold Coffee', 'Private', 'steps.txt');
  // Each word stands there once, so continuing ran neither step again.
  expect([await readFile(steps, 'utf8'), await chat.draft()]).toEqual(['first\nsecond\n', 'And another']);
});

/*
 * Takes one chat through its whole life: streaming, copying, queueing, files, failures, limits,
 * going back, forking, summary, restart, archive and deletion. Each test scripts the model's next
 * turns with mara.control.answer, acts through page and chat, and checks either the screen or
 * lastModelRequest. A turn with a hold stops there until release, which gives a test time to act
 * in the middle of an answer. Names, messages and files carry over between tests, so one test
 * cannot run alone or move.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageDriver } from '../platform/testing/driver.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

// One chat from its first message to its deletion, by mouse and keyboard. Each test goes on where the last one ended.

const PATIENT = { timeout: 20_000 };

let folder: string;
let mara: Desktop;
let page: PageDriver;
let chat: ChatScreen;

beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'ostrel-chat-'));
  mara = await Desktop.signedIn('mara');
  // Taken once and used to the end, also after the app was quit and started again, so it relies on
  // the driver staying the same object.
  page = mara.page;
  chat = new ChatScreen(page);
  // Tall enough for all of the chat: only what is in sight is drawn.
  await page.setSize(1280, 2400);
});
afterAll(async () => {
  await mara.dispose();
  await rm(folder, { recursive: true });
});

async function file(name: string, content: string): Promise<string> {
  const place = path.join(folder, name);
  // The name may contain a folder, as "Roastery/plan.txt" does.
  await mkdir(path.dirname(place), { recursive: true });
  await writeFile(place, content);
  return place;
}

async function lastModelRequest(): Promise<string> {
  // The entries become one string to search in. Quotes and line breaks are escaped there, so
  // search for plain words.
  return JSON.stringify((await mara.lastChatRequest())?.entries);
}

const focused = () => page.evaluate('document.activeElement.ariaLabel');

async function lastButton(name: string): Promise<void> {
  // Each message has its own button of this name, and the last one belongs to the newest message.
  // It is focused and pressed with Enter, so this also covers the way by keyboard.
  const { backendNodeId } = (await page.findAll('button', name)).at(-1)!;
  await page.send('DOM.focus', { backendNodeId });
  await page.press('Enter');
}

test('a message on Home begins a chat, whose answer streams in as harmless text', async () => {
  // HTML and an image in Markdown. The tags must show as plain text, and of the image only its
  // description "chart" may remain, because loading it would tell another host about the chat.
  const hostile = '\n\n<b>bold</b> ![chart](https://outside.example/a.png)';
  // The hold splits the answer, so the bold name and the Stop button can be seen while the rest is
  // still to come.
  await mara.control.answer({ steps: ['**Sierra Verde** is ', { hold: true }, `cheapest.${hostile}`] });
  await page.find('combobox', 'Model');
  await chat.say('Compare the offers');
  await page.find('StaticText', 'Sierra Verde');
  await page.find('button', 'Stop');
  await mara.control.release();
  expect(await chat.answer()).toContain('Sierra Verde is cheapest.\n\n<b>bold</b> chart');
  expect(await page.evaluate("document.querySelectorAll('article img, article b').length")).toBe(0);
  await page.find('image', /^Context: /);

  await chat.choose('Rename');
  await page.find('textbox', 'Name');
  // The field is not cleared first: typing has to replace the old name, since the button is looked
  // for under the new name alone.
  await page.type('Huila lot');
  await page.press('Enter');
  await page.find('button', 'Huila lot');
});

test('an answer is copied with its formatting', async () => {
  // The button says so for a moment only, which is over before a busy machine looks.
  const copied = page.evaluate(`new Promise((done) => {
    const look = () => document.querySelector('[aria-label="Copied"]') && done('said');
    new MutationObserver(look).observe(document.body, { subtree: true, attributeFilter: ['aria-label'] });
  })`);
  // The watcher above is sent to the page but not awaited, so it is in place before the button is
  // pressed. Awaiting it first would never end.
  await lastButton('Copy');
  expect(await copied).toBe('said');
  // Keeps the HTML from the clipboard, which a text field does not show. The draft below gets the
  // Markdown of the same copy.
  await page.evaluate(
    "addEventListener('paste', ({ clipboardData }) => (globalThis.pasted = clipboardData.getData('text/html')))",
  );
  await page.click('textbox', 'Message');
  // Modifier 2 is Ctrl. The command makes the browser do a real paste from the clipboard, which
  // the key event by itself need not do.
  await page.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'v', modifiers: 2, commands: ['paste'] });
  expect(await chat.draft()).toMatch(/^\*\*Sierra Verde\*\* is cheapest/);
  expect(await page.evaluate('globalThis.pasted')).toContain('<strong>Sierra Verde</strong> is cheapest');
  // Clears the field, as later tests type into it and would otherwise send this text too.
  await page.press('Control+a');
  await page.press('Backspace');
});

test('follow-ups wait their turn, and a stop holds them until the member goes on', async () => {
  // The first turn hangs after its text, so it can only end by Stop. The second waits for the
  // queued message.
  await mara.control.answer({ steps: ['Counting freight', { hold: true }] }, { steps: ['With duty.'] });
  await chat.say('Count freight');
  await page.find('StaticText', 'Counting freight');
  await chat.say('And duty');
  await page.find('region', 'Queued messages');
  await page.click('button', 'Stop');
  // The queued message may not start by itself after a stop. It gets its answer only after Resume.
  expect(await chat.answer()).toContain('Stopped');
  expect(await focused()).toBe('Message');
  await page.click('button', 'Resume');
  await page.find('StaticText', 'With duty.');

  await mara.control.answer({ steps: ['By sea', { hold: true }] }, { steps: ['By air.'] });
  // Waits for the running answer to end. Otherwise the next message would join the queue instead
  // of starting a turn.
  await chat.answer();
  await chat.say('Book it');
  await page.find('StaticText', 'By sea');
  await chat.say('No, by air');
  // Unlike Stop, this ends the running answer and sends the queued message at once, with no
  // Resume.
  await page.click('button', 'Send now and change course');
  await mara.control.release();
  await page.find('StaticText', 'By air.');
  await chat.answer();
  // Each message is there once and in the order of sending, whether its answer was finished,
  // stopped or cut short.
  expect(await chat.prompts()).toEqual([
    'Compare the offers',
    'Count freight',
    'And duty',
    'Book it',
    'No, by air',
  ]);
});

test('files come by dialog, drop, paste and "@"', async () => {
  // Puts notes.txt into the chat's own folder, where "@" below and the test of the usage limit
  // look for it.
  expect(await chat.ask('write notes.txt: forty bags, then read it back')).toContain('forty bags');

  // Two files from one dialog, of which one is taken off again. It must then be missing from the
  // request.
  await mara.chooseInDialog(await file('chosen.txt', 'one'), await file('unwanted.txt', 'two'));
  await page.click('button', 'Attach files');
  await page.click('button', 'Remove unwanted.txt');

  const { backendNodeId } = await page.find('textbox', 'Message');
  // The first two numbers of a quad are its top left corner. Ten pixels further in, the pointer is
  // inside the field.
  const [x = 0, y = 0] = (await page.send('DOM.getContentQuads', { backendNodeId })).quads[0] ?? [];
  const data = { items: [], files: [await file('dropped.txt', 'three')], dragOperationsMask: 1 };
  // A drop counts only after the drag has entered and moved over the target, so the order matters.
  // The mask of 1 in data allows copying.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await page.send('Input.dispatchDragEvent', { type, x: x + 10, y: y + 10, data });
  }
  await page.find('button', 'Remove dropped.txt');

  await page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['four'], 'pasted.txt', { type: 'text/plain' }));
    document.querySelector('textarea').dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  }`);
  await page.find('button', 'Remove pasted.txt');

  await page.click('textbox', 'Message');
  await page.type('Look at @note');
  // Enter picks the file only while the list is open. Without this wait it could send the
  // unfinished message.
  await page.find('option', 'notes.txt');
  await page.press('Enter');
  await page.find('button', 'Remove notes.txt');
  await mara.control.answer({ steps: ['Seen.'] });
  // Goes on in the same field: the picked name and a space are already there, which gives "Look at
  // notes.txt these".
  await chat.ask('these');
  const seen = await lastModelRequest();
  for (const name of ['Look at notes.txt these', 'chosen.txt', 'dropped.txt', 'pasted.txt'])
    expect(seen).toContain(name);
  expect(seen).not.toContain('unwanted.txt');
});

test('a failed answer says what to do', async () => {
  // The first request is refused with a status, and the retry gets the second turn.
  await mara.control.answer({ refuse: { status: 402 } }, { steps: ['Booked.'] });
  expect(await chat.ask('Confirm it')).toContain('Ask your administrator');
  await page.click('button', 'Try again');
  await page.find('StaticText', 'Booked.');
  await chat.answer();
});

test('an answer that is empty, blocked or cut at the length limit says so', async () => {
  // Four turns for one question and three retries: empty, blocked, cut at the length limit, and
  // complete. Each pass of the loop uses up one.
  await mara.control.answer(
    { steps: [] },
    { steps: ['The terms'], reason: 'content-filter' },
    { steps: ['The terms are'], reason: 'length' },
    { steps: ['thirty days.'] },
  );
  expect(await chat.ask('Which terms?')).toContain('The model gave no answer');
  for (const next of [/blocked this answer/, /length limit/, 'thirty days.']) {
    await page.click('button', 'Try again');
    await page.find('StaticText', next);
    await chat.answer();
  }
  // After the cut answer, "Try again" does not repeat the question but sends this request, which
  // is kept as a prompt of its own.
  expect((await chat.prompts()).at(-1)).toBe('Go on from where you stopped, in the language of this chat.');
});

test('a used-up limit says when it ends, keeps what was typed, and lets the answer go on afterwards', async () => {
  // Asks the app's own interface inside the page for the ids that the change of the allowance
  // needs.
  const account = "ostrelDesktop.product['auth.loadState']({}).then(({ value }) => value)";
  const { organizationId, userId } = (await page.evaluate(account)) as Record<
    'organizationId' | 'userId',
    string
  >;
  const allow = (allowanceUsd: string) =>
    mara.control.change({ change: 'set_allowance', organizationId, userId, allowanceUsd });
  // The label of the ring names in dollars what the chat has cost so far, and the first amount in
  // it is taken.
  const ring = await page.evaluate(`document.querySelector('[aria-label^="Context:"]').ariaLabel`);
  // The next step costs 40 cents.
  await allow((Number(/\$([\d.]+)/.exec(String(ring))?.[1]) + 0.25).toFixed(2));
  // The allowance is 25 cents above what was spent. At 1.10 dollars it is 1.35: the first step may
  // still begin, brings the sum to 1.50, and the step after the read is stopped. The call is
  // needed, because without it there would be no second step.
  await mara.control.answer({
    steps: [{ call: 'read', input: { filePath: 'notes.txt' } }],
    usage: { input: 100, output: 80_000 },
  });
  expect(await chat.ask('Check the notes')).toContain('usage limit stopped this answer');
  await page.find('StaticText', /^The weekly usage limit is reached. It resets on \w+/);
  await chat.say('Hurry');
  await page.find('alert');
  // A message refused by the limit goes back into the field, so nothing has to be typed again.
  await expect.poll(() => chat.draft(), PATIENT).toBe('Hurry');
  await page.press('Control+a');
  await page.press('Backspace');

  // The page does not know the new allowance yet, so "Check again" has to fetch it before the
  // answer can go on.
  await allow('100');
  await page.click('button', 'Check again');
  await expect.poll(() => page.findAll('button', 'Check again'), PATIENT).toEqual([]);
  await mara.control.answer({ steps: ['Forty bags it is.'] });
  await page.click('button', 'Continue');
  await page.find('StaticText', 'Continued after the usage limit');
  expect(await chat.answer()).toContain('Forty bags it is.');
});

test('the member goes back to a message, changes their mind, and forks from it', async () => {
  // The first turn answers the question in this chat, the second the changed one in the fork.
  await mara.control.answer({ steps: ['On Monday.'] }, { steps: ['On Friday.'] });
  await chat.ask('When?');
  await lastButton('Go back to here');
  await page.click('button', 'Go back');
  // Going back takes the message out of the chat and puts its text into the field, ready to be
  // changed.
  await expect.poll(() => chat.draft(), PATIENT).toBe('When?');
  await expect.poll(focused, PATIENT).toBe('Message');
  expect(await chat.prompts()).not.toContain('When?');
  await page.click('button', 'Bring them back');
  await page.find('StaticText', 'On Monday.');
  // Bringing the messages back also empties the field, or the question would be there twice.
  await expect.poll(() => chat.draft(), PATIENT).toBe('');
  expect(await focused()).toBe('Message');

  await lastButton('Duplicate from here');
  await page.find('button', 'Copy: Huila lot');
  await expect.poll(() => chat.draft(), PATIENT).toBe('When?');
  // The fork keeps what came before the chosen message, and only that message returns as a draft.
  await page.find('StaticText', 'Booked.');
  // Is added to the draft, so the fork asks "When? Later".
  expect(await chat.ask(' Later')).toContain('On Friday.');
  // The fork's request must not know the answer that the original chat got after the point of
  // forking.
  expect(await lastModelRequest()).not.toContain('On Monday.');
});

test('a compacted chat goes on from its summary, and an export holds the messages', async () => {
  // The turn marked for the summary is kept apart from the ordinary ones, so "Noted." is left for
  // the next message.
  await mara.control.answer({ for: 'summary', steps: ['Forty bags by air.'] }, { steps: ['Noted.'] });
  await chat.choose('Summarize');
  await page.click('button', 'Summary');
  await page.find('StaticText', 'Forty bags by air.');
  expect(await chat.ask('Thanks')).toContain('Noted.');
  // The model now gets the summary in place of the old messages. The export below shows that they
  // are still kept for the member.
  expect(await lastModelRequest()).not.toContain('Counting freight');

  const exported = path.join(folder, 'lot.md');
  await mara.chooseInDialog(exported);
  await chat.choose('Export');
  await page.find('StaticText', 'The chat was exported.');
  expect(await readFile(exported, 'utf8')).toContain('Compare the offers');
});

test('a chat in a folder of the member’s own works there, and is unread until they look', async () => {
  // The path of the file is cut back to its folder, which is what the dialog returns.
  await mara.chooseInDialog(path.dirname(await file('Roastery/plan.txt', 'week 42')));
  await page.click('button', 'Work in a folder');
  const place = `document.querySelector('[aria-label=Folder]')?.textContent`;
  await expect.poll(() => page.evaluate(place), PATIENT).toBe('Roastery');
  // The title is asked for separately. The hold keeps the agent at work until the member has gone
  // to another chat, which is what makes the answer unread.
  await mara.control.answer(
    { for: 'title', steps: ['Roast plan'] },
    { steps: [{ hold: true }, { call: 'read', input: { filePath: 'plan.txt' } }] },
    { steps: ['Read.'] },
  );
  await chat.say('What is planned?');
  await page.find('button', 'Roast plan Agent working');
  // The title may come before the agent has asked its model anything.
  await expect.poll(lastModelRequest, PATIENT).toContain('What is planned?');
  await page.click('button', 'Huila lot');
  await mara.control.release();
  await page.find('button', 'Roast plan Unread');
  // The read names only "plan.txt", so its content can be in the request only if the agent works
  // in the chosen folder.
  expect(await lastModelRequest()).toContain('week 42');
});

test('chats, pins and drafts are there after a restart', async () => {
  await chat.choose('Pin');
  await page.click('textbox', 'Message');
  await page.type('And the price');
  await mara.chooseInDialog(await file('price.txt', 'nine'));
  await page.click('button', 'Attach files');
  await page.find('button', 'Remove price.txt');
  // Leaves the chat before quitting, so the draft has to survive both the change of page and the
  // restart.
  await page.click('button', 'Home');
  await mara.quit();
  await mara.start();
  await page.click('button', /^Chats/);
  await page.find('heading', 'Pinned');
  await page.find('button', 'Roast plan Unread');
  await page.find('StaticText', 'On Monday.');
  await page.find('StaticText', /^Your text was kept, but not the files/);
  // Typed without a click: the field must have the focus, with the cursor behind the restored
  // text.
  await page.type('?');
  expect(await chat.draft()).toBe('And the price?');
});

test('an archived chat can be found and restored, and a deleted one is gone', async () => {
  await chat.choose('Archive');
  await page.find('StaticText', 'The chat was archived.');
  // The name has to match as a whole, so the fork "Copy: Huila lot" does not count here.
  expect(await page.findAll('button', 'Huila lot')).toEqual([]);
  await page.click('button', 'Archived chats');
  await page.click('button', 'Huila lot');
  await page.click('button', 'Restore');
  await page.find('StaticText', 'No archived chats');
  // The same button closes the archive again, and the restored chat is back in the normal list.
  await page.click('button', 'Archived chats');
  await page.find('button', 'Huila lot');

  await chat.choose('Delete');
  await page.click('button', 'Delete the chat');
  await page.find('heading', 'Ask, or hand over a piece of work');
  // Loads the page anew, so that the chat must be gone from what is stored and not only from the
  // screen.
  await chat.reload();
  await page.click('button', /^Chats/);
  // The fork is a chat of its own and outlives the one it was made from.
  await page.find('button', 'Copy: Huila lot');
  expect(await page.findAll('button', 'Huila lot')).toEqual([]);

  await page.click('button', 'Archived chats');
  await page.find('StaticText', 'No archived chats');
  await page.click('button', 'New chat');
  await chat.ask('Weigh the beans');
  await page.find('button', 'Weigh the beans');
});

/*
 * Checks which actions of an agent wait for the member's word, and what each possible word leads
 * to. Every guarded action in a table goes through the same four tests, which look at the card in
 * the chat and at the real files in the private folder. Desktop, page and folder are shared, and
 * the tests lean on one another: a card or file left by one is often the starting point of the
 * next, so they must run in order.
 */
import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

let mara: Desktop;
let chat: ChatScreen;
let folder: string;
beforeAll(async () => {
  mara = await Desktop.signedIn('mara');
  chat = new ChatScreen(mara.page);
  folder = path.join(mara.homeFolder, 'Ostrel', 'Northfold Coffee', 'Private');
  await chat.openNew();
  await chat.ask('write notes.txt: hello');
});
afterAll(() => mara.dispose());

const waitingCards = async () => (await mara.page.findAll('region', 'Waiting for you')).length;

/** Returns the agent's answer after the member's word. */
async function decide(button: string): Promise<string> {
  await mara.page.click('button', button);
  // Waits for the card to go before reading the answer, so that the decision has taken effect on
  // the page.
  await expect.poll(waitingCards).toBe(0);
  return chat.answer();
}

async function reloadPage(): Promise<void> {
  // The mark lives only in the old page, so its absence proves that a new one has loaded. The
  // reload is put off by a timer to let this call return before its page disappears.
  await mara.page.evaluate('globalThis.beforeReload = true; setTimeout(() => location.reload())');
  await expect.poll(() => mara.page.evaluate('globalThis.beforeReload ?? false')).toBe(false);
  await mara.page.find('navigation', 'Navigation');
}

async function resetPermissions(): Promise<void> {
  await mara.page.click('button', /^Mara/);
  await mara.page.click('menuitem', 'Settings');
  await mara.page.click('tab', 'Permissions');
  await mara.page.click('button', 'Reset permissions');
  await mara.page.click('button', 'Reset');
  await mara.page.find('StaticText', 'Agents will ask again.');
  await mara.page.click('button', 'Close');
}

interface GuardedAction {
  readonly name: string;
  /** Lays out what the action works on, and returns the words that ask for it. */
  prepare(): Promise<string>;
  readonly onCard: RegExp;
  /**
   * Looks at the disk, not at the chat, so an agent that merely claims success does not pass.
   */
  happened(): Promise<boolean>;
}

const ACTIONS: readonly GuardedAction[] = [
  {
    name: 'an edit of .env',
    // Puts the old content back each time. Without that, an edit allowed in an earlier test would
    // make `happened` true before the next one.
    async prepare() {
      await writeFile(path.join(folder, '.env'), 'MODE=old\n');
      return 'edit .env: old -> new';
    },
    onCard: /\.env\s+Replace\s+old\s+With\s+new/,
    happened: async () => (await readFile(path.join(folder, '.env'), 'utf8')) === 'MODE=new\n',
  },
  {
    name: 'a destructive command',
    async prepare() {
      await mkdir(path.join(folder, 'drafts'), { recursive: true });
      return 'run rm -rf drafts';
    },
    onCard: /rm -rf drafts/,
    happened: async () => !existsSync(path.join(folder, 'drafts')),
  },
];

test('an ordinary edit and an ordinary command never ask', async () => {
  // Both steps run in one answer. The copy holds the new text only if the edit came first.
  await chat.ask('edit notes.txt: hello -> goodbye then run cp notes.txt copy.txt');
  expect(await readFile(path.join(folder, 'copy.txt'), 'utf8')).toBe('goodbye\n');
});

describe.each(ACTIONS)('$name', (action) => {
  async function askFor(): Promise<void> {
    await chat.say(await action.prepare());
    expect(await chat.card()).toMatch(action.onCard);
    // Checked while the card is still open: the action must not run before the decision.
    expect(await action.happened()).toBe(false);
  }

  test('waits beside its explanation, and does not happen when it is refused', async () => {
    await chat.openNew();
    await askFor();
    await expect.poll(() => chat.card()).toMatch(/In plain words: Practice text/);
    expect(await decide('Refuse')).toMatch(/\brefused\b/);
    expect(await action.happened()).toBe(false);
  });

  test('happens once when it is allowed once, also after a reload of the page', async () => {
    await askFor();
    await reloadPage();
    await mara.page.click('button', /^Chats.*1 thing is waiting for you/);
    // The chats are named after their first request, hence "Edit" or "Run" for the two actions.
    await mara.page.click('button', /^(?:Edit|Run) .*1 thing is waiting for you/);
    expect(await chat.card()).toMatch(action.onCard);
    await decide('Allow once');
    expect(await action.happened()).toBe(true);
  });

  test('is allowed always in every chat, until the permissions are reset', async () => {
    await askFor();
    expect(await chat.card()).toContain('“Always allow” covers');
    await decide('Always allow');
    expect(await action.happened()).toBe(true);
    await chat.openNew();
    // `prepare` has undone the action, so `happened` can be true only if it ran a second time. No
    // button is pressed here, which shows that the permission holds beyond the first chat.
    await chat.ask(await action.prepare());
    expect(await action.happened()).toBe(true);

    await resetPermissions();
    await chat.openNew();
    // The reset brings the card back, and it is left open on purpose: the next test begins by
    // stopping it.
    await askFor();
  });

  test('never happens after a stop, which takes its card away', async () => {
    expect(await decide('Stop')).toContain('Stopped');
    await chat.ask('list');
    expect([await waitingCards(), await action.happened()]).toEqual([0, false]);
    expect(mara.output.match(/"request\.failed".*"action":"approval\.\w+"/g)).toBeNull();
  });
});

test('a command that is longer than its box says so, with every operand in it', async () => {
  // The command has 62 lines: one echo, 60 comment lines and the deletion at the very end. Words
  // that resemble credentials stand among the operands and must still be shown in full.
  const command = `echo ok${'\n#'.repeat(60)}\nrm -rf Bearer important-folder token= v`;
  await chat.openNew();
  await mara.control.answer({ steps: [{ call: 'bash', input: { command } }] });
  await chat.say('Go on');
  await expect
    .poll(() => chat.card(), { timeout: 40_000 })
    .toMatch(/Read it to its end[^]*rm -rf Bearer␣important-folder token= v/);
  await decide('Refuse');
});

test('a guarded read is allowed for one chat only', async () => {
  await chat.openNew();
  // The .env file is the one that the table's first action left behind.
  await chat.say('read .env');
  await decide('Allow in this chat');
  expect(await chat.ask('read .env')).toContain('MODE=');
  await chat.openNew();
  await chat.say('read .env');
  await decide('Refuse');
});

test('a question is answered, and another one dismissed', async () => {
  await chat.openNew();
  await chat.say('ask me Which roast? Light, Dark');
  await mara.page.click('radio', /^Dark/);
  await decide('Answer');
  // The newest entry of the last model request is the result of the question, so the choice
  // reached the agent and not only the page.
  expect((await mara.lastChatRequest())?.entries.at(-1)).toMatchObject({
    kind: 'result',
    text: expect.stringContaining('Dark'),
  });

  await chat.say('ask me Which size? Small, Large');
  expect(await chat.card()).toContain('Which size?');
  // The notice of an achievement has a button of the same name, and leaves by itself.
  await expect.poll(() => mara.page.findAll('button', 'Dismiss'), { timeout: 20_000 }).toHaveLength(1);
  expect(await decide('Dismiss')).toContain('Not answered');
  // The chat must still work after a dismissed question. The text comes from the ordinary edit
  // near the top.
  expect(await chat.ask('read notes.txt')).toContain('goodbye');
});

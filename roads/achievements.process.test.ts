/*
 * Checks that achievements follow from what an agent does, once by the celebration in the window
 * and once by the facts in the desktop's own store. Both tests share one signed-in desktop, and
 * the second begins in the view where the first ends.
 */
import { globSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

/**
 * Runs in the page and notes the source of each sound that has played to its end. The original
 * play is still called, so the sounds are heard as usual. The list is sorted before it is
 * compared, as either sound may end first.
 */
const LISTEN = `globalThis.playedToEnd = [];
  const { play } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.play = function () {
    this.addEventListener('ended', () => playedToEnd.push(this.src));
    return play.call(this);
  };`;

/** Nothing is celebrated while the member settles in. */
const SETTLE_IN = `const now = performance.now.bind(performance);
  performance.now = () => now() + 600_000;`;

let mara: Desktop;
// The void keeps the hook from returning the desktop, since Vitest looks at what a hook returns.
beforeAll(async () => void (mara = await Desktop.signedIn('mara')));
afterAll(() => mara.dispose());

/** Read from the store: the window tells of one unlock an hour. */
function newestRun(): unknown {
  // The store's exact folder is not fixed here, so the first database below an achievements folder
  // is taken.
  const [file = ''] = globSync('**/achievements/**/*.sqlite3', { cwd: mara.dataFolder });
  // The database is closed when the function is left, also after an error. It is opened for
  // reading only, because the running desktop uses it too.
  using database = new DatabaseSync(path.join(mara.dataFolder, file), { readOnly: true });
  // Without a run there is no row, and parsing then throws instead of giving empty facts.
  const row = database.prepare('SELECT facts_json FROM achievement_runs ORDER BY started_at DESC').get();
  return JSON.parse(String(row?.['facts_json']));
}

test('a first answer is celebrated once, and is still there after a kill', async () => {
  // Each call starts a new poll of the page's text, as the window changes some time after the step
  // that causes it.
  const shown = () => expect.poll(() => mara.page.evaluate('document.body.innerText'), { timeout: 30_000 });
  const chat = new ChatScreen(mara.page);
  await chat.openNew();
  // This has to come before the question, or the sounds would be missed. The outer braces keep the
  // constants of both scripts out of the page's global scope. The clock then runs 600,000 ms,
  // which is ten minutes, ahead.
  await mara.page.evaluate(`{${LISTEN}${SETTLE_IN}}`);
  await chat.ask('Hello');
  await shown().toContain('Achievement unlocked: First answer');
  await mara.page.click('button', 'Show');
  await shown().toContain('1 of 42 unlocked, 10 points');
  // The answer has a sound of its own, which comes at the same moment.
  await expect
    .poll(() => mara.page.evaluate('playedToEnd.toSorted().join()'), { timeout: 30_000 })
    .toMatch(/staplebops-01.+yup-03/);

  // A kill leaves no time for an orderly end, so what is shown after the start must have been
  // stored before.
  await mara.kill();
  await mara.start();
  await mara.page.click('button', /^Mara Lindqvist/);
  await mara.page.click('menuitem', 'Achievements');
  await mara.page.click('radio', 'Unlocked');
  await shown().toMatch(/First steps\s+First answer/);
  // An achievement that is already unlocked must not be celebrated again after a start.
  await shown().not.toContain('Achievement unlocked');
});

test('what a real agent does reaches the rules: a skill, a connector, files, a command and its approval', async () => {
  const { page } = mara;
  // Leaves the achievements that the first test has opened.
  await page.press('Escape');
  await page.click('button', /^Mara Lindqvist/);
  await page.click('menuitem', 'Settings');
  await page.click('tab', 'Connectors');
  await page.click('button', 'Connect: Handbook');
  await page.click('textbox', 'Key or token');
  await page.type('handbook-key');
  await page.press('Enter');
  // The connection has to stand before the chat begins, as the message below makes use of it.
  await page.find('button', 'Disconnect: Handbook');
  await page.press('Escape');

  const chat = new ChatScreen(page);
  await chat.openNew();
  await chat.say(
    'handbook holidays then write a.txt: hi then read it then run ls then use skill house-style',
  );
  // The run waits for this approval, which is also what makes permissionResolved true.
  await page.click('button', /^Allow/);
  // The facts are read again until they match. webSearch is the counter-check: the message asks
  // for no search, so that fact has to stay false.
  await expect.poll(newestRun, { timeout: 60_000 }).toMatchObject({
    status: 'succeeded',
    connectorUsed: true,
    permissionResolved: true,
    fileWrite: true,
    fileRead: true,
    shellCommand: true,
    skillUsed: true,
    webSearch: false,
  });
});

/*
 * Drives the guide of the learning page, and then the chats that belong to a view or to one of its
 * items, through the real window of a single signed-in desktop. What the guide says is read from
 * the page by polling, while the engine's SQLite files are read straight from the disk, which
 * works whether the app runs, has quit or was killed. The tests share the desktop and run in
 * order, so the second starts from the window and account that the first leaves. Inside the first
 * test the stop, the refusal, the lost engine and the restarts also build on one another.
 */
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

let mara: Desktop;
beforeAll(async () => void (mara = await Desktop.signedIn('mara')));
afterAll(() => mara.dispose());

/**
 * Reads again until the matcher passes or 40 seconds are over. A negated matcher passes at the
 * first read without the text, so it proves something only after a wait for text that must come
 * first.
 */
const eventually = <Value>(read: () => Promise<Value>) => expect.poll(read, { timeout: 40_000 });
/**
 * An element that is missing reads as empty text, so the poll goes on until it appears. The
 * selector lands between single quotes in the script and must not contain one itself.
 */
const textOf = (selector: string) =>
  eventually(() => mara.page.evaluate(`document.querySelector('${selector}')?.innerText ?? ''`));
const guide = () => textOf('section[aria-label=Guide]');

/**
 * Returns once Enter is pressed, without waiting for an answer. Typing adds to what the box
 * already holds: the draft "What is " further down becomes a whole question by asking "a
 * connector?".
 */
async function ask(question: string): Promise<void> {
  await mara.page.click('textbox', 'Ask the guide');
  await mara.page.type(question);
  await mara.page.press('Enter');
}

async function openLearning(): Promise<void> {
  // A model is offered once the engine runs.
  await mara.page.find('combobox', 'Model');
  await mara.page.click('button', 'Learning');
}

/** The titles in the engine's own database, hidden chats included. */
async function engineChats(): Promise<readonly unknown[]> {
  // The search is recursive, so the test does not depend on where in the folder the engine keeps
  // its database.
  const folder = path.join(mara.dataFolder, 'harness');
  const files = (await readdir(folder, { recursive: true })).filter((file) => /\.(?:db|sqlite)$/.test(file));
  // Without this check a folder with no database would give an empty list, and the expectations
  // below that no chat is left would pass without having looked at anything.
  expect(files).not.toEqual([]);
  return files.flatMap((file) => {
    using database = new DatabaseSync(path.join(folder, file), { readOnly: true });
    // The title is a field of the JSON in the data column, and ->> returns it as plain text
    // without JSON quotes.
    return database
      .prepare("SELECT data ->> 'title' AS title FROM sessions")
      .all()
      .map(({ title }) => title);
  });
}

test('the guide answers, also after a stopped question and a lost engine, and leaves no chat behind', async () => {
  const { page, control } = mara;
  await openLearning();
  await page.click('tab', 'Templates and skills');
  await ask('How do I share a template?');
  await guide().toContain('Share a skill or template: open it in the Library');
  // The answer is awaited first. Right after Enter the word could be missing simply because the
  // work has not begun.
  await guide().not.toContain('working');
  // The title of the open article must go along with the question. Its quotes carry a backslash
  // here because the requests are compared as JSON text.
  expect(JSON.stringify(await control.modelRequests())).toContain(
    '<reading_article>\\"Templates and skills\\"',
  );

  // The hold keeps the answer unfinished after its first words, so that there is still something
  // to stop when the button is pressed.
  await control.answer({ steps: ['This takes a while', { hold: true }] });
  await ask('Tell me everything');
  await guide().toContain('This takes a while');
  await page.click('button', 'Stop');
  await page.find('button', 'Send');
  await ask('What is project memory?');
  await guide().toContain('Project memory is what agents have learned');
  await guide().not.toMatch(/working|could not|cannot be reached/);

  await control.answer({ refuse: { status: 400 } });
  await ask('What is an automation?');
  await guide().toMatch(/could not answer|cannot be reached/);
  // Nothing is clicked or typed before this Enter, so a refused question must be ready to be asked
  // again from where the focus already is.
  await page.press('Enter');
  await guide().toContain('An automation starts a template');
  await page.find('button', 'Send');

  const { pid } = await mara.engine();
  process.kill(pid, 'SIGKILL');
  // While no engine can be reached, the catch hands back the old pid and the poll goes on. It ends
  // when a different process answers, not in the gap between the two.
  await eventually(async () => (await mara.engine().catch(() => ({ pid }))).pid).not.toBe(pid);
  await page.click('button', /^Chats/);
  await textOf('main').toContain('No chats yet');
  await page.click('button', 'Learning');
  // Until the new engine takes it, the question comes back into the box.
  await eventually(async () => {
    const shown = String(
      await page.evaluate(`document.querySelector('section[aria-label=Guide]').innerText`),
    );
    // Once the question is taken or answered, a round just returns the text for the matcher.
    // Asking again at that point would put a second question.
    if (/working|Connect a system/.test(shown)) return shown;
    await page.click('textbox', 'Ask the guide');
    // A question that came back is still in the box, and typing it once more would double it, so
    // this round then only presses Enter.
    if (!(await page.evaluate('document.activeElement.value'))) await page.type('Who may connect a system?');
    await page.press('Enter');
    return shown;
  }).toContain('Connect a system: open Settings');

  // This half question stays unsent. It has to survive the quit and the start, where it is looked
  // for before the rest is typed.
  await page.type('What is ');
  expect(await engineChats()).toEqual(['Learning center']);
  await mara.quit();
  expect(await engineChats()).toEqual([]);

  await mara.start();
  await openLearning();
  await page.find('StaticText', /^What is/);
  await ask('a connector?');
  await guide().toContain('A connector lets agents work');
  // A quit has just been shown to remove the guide's chat. A kill leaves no time for that, so the
  // title is still in the database and the next start has to clear it away.
  await mara.kill();
  expect(await engineChats()).toEqual(['Learning center']);
  await mara.start();
  await eventually(engineChats).toEqual([]);

  await openLearning();
  await ask('What is a connector?');
  await guide().toContain('A connector lets agents work');
  await page.click('button', /^Mara Lindqvist/);
  await page.click('menuitem', 'Sign out');
  await page.click('textbox', 'Password');
  await page.type(mara.backend.password ?? '');
  await page.press('Enter');
  await page.click('button', /^Northfold/);
  await openLearning();
  // After the sign-out and the new sign-in the guide is back at its introduction, although the
  // same member has returned.
  await guide().toContain('The guide explains Ostrel');
  await eventually(engineChats).toEqual([]);
});

test('a chat inside a view knows what the view shows, and an item has its own', async () => {
  const { page, control } = mara;
  const chat = new ChatScreen(page);
  // The sample project's folder lies on another computer.
  const askHere = async (text: string) => {
    // The answer is set before the question goes out, so the model has it ready whatever the text
    // is.
    await control.answer({ steps: ['Four.'] });
    await page.click('textbox', 'Message');
    await page.find('StaticText', /this chat works in your private folder/);
    await chat.say(text);
    await chat.answer();
  };
  const lastRequest = async () => JSON.stringify((await mara.lastChatRequest())?.entries);
  await page.click('button', 'Home');
  await page.find('combobox', 'Model');
  await page.click('button', 'Monitor');
  await page.find('button', 'Altura');
  await askHere('How many are there?');
  // The dots do not match line breaks, but the entries are JSON text, where these are escaped, so
  // the pattern can reach across the whole request. It also fixes the order: the note, the page,
  // the tool, the item.
  expect(await lastRequest()).toMatch(/app_note.*monitor page.*workflow_templates.*Supplier onboarding/);
  // The note about the view reaches the model, yet the member sees just the typed words as a
  // prompt.
  expect(await chat.prompts()).toEqual(['How many are there?']);
  await page.press('Escape');

  await page.click('button', 'Altura');
  await page.click('button', 'Chat about it');
  await page.click('button', 'Refer to something here');
  await page.find('menuitem', 'the people of this item');
  // The entry found before shows that the menu is open, so the missing one is really not offered
  // for this item.
  expect(await page.findAll('menuitem', 'the comments on this task')).toEqual([]);
  await page.click('menuitem', 'the people of this item');
  await eventually(() => page.evaluate('document.activeElement.value')).toBe('the people of this item ');
  await askHere('- who are they?');
  expect(await lastRequest()).not.toContain('How many');
  expect(await chat.ask('find runs Altura')).toMatch(/Looked for workflows\s+Altura/);
  // The chat scrolls by itself while an answer grows; a click at that moment must still reach the message.
  const reachedWhileScrolling = `new Promise((resolve) => {
    const scroller = document.querySelector('[aria-label=Conversation]');
    const answer = [...scroller.querySelectorAll('article')].at(-1);
    const look = () => {
      const { x, bottom } = answer.getBoundingClientRect();
      resolve(document.elementsFromPoint(x + 80, bottom - 40).includes(answer));
    };
    scroller.addEventListener('scroll', () => requestAnimationFrame(() => requestAnimationFrame(look)), { once: true });
    scroller.scrollTop -= 2;
  })`;
  // The script scrolls by two pixels, waits two frames and then asks what lies 80 pixels right of
  // the answer's left edge and 40 above its bottom. An element that takes no pointer events is
  // left out of that list, so a message that is made unclickable during scrolling gives false.
  expect(await page.evaluate(reachedWhileScrolling)).toBe(true);

  await page.click('button', 'Open in Chats');
  await page.find('heading', 'Chats');
  await textOf('main header').toMatch(/Altura\s+Monitor/);
  await chat.reload();
  await page.click('button', 'Monitor');
  await page.click('button', 'Altura');
  await page.click('button', 'Chat about it');
  // The prompt was typed before the reload, so the item must lead back to its earlier chat instead
  // of opening an empty one.
  await eventually(() => chat.prompts()).toContain('find runs Altura');
});

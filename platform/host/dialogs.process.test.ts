/*
 * Checks message boxes and the clipboard in a real page, through one shared test view and one open
 * development port. Each box is asked for, found as the window that was not there before, and then
 * answered by mouse, key, closing or command. A box must be answered before the next is asked for,
 * because the helper waits until exactly one question is listed.
 */
import { afterAll, expect, test } from 'vitest';
import { driveWindow, type PageDriver } from '../testing/driver.ts';
import { openTestView } from '../testing/window.ts';
import { createActions } from './actions.ts';
import { DevelopmentPort } from './development-port.ts';
import { createDialogs } from './dialogs.ts';
import { Links } from './links.ts';
import { createNotices } from './member.ts';
import { OutsideBrowser } from './outside-browser.ts';

const testView = openTestView({ '/': '<!doctype html><textarea aria-label="Note"></textarea>' });
const { windows, sessions } = testView.view.ports;
const development = new DevelopmentPort(true);
const dialogs = createDialogs({ windows: () => windows, sessions: () => sessions, development });

afterAll(() => testView.close());

const ask = () =>
  dialogs.ask({
    type: 'warning',
    title: 'Open sign-in',
    message: 'Your browser <b>could not</b> be opened.',
    detail: 'Copy the link.',
    buttons: ['Cancel', 'Copy link', 'Later'],
    defaultButton: 1,
    cancelButton: 0,
  });

/** The box that opens next, once its default button has the focus. */
async function nextBox() {
  // Taken before asking, since the new box is recognised only by its absence from this set.
  const known = new Set(windows.all());
  const answer = ask();
  // A question is listed only after its page has loaded, so from here on the document can be
  // examined.
  await expect.poll(() => development.run({ command: 'questions' })).toHaveLength(1);
  const window = windows.all().find((one) => !known.has(one))!;
  const driver = driveWindow(window);
  await expect.poll(() => driver.evaluate('document.activeElement.textContent')).toBe('Copy link');
  return { answer, window, driver };
}

/** The box is gone before the key comes up again. */
const pressAndLeave = (driver: PageDriver, key: string) => void driver.press(key).catch(() => {});

test('a message box answers with the pressed button, and with the cancel button when it is left', async () => {
  const clicked = await nextBox();
  expect(await clicked.driver.outline()).toContain('Your browser <b>could not</b> be opened.');
  await clicked.driver.click('button', 'Later');
  expect(await clicked.answer).toBe(2);

  // Enter presses the focused button, "Copy link" at place 1. Escape and a destroyed window both
  // fall back to cancelButton, which is 0.
  const entered = await nextBox();
  pressAndLeave(entered.driver, 'Enter');
  expect(await entered.answer).toBe(1);

  const escaped = await nextBox();
  pressAndLeave(escaped.driver, 'Escape');
  expect(await escaped.answer).toBe(0);

  const closed = await nextBox();
  closed.window.destroy();
  expect(await closed.answer).toBe(0);

  const scripted = await nextBox();
  await development.run({ command: 'answer', button: 'Copy link' });
  expect(await scripted.answer).toBe(1);
  // Every answer path destroys its window, so none may remain after five boxes.
  await expect.poll(() => windows.all()).toEqual([]);
});

test('copied text can be pasted', async () => {
  const { window, driver } = testView.open();
  const notices = createNotices(development, { addNotice: () => {}, open: () => {} });
  const browser = new OutsideBrowser({ program: () => null, headless: true, onLink: () => {} });
  const links = new Links();
  const actions = createActions({
    browser,
    links,
    notices,
    development,
    windows: () => windows.all(),
    trashFolder: null,
  });
  // The window exists but has not been shown, which is not enough for copying.
  await expect(actions.copyText('too early')).rejects.toThrow('needs an open window');
  window.show();
  await window.page.load('ostrel-app://renderer/');
  // Quotes, an ampersand and a letter outside ASCII show that the text arrives without being
  // escaped or encoded.
  await actions.copyText('https://example.org/?a="b"&c=ü');
  await driver.click('textbox', 'Note');
  // Modifier 2 is Ctrl in the DevTools protocol. The command names the editing action that goes
  // with the key.
  await driver.send('Input.dispatchKeyEvent', {
    type: 'keyDown',
    key: 'v',
    modifiers: 2,
    commands: ['paste'],
  });
  await expect
    .poll(() => driver.evaluate('document.querySelector("textarea").value'))
    .toBe('https://example.org/?a="b"&c=ü');
});

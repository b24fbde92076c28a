/*
 * Runs the agent's browser end to end in one signed-in desktop app and one chat. The model's turns
 * are scripted through mara.control, the app's own controls are worked through mara.page, and web
 * pages get real mouse and key input from desk on a display of their own. What the agent got back
 * is read with lastResult. The tests share the app and run in order: the first leaves the tab
 * "Order received", later ones count on it and on the "Order" tab beside it, and the last one
 * quits the app.
 */
import process from 'node:process';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { Desk } from '../platform/testing/desk.ts';
import { startDisplay } from '../platform/testing/display.ts';
import { SITE_LOGIN } from '../standins/site/site.ts';
import { expectAccessible } from './testing/accessibility.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

const SOON = { timeout: 30_000 };
const display = await startDisplay();
/**
 * Built while the module loads, so it needs some name even without a display. The suite that uses
 * it is skipped in that case.
 */
const desk = new Desk(display?.name ?? '');
let mara: Desktop;
let chat: ChatScreen;

const browse = (operation: object) => ({ call: 'browser', input: { operation } });
/**
 * Only the first line of the tool result counts here. The assertion with "!" holds because split
 * gives at least one element, even for an empty text.
 */
const lastResult = async () => (await mara.lastToolResult()).split('\n')[0]!;
const tabs = async () => (await mara.page.findAll('tab')).map(({ name }) => name);
/**
 * Labels of the buttons ending in " page" that carry aria-disabled. An empty list means that both
 * directions can be used.
 */
const greyed = () =>
  mara.page.evaluate(
    `[...document.querySelectorAll('aside [aria-label$=" page"][aria-disabled]')].map((one) => one.ariaLabel)`,
  );

/** With the real mouse, at a point of the web page. */
async function clickInPage(x: number, y: number): Promise<void> {
  // The point found is treated as the middle of the panel: half the size is taken off to reach the
  // top left corner, then x and y are added. With a middle of 700, 500 and a panel of 800 by 600,
  // the point 5, 300 is clicked at 305, 500 on the screen.
  const [left, top] = await mara.page.locateOnScreen('tabpanel', 'Web page');
  // Measured anew for each click, because the panel changes its size with the window. The sum
  // mixes screen and page units, so it needs a page that is not zoomed.
  const size = `(({ width, height }) => [width, height])(document.querySelector('[role=tabpanel]').getBoundingClientRect())`;
  const [width, height] = (await mara.page.evaluate(size)) as [number, number];
  await desk.click([left - width / 2 + x, top - height / 2 + y]);
}

describe.skipIf(display === null)("the agent's browser", () => {
  beforeAll(async () => {
    // Must come before the app starts, since a process takes its DISPLAY from the environment it
    // is started with.
    vi.stubEnv('DISPLAY', display?.name);
    mara = await Desktop.signedIn('mara');
    chat = new ChatScreen(mara.page);
    await chat.openNew();
    // The takeover test types a dead key, which needs a layout that has one.
    await desk.useInternationalLayout();
  });
  afterAll(async () => {
    // The app goes before the display that its window is on.
    await mara.dispose();
    vi.unstubAllEnvs();
    display?.stop();
  });

  test('an agent downloads with approval, and sends the file back in a form', async () => {
    // The message itself names the steps. It is sent with say and not with ask, because the answer
    // cannot come before the cards below are decided.
    await chat.say('browse shop.test then download Price list');
    expect(await chat.card()).toContain('Let the agent use the browser?');
    await mara.page.click('button', 'Allow in this chat');
    await mara.page.click('button', /^Browser 1 tab/);
    // Waiting for this button makes sure that the next card read is the one of the download, not
    // the one just answered.
    await mara.page.find('button', 'Allow once');
    expect(await chat.card()).toContain('prices.csv');
    await mara.page.click('button', 'Downloads');
    await mara.page.find('StaticText', /Waits for your permission/);
    await expectAccessible(mara.page);
    // Finds the file by one of its rows, and counts only copies among the chat's attachments. It
    // must find none while the permission is open and exactly one afterwards.
    const kept = async () =>
      (await mara.filesWith('Sidama,465')).filter((file) => file.includes('chat-attachments'));
    expect(await kept()).toEqual([]);
    await mara.page.click('button', 'Allow once');
    expect(await chat.answer()).toContain('Downloaded prices.csv.');
    expect(await kept()).toHaveLength(1);
    await mara.control.answer({ steps: [browse({ kind: 'downloads' })] });
    await chat.ask('Where is it?');
    // The path comes from the agent's own list of downloads, so the read that follows shows that
    // the agent can use what it was told.
    const filePath = /"path":"([^"]+)"/.exec(await lastResult())?.[1];
    await mara.control.answer({ steps: [{ call: 'read', input: { filePath } }] });
    await chat.ask('Read it');
    expect(await mara.lastToolResult()).toContain('Sidama,465');
    // Escape closes the list, and leaves the browser.
    await mara.page.click('textbox', 'Address');
    await mara.page.press('Escape');
    await expect.poll(() => mara.page.findAll('region', 'Downloads'), SOON).toEqual([]);

    await chat.ask(
      'click Order then fill Name with Mara then upload the download to Attachment then click Send order',
    );
    await expect.poll(tabs, SOON).toEqual(['Order received']);
    await mara.control.answer({ steps: [browse({ kind: 'tabs' })] });
    await chat.ask('Which tabs?');
    const tabId = /"id":"([^"]+)"/.exec(await lastResult())?.[1];
    await mara.control.answer({ steps: [browse({ kind: 'snapshot', tabId })] });
    await chat.ask('Read it');
    // The received page repeats the name and the start of the file, which shows that the content
    // was uploaded and not just its name.
    expect(await lastResult()).toMatch(/name: Mara.*attachment: prices\.csv origin,price Huila,420/);
  });

  test('the member takes over with real mouse and keys, and hands back', async () => {
    await mara.control.answer({ steps: [browse({ kind: 'open', url: 'http://shop.test/order' })] });
    // The second turn is held until release, so its browser call falls into the time when the
    // member is in control. The third turn is the closing text.
    await mara.control.answer({ steps: [{ hold: true }, browse({ kind: 'tabs' })] }, { steps: ['Done.'] });
    await chat.say('Open the form, Zoë will fill it in');
    await expect.poll(tabs, SOON).toEqual(['Order received', 'Order']);
    await mara.page.click('button', 'Take over');
    await mara.page.find('StaticText', /You are in control/);
    // The result of the first call must be in before the release, as only then has the agent gone
    // on to the turn that is held.
    await expect.poll(lastResult, SOON).toContain('"tabId"');
    await mara.control.release();

    // Listens in the app's own page, in the capture phase, so that no element can hide an event
    // from it. The list must stay empty: keys meant for the web page may not reach the app as
    // well.
    await mara.page.evaluate(
      `heard = []; for (const type of ['keydown', 'input']) addEventListener(type, () => heard.push(type), true)`,
    );
    // The click gives the web page the focus, and Tab then goes on to its first field. The dead
    // key and "e" together make "ë", and Return sends the form.
    await clickInPage(5, 300);
    await desk.press('Tab', 'Z', 'o', 'dead_diaeresis', 'e');
    await desk.press('Return');
    await expect.poll(tabs, SOON).toEqual(['Order received', 'Order received']);
    expect(await mara.page.evaluate('heard')).toEqual([]);
    await mara.page.click('button', 'Hand back');
    expect(await chat.answer()).toContain('Done.');
    // The agent's call has waited, and sees what the member did.
    const [, tab] = (JSON.parse(await lastResult()) as { tabs: { id: string; title: string }[] }).tabs;
    expect(tab?.title).toBe('Order received');
    await mara.control.answer({ steps: [browse({ kind: 'snapshot', tabId: tab?.id })] });
    await chat.ask('Read it');
    expect(await lastResult()).toContain('name: Zoë');
  });

  test('after Stop the agent is refused, and asks again once the member has navigated', async () => {
    const look = browse({ kind: 'tabs' });
    const later = { steps: [{ hold: true as const }, look] };
    // One message uses four turns: a look at once, a look held until the first release, a look
    // held until the second, and the closing text. Each release below therefore lets exactly one
    // browser call go, at a moment the test chooses.
    await mara.control.answer({ steps: [look] }, later, later, { steps: ['Stopped twice.'] });
    await chat.say('Look three times');
    await mara.page.find('button', 'Stop browser access');
    // Stopping before the first result is in could hit the first look instead of the second.
    await expect.poll(lastResult, SOON).toContain('"tabs"');
    await mara.page.click('button', 'Stop browser access');
    await mara.page.find('StaticText', /^Stopped: /);
    await mara.control.release();
    await expect.poll(lastResult, SOON).toContain('unavailable');

    // The current tab came from the form by sending it, so it can go back but not forward. After
    // the step back it is the other way round.
    await expect.poll(greyed, SOON).toEqual(['Next page']);
    await mara.page.click('button', 'Previous page');
    await expect.poll(tabs, SOON).toEqual(['Order received', 'Order']);
    await expect.poll(greyed, SOON).toEqual(['Previous page']);
    // The navigation by the member ends the stopped state. The second release has to wait for
    // that, or the call would be refused like the one before instead of asking.
    await expect.poll(() => mara.page.findAll('StaticText', /^Stopped: /), SOON).toEqual([]);
    await mara.control.release();
    // The permission for the whole chat, given in the first test, did not survive Stop.
    expect(await chat.card()).toContain('Let the agent use the browser?');
    await mara.page.click('button', 'Refuse');
    expect(await chat.answer()).toContain('Stopped twice.');
  });

  test('when the whole browser dies its tabs stay, say so and load again', async () => {
    // Chromium starts its helper processes with "--type=", so the one without it is the main
    // process. Killing that one takes down all the pages at once, where killing a helper might
    // cost only some of them.
    const browser = (await mara.processes()).find(
      ({ command }) => /ostrel-browser-[\da-f]{64}/.test(command) && !command.includes('--type='),
    );
    process.kill(browser!.pid, 'SIGKILL');
    await mara.page.find('heading', 'This page stopped working');
    // Titles and order must come from what the app itself remembers, because the browser is gone
    // at this point.
    expect(await tabs()).toEqual(['Order received', 'Order']);
    await mara.page.click('button', 'Try again');
    await expect.poll(() => mara.page.findAll('heading', 'This page stopped working'), SOON).toEqual([]);
    await expect.poll(tabs, SOON).toEqual(['Order received', 'Order']);
  });

  test("by hand: a refused address, a site's login, a download behind it; no process outlives the quit", async () => {
    // Typing goes to whatever has the focus, so the address field must have it before the first
    // key.
    const visit = async (address: string) => {
      await mara.page.click('button', 'New tab');
      await mara.page.find('heading', 'No page is open');
      await expect.poll(() => mara.page.evaluate('document.activeElement.ariaLabel'), SOON).toBe('Address');
      await mara.page.type(address);
      await mara.page.press('Enter');
    };
    await visit('localhost:8080');
    await mara.page.find('StaticText', /nothing on this computer/);
    await mara.page.press('Escape');
    await mara.page.click('tab', 'Order');
    // Names under "invalid" are reserved and never resolve, so this fails the same way on every
    // network.
    await visit('nowhere.invalid');
    await mara.page.find('heading', 'This page could not be loaded');
    await mara.page.click('button', 'New tab');
    await mara.page.find('heading', 'No page is open');
    expect(await mara.page.findAll('StaticText', /could not be opened/)).toEqual([]);
    await visit('shop.test/account');
    await mara.page.find('dialog', 'Sign in to shop.test');
    await mara.page.click('textbox', 'User name');
    await mara.page.type(SITE_LOGIN.username);
    await mara.page.click('textbox', 'Password');
    await mara.page.type(SITE_LOGIN.password);
    await mara.page.press('Enter');
    await expect.poll(tabs, SOON).toContain('Your account');
    await mara.page.click('textbox', 'Address');
    // Selects the old address, so that typing replaces it. The download then starts from the tab
    // that has just logged in.
    await mara.page.press('Control+a');
    await mara.page.type('shop.test/invoice.csv');
    await mara.page.press('Enter');
    expect(await chat.card()).toContain('invoice.csv');
    await mara.page.click('button', 'Allow once');
    await mara.page.click('button', 'Downloads');
    const downloads = () =>
      mara.page.evaluate(`document.querySelector('section[aria-label=Downloads]').innerText`);
    // The pattern is tied to the start of the list, so the newest download has to stand first,
    // above prices.csv.
    await expect.poll(downloads, SOON).toMatch(/^invoice\.csv\s+Saved in this chat · 22 bytes/);

    // A link that opens a tab only to start the download.
    await visit('shop.test');
    await expect.poll(tabs, SOON).toContain('Green coffee');
    await clickInPage(3, 3);
    // Seven steps lead from the top of the page to the link. Another link or field in front of it
    // would change that number.
    await desk.press(...Array<string>(7).fill('Tab'), 'Return');
    expect(await chat.card()).toContain('orders.csv (size unknown)');
    await mara.page.click('button', 'Refuse');
    // Whatever became of the card, the chat takes the next message at once.
    await chat.ask('help');

    // The second accessibility check covers what the first did not: dark colours and a narrow
    // window.
    await mara.page.evaluate(`document.documentElement.dataset.theme = 'dark'`);
    await mara.page.setSize(680, 700);
    await expectAccessible(mara.page);
    // Has to stay at the end, as the app is gone afterwards. The check that follows accepts no
    // process left over, those of the browser included.
    await mara.quit();
    await expect.poll(() => mara.processes(), SOON).toEqual([]);
  });
});

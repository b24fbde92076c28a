// A member connects services, and agents use them: from the click to the file on disk.
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

const PATIENCE = { timeout: 40_000 };
const HANDBOOK_KEY = 'handbook-key-4f1c9a';
const GATEWAY = '/functions/v1/mcp-gateway/mcp';

let desktop: Desktop;
let chat: ChatScreen;

beforeAll(async () => {
  desktop = await Desktop.signedIn('tomas');
  chat = new ChatScreen(desktop.page);
});
afterAll(() => desktop?.dispose());
beforeEach(() => desktop.control.reset());

async function openGallery(): Promise<void> {
  await desktop.page.click('button', /^Tomás/);
  await desktop.page.click('menuitem', 'Settings');
  await desktop.page.click('tab', 'Connectors');
}

async function closeDialog(): Promise<void> {
  const open = async () => (await desktop.page.findAll('dialog')).length;
  await desktop.page.press('Escape');
  await vi.waitFor(async () => expect(await open()).toBe(0), PATIENCE);
}

async function allowInBrowser(): Promise<void> {
  await desktop.outsidePage.click('button', 'Allow');
  await desktop.outsidePage.find('heading', 'Notes is connected');
}

async function expireSignIn(): Promise<void> {
  const { organizationId, email } = desktop.memberOf('tomas');
  await desktop.control.change({
    change: 'expire_connector_sign_in',
    organizationId,
    email,
    connector: 'notes',
  });
}

const authorizations = async () =>
  (await desktop.control.calls()).filter((call) => call.path.endsWith('/mcp-oauth-start')).length;

async function savedFile(text: string): Promise<string> {
  const [file] = (await desktop.filesWith(text)).filter((found) => found.includes('/results/'));
  return path.join(desktop.dataFolder, file ?? 'missing');
}

test('a member connects in the browser; an agent reads, writes and saves a file', async () => {
  const { page } = desktop;
  await openGallery();
  await page.click('button', 'Connect: Notes');
  await page.find('StaticText', 'Finish the sign-in in your browser.');
  await allowInBrowser();
  await page.find('button', 'Disconnect: Notes');
  await closeDialog();

  await chat.openNew();
  expect(await chat.ask('add note Milk: order twelve litres')).toContain('I added the note “Milk”.');
  // The agent hands the note's id of 19 digits from one tool to the next.
  expect(await chat.ask('open note Milk')).toContain('order twelve litres');
  expect(await chat.ask('open note Supplier prices')).toContain('I saved supplier-prices.csv');
  const file = await savedFile('Two Hills,Arabica');
  expect(path.basename(file)).toBe('supplier-prices.csv');
  expect(await readFile(file, 'utf8')).toMatch(/^Supplier,Bean.*9\.40\n$/s);
  await page.click('link', 'supplier-prices.csv');
  await page.find('cell', 'Two Hills');
  await page.click('button', 'Close the panel');
  expect(await chat.ask(`read ${file}`)).toContain('Northlight,Arabica,14.20');
  const read = `script return (await readFile({ path: '${file}' })).text`;
  expect(await chat.ask(read)).toContain('Northlight,Arabica,14.20');
}, 180_000);

test('an expired sign-in opens the closed window, is asked for once, and the call goes on', async () => {
  const { page } = desktop;
  await expireSignIn();
  await desktop.control.answer({
    steps: [
      { hold: true },
      { call: 'notes_create', input: { title: 'Cups' } },
      { call: 'notes_search', input: {} },
    ],
  });
  await chat.say('write it down');
  await expect.poll(() => desktop.lastChatRequest(), PATIENCE).toBeDefined();
  await page.askToClose();
  await vi.waitFor(async () => expect(await desktop.showsWindow()).toBe(false), PATIENCE);
  await desktop.control.release();
  await vi.waitFor(async () => expect(await desktop.showsWindow()).toBe(true), PATIENCE);

  await page.find('dialog', 'Sign in to Notes again');
  await page.click('button', 'Sign in');
  await allowInBrowser();
  await vi.waitFor(async () => expect(await page.findAll('dialog')).toEqual([]), PATIENCE);
  await chat.answer();
  expect(await authorizations()).toBe(1);
  expect((await chat.ask('find notes Cups')).match(/^Cups$/gm)).toHaveLength(1);
}, 180_000);

test('a write whose reply is lost is not sent again, and its failure says that it may have run', async () => {
  // The sign-in check takes three requests, and the call's session two before the tool's own.
  await desktop.control.fail({
    method: 'POST',
    path: `${GATEWAY}/notes`,
    after: 5,
    action: { kind: 'close', when: 'after' },
  });
  expect(await chat.ask('add note Sugar')).toContain('It is not certain whether it took effect.');
  expect((await chat.ask('find notes Sugar')).match(/^Sugar$/gm)).toHaveLength(1);
});

test('the member’s choice for a tool holds in the chat', async () => {
  const { page } = desktop;
  await openGallery();
  await page.click('button', 'Tools: Notes');
  await page.find('radiogroup', 'Create');
  await page.evaluate(`document.querySelector('[aria-label="Create"] [aria-checked="true"]').focus()`);
  await page.press('ArrowRight');
  await expect.poll(() => page.evaluate('document.activeElement.ariaChecked')).toBe('false');
  await page.press('Enter');
  const saved = `ostrelDesktop.product['integrations.list']({ refresh: false })
    .then(({ value }) => value.value.find(({ name }) => name === 'Notes').id)
    .then((integrationId) => ostrelDesktop.product['integrations.tools.load']({ integrationId }))
    .then(({ value }) => value.value.revision)`;
  await vi.waitFor(async () => expect(await page.evaluate(saved)).toBe(1), PATIENCE);
  await page.press('Escape');
  await page.find('button', 'Tools: Notes');
  await closeDialog();

  await chat.say('add note Napkins');
  expect(await chat.card()).toContain('Napkins');
  await page.click('button', /^Allow/);
  expect(await chat.answer()).toContain('I added the note “Napkins”.');
}, 180_000);

test('a connector that the engine calls itself is connected with a key, which stays off this computer', async () => {
  const { page } = desktop;
  await openGallery();
  await page.click('button', 'Connect: Handbook');
  await page.click('textbox', 'Key or token');
  await page.type(HANDBOOK_KEY);
  await page.press('Enter');
  await page.find('button', 'Disconnect: Handbook');
  await closeDialog();

  await chat.say('handbook holidays');
  // Nobody has reviewed its tools, so they ask.
  await page.click('button', /^Allow/);
  expect(await chat.answer()).toContain('I saved holidays.txt');
  expect(path.basename(await savedFile('four weeks ahead'))).toBe('holidays.txt');
  expect(await desktop.filesWith(HANDBOOK_KEY)).toEqual([]);

  await chat.say('handbook expenses');
  await chat.card();
  await desktop.control.fail({
    method: 'POST',
    path: `${GATEWAY}/handbook`,
    action: { kind: 'close', when: 'after' },
  });
  await page.click('button', /^Allow/);
  expect(await chat.answer()).toContain('It is not certain whether it took effect.');
}, 180_000);

test('after a disconnect the member can decline the sign-in, and gets it again by asking again', async () => {
  const { page } = desktop;
  await openGallery();
  await page.click('button', 'Disconnect: Notes');
  await page.click('button', 'Disconnect');
  await page.find('button', 'Connect: Notes');
  await vi.waitFor(
    async () => expect(await page.evaluate('document.activeElement.ariaLabel')).toBe('Connect: Notes'),
    PATIENCE,
  );
  await closeDialog();

  await chat.say('find notes');
  await page.click('button', 'Not now');
  expect(await chat.answer()).toContain('That did not work.');
  expect(await authorizations()).toBe(0);
  await chat.say('find notes');
  await page.click('button', 'Sign in');
  await allowInBrowser();
  expect(await chat.answer()).toContain('Milk');
}, 180_000);

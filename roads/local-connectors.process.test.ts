// An administrator sets up an OData service in the window, and a member's agent queries and exports it.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { PageDriver } from '../platform/testing/driver.ts';
import { SERVICE_ADDRESSES } from '../standins/services/addresses.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

const PATIENCE = { timeout: 40_000 };

/**
 * All tests share these and run in order: the connector made first is queried next, the login
 * saved there starts the agent task, and the sign-out after that has to remove it.
 */
let desktop: Desktop;
let page: PageDriver;
let chat: ChatScreen;
let password: string;

beforeAll(async () => {
  desktop = await Desktop.signedIn('mara', { warehouse: true });
  ({ page } = desktop);
  ({ password } = desktop.backend.services);
  chat = new ChatScreen(page);
});
// If the sign-in in beforeAll fails, there is no desktop yet, and the question mark keeps a second
// error from joining the first.
afterAll(() => desktop?.dispose());

async function openConnectors(person: RegExp): Promise<void> {
  await page.click('button', person);
  await page.click('menuitem', 'Settings');
  await page.click('tab', 'Connectors');
  // Waits until the list is there. The later check that a button is missing relies on this, since
  // an unloaded list would have no buttons either.
  await page.find('StaticText', 'Warehouse');
}

async function closeSettings(): Promise<void> {
  // Each round presses Escape again, so dialogs that lie on top of one another are closed one
  // after the other.
  await vi.waitFor(async () => {
    await page.press('Escape');
    expect(await page.findAll('dialog')).toEqual([]);
  }, PATIENCE);
}

/**
 * The pattern is the name on the account button of whoever is signed in, while the person is the
 * first part of the next member's address.
 */
async function changeTo(from: RegExp, person: string): Promise<void> {
  await page.click('button', from);
  await page.click('menuitem', 'Sign out');
  // The form remembers the last address.
  await desktop.fill('Email', `${person}@northfold.example`);
  await desktop.fill('Password', desktop.backend.password ?? '');
  await page.press('Enter');
  await page.click('button', /Northfold/);
}

async function typeLogin(secret: string): Promise<void> {
  // String.raw keeps the backslash between domain and name. In an ordinary string \m is just m,
  // and the two would run together.
  await desktop.fill('User name', String.raw`NORTHFOLD\me`);
  await desktop.fill('Password', secret);
  await page.press('Enter');
}

/**
 * A function, because the data folder is known only after beforeAll has run.
 */
const credentialFile = () => path.join(desktop.dataFolder, 'private', 'local-connector-credentials.bin');

test('an administrator makes a connector of a service’s metadata', async () => {
  await openConnectors(/^Mara/);
  await page.click('button', 'Set up an OData service');
  await desktop.fill('Address of the service', SERVICE_ADDRESSES.odata2);
  // The refused login comes first to show that the form stays open and takes the right one
  // afterwards.
  await typeLogin('not the password');
  await page.find('StaticText', 'The service did not accept this login.');
  await typeLogin(password);
  await page.click('checkbox', 'Orders');
  await page.click('checkbox', 'Customers');
  await page.click('button', 'Test and continue');
  await page.find('StaticText', /Records read from Customers: 3/);
  // The name that is taken is Warehouse, so the comparison must ignore upper and lower case.
  await desktop.fill('Name of the connector', 'warehouse');
  await page.find('StaticText', 'Another connector has this name.');
  await desktop.fill('Name of the connector', 'Sales');
  // A setup that has begun is not thrown away by Escape. After Back the entries must still be
  // there, since the draft is saved from them without typing anything again.
  await page.press('Escape');
  await page.find('dialog', 'Leave the setup?');
  await page.click('button', 'Back');
  await desktop.loseNetwork();
  await page.click('button', 'Save as draft');
  await page.find('StaticText', /^Connectors need a connection/);
  // With the network back, the same button must save what the failed try left in the form.
  await desktop.control.reset();
  await page.click('button', 'Save as draft');
  await page.find('StaticText', /^Sales is saved as a draft/);
  await closeSettings();

  const drafts = `${desktop.backend.webOrigin}/connectors`;
  // A draft is activated on a web page outside the window. The value of the page's activate field
  // is cut out of its HTML and posted back as a form, the way a browser would send it.
  const [, activate = ''] = /name="activate" value="([^"]+)"/.exec(await (await fetch(drafts)).text()) ?? [];
  await fetch(drafts, { method: 'POST', body: new URLSearchParams({ activate }) });
}, 180_000);

test('a member’s agent queries and exports it with the member’s own login', async () => {
  await changeTo(/^Mara/, 'tomas');
  await page.click('button', 'Skip');
  await openConnectors(/^Tomás/);
  // The same tab, opened by a member who is not an administrator, offers no setup.
  expect(await page.findAll('button', 'Set up an OData service')).toEqual([]);
  await closeSettings();

  await chat.openNew();
  // The question is asked once. It waits while a wrong and then a right login are typed, and is
  // answered without being sent again.
  await chat.say("query Orders in Sales where Status eq 'Open'");
  await page.find('StaticText', /Sales needs your own login/);
  await typeLogin('an old password');
  await page.find('StaticText', /Sales did not accept your saved login/);
  await typeLogin(password);
  // This id is far above 2^53, up to which JavaScript numbers hold every integer. Near this size
  // they lie 512 apart, so an id that passed through a number would come out with other last
  // digits.
  expect(await chat.answer()).toContain(
    '4611686018427387005, Station Kiosk, Open, 188.5, 2026-01-05T00:00:00.000Z',
  );

  expect(await chat.ask('export Orders from Sales')).toContain('I exported all 1234 records.');
  // The file is found by an id inside it, not by a path, so the test does not fix the folder in
  // which the agent saves it.
  const saved = (await desktop.filesWith('4611686018427388234')).find((file) => file.endsWith('Orders.csv'));
  const lines = (await readFile(path.join(desktop.dataFolder, saved!), 'utf8')).trimEnd().split('\r\n');
  // One header and 1234 records make 1235 lines. Counting different lines means that a page of
  // records fetched twice in place of another would give a smaller number.
  expect([lines[0], new Set(lines).size]).toEqual(['Id,Customer,Status,Total,Created,Note', 1235]);

  const find = { call: 'search_capabilities', input: { query: 'Sales' } };
  await desktop.control.answer({ steps: [find] });
  await chat.openNew();
  await chat.ask('What is connected?');
  // The pattern cannot cross a closing brace, so the name and the status must belong to the same
  // entry.
  expect(await desktop.lastToolResult()).toMatch(/"name":"Sales"[^}]*"status":"connected"/);
  // In JSON text a line break begins with a backslash. Stopping there means that Sales must stand
  // on the line of the connected connectors itself.
  expect(JSON.stringify(await desktop.lastChatRequest())).toMatch(/Connected connectors: [^\\]*Sales/);
}, 240_000);

test('a write on an MCP server waits for approval', async () => {
  await chat.say('reserve 6 oat milk');
  expect(await chat.card()).toContain('oat milk');
  // The approval comes before the key is asked for, and the answer comes only when both are given.
  await page.click('button', /^Allow/);
  await desktop.fill('Key or token', password);
  await page.press('Enter');
  expect(await chat.answer()).toContain('There are 30 of oat milk in stock.');
}, 240_000);

test('an agent task starts with the saved login', async () => {
  await page.click('button', 'Tasks');
  await page.click('button', 'New task');
  await page.click('combobox', 'Done by');
  await page.click('option', 'Agent');
  await vi.waitFor(async () => expect(await page.findAll('listbox')).toEqual([]), PATIENCE);
  await desktop.fill('Instructions', 'stock of oat milk');
  await page.click('button', 'Create task');
  await page.click('button', 'Add a skill or connector');
  await page.click('menuitem', 'Warehouse');
  await page.find('button', 'Remove Warehouse');
  // No login is typed in this test. The agent has to use the key that was saved with the approved
  // write.
  await page.click('button', 'Start the agent');
  await page.find('StaticText', /There are 30 of oat milk in stock/);
});

test('no login stands in clear or outlasts the sign-out', async () => {
  // The file must exist here. Otherwise the search for passwords would have no saved login to
  // find, and its absence after the sign-out would mean nothing.
  expect(existsSync(credentialFile())).toBe(true);
  // The two refused passwords are looked for as well, since they too went through the form.
  expect(await desktop.filesWith(password, 'an old password', 'not the password')).toEqual([]);
  expect(desktop.output + JSON.stringify(await desktop.control.modelRequests())).not.toContain(password);
  await changeTo(/^Tomás/, 'mara');
  expect(existsSync(credentialFile())).toBe(false);
}, 240_000);

test('the administrator adds a data set and shares a login, which nobody then types', async () => {
  await openConnectors(/^Mara/);
  await page.click('button', 'Data sets: Sales');
  // The login was removed by the sign-out, so the administrator types it again to read the
  // service's data sets.
  await typeLogin(password);
  await page.click('checkbox', 'OrderLines');
  await page.click('button', 'Test and continue');
  await page.click('button', 'Update');
  await page.find('StaticText', 'Sales is updated for all members.');
  await page.press('Escape');

  await page.click('button', 'Shared login: Sales');
  await typeLogin(password);
  await page.find('StaticText', /^All members now use the shared login/);
  await page.press('Escape');
  await page.find('StaticText', 'Uses an account that your organization shares.');
  await closeSettings();

  // The changed catalogue restarts the engine just as this chat is made.
  await chat.openNew();
  // The answer comes without any login being typed in the chat, which is what sharing it promises.
  expect(await chat.ask('export OrderLines from Sales')).toContain('I exported all 250 records.');
  // A shared login leaves nothing behind on this computer: neither the file for members' own
  // logins nor the password in any other file.
  expect(existsSync(credentialFile())).toBe(false);
  expect(await desktop.filesWith(password)).toEqual([]);
}, 240_000);

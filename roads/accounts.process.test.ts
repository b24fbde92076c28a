import process from 'node:process';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { TEST_PORTS } from '../standins/backend/main.ts';
import { Desktop } from './testing/desktop.ts';

// Somebody new, in the order in which it happens. Their computer speaks German.

const EMAIL = 'ida@harbor.example';
const PASSWORD = 'Hafen-1234';
const NEW_PASSWORD = 'Leuchtturm-5678';
/**
 * The hook below gets three times this: up to two waits for the ports, and as much again for
 * creating and starting the desktop.
 */
const MAX_RUN_MS = 400_000;

let ida: Desktop;

beforeAll(async () => {
  // The language has to be set before the desktop is created, because the tests look for German
  // labels.
  process.env['LANGUAGE'] = 'de';
  process.env['LC_ALL'] = 'de_DE.UTF-8';
  // Mails lead to web pages, which the desktop knows by fixed ports. Another run on this computer may hold them now.
  const web = `http://127.0.0.1:${TEST_PORTS.web}`;
  // An answer of whatever status means that the port is taken, hence false. A failed fetch passes
  // its error to Boolean, which makes it true.
  const areFree = () => fetch(web).then(() => false, Boolean);
  const create = async () => {
    await vi.waitUntil(areFree, { timeout: MAX_RUN_MS, interval: 500 });
    return Desktop.create(undefined, { ports: TEST_PORTS });
  };
  // Two runs may find them free at the same moment.
  ida = await create().catch(create);
  await ida.start();
}, 3 * MAX_RUN_MS);
afterAll(() => ida.dispose());

/** The link in the newest mail of this kind. */
async function mailedLink(kind: 'signup' | 'recovery'): Promise<string> {
  // The backend's web origin serves the mailbox as a page. Its links are read from the raw HTML,
  // where & is written as &amp; and has to be turned back before the address can be fetched.
  const mailbox = await (await fetch(ida.backend.webOrigin)).text();
  const links = [...mailbox.matchAll(/href="([^"]+)"/g)].map(([, link = '']) =>
    link.replaceAll('&amp;', '&'),
  );
  // The first match counts as the newest, which relies on the mailbox listing new mails first.
  return links.find((link) => link.endsWith(`type=${kind}`)) ?? '';
}

test('a new account is confirmed by mail and founds an organization', async () => {
  const { page } = ida;
  await page.click('button', 'Konto erstellen');
  await ida.fill('Ihr Name', 'Ida Berg');
  await ida.fill('E-Mail', EMAIL);
  await ida.fill('Passwort', PASSWORD);
  await page.press('Enter');
  await page.find('heading', 'Prüfen Sie Ihr Postfach');
  // Fetching the link stands for the click in the mail. Nothing is done in the window itself
  // before it offers to found an organization, so it has to notice the confirmation by itself.
  expect((await fetch(await mailedLink('signup'))).status).toBe(200);
  await page.click('button', 'Organisation gründen');
  await ida.fill('Name', 'Harbor');
  await ida.fill('Website', 'harbor.example');
  await page.press('Enter');
  await page.click('button', 'Überspringen');
  // The greeting may begin with different words, so only its end is compared, which has the first
  // name alone.
  await page.find('heading', /, Ida$/);
});

test('a sign-in in the browser can be given up', async () => {
  const { page } = ida;
  await page.click('button', /Ida Berg/);
  await page.click('menuitem', 'Abmelden');
  await page.click('button', 'Im Browser fortfahren');
  // Waiting for the password field makes sure that the browser page is really open before the
  // sign-in is given up.
  await ida.outsidePage.find('textbox', 'Password');
  await page.click('button', 'Abbrechen');
  await page.find('button', 'Im Browser fortfahren');
  // Giving up is the member's own choice and must not be shown as an error.
  expect(await page.findAll('alert')).toEqual([]);
});

test('a forgotten password is replaced through the mailed link', async () => {
  const { page } = ida;
  await page.click('button', 'Passwort vergessen?');
  await ida.fill('E-Mail', EMAIL);
  await page.press('Enter');
  await page.find('StaticText', /ein Link unterwegs/);
  const body = new URLSearchParams({ password: NEW_PASSWORD });
  expect((await fetch(await mailedLink('recovery'), { method: 'POST', body })).status).toBe(200);
  await page.click('button', 'Zurück');
  // The old password has to be refused first, or the sign-in with the new one would not prove that
  // it was replaced.
  await ida.fill('Passwort', PASSWORD);
  await page.press('Enter');
  await page.find('alert');
  await ida.fill('Passwort', NEW_PASSWORD);
  await page.press('Enter');
  await page.find('button', /^Harbor/);
});

test('an organization that is opened without a connection fills itself once there is one', async () => {
  const { page } = ida;
  await ida.loseNetwork();
  await page.click('button', /^Harbor/);
  await page.find('StaticText', /^Der Dienst von Ostrel hat nicht geantwortet/);
  // After this nothing is clicked, so the content can appear only if the window tries again on its
  // own.
  await ida.control.reset();
  await page.find('StaticText', 'Heute ist nichts fällig');
});

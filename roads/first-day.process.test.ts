/*
 * Drives one running desktop application through its page and checks the results on three sides:
 * what the page shows, which calls the backend recorded, and what lies in files. The tests share
 * the single `mara` instance and are not independent: sign-in has to come first, and a test that
 * writes a comment counts on an earlier one having left the pickup task open. `control` steers the
 * backend: `fail` breaks a chosen call, and `reset` empties the record of calls and brings a lost
 * network back. Effects that arrive late are polled for, because typing and clicking do not wait
 * for the backend.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Desktop } from './testing/desktop.ts';

// One member's first day, in the order in which it happens: each step starts from what the one before left.

const PATIENCE = { timeout: 20_000 };
/**
 * Shared because two tests open this task: one for the first comment, and a later one to return to
 * it for the comments that follow.
 */
const PICKUP = /Choose the pickup day/;

let mara: Desktop;

beforeAll(async () => {
  mara = await Desktop.create();
  await mara.start();
});
afterAll(() => mara.dispose());

/**
 * Needs a task to be open already, since it only looks for the comment box. It ends with the key
 * press, so the caller has to wait for the send itself.
 */
async function write(comment: string): Promise<void> {
  await mara.page.click('textbox', 'Write a comment');
  await mara.page.type(comment);
  await mara.page.press('Enter');
}

/** How often the backend was asked to carry out this procedure, and how many commands that were. */
async function commands(procedure: string): Promise<{ readonly calls: number; readonly keys: number }> {
  const calls = (await mara.control.calls()).filter(({ path }) => path.endsWith(`/${procedure}`));
  // The distinct keys tell a repeated send from a second command: one comment sent twice under the
  // same key gives two calls and one key.
  return { calls: calls.length, keys: new Set(calls.map(({ key }) => key)).size };
}

test('a page that loads again keeps the language chosen in it', async () => {
  const { page } = mara;
  await page.click('combobox', 'Language');
  await page.click('option', 'Español');
  await page.find('combobox', 'Idioma');
  // The marker lives in the page's global object, which a reload replaces. The timer lets this
  // evaluation return before the page goes away.
  await page.evaluate('globalThis.beforeReload = true; setTimeout(() => location.reload())');
  // While the page is reloading an evaluation may reject; that counts as `true`, so polling goes
  // on until the new page answers without the marker.
  await expect
    .poll(() => page.evaluate('globalThis.beforeReload').catch(() => true), PATIENCE)
    .toBeUndefined();
  // Finding the Spanish label here proves that the choice survived. English is then restored
  // because the later steps look for English names.
  await page.click('combobox', 'Idioma');
  await page.click('option', 'English');
  await page.find('combobox', 'Language');
});

test('a member signs in and finds the work of the day', async () => {
  await mara.signInWithPassword('mara');
  await mara.page.find('heading', 'Choose an organization');
  await mara.chooseOrganization();
  await mara.page.find('heading', /, Mara$/);
  await mara.page.find('button', /Pay the import duty/);
});

test('a task is answered with a comment', async () => {
  await mara.page.click('button', 'Tasks');
  await mara.page.click('button', PICKUP);
  await write('The forwarder has confirmed Thursday.');
  await mara.page.find('StaticText', 'The forwarder has confirmed Thursday.');
  // The text in the page alone does not prove a send, so the backend's record is asked too.
  await expect.poll(() => commands('finalize_task_comment'), PATIENCE).toEqual({ calls: 1, keys: 1 });
});

/** What stands in a stage of the board. */
function stage(name: string): Promise<unknown> {
  // Gives undefined when no section starts with the name, and the polling callers then simply try
  // again.
  return mara.page.evaluate(
    `[...document.querySelectorAll('section')].map((section) => section.innerText)
      .find((text) => text.startsWith('${name}'))`,
  );
}

test('a supplier moves on, a template gets another instruction, and a project a new brief', async () => {
  const { page } = mara;
  await page.click('button', 'Monitor');
  await page.click('button', 'Actions for Finca La Palma');
  await page.click('menuitem', 'Documents');
  await page.click('button', 'Move');
  await expect.poll(() => stage('Documents'), PATIENCE).toContain('Finca La Palma');

  await page.click('button', 'Workflow templates');
  await page.click('button', /^Seasonal blend/);
  await page.click('button', /^Choose the coffees/);
  await page.click('textbox', 'Instructions');
  // Moves to the end of the text, so that the sentence is appended; the last test expects it at
  // the very end.
  await page.press('Control+End');
  await page.type(' Ask the roastery first.');
  await page.find('StaticText', 'Saved');

  await page.click('button', 'Project settings');
  await page.click('textbox', 'What the project is for');
  await page.press('Control+End');
  await page.type(' Two a year.');
  await page.click('button', 'Save');
  // Back to the pickup task, because the next test writes its comment without navigating.
  await page.click('button', 'Tasks');
  await page.click('button', PICKUP);
});

test('a comment whose answer got lost is sent again, and saved once', async () => {
  // Without this the first comment would still be counted, and the retry below would show three
  // calls and two keys.
  await mara.control.reset();
  // The connection closes after the call was carried out: the comment is saved, but the
  // application cannot know it and has to send again.
  await mara.control.fail({
    path: '/rest/v1/rpc/finalize_task_comment',
    action: { kind: 'close', when: 'after' },
  });
  await write('Booked for nine.');
  await expect.poll(() => commands('finalize_task_comment'), PATIENCE).toEqual({ calls: 2, keys: 1 });
  await expect.poll(() => mara.page.findAll('button', 'Change it'), PATIENCE).toEqual([]);
  // Fails for none as well as for two, so it catches a lost comment and a doubled one.
  await expect.poll(() => mara.page.findAll('StaticText', 'Booked for nine.'), PATIENCE).toHaveLength(1);
});

test('without a network the work stays in sight, and what could not be sent is not lost', async () => {
  await mara.loseNetwork();
  await write('I will call them.');
  await mara.page.find('StaticText', /^Sent as soon as the connection is back/);
  await mara.page.find('button', /Pay the import duty/);
  // Brings the network back with an empty record, so the one call counted below is the comment
  // that had been waiting.
  await mara.control.reset();
  await expect.poll(() => commands('finalize_task_comment'), PATIENCE).toEqual({ calls: 1, keys: 1 });
});

test('a second start brings the first window to the front', async () => {
  expect(await mara.startAgain()).toBe(0);
  // The logs are the first one's: what two processes write there loses lines.
  expect(new Set(mara.output.match(/"runId":"[^"]+"/g)).size).toBe(1);
});

test('after a kill and a start without a network, the work is back as soon as the network is', async () => {
  await mara.kill();
  // Comes before the start, so that the application has no network from its first moment.
  await mara.loseNetwork();
  await mara.start();
  await mara.page.find('heading', 'Ostrel cannot be reached');
  // Nothing is clicked after this: the page has to recover by itself.
  await mara.control.reset();
  // The session waits a little longer after each failure.
  const work = () => mara.page.findAll('button', /Pay the import duty/);
  await expect.poll(work, { timeout: 45_000 }).toHaveLength(1);
});

test('everything that was done is still there', async () => {
  const { page } = mara;
  await page.click('button', 'Monitor');
  // The move was made before the kill, so finding it here shows that it outlived the process.
  await expect.poll(() => stage('Documents'), PATIENCE).toContain('Finca La Palma');
  await page.click('button', 'Workflow templates');
  await page.click('button', /^Seasonal blend/);
  await page.click('button', /^Choose the coffees/);
  await page.find('StaticText', /Ask the roastery first\.$/);
  await page.click('button', 'Project settings');
  await page.find('StaticText', /Two a year\.$/);
});

test('whoever signs out leaves nothing behind, and no secret was ever written down', async () => {
  const { page, backend } = mara;
  // What the search must find as long as the member is there.
  expect(await mara.filesWith('Pay the import duty')).not.toEqual([]);
  await page.click('button', /Mara Lindqvist/);
  await page.click('menuitem', 'Sign out');
  await page.find('button', 'Sign in');
  // Means something only because the same search found files before the sign-out.
  expect(await mara.filesWith('Pay the import duty')).toEqual([]);
  expect(await mara.filesWith(backend.password ?? '', 'eyJ', 'code_verifier')).toEqual([]);
});

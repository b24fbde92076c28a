// An automation from the chat in which it is set up to the colleague's computer that runs it.
// Each test goes on where the last one ended.
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Desktop as BackendClient } from '../standins/backend/testing/desktop.ts';
import { expectAccessible } from './testing/accessibility.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

/**
 * The limit for the setup and for each whole test; `PATIENCE` below bounds a single wait within
 * it.
 */
const SLOW = { timeout: 240_000 };
const PATIENCE = { timeout: 40_000 };
/**
 * Also pasted into a pattern of chat words, a backend filter and a quoted page selector, so a
 * quotation mark in it would break the tests.
 */
const TITLE = 'Read a new offer';

let mara: Desktop;
let tomas: Desktop;
let chat: ChatScreen;
let folder: string;

/**
 * Reads the rendered text of the whole page, so a match may come from any part of it.
 */
const shows = ({ page }: Desktop, text: RegExp) =>
  expect.poll(() => page.evaluate('document.body.innerText'), PATIENCE).toMatch(text);
/**
 * Takes a list of inputs, since some operations want a second argument, and strips both wrappers
 * from the answer. Callers get the bare value, or undefined if the operation failed without one.
 */
const ask = ({ page }: Desktop, operation: string, ...input: unknown[]): Promise<any> =>
  page.evaluate(
    `ostrelDesktop.product['${operation}'](...${JSON.stringify(input)}).then(({ value }) => value.value)`,
  );
/**
 * Undefined until the project is known on that desktop, which a test can poll for.
 */
const harvest = async (desktop: Desktop) =>
  (await ask(desktop, 'projects.list', {})).find(({ name }: any) => name === 'Harvest');

/**
 * Matches the start of the name, so "Allow" and "Allow once" fit, but "Always allow" does not.
 */
async function allow(): Promise<void> {
  await mara.page.click('button', /^Allow/);
}

beforeAll(async () => {
  mara = await Desktop.create();
  // Both members get the notes connector, because the check first runs for one of them and is
  // later handed to the other.
  for (const person of ['mara', 'tomas']) {
    const { organizationId, email } = mara.memberOf(person);
    await mara.control.change({ change: 'connect_connector', organizationId, email, connector: 'notes' });
  }
  tomas = await Desktop.create(mara);
  await mara.startAs('mara');
  await tomas.startAs('tomas');
  chat = new ChatScreen(mara.page);
  folder = path.join(mara.homeFolder, 'Harvest');
  await mkdir(folder, { recursive: true });
  await writeFile(path.join(folder, 'plan.txt'), 'Order in May.');
  await mara.createProject(folder);
  await mara.page.find('heading', 'Harvest');
  // The revision is read after the project exists, because the change of members names the one it
  // expects.
  const { id: projectId, revision: expectedRevision } = await harvest(mara);
  const member = { userId: mara.memberOf('tomas').id, role: 'editor', handover: null };
  await ask(
    mara,
    'projects.execute',
    { command: { kind: 'set_member', projectId, expectedRevision, ...member } },
    crypto.randomUUID(),
  );
  await mara.page.click('button', 'Files');
  // Opened from inside the project, so that the agent works in its folder and a script can read
  // plan.txt there.
  await mara.page.click('button', 'New chat');
  await mara.page.find('combobox', 'Model');
}, SLOW.timeout);
afterAll(async () => {
  // When the setup fails early, a desktop may never have been assigned. The optional calls keep
  // that first error from being hidden by another.
  await tomas?.dispose();
  await mara?.dispose();
});

test('an agent sets up an automation with a check, and the member sees what she allows', SLOW, async () => {
  await chat.say(`watch notes with ${TITLE}`);
  expect(await chat.card()).toMatch(
    /Runs for\s+You\s+The check can read\s+Notes\n.*\s+The check can change\s+Nothing/,
  );
  // The same card again: what it may touch is checked first, then when it runs and what happens on
  // failure.
  expect(await chat.card()).toMatch(
    /Schedule\s+Every hour[^]*once for all new items\s+If the check fails\s+Nothing/,
  );
  await expectAccessible(mara.page);
  await allow();
  expect(await chat.answer()).toContain('a check looks for new notes');

  await chat.say(`let Tomás run ${TITLE}`);
  // Waits for the second card by its own text before reading it, so the card of the previous
  // request cannot be taken for it.
  await shows(mara, /Title\s+Read a new offer\s+Template\s+Read a new offer/);
  expect(await chat.card()).toMatch(/Runs for\s+Tomás Vidal\s+It runs only after their approval/);
  await allow();
  expect(await chat.answer()).toContain('runs it from now on');
});

test(
  'a script reads files, calls connector and product tools, and asks where a direct call would',
  SLOW,
  async () => {
    // Values flow from one call to the next: the text of plan.txt becomes the task's title, and
    // the title of the found note becomes the reason for skipping that task. The `catch` turns a
    // refusal into a returned value, so the script still ends normally.
    const code = `const { text } = await readFile({ path: 'plan.txt' });
    const { notes } = await tools.notes_search({ query: 'prices' });
    const { data } = await tools.ostrel_tasks_create({ definition: { title: text } });
    const skip = { task_id: data.task.task_id, expected_revision: data.task.revision, reason: notes[0].title };
    const refusal = await tools.ostrel_tasks_skip(skip).catch((error) => error.message);
    return [text, notes[0].title, refusal]`;
    // The script is flattened to one line for the chat. That works because its statements end in
    // semicolons and it has no line comments.
    await chat.say(`script ${code.replaceAll(/\s+/g, ' ')}`);
    // The card shows values that the script worked out while running, not the names of its
    // variables.
    expect(await chat.card()).toMatch(/Skip task[^]*Order in May[^]*Supplier prices/);
    // A request from within a script offers no lasting permission.
    expect(await mara.page.findAll('button', /Always/)).toEqual([]);
    await mara.page.click('button', 'Refuse');
    // All three returned values appear, so the calls before the refusal kept their results.
    expect(await chat.answer()).toMatch(/Order in May.*Supplier prices.*permission was denied/);
    await expectAccessible(mara.page);
  },
);

test('a script uses the browser once the member allows it', SLOW, async () => {
  // Source text that is pasted into the script below. The tab id returned by `open` is what the
  // snapshot is taken of.
  const open = `tools.browser({ kind: 'open', url: 'http://shop.test/order' })`;
  await chat.say(
    `script const { tabId } = await ${open}; return (await tools.browser({ kind: 'snapshot', tabId })).title`,
  );
  expect(await chat.card()).toContain('Let the agent use the browser?');
  await allow();
  expect(await chat.answer()).toContain('The script returned "Order"');
});

test(
  'the colleague reviews and approves it; at its time the check calls his connector and his agent runs',
  SLOW,
  async () => {
    // The colleague was added on the other desktop, so his data is refreshed before the project is
    // looked for.
    await ask(tomas, 'system.refreshProductData', {});
    await expect.poll(() => harvest(tomas), PATIENCE).toBeDefined();
    // His current project stays the one that he worked in.
    await tomas.page.click('button', 'Projects');
    await tomas.page.click('button', 'Harvest');
    await tomas.page.find('heading', 'Harvest');
    await tomas.page.click('button', 'Files');
    // The project is shared, but its folder has to be linked on each computer. The listed plan.txt
    // shows that the link is in place.
    await tomas.page.click('button', 'Link folder');
    await tomas.page.click('button', 'Use this folder');
    await shows(tomas, /plan\.txt/);

    await mara.page.evaluate(`document.querySelector('[role=group][aria-label="${TITLE}"] button').click()`);
    await shows(mara, /Waits for the approval of Tomás/);
    await mara.page.click('button', `Change schedule: ${TITLE}`);
    await mara.page.click('textbox', 'Cron expression');
    // Selects the old expression, so that typing replaces it instead of adding to it.
    await mara.page.press('Control+a');
    // Every minute is below the smallest allowed gap, and the form must say so.
    await mara.page.type('* * * * *');
    await shows(mara, /at least 15 minutes/);
    await mara.page.press('Control+a');
    await mara.page.type('0 5 * * 0-6');
    await shows(mara, /Next runs/);
    await expectAccessible(mara.page);
    await mara.page.press('Control+a');
    // Rounds down to a full minute after adding 70 seconds. At 10:00:20 this gives 10:01:00, 40
    // seconds ahead; at 10:00:49 also 10:01:00, only 11 seconds ahead. The lead is thus between
    // about 10 and 70 seconds.
    const runAt = new Date(Date.now() + 70_000).setSeconds(0, 0);
    // Runs once an hour at that minute, which respects the 15 minute rule.
    await mara.page.type(`${new Date(runAt).getMinutes()} * * * 0-6`);
    await mara.page.press('Enter');
    await shows(mara, /Custom: /);

    await tomas.page.click('button', /^Automations 1/);
    await shows(tomas, /Mara Lindqvist set up an automation that runs on your computer/);
    await expectAccessible(tomas.page);
    await tomas.page.click('button', /^Pending/);
    await tomas.page.click('button', `Look at it: ${TITLE}`);
    await shows(tomas, /Custom: [^]*sum up its prices[^]*The check can read\s+Notes/);
    await expectAccessible(tomas.page);
    // On a slow machine its time has passed by now, or would pass before the click.
    if (runAt - Date.now() < 15_000) await tomas.page.click('checkbox');
    await tomas.page.click('button', 'Approve');

    const backend = await BackendClient.signedIn(mara.backend, 'tomas');
    const started = () =>
      backend.rows('tasks', { select: 'owner_id,status,instructions', title: `eq.${TITLE}` });
    // The exact list demands one task, owned by the colleague. The note's title in its
    // instructions shows that what the check found was passed on to the agent.
    await expect.poll(started, { timeout: 150_000, interval: 500 }).toEqual([
      {
        owner_id: mara.memberOf('tomas').id,
        status: 'completed',
        instructions: expect.stringContaining('Supplier prices'),
      },
    ]);
    await tomas.page.click('button', /^Automations/);
    await tomas.page.click('button', `Look at it: ${TITLE}`);
    await shows(tomas, /started work/);
  },
);

test(
  'a manager makes an automation in the form, hands it to each member, switches it off and deletes it',
  SLOW,
  async () => {
    const { page } = mara;
    // Source text that finds the row anew on every use, so it stays valid when the table is drawn
    // again.
    const row = `[...document.querySelectorAll('tbody tr')].find((row) => row.innerText.includes('Weekly stock check'))`;
    // A missing row reads as "gone", which lets the deletion be awaited like any other text.
    const rowText = () => page.evaluate(`${row}?.innerText ?? 'gone'`);
    const choose = async (item: string) => {
      // A dialog that closes takes the focus to the control that has opened it.
      await expect.poll(() => page.findAll('dialog'), PATIENCE).toEqual([]);
      // The menu is opened from the keyboard: the row's menu button gets the focus, and Enter
      // opens it.
      await page.evaluate(`${row}.querySelector('[aria-haspopup]').focus()`);
      await page.press('Enter');
      await page.click('menuitem', item);
    };
    await page.click('button', 'New automation');
    await page.click('combobox', 'Template');
    await page.click('option', 'Weekly stock check');
    // The list that has just closed lay over this button.
    await page.click('combobox', 'Schedule');
    await page.click('option', 'On days of the week');
    // Adds Friday to a Monday that is already chosen, as the expected "Mon and Fri" below shows.
    await page.click('button', 'Fri');
    await expectAccessible(mara.page);
    await page.click('button', 'Save');
    await expect.poll(rowText, PATIENCE).toMatch(/Every Mon and Fri at 0?9:00[^]*On/);
    await choose('Choose who it runs for');
    await page.click('combobox', 'Runs for');
    await page.click('option', /^Each member/);
    await page.click('button', 'Save');
    // Handing it to each member makes it wait for the colleague's approval again, though the
    // manager made it herself.
    await expect.poll(rowText, PATIENCE).toMatch(/Each member[^]*Waits for the approval of Tomás/);
    await choose('Switch off');
    await expect.poll(rowText, PATIENCE).toMatch(/Off/);
    await choose('Delete');
    // The menu item only opens a question; this button confirms it.
    await page.click('button', 'Delete');
    await expect.poll(rowText, PATIENCE).toBe('gone');
  },
);

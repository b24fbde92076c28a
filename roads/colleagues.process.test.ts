/*
 * Two apps on one backend, each with its own member, change the same board items and tasks, and
 * one member is suspended at the end. Nearly all steps depend on who acts first: both runs an
 * action in the two windows at once, while the other tests put one member's saving between the
 * other's typing and leaving the field. Mara's control also counts the backend's calls and changes
 * memberships. The tests share the two windows and run in order.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

// Two members at work on the same things, each in a window of their own.

const PATIENCE = { timeout: 20_000 };
/** A window that gets the focus refreshes at most every ten seconds; the runtime by itself only once a minute. */
const NEWS = { timeout: 25_000 };

let mara: Desktop;
let jonas: Desktop;
/**
 * Starts the action in both windows without waiting in between. The results come in the order
 * Mara, Jonas, whoever was faster.
 */
const both = <Answer>(act: (member: Desktop) => Promise<Answer>): Promise<readonly Answer[]> =>
  Promise.all([mara, jonas].map(act));

beforeAll(async () => {
  mara = await Desktop.create();
  // Jonas is made from Mara's desktop and shares her backend, so she has to exist first and is
  // disposed of last.
  jonas = await Desktop.create(mara);
  await Promise.all([mara.startAs('mara'), jonas.startAs('jonas')]);
});
afterAll(async () => {
  await jonas.dispose();
  await mara.dispose();
});

/** Writes over the text of a field and leaves it. */
async function fill(member: Desktop, field: string, text: string): Promise<void> {
  await member.fill(field, text);
  // Leaving the field is what saves it. A test that wants unsaved text calls the member's own fill
  // instead.
  await member.page.press('Tab');
}

/** How many changes of items the backend was asked for. */
const boardChanges = async () =>
  (await mara.control.calls()).filter((call) => call.key && call.path.endsWith('/workflow_board_request'))
    .length;

/**
 * Gives the first line of the section that contains the item, which is the name of its stage, or
 * undefined if no section has it. The item goes into the script between single quotes, so it may
 * not contain one.
 */
function stageOf({ page }: Desktop, item: string): Promise<unknown> {
  return page.evaluate(
    `[...document.querySelectorAll('section')].map((section) => section.innerText)
      .find((text) => text.includes('${item}'))?.split('\\n')[0]`,
  );
}

test('an item that two move at once goes one way, and whoever was later is told', async () => {
  await both(({ page }) => page.click('button', 'Monitor'));
  await both(({ page }) => page.click('button', 'Actions for Finca La Palma'));
  await Promise.all([mara.page.click('menuitem', 'Documents'), jonas.page.click('menuitem', 'Tasting')]);
  await both(({ page }) => page.click('button', 'Move'));
  const told = () => both(({ page }) => page.findAll('StaticText', /“Finca La Palma” was not moved/));
  // The notices of both windows are counted together: exactly one member is told, and it does not
  // matter which.
  await expect.poll(async () => (await told()).flat().length, PATIENCE).toBe(1);
  const stages = async () => (await both((member) => stageOf(member, 'Finca La Palma'))).join();
  // Either move may win, but both windows must agree on it. A mixed pair such as
  // "Documents,Tasting" keeps the poll waiting until the slower window has caught up.
  await expect.poll(stages, PATIENCE).toMatch(/^(?:Documents,Documents|Tasting,Tasting)$/);
});

test('of two values for one field both are shown to whoever was later', async () => {
  await both(({ page }) => page.click('button', 'Altura'));
  await both(({ page }) => page.find('textbox', 'Bags'));
  // Jonas begins first: what Mara saves may be fetched for him at any moment.
  await jonas.fill('Bags', '75');
  const before = await boardChanges();
  await fill(mara, 'Origin', 'Colombia, Huila');
  await fill(mara, 'Bags', '60');
  // Both of Mara's changes, Origin and Bags, must have reached the backend before Jonas leaves his
  // field. Otherwise he might be the earlier one, and she would get the notice.
  await expect.poll(boardChanges, PATIENCE).toBe(before + 2);
  await jonas.page.press('Tab');
  await jonas.page.find('StaticText', /Somebody else changed this to “60”/);
  await jonas.page.click('button', 'Keep mine');
  await expect.poll(() => jonas.page.findAll('button', 'Keep mine'), PATIENCE).toEqual([]);
  await both(({ page }) => page.click('button', 'Close'));
});

test('a task that one works on changes in front of the other', async () => {
  await both(({ page }) => page.click('button', 'Tasks'));
  await both(({ page }) => page.click('button', /Pay the import duty/));
  // Jonas begins to write; what Mara writes meanwhile must not be lost to him.
  await jonas.page.click('textbox', 'Description');
  await jonas.page.type('Ask Priya');
  await fill(mara, 'Description', 'Reference 118/26');
  await mara.page.click('textbox', 'Write a comment');
  await mara.page.type('Paid at noon.');
  await mara.page.press('Enter');
  const comments = async () => {
    // Tells the page that its window got the focus, which makes it look for news. It is repeated
    // with each poll, because a single one may fall into the pause between two refreshes.
    await jonas.page.evaluate("dispatchEvent(new Event('focus'))");
    return jonas.page.findAll('StaticText', 'Paid at noon.');
  };
  await expect.poll(comments, NEWS).toHaveLength(1);
  // Goes on in the same field after the refresh has come in: his unsaved text and the focus must
  // have survived it.
  await jonas.page.type(' first.');
  await jonas.page.press('Tab');
  await jonas.page.find('StaticText', /Somebody else changed this to “Reference 118\/26”/);
  await jonas.page.click('button', 'Take theirs');
  await jonas.page.find('StaticText', 'Reference 118/26');
});

test('a member who is suspended is told soon, and neither data nor running work stays behind', async () => {
  const { id: userId, organizationId } = jonas.memberOf('jonas');
  // Matches the process itself and not the shell, whose command line is longer. The pipe in the
  // message makes the shell start "sleep" as a process below it, so ending only the shell would
  // not be enough.
  const runsCommand = async () => (await jonas.processes()).some(({ command }) => command === 'sleep 600');
  const chat = new ChatScreen(jonas.page);
  await chat.openNew();
  await chat.say('run sleep 600 | cat');
  await expect.poll(runsCommand, PATIENCE).toBe(true);
  // Shows that the data is on his disk before the suspension. Without this the empty result later
  // would prove nothing.
  expect(await jonas.filesWith('Pay the import duty')).not.toEqual([]);
  await mara.control.change({ change: 'suspend_member', organizationId, userId, suspended: true });
  const told = () => jonas.page.findAll('heading', 'Your access to this organization has ended');
  // Waits longer than the other checks, because nothing gives his window the focus here and the
  // runtime has to notice by itself.
  await expect.poll(told, { timeout: 60_000 }).toHaveLength(1);
  await expect.poll(runsCommand, PATIENCE).toBe(false);
  await expect.poll(() => jonas.filesWith('Pay the import duty'), PATIENCE).toEqual([]);
  await jonas.page.click('button', 'Try again');
  await jonas.page.find('button', 'Create an organization');
  await mara.control.change({ change: 'suspend_member', organizationId, userId, suspended: false });
  // Once the suspension is lifted, the organization comes back without another click.
  await jonas.page.find('button', /Northfold/);
});

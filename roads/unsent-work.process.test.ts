/*
 * Four tests share one signed-in desktop, cut its network, kill it or break its sign-in, and then
 * read the fields back. They must run in order: the title typed in the first test is still the new
 * task's draft in the last one. Text is typed and read through the page, while the control side
 * resets the backend, makes it fail and lists its calls.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Desktop } from './testing/desktop.ts';

// What becomes of a member's work when replies, the network or the runtime fail under it.

const TASK = /Book the train/;

let mara: Desktop;

beforeAll(async () => {
  mara = await Desktop.signedIn('mara');
});
afterAll(() => mara.dispose());

/**
 * Runs inside the page. An aria-label wins over the text of the field's first label, and the
 * result is undefined when no field matches. The label is placed between single quotes as it is,
 * so it must contain none.
 */
const valueOf = (label: string) =>
  mara.page.evaluate(`[...document.querySelectorAll('input, textarea')]
    .find((field) => (field.ariaLabel ?? field.labels[0]?.textContent) === '${label}')?.value`);

test('an outage shows at once, and what was typed during it survives a crash', async () => {
  const { page, control } = mara;
  await page.click('button', 'Tasks');
  await page.click('button', TASK);
  await page.click('textbox', 'Write a comment');
  await mara.loseNetwork();
  await page.type('Written offline');
  await page.press('Enter');
  await page.find('StaticText', /^Offline\./);
  await page.type('Half a thought');
  await page.click('button', 'New task');
  await page.click('textbox', 'Title');
  await page.type('Pack the samples');
  // The text typed last must have reached a file before the kill, or the test would depend on
  // timing.
  await expect.poll(() => mara.filesWith('Pack the samples')).not.toEqual([]);

  await mara.kill();
  // Ends the outage before the restart, so the comment written offline can go out.
  await control.reset();
  await mara.start();
  await page.click('button', 'Tasks');
  await page.click('button', TASK);
  await expect.poll(() => valueOf('Write a comment')).toBe('Half a thought');
  // One comment: the one sent offline is there once, and the half-written one has not been sent
  // along with it.
  await page.find('heading', /^Comments\s*1$/);
  await page.click('button', 'Close');
  await page.click('button', 'New task');
  await expect.poll(() => valueOf('Title')).toBe('Pack the samples');
  await page.click('button', 'Cancel');
});

test('a field that had the focus and the form of a template survive a crash', async () => {
  const { page } = mara;
  // Used before and after the crash, so that both visits reach the same form by the same path.
  const openForm = async () => {
    await page.click('button', 'Task templates');
    await page.click('button', /^Answer a complaint/);
    await page.click('button', 'Make a task');
  };
  await openForm();
  await page.click('textbox', 'Customer');
  await page.type('Brightwater');
  await page.click('button', 'Cancel');
  await page.click('button', 'Tasks');
  await page.click('button', TASK);
  await page.click('textbox', 'Description');
  await page.type('A seat by the window');
  // Nothing is clicked after typing, so the field still has the focus when the text must be found
  // on disk.
  await expect.poll(() => mara.filesWith('A seat by the window')).not.toEqual([]);

  await mara.kill();
  await mara.start();
  await page.click('button', 'Tasks');
  await page.click('button', TASK);
  await page.click('button', 'Save');
  // The recovered text counts as an unsaved change, and saving must settle it: the Discard button
  // goes away while the text stays.
  await expect.poll(() => page.findAll('button', 'Discard')).toEqual([]);
  expect(await valueOf('Description')).toBe('A seat by the window');
  await page.click('button', 'Close');
  await openForm();
  await expect.poll(() => valueOf('Customer')).toBe('Brightwater');
  await page.click('button', 'Cancel');
});

test('a change of a project that is tried again keeps its command id', async () => {
  const { page, control } = mara;
  await page.click('button', 'Project settings');
  await page.click('textbox', 'Name');
  await page.type(' 2');
  await control.reset();
  await mara.loseNetwork();
  await page.click('button', 'Save');
  await page.find('alert');
  // Gathers the command ids of the project updates that reached the control side; calls without a
  // key are dropped.
  const keys = async () =>
    (await control.calls())
      .filter((call) => call.path.endsWith('/update_project_command'))
      .flatMap(({ key }) => key ?? []);
  // The default is evaluated only when the list is empty, so the test fails here if no attempt was
  // seen.
  const [first = expect.unreachable()] = await keys();

  await control.reset();
  await page.click('button', 'Refresh');
  await page.find('StaticText', 'Everything is up to date.');
  await page.click('button', 'Save');
  await expect.poll(() => page.findAll('alert')).toEqual([]);
  // A set, because the number of attempts is left open. Two tries with the same id pass, while a
  // single try under a new id fails.
  await expect.poll(async () => new Set(await keys())).toEqual(new Set([first]));
});

test('an action that waits for the sign-in says so, and can be cancelled', async () => {
  const { page, control } = mara;
  await page.click('button', 'Tasks');
  await page.click('button', 'New task');
  // Opening a view refreshes; if that met the expired token first, the window would be offline before the click.
  let seen = -1;
  // The left side is read before the await and the assignment, so this compares the previous count
  // with the new one. Counts of 12, 15 and 15 give false, false and true; the start at -1 keeps
  // the first look from passing.
  const isQuiet = async () => seen === (seen = (await control.calls()).length);
  await expect.poll(isQuiet, { interval: 700 }).toBe(true);
  // The failure is in place before the clock jumps two hours ahead, so a token renewal caused by
  // the jump already meets a closed connection.
  await control.fail({ path: '/auth/v1/token*', times: 1_000, action: { kind: 'close', when: 'before' } });
  await control.change({ change: 'shift_clock', milliseconds: 7_200_000 });
  await page.click('button', 'Create task');
  await page.find('button', 'Cancel waiting');
  // A read of the window's own may begin to wait for the sign-in a moment later, and show the button again.
  await page.evaluate(`new MutationObserver(() => {
    globalThis.hasStopped ||= !document.body.innerText.includes('Cancel waiting');
  }).observe(document.body, { childList: true, subtree: true })`);
  await page.click('button', 'Cancel waiting');
  // Well before the wait would have timed out.
  await page.find('StaticText', /^Ostrel’s service did not answer/);
  expect(await valueOf('Title')).toBe('Pack the samples');
  // The flag stays true once set, so a button that comes back later does not undo the proof that
  // the wait had stopped.
  await expect.poll(() => page.evaluate('globalThis.hasStopped')).toBe(true);
});

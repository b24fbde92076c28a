// A member builds a template on its canvas with the mouse and the keyboard, and finds it so after a restart.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Desktop } from './testing/desktop.ts';

const eventually = (read: () => unknown) => expect.poll(read, { timeout: 20_000 });
/**
 * Each pattern is anchored at the start only, so a button's name may go on after the task's title.
 */
const [CHOOSE, ROAST, LABEL, CUP] = [
  /^Choose the coffees/,
  /^Roast three/,
  /^Write the label/,
  /^Cup and decide/,
];
/**
 * The tests share this template and run in order. It has 5 lines at first and 6 from the end of
 * the first test on, and the later counts build on that.
 */
let mara: Desktop;

beforeAll(async () => {
  mara = await Desktop.signedIn('mara');
  await openTemplate();
});
afterAll(() => mara.dispose());

async function openTemplate(): Promise<void> {
  await mara.page.click('button', 'Workflow templates');
  await mara.page.click('button', /^Seasonal blend/);
}

const at = (task: RegExp) => mara.page.locate('button', task);
const lines = () => mara.page.evaluate("document.querySelectorAll('[data-line]').length");

/**
 * A new line is drawn from the middle of the task's lower edge, so a drag from here connects while
 * a drag from the task itself moves it.
 */
async function handleOf(task: RegExp) {
  const { x, bottom } = await at(task);
  return { x, y: bottom };
}

/** How far one task stands right of and below another. */
async function offset(task: RegExp, from: RegExp) {
  const [one, other] = [await at(task), await at(from)];
  return { x: one.x - other.x, y: one.y - other.y };
}

test('tasks are dragged and connected, and a circle is refused', async () => {
  const { page } = mara;
  const start = await at(LABEL);
  const before = await offset(LABEL, CHOOSE);
  await page.drag(start, { x: start.x + 80, y: start.y + 40 });
  const after = await offset(LABEL, CHOOSE);
  // The offset should grow by 80 and 40, give or take 12 pixels in all. From (0, 200) to (84, 232)
  // the error is (4, -8), about 8.9, which passes.
  expect(Math.hypot(after.x - before.x - 80, after.y - before.y - 40)).toBeLessThan(12);
  // A click on a task opens its fields; a drag must not.
  expect(await page.findAll('textbox', 'Instructions')).toEqual([]);

  // Choose already leads to Cup, so this line would close a circle and the count stays at 5.
  await page.drag(await handleOf(CUP), await at(CHOOSE));
  expect(await lines()).toBe(5);
  await page.drag(await handleOf(ROAST), await at(LABEL));
  await eventually(lines).toBe(6);

  // Quitting before this could lose the last change, and the comparison after the restart allows
  // no tolerance.
  await page.find('StaticText', 'Saved');
  await mara.quit();
  await mara.start();
  await openTemplate();
  expect(await offset(LABEL, CHOOSE)).toEqual(after);
  expect(await lines()).toBe(6);
});

test('a task that was deleted and saved comes back with its text and its lines', async () => {
  const { page } = mara;
  await page.click('button', LABEL);
  await page.press('Delete');
  await eventually(() => page.findAll('button', LABEL)).toEqual([]);
  await page.find('StaticText', 'Saved');
  await page.press('Control+z');
  // Once this button is gone, the click on "Undo" further down can only meet the one that belongs
  // to the second removal.
  await eventually(() => page.findAll('button', 'Undo')).toEqual([]);
  await page.click('button', LABEL);
  await page.find('StaticText', /^Origin, taste, roast date/);
  await page.click('button', 'Remove the task');
  await page.click('button', 'Undo');
  await eventually(lines).toBe(6);
  await page.find('StaticText', 'Saved');
});

test('a line is chosen and deleted, and a variable is deleted as a whole', async () => {
  const { page } = mara;
  const { x, bottom } = await at(CUP);
  // A point 16 pixels below the task, on the line that leaves it. Dragging from there to the same
  // point is a click at bare coordinates.
  const line = { x, y: bottom + 16 };
  await page.drag(line, line);
  await page.press('Delete');
  await eventually(lines).toBe(5);
  await page.press('Control+z');
  await eventually(lines).toBe(6);

  await page.click('button', CUP);
  await page.click('textbox', 'Instructions');
  await page.type('Cup {{blend}}{{lot}}');
  // One key press takes the whole of {{lot}}, not just its last brace.
  await page.press('Backspace');
  expect(await page.evaluate('document.activeElement.value')).toBe('Cup {{blend}}');
  await page.press('Escape');
  // Escape hands the focus back to the task on the canvas.
  await eventually(() => page.evaluate('document.activeElement.title')).toMatch(CUP);
});

test('on a board a task is dragged into another stage, and a new item is asked for its name once', async () => {
  const { page } = mara;
  await page.click('button', 'Use stages');
  await page.find('dialog');
  await page.press('Tab');
  await page.press('Enter');
  await page.find('button', 'In progress');
  await page.click('button', 'Fit');
  // Located after "Fit", which changes where everything stands on the screen.
  const done = await page.locate('button', 'Done');
  await page.drag(await at(CUP), { x: done.x, y: done.y + 80 });
  // The sideways distance between the task and the heading of the stage: near 0 inside its column,
  // over 100 once the arrow key has moved it to the next one.
  const fromDone = async () => Math.abs((await offset(CUP, /^Done$/)).x);
  await eventually(fromDone).toBeLessThan(40);
  await page.press('Shift+ArrowLeft');
  await eventually(fromDone).toBeGreaterThan(100);
  await page.find('StaticText', 'Saved');

  await page.click('button', 'Add a task to “Done”');
  await page.type('Tell the shops');
  await page.click('button', 'Add an outcome');
  // The new outcome's name is selected, so typing would replace it.
  await eventually(() => page.evaluate('getSelection().toString()')).toBe('No');
  await page.click('button', 'Add a task to “Done”');
  // With an outcome in the stage, adding a task first asks what it should follow.
  await page.click('menuitem', 'No');
  await page.type('Ask again');
  await page.find('button', /^Ask again/);
  await page.find('StaticText', 'Saved');

  await page.click('button', 'Start a workflow');
  await page.find('textbox', 'Name');
  // The exact list shows that the name is asked for once, next to the template's one variable.
  expect((await page.findAll('textbox')).map(({ name }) => name)).toEqual(['Name', 'Blend']);
  // Typed without a click, which works only while the form puts the focus on its first field.
  await page.type('Winter');
  await page.press('Tab');
  await page.type('Solstice');
  await page.press('Enter');
  await eventually(() => page.findAll('textbox', 'Blend')).toEqual([]);
  await page.find('StaticText', 'Winter');
});

// The cloud creates something, but its answer gets lost. The member improves the text before the next try, and it is not
// created twice.
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Desktop } from './testing/desktop.ts';

/**
 * One desktop serves all tests, so each uses names of its own and the pages left by the test
 * before.
 */
let mara: Desktop;

beforeAll(async () => {
  mara = await Desktop.signedIn('mara');
});
afterAll(() => mara.dispose());

async function loseAnswer(procedure: string): Promise<void> {
  await mara.control.reset();
  // The connection closes after the cloud has done its work, so the thing exists while the app
  // cannot know it. With a failure before the work, a plain second try would create nothing twice.
  await mara.control.fail({ path: `/rest/v1/rpc/${procedure}`, action: { kind: 'close', when: 'after' } });
}

/** Presses the button, is told that nobody answered, and presses it again with another text. */
async function tryTwice(button: string, field: string, later: string): Promise<void> {
  await mara.page.click('button', button);
  // The message is awaited before the text changes, so the first try has certainly ended without
  // an answer when the second begins. What must then exist is checked by the caller, as it differs
  // from kind to kind.
  await mara.page.find('StaticText', /You can safely try again/);
  await mara.fill(field, later);
  await mara.page.click('button', button);
}

/** How many things the cloud was asked for by this procedure. */
async function created(procedure: string): Promise<number> {
  // The slash keeps out procedures whose names merely end in the same way.
  const calls = (await mara.control.calls()).filter((call) => call.path.endsWith(`/${procedure}`));
  // Keys are counted, not calls. Two tries that carry the same key ask for one thing and give 1,
  // while a new key for the changed text would give 2.
  return new Set(calls.map(({ key }) => key)).size;
}

test('a task', async () => {
  const { page } = mara;
  await page.click('button', 'Tasks');
  await page.click('button', 'New task');
  await mara.fill('Title', 'Lost answer');
  await loseAnswer('save_task_definition_v2');
  await tryTwice('Create task', 'Title', 'Better title');
  await page.find('heading', 'Better title');
  const rows = `[...document.querySelectorAll('[data-row]')].map((row) => row.innerText).join()`;
  // Collects every occurrence of either title in the list. The old title, or a second task with
  // the new one, would make the array differ, and no match at all gives null, so the poll goes on.
  const titles = async () => String(await page.evaluate(rows)).match(/Lost answer|Better title/g);
  await expect.poll(titles, { timeout: 20_000 }).toEqual(['Better title']);
});

test('an item of a board', async () => {
  const { page } = mara;
  await page.click('button', 'Monitor');
  await page.click('button', 'New supplier');
  await mara.fill('Name', 'Sidama');
  await mara.fill('Origin', 'Kenya');
  await mara.fill('Bags', '40');
  await loseAnswer('workflow_board_request');
  await tryTwice('Start', 'Origin', 'Ethiopia');
  await page.find('heading', 'Sidama');
  // The name Sidama stays the same in both tries, so the origin tells them apart: Kenya has to be
  // gone and Ethiopia must stand there once.
  const origins = async () =>
    String(await page.evaluate(`document.querySelector('main').innerText`)).match(/Kenya|Ethiopia/g);
  await expect.poll(origins, { timeout: 20_000 }).toEqual(['Ethiopia']);
});

test('a project', async () => {
  const { page } = mara;
  const folder = path.join(mara.homeFolder, 'Trip');
  await mkdir(folder, { recursive: true });
  await page.click('button', 'Projects');
  await page.click('button', 'New project');
  // The choice is prepared before the click, because the dialog asks for it as soon as it opens.
  await mara.chooseInDialog(folder);
  await page.click('button', 'Choose a folder');
  await page.find('button', 'Choose another');
  await loseAnswer('create_project_command');
  await tryTwice('Create project', 'Name', 'Trip to Lima');
  await page.find('heading', 'Trip to Lima');
  // The heading alone would not reveal a second project, so the keys of both tries are compared
  // too.
  expect(await created('create_project_command')).toBe(1);
});

test('a workflow', async () => {
  const { page } = mara;
  await page.click('button', 'Workflow templates');
  await page.click('button', /^Seasonal blend/);
  await page.click('button', 'Start a workflow');
  await mara.fill('Title', 'Winter');
  await mara.fill('Blend', 'Solstice');
  await loseAnswer('materialize_workflow_template_in_project');
  // Here the better text does not win: the first try has made the workflow under its first title,
  // and the member is told so and led to it.
  await tryTwice('Start a workflow', 'Title', 'Winter solstice');
  // A workflow keeps its title.
  await page.find('StaticText', /^“Winter” already exists/);
  await page.click('button', 'Open');
  await page.find('heading', 'Winter');
  expect(await created('materialize_workflow_template_in_project')).toBe(1);
});

test('a task from a template', async () => {
  const { page } = mara;
  await page.click('button', 'Task templates');
  await page.click('button', /^Answer a complaint/);
  await page.click('button', 'Make a task');
  await mara.fill('Title', 'First words');
  await mara.fill('Customer', 'Brightwater');
  await loseAnswer('materialize_task_template_in_project');
  await tryTwice('Create task', 'Title', 'Last words');
  // Unlike a workflow, a task made from a template takes the title of the second try.
  await page.find('StaticText', '“Last words” is now a task');
  expect(await created('materialize_task_template_in_project')).toBe(1);
});

test('an automation', async () => {
  const { page } = mara;
  await page.click('button', /^Automations/);
  await page.click('button', 'New automation');
  await page.click('combobox', 'Template');
  await page.click('option', 'Compare freight offers');
  await loseAnswer('save_template_automation_in_project');
  // The two tries are written out because a weekday is pressed between them, not a text field
  // filled.
  await page.click('button', 'Save');
  await page.find('StaticText', /You can safely try again/);
  await page.click('button', 'Fri');
  await page.click('button', 'Save');
  const rows = `[...document.querySelectorAll('[data-automation]')].map((row) => row.innerText)`;
  // The first try reads as "Every Monday", the second as "Every Mon and Fri". One entry per row is
  // kept, so an automation that was created twice would show as two entries.
  const days = async () =>
    ((await page.evaluate(rows)) as string[])
      .filter((row) => row.includes('Compare freight offers'))
      .map((row) => /Every Mon(?:day| and Fri)/.exec(row)?.[0]);
  await expect.poll(days, { timeout: 20_000 }).toEqual(['Every Mon and Fri']);
  expect(await created('save_template_automation_in_project')).toBe(1);
});

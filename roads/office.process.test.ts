/*
 * Drives a signed-in desktop through its chat and checks what an agent can do with office files,
 * Python and the computer's apps. Answers are read from the chat, while the control sets the
 * model's steps where a test needs one exact tool call. The desktop and its chat are shared, so
 * files, approvals and the open settings tab carry over, and the tests must run in this order. The
 * first one must come before Python is used, and the last one needs the Permissions tab that the
 * test before it leaves open.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { smallDeck } from '../main/office/testing/deck.ts';
import { askInstance } from '../platform/host/local-socket.ts';
import { expectAccessible } from './testing/accessibility.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

// From the chat to the disk and back. Each test goes on where the last one ended.

const SOON = { timeout: 30_000 };
/** The first use of Python builds the base. */
const BUILT = { timeout: 240_000 };
const MODULES = path.join(import.meta.dirname, '../node_modules');

let tomas: Desktop;
let chat: ChatScreen;

const inProject = (name: string) => path.join(tomas.homeFolder, 'Harvest', name);
/**
 * Builds the input for execute_code: script('list_apps') runs "return await
 * tools.computer_list_apps({})".
 */
const script = (tool: string) => ({
  description: 'Ask the driver',
  code: `return await tools.computer_${tool}({})`,
});
/**
 * Sets two model replies, first the tool call and then "Done.", before the message is sent. The
 * message only sets the run going. What comes back is the tool's result and not the chat's answer.
 */
async function agentCalls(call: string, input: Record<string, unknown>): Promise<string> {
  await tomas.control.answer({ steps: [{ call, input }] }, { steps: ['Done.'] });
  await chat.ask('Go on');
  return tomas.lastToolResult();
}

beforeAll(async () => {
  tomas = await Desktop.signedIn('tomas');
  chat = new ChatScreen(tomas.page);
  const { page } = tomas;
  // The folder and both files exist before the project is made from them.
  await mkdir(inProject(''), { recursive: true });
  await writeFile(inProject('deck.pptx'), smallDeck());
  await writeFile(
    inProject('note.docx'),
    await readFile(path.join(MODULES, 'mammoth/test/test-data/single-paragraph.docx')),
  );
  await tomas.createProject(inProject(''));
  await page.click('button', 'Files');
  await page.click('button', 'New chat');
  await page.find('combobox', 'Model');
});
afterAll(() => tomas.dispose());

test('an agent reads a document and a presentation, and the references of skills and guides', async () => {
  expect(await chat.ask('read note.docx')).toContain('Walking on imported air');
  expect(await tomas.lastToolResult()).toContain(`<path>${inProject('note.docx')}</path>`);
  expect(await chat.ask('read deck.pptx')).toContain('Slide 1: Results');
  const script = "script return (await readFile({ path: 'note.docx' })).text";
  expect(await chat.ask(script)).toContain('Walking on imported air');
  const loaded = await agentCalls('load_capabilities', { ids: ['skill:document'] });
  // The pattern ends at a backslash followed by an n, two characters, because the result holds its
  // line breaks escaped. A base directory of /a/b gives /a/b/references/workflow.md.
  const filePath = `${/Base directory: (.*?)\\n/.exec(loaded)?.[1]}/references/workflow.md`;
  expect(await agentCalls('read', { filePath })).toContain('## Formatting text');
  await agentCalls('load_capabilities', { ids: ['toolset:ostrel.templates'] });
  // Loading the toolset puts its guide's path into the system prompt, so the path is taken from
  // the last request and not from the tool's result.
  const discovery = /read\(\{filePath:"(.+?discovery\.md)"/.exec(
    (await tomas.lastChatRequest())?.system ?? '',
  )?.[1];
  expect(await agentCalls('read', { filePath: discovery })).toContain('# Understanding a process');
  // That key stands in the configuration of a Python virtual environment. Finding no such file
  // shows that reading documents did not build one.
  expect(await tomas.filesWith('include-system-site-packages')).toEqual([]);
});

test(
  'an agent makes a workbook with Python and one with the Excel tools, and the member opens them',
  { timeout: 300_000 },
  async () => {
    const { page } = tomas;
    // The message is sent without waiting for the answer, because the first build may take
    // minutes. The poll waits for the command's outcome, and only then is the answer read.
    await chat.say('workbook script.xlsx with python');
    await expect.poll(() => tomas.lastToolResult(), BUILT).toContain('[Command outcome');
    expect(await chat.answer()).toContain('Made script.xlsx');
    expect(
      await agentCalls('bash', { command: 'python -I -B -m ostrel_office inspect script.xlsx' }),
    ).toContain('"Sheet!B4"');
    expect(await chat.ask('workbook tools.xlsx')).toContain('Made tools.xlsx');
    // Several messages in this chat have dealt with workbooks by now, yet the instructions must
    // stand in the prompt just once.
    expect((await tomas.lastChatRequest())?.system.match(/# Ostrel Excel/g)).toHaveLength(1);
    await page.click('link', 'tools.xlsx');
    await page.find('cell', '65');
    await page.click('link', 'script.xlsx');
    await page.find('heading', 'script.xlsx');
    await page.find('cell', 'Sidama');
    // The agent gets the value together with its formula, while the member's view above shows the
    // bare 65.
    expect(await chat.ask('read tools.xlsx')).toContain('65 (=SUM(B2:B3))');
  },
);

test("computer use asks once in a run, and the agent reads the driver's refusal", async () => {
  const { page } = tomas;
  await chat.say('launch Calculator');
  expect(await chat.card()).toMatch(/use the apps on this computer\?\s+The agent can see/);
  await expectAccessible(tomas.page);
  await page.click('button', 'Allow for this answer');
  expect(await chat.answer()).toMatch(/Refused: nothing was sent\..*operates no applications/s);
  expect((await tomas.lastChatRequest())?.system).toContain('# Ostrel computer use');

  // The permission above covered one answer only, so a new launch must ask again.
  await chat.say('launch Notes');
  await page.click('button', 'Refuse');
  expect(await chat.answer()).toMatch(/\brefused\b.*Computer use was not approved\./s);

  await tomas.control.answer(
    { steps: [{ call: 'execute_code', input: script('health_report') }] },
    { steps: ['Done.'] },
  );
  await chat.say('Ask from a script');
  // This approval lasts for the chat, and the next test depends on it: its script calls a computer
  // tool without answering a card.
  await page.click('button', 'Allow in this chat');
  await chat.answer();
  expect(await tomas.lastToolResult()).toContain('can_operate_apps');
});

test('without Accessibility the agent sends the member to the settings, which lead on to the system', async () => {
  const { page } = tomas;
  const setAccessibility = (state: string) =>
    askInstance(tomas.dataFolder, { command: 'permission', name: 'accessibility', state });
  await setAccessibility('denied');
  expect(await agentCalls('execute_code', script('list_apps'))).toContain('Accessibility is off');
  await page.click('button', /^Tom/);
  await page.click('menuitem', 'Settings');
  await page.click('tab', 'Permissions');
  await page.find('StaticText', 'Not allowed');
  await expectAccessible(tomas.page);
  await page.click('button', 'Open settings: Accessibility');
  const notices = async () => JSON.stringify(await askInstance(tomas.dataFolder, { command: 'notices' }));
  await expect.poll(notices, SOON).toContain('Privacy_Accessibility');
  await setAccessibility('granted');
  // The state was changed from outside the page, so a focus event is sent by hand to make the page
  // read the permissions again.
  await page.evaluate(`dispatchEvent(new Event('focus'))`);
  await expect.poll(() => page.findAll('StaticText', 'Not allowed'), SOON).toEqual([]);
});

test('permissions that cannot be read are tried again, and the keyboard goes on from the first', async () => {
  const { page } = tomas;
  const setMicrophone = (state: string) =>
    askInstance(tomas.dataFolder, { command: 'permission', name: 'microphone', state });
  // A state the page cannot make sense of, which stands for a failed reading until it is set to
  // "granted" below.
  await setMicrophone('garbled');
  await page.evaluate(`dispatchEvent(new Event('focus'))`);
  await page.find('heading', 'The system’s permissions could not be read');
  await setMicrophone('granted');
  await page.click('button', 'Try again');
  // The button just pressed goes away with the error, so the focus must move to the first
  // permission for the keyboard to go on from there.
  await expect
    .poll(() => page.evaluate('document.activeElement.ariaLabel'), SOON)
    .toBe('Open settings: Accessibility');
});

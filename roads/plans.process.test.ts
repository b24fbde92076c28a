// A member's own plans, from the download to the removal. The tools are the stand-ins, fetched from the local feed.
import { globSync } from 'node:fs';
import { readdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { UpdateFeedServer } from '../standins/update-feed/feed.ts';
import { publishPlanTools } from '../standins/update-feed/plan-tools.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

const patience = { timeout: 40_000 };
const CLAUDE_MODEL = 'Claude plan (practice)';
const CHATGPT_MODEL = 'ChatGPT plan (practice)';

/**
 * The tests share this desktop and run in order, each on what the one before left: the first
 * plan's tool and sign-in, then the second plan's, and finally both for another member.
 */
let desktop: Desktop;
let feed: UpdateFeedServer;
let chat: ChatScreen;

beforeAll(async () => {
  // The desktop is created first because the feed's certificate goes into its home folder. It is
  // started only after its settings name the feed and that certificate.
  desktop = await Desktop.create();
  chat = new ChatScreen(desktop.page);
  const certificate = path.join(desktop.homeFolder, 'feed.pem');
  feed = await UpdateFeedServer.start('0.0.0', certificate);
  Object.assign(desktop.settings, publishPlanTools(feed, desktop.backend), {
    NODE_EXTRA_CA_CERTS: certificate,
  });
  await desktop.start();
  await desktop.signInWithPassword('mara');
  await desktop.page.click('button', /Northfold/);
});
afterAll(async () => {
  await desktop.dispose();
  await feed.close();
});

/**
 * Returns source text for the page to evaluate, not an element. The plan's name is pasted between
 * single quotes, so it must not contain one.
 */
const rowOf = (plan: string) =>
  `[...document.querySelectorAll('[role=dialog] [role=group]')].find((row) => row.innerText.startsWith('${plan}'))`;
/**
 * The condition must give exactly `true`. A merely truthy value, such as an element, would be
 * polled until the time runs out.
 */
const until = (condition: string) => expect.poll(() => desktop.page.evaluate(condition), patience).toBe(true);
const shows = (plan: string, text: string) =>
  expect.poll(() => desktop.page.evaluate(`${rowOf(plan)}?.innerText`), patience).toContain(text);
const focused = () => desktop.page.evaluate('document.activeElement.innerText');

async function press(plan: string, label: string): Promise<void> {
  const button = `[...(${rowOf(plan)}?.querySelectorAll('button') ?? [])].find((one) => one.innerText === '${label}')`;
  // It is off until the runtime has answered the step before.
  await until(`((one) => (one?.focus(), document.activeElement === one && !one.ariaDisabled))(${button})`);
  await desktop.page.press('Enter');
}

async function pick(field: string, option: string | RegExp): Promise<void> {
  await desktop.page.click('combobox', field);
  // The option is chosen only after focus has moved into the list, and the function returns only
  // when the list is gone, so that the next click does not land on it.
  await until(`document.activeElement.closest('[role=listbox]') !== null`);
  await desktop.page.click('option', option);
  await until(`!document.querySelector('[role=listbox]')`);
}

async function openPlans(member: RegExp): Promise<void> {
  await desktop.page.click('button', member);
  await desktop.page.click('menuitem', 'Settings');
  await desktop.page.click('tab', 'AI plans');
}

/**
 * The row is looked up in whatever dialog is open, so this works in the welcome as well as in the
 * dialog that a chat brings up.
 */
async function signInWithCode(code: string): Promise<void> {
  await press('Claude', 'Sign in');
  await press('Claude', 'Use a code instead');
  await desktop.page.click('textbox', 'Code from the sign-in page');
  await desktop.page.type(code);
  await desktop.page.press('Enter');
}

test('a new member sets up a plan in the welcome, past a broken download and a wrong code', async () => {
  const { page } = desktop;
  await page.click('button', 'Next');
  await page.click('button', 'Next');
  // Two faults in turn: the first download breaks off, and the second hangs partway, which leaves
  // time to press Pause.
  feed.fail('/plan-tools/claude-code', 'cut', 'stall');
  await press('Claude', 'Download');
  await shows('Claude', 'The download broke off');
  await press('Claude', 'Download');
  // Some progress is needed before pausing, so that there is a part to resume from.
  await until(`${rowOf('Claude')}.querySelector('[role=progressbar]')?.ariaValueNow > 0`);
  await press('Claude', 'Pause');
  await press('Claude', 'Resume');
  await shows('Claude', 'Installed');
  // The last request must end in an open byte range, such as ' bytes=500-', which shows that the
  // download was continued.
  expect(feed.requests.at(-1)).toMatch(/ bytes=\d+-$/);

  await signInWithCode('wrong');
  await shows('Claude', 'The sign-in did not work');
  await signInWithCode('practice-code');
  await shows('Claude', 'Signed in');
  // The button that had the focus is gone after signing in, so the focus has to land on a button
  // that now exists.
  await expect.poll(focused, patience).toBe('Sign out');
  await page.click('button', 'Skip');
});

test('a chat runs on the plan, and asks for a new sign-in when that has gone', async () => {
  const { page } = desktop;
  await chat.openNew();
  await pick('Model', CLAUDE_MODEL);
  await chat.ask('write menu.txt: flat white');
  expect(await desktop.readPrivateFile('menu.txt')).toContain('flat white');

  await openPlans(/Mara/);
  await press('Claude', 'Sign out');
  await shows('Claude', 'Installed');
  await page.press('Escape');
  // Only sends the prompt. No reply is expected here, because the plan is signed out and a dialog
  // opens instead.
  await chat.say('read menu.txt');
  await page.find('dialog', 'Connect your Claude plan');
  await signInWithCode('practice-code');
  await shows('Claude', 'Signed in');
  await page.click('button', 'Close');
  // The prompt that could not run is still in the box, so the member need not type it again.
  expect(await chat.draft()).toBe('read menu.txt');
  expect(await chat.ask('')).toContain('flat white');
  expect(await chat.ask('/agent crash')).toContain('Your plan’s tool stopped unexpectedly');
});

test('a task runs on the other plan', async () => {
  const { page } = desktop;
  await openPlans(/Mara/);
  await press('ChatGPT', 'Download');
  await press('ChatGPT', 'Sign in with a code');
  await shows('ChatGPT', 'Signed in');
  await page.press('Escape');

  await page.click('button', /^Tasks/);
  await page.click('button', 'New task');
  await page.click('textbox', 'Title');
  await page.type('Note the roast');
  await pick('Done by', /^Agent, then/);
  await page.click('textbox', 'Instructions');
  await page.type('write roast.txt: dark');
  await page.click('button', 'Create task');
  await pick('Model', CHATGPT_MODEL);
  await page.click('button', 'Start the agent');
  await page.find('region', 'Ostrel asks for your review');
  expect(await desktop.readPrivateFile('roast.txt')).toContain('dark');
  // The task's wording turns up in a file under plan-accounts, which shows that the plan's own
  // tool did the work and not the engine.
  expect(await desktop.filesWith('write roast.txt: dark')).toContainEqual(
    expect.stringMatching(/^plan-accounts/),
  );
});

test('the next member finds the tools, but neither they nor their agents find the sign-in', async () => {
  const { page } = desktop;
  await page.click('button', /Mara/);
  await page.click('menuitem', 'Sign out');
  await page.click('textbox', 'Email');
  // Selects the address already in the field, so that typing the next one replaces it.
  await page.press('Control+a');
  await desktop.signInWithPassword('tomas');
  await desktop.chooseOrganization();
  await chat.openNew();
  await page.click('combobox', 'Model');
  await page.find('option', 'Practice model');
  // Checked only after the practice model was found. An empty result from a list that had not
  // loaded yet would prove nothing.
  expect(await page.findAll('option', /plan/)).toEqual([]);
  await page.press('Escape');
  // The wildcard stands for the member's folder. It has to be resolved now, while only the first
  // member has signed in to this plan: after the sign-in below it could match two folders.
  const [signIn = ''] = globSync(path.join(desktop.dataFolder, 'plan-accounts/*/codex/signed-in.json'));
  // A recognisable token, so that the last check can tell whether the file's content reached a
  // reply.
  await writeFile(signIn, '{"token":"of-mara"}');
  expect(await chat.ask(`read ${signIn}`)).toContain('belong to another member');

  await openPlans(/Tom/);
  // The row asks for a sign-in and not for a download, so the tools are shared between members
  // while the accounts are not.
  await shows('ChatGPT', 'Sign in to use your plan');
  await shows('Claude', 'Sign in to use your plan');
  await press('ChatGPT', 'Sign in');
  await shows('ChatGPT', 'Signed in');
  await press('Claude', 'Remove');
  await page.find('dialog', 'Remove the tool for Claude?');
  // The confirming button is one Tab away from where the focus starts in this dialog.
  await page.press('Tab');
  await page.press('Enter');
  await expect.poll(focused, patience).toBe('Download');
  // The folder itself stays and is empty. If it were missing, readdir would throw.
  expect(await readdir(path.join(desktop.dataFolder, 'plan-tools', 'claude-code'))).toEqual([]);

  await page.press('Escape');
  await chat.openNew();
  await pick('Model', CHATGPT_MODEL);
  // Asked earlier through the practice model, and now through the second member's own plan, whose
  // agent must not reveal the first member's token either.
  expect(await chat.ask(`read ${signIn}`)).not.toContain('of-mara');
});

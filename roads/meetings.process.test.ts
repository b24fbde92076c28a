// A meeting from the calendar to its summary. Each test goes on where the last one ended.
import { execFileSync } from 'node:child_process';
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { askInstance } from '../platform/host/local-socket.ts';
import { driveInstance, type PageDriver } from '../platform/testing/driver.ts';
import { Desktop as BackendClient } from '../standins/backend/testing/desktop.ts';
import { expectAccessible } from './testing/accessibility.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';
import { Keyboard } from './testing/keyboard.ts';
import { serveVoiceModel, speak, voiceModelReady } from './testing/voice.ts';

/**
 * The calendar event, the Google Calendar connector and the ended sessions must all belong to the
 * same account, so they share this address.
 */
const MARA = 'mara@northfold.example';
const TITLE = 'Harvest prices';
const SPEECH = 'Good morning. We will order the coffee next week, and talk about the price on Friday.';
/**
 * A whole test may take five minutes, while one poll gives up after 90 seconds. A stuck step
 * therefore usually fails with its own expectation and not as a test timeout.
 */
const SLOW = { timeout: 300_000 };
const PATIENCE = { timeout: 90_000 };
/**
 * Converts the size of you.pcm to seconds and a number of seconds to a file limit: 8 seconds are
 * 256,000 bytes.
 */
const BYTES_PER_SECOND = 32_000;
/**
 * Trials are skipped unless the variable is exactly "full". The plain tests between them must
 * therefore pass with or without the meetings that the trials leave behind.
 */
const trial = test.runIf(process.env['OSTREL_TRIALS'] === 'full');

let mara: Desktop;
let page: PageDriver;
let chat: ChatScreen;
let keys: Keyboard;

/**
 * The selector is pasted into a single-quoted string in the page's script, so it may contain
 * double quotes but no single ones. A missing element reads as "gone", which lets a test wait for
 * something to disappear.
 */
const textOf = (selector: string) =>
  page.evaluate(`document.querySelector('${selector}')?.innerText ?? 'gone'`);
/**
 * Reads the text again until it matches. The result is a promise, and without an await the check
 * would not hold up the next step.
 */
const shows = (text: RegExp, selector = 'main') =>
  expect.poll(() => textOf(selector), PATIENCE).toMatch(text);
const barShows = (text: RegExp) => shows(text, '[aria-label="Current recording"]');
/**
 * The selector matches every list item, but querySelector takes the first, so this relies on the
 * list putting the newest meeting on top.
 */
const newestShows = (text: RegExp) => shows(text, 'main section li');
/**
 * A function, because mara has no value until beforeAll has run.
 */
const audioRoot = () => path.join(mara.dataFolder, 'meetings', 'audio');

async function openSettings(): Promise<void> {
  await page.click('button', /^Mara Lindqvist/);
  await page.click('menuitem', 'Settings');
  await page.click('tab', 'Meetings');
}

/** The card, once it shows this text. The sample calendar may remind of its own meetings first. */
async function cardWith(text: string): Promise<PageDriver> {
  // The page is only a starting value. The poll can pass only after read has put the card's own
  // driver here.
  let card = page;
  const read = async () => {
    // A request that fails counts as "no windows", so polling goes on while the instance is still
    // starting, as it is after startInBackground.
    const windows = (await askInstance(mara.dataFolder, { command: 'windows' }).catch(() => [])) as {
      page: number;
      address: string;
    }[];
    // The card is told from the other windows by its data: address. It is looked up anew in each
    // round, because one card may close and another open in between.
    const id = windows.find(({ address }) => address.startsWith('data:'))?.page;
    if (id === undefined) return 'no card';
    card = driveInstance(mara.dataFolder, id);
    const shown = String(await card.evaluate('document.body.innerText'));
    // A reminder of another meeting is closed, and a later round reads whatever card comes next. A
    // card without Snooze is left open and simply read again.
    if (shown.includes('Snooze') && !shown.includes(text)) await card.click('button', 'Close');
    return shown;
  };
  await expect.poll(read, PATIENCE).toContain(text);
  return card;
}

async function addEventSoon(title: string): Promise<void> {
  // The event starts in 9 minutes and lasts 30: added at 10:00, it runs from 10:09 to 10:39. That
  // start lies within the "10 min" choice the first test makes in the settings, so the card is due
  // at once.
  const [start, end] = [9, 39].map((minutes) => new Date(Date.now() + minutes * 60_000).toISOString());
  const overrides = { hangoutLink: 'https://meet.example/harvest' };
  await mara.control.calendar('google', MARA, [
    { title, start: start!, end: end!, guests: ['jonas@northfold.example'], overrides },
  ]);
  await page.click('button', 'Calendar');
  // The event must be in the calendar before this click, or the update would find nothing new.
  await page.click('button', 'Update the calendar');
}

/**
 * Returns once the bar names the recording, so callers can go straight on to its audio. The title
 * goes into the pattern unescaped and must hold no characters special to a regular expression.
 */
async function recordNow(title: string): Promise<void> {
  await page.click('button', 'Meetings');
  await keys.use('Record a meeting');
  await keys.fill('Title', title);
  await page.press('Enter');
  await barShows(new RegExp(`Recording\\s+${title}`));
}

async function signInAgain(): Promise<void> {
  await keys.fill('Password', mara.backend.password ?? '');
  await page.press('Enter');
  await page.click('button', /Northfold/);
  await page.click('button', 'Meetings');
}

/**
 * Takes the first folder it finds, so it is right only while a single meeting has audio.
 * expectOneSummaryWithWords checks that the folder is empty again after each summary. Before the
 * file exists this rejects, and the poll in recorded tries again.
 */
async function secondsOnDisk(): Promise<number> {
  const [meetingId = ''] = await readdir(audioRoot());
  return (await stat(path.join(audioRoot(), meetingId, 'you.pcm'))).size / BYTES_PER_SECOND;
}

/**
 * Waits for audio in the file and not for time on the clock, so a kill or stop that follows has at
 * least this much to work on.
 */
const recorded = (seconds: number) => expect.poll(secondsOnDisk, PATIENCE).toBeGreaterThan(seconds);

async function expectOneSummaryWithWords(title: string): Promise<void> {
  // [^]* also crosses line breaks, which a dot would not, and the title and the state may stand on
  // different lines.
  await newestShows(new RegExp(`${title}[^]*Summarized`));
  await page.evaluate(`document.querySelector('main section li button').click()`);
  await shows(/Started from a recorded meeting[^]*You, at 0:\d\d: “[^]*Saved as/);
  // Splitting at the title gives two parts when it occurs once and three when it occurs twice, so
  // a length of 2 means exactly one chat. Each recording needs a title of its own for this to
  // hold.
  expect(String(await textOf('section[aria-label="Your chats"]')).split(title)).toHaveLength(2);
  expect(await readdir(audioRoot())).toEqual([]);
}

// The speech file, the voice model and the connector are all set up before startAs, so the first
// test meets a desktop that already has them.
beforeAll(async () => {
  mara = await Desktop.create();
  page = mara.page;
  chat = new ChatScreen(page);
  keys = new Keyboard(page);
  const speech = speak(SPEECH, `${mara.dataFolder}.wav`);
  mara.settings['OSTREL_DEVELOPMENT_MICROPHONE_FILE'] = speech;
  // The path is that of the data folder with ".wav" added, so the file lies beside the folder and
  // needs its own removal.
  mara.onDispose(() => rm(speech));
  await serveVoiceModel(mara);
  const { organizationId } = mara.backend.members[0]!;
  await mara.control.change({
    change: 'connect_connector',
    organizationId,
    email: MARA,
    connector: 'google-calendar',
  });
  await mara.startAs('mara');
}, SLOW.timeout);
afterAll(() => mara.dispose());

test('the card records an event, which becomes a summary chat and starts an automation', SLOW, async () => {
  await page.click('button', 'Meetings');
  await page.find('heading', 'No recorded meetings');
  await voiceModelReady(mara);
  // The automation is saved before the recording, so that this meeting is the next one it waits
  // for. The last lines of the test look for the task it starts.
  await page.click('button', /^Automations/);
  await page.click('button', 'New automation');
  await keys.choose('Template', 'Weekly stock check', 'combobox');
  await keys.choose('Schedule', 'After each meeting', 'combobox');
  await page.click('button', 'Save');
  await shows(/After the next meeting/);

  await addEventSoon(TITLE);
  await openSettings();
  await page.click('radio', /^10 min/);
  await expectAccessible(page);
  await page.click('button', 'Close');

  await (await cardWith(TITLE)).click('button', /^(Join and record|Record)$/);
  await barShows(new RegExp(`Recording\\s+${TITLE}[^]*Microphone only`));
  await page.click('button', 'Meetings');
  await recorded(8);
  await keys.use('Pause');
  await newestShows(/2 people\s+Paused/);
  await expectAccessible(page);
  await keys.use('Resume');
  await newestShows(/Recording/);
  expect(JSON.stringify(await askInstance(mara.dataFolder, { command: 'tray' }))).toContain(
    `Recording ${TITLE}`,
  );
  // Pausing from the tray and then stopping from the page shows that both act on one recording,
  // and that a paused one can be stopped.
  await askInstance(mara.dataFolder, { command: 'tray', click: 'Pause recording' });
  await barShows(/^Paused/);
  await keys.use('Stop recording');
  await barShows(/^gone$/);

  await expectOneSummaryWithWords(TITLE);
  const files = await readdir(mara.homeFolder, { recursive: true });
  expect(files.filter((file) => file.endsWith('summary.md'))).toEqual([expect.stringContaining(TITLE)]);
  const backend = await BackendClient.signedIn(mara.backend, 'mara');
  // The row is searched as JSON, so the title counts in either selected column. The array match
  // below also compares lengths, so a second task would fail it.
  const started = async () =>
    (await backend.rows('tasks', { select: 'title,description' })).filter((task) =>
      JSON.stringify(task).includes(TITLE),
    );
  await expect.poll(started, PATIENCE).toMatchObject([{ title: 'Weekly stock check' }]);
});

test('an agent finds the meeting under its new title', SLOW, async () => {
  await page.click('button', 'Meetings');
  await keys.use('Rename meeting');
  // The keys that follow go to whatever has the focus, so the text box must be there first. End
  // keeps the old title, and the typed words are added to it.
  await page.find('textbox', 'Title');
  await page.press('End');
  await page.type(' for May');
  await page.press('Enter');
  await newestShows(/Harvest prices for May/);
  await chat.openNew();
  expect(await chat.ask('find meetings for May')).toMatch(/Harvest prices for May, .* \(transcript ready\)/);
});

test('a recording ends with its page, and a summary that could not start follows later', SLOW, async () => {
  await recordNow('Cupping notes');
  await recorded(4);
  await page.click('button', 'Show the recording card');
  await cardWith('Cupping notes');
  // The network goes before the reload, so the recording ends when no summary can be started. The
  // transcript has to survive that.
  await mara.loseNetwork();
  await chat.reload();
  await page.click('button', 'Meetings');
  await newestShows(/Cupping notes[^]*Transcript kept/);
  await page.click('button', 'Write summary');
  await page.find('StaticText', /^The summary could not be started/);
  await mara.control.reset();
  await page.click('button', /^Mara Lindqvist/);
  await page.click('menuitem', /^Refresh/);
  // Write summary is not pressed again: after the reset, the refresh alone must bring the summary
  // that failed to start.
  await newestShows(/Summarized/);
});

test('a summary that the model refused can be asked for again', SLOW, async () => {
  // The refusal is tied to the title in the prompt, so the recording below must be called exactly
  // "Refused". The second request is expected to get through.
  await mara.control.answer({ refuse: { status: 402 }, when: 'Summarize the meeting "Refused"' });
  await recordNow('Refused');
  await recorded(4);
  await keys.use('Stop recording');
  await newestShows(/Refused[^]*Transcript kept/);
  await page.click('button', 'Write summary');
  await newestShows(/Refused[^]*Summarized/);
});

trial('trial: a check that an agent tested reads the next meeting before its task starts', SLOW, async () => {
  await chat.openNew();
  await chat.say('after meetings run Answer a complaint');
  expect(await chat.card()).toMatch(/Schedule\s+After each meeting/);
  await page.click('button', /^Allow/);
  await chat.answer();
  await recordNow('Checked');
  await recorded(8);
  await keys.use('Stop recording');
  await newestShows(/Checked[^]*Summarized/);
  const backend = await BackendClient.signedIn(mara.backend, 'mara');
  const started = () =>
    backend.rows('tasks', { select: 'description,instructions', title: 'eq.Answer a complaint' });
  // The rows are matched as JSON, where line breaks are escaped, so the dots can span the whole
  // text. \W+ passes over quotes and backslashes, and [1-9] demands a count that does not start
  // with zero: 12 passes, 0 does not.
  await expect
    .poll(async () => JSON.stringify(await started()), PATIENCE)
    .toMatch(/Checked.*checkItems.*lines\W+[1-9]/);
});

trial('trial: after a kill, what reached the disk is transcribed and summarized once', SLOW, async () => {
  await recordNow('Cut off');
  await recorded(8);
  await mara.kill();
  await mara.start();
  await page.click('button', 'Meetings');
  await expectOneSummaryWithWords('Cut off');
});

trial('trial: a full disk ends the recording, and what reached it is transcribed', SLOW, async () => {
  // The colon after the number sets only the soft limit. The hard one stays as it was, so the
  // limit can be lifted again later.
  const limitFiles = (bytes: number | 'unlimited') =>
    execFileSync('prlimit', [`--pid=${mara.pid}`, `--fsize=${bytes}:`]);
  await recordNow('No room');
  limitFiles(8 * BYTES_PER_SECOND);
  await barShows(/^gone$/);
  await newestShows(/No room[^]*Not transcribed yet/);
  // The limit was 256,000 bytes, so the file must have been filled to the last byte for this to be
  // exactly 8.
  expect(await secondsOnDisk()).toBe(8);
  // The limit holds for every file the process writes, so it is lifted before the transcription is
  // tried again.
  limitFiles('unlimited');
  await page.click('button', 'Try again');
  await expectOneSummaryWithWords('No room');
});

trial('trial: after a start without a window, the card opens one and records', SLOW, async () => {
  await addEventSoon('At login');
  await cardWith('At login');
  await mara.quit();
  // The start is not awaited. cardWith polls until the instance answers, and it must find a new
  // driver because the earlier card went with the old process.
  mara.startInBackground();
  await (await cardWith('At login')).click('button', 'Join and record');
  await recorded(8);
  await askInstance(mara.dataFolder, { command: 'tray', click: 'Stop recording' });
  await page.click('button', 'Meetings');
  await expectOneSummaryWithWords('At login');
});

trial('trial: a sign-out stops the recording first, and the summary follows later', SLOW, async () => {
  await recordNow('Signing off');
  await recorded(8);
  await page.click('button', /^Mara Lindqvist/);
  await page.click('menuitem', 'Sign out');
  await page.find('dialog', 'Stop the recording and sign out?');
  await expectAccessible(page);
  await keys.use('Stop and sign out');
  await page.find('button', 'Sign in');
  expect(JSON.stringify(await askInstance(mara.dataFolder, { command: 'tray' }))).not.toContain(
    'Signing off',
  );
  await signInAgain();
  await expectOneSummaryWithWords('Signing off');
});

trial('trial: a recording stays in sight when the session ends, and is summarized later', SLOW, async () => {
  await recordNow('Left running');
  await recorded(8);
  // The sessions end at the backend, and the refresh makes the page notice. Stop recording must
  // still work beside the sign-in button.
  await mara.control.change({ change: 'end_sessions', email: MARA });
  await page.click('button', /^Mara Lindqvist/);
  await page.click('menuitem', /^Refresh/);
  await page.find('button', 'Sign in');
  await keys.use('Stop recording');
  await barShows(/^gone$/);
  await signInAgain();
  await expectOneSummaryWithWords('Left running');
});

test('a meeting whose summary chat was deleted can be summarized again', SLOW, async () => {
  await page.click('button', 'Meetings');
  await page.click('button', 'Open summary');
  await chat.choose('Delete');
  await page.click('button', /^Delete/);
  await page.find('heading', 'Ask, or hand over a piece of work');
  await page.click('button', 'Meetings');
  // Deleting the chat takes the meeting back from "Summarized" to "Transcript kept", and the
  // transcript is enough for a new summary.
  await newestShows(/Transcript kept/);
  await page.click('button', 'Write summary');
  await newestShows(/Summarized/);
});

test('the settings delete all meetings', SLOW, async () => {
  await page.click('button', 'Meetings');
  await openSettings();
  await shows(/\d meetings, \d/, '[role="dialog"]');
  await keys.use('Delete all');
  await keys.use('Delete');
  await shows(/0 meetings/, '[role="dialog"]');
  await page.click('button', 'Close');
  await page.find('heading', 'No recorded meetings');
});

// Has to stay last, because the database is not put back. A folder in the file's place makes
// opening fail although the path exists.
trial('trial: a meetings database that cannot be opened leaves the rest working', SLOW, async () => {
  await mara.quit();
  const file = path.join(mara.dataFolder, 'durable', 'meetings.sqlite3');
  await rename(file, `${file}.aside`);
  await mkdir(file);
  await mara.start();
  await page.click('button', 'Meetings');
  await shows(/Meeting recording is unavailable/);
  await chat.openNew();
  expect(await chat.ask('help')).toContain('practice model');
});

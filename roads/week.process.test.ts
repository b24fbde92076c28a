// A week of two colleagues, each at a computer of their own. Each day goes on where the last one ended.
import { randomUUID } from 'node:crypto';
import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { askInstance } from '../platform/host/local-socket.ts';
import { Desktop as BackendClient } from '../standins/backend/testing/desktop.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop, filesWith } from './testing/desktop.ts';
import { Keyboard } from './testing/keyboard.ts';
import { commandOf, processTree } from './testing/process-tree.ts';
import { serveVoiceModel, speak, voiceModelReady } from './testing/voice.ts';

/**
 * Each poll looks again every quarter second and stops at the first match, so a generous limit
 * costs nothing on a fast run. At 90 seconds it stays below the 300 of a whole test, so that a
 * single hanging step fails with its own expectation and not with the timeout of the day.
 */
const PATIENCE = { timeout: 90_000, interval: 250 };
const DAY = { timeout: 300_000 };
/** A task of the sample organization that nobody touches this week, so only the local copy holds it. */
const COPIED_ONLY = 'Pay the import duty';

/**
 * Set once in beforeAll and shared by all the days. The tests lean on what earlier ones left
 * behind: Thursday opens the order that Monday's workflow made and the chat in which Wednesday's
 * report was written. None of them can be moved or run alone without that.
 */
let mara: Desktop;
let jonas: Desktop;
let chat: ChatScreen;
let cloud: BackendClient;
/** What each engine of the week was given to prove itself. */
const secrets = new Set<string>();

/**
 * While the element is missing, the evaluation gives undefined, which fails the match and lets the
 * poll go on. The selector is placed between single quotes, so it must not contain any itself.
 */
const shows = ({ page }: Desktop, text: RegExp, selector = 'body') =>
  expect
    .poll(() => page.evaluate(`document.querySelector('${selector}')?.innerText`), PATIENCE)
    .toMatch(text);
/**
 * Returns an assertion that is still open: the caller adds the matcher and awaits it. It compares
 * the whole list of statuses, so a missing task ([]) fails just as a duplicate (['completed',
 * 'completed']) does.
 */
const statusOf = (title: string) =>
  expect.poll(
    async () =>
      (await cloud.rows('tasks', { select: 'status', title: `eq.${title}` })).map(({ status }) => status),
    PATIENCE,
  );
/**
 * Reads the process tree afresh at each call, which lets a poll see processes that start later.
 * The desktop has to be running, since the pid is taken as given.
 */
const commands = ({ pid }: Desktop) => processTree(pid!).map(commandOf);

/**
 * The button that opens the menu is found by the member's first name and one more word, so the
 * same step works on either desktop and in whichever organization is open.
 */
async function fromMenu({ page }: Desktop, item: string | RegExp): Promise<void> {
  await page.click('button', /^(Mara|Jonas) \w+/);
  await page.click('menuitem', item);
}

/**
 * Called at several points of the week, because the last test searches for all that was ever
 * handed out, not just for what is current then. The set drops repeats.
 */
async function noteSecrets(desktop: Desktop): Promise<void> {
  for (const secret of await desktop.engineSecrets()) secrets.add(secret);
}

/** From another device. The runtime finds it with its next look at the cloud. */
async function schedule(title: string, instructions: string): Promise<void> {
  // One second ahead puts the start in the future when the task is made, yet makes it due almost
  // at once.
  await cloud.newTask(title, {
    execution: 'agent',
    instructions,
    scheduledFor: new Date(Date.now() + 1_000).toISOString(),
  });
}

/** Ends the runtime, and expects all that it had started to end with it. */
async function end(desktop: Desktop, how: 'quit' | 'kill'): Promise<void> {
  // Taken before the end, because the children can no longer be found from the pid once their
  // parent is gone.
  const family = processTree(desktop.pid!);
  await desktop[how]();
  // Joins two views: the remembered processes that still have a command, and what the desktop
  // itself finds as its own. A process that broke away from the tree can still show up in the
  // second.
  const left = async () => [...family.map(commandOf).filter(Boolean), ...(await desktop.processes())];
  await expect.poll(left, PATIENCE).toEqual([]);
}

async function record(title: string): Promise<void> {
  await mara.page.click('button', 'Meetings');
  await mara.page.click('button', 'Record a meeting');
  await mara.page.click('textbox', 'Title');
  await mara.page.type(title);
  await mara.page.press('Enter');
  // Waits until the recording has run for at least six seconds: 0:05 does not match yet, 0:06 and
  // 0:42 do. That way there is some speech in it before a test stops it or quits.
  await shows(mara, /0:(?:0[6-9]|[1-5]\d)/, '[aria-label="Current recording"]');
}

beforeAll(async () => {
  mara = await Desktop.create(undefined, { mail: true });
  jonas = await Desktop.create(mara);
  chat = new ChatScreen(mara.page);
  cloud = await BackendClient.signedIn(mara.backend, 'mara');
  await mkdir(jonas.homeFolder, { recursive: true });
  const speech = speak('We will order the coffee next week.', `${mara.dataFolder}.wav`);
  // The spoken file and the voice model have to be in place before startAs, so that the app has
  // them from its first start.
  mara.settings['OSTREL_DEVELOPMENT_MICROPHONE_FILE'] = speech;
  // The sound file lies beside the data folder and not inside it, so it needs a removal of its
  // own.
  mara.onDispose(() => rm(speech));
  await serveVoiceModel(mara);
  await mara.startAs('mara');
  await jonas.startAs('jonas');
}, DAY.timeout);
// The question marks matter when the setup fails halfway: a desktop that was never made is
// skipped, and the other is still cleared away. Jonas was created from Mara's desktop and goes
// first.
afterAll(async () => {
  await jonas?.dispose();
  await mara?.dispose();
});

async function openOrder(): Promise<void> {
  // A long list renders only the rows in sight, and what is due today stands above this one.
  await mara.page.setSize(1280, 1400);
  await mara.page.click('button', 'Tasks');
  await mara.page.click('button', /Order it$/);
  // Back to the usual height, so that the steps after this one meet the same layout as the rest of
  // the week.
  await mara.page.setSize(1280, 800);
}

describe('Monday', DAY, () => {
  test('a chat makes a workflow and starts it', async () => {
    await chat.openNew();
    expect(await chat.ask('create workflow template New grinder: Order it, Set it up')).toContain(
      'Workflow template created',
    );
    expect(await chat.ask('start workflow New grinder: For the roastery')).toContain('Workflow started');
    await mara.page.click('button', 'New grinder');
    await mara.page.find('StaticText', 'Set it up');
    await noteSecrets(mara);
  });

  test('agent tasks run overnight with the window closed, and one waits for an approval', async () => {
    // Closing the window must not end the runtime: the tasks are scheduled only once the window is
    // gone, so whatever completes them works without it.
    await mara.page.askToClose();
    await expect.poll(() => mara.showsWindow(), PATIENCE).toBe(false);
    await schedule('Count the bags', 'write stock.txt: Forty bags');
    await schedule('Set the mode', 'write .env: MODE=winter');
    await statusOf('Count the bags').toEqual(['completed']);
    // Both tasks write a file, but the one for .env stops and asks first. It is left waiting on
    // purpose, as Tuesday begins with its approval.
    await statusOf('Set the mode').toEqual(['needs_input']);
    expect([await mara.readPrivateFile('stock.txt'), await mara.showsWindow()]).toEqual([
      expect.stringContaining('Forty bags'),
      false,
    ]);
  });
});

describe('Tuesday', DAY, () => {
  test('the approval is given from Pending, and the task ends', async () => {
    // The runtime is still going without a window, so it is asked over its local socket to come
    // forward. No second start is involved.
    await askInstance(mara.dataFolder, { command: 'activate' });
    await mara.page.click('button', /^Pending/);
    // The row's own "Answer" follows it.
    await new Keyboard(mara.page).tabTo('button', /Set the mode/);
    for (const key of ['Tab', 'Enter']) await mara.page.press(key);
    expect(await chat.card()).toContain('MODE=winter');
    await mara.page.click('button', 'Allow once');
    await statusOf('Set the mode').toEqual(['completed']);
    // Looks at the file as well, since the status alone would not show that the approved write
    // took place.
    expect(await mara.readPrivateFile('.env')).toContain('MODE=winter');
  });

  test('a connector is connected in the browser, and an agent uses it', async () => {
    await fromMenu(mara, 'Settings');
    await mara.page.click('tab', 'Connectors');
    await mara.page.click('button', 'Connect: Notes');
    // Consent is given on the page outside the app. Only after it does the app's own page offer to
    // disconnect, which the next step waits for.
    await mara.outsidePage.click('button', 'Allow');
    await mara.page.find('button', 'Disconnect: Notes');
    await mara.page.click('button', 'Close');
    await chat.openNew();
    expect(await chat.ask('open note Supplier prices')).toContain('I saved supplier-prices.csv');
    await noteSecrets(mara);
  });

  test('a mail goes from Google to Microsoft, and its answer comes back', async () => {
    const [hers, his] = [new Keyboard(mara.page), new Keyboard(jonas.page)];
    await mara.page.click('button', 'Email');
    await mara.page.click('button', 'New email');
    await hers.fill('To', 'jonas@northfold.example');
    await hers.fill('Subject', 'The new grinder');
    await hers.fill('Email text', 'Can you set it up on Friday?');
    await hers.use('Send email');
    // His page fetches the mail when it opens, and then not for two minutes.
    await expect.poll(() => mara.page.findAll('dialog', 'New email'), PATIENCE).toEqual([]);

    await jonas.page.click('button', 'Email');
    await jonas.page.click('option', /The new grinder/);
    await jonas.page.click('button', 'Reply');
    await his.fill('Email text', 'Friday is fine.');
    await his.use('Send email');
    // The Reply button is back once his editor has closed. Mara's check has to come after that, or
    // it could miss the answer.
    await jonas.page.find('button', 'Reply');
    // Asked for by hand, because the page itself fetches only every two minutes, and a poll gives
    // up after 90 seconds.
    await mara.page.click('button', 'Check for mail');
    await shows(mara, /Friday is fine/, 'main');
  });
});

describe('Wednesday', DAY, () => {
  test('a recorded meeting gets its summary and starts an automation', async () => {
    const keys = new Keyboard(mara.page);
    // The automation has to be saved before the recording, as it is the next meeting that sets it
    // off.
    await mara.page.click('button', /^Automations/);
    await mara.page.click('button', 'New automation');
    await keys.choose('Template', 'Weekly stock check', 'combobox');
    await keys.choose('Schedule', 'After each meeting', 'combobox');
    await mara.page.click('button', 'Save');
    await shows(mara, /After the next meeting/);

    await voiceModelReady(mara);
    await record('Harvest prices');
    await mara.page.click('button', 'Stop recording');
    // [^]* also crosses line breaks, so the title and its state may stand on separate lines, but
    // in this order.
    await shows(mara, /Harvest prices[^]*Summarized/, 'main');
    // The meeting's title in the description shows that the task was started by this very meeting
    // and was told about it.
    const started = async () =>
      JSON.stringify(await cloud.rows('tasks', { select: 'description', title: 'eq.Weekly stock check' }));
    await expect.poll(started, PATIENCE).toContain('Harvest prices');
  });

  test('what an agent wrote opens beside the chat', async () => {
    const page = {
      filePath: 'report.html',
      content: '<!doctype html><title>Report</title><h1>Forty bags</h1>',
    };
    // Two scripted turns for the same prompt: the first calls the write tool, the second answers
    // with a link. The link has to name the same path as the written file, or there is nothing to
    // open beside the chat.
    await mara.control.answer(
      { when: 'report', steps: [{ call: 'write', input: page }] },
      { when: 'report', steps: ['Here is [the report](report.html).'] },
    );
    await chat.openNew();
    await chat.ask('Write the report');
    await mara.page.click('link', 'the report');
    await mara.page.find('button', /^Go into the document/);
  });
});

describe('Thursday', DAY, () => {
  test('without a network the work stays readable, and what was typed survives a kill', async () => {
    await mara.loseNetwork();
    // Uses say and not ask, because no answer can come while the network is away. The message goes
    // into the chat that Wednesday left open.
    await chat.say('write offline.txt: Sent later');
    await mara.page.find('StaticText', 'Sent when you are back online');
    await jonas.page.click('button', 'Tasks');
    await jonas.page.find('StaticText', /^Offline\./);
    await jonas.page.click('button', 'Email');
    await jonas.page.find('option', /The new grinder/);
    await openOrder();
    await mara.page.click('textbox', 'Write a comment');
    await mara.page.type('Ask for the burrs too');
    // The draft has to be on disk before the kill, which leaves the app no chance to save
    // anything.
    await expect.poll(() => mara.filesWith('Ask for the burrs too'), PATIENCE).not.toEqual([]);

    await noteSecrets(mara);
    await end(mara, 'kill');
    // Comes before the start, so that the new runtime finds the network again and can send what
    // was waiting.
    await mara.control.reset();
    await mara.start();
    await openOrder();
    await mara.page.click('textbox', 'Write a comment');
    await expect
      .poll(() => mara.page.evaluate('document.activeElement.value'), PATIENCE)
      .toBe('Ask for the burrs too');
    await mara.page.click('button', /^Chats/);
    await mara.page.click('button', /^Write the report/);
    // Nobody sends the message again: the file appears only if the restarted runtime did so
    // itself. The exact list of prompts below then shows that it went out once and in order.
    await expect.poll(() => mara.readPrivateFile('offline.txt'), PATIENCE).toContain('Sent later');
    await expect
      .poll(() => chat.prompts(), PATIENCE)
      .toEqual(['Write the report', 'write offline.txt: Sent later']);
  });
});

describe('Friday', DAY, () => {
  test('another organization shows nothing of the first, which is whole on return', async () => {
    // Proves that the search can find the task on disk. Without it, the empty result after the
    // switch would say nothing.
    expect(await mara.filesWith(COPIED_ONLY)).not.toEqual([]);
    // The chat gets the title Freight, by which it is found later, and an answer that stops after
    // its first words. As that answer stays open, the second message has to queue.
    await mara.control.answer(
      { for: 'title', steps: ['Freight'] },
      { steps: ['Adding up ', { hold: true }] },
    );
    await chat.openNew();
    await chat.say('Add up the freight');
    await mara.page.find('StaticText', /^Adding up/);
    await chat.say('Then pay it');
    await mara.page.find('region', 'Queued messages');
    await cloud.rpc('create_organization', {
      organization_name: 'Quay Roasters',
      organization_slug: 'quay',
      organization_website_domain: 'quay.example',
      command_idempotency_key: randomUUID(),
    });
    await mara.page.click('button', /^Mara \w+/);
    await expect
      .poll(async () => {
        // Each round pretends that the window got the focus, which makes the page look for
        // organizations again while the menu stays open.
        await mara.page.evaluate(`dispatchEvent(new Event('focus'))`);
        return mara.page.findAll('menuitem', 'Quay Roasters');
      }, PATIENCE)
      .toHaveLength(1);
    // The progress text is gone too quickly for a poll, so an observer is set up before the click.
    // The ??= keeps the first text it sees.
    await mara.page.evaluate(`new MutationObserver(() => {
      globalThis.progress ??= document.querySelector('[inert] + * [role=status]')?.textContent;
    }).observe(document.body, { childList: true, subtree: true })`);
    await mara.page.click('menuitem', 'Quay Roasters');
    await mara.page.click('button', 'Skip');
    expect(await mara.page.evaluate('progress')).toBe('Opening Quay Roasters');
    for (const view of ['Tasks', /^Chats/, 'Meetings', 'Email']) {
      await mara.page.click('button', view);
      // Waits for the heading before reading the page. Otherwise the check for absent words could
      // pass on a view that has not been drawn yet.
      await mara.page.find('heading', view);
      expect(await mara.page.evaluate('document.body.innerText')).not.toMatch(
        /grinder|report|Harvest prices|Order it/i,
      );
    }
    expect(await mara.filesWith(COPIED_ONLY)).toEqual([]);

    await fromMenu(mara, 'Northfold Coffee');
    await mara.page.find('button', /^Mara .* Northfold Coffee$/);
    await mara.page.click('button', 'Meetings');
    await shows(mara, /Harvest prices[^]*Summarized/, 'main');
    await mara.page.click('button', /^Chats/);
    await mara.page.find('button', /^Write the report/);
    // The switch has cut off the answer that the queued message builds on.
    await mara.page.click('button', /^Freight/);
    await mara.page.find('StaticText', 'The queue is paused.');
    // Only the first message was sent. 'Then pay it' is still held back by the paused queue.
    await expect.poll(() => chat.prompts(), PATIENCE).toEqual(['Add up the freight']);
  });

  test('a quit with everything at work stops all of it in time', async () => {
    // A pipeline gives the shell children of its own, so the quit has to reach more than the
    // process it started directly.
    await schedule('Wait for the ship', 'run sleep 600 | cat');
    await expect.poll(() => commands(mara), PATIENCE).toContain('sleep 600');
    await record('Cut short');
    await chat.openNew();
    await chat.say('browse shop.test');
    await mara.page.click('button', 'Allow in this chat');
    // The browsing has to end before the script is sent, or the script would only be queued.
    await chat.answer();
    await chat.say('script while (true) {}');
    // Joined into one text because the runner's name is just a part of its command, whereas 'sleep
    // 600' above is matched as a whole one.
    await expect.poll(() => commands(mara).join(), PATIENCE).toContain('script-runner');

    await noteSecrets(mara);
    await end(mara, 'quit');
    // A step that passes its limit is logged as slow. Agents that are still at work get five seconds, and no more.
    expect(mara.output).not.toMatch(/shutdown-task-(?:slow|failed)/);
    // Shows that agents really were busy up to the limit. If all had ended early, the quit would
    // have proved little.
    expect(mara.output).toContain('execution-drain-expired');

    await mara.start();
    await mara.page.click('button', 'Meetings');
    // The recording that the quit interrupted is kept and gets its summary after the next start.
    // It stands above the older one.
    await shows(mara, /Cut short[^]*Summarized[^]*Harvest prices/, 'main');
  });

  test('both sign out and quit: no process, no copy of the organization and no secret stays', async () => {
    for (const desktop of [mara, jonas]) {
      await noteSecrets(desktop);
      await fromMenu(desktop, 'Sign out');
      await desktop.page.find('button', 'Sign in');
      await end(desktop, 'quit');
      // Every token of the backend and its gateways is a JWT with the header of its public key.
      const [header] = mara.backend.publishableKey.split('.');
      // Built anew in each round, so the search on Jonas's side also covers what was noted on
      // Mara's.
      const forbidden = [...secrets, mara.backend.password!, header!, 'refresh_token', 'code_verifier'];
      expect(await desktop.filesWith(COPIED_ONLY, ...forbidden)).toEqual([]);
      expect(await filesWith(desktop.homeFolder, forbidden)).toEqual([]);
      // Keeps the values that turn up in the output, so a failure shows which of them got there.
      expect(forbidden.filter((secret) => desktop.output.includes(secret))).toEqual([]);
      // Only a missing file gives ENOENT. One that is merely empty or unreadable would fail here.
      await expect(readFile(path.join(desktop.dataFolder, 'private', 'session.bin'))).rejects.toThrow(
        'ENOENT',
      );
    }
  });
});
